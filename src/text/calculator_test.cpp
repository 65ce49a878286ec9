/*
 * Evaluates a table of expressions and compares the outcome of each as a string. The helper turns
 * a run into text, with one form for a value, one for an error and one for input left unread, so a
 * single comparison covers all three. Rows that name no mode use AUTO; the others divide in a mode
 * that cuts.
 */
#include "text/calculator.h"

#include <string>

#include "selftest/tap.h"

namespace {

// "num/den", " r num/den" behind it when something was dropped; or "code@position".
std::string evaluate(const std::string& text, int mode) {
  dovrik_calc_state_t state = {.text = text.data(), .length = text.size(), .mode = mode};
  dovrik_calc_value_t value;
  if (dovrik_calc_parse_expr(&state, &value) != 0)
    return state.error_code + ("@" + std::to_string(state.error_position));
  // Stopping early is no error to the parser: 0,125 yields 0 and ends at the comma, which shows as
  // rest@1.
  if (state.cursor < text.size()) return "rest@" + std::to_string(state.cursor);
  const auto show = [](dovrik_calc_value_t v) {
    return std::to_string(v.num) + (v.den == 1 ? "" : "/" + std::to_string(v.den));
  };
  // Gives "3 r 3/10" for 1.5/0.4 when division cuts; a zero remainder is left out.
  return show(value) + (state.remainder.num ? " r " + show(state.remainder) : "");
}

}  // namespace

int test_calculator() {
  // Written as a difference because the literal 9223372036854775808 is refused even behind a minus
  // sign.
  const std::string lowest = "(-9223372036854775807 - 1)";
  // Grows to 512 values, exactly what one evaluation may read; the row that adds one more must
  // fail.
  std::string ones = "1";
  for (int i = 1; i < 512; i++) ones += "+1";
  const struct {
    std::string text, want;  // an error without "@" may be anywhere
    int mode = DOVRIK_CALC_AUTO;
  } cases[] = {
      {"1 + 2 * 3 - (4 - 1) ", "4"},
      {"-2^2 + 2 ** -3", "-31/8"},
      {"2^3^2", "512"},
      {"1 | 6 xor 3 & 1 << 1", "5"},
      {"~(-5) + ~~1 + + 2*-3", "-1"},
      {"--5", "expected_expression@1"},
      {"-7 >> 1", "-4"},
      {"20% of 50 + 10%4 + -10 mod 4", "10"},
      {"50%% + 1", "201/200"},
      {"0xff + 0b1_1 + 0o17 + 1.5e1 + 25e-1", "581/2"},
      {"1,000,000.5 + 2_000", "2004001/2"},
      {"0,125", "rest@1"},
      {"1234,567", "rest@4"},
      {"0.5,125", "rest@3"},
      {"max(5,100)", "invalid_number@4"},
      {"max((5,100), 7) + min(0,125)", "5100"},
      {"align_up(1000,512) + ceil_div(1000, 512)", "1026"},
      {"align_up(-5, 4)", "-4"},
      {"align_down(-5, 4)", "-8"},
      {"floor_div(-7, 2) * 10 + ceil_div(7, -2)", "-43"},
      {"1/4000000000 + 1/4000000000", "1/2000000000"},
      {"max(2^62/3, 2^62/5) * (3/2^61)", "2"},
      {"(-2)^63 % -1", "0"},
      {"7/2 + 4/2", "5 r 1", DOVRIK_CALC_INTEGER},
      {"1.5/0.4", "3 r 3/10", DOVRIK_CALC_INTEGER},
      {"-7/2", "-3 r -1", DOVRIK_CALC_BITWISE},
      {lowest + " / -1", "overflow", DOVRIK_CALC_INTEGER},
      {"abs" + lowest, "overflow"},
      {"9223372036854775807 + 1", "overflow"},
      {"1 + 9223372036854775808", "overflow@4"},
      {"2 ^ 63", "overflow"},
      {"2 << 62", "overflow"},
      {"1e20", "overflow@0"},
      {"0.1234567890123456789", "overflow@0"},
      {"1 << 63", "shift_out_of_range"},
      {"1 ^ 1000001", "exponent_too_large"},
      {"1 / 0", "division_by_zero"},
      {"0 ^ -1", "division_by_zero"},
      {"1.5 & 1", "requires_integer"},
      {"align_up(1, 0)", "invalid_alignment"},
      {"0x", "invalid_number"},
      {"1e", "invalid_number"},
      {"pi", "unsupported_identifier"},
      {"sin(1)", "unsupported_function"},
      {"min()", "bad_arity"},
      {"f(1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1)", "too_many_arguments"},
      {"(1", "expected_rparen"},
      {ones, "512"},
      {ones + "+1", "too_complex"},
      {std::string(4096, '('), "too_complex"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    const std::string got = evaluate(c.text, c.mode);
    // Without a position in want, the code is matched up to its "@", so "overflow" accepts
    // overflow@ with any number. The label is cut because one row holds 4096 parentheses.
    dovrik_test_ok(got == c.want || got.starts_with(c.want + "@"),
                   (c.text.substr(0, 50) + " gives " + got).c_str());
  }
  return dovrik_test_done();
}
