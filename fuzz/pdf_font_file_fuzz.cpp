// An embedded font, whose encoding is read.
#include "fuzz.h"
#include "pdf/text/pdf_font_file.h"

DOVRIK_FUZZ(input) {
  for (const auto& [code, name] : dovrik_pdf_read_font_encoding(input).names)
    dovrik_fuzz_require(name.size() < 128);
}
