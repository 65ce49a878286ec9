// XML and SVG. What was read can be written, and read again.
#include "base/xml.h"
#include "fuzz.h"
#include "image/image_svg.h"

DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  dovrik_image_svg_info_t info;
  dovrik_image_svg_parse_memory(input, arena, &info);
  dovrik_xml_doc_t* doc;
  if (dovrik_xml_parse(input, arena, &doc)) return;
  const char* text = dovrik_xml_serialize(doc, arena);
  dovrik_fuzz_require(input.find('\0') != input.npos || !dovrik_xml_parse(text, arena, &doc));
}
