/*
 * Runs the TAP reader over two tables, one of single lines and one of whole outputs, and then
 * looks for a first failure.
 */
#include "selftest/tap_reader.h"

#include <iterator>

#include "selftest/tap.h"

int test_tap_reader() {
  static constexpr struct {
    std::string_view line;
    bool tap;
  } lines[] = {
      {"  ok 2 - b", true},
      {"not ok 2 - b", true},
      {"1..10", true},
      {"# note", true},
      {"", true},
      {"Bail out!", true},
      {"ok-abc", false},
      {"not oklahoma", false},
      {"random text", false},
      {"1.5", false},
  };
  // The reason is expected even where the test doesn't count as skipped, as in the second and
  // third rows.
  static constexpr struct {
    std::string_view output;
    bool skipped;
    std::string_view reason;
  } outputs[] = {
      {"1..2\nok 1 - a # SKIP no tool\nok 2 - b # SKIP no tool\n", true, "no tool"},
      {"1..2\nok 1 - a\nok 2 - b # SKIP no tool\n", false, "no tool"},
      {"1..2\nok 1 - a # SKIP no tool\nnot ok 2 - b\n", false, "no tool"},
      {"1..0 # SKIP svn not found\n", true, "svn not found"},
      {"1..0\n", false, ""},
      {"1..1\nok-abc # SKIP no tool\n", false, ""},
  };
  // Taken from the tables, so a new row needs no change here: 10 + 6 + 1 = 17.
  dovrik_test_plan(std::size(lines) + std::size(outputs) + 1);
  // data() may serve as a C string because each view covers a whole literal.
  for (const auto& c : lines) dovrik_test_ok(is_tap_line(c.line) == c.tap, c.line.data());
  for (const auto& c : outputs) {
    std::string_view reason;
    bool skipped = detect_skip(c.output, &reason);
    dovrik_test_ok(skipped == c.skipped && reason == c.reason, "skip detection");
  }
  // "not okay" must be passed over, and the indentation of the real failure must be gone.
  dovrik_test_ok(
      extract_first_not_ok("ok 1\nnot okay\n  not ok 2 - b\nnot ok 3\n") == "not ok 2 - b",
      "the first failure is found");
  return dovrik_test_done();
}
