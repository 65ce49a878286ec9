/*
 * Feeds whole results, output and error block together, to the function that removes repeated
 * errors, and compares the text that is left.
 */
#include "tools/error_echo.h"

#include <cstdio>

#include "selftest/tap.h"

int test_error_echo() {
  // `block` lacks the first line end of `echo`, because the cut removes the line ends between the
  // output and the block as well.
  const std::string end = "\n[exit code: 1]", echo = dovrik_error_echo_write("bad\nworse\n") + end,
                    block = echo.substr(1);
  const struct {
    const char* label;
    std::string result, spared;
  } cases[] = {
      {"errors that end the output are said once", "out\nbad\nworse\n" + echo, "out\n" + block},
      {"also without a last line end", "bad\nworse" + echo, block},
      {"also before notes on the command", "out\nbad\nworse\n\n[ended]\n[advice]" + echo,
       "out\n[ended]\n[advice]" + echo},
      {"a line that only ends like them stays", "not bad\nworse\n" + echo,
       "not bad\nworse\n" + echo},
      {"errors amid the output are named", "bad\nworse\nout\n" + echo, "bad\nworse\nout\n" + echo},
      {"a result without errors stays", "out\n" + end, "out\n" + end},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    const std::string spared = dovrik_error_echo_spare(c.result);
    dovrik_test_ok(spared == c.spared, c.label);
    // Lines that begin with "#" are diagnostics in TAP, so this does not disturb the count of
    // results.
    if (spared != c.spared) printf("# got %s\n", spared.c_str());
  }
  return dovrik_test_done();
}
