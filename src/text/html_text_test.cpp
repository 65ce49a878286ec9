/*
 * Converts a table of small pages and compares the text exactly, blanks included. The last case is
 * there for its size: it would take very long if the search for a closing tag were not linear.
 */
#include "text/html_text.h"

#include <string>

#include "base/buffer.h"
#include "selftest/tap.h"

int test_html_text() {
  // Each "</scriptx" resembles the closing tag, but its name goes on, so the search must pass it
  // and continue.
  std::string scripts;
  while (scripts.size() < 1 << 20) scripts += "<script></scriptx";
  const struct {
    const char* what;
    std::string html, text;
  } cases[] = {
      {"tags are blanks", "<p>a<b>x</b>  c</p>", "a x c "},
      {"the first of a run of blanks stays", "a\n\n b \nc&#10;d", "a\nb c d"},
      {"scripts, styles, comments", "x<SCRIPT a>1<2</b></script >y<style>p{}</style><!-- > -->z",
       "xyz"},
      {"only the exact names drop content", "<scripture>a</scripture><style-x>b", "a b"},
      {"a lone < is text", "1 < 2 <3 > 0 <", "1 < 2 <3 > 0 <"},
      {"entities", "&lt;&amp;lt;&#65;&#x42;&nbsp;&#128;&#0;&#65 &x;&#",
       "<&lt;AB &#128;&#0;&#65 &x;&#"},
      {"a megabyte of unclosed scripts", "a" + scripts, "a"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    dovrik_buffer_t text;
    dovrik_html_to_text(c.html, &text);
    dovrik_test_ok(text.view() == c.text, c.what);
  }
  return dovrik_test_done();
}
