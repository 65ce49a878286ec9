// A whole file, through its text, its metadata and its pictures.
#include "base/utf8.h"
#include "fuzz.h"
#include "pdf/file/pdf_metadata.h"
#include "pdf/pictures/pdf_image.h"
#include "pdf/text/pdf_text.h"

namespace {

// Demands UTF-8 without control characters, but for newline and tab. The cast matters where char
// is signed: a byte of 0xC3 would be negative there, and fail the comparison with a space.
void require_clean(const char* text) {
  dovrik_fuzz_require(dovrik_utf8_valid(text));
  for (; *text; text++)
    dovrik_fuzz_require(uint8_t(*text) >= ' ' || *text == '\n' || *text == '\t');
}

void read_metadata(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena) {
  char* title;
  // The title is looked at only when the call gave 0.
  if (!dovrik_pdf_metadata(doc, arena, &title, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr))
    require_clean(title);
  dovrik_pdf_doc_flags_t flags;
  dovrik_pdf_doc_flags(doc, &flags);
  size_t count;
  dovrik_pdf_dest_count(doc, &count);
  dovrik_pdf_link_t* links;
  // The test lowers the count before the body reads, so three links are visited as 2, 1, 0, and an
  // empty list ends before any access.
  for (dovrik_pdf_links(doc, arena, &links, &count); count--;) require_clean(links[count].uri);
  dovrik_pdf_outline_t* marks;
  for (dovrik_pdf_outlines(doc, arena, &marks, &count); count--;) require_clean(marks[count].title);
  dovrik_pdf_form_field_t* fields;
  for (dovrik_pdf_form_fields(doc, arena, &fields, &count); count--;)
    require_clean(fields[count].value);
}

}  // namespace

DOVRIK_FUZZ(input) {
  dovrik_pdf_doc_t* doc;
  if (dovrik_pdf_open_memory(input, "", &doc)) return;
  const dovrik_pdf_doc_ptr_t owner(doc);
  const dovrik_arena_scope_t arena;
  read_metadata(doc, arena);
  std::vector<dovrik_pdf_image_ref_t> pictures;
  dovrik_pdf_page_image_list(doc, 0, &pictures);
  dovrik_pdf_image_file_t file;
  // At most eight pictures and, below, four pages, so that one input can't take too long.
  for (size_t i = 0; i < pictures.size() && i < 8; i++)
    dovrik_pdf_image_extract(doc, pictures[i], false, &file);
  // Pages 0 and 2 are read as plain text, 1 and 3 as layout.
  for (size_t page = 0; page < dovrik_pdf_page_count(doc) && page < 4; page++)
    if (char* text; !dovrik_pdf_page_text(doc, page, page % 2 ? "layout" : "text", arena, &text))
      require_clean(text);
}
