#include "text/regex_dialect.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "base/hex.h"

namespace {

constexpr size_t none = std::string_view::npos;

// The byte that the escape at `at` names, like "\t" or "\x1b", and the escape's length.
struct named_byte_t {
  char byte = 0;
  size_t length = 0;  // 0: it names none

  named_byte_t(std::string_view p, size_t at) {
    if (const size_t i = std::string_view("fnrtv").find(p[at + 1]); i != none) {
      byte = "\f\n\r\t\v"[i];
      length = 2;
    } else if (p[at + 1] == 'x' && at + 3 < p.size()) {
      const int high = dovrik_hex_digit(p[at + 2]), low = dovrik_hex_digit(p[at + 3]);
      if (high < 0 || low < 0 || high + low == 0) return;  // a NUL would end the pattern
      byte = static_cast<char>(high << 4 | low);
      length = 4;
    }
  }
};

// The members of a class like "\d" as they are written in a set; null for other letters.
const char* members_of(char letter) {
  constexpr const char* members[] = {"0-9",        "[:alnum:]_",        "[:space:]",
                                     "\1-/:-\377", "\1-/:-@[-^`{-\377", "\1-\10\16-\37!-\377"};
  const size_t i = std::string_view("dwsDWS").find(letter);
  return i == none ? nullptr : members[i];
}

// What stands for the escape at *at outside a set; moves behind it.
std::string escape(std::string_view p, size_t* at) {
  const named_byte_t named(p, *at);
  const std::string_view written = p.substr(*at, std::max<size_t>(named.length, 2));
  *at += written.size();
  if (named.length)
    return std::string(strchr("$()*+.?[\\^{|", named.byte) ? "\\" : "") + named.byte;
  return std::string(written == "\\d" ? "[0-9]" : written == "\\D" ? "[^0-9]" : written);
}

// End of the set that starts there, whose backslashes escape, or `none`.
size_t set_end(std::string_view p, size_t at) {
  at++;
  if (at < p.size() && p[at] == '^') at++;
  if (at < p.size() && p[at] == ']') at++;
  for (; at < p.size() && p[at] != ']'; at++) {
    if (p[at] == '\\') {
      at++;
    } else if (p.substr(at).starts_with("[:")) {
      at = p.find(":]", at);
      if (at == none) return none;
      at++;
    }
  }
  return at < p.size() ? at + 1 : none;
}

// Does it hold a letter behind a backslash that the C library would take for the letter?
bool has_unknown_escape(std::string_view p) {
  constexpr std::string_view known = "bBdDsSwWfnrtvx";
  for (size_t i = 0; i + 1 < p.size(); i++)
    if (p[i] == '\\' && isalpha(static_cast<unsigned char>(p[++i])) && known.find(p[i]) == none)
      return true;
  return false;
}

// Length of a repeat count such as "{2}", "{2,}" or "{,3}"; 0 for other braces.
size_t count_length(std::string_view p, size_t at) {
  const size_t end = p.find_first_not_of("0123456789,", at + 1);
  return end != none && end > at + 1 && p[end] == '}' ? end + 1 - at : 0;
}

// Writes a set without escapes: "]" can only come first then, "-" last, and "^" not at the start.
// False when that is impossible.
bool put_set(std::string_view set, std::string* out) {
  set = set.substr(1, set.size() - 2);
  const bool negated = set.starts_with('^');
  if (negated) set.remove_prefix(1);
  std::string plain;
  bool bracket = false, dash = false, caret = false;
  for (size_t i = 0; i < set.size(); i++) {
    if (set[i] != '\\' || i + 1 == set.size()) {
      plain += set[i];
      continue;
    }
    const named_byte_t named(set, i);
    i += named.length ? named.length - 1 : 1;
    const char c = named.length ? named.byte : set[i];
    if (!named.length && (c == 'b' || c == 'B')) return false;
    if (const char* members = named.length ? nullptr : members_of(c)) {
      plain += members;
      if (set.substr(i + 1).starts_with('-')) dash = true, i++;  // a class begins no range
    } else if (c == ']') {
      bracket = true;
    } else if (c == '-') {
      dash = true;
    } else if (c == '^') {
      caret = true;
    } else {
      plain += c;
    }
  }
  if (caret && !negated && !bracket && plain.empty()) {
    *out += dash ? "[-^]" : "\\^";
    return true;
  }
  *out += negated ? "[^" : "[";
  if (bracket) *out += ']';
  *out += plain;
  if (caret) *out += '^';
  if (dash) *out += '-';
  *out += ']';
  return true;
}

}  // namespace

bool dovrik_regex_take_icase(std::string_view* pattern) {
  constexpr std::string_view flag = "(?i)";
  if (!pattern->starts_with(flag)) return false;
  pattern->remove_prefix(flag.size());
  return true;
}

std::string dovrik_regex_to_posix(std::string_view p, const char** lacks, const char* dot) {
  if (lacks) *lacks = "escapes such as \\A, \\Z and \\p{L} are not supported; a backslash is \\\\";
  if (has_unknown_escape(p)) return "(?";
  std::string out;
  bool repeats = false;  // a repeat comes right before
  const char* missing = nullptr;
  for (size_t i = 0; i < p.size();) {
    const bool after_repeat = repeats;
    repeats = false;
    if (p[i] == '[') {
      const size_t end = set_end(p, i);
      const std::string_view set = p.substr(i, end == none ? none : end - i);
      if (end == none || set.find('\\') == none || !put_set(set, &out)) out += set;
      i += set.size();
    } else if (p[i] == '\\' && i + 1 < p.size()) {
      out += escape(p, &i);
    } else if (p[i] == '?' && after_repeat) {
      missing = "lazy repeats are not supported; use a negated set such as [^x]*";
      i++;
    } else if (p.substr(i).starts_with("(?:")) {
      out += '(';
      i += 3;
    } else if (p.substr(i).starts_with("(?")) {
      missing = "look-arounds and flags within a pattern are not supported";
      out += p[i++];
    } else if (p[i] == '.') {
      out += dot;
      i++;
    } else if (p[i] == '{') {
      const size_t length = count_length(p, i);
      out += length ? p.substr(i, length) : "\\{";
      i += std::max(length, size_t{1});
      repeats = length > 0;
    } else {
      repeats = strchr("*+?", p[i]) && i > 0;
      out += p[i++];
    }
  }
  if (lacks) *lacks = missing;
  return out;
}
