/*
 * Summarises an SVG: sizes from the root's attributes, a count for each known element, the text
 * and the image references. The path version reads the file into scratch memory and hands it to
 * the memory version, which checks the root, reads the sizes and lets one recursive walk collect
 * the rest. The XML tree lives in scratch that ends with the call, so strings are copied into the
 * caller's arena before returning.
 */
#include "image/image_svg.h"

#include <cerrno>
#include <span>
#include <vector>

namespace {

using info_t = dovrik_image_svg_info_t;

constexpr struct {
  const char* name;
  int32_t info_t::*count;
} counters[] = {
    {"path", &info_t::path_count},       {"rect", &info_t::rect_count},
    {"circle", &info_t::circle_count},   {"ellipse", &info_t::ellipse_count},
    {"line", &info_t::line_count},       {"polyline", &info_t::polyline_count},
    {"polygon", &info_t::polygon_count}, {"text", &info_t::text_count},
    {"image", &info_t::image_count},     {"g", &info_t::group_count},
};

// The references are the attribute strings as the reader gave them, so the tree must outlive this.
struct census_t {
  info_t* info;
  dovrik_arena_scope_t scratch{};
  dovrik_buffer_t text{};
  std::vector<const char*> references{};

  bool add_text(const dovrik_xml_node_t& element) {
    // Scratch holds one element's text at a time, so that text must be appended before the next
    // reset.
    dovrik_arena_reset(scratch);
    const char* more = dovrik_xml_get_text(&element, scratch);
    if (!more) return false;
    if (*more && text.size()) text.append('\n');
    text.append(more);
    return true;
  }

  // False when memory runs out.
  bool visit(const dovrik_xml_node_t& parent) {
    for (const dovrik_xml_node_t& child : std::span(parent.children, parent.child_count)) {
      if (child.kind != DOVRIK_XML_ELEMENT) continue;
      for (const auto& counter : counters)
        info->*counter.count += dovrik_image_svg_name_is(child.name, counter.name);
      if (dovrik_image_svg_name_is(child.name, "text") && !add_text(child)) return false;
      if (dovrik_image_svg_name_is(child.name, "image")) {
        const char* reference = dovrik_xml_get_attr(&child, "href");
        if (!reference) reference = dovrik_xml_get_attr(&child, "xlink:href");
        if (reference) references.push_back(reference);
      }
      if (!visit(child)) return false;
    }
    return true;
  }
};

// Reads `count` numbers with blanks and commas between them; `out` is written only if all are
// there.
bool read_numbers(const char* text, int count, double* out) {
  // Room for four, so `count` must not be larger.
  double numbers[4];
  if (!text) return false;
  for (int i = 0; i < count; i++) {
    char* end;
    numbers[i] = strtod(text, &end);
    // Nothing converted: "auto" stops here, while "2e2px" gives 200 and its unit is never looked
    // at.
    if (end == text) return false;
    text = end + strspn(end, " \t\r\n,");
  }
  std::copy_n(numbers, count, out);
  return true;
}

}  // namespace

bool dovrik_image_svg_name_is(const char* name, const char* local_name) {
  if (!name || !local_name) return false;
  std::string_view prefix = name;
  // "svg:rect" less "rect" leaves "svg:", which passes; "polyline" less "line" leaves "poly",
  // which doesn't.
  if (!prefix.ends_with(local_name)) return false;
  prefix.remove_suffix(strlen(local_name));
  return prefix.empty() || prefix.ends_with(':');
}

// What `info` already holds is kept and extended, so it must be filled or zeroed first. Counts
// grow during the walk, so they may have risen even when this fails.
int dovrik_image_svg_count(const dovrik_xml_node_t* element, info_t* info, dovrik_arena_t* arena) {
  if (!element || !info || !arena) return -EINVAL;
  census_t census = {info};
  if (info->text) census.text.append(info->text);
  census.references.assign(info->image_hrefs, info->image_hrefs + info->image_href_count);
  if (!census.visit(*element) || census.text.failed()) return -ENOMEM;
  if (census.text.size() && !(info->text = census.text.copy_to(arena))) return -ENOMEM;
  const size_t count = census.references.size();
  char** copies = dovrik_arena_array<char*>(arena, count);
  // A null array matters only when there is something to copy into it.
  for (size_t i = 0; i < count; i++)
    if (!copies || !(copies[i] = dovrik_arena_strdup(arena, census.references[i]))) return -ENOMEM;
  info->image_hrefs = copies;
  info->image_href_count = count;
  return 0;
}

int dovrik_image_svg_parse_memory(std::string_view text, dovrik_arena_t* arena, info_t* out) {
  if (!arena || !out) return -EINVAL;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return -ENOMEM;
  dovrik_xml_doc_t* doc;
  if (dovrik_xml_parse(text, scratch, &doc)) return DOVRIK_ERR_SVG_PARSE;
  if (!dovrik_image_svg_name_is(doc->root->name, "svg")) return DOVRIK_ERR_SVG_FORMAT;
  info_t info = {};
  // The result is ignored: a missing or unreadable size leaves the 0 from above.
  read_numbers(dovrik_xml_get_attr(doc->root, "width"), 1, &info.width);
  read_numbers(dovrik_xml_get_attr(doc->root, "height"), 1, &info.height);
  info.has_viewbox = read_numbers(dovrik_xml_get_attr(doc->root, "viewBox"), 4, info.viewbox);
  if (const int rc = dovrik_image_svg_count(doc->root, &info, arena)) return rc;
  *out = info;
  return 0;
}

int dovrik_image_svg_parse(const char* path, dovrik_arena_t* arena, info_t* out) {
  if (!path || !arena || !out) return -EINVAL;
  const dovrik_arena_scope_t scratch;
  std::string_view text;
  if (const int rc = scratch ? dovrik_image_read_file(path, scratch, &text) : -ENOMEM) return rc;
  return dovrik_image_svg_parse_memory(text, arena, out);
}
