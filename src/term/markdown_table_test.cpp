/*
 * Checks the table drawing by comparing whole outputs, byte for byte, and reports through the TAP
 * helpers. render collects what dovrik_md_render writes into a string, and the tests compare that
 * string or search it. test_markdown_table sets the environment that the expected glyphs depend on
 * before it runs them, and switches tables off only at its end, as that setting stays for the
 * process.
 */
#include "term/markdown_table.h"

#include <cstdlib>
#include <iterator>
#include <string>

#include "selftest/tap.h"
#include "term/terminal.h"

namespace {

std::string render(const std::string& text, int width, int* col, int on_terminal = 0) {
  std::string out;
  // Without a stream or an inline writer all bytes reach the lambda, text outside tables included.
  // It captures nothing, so it converts to a plain function pointer and gets the string through
  // the context.
  dovrik_md_render(
      text.data(), text.size(), width, nullptr, on_terminal,
      [](void* to, const char* bytes, size_t length, FILE*) {
        static_cast<std::string*>(to)->append(bytes, length);
      },
      nullptr, &out, nullptr, col);
  return out;
}

// Two of the undrawn cases sit at the limits: 19 columns are one short of min_width, and four
// columns in a width of 22 leave 22 - 13 = 9 where 12 are needed.
void test_drawing() {
  static const struct {
    const char* name;
    const char* text;
    int width;
    const char* drawn;  // null: as it stands
  } cases[] = {
      {"alignment, text around, no outer pipes",
       "so:\nName | N | M\n:--- | ---: | :---:\na | 10 | x\nend\n", 80,
       "so:\n"
       "┌──────┬─────┬─────┐\n"
       "│ Name │  N  │  M  │\n"
       "├──────┼─────┼─────┤\n"
       "│ a    │  10 │  x  │\n"
       "└──────┴─────┴─────┘\n"
       "end\n"},
      {"cells without their markers",
       "| a | b |\n|---|---|\n"
       "| **b** `x\\|y` _i_ | C:\\Users\\me 2 * 3**4 |\n"
       "| [la(b)el](http://x/(1)) ![alt](f.png) | g_config_dir __init__ |\n"
       "| one<br/> two | `**raw**` \\|",
       80,
       "┌─────────────┬───────────────────────┐\n"
       "│      a      │           b           │\n"
       "├─────────────┼───────────────────────┤\n"
       "│ b x|y i     │ C:\\Users\\me 2 * 3**4  │\n"
       "├─────────────┼───────────────────────┤\n"
       "│ la(b)el alt │ g_config_dir __init__ │\n"
       "├─────────────┼───────────────────────┤\n"
       "│ one         │ **raw** |             │\n"
       "│ two         │                       │\n"
       "└─────────────┴───────────────────────┘\n"},
      {"wide characters, words that stay whole and one that can't",
       "| 이름 | text |\n|---|---|\n| 가나다 | some words, abcdefghijklm |\n", 22,
       "┌────────┬───────────┐\n"
       "│  이름  │   text    │\n"
       "├────────┼───────────┤\n"
       "│ 가나다 │ some      │\n"
       "│        │ words,    │\n"
       "│        │ abcdefghi │\n"
       "│        │ jklm      │\n"
       "└────────┴───────────┘\n"},
      {"too narrow", "| a | b |\n|---|---|\n| 1 | 2 |\n", 19, nullptr},
      {"more columns than fit", "|a|b|c|d|\n|---|---|---|---|\n|1|2|3|4|\n", 22, nullptr},
      {"fenced code", "```\n| a | b |\n|---|---|\n~~~\n```\n", 80, nullptr},
      {"rows of another length", "| a | b |\n|---|---|\n| 1 | 2 |\n| 1 | 2 | 3 |\n", 80, nullptr},
      {"prose with a pipe", "Pick yes | no.\nThen go on.\n", 80, nullptr},
  };
  for (const auto& c : cases) {
    // Starts at a value that no output leaves behind, so the check for 0 also proves that the
    // column was reported. It is 0 because each case ends with a line feed, drawn or passed on.
    int col = -1;
    const std::string drawn = render(c.text, c.width, &col);
    const std::string expected = c.drawn ? c.drawn : c.text;
    if (drawn != expected) printf("# got:\n%s# expected:\n%s", drawn.c_str(), expected.c_str());
    dovrik_test_ok(drawn == expected && col == 0, c.name);
  }
}

// Each would take minutes if work grew with the square of the length.
void test_hostile_sizes() {
  // In `rows` the last line has a third cell, which voids the table begun at the top and all that
  // could start below it. In `cells` no "[" has a partner and no "_" is closed, so each would
  // search far ahead without the limits in the cleaner.
  std::string rows = "a|b\n---|---\n", cells = "| x | ";
  for (int i = 0; i < 100'000; i++) rows += "a|b\n---|---\n", cells += "[*a _b ";
  rows += "a|b|c\n";
  cells += "|\n|---|---|\n";
  const bool none = !dovrik_md_has_table(rows.data(), rows.size());
  dovrik_test_ok(none && render(cells, 80, nullptr).size() > cells.size(), "hostile text");
}

}  // namespace

int test_markdown_table() {
  // Eight drawing cases, one for size and the two below; a new case needs a higher number here.
  dovrik_test_plan(11);
  setenv("DOVRIK_ASCII", "0", 1);
  setenv("LC_ALL", "C.UTF-8", 1);
  dovrik_term_forget_decisions();
  test_drawing();
  test_hostile_sizes();
  // The sign counts as two columns, so "⚠️ x" takes 4 and the next border belongs in column 1 + 4
  // + 3 = 8.
  const std::string sign = render("| a | b |\n|---|---|\n| ⚠️ x | y |\n", 80, nullptr, 1);
  dovrik_test_ok(sign.find("│ ⚠️ x \x1b[8G│ y   │") != std::string::npos,
                 "borders keep their column beside signs that take one column or two");
  constexpr std::string_view two = "| a | b |\n|---|---|\n\n| c | d |\n|---|---|\n";
  // The first table starts at 0, before `from`, and is passed over. Two lines of 10 bytes and an
  // empty one put the second at 21.
  const bool second = dovrik_md_find_table(two.data(), two.size(), 10) == 21;
  setenv("DOVRIK_MARKDOWN_TABLES", "off", 1);
  dovrik_test_ok(second && !dovrik_md_has_table(two.data(), two.size()) &&
                     render(std::string(two), 80, nullptr) == two,
                 "later tables are found, and none when switched off");
  return dovrik_test_done();
}
