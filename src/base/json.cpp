#include "base/json.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/byte_order.h"
#include "base/hex.h"
#include "base/json_scan.h"
#include "base/utf8.h"

namespace {

constexpr int max_depth = 128;

bool is_digit(char c) {
  return static_cast<unsigned char>(c - '0') < 10;
}

bool all_digits(uint64_t word) {
  constexpr uint64_t high_halves = 0xF0F0F0F0F0F0F0F0;
  return (word & (word + 0x0606060606060606) & high_halves) == 0x3030303030303030;
}

// Value of eight digits, the first in the lowest byte: joins neighbours to pairs, pairs to fours.
uint64_t eight_digits(uint64_t word) {
  word = (word & 0x0F0F0F0F0F0F0F0F) * (10 << 8 | 1) >> 8;
  word = (word & 0x00FF00FF00FF00FF) * (100 << 16 | 1) >> 16;
  return (word & 0x0000FFFF0000FFFF) * (uint64_t{10000} << 32 | 1) >> 32;
}

// What a letter behind a backslash stands for; 0 for nothing.
constexpr auto escaped = [] {
  std::array<char, 256> values{};
  constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
  for (size_t i = 0; i < letters.size(); i++)
    values[static_cast<unsigned char>(letters[i])] = meanings[i];
  return values;
}();

// Value of the four hexadecimal digits at `p`, or -1. Stops at the first byte that is none.
int hex4(const char* p) {
  int value = 0;
  for (int i = 0; i < 4; i++) {
    const int digit = dovrik_hex_digit(p[i]);
    if (digit < 0) return -1;
    value = value << 4 | digit;
  }
  return value;
}

// Reads what follows "\u" at `p`, a surrogate pair included, and moves `p` behind it. -1 when that
// is no character. The first four bytes may be read in any case, others only before `end`.
int64_t unicode_escape(const char*& p, const char* end) {
  const int first = hex4(p);
  if (first < 0 || (first >= 0xDC00 && first <= 0xDFFF)) return -1;
  if (first < 0xD800 || first > 0xDFFF) {
    p += 4;
    return first;
  }
  if (end - p < 10 || p[4] != '\\' || p[5] != 'u') return -1;
  const int second = hex4(p + 6);
  if (second < 0xDC00 || second > 0xDFFF) return -1;
  p += 10;
  return ((first - 0xD800) << 10) + (second - 0xDC00) + 0x10000;
}

// 5^n shifted up to 64 bits, and 2^127 divided by that.
struct divisor_t {
  uint64_t value;
  uint64_t reciprocal;
  int up;
};
constexpr auto divisors = [] {
  std::array<divisor_t, 28> all{};
  uint64_t power = 1;
  for (divisor_t& d : all) {
    d.up = std::countl_zero(power);
    d.value = power << d.up;
    d.reciprocal = static_cast<uint64_t>((~static_cast<unsigned __int128>(0) >> 1) / d.value);
    power *= 5;
  }
  return all;
}();

// The double nearest to mantissa / 10^digits, for up to 27 digits.
double scaled_down(uint64_t mantissa, int digits) {
  static constexpr double powers_of_10[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                            1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                            1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
  if (mantissa == 0) return 0;
  // Where both operands are exact, the division rounds correctly.
  if (mantissa <= uint64_t{1} << 53 && digits <= 22)
    return static_cast<double>(mantissa) / powers_of_10[digits];

  // Both sides shifted up to 64 bits, the quotient has 62 or 63. One multiplication finds it but
  // for its last bits, which matter only close to the middle between two doubles.
  const int up = std::countl_zero(mantissa);
  const auto& divisor = divisors[digits];
  const auto wide = static_cast<unsigned __int128>(mantissa << up);
  auto quotient = static_cast<int64_t>(wide * divisor.reciprocal >> 65);
  if (static_cast<double>(quotient) != static_cast<double>(quotient + 2)) {
    quotient = static_cast<int64_t>((wide << 62) / divisor.value);
    if ((wide << 62) % divisor.value != 0) quotient |= 1;
  }
  const uint64_t exponent = 1023 + divisor.up - up - 62 - digits;
  return static_cast<double>(quotient) * std::bit_cast<double>(exponent << 52);
}

// Where the members of open containers gather until their number is known. Small texts stay on the
// machine's stack.
template <class T>
class gather_t {
 public:
  gather_t() = default;
  ~gather_t() {
    if (data_ != first_) free(data_);
  }
  gather_t(const gather_t&) = delete;
  gather_t& operator=(const gather_t&) = delete;

  size_t count() const { return count_; }
  void shrink(size_t count) { count_ = count; }
  T& operator[](size_t i) { return data_[i]; }

  // Appends a place for the caller to fill. False when memory runs out.
  bool add() {
    if (count_ == capacity_ && !grow()) return false;
    count_++;
    return true;
  }

 private:
  bool grow() {
    const size_t size = capacity_ * 2 * sizeof(T);
    auto* grown = static_cast<T*>(realloc(data_ == first_ ? nullptr : data_, size));
    if (!grown) return false;
    if (data_ == first_) memcpy(grown, first_, sizeof first_);
    data_ = grown;
    capacity_ *= 2;
    return true;
  }

  T first_[64];
  T* data_ = first_;
  size_t count_ = 0;
  size_t capacity_ = std::size(first_);
};

// Decoded strings, packed side by side into pieces of the arena.
class strings_t {
 public:
  explicit strings_t(dovrik_arena_t* arena) : arena_(arena) {}

  // Returns room for `n` bytes; NULL when memory runs out. All strings to come need no more than
  // `most` together.
  char* reserve(size_t n, size_t most) {
    if (n > room_) {
      const size_t size = std::max(n, std::min(most, piece));
      next_ = static_cast<char*>(dovrik_arena_push(arena_, size));
      room_ = next_ ? size : 0;
    }
    return next_;
  }

  // Keeps the first `n` bytes of the room.
  void keep(size_t n) {
    assert(n <= room_);
    next_ += n;
    room_ -= n;
  }

 private:
  static constexpr size_t piece = 8192;

  dovrik_arena_t* arena_;
  char* next_ = nullptr;
  size_t room_ = 0;
};

class parser_t {
 public:
  parser_t(std::string_view text, dovrik_arena_t* arena)
      : p_(text.data()), end_(p_ + text.size()), arena_(arena), strings_(arena) {}

  int document(dovrik_json_t& out) {
    skip_blanks();
    values_.add();
    if (const int code = value(0, 0)) return code;
    skip_blanks();
    out = values_[0];
    return p_ == end_ ? 0 : DOVRIK_ERR_JSON_SYNTAX;
  }

  size_t left() const { return static_cast<size_t>(end_ - p_); }

 private:
  int unexpected() const { return p_ == end_ ? DOVRIK_ERR_JSON_EOF : DOVRIK_ERR_JSON_SYNTAX; }

  // The current byte; NUL, which fits nowhere, at the end.
  char peek() const { return p_ != end_ ? *p_ : '\0'; }

  void skip_blanks() {
    const char* p = p_;
    while (p != end_ && (*p == ' ' || *p == '\n' || *p == '\r' || *p == '\t')) {
      p++;
      while (end_ - p >= 8 && dovrik_load_le64(p) == 0x2020202020202020) p += 8;  // indentation
    }
    p_ = p;
  }

  // Parses a value into values_[at], which may move meanwhile.
  int value(size_t at, int depth) {
    if (depth > max_depth) return p_ == end_ ? DOVRIK_ERR_JSON_EOF : DOVRIK_ERR_JSON_DEPTH;
    dovrik_json_t& out = values_[at];
    switch (peek()) {
      case '"':
        return string(out);
      case '[':
        return array(at, depth);
      case '{':
        return object(at, depth);
      case 't':
        out.type = DOVRIK_JSON_BOOL;
        out.boolean = true;
        return word("true");
      case 'f':
        out.type = DOVRIK_JSON_BOOL;
        out.boolean = false;
        return word("false");
      case 'n':
        out.type = DOVRIK_JSON_NULL;
        return word("null");
      default:
        if (peek() == '-' || is_digit(peek())) return number(out);
        return unexpected();
    }
  }

  int word(std::string_view text) {
    if (!std::string_view(p_, end_).starts_with(text)) return DOVRIK_ERR_JSON_SYNTAX;
    p_ += text.size();
    return 0;
  }

  // Goes on behind a member of a container: 1 at its end, 0 before the next member, else an error.
  int next(char closing) {
    skip_blanks();
    const char c = peek();
    if (c != ',' && c != closing) return unexpected();
    p_++;
    return c == closing;
  }

  // Steps over the opening bracket and tells whether the closing one follows at once.
  bool empty(char closing) {
    p_++;
    skip_blanks();
    if (peek() != closing) return false;
    p_++;
    return true;
  }

  int array(size_t at, int depth) {
    const size_t first = values_.count();
    for (int end = empty(']'); end != 1;) {
      skip_blanks();
      if (!values_.add()) return DOVRIK_ERR_JSON_NOMEM;
      if (const int code = value(values_.count() - 1, depth + 1)) return code;
      if ((end = next(']')) < 0) return end;
    }
    const size_t count = values_.count() - first;
    auto* items = push<dovrik_json_t>(count);
    if (!items) return DOVRIK_ERR_JSON_NOMEM;
    std::copy_n(&values_[first], count, items);
    values_.shrink(first);
    values_[at].array = {DOVRIK_JSON_ARRAY, static_cast<uint32_t>(count), items};
    return 0;
  }

  int object(size_t at, int depth) {
    const size_t first = values_.count(), first_key = keys_.count();
    for (int end = empty('}'); end != 1;) {
      if (const int code = member(depth + 1)) return code;
      if ((end = next('}')) < 0) return end;
    }
    const size_t count = values_.count() - first;
    auto* members = push<dovrik_json_member_t>(count);
    if (!members) return DOVRIK_ERR_JSON_NOMEM;
    for (size_t i = 0; i < count; i++) members[i] = {keys_[first_key + i], values_[first + i]};
    values_.shrink(first);
    keys_.shrink(first_key);
    values_[at].object = {DOVRIK_JSON_OBJECT, static_cast<uint32_t>(count), members};
    return 0;
  }

  int member(int depth) {
    skip_blanks();
    if (peek() != '"') return DOVRIK_ERR_JSON_SYNTAX;
    if (!values_.add() || !keys_.add()) return DOVRIK_ERR_JSON_NOMEM;
    const size_t at = values_.count() - 1;
    if (const int code = string<true>(values_[at])) return code;
    keys_[keys_.count() - 1] = values_[at].string.bytes;
    skip_blanks();
    if (peek() != ':') return DOVRIK_ERR_JSON_SYNTAX;
    p_++;
    skip_blanks();
    return value(at, depth);
  }

  // Storage of an empty container is not NULL either.
  template <class T>
  T* push(size_t count) {
    return static_cast<T*>(dovrik_arena_push(arena_, std::max<size_t>(count, 1) * sizeof(T)));
  }

  template <bool is_key = false>
  int string(dovrik_json_t& out) {
    const char* const start = ++p_;
    p_ = dovrik_json_find_special(p_, end_);
    const bool plain = peek() == '"';
    if (!plain && peek() != '\\') return unexpected();
    const char* const close = plain ? p_ : closing_quote(p_);
    // A string without end is still searched for what is wrong before that.
    const size_t size = (close ? close : end_) - start;
    char* const bytes = strings_.reserve(size + 1 + overrun, end_ - start + overrun);
    if (!bytes) return DOVRIK_ERR_JSON_NOMEM;
    char* to = bytes;
    copy(to, start, p_ - start);
    while (p_ != close) {
      if (const int code = escape(to)) return code;
      if (is_key && !to[-1])
        to = std::copy(dovrik_json_key_nul.begin(), dovrik_json_key_nul.end(), to - 1);
      const char* const run = p_;
      p_ = dovrik_json_find_special(p_, end_);
      copy(to, run, p_ - run);
      if (p_ != close && peek() != '\\') return unexpected();
    }
    *to++ = '\0';
    p_++;
    out.string = {DOVRIK_JSON_STRING, static_cast<uint32_t>(to - bytes - 1), bytes};
    strings_.keep(to - bytes);
    return 0;
  }

  // The first quotation mark from `p` on without an odd number of backslashes before it, or NULL.
  const char* closing_quote(const char* p) const {
    for (const char* q = p; (q = static_cast<const char*>(memchr(q, '"', end_ - q))); q++) {
      const char* before = q;
      while (before != p && before[-1] == '\\') before--;
      if ((q - before) % 2 == 0) return q;
    }
    return nullptr;
  }

  // Copies `n` bytes to `to`, which has room for `overrun` more, and moves it behind them. Most
  // pieces are short: whole blocks are quicker than the exact number.
  void copy(char*& to, const char* from, size_t n) const {
    if (n <= overrun && static_cast<size_t>(end_ - from) >= overrun)
      memcpy(to, from, overrun);
    else
      memcpy(to, from, n);
    to += n;
  }

  // Decodes the escape at the current position to `to`.
  int escape(char*& to) {
    if (end_ - p_ < 2) return DOVRIK_ERR_JSON_EOF;
    if (p_[1] == 'u') {
      if (end_ - p_ < 6) return DOVRIK_ERR_JSON_EOF;
      const int64_t cp = unicode_escape(p_ += 2, end_);
      if (cp < 0) return DOVRIK_ERR_JSON_SYNTAX;
      to += dovrik_utf8_encode(static_cast<uint32_t>(cp), to);
      return 0;
    }
    const char value = escaped[static_cast<unsigned char>(p_[1])];
    if (!value) return DOVRIK_ERR_JSON_SYNTAX;
    *to++ = value;
    p_ += 2;
    return 0;
  }

  // Reads digits into `value`, which is exact up to 19 of them, and returns their number.
  ptrdiff_t digits(uint64_t& value) {
    const char* const start = p_;
    const char* p = start;
    uint64_t v = value;
    for (uint64_t word; end_ - p >= 8 && (word = dovrik_load_le64(p), all_digits(word)); p += 8)
      v = v * 100'000'000 + eight_digits(word);
    for (; p != end_ && is_digit(*p); p++) v = v * 10 + static_cast<uint64_t>(*p - '0');
    value = v;
    p_ = p;
    return p - start;
  }

  int number(dovrik_json_t& out) {
    const char* const start = p_;
    const bool negative = *p_ == '-';
    p_ += negative;
    const bool leading_zero = peek() == '0';
    uint64_t mantissa = 0;
    const ptrdiff_t whole = digits(mantissa);
    if (leading_zero && whole > 1) return DOVRIK_ERR_JSON_SYNTAX;
    if (peek() == '.' || peek() == 'e' || peek() == 'E') return real(out, start, mantissa, whole);

    if (whole == 0) return DOVRIK_ERR_JSON_SYNTAX;
    if (whole > 19 || mantissa > uint64_t{INT64_MAX} + negative) return DOVRIK_ERR_JSON_RANGE;
    out.type = DOVRIK_JSON_INT;
    out.integer = static_cast<int64_t>(negative ? 0 - mantissa : mantissa);
    return 0;
  }

  // Goes on behind the whole digits of a number that has a fraction or an exponent.
  int real(dovrik_json_t& out, const char* start, uint64_t mantissa, ptrdiff_t count) {
    int64_t exponent = 0;
    if (*p_ == '.') {
      p_++;
      const ptrdiff_t fraction = digits(mantissa);
      if (fraction == 0) return DOVRIK_ERR_JSON_SYNTAX;
      count += fraction;
      exponent = -fraction;
    }
    if (count == 0) return DOVRIK_ERR_JSON_SYNTAX;
    const char* stop = p_;
    if (peek() == 'e' || peek() == 'E') {
      p_++;
      const bool minus = peek() == '-';
      p_ += minus || peek() == '+';
      uint64_t value = 0;
      const ptrdiff_t written = digits(value);
      // An exponent without digits counts as none.
      if (written > 0) stop = p_;
      const int64_t bounded = written > 4 ? 9999 : static_cast<int64_t>(value);
      exponent += minus ? -bounded : bounded;
    }
    double value = 0;
    if (count <= 19 && exponent >= -27 && exponent <= 0) {
      value = scaled_down(mantissa, static_cast<int>(-exponent));
      if (*start == '-') value = -value;
    } else {
      const auto result = std::from_chars(start, stop, value);
      if (result.ec != std::errc() || !std::isfinite(value)) return DOVRIK_ERR_JSON_SYNTAX;
    }
    out.type = DOVRIK_JSON_DOUBLE;
    out.real = value;
    return 0;
  }

  static constexpr size_t overrun = 16;

  const char* p_;
  const char* const end_;
  dovrik_arena_t* const arena_;
  strings_t strings_;
  gather_t<dovrik_json_t> values_;
  gather_t<char*> keys_;
};

bool is_number(const dovrik_json_t* node) {
  return node->type == DOVRIK_JSON_INT || node->type == DOVRIK_JSON_DOUBLE;
}

}  // namespace

int dovrik_json_parse(std::string_view text, dovrik_arena_t* arena, dovrik_json_t** out) {
  if (!arena || !out) return -22;
  auto* root = static_cast<dovrik_json_t*>(dovrik_arena_push(arena, sizeof(dovrik_json_t)));
  if (!root || text.size() > UINT32_MAX) return DOVRIK_ERR_JSON_NOMEM;
  const int code = parser_t(text, arena).document(*root);
  if (code == 0) *out = root;
  return code;
}

size_t dovrik_json_good_until(std::string_view text) {
  const dovrik_arena_scope_t arena;
  dovrik_json_t root;
  parser_t parser(text, arena);
  return parser.document(root) == 0 ? text.size() : text.size() - parser.left();
}

std::string dovrik_json_fault_place(std::string_view text) {
  const std::string_view good = text.substr(0, dovrik_json_good_until(text));
  return " at line " + std::to_string(1 + std::count(good.begin(), good.end(), '\n')) +
         ", column " + std::to_string(good.size() - (good.rfind('\n') + 1) + 1);
}

int dovrik_json_is_valid(std::string_view text) {
  dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  return dovrik_json_parse(text, arena, &root) == 0;
}

dovrik_json_t* dovrik_json_object_get(const dovrik_json_t* object, const char* key) {
  if (!object || object->type != DOVRIK_JSON_OBJECT || !key) return nullptr;
  for (size_t i = 0; i < object->object.count; i++)
    if (strcmp(object->object.members[i].key, key) == 0) return &object->object.members[i].value;
  return nullptr;
}

dovrik_json_t* dovrik_json_array_get(const dovrik_json_t* array, size_t i) {
  if (!array || array->type != DOVRIK_JSON_ARRAY || i >= array->array.count) return nullptr;
  return &array->array.items[i];
}

int dovrik_json_bool(const dovrik_json_t* node, int fallback) {
  return node && node->type == DOVRIK_JSON_BOOL ? node->boolean : fallback;
}

int64_t dovrik_json_int(const dovrik_json_t* node, int64_t fallback) {
  return node && node->type == DOVRIK_JSON_INT ? node->integer : fallback;
}

double dovrik_json_real(const dovrik_json_t* node, double fallback) {
  return node && node->type == DOVRIK_JSON_DOUBLE ? node->real : fallback;
}

double dovrik_json_num(const dovrik_json_t* node, double fallback) {
  if (node && node->type == DOVRIK_JSON_INT) return static_cast<double>(node->integer);
  return dovrik_json_real(node, fallback);
}

const char* dovrik_json_str(const dovrik_json_t* node, const char* fallback) {
  return node && node->type == DOVRIK_JSON_STRING ? node->string.bytes : fallback;
}

int dovrik_json_compare(const dovrik_json_t* a, const dovrik_json_t* b) {
  if (!a || !b || (!is_number(a) && !is_number(b))) return 0;
  if (a->type == DOVRIK_JSON_INT && b->type == DOVRIK_JSON_INT)
    return (a->integer > b->integer) - (a->integer < b->integer);
  const double x = dovrik_json_num(a, 0), y = dovrik_json_num(b, 0);
  return (x > y) - (x < y);
}

namespace {

// Start of the first string value (behind its quotation mark) that belongs to the quoted key.
const char* find_string_of(const char* text, const char* quoted_key) {
  for (const char* hit = text; (hit = strstr(hit, quoted_key)); hit++) {
    const char* p = hit + strlen(quoted_key);
    p += strspn(p, " \t");
    if (*p != ':') continue;
    p++;
    p += strspn(p, " \t");
    if (*p == '"') return p + 1;
  }
  return nullptr;
}

// Decodes the character or escape at `p` to `unit` and returns its length. Lenient: an unknown
// escape stands for its letter, and no NUL is ever produced.
size_t decode_unit(const char*& p, char unit[4]) {
  if (p[0] != '\\' || p[1] == '\0') {
    unit[0] = *p++;
    return 1;
  }
  const char letter = p[1];
  p += 2;
  if (letter == 'u') {
    const char* behind = p;
    const int64_t cp = unicode_escape(behind, p + strnlen(p, 10));
    if (cp > 0) {
      p = behind;
      return dovrik_utf8_encode(static_cast<uint32_t>(cp), unit);
    }
  }
  unit[0] = letter == 'n' ? '\n' : letter == 't' ? '\t' : letter == 'r' ? '\r' : letter;
  return 1;
}

}  // namespace

size_t dovrik_json_peek_str(const char* text, const char* key, char* out, size_t cap) {
  static constexpr char ellipsis[] = "…";
  if (!text || !key || !out || cap == 0) return 0;
  char quoted[128];
  if (snprintf(quoted, sizeof quoted, "\"%s\"", key) >= static_cast<int>(sizeof quoted)) return 0;
  const char* p = find_string_of(text, quoted);
  if (!p) return 0;

  size_t length = 0;
  if (cap >= sizeof ellipsis) {
    const size_t room = cap - sizeof ellipsis;
    while (*p && *p != '"') {
      char unit[4];
      const size_t n = decode_unit(p, unit);
      if (n > room - length) {
        while (length > 0 && (out[length - 1] & 0xC0) == 0x80) length--;
        if (length > 0 && (out[length - 1] & 0xC0) == 0xC0) length--;
        memcpy(out + length, ellipsis, sizeof ellipsis);
        return length + sizeof ellipsis - 1;
      }
      memcpy(out + length, unit, n);
      length += n;
    }
  }
  out[length] = '\0';
  return length;
}
