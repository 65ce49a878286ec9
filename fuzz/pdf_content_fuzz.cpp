// A content stream, in every format of text.
#include "base/utf8.h"
#include "fuzz.h"
#include "pdf/pdf_testing.h"

DOVRIK_FUZZ(input) {
  dovrik_pdf_test_file_t file(
      input, "/Font<</F1 5 0 R/F2<</Subtype/Type0/Encoding/UniJIS-UTF16-V>>>>/XObject<</X 6 0 R>>");
  file.objects[6] = dovrik_pdf_test_stream("(form)Tj", "/Subtype/Form/Matrix[0 1 -1 0 9 9]");
  const std::string bytes = file.bytes();
  for (const char* format : {"text", "raw", "layout", "markdown", "html"})
    dovrik_fuzz_require(dovrik_utf8_valid(dovrik_pdf_test_text(bytes, format).c_str(), 0));
}
