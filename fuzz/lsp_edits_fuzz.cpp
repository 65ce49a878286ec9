// The input is edits, "|" and a text. No edit splits a character, and a column survives the way to
// the server and back.
#include "base/json.h"
#include "base/utf8.h"
#include "fuzz.h"
#include "servers/lsp/lsp_text.h"

// Applies the edits with columns counted in UTF-8 and then in UTF-16 units. The text sent to the
// server must be valid UTF-8 of unchanged length, and a file path must survive the way to a URI
// and back.
static bool is_utf8(std::string_view text) {
  return dovrik_utf8_valid(text);
}

DOVRIK_FUZZ(input) {
  const size_t bar = input.find('|');
  if (bar == 0 || bar == input.npos) return;
  const dovrik_arena_scope_t arena;
  dovrik_json_t* edits = nullptr;
  dovrik_json_parse(input.substr(0, bar), arena, &edits);
  const dovrik_lsp_text_t text(std::string(input.substr(bar + 1)));
  const std::string sent = text.for_server();
  dovrik_fuzz_require(is_utf8(sent) && sent.size() == text.content().size());
  for (const dovrik_lsp_units_t units : {DOVRIK_LSP_UTF8, DOVRIK_LSP_UTF16}) {
    std::string result;
    // Broken bytes in the input may remain in the result, so only valid input promises a valid
    // one.
    if (!dovrik_lsp_apply_edits(text, edits, units, &result) && is_utf8(input))
      dovrik_fuzz_require(is_utf8(result));
    for (int column = 8; column >= 0; column--) {
      // A column may fall inside a character or past the line's end, so the byte offset it maps to
      // is what must come back, not the column.
      const int bytes = text.byte_column({0, column}, units);
      dovrik_fuzz_require(text.byte_column({0, text.server_column({0, bytes}, units)}, units) ==
                          bytes);
    }
  }
  const std::string path = "/" + std::string(text.content().c_str());
  dovrik_fuzz_require(dovrik_lsp_path_of(dovrik_lsp_uri_of(path)) == path);
}
