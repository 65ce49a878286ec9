#include "text/regex_dialect.h"

#include <algorithm>
#include <bitset>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <cstring>

#include "base/utf8.h"
#include "text/match/regex_outline.h"

namespace {

constexpr size_t none = std::string_view::npos;

// What the escape at `at` names, like "\t", "\x1b", "\x{A0}" or "\u00A0", and the escape's length.
struct named_letter_t {
  std::string letter;
  size_t length = 0;  // 0: it names none

  named_letter_t(std::string_view p, size_t at) {
    if (const size_t i = std::string_view("fnrtv").find(p[at + 1]); i != none) {
      letter = "\f\n\r\t\v"[i];
      length = 2;
    } else if (p[at + 1] == 'x' || p[at + 1] == 'u') {
      const bool braces = p.substr(at + 2).starts_with('{'), is_byte = p[at + 1] == 'x' && !braces;
      const size_t first = at + 2 + braces;
      const size_t last = braces ? p.find('}', first) : first + (is_byte ? 2 : 4);
      uint32_t code = 0;
      if (last > p.size() ||
          std::from_chars(p.data() + first, p.data() + last, code, 16).ptr != p.data() + last)
        return;
      if (code == 0) code = 1;  // a NUL would end the pattern, and texts hold neither
      char bytes[4] = {static_cast<char>(code)};
      letter.assign(bytes, is_byte ? 1 : dovrik_utf8_encode(code, bytes));
      length = last + braces - at;
    }
  }
};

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
  constexpr std::string_view known = "bBdDsSwW";
  for (size_t i = 0; i + 1 < p.size(); i++)
    if (p[i] == '\\' && isalpha(static_cast<unsigned char>(p[++i])) && known.find(p[i]) == none &&
        !named_letter_t(p, i - 1).length)
      return true;
  return false;
}

// Length of a repeat count such as "{2}", "{2,}" or "{,3}"; 0 for other braces.
size_t count_length(std::string_view p, size_t at) {
  const size_t end = p.find_first_not_of("0123456789,", at + 1);
  return end != none && end > at + 1 && p[end] == '}' ? end + 1 - at : 0;
}

// A letter of a set, which means itself wherever it stands there.
std::string in_set(std::string letter) {
  return strchr("[]^-.:=", letter[0]) ? "[." + letter + ".]" : letter;
}

// The members of a class like "\d" as they are written in a set, of "\D" and the like those in
// ASCII; null for other letters.
const char* members_of(char letter) {
  constexpr const char* members[] = {"0-9",        "[:alnum:]_",        "[:space:]",
                                     "\1-/:-\177", "\1-/:-@[-^`{-\177", "\1-\10\16-\37!-\177"};
  const size_t i = std::string_view("dwsDWS").find(letter);
  return i == none ? nullptr : members[i];
}

// In UTF-8 a set can only hold all letters beyond ASCII, as "\D" does, where it is written as what
// it leaves out.
std::string with_all_beyond_ascii(std::string_view set, bool icase) {
  const bool negated = set.starts_with("[^");
  const std::string plain = "[" + std::string(set.substr(1 + negated));
  const std::bitset<256> held =
      dovrik_regex_outline(plain, {dovrik_regex_syntax_t::extended}).root.parts[0].bytes;
  std::string others = "\1";  // never empty
  bool has_letters = false;
  for (char c = 2; c < 127; c++) {
    const bool holds = held[c] || (icase && isalpha(c) && held[c ^ 32]);
    if (!holds) others += in_set({c});
    has_letters |= holds && isalpha(c);
  }
  if (!has_letters) others += "[:alpha:]";  // as "\W" leaves them out
  return (negated ? "[" : "[^") + others + "]";
}

// "\xA0" is a letter, too, unless it is a part of one, as in "\xC2\xA0".
std::string whole_letters(std::string_view pattern) {
  std::string whole;
  uint32_t code;
  for (char letter[4]; !pattern.empty();) {
    pattern.remove_prefix(dovrik_utf8_decode(pattern.data(), pattern.size(), &code));
    whole.append(letter, dovrik_utf8_encode(code, letter));
  }
  return whole;
}

// The C library has no ranges beyond ASCII: writes out their letters, unless they are too many.
bool write_out_ranges(std::string* set) {
  constexpr uint32_t most = 30'000;  // all of Chinese
  for (size_t i = set->starts_with("[^") ? 3 : 2; i + 2 < set->size(); i++) {
    const std::string_view text = *set;
    if (text[i] != '-' || !((text[i - 1] | text[i + 1]) & 0x80)) continue;
    const size_t start = dovrik_utf8_safe_len_n(text.data(), i, i - 1);
    uint32_t first, last;
    dovrik_utf8_decode(&text[start], i - start, &first);
    const size_t end = i + 1 + dovrik_utf8_decode(&text[i + 1], text.size() - i - 1, &last);
    if (last < first || last - first > most || text[start] == ']') return false;
    std::string letters;
    for (char letter[4]; first <= last; first++)
      letters += in_set({letter, dovrik_utf8_encode(first, letter)});
    set->replace(start, end - start, letters);
    i = start + letters.size() - 1;
  }
  return true;
}

// Writes a set without escapes.
std::string plain_set(std::string_view set, const dovrik_regex_options_t& options,
                      const char** missing) {
  std::string plain;
  bool inverse = false;
  for (size_t i = 0; i < set.size(); i++) {
    if (set[i] != '\\') {
      // A "-" at the end stays itself when more is put behind it.
      plain += set[i] == '-' && i + 2 == set.size() ? in_set("-") : std::string{set[i]};
      continue;
    }
    const named_letter_t named(set, i);
    if (!options.utf8 && named.letter.size() > 1) {
      *missing =
          "\\u and \\x{...} can't stand in a set where letters beyond ASCII are read as bytes; "
          "write (\\u201C|\\u201D), or [^\\x00-\\x7F] for all that is not ASCII";
      return "(?";  // compiles nowhere
    }
    i += named.length ? named.length - 1 : 1;
    if (named.length) {
      plain += in_set(named.letter);
    } else if (const char* members = members_of(set[i])) {
      plain += members;
      inverse |= isupper(set[i]) != 0;
      if (isupper(set[i]) && !options.utf8) plain += "\200-\377";
      if (set[i + 1] == '-') plain += in_set("-"), i++;  // a class begins no range
    } else {
      plain += in_set({set[i] == 'b' ? '\b' : set[i]});
    }
  }
  if (!options.utf8) return plain;
  plain = whole_letters(plain);
  if (!write_out_ranges(&plain))
    *missing =
        "this range beyond ASCII is not supported; [[:alpha:]] is any letter, "
        "[^\\x00-\\x7F] all that is not ASCII";
  if (set.find("\\W") != none && !dovrik_utf8_is_ascii(plain))
    *missing =
        "\\W can't stand in a set with letters beyond ASCII; write (\\W|é), or the letters that "
        "are meant";
  if (options.newline && plain.starts_with("[^")) plain.insert(plain.size() - 1, "\n");
  return inverse ? with_all_beyond_ascii(plain, options.icase) : plain;
}

// What stands for the escape at *at outside a set; moves behind it.
std::string escape(std::string_view p, size_t* at, const dovrik_regex_options_t& options) {
  const named_letter_t named(p, *at);
  const std::string_view written = p.substr(*at, std::max<size_t>(named.length, 2));
  *at += written.size();
  if (named.length) return (strchr("$()*+.?[\\^{|", named.letter[0]) ? "\\" : "") + named.letter;
  if (written == "\\'" || written == "\\`")
    return {written[1]};  // the ends of the text, in GNU's syntax
  if (written == "\\d") return "[0-9]";
  return written == "\\D" ? plain_set("[^0-9]", options, nullptr) : std::string(written);
}

}  // namespace

bool dovrik_regex_take_icase(std::string_view* pattern) {
  constexpr std::string_view flag = "(?i)";
  if (!pattern->starts_with(flag)) return false;
  pattern->remove_prefix(flag.size());
  return true;
}

bool dovrik_regex_needs_utf8(std::string_view pattern, std::string_view text) {
  const bool is_ascii = dovrik_utf8_is_ascii(text) && dovrik_utf8_is_ascii(pattern) &&
                        pattern.find("\\u") == none && pattern.find("\\x{") == none;
  return !is_ascii && dovrik_utf8_valid(text);
}

std::string dovrik_regex_to_posix(std::string_view p, const char** lacks, const char* dot,
                                  const dovrik_regex_options_t& options) {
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
      const bool is_plain = end == none || (set.find('\\') == none && !options.utf8);
      out += is_plain ? std::string(set) : plain_set(set, options, &missing);
      i += set.size();
    } else if (p[i] == '\\' && i + 1 < p.size()) {
      out += escape(p, &i, options);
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
  return options.utf8 ? whole_letters(out) : out;
}
