// A recursive descent with one function a level. Every operation works in 128 bits, where no sum of
// two products of operands can overflow, and only its reduced result must fit 64.
#include "text/calculator.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/arena.h"
#include "base/hex.h"

namespace {

using value_t = dovrik_calc_value_t;
using wide_t = __int128;

// Also bounds the recursion: every way back into a looser level passes through primary, which does
// the counting.
constexpr size_t max_nodes = 512;
constexpr size_t max_arguments = 16;
constexpr size_t max_name = 30;
constexpr int64_t max_exponent = 1'000'000;
constexpr const char* out_of_range = "calculation exceeds signed 64-bit range";

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
bool is_letter(char c) {
  return c == '_' || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
}
bool is_word(char c) {
  return is_letter(c) || is_digit(c);
}

wide_t magnitude(wide_t n) {
  return n < 0 ? -n : n;
}

// Euclid's method; remainders may be negative, hence the magnitude. gcd(0, d) is d, which turns
// 0/d into 0/1 in set.
wide_t gcd(wide_t a, wide_t b) {
  while (b != 0) a = std::exchange(b, a % b);
  return magnitude(a);
}

// C++ cuts toward zero, so one is taken off when something is left over and the signs differ: -7 /
// 2 is -3 with -1 left, so the floor is -4.
wide_t floor_div(wide_t a, wide_t b) {
  return a / b - (a % b != 0 && (a < 0) != (b < 0));
}
wide_t ceil_div(wide_t a, wide_t b) {
  return -floor_div(-a, b);
}

// Cross-multiplying keeps the order because den is positive in both.
bool is_less(const value_t& a, const value_t& b) {
  return wide_t{a.num} * b.den < wide_t{b.num} * a.den;
}

// Each rule leaves its value in `v`, or is false with the error recorded.
class evaluator_t {
 public:
  explicit evaluator_t(dovrik_calc_state_t& state) : s_(state), text_(state.text, state.length) {}

  // `in_list`: a comma would end it.
  bool expression(value_t& v, bool in_list) {
    // Parentheses inside an argument list allow grouping commas again, and the list's own setting
    // comes back behind them: max((5,100), 7) is 5100.
    const bool outer = std::exchange(in_list_, in_list);
    const bool ok = bitwise(v, 0);
    in_list_ = outer;
    return ok;
  }

 private:
  // --- text ---

  char peek(size_t ahead = 0) const {
    return s_.cursor + ahead < text_.size() ? text_[s_.cursor + ahead] : '\0';
  }

  void skip_blanks() {
    while (peek() == ' ' || (peek() >= '\t' && peek() <= '\r')) s_.cursor++;
  }

  // Blanks are skipped even if the token is missing; that is what moves the cursor past trailing
  // blanks. A word must end where the token does, so "of" is not found in "offset".
  bool take(std::string_view token) {
    skip_blanks();
    if (!text_.substr(s_.cursor).starts_with(token)) return false;
    if (is_letter(token[0]) && is_word(peek(token.size()))) return false;
    s_.cursor += token.size();
    return true;
  }

  bool fail_at(size_t position, const char* code, const char* message) {
    snprintf(s_.error_code, sizeof s_.error_code, "%s", code);
    snprintf(s_.error_message, sizeof s_.error_message, "%s", message);
    s_.error_position = position;
    return false;
  }
  bool fail(const char* code, const char* message) { return fail_at(s_.cursor, code, message); }

  // --- operations ---

  bool set(value_t& v, wide_t num, wide_t den = 1, const char* message = out_of_range) {
    // Takes any den but 0. A negative common factor moves the sign into num. Reducing comes before
    // the range check: 1/4000000000 added to itself is 8000000000/16000000000000000000, which fits
    // only as 1/2000000000.
    const wide_t common = den < 0 ? -gcd(num, den) : gcd(num, den);
    num /= common;
    den /= common;
    if (num < INT64_MIN || num > INT64_MAX || den > INT64_MAX) return fail("overflow", message);
    v = {static_cast<int64_t>(num), static_cast<int64_t>(den)};
    return true;
  }

  // Lowest terms make den == 1 the whole test, so 4/2 passes. The default b is 0/1 and passes too,
  // for calls with one operand.
  bool integers(value_t a, value_t b = {}) {
    return (a.den == 1 && b.den == 1) ||
           fail("requires_integer",
                "operator requires an integer operand; use integer inputs or another mode");
  }

  bool add(value_t& v, value_t w, int sign) {
    return set(v, wide_t{v.num} * w.den + wide_t{w.num} * v.den * sign, wide_t{v.den} * w.den);
  }

  bool multiply(value_t& v, value_t w) {
    return set(v, wide_t{v.num} * w.num, wide_t{v.den} * w.den);
  }

  // The quotient is p / q. In the cutting modes, p % q over the product of both dens is what v has
  // left: 1.5 / 0.4 has p = 15 and q = 4, so 3 with 3/10 left. An exact division keeps the
  // remainder of an earlier one.
  bool divide(value_t& v, value_t w) {
    if (w.num == 0) return fail("division_by_zero", "division by zero");
    const wide_t p = wide_t{v.num} * w.den, q = wide_t{v.den} * w.num;
    if (s_.mode != DOVRIK_CALC_INTEGER && s_.mode != DOVRIK_CALC_BITWISE) return set(v, p, q);
    return (p % q == 0 || set(s_.remainder, p % q, wide_t{v.den} * w.den)) && set(v, p / q);
  }

  // The sign follows the dividend: -10 mod 4 is -2. The dividend is widened because INT64_MIN % -1
  // would overflow in 64 bits.
  bool modulo(value_t& v, value_t w) {
    if (!integers(v, w)) return false;
    return w.num ? set(v, wide_t{v.num} % w.num) : fail("division_by_zero", "modulo by zero");
  }

  bool raise(value_t& v, value_t exponent) {
    if (!integers(exponent)) return false;
    if (exponent.num == INT64_MIN) return fail("overflow", "negative exponent overflows");
    if (magnitude(exponent.num) > max_exponent)
      return fail("exponent_too_large", "exponent exceeds configured cap");
    value_t base = std::exchange(v, {1, 1});
    if (exponent.num < 0) {
      if (base.num == 0)
        return fail("division_by_zero", "zero cannot be raised to a negative exponent");
      // A negative exponent turns the base over once, up front; set moves a minus sign back into
      // num.
      if (!set(base, base.den, base.num, "negative exponent normalization overflowed"))
        return false;
    }
    // Squares the base once per bit: 2^-3 has base 1/2 and bits 11, so v becomes 1/2, then 1/8. No
    // square follows the top bit; for 2^32 it would be 2^64 and fail although the result fits.
    for (wide_t bits = magnitude(exponent.num); bits; bits >>= 1)
      if (((bits & 1) && !multiply(v, base)) || (bits > 1 && !multiply(base, base))) return false;
    return true;
  }

  // --- levels ---

  bool bitwise(value_t& v, size_t level) {
    // Loosest first; the index is the level, and behind the last one comes shifts.
    static constexpr std::string_view operators[] = {"|", "xor", "&"};
    if (level == std::size(operators)) return shifts(v);
    if (!bitwise(v, level + 1)) return false;
    for (value_t w; take(operators[level]);) {
      if (!bitwise(w, level + 1) || !integers(v, w)) return false;
      v.num = level == 0 ? v.num | w.num : level == 1 ? v.num ^ w.num : v.num & w.num;
    }
    return true;
  }

  bool shifts(value_t& v) {
    if (!sum(v)) return false;
    for (value_t w;;) {
      const bool left = take("<<");
      if (!left && !take(">>")) return true;
      if (!sum(w) || !integers(v, w)) return false;
      if (w.num < 0 || w.num > 62) return fail("shift_out_of_range", "shift count must be 0..62");
      // Multiplying works for negative values too, and with a count up to 62 the product stays
      // within 2^125. The right shift rounds down: -7 >> 1 is -4.
      const wide_t shifted = left ? v.num * (wide_t{1} << w.num) : v.num >> w.num;
      if (!set(v, shifted, 1, "left shift exceeds signed 64-bit range")) return false;
    }
  }

  bool sum(value_t& v) {
    if (!term(v)) return false;
    for (value_t w; const int sign = take("+") ? 1 : take("-") ? -1 : 0;)
      if (!term(w) || !add(v, w, sign)) return false;
    return true;
  }

  bool term(value_t& v) {
    if (!unary(v)) return false;
    for (value_t w;;) {
      // Neither "**" nor a percent sign gets this far, as power and prefix have read them; "*" and
      // "%" here are plain operators.
      const auto operation = take("*") || take("of")    ? &evaluator_t::multiply
                             : take("/")                ? &evaluator_t::divide
                             : take("%") || take("mod") ? &evaluator_t::modulo
                                                        : nullptr;
      if (!operation) return true;
      if (!unary(w) || !(this->*operation)(v, w)) return false;
    }
  }

  bool unary(value_t& v) {
    while (take("+")) {
    }
    // One minus at most, and it is applied after the power: -2^2 is -4, and --5 is an error.
    if (!take("-")) return power(v);
    return power(v) && set(v, -wide_t{v.num}, v.den, "negation overflows signed 64-bit range");
  }

  bool power(value_t& v) {
    if (!prefix(v)) return false;
    value_t exponent;
    // The exponent is read by unary, which comes back here: 2^3^2 is 2^9, and 2 ** -3 may have its
    // sign.
    return !(take("^") || take("**")) || (unary(exponent) && raise(v, exponent));
  }

  bool prefix(value_t& v) {
    size_t complements = 0;
    while (take("~")) complements++;
    if (!primary(v)) return false;
    // Percent signs come before the complement, so ~200% is ~2, or -3. Two complements cancel, yet
    // their operand must still be an integer.
    while (take_percent())
      if (!divide(v, {100, 1})) return false;
    if (complements && !integers(v)) return false;
    if (complements % 2) v.num = ~v.num;
    return true;
  }

  // A "%" that clings to a value is a percent sign, unless another value follows it.
  bool take_percent() {
    if (peek() != '%') return false;
    const size_t sign = s_.cursor++;
    const bool is_percent =
        take("of") || !(is_word(peek()) || peek() == '(' || peek() == '.' || peek() == '~');
    // The look ahead may have moved over blanks or "of"; the cursor goes back to the sign or to
    // just behind it. 10%4 is a modulo, while 10%-4 is a tenth minus 4.
    s_.cursor = sign + is_percent;
    return is_percent;
  }

  bool primary(value_t& v) {
    if (++s_.nodes > max_nodes) return fail("too_complex", "expression exceeds AST node cap");
    // This also skips blanks, so the peeks below see the first character of a value.
    if (take("("))
      return expression(v, false) && (take(")") || fail("expected_rparen", "expected ')'"));
    if (is_digit(peek()) || peek() == '.') return number(v);
    if (is_letter(peek())) return call(v);
    return fail("expected_expression", "expected number, function, or '('");
  }

  // --- numbers ---

  struct literal_t {
    size_t start;
    int base = 10;
    // The digits go into num as if there were no point: 1.5 is 15 over 10 until set reduces it.
    int64_t num = 0, den = 1;
    size_t places = 0;
  };

  bool number(value_t& v) {
    literal_t n = {s_.cursor};
    const char marker = peek() == '0' ? peek(1) | 0x20 : 0;
    n.base = marker == 'x' ? 16 : marker == 'b' ? 2 : marker == 'o' ? 8 : 10;
    if (n.base != 10) s_.cursor += 2;
    if (!digits(n)) return false;
    for (size_t i = 0; i < n.places; i++)
      if (__builtin_mul_overflow(n.den, 10, &n.den))
        return fail_at(n.start, "overflow", "decimal literal is too precise");
    if (n.base == 10 && (peek() | 0x20) == 'e' && !scale(n)) return false;
    return set(v, n.num, n.den);
  }

  bool three_digits_follow() const {
    return is_digit(peek(1)) && is_digit(peek(2)) && is_digit(peek(3)) && !is_digit(peek(4));
  }

  bool digits(literal_t& n) {
    // A number with a leading 0 takes no grouping commas: 0,125 ends at the comma.
    const bool may_group = n.base == 10 && peek() != '0';
    size_t group = 0;  // digits since the start or the last comma
    for (bool point = false;; s_.cursor++) {
      const char c = peek();
      if (const int digit = dovrik_hex_digit(c); digit >= 0 && digit < n.base) {
        if (__builtin_mul_overflow(n.num, n.base, &n.num) ||
            __builtin_add_overflow(n.num, digit, &n.num))
          return fail_at(n.start, "overflow", "numeric literal exceeds signed 64-bit range");
        group++;
        n.places += point;
      } else if (c == '.' && n.base == 10 && !point) {
        point = true;
      } else if (c == ',' && may_group && !point && group <= 3 && three_digits_follow()) {
        // Reached by max(5,100), which could hold one number or two. max(5,10) and max(0,125) do
        // not get here, as their commas cannot group.
        if (in_list_)
          return fail_at(n.start, "invalid_number",
                         "ambiguous ',' in an argument list; group digits with '_', or put a "
                         "blank after a ',' between arguments");
        group = 0;
      } else if (c != '_') {
        // Any other character ends the literal and stays unread. Without a digit before it, as in
        // "0x", that is an error.
        return group > 0 || fail_at(n.start, "invalid_number", "expected numeric literal");
      }
    }
  }

  bool scale(literal_t& n) {
    const bool down = peek(1) == '-';
    s_.cursor += 1 + (down || peek(1) == '+');
    if (!is_digit(peek())) return fail_at(n.start, "invalid_number", "invalid decimal exponent");
    int count = 0;
    for (; is_digit(peek()); s_.cursor++) {
      // Tested before the next digit is added, so count ends at 189 at most.
      if (count > 18) return fail_at(n.start, "overflow", "decimal exponent is too large");
      count = count * 10 + (peek() - '0');
    }
    // A factor of 10 is cancelled on one side before the other is multiplied: 1.5e1 goes from
    // 15/10 to 15/1, while 25e-1 becomes 25/10. Places and exponent thus offset each other before
    // anything can overflow.
    int64_t &shrinks = down ? n.num : n.den, &grows = down ? n.den : n.num;
    for (; count > 0; count--) {
      if (shrinks % 10 == 0)
        shrinks /= 10;
      else if (__builtin_mul_overflow(grows, 10, &grows))
        return fail_at(n.start, "overflow", "decimal exponent exceeds signed 64-bit range");
    }
    return true;
  }

  // --- functions ---

  bool call(value_t& v) {
    const size_t start = s_.cursor;
    while (is_word(peek())) s_.cursor++;
    const std::string_view name = text_.substr(start, s_.cursor - start);
    if (name.size() > max_name)
      return fail_at(start, "identifier_too_long", "identifier is too long");
    if (!take("("))
      return fail("unsupported_identifier",
                  "bare identifiers are not supported; did you mean a function call?");
    value_t arguments[max_arguments];
    size_t count = 0;
    if (!take(")")) {
      do {
        // Has to come before the store below, which would otherwise write past the array.
        if (count == max_arguments)
          return fail("too_many_arguments", "function argument cap is 16");
        if (!expression(arguments[count++], true)) return false;
      } while (take(","));
      if (!take(")")) return fail("expected_rparen", "expected ')' after function arguments");
    }
    // The name is looked up after the arguments are read, so an error in those is reported first.
    return apply(v, name, {arguments, count});
  }

  bool apply(value_t& v, std::string_view name, std::span<const value_t> a) {
    if (name == "abs") {
      if (a.size() != 1) return fail("bad_arity", "abs expects 1 argument");
      return set(v, magnitude(a[0].num), a[0].den, "abs overflows signed 64-bit range");
    }
    if (name == "min" || name == "max") {
      if (a.empty()) return fail("bad_arity", "min/max expect arguments");
      v = name == "min" ? *std::min_element(a.begin(), a.end(), is_less)
                        : *std::max_element(a.begin(), a.end(), is_less);
      return true;
    }
    if (name == "ceil_div" || name == "floor_div") {
      if (a.size() != 2) return fail("bad_arity", "ceil_div/floor_div expect 2 arguments");
      if (!integers(a[0], a[1])) return false;
      if (a[1].num == 0) return fail("division_by_zero", "division by zero");
      return name == "ceil_div" ? set(v, ceil_div(a[0].num, a[1].num), 1, "ceil_div overflowed")
                                : set(v, floor_div(a[0].num, a[1].num), 1, "floor_div overflowed");
    }
    if (name == "align_up" || name == "align_down") {
      if (a.size() != 2) return fail("bad_arity", "align_up/down expect 2 arguments");
      if (!integers(a[0], a[1])) return false;
      if (a[1].num <= 0) return fail("invalid_alignment", "alignment must be positive");
      // align_up(-5, 4) takes -1 step and gives -4; align_down takes -2 steps and gives -8.
      const wide_t steps = (name == "align_up" ? ceil_div : floor_div)(a[0].num, a[1].num);
      return set(v, steps * a[1].num, 1, "alignment result overflowed");
    }
    return fail("unsupported_function",
                "unsupported function; supported: abs, min, max, ceil_div, floor_div, align_up, "
                "align_down");
  }

  dovrik_calc_state_t& s_;
  const std::string_view text_;
  bool in_list_ = false;
};

}  // namespace

int dovrik_calc_parse_expr(dovrik_calc_state_t* state, dovrik_calc_value_t* out) {
  // Kept apart so that *out is left alone on failure.
  value_t value;
  if (!evaluator_t(*state).expression(value, false)) return -1;
  *out = value;
  return 0;
}

char* dovrik_calc_format_int(dovrik_arena_t* arena, int64_t value, int base) {
  static constexpr struct {
    const char* prefix;
    int radix;
  } forms[] = {{"", 10}, {"0x", 16}, {"0b", 2}, {"0o", 8}};
  const auto& form = forms[base >= DOVRIK_CALC_HEX && base <= DOVRIK_CALC_OCT ? base - 1 : 0];
  // Room for 64 binary digits and the NUL, which to_chars does not write.
  char digits[65] = "";
  // Unsigned because the magnitude of INT64_MIN does not fit int64_t; the sign is printed on its
  // own.
  std::to_chars(digits, digits + 64, static_cast<uint64_t>(magnitude(value)), form.radix);
  return dovrik_arena_sprintf(arena, "%s%s%s", value < 0 ? "-" : "", form.prefix, digits);
}

char* dovrik_calc_format_decimal(dovrik_arena_t* arena, int64_t num, int64_t den, int digits,
                                 bool* exact) {
  if (den <= 0) return nullptr;
  std::string text = num < 0 ? "-" : "";
  text += std::to_string(static_cast<uint64_t>(magnitude(num) / den));
  if (digits > 0) text += '.';
  // Long division: 22/7 to two places gives 3 with rest 1, then 10/7 is 1 with rest 3 and 30/7 is
  // 4 with rest 2, so 3.14 and not exact. The minus stays even if the digits shown are all 0.
  wide_t rest = magnitude(num) % den;
  for (int i = 0; i < digits; i++, rest = rest * 10 % den)
    text += static_cast<char>('0' + rest * 10 / den);
  *exact = rest == 0;
  return dovrik_arena_strdup(arena, text.c_str());
}
