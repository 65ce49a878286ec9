/*
 * Runs a few texts through the census and compares the counts, joined into one string, with the
 * expected one. Each text is fed in several piece sizes and must give the same counts every time.
 */
#include "text/text_census.h"

#include <string>

#include "selftest/tap.h"

int test_text_census() {
  std::string long_line;
  for (int i = 0; i < 3000; i++) long_line += "ä ";
  const struct {
    std::string text;
    const char* counts;  // lines, words, characters, longest line; LF, CR LF, newline at the end
  } cases[] = {
      {"hello\nworld\n", "2 2 12 5 101"},
      {"a\r\nb c\r\n", "2 3 8 3 011"},
      {"a\rbb\r\rc\n\r\nd", "6 4 11 2 110"},
      {long_line, "1 3000 6000 9000 000"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    bool all = true;
    // Small steps cut inside "ä" and between CR and LF. The 9000 bytes of the long line at once
    // need more than the 255 rounds after which the lanes are summed.
    for (const size_t step : {size_t{1}, size_t{2}, size_t{37}, c.text.size()}) {
      dovrik_text_census_t census;
      for (size_t at = 0; at < c.text.size(); at += step) census.add(c.text.substr(at, step));
      census.finish();
      std::string counts;
      for (const int64_t n : {census.lines, census.words, census.characters, census.max_line_bytes})
        counts += std::to_string(n) + " ";
      for (const bool b : {census.has_lf, census.has_crlf, census.ends_with_newline})
        counts += b ? '1' : '0';
      all &= counts == c.counts;
    }
    dovrik_test_ok(all, c.counts);
  }
  return dovrik_test_done();
}
