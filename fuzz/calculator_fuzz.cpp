// A value is in lowest terms, a failure has a code and a place.
#include <numeric>

#include "fuzz.h"
#include "text/calculator.h"

DOVRIK_FUZZ(input) {
  for (const int mode : {DOVRIK_CALC_AUTO, DOVRIK_CALC_INTEGER}) {
    dovrik_calc_state_t state = {.text = input.data(), .length = input.size(), .mode = mode};
    dovrik_calc_value_t value;
    if (dovrik_calc_parse_expr(&state, &value) == 0)
      dovrik_fuzz_require(value.den > 0 && std::gcd(value.num % value.den, value.den) == 1);
    else
      dovrik_fuzz_require(state.error_code[0] && state.error_position <= input.size());
    dovrik_fuzz_require(state.cursor <= input.size());
  }
}
