/*
 * Finds where scalars end and decodes them, with no state between calls. Measuring comes first:
 * the decoders of plain and quoted scalars expect exactly the stretch that the matching length or
 * end function has found, and do not check it again. A block scalar is read from the listed lines
 * in one go.
 */
#include "text/yaml_scalar.h"

#include <algorithm>
#include <cstdio>

#include "base/hex.h"
#include "base/json_scan.h"
#include "base/utf8.h"

namespace {

using view_t = std::string_view;

bool is_flow_indicator(char c) {
  return c == ',' || c == '[' || c == ']' || c == '{' || c == '}';
}

// Reads the digits behind "\u".
std::string unicode_escape(view_t digits, std::string* bytes) {
  if (digits.size() < 4) return "short \\u escape";
  uint32_t code = 0;
  for (const char c : digits.substr(0, 4)) {
    if (dovrik_hex_digit(c) < 0) return "bad hex in \\u escape";
    code = code << 4 | static_cast<uint32_t>(dovrik_hex_digit(c));
  }
  char text[64];
  // Half of a surrogate pair is no character and has no valid UTF-8 form.
  if (code >= 0xD800 && code <= 0xDFFF) {
    snprintf(text, sizeof text, "surrogate \\u%04x (subset: BMP only, no pairs)", code);
    return text;
  }
  bytes->append(text, dovrik_utf8_encode(code, text));
  return "";
}

}  // namespace

size_t dovrik_yaml_plain_len(view_t text, bool in_flow) {
  const auto ends_at = [&](size_t i) {
    return i == text.size() || dovrik_yaml_is_blank(text[i]) ||
           (in_flow && is_flow_indicator(text[i]));
  };
  // A dash or question mark is refused only as a word of its own, so "-5" passes.
  if (text.empty() || view_t(",[]{}#&*!|>'\"%@`").find(text[0]) != view_t::npos ||
      ((text[0] == '-' || text[0] == '?') && ends_at(1)))
    return 0;
  size_t len = 0;
  for (size_t i = 0; i < text.size(); i++) {
    const char c = text[i];
    // `len` lags behind `i` only after a blank, so "a #b" ends at 1 and "a#b" goes on to 3.
    if ((c == ':' && ends_at(i + 1)) || (c == '#' && len < i) || (in_flow && is_flow_indicator(c)))
      break;
    if (!dovrik_yaml_is_blank(c)) len = i + 1;
  }
  return len;
}

view_t dovrik_yaml_literal(view_t plain) {
  static constexpr struct {
    view_t json, spellings[9];
  } words[] = {
      {"true", {"true", "True", "TRUE", "yes", "Yes", "YES", "on", "On", "ON"}},
      {"false", {"false", "False", "FALSE", "no", "No", "NO", "off", "Off", "OFF"}},
      {"null", {"null", "Null", "NULL", "~"}},
  };
  const char* end = plain.data() + plain.size();
  // The number has to fill the whole text: "1.5" is returned as it stands, "1.5.2" is a string.
  if (dovrik_json_skip_number(plain.data(), end) == end) return plain;
  if (plain.size() > 5) return {};
  for (const auto& word : words)
    for (const view_t spelling : word.spellings)
      if (spelling.starts_with(plain[0]) && spelling == plain) return word.json;
  return {};
}

size_t dovrik_yaml_quoted_end(view_t text) {
  const char quote = text[0];
  // A backslash or the first of two single quotes takes the next character along: 'it''s' closes
  // at 6.
  for (size_t i = 1; i < text.size(); i++) {
    if (quote == '"' ? text[i] == '\\' : text.substr(i, 2) == "''")
      i++;
    else if (text[i] == quote)
      return i;
  }
  return 0;
}

std::string dovrik_yaml_unquote(view_t quoted, std::string* bytes) {
  constexpr view_t letters = "\"/\\bfnrt", meanings = "\"/\\\b\f\n\r\t";
  const char escape = quoted[0] == '"' ? '\\' : '\'';
  view_t rest = quoted.substr(1, quoted.size() - 2);
  bytes->clear();
  for (size_t at; (at = rest.find(escape)) != rest.npos;) {
    bytes->append(rest.substr(0, at));
    // This index is inside the text because dovrik_yaml_quoted_end() steps over escapes in pairs,
    // so none is cut by the closing quote.
    const char c = rest[at + 1];
    rest.remove_prefix(at + 2);
    if (escape == '\'') {
      *bytes += c;
    } else if (c == 'u') {
      if (std::string wrong = unicode_escape(rest, bytes); !wrong.empty()) return wrong;
      rest.remove_prefix(4);
    } else if (letters.find(c) != letters.npos) {
      *bytes += meanings[letters.find(c)];
    } else {
      // A byte of 0x80 or more is only part of a character and would spoil the message.
      return std::string("unsupported \\") + (c & 0x80 ? '?' : c) + " escape";
    }
  }
  bytes->append(rest);
  return "";
}

ptrdiff_t dovrik_yaml_block_scalar(std::span<const dovrik_yaml_line_t> lines, int parent_indent,
                                   bool folded, char chomp, std::string* bytes) {
  bytes->clear();
  auto line = lines.begin();
  int deepest = 0;
  for (; line != lines.end() && line->text.empty(); ++line)
    deepest = std::max(deepest, line->indent);
  size_t breaks = static_cast<size_t>(line - lines.begin());  // read and not yet written
  if (line != lines.end() && line->indent > parent_indent) {
    const int indent = line->indent;
    if (deepest > indent) return -1;
    for (bool after_prose = false; line != lines.end(); ++line, breaks++) {
      // An empty line only adds a break, but one deeper than the text goes on and keeps its extra
      // spaces as content.
      if (line->text.empty() && line->indent <= indent) continue;
      if (line->indent < indent) break;
      // Only a break between two lines that both begin with a word is folded.
      const bool prose = folded && line->indent == indent && line->text[0] != '\t';
      // One break becomes a space. Two, from an empty line between, become one line feed.
      if (prose && after_prose && --breaks == 0) *bytes += ' ';
      bytes->append(breaks, '\n').append(static_cast<size_t>(line->indent - indent), ' ');
      bytes->append(line->text);
      after_prose = prose;
      breaks = 0;
    }
  }
  // Two empty lines behind the last text make 3 breaks: "+" writes all, "-" none, and the default
  // one, unless there is no text.
  bytes->append(chomp == '+' ? breaks : chomp != '-' && !bytes->empty(), '\n');
  return line - lines.begin();
}
