// image/image_svg.h — a summary of an SVG document. Nothing is drawn.
#pragma once

#include "base/xml.h"
#include "image/image_common.h"

struct dovrik_image_svg_info_t {
  double width, height;  // without their units; 0 when missing
  double viewbox[4];     // left, top, width, height
  bool has_viewbox;
  int32_t path_count, rect_count, circle_count, ellipse_count, line_count, polyline_count,
      polygon_count, text_count, image_count, group_count;
  char* text;  // a line for each text element that has any; else NULL
  char** image_hrefs;
  size_t image_href_count;
};

// DOVRIK_ERR_SVG_PARSE for what the XML reader refuses, DOVRIK_ERR_SVG_FORMAT for another root.
int dovrik_image_svg_parse(const char* path, dovrik_arena_t* arena, dovrik_image_svg_info_t* out);
int dovrik_image_svg_parse_memory(std::string_view text, dovrik_arena_t* arena,
                                  dovrik_image_svg_info_t* out);

// Is it that name, with any prefix or none?
bool dovrik_image_svg_name_is(const char* name, const char* local_name);

// Adds all that is below the element to `info`. 0 or -12.
int dovrik_image_svg_count(const dovrik_xml_node_t* element, dovrik_image_svg_info_t* info,
                           dovrik_arena_t* arena);
