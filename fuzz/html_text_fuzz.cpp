// The text is no longer than the page and has no two blanks in a row.
#include "base/buffer.h"
#include "fuzz.h"
#include "text/html_text.h"

DOVRIK_FUZZ(input) {
  dovrik_buffer_t text;
  dovrik_html_to_text(input, &text);
  dovrik_fuzz_require(text.size() <= input.size() && text.view().find("  ") == input.npos);
}
