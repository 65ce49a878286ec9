// text/calculator.h — arithmetic on exact fractions of 64-bit integers: a result is right or it is
// an error, never wrapped or rounded. Evaluates while it parses and allocates nothing.
//
// From the loosest to the tightest:   |   xor   &   << >>   + -   * / % mod of   sign   ^ **   ~
// then a percent sign right behind a value. Values are numbers (1.5e3, 0xff, 0b1, 0o7, 1_000,
// 1,000), parentheses and abs, min, max, ceil_div, floor_div, align_up, align_down.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;

// In lowest terms, with den > 0.
struct dovrik_calc_value_t {
  int64_t num = 0;
  int64_t den = 1;
};

// They differ only in division, which INTEGER and BITWISE cut toward zero.
enum {
  DOVRIK_CALC_AUTO = 0,
  DOVRIK_CALC_INTEGER = 1,
  DOVRIK_CALC_RATIONAL = 2,
  DOVRIK_CALC_DECIMAL = 3,
  DOVRIK_CALC_BITWISE = 4,
};

// One evaluation. The caller sets text, length and mode.
struct dovrik_calc_state_t {
  const char* text = nullptr;  // needs no NUL
  size_t cursor = 0;
  size_t length = 0;
  size_t nodes = 0;  // values read so far; at most 512
  int mode = DOVRIK_CALC_AUTO;
  char error_code[48] = "";  // of the first failure, such as "overflow"
  char error_message[256] = "";
  size_t error_position = 0;
  // What the last division that dropped something left of its dividend. 0: the result is exact.
  dovrik_calc_value_t remainder = {};
};

// Evaluates the longest expression at the cursor and leaves that behind it and the blanks that
// follow; whether the text ends there is the caller's question. 0, or -1 with the error in `state`.
int dovrik_calc_parse_expr(dovrik_calc_state_t* state, dovrik_calc_value_t* out);

enum { DOVRIK_CALC_DEC = 1, DOVRIK_CALC_HEX = 2, DOVRIK_CALC_BIN = 3, DOVRIK_CALC_OCT = 4 };

// "-31", "-0x1f", "-0b11111", "-0o37"; other bases count as decimal. NULL without memory.
char* dovrik_calc_format_int(dovrik_arena_t* arena, int64_t value, int base);

// Exactly `digits` places, cut and not rounded; *exact tells whether nothing was cut. NULL without
// memory and unless den > 0.
char* dovrik_calc_format_decimal(dovrik_arena_t* arena, int64_t num, int64_t den, int digits,
                                 bool* exact);
