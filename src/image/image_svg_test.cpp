/*
 * Checks the SVG summary through the file version: each case is written to a.svg in the working
 * directory, parsed into one shared `info`, and judged by what that then holds. A refused parse
 * leaves `info` as it was, so the refusals look only at the returned code.
 */
#include "image/image_svg.h"

#include "selftest/tap.h"

int test_image_svg() {
  dovrik_test_plan(5);
  const dovrik_arena_scope_t arena;
  dovrik_image_svg_info_t info;
  const auto parse = [&](const char* text) {
    dovrik_test_write_file("./a.svg", text);
    return dovrik_image_svg_parse("a.svg", arena, &info);
  };
  // The counts below need prefixes dropped and `polyline` kept apart from `line`; the empty text
  // element is counted but adds no line.
  if (parse("<svg:svg width='2e2px' height='auto' viewBox='0,1 ,200 "
            "150'><rect/><g><a:b:rect/><polyline/>"
            "<text>Hello <tspan>SVG</tspan></text></g><text/><text>two</text>"
            "<image xlink:href='a'/><image/><image xlink:href='no' href='b'/></svg:svg>"))
    return 1;
  using view = std::string_view;
  dovrik_test_ok(
      info.width == 200 && info.height == 0 && info.has_viewbox && info.viewbox[3] == 150, "sizes");
  dovrik_test_ok(info.rect_count == 2 && info.polyline_count == 1 && info.line_count == 0 &&
                     info.group_count == 1 && info.text_count == 3 && info.image_count == 3,
                 "counts");
  dovrik_test_ok(info.text == view("Hello SVG\ntwo") && info.image_href_count == 2 &&
                     info.image_hrefs[1] == view("b"),
                 "texts and references");
  dovrik_test_ok(parse("<svg viewBox='1 2 3'/>") == 0 && !info.has_viewbox && !info.text,
                 "three numbers are no view box");
  dovrik_test_ok(parse("<html/>") == DOVRIK_ERR_SVG_FORMAT &&
                     parse("<svg>") == DOVRIK_ERR_SVG_PARSE && parse("") == DOVRIK_ERR_SVG_PARSE,
                 "refusals");
  return dovrik_test_done();
}
