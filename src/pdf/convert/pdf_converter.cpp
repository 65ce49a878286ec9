/*
 * Opens a PDF and builds its block tree page by page, from the text layer or through a model as
 * the options say. Opening by path and forcing the model both end in
 * dovrik_pdf_converter_convert_doc, which does the work. Pages join the document in order, and the
 * first failure ends the run. The caller's pointer is written only after everything has succeeded,
 * so on an error it keeps its old value.
 */
#include "pdf/convert/pdf_converter.h"

#include <algorithm>
#include <cerrno>
#include <ctime>

#include "base/io_interrupt.h"
#include "pdf/convert/pdf_layout.h"
#include "pdf/convert/pdf_vision.h"
#include "pdf/file/pdf_lexer.h"
#include "pdf/text/pdf_spans.h"

namespace {

using options_t = dovrik_pdf_converter_options_t;
using document_t = dovrik_pdf_converter_document_t;

// Measured as growth of the arena, so what the caller had put there before does not count.
constexpr size_t size_limit = size_t{256} << 20;  // of the blocks in their arena

// Leaves out the parent itself: a root with one page of two paragraphs gives 3.
int32_t count_below(const dovrik_pdf_block_t& parent) {
  int32_t count = 0;
  for (const dovrik_pdf_block_t* block : parent.kids()) count += 1 + count_below(*block);
  return count;
}

}  // namespace

bool options_t::set_mode(std::string_view name) {
  // In the order of dovrik_pdf_mode_t, as the position found is cast to the mode.
  constexpr std::string_view names[] = {"text_only", "structure", "ocr", "vlm"};
  const auto* found = std::find(std::begin(names), std::end(names), name);
  if (found != std::end(names)) mode = static_cast<dovrik_pdf_mode_t>(found - names);
  return found != std::end(names);
}

// The range must not be NULL. Nothing is stored until all of it has been read, so "3-" or "2-5x"
// leaves the old pages in place. Numbers too large for the fields are cut to INT32_MAX, not
// wrapped.
bool options_t::set_pages(const char* range) {
  std::string_view rest = range;
  int64_t first, last;
  if (!dovrik_pdf_parse_uint(&rest, &first)) return false;
  last = first;
  if (rest.starts_with('-') && !dovrik_pdf_parse_uint(&(rest = rest.substr(1)), &last))
    return false;
  if (!rest.empty()) return false;
  first_page = static_cast<int32_t>(std::min<int64_t>(first, INT32_MAX));
  last_page = static_cast<int32_t>(std::min<int64_t>(last, INT32_MAX));
  return true;
}

int dovrik_pdf_converter_convert_doc(const options_t& options, dovrik_pdf_doc_t* doc,
                                     const char* path, dovrik_arena_t* arena, document_t** out) {
  if (!doc || !path || !arena || !out) return -EINVAL;
  const clock_t start = clock();
  if (const int rc = dovrik_pdf_check_unlocked(doc)) return rc;
  document_t* document = dovrik_pdf_document_new(arena);
  if (!document) return -ENOMEM;

  dovrik_pdf_vision_t vision(doc, path, options.api, options.vlm_model, options.pdftoppm);
  const bool structure = options.mode == dovrik_pdf_mode_t::STRUCTURE;
  const size_t count = dovrik_pdf_page_count(doc), used_before = dovrik_arena_used(arena);
  // From here pages count from 0 and `end` is exclusive. First page 2, last page 5 and a limit of
  // 2 give begin 1 and end 3, so pages 2 and 3. A start beyond the file makes the loop empty,
  // which succeeds with a note.
  const size_t begin = std::max(options.first_page, 1) - 1;
  size_t end = options.last_page < 1 ? count : std::min<size_t>(options.last_page, count);
  if (options.max_pages > 0) end = std::min(end, begin + options.max_pages);
  for (size_t index = begin; index < end; index++) {
    if (dovrik_is_interrupted()) return -EINTR;
    dovrik_pdf_block_t* page;
    int rc = options.uses_model()
                 ? vision.read_page(index, arena, &page)
                 : dovrik_pdf_converter_text_blocks(doc, index, structure, arena, &page);
    if (rc || (rc = dovrik_pdf_document_add_page(document, page)))
      return dovrik_pdf_fail(rc, "page %zu: %s", index + 1, dovrik_pdf_reason(rc));
    // Checked after each page, so the last one may overshoot before the run stops.
    if (dovrik_arena_used(arena) - used_before > size_limit)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED,
                             "the result is larger than 256 MiB; try fewer pages");
  }

  std::string note = document->page_count ? vision.note() : "the range holds no page of the file";
  if (const std::string about_text = dovrik_pdf_text_note(doc); !about_text.empty())
    note.append(note.empty() ? "" : "; ").append(about_text);
  if (!note.empty() && !(document->note = dovrik_arena_strdup(arena, note.c_str()))) return -ENOMEM;
  document->source_path = dovrik_arena_strdup(arena, path);
  document->total_blocks = count_below(*document->root);
  document->processing_ms = (clock() - start) * 1000.0 / CLOCKS_PER_SEC;
  *out = document;
  return 0;
}

int dovrik_pdf_converter_vlm_ocr(options_t options, dovrik_pdf_doc_t* doc, const char* path,
                                 dovrik_arena_t* arena, document_t** out) {
  // Both flags are needed, because no_ocr outweighs force_ocr in uses_model. The options are a
  // copy, so the caller's stay as they were.
  options.force_ocr = true;
  options.no_ocr = false;
  return dovrik_pdf_converter_convert_doc(options, doc, path, arena, out);
}

int dovrik_pdf_converter_convert(const options_t& options, const char* path, dovrik_arena_t* arena,
                                 document_t** out) {
  dovrik_pdf_doc_t* doc = nullptr;
  const int rc = options.password
                     ? dovrik_pdf_open_with_password(path, arena, options.password, &doc)
                     : dovrik_pdf_open(path, arena, &doc);
  // Holds the file until the conversion in the return statement is done; the result lives in the
  // arena and outlasts it.
  const dovrik_pdf_doc_ptr_t owner(doc);
  return rc ? rc : dovrik_pdf_converter_convert_doc(options, doc, path, arena, out);
}
