// A content stream, in every format of text and through the converter.
#include "base/json.h"
#include "base/utf8.h"
#include "fuzz.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/convert/pdf_layout.h"
#include "pdf/pdf_testing.h"

DOVRIK_FUZZ(input) {
  // The input is the page's content, and the resources give it names to refer to. F2 has an
  // encoding but no descendant font, F3 a descendant with little more than an ordering.
  dovrik_pdf_test_file_t file(
      input,
      "/Font<</F1 5 0 R/F2<</Subtype/Type0/Encoding/UniJIS-UTF16-V>>/F3<</Subtype/Type0/Encoding"
      "/Identity-H/DescendantFonts[<</CIDSystemInfo<</Ordering(Japan1)>>>>]>>>>/XObject<</X 6 0 "
      "R>>");
  // The matrix turns by a quarter and shifts: the point (1, 0) lands on (9, 10).
  file.objects[6] = dovrik_pdf_test_stream("(form)Tj", "/Subtype/Form/Matrix[0 1 -1 0 9 9]");
  const std::string bytes = file.bytes();
  for (const char* format : {"text", "raw", "layout", "markdown", "html"})
    dovrik_fuzz_require(dovrik_utf8_valid(dovrik_pdf_test_text(bytes, format)));

  dovrik_pdf_doc_t* doc;
  if (dovrik_pdf_open_memory(bytes, nullptr, &doc)) return;
  // Declared before the arena, so that on each return the arena goes first and the document after
  // it.
  const dovrik_pdf_doc_ptr_t owner(doc);
  const dovrik_arena_scope_t arena;
  dovrik_pdf_converter_document_t document = {};
  if (dovrik_pdf_converter_text_blocks(doc, 0, true, arena, &document.root)) return;
  // These exporters share one document, so the page is laid out once.
  for (const char* format : {"markdown", "html", "chunks"})
    dovrik_fuzz_require(dovrik_utf8_valid(dovrik_pdf_converter_exporter(format)(document, true)));
  dovrik_fuzz_require(dovrik_json_is_valid(dovrik_pdf_converter_export_json(document)));
}
