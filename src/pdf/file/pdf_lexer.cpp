/*
 * Cuts PDF syntax into values that are views of the source text, without building a tree. A scan
 * finds where a value ends and what kind it is; its content is decoded only when a caller asks for
 * a number, name or string. Containers are passed over whole by counting brackets, and
 * dovrik_pdf_items_t later parses their inside one element at a time. Each scan is bounded by an
 * end pointer, so the text needs no terminator, and an unclosed value simply reaches to the end.
 * Since values point into the source, it must outlive them.
 */
#include "pdf/file/pdf_lexer.h"

#include <algorithm>
#include <array>

#include "base/hex.h"

namespace {

using kind_t = dovrik_pdf_kind_t;

// Bits, so that one lookup can test several classes. A digit is also numeric; a byte of class 0 is
// an ordinary character of a word.
enum : uint8_t { space = 1, delimiter = 2, numeric = 4, digit = 8 };

constexpr auto classes = [] {
  std::array<uint8_t, 256> table = {};
  // The length of 7 is needed because the list starts with a zero byte.
  for (const char c : std::string_view("\0\t\n\v\f\r ", 7)) table[c] = space;
  for (const char c : std::string_view("()<>[]{}/%")) table[c] = delimiter;
  for (const char c : std::string_view("+-.")) table[c] = numeric;
  for (char c = '0'; c <= '9'; c++) table[c] = numeric | digit;
  return table;
}();

bool is(char c, uint8_t of) {
  // Without the cast, bytes from 0x80 on would be negative indexes where char is signed.
  return classes[static_cast<uint8_t>(c)] & of;
}

// Each of these takes the start of a thing and returns its end.

const char* pass(const char* p, const char* end, uint8_t of) {
  while (p < end && is(*p, of)) p++;
  return p;
}

const char* pass_word(const char* p, const char* end) {
  while (p < end && !is(*p, space | delimiter)) p++;
  return p;
}

const char* pass_comment(const char* p, const char* end) {
  while (p < end && *p != '\n' && *p != '\r') p++;
  return p;
}

// Comments count as space, and more space or comments may follow one, hence the loop.
const char* pass_space(const char* p, const char* end) {
  while ((p = pass(p, end, space)) < end && *p == '%') p = pass_comment(p, end);
  return p;
}

// `p` must be at the opening parenthesis, which brings depth to 1. The byte after a backslash is
// skipped, so "\)" closes nothing: "(a\)b)c" ends before the c.
const char* pass_literal(const char* p, const char* end) {
  for (size_t depth = 0; p < end;) {
    const char c = *p++;
    if (c == '\\' && p < end) p++;
    if (c == '(') depth++;
    if (c == ')' && --depth == 0) break;
  }
  return p;
}

const char* pass_hex(const char* p, const char* end) {
  p = std::find(p, end, '>');
  return p < end ? p + 1 : end;
}

bool is_doubled(const char* p, const char* end) {
  return end - p > 1 && p[1] == p[0];
}

// An array or dictionary, by counting brackets: depth costs no stack.
const char* pass_container(const char* p, const char* end) {
  size_t depth = 0;
  while (p < end) {
    const char c = *p;
    // Strings and comments are passed as a whole further down, so brackets inside them don't
    // count.
    if (!is(c, delimiter)) {
      p++;
    } else if (c == '(') {
      p = pass_literal(p, end);
    } else if (c == '%') {
      p = pass_comment(p, end);
    } else if (c == '[' || (c == '<' && is_doubled(p, end))) {
      // The doubled "<<" has to be recognized before the single "<", which starts a hex string.
      p += c == '[' ? 1 : 2;
      depth++;
    } else if (c == ']' || (c == '>' && is_doubled(p, end))) {
      p += c == ']' ? 1 : 2;
      // Only the depth counts, not whether the brackets match in kind: "[<</A 1>>]" goes 1, 2, 1,
      // 0, and "[1>>" ends as well.
      if (--depth == 0) break;
    } else {
      p = c == '<' ? pass_hex(p, end) : p + 1;
    }
  }
  return p;
}

// The " 0 R" that makes a reference of the number before it; NULL when it isn't there.
const char* pass_ref_tail(const char* p, const char* end) {
  const char* generation = pass(p, end, space);
  p = pass(generation, end, digit);
  if (p == generation) return nullptr;
  p = pass(p, end, space);
  // R must end its word; otherwise "1 0 RG" would be taken for a reference.
  return p < end && *p == 'R' && (p + 1 == end || is(p[1], space | delimiter)) ? p + 1 : nullptr;
}

// `at` is just behind a backslash, and moves past the escape.
void append_escape(std::string_view text, size_t* at, std::string* out) {
  constexpr std::string_view letters = "nrtbf", meanings = "\n\r\t\b\f";
  const auto is_octal = [](char c) { return c >= '0' && c <= '7'; };
  const char c = text[(*at)++];
  // One to three octal digits: "\101" is 65, an A. Beyond 255 only the low eight bits stay.
  if (is_octal(c)) {
    int value = c - '0';
    for (int i = 1; i < 3 && *at < text.size() && is_octal(text[*at]); i++)
      value = value * 8 + text[(*at)++] - '0';
    *out += static_cast<char>(value);
  } else if (c == '\r') {
    // An escaped line end joins two lines and adds nothing; CR LF counts as one.
    if (*at < text.size() && text[*at] == '\n') ++*at;
  } else if (c != '\n') {
    // For an unlisted character just the backslash goes, which also covers "\(", "\)" and "\\".
    const size_t letter = letters.find(c);
    *out += letter == letters.npos ? c : meanings[letter];
  }
}

// Starts behind the opening parenthesis, so the closing one is met at depth 0. Inner pairs are
// part of the text: "(a(b))" gives a(b).
void append_literal(std::string_view text, std::string* out) {
  size_t depth = 0;
  for (size_t at = 1; at < text.size();) {
    const char c = text[at++];
    if (c == '\\') {
      if (at < text.size()) append_escape(text, &at, out);
      continue;
    }
    if (c == '(') depth++;
    if (c == ')' && depth-- == 0) return;
    *out += c;
  }
}

void append_hex(std::string_view text, std::string* out) {
  bool high = true;
  for (const char c : text.substr(1)) {
    if (is(c, space)) continue;
    const int value = dovrik_hex_digit(c);
    // Ends at the closing bracket, and equally at a byte that is no hex digit.
    if (value < 0) return;
    // The first digit of a pair is stored at once as the high half, so an odd last digit counts as
    // if a 0 followed: "<414>" gives 0x41 0x40.
    if (high)
      *out += static_cast<char>(value << 4);
    else
      out->back() = static_cast<char>(out->back() | value);
    high = !high;
  }
}

}  // namespace

bool dovrik_pdf_is_space(char c) {
  return is(c, space);
}

bool dovrik_pdf_value_t::is_name(std::string_view name) const {
  if (!is_name()) return false;
  // An escape takes three characters for one. A text no longer than the slash and the name can
  // therefore match only literally, and a longer one only if it has a '#'; most comparisons get by
  // without building a string. "/A#42" is AB.
  if (text.size() <= name.size() + 1) return text.substr(1) == name;
  return text.find('#') != text.npos && dovrik_pdf_name(*this) == name;
}

void dovrik_pdf_skip_space(std::string_view* cursor) {
  cursor->remove_prefix(pass_space(cursor->begin(), cursor->end()) - cursor->begin());
}

// Without a digit the cursor stays where it was, space included. On overflow the value sticks at
// INT64_MAX, since each further digit overflows again, and all digits are consumed.
bool dovrik_pdf_parse_uint(std::string_view* cursor, int64_t* out) {
  const char *p = pass_space(cursor->begin(), cursor->end()), *end = pass(p, cursor->end(), digit);
  if (p == end) return false;
  int64_t value = 0;
  for (; p < end; p++)
    if (__builtin_mul_overflow(value, 10, &value) ||
        __builtin_add_overflow(value, *p - '0', &value))
      value = INT64_MAX;
  cursor->remove_prefix(end - cursor->begin());
  *out = value;
  return true;
}

// False only when nothing but space and comments is left. Otherwise at least one byte is consumed,
// so loops over damaged text come to an end.
bool dovrik_pdf_parse_value(std::string_view* cursor, dovrik_pdf_value_t* out, bool refs) {
  const char *end = cursor->end(), *start = pass_space(cursor->begin(), end), *p;
  if (start == end) {
    *cursor = {end, 0};
    return false;
  }
  kind_t kind = kind_t::keyword;
  const char c = *start;
  if (is(c, numeric)) {
    p = pass(start, end, numeric);
    // Only a run of pure digits can start a reference: "12 0 R" is one value with `refs` and three
    // without it, while "-12" stays a number.
    const char* ref_end = refs && pass(start, p, digit) == p ? pass_ref_tail(p, end) : nullptr;
    kind = ref_end ? kind_t::ref : kind_t::number;
    if (ref_end) p = ref_end;
  } else if (c == '(') {
    kind = kind_t::string;
    p = pass_literal(start, end);
  } else if (c == '/') {
    kind = kind_t::name;
    p = pass_word(start + 1, end);
  } else if (c == '[' || (c == '<' && is_doubled(start, end))) {
    kind = c == '[' ? kind_t::array : kind_t::dict;
    p = pass_container(start, end);
  } else if (c == '<') {
    kind = kind_t::string;
    p = pass_hex(start, end);
  } else {
    // A stray delimiter, such as ")" or "{", becomes a keyword of one byte.
    p = is(c, delimiter) ? start + 1 : pass_word(start, end);
    const std::string_view word(start, p - start);
    if (word == "true" || word == "false") kind = kind_t::boolean;
    if (word == "null") kind = kind_t::null;
  }
  *out = {kind, {start, static_cast<size_t>(p - start)}};
  *cursor = {p, static_cast<size_t>(end - p)};
  return true;
}

double dovrik_pdf_number(const dovrik_pdf_value_t& value, double fallback) {
  if (!value.is_number()) return fallback;
  constexpr double huge = 1e18;  // later digits change nothing that matters
  const char *p = value.text.begin(), *end = value.text.end();
  bool negative = false;
  // Any number of signs is accepted, and one minus suffices: "--5" is -5.
  for (; p < end && (*p == '-' || *p == '+'); p++) negative |= *p == '-';
  double digits = 0, scale = 1;
  for (; p < end && is(*p, digit); p++) digits = std::min(huge, digits * 10 + (*p - '0'));
  // The fraction goes on in the same digits and one division places the point: "12.5" is 125 / 10.
  // A sign or second point ends the number, and a text without digits is 0.
  if (p < end && *p == '.')
    for (p++; p < end && is(*p, digit) && scale < huge; p++, scale *= 10)
      digits = digits * 10 + (*p - '0');
  return (negative ? -digits : digits) / scale;
}

int64_t dovrik_pdf_integer(const dovrik_pdf_value_t& value, int64_t fallback) {
  // The bound on the digits keeps the result well inside int64_t, so the cast can't overflow. It
  // cuts towards zero: -1.5 gives -1.
  return value.is_number() ? static_cast<int64_t>(dovrik_pdf_number(value)) : fallback;
}

// 0 means no usable reference; it is also the result for numbers above INT32_MAX, saturated ones
// included. The generation is ignored.
int32_t dovrik_pdf_ref_number(const dovrik_pdf_value_t& value) {
  std::string_view text = value.text;
  int64_t number = 0;
  if (!value.is_ref() || !dovrik_pdf_parse_uint(&text, &number) || number > INT32_MAX) return 0;
  return static_cast<int32_t>(number);
}

std::string dovrik_pdf_name(const dovrik_pdf_value_t& value) {
  std::string name;
  const std::string_view text = value.is_name() ? value.text : "";
  for (size_t at = 1; at < text.size(); at++) {
    // A '#' that isn't followed by two hex digits stands for itself.
    const int high = text[at] == '#' && at + 2 < text.size() ? dovrik_hex_digit(text[at + 1]) : -1;
    const int low = high < 0 ? -1 : dovrik_hex_digit(text[at + 2]);
    name += low < 0 ? text[at] : static_cast<char>(high << 4 | low);
    if (low >= 0) at += 2;
  }
  return name;
}

// Appends to *out without clearing it, and does nothing for other kinds.
void dovrik_pdf_parse_string(const dovrik_pdf_value_t& value, std::string* out) {
  if (value.is_string()) (value.text[0] == '(' ? append_literal : append_hex)(value.text, out);
}

dovrik_pdf_items_t::dovrik_pdf_items_t(const dovrik_pdf_value_t& container, bool refs)
    : object_(container.object), refs_(refs) {
  // Any other kind leaves nothing to iterate, so callers may pass a value without checking it.
  if (!container.is_array() && !container.is_dict()) return;
  rest_ = container.text;
  // The header of an inline picture is a dictionary without brackets.
  const std::string_view open = container.is_array() ? "[" : "<<";
  const std::string_view close = container.is_array() ? "]" : ">>";
  if (!rest_.starts_with(open)) return;
  rest_.remove_prefix(open.size());
  // The closing bracket may be missing when the text was cut short; what is there is still listed.
  if (rest_.ends_with(close)) rest_.remove_suffix(close.size());
}

bool dovrik_pdf_items_t::next(dovrik_pdf_value_t* element) {
  if (!dovrik_pdf_parse_value(&rest_, element, refs_)) return false;
  // Parsing sets only the kind and text, so the element takes its object from the container.
  element->object = object_;
  return true;
}

// Skips what isn't a name where a key is due: "<</A 1 2/B 3>>" gives A = 1, passes over the 2 and
// gives B = 3. A last key without a value ends the iteration.
bool dovrik_pdf_items_t::next(dovrik_pdf_value_t* key, dovrik_pdf_value_t* value) {
  while (next(key))
    if (key->is_name()) return next(value);
  return false;
}

// Scans from the start on every call, so the cost grows with the dictionary. The first of several
// equal keys wins, and a default value means that there is none.
dovrik_pdf_value_t dovrik_pdf_dict_find(const dovrik_pdf_value_t& dict, std::string_view wanted) {
  if (!dict.is_dict()) return {};
  dovrik_pdf_value_t key, value;
  for (dovrik_pdf_items_t items(dict); items.next(&key, &value);)
    if (key.is_name(wanted)) return value;
  return {};
}
