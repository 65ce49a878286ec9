#include "base/json.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <charconv>
#include <cmath>

#include "base/json_scan.h"
#include "base/utf8.h"

namespace {

constexpr int max_depth = 128;

bool is_digit(char c) {
  return static_cast<unsigned char>(c - '0') < 10;
}

// Value of the four hexadecimal digits at `p`, or -1. Stops at the first byte that is none.
int hex4(const char* p) {
  int value = 0;
  for (int i = 0; i < 4; i++) {
    const char c = p[i];
    const char letter = c | 0x20;
    if (is_digit(c))
      value = value << 4 | (c - '0');
    else if (letter >= 'a' && letter <= 'f')
      value = value << 4 | (letter - 'a' + 10);
    else
      return -1;
  }
  return value;
}

// Reads what follows "\u" at `p`, a surrogate pair included, and moves `p` behind it. -1 when that
// is no character.
int64_t unicode_escape(const char*& p) {
  const int first = hex4(p);
  if (first < 0 || (first >= 0xDC00 && first <= 0xDFFF)) return -1;
  if (first < 0xD800 || first > 0xDFFF) {
    p += 4;
    return first;
  }
  if (p[4] != '\\' || p[5] != 'u') return -1;
  const int second = hex4(p + 6);
  if (second < 0xDC00 || second > 0xDFFF) return -1;
  p += 10;
  return ((first - 0xD800) << 10) + (second - 0xDC00) + 0x10000;
}

// Where the members of open containers gather until their number is known. Small texts stay on the
// machine's stack.
template <class T, size_t N>
class gather_t {
 public:
  gather_t() = default;
  ~gather_t() {
    if (data_ != first_) free(data_);
  }
  gather_t(const gather_t&) = delete;
  gather_t& operator=(const gather_t&) = delete;

  size_t count() const { return count_; }

  bool push(const T& item) {
    if (count_ == capacity_ && !grow()) return false;
    data_[count_++] = item;
    return true;
  }

  // Moves everything from index `from` on to `to`.
  void take(size_t from, T* to) {
    if (count_ > from) memcpy(to, data_ + from, (count_ - from) * sizeof(T));
    count_ = from;
  }

 private:
  bool grow() {
    const size_t bytes = capacity_ * 2 * sizeof(T);
    auto* grown = static_cast<T*>(realloc(data_ == first_ ? nullptr : data_, bytes));
    if (!grown) return false;
    if (data_ == first_) memcpy(grown, first_, sizeof first_);
    data_ = grown;
    capacity_ *= 2;
    return true;
  }

  T first_[N];
  T* data_ = first_;
  size_t count_ = 0;
  size_t capacity_ = N;
};

// Parses a copy of the text in the arena. Strings are decoded in place and become part of the
// result; zero bytes behind the text stop every scan.
class parser_t {
 public:
  static constexpr size_t padding = 16;

  parser_t(char* text, size_t len, dovrik_arena_t* arena)
      : p_(text), end_(text + len), arena_(arena) {}

  int document(dovrik_json_t& out) {
    skip_blanks();
    if (const int code = value(out, 0)) return code;
    skip_blanks();
    return p_ == end_ ? 0 : DOVRIK_ERR_JSON_SYNTAX;
  }

 private:
  int unexpected() const { return p_ >= end_ ? DOVRIK_ERR_JSON_EOF : DOVRIK_ERR_JSON_SYNTAX; }

  void skip_blanks() {
    while (*p_ == ' ' || *p_ == '\n' || *p_ == '\r' || *p_ == '\t') p_++;
  }

  int value(dovrik_json_t& out, int depth) {
    if (depth > max_depth) return p_ == end_ ? DOVRIK_ERR_JSON_EOF : DOVRIK_ERR_JSON_DEPTH;
    switch (*p_) {
      case '"':
        out.type = DOVRIK_JSON_STRING;
        return string(out.string.bytes, out.string.length);
      case '[':
        return array(out, depth);
      case '{':
        return object(out, depth);
      case 't':
      case 'f':
        out.type = DOVRIK_JSON_BOOL;
        out.boolean = *p_ == 't';
        return out.boolean ? word("true", 4) : word("false", 5);
      case 'n':
        out.type = DOVRIK_JSON_NULL;
        return word("null", 4);
      default:
        if (*p_ == '-' || is_digit(*p_)) return number(out);
        return unexpected();
    }
  }

  int word(const char* text, size_t length) {
    if (memcmp(p_, text, length) != 0) return DOVRIK_ERR_JSON_SYNTAX;
    p_ += length;
    return 0;
  }

  int array(dovrik_json_t& out, int depth) {
    const size_t first = items_.count();
    p_++;
    skip_blanks();
    if (*p_ != ']') {
      for (;; p_++) {
        dovrik_json_t item;
        skip_blanks();
        if (const int code = value(item, depth + 1)) return code;
        if (!items_.push(item)) return DOVRIK_ERR_JSON_NOMEM;
        skip_blanks();
        if (*p_ == ']') break;
        if (*p_ != ',') return unexpected();
      }
    }
    p_++;
    out.type = DOVRIK_JSON_ARRAY;
    out.array.count = items_.count() - first;
    out.array.items = push<dovrik_json_t>(out.array.count);
    if (!out.array.items) return DOVRIK_ERR_JSON_NOMEM;
    items_.take(first, out.array.items);
    return 0;
  }

  int object(dovrik_json_t& out, int depth) {
    const size_t first_key = keys_.count(), first_item = items_.count();
    p_++;
    skip_blanks();
    if (*p_ != '}') {
      for (;; p_++) {
        dovrik_json_t item;
        if (const int code = member(item, depth + 1)) return code;
        if (!items_.push(item)) return DOVRIK_ERR_JSON_NOMEM;
        skip_blanks();
        if (*p_ == '}') break;
        if (*p_ != ',') return unexpected();
      }
    }
    p_++;
    out.type = DOVRIK_JSON_OBJECT;
    out.object.count = keys_.count() - first_key;
    out.object.values = push<dovrik_json_t>(out.object.count);
    out.object.keys = push<char*>(out.object.count);
    if (!out.object.values || !out.object.keys) return DOVRIK_ERR_JSON_NOMEM;
    items_.take(first_item, out.object.values);
    keys_.take(first_key, out.object.keys);
    return 0;
  }

  int member(dovrik_json_t& out, int depth) {
    skip_blanks();
    if (*p_ != '"') return DOVRIK_ERR_JSON_SYNTAX;
    char* key;
    size_t length;
    if (const int code = string(key, length)) return code;
    if (!keys_.push(key)) return DOVRIK_ERR_JSON_NOMEM;
    skip_blanks();
    if (*p_ != ':') return DOVRIK_ERR_JSON_SYNTAX;
    p_++;
    skip_blanks();
    return value(out, depth);
  }

  // Storage of an empty container is not NULL either.
  template <class T>
  T* push(size_t count) {
    return static_cast<T*>(dovrik_arena_push(arena_, (count ? count : 1) * sizeof(T)));
  }

  void find_special() { p_ += dovrik_json_find_special(p_, end_ + padding) - p_; }

  int string(char*& bytes, size_t& length) {
    char* const start = ++p_;
    find_special();
    char* to = p_;
    while (*p_ == '\\') {
      if (const int code = escape(to)) return code;
      char* const run = p_;
      find_special();
      memmove(to, run, p_ - run);
      to += p_ - run;
    }
    if (*p_ != '"') return unexpected();
    p_++;
    *to = '\0';
    bytes = start;
    length = to - start;
    return 0;
  }

  // Decodes the escape at the current position to `to`, which never overtakes it.
  int escape(char*& to) {
    if (end_ - p_ < 2) return DOVRIK_ERR_JSON_EOF;
    const char letter = p_[1];
    if (letter == 'u') {
      if (end_ - p_ < 6) return DOVRIK_ERR_JSON_EOF;
      const char* p = p_ + 2;
      const int64_t cp = unicode_escape(p);
      if (cp < 0) return DOVRIK_ERR_JSON_SYNTAX;
      p_ += p - p_;
      to += dovrik_utf8_encode(static_cast<uint32_t>(cp), to);
      return 0;
    }
    static constexpr char letters[] = "\"\\/bfnrt", values[] = "\"\\/\b\f\n\r\t";
    const char* found = static_cast<const char*>(memchr(letters, letter, sizeof letters - 1));
    if (!found) return DOVRIK_ERR_JSON_SYNTAX;
    *to++ = values[found - letters];
    p_ += 2;
    return 0;
  }

  // Reads digits into `value`, which is exact up to 19 of them, and returns their number.
  ptrdiff_t digits(uint64_t& value) {
    const char* const start = p_;
    while (is_digit(*p_)) value = value * 10 + static_cast<uint64_t>(*p_++ - '0');
    return p_ - start;
  }

  int number(dovrik_json_t& out) {
    const char* const start = p_;
    const bool negative = *p_ == '-';
    p_ += negative;
    const bool leading_zero = *p_ == '0';
    uint64_t mantissa = 0;
    const ptrdiff_t whole = digits(mantissa);
    if (leading_zero && whole > 1) return DOVRIK_ERR_JSON_SYNTAX;
    if (*p_ == '.' || *p_ == 'e' || *p_ == 'E') return real(out, start, mantissa, whole);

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
    if (*p_ == 'e' || *p_ == 'E') {
      p_++;
      const bool minus = *p_ == '-';
      p_ += minus || *p_ == '+';
      uint64_t value = 0;
      const ptrdiff_t written = digits(value);
      // An exponent without digits counts as none.
      if (written > 0) stop = p_;
      const int64_t bounded = written > 4 ? 9999 : static_cast<int64_t>(value);
      exponent += minus ? -bounded : bounded;
    }
    out.type = DOVRIK_JSON_DOUBLE;

    // Both operands are exact here, so that the one operation rounds correctly.
    static constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                        1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                        1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
    if (count <= 19 && mantissa <= uint64_t{1} << 53 && exponent >= -22 && exponent <= 22) {
      const double magnitude = static_cast<double>(mantissa);
      const double value =
          exponent < 0 ? magnitude / powers[-exponent] : magnitude * powers[exponent];
      out.real = *start == '-' ? -value : value;
      return 0;
    }
    double value = 0;
    const auto result = std::from_chars(start, stop, value);
    if (result.ec != std::errc() || !std::isfinite(value)) return DOVRIK_ERR_JSON_SYNTAX;
    out.real = value;
    return 0;
  }

  char* p_;
  char* const end_;
  dovrik_arena_t* const arena_;
  gather_t<dovrik_json_t, 64> items_;
  gather_t<char*, 64> keys_;
};

bool is_number(const dovrik_json_t* node) {
  return node->type == DOVRIK_JSON_INT || node->type == DOVRIK_JSON_DOUBLE;
}

}  // namespace

int dovrik_json_parse(const char* text, size_t len, dovrik_arena_t* arena, dovrik_json_t** out) {
  if (!text || !arena || !out) return -22;
  if (len == 0) len = strlen(text);
  auto* copy = static_cast<char*>(dovrik_arena_push(arena, len + parser_t::padding));
  auto* root = static_cast<dovrik_json_t*>(dovrik_arena_push(arena, sizeof(dovrik_json_t)));
  if (!copy || !root) return DOVRIK_ERR_JSON_NOMEM;
  memcpy(copy, text, len);
  memset(copy + len, 0, parser_t::padding);
  const int code = parser_t(copy, len, arena).document(*root);
  if (code == 0) *out = root;
  return code;
}

int dovrik_json_is_valid(const char* text, size_t len) {
  dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  return dovrik_json_parse(text, len, arena, &root) == 0;
}

dovrik_json_t* dovrik_json_object_get(const dovrik_json_t* object, const char* key) {
  if (!object || object->type != DOVRIK_JSON_OBJECT || !key) return nullptr;
  for (size_t i = 0; i < object->object.count; i++)
    if (strcmp(object->object.keys[i], key) == 0) return &object->object.values[i];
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
    const int64_t cp = unicode_escape(behind);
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
