/*
 * Checks column conversion, edits and URIs on texts with multi-byte characters, malformed bytes
 * and lone CRs. Each table row goes through edited(), which builds the JSON a server would send,
 * parses it and applies it; a refusal comes back as a string, so rows of both kinds are compared
 * alike. Three more checks call the remaining conversions directly.
 */
#include "servers/lsp/lsp_text.h"

#include "selftest/tap.h"
#include "servers/rpc_message.h"

namespace {

// One TextEdit, from (line, from) up to but without (end_line, to), counted in the units of its
// row.
struct edit_t {
  int line, from, end_line, to;
  const char* text;
};

// The new text, or "refused".
std::string edited(const char* text, const std::vector<edit_t>& edits, dovrik_lsp_units_t units) {
  // Holds the parsed tree while the edits are applied; the result is a string of its own and
  // outlives it.
  const dovrik_arena_scope_t arena;
  std::string list;
  // The text is pasted in unescaped, so a row must not use quotes, backslashes or control
  // characters there. A row also needs at least one edit, or the opening bracket is missing.
  for (const edit_t& e : edits)
    list +=
        dovrik_arena_sprintf(arena,
                             R"(%s{"range":{"start":{"line":%d,"character":%d},)"
                             R"("end":{"line":%d,"character":%d}},"newText":"%s"})",
                             list.empty() ? "[" : ",", e.line, e.from, e.end_line, e.to, e.text);
  dovrik_json_t* tree = nullptr;
  dovrik_json_parse(list + "]", arena, &tree);
  std::string result;
  return dovrik_lsp_apply_edits(dovrik_lsp_text_t(text), tree, units, &result) ? "refused" : result;
}

}  // namespace

int test_lsp_text() {
  const struct {
    const char *name, *text;
    std::vector<edit_t> edits;
    const char* result;
    // Rows that leave this out are counted in UTF-16 units.
    dovrik_lsp_units_t units = DOVRIK_LSP_UTF16;
  } cases[] = {
      {"UTF-16 columns", "é😀ab", {{0, 3, 0, 4, "X"}}, "é😀Xb"},
      {"byte columns", "é😀ab", {{0, 6, 0, 7, "X"}}, "é😀Xb", DOVRIK_LSP_UTF8},
      {"no character is split", "😀a", {{0, 1, 0, 1, "X"}}, "X😀a"},
      {"a column beyond the line ends before CR LF", "ab\r\nc", {{0, 1, 0, 99, "X"}}, "aX\r\nc"},
      {"a line beyond the last is the end", "a\n", {{1, 0, 7, 3, "X"}}, "a\nX"},
      {"a lone CR ends a line", "a\rb", {{1, 0, 1, 1, "X"}}, "a\rX"},
      {"neighbours in any order", "abc", {{0, 1, 0, 2, "Y"}, {0, 0, 0, 1, "X"}}, "XYc"},
      {"edits at one place keep their order",
       "ab",
       {{0, 1, 0, 1, "1"}, {0, 1, 0, 1, "2"}, {0, 1, 0, 2, "3"}},
       "a123"},
      {"bytes that are no UTF-8 count one and stay",
       "\xE9\xE9 a",
       {{0, 3, 0, 4, "X"}},
       "\xE9\xE9 X"},
      {"also the start of a character",
       "\xF0\x9F a",
       {{0, 1, 0, 1, "X"}},
       "\xF0X\x9F a",
       DOVRIK_LSP_UTF8},
      {"and are never replaced", "a\xE9", {{0, 0, 0, 2, "a?"}}, "refused"},
      {"overlapping edits", "abc", {{0, 0, 0, 2, ""}, {0, 1, 0, 3, ""}}, "refused"},
      {"an end before the start", "abc", {{0, 2, 0, 1, ""}}, "refused"},
      {"a negative position", "abc", {{0, -1, 0, 1, ""}}, "refused"},
  };
  // The 3 stands for the checks after the loop and must grow with them.
  dovrik_test_plan(int(std::size(cases)) + 3);
  for (const auto& c : cases) dovrik_test_ok(edited(c.text, c.edits, c.units) == c.result, c.name);
  // The line ends before the first CR, which is a lone one, so column 99 stops at 1 + 2 + 1 + 1 =
  // 5 units. The second CR belongs to CR LF and is sent unchanged.
  const dovrik_lsp_text_t text("é😀a\xFF\r\r\n");
  dovrik_test_ok(text.server_column({0, 6}, DOVRIK_LSP_UTF16) == 3 &&
                     text.server_column({0, 99}, DOVRIK_LSP_UTF16) == 5 &&
                     text.for_server() == "é😀a?\n\r\n",
                 "columns and text on their way to the server");
  // Decoding takes lower-case digits too, keeps "+" as a plus rather than a space, and leaves
  // broken escapes alone.
  dovrik_test_ok(dovrik_lsp_uri_of("/c++ é/%#.c") == "file:///c%2B%2B%20%C3%A9/%25%23.c" &&
                     dovrik_lsp_path_of("file:///c%2b+%20é/%25%zz%2") == "/c++ é/%%zz%2",
                 "URIs are encoded and decoded");
  // In turn: another host, no scheme, and an encoded NUL.
  dovrik_test_ok(dovrik_lsp_path_of("file://host/a").empty() && dovrik_lsp_path_of("a.c").empty() &&
                     dovrik_lsp_path_of("file:///a%00b").empty(),
                 "what names no file here has no path");
  return dovrik_test_done();
}
