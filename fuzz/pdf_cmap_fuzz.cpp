// A CMap, as the ToUnicode map and the encoding of a font that then shows the same bytes.
#include "base/hex.h"
#include "base/utf8.h"
#include "fuzz.h"
#include "pdf/pdf_testing.h"

DOVRIK_FUZZ(input) {
  const std::string_view shown = input.substr(0, 64);
  char hex[129];
  dovrik_hex_encode(reinterpret_cast<const uint8_t*>(shown.data()), shown.size(), hex);
  dovrik_pdf_test_file_t file("/F1 9 Tf<000100020003" + std::string(hex) + ">Tj");
  file.objects[5] = "<</Subtype/Type0/Encoding 6 0 R/ToUnicode 6 0 R>>";
  file.objects[6] = dovrik_pdf_test_stream(input);
  dovrik_fuzz_require(dovrik_utf8_valid(dovrik_pdf_test_text(file.bytes())));
}
