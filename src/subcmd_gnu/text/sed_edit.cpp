/*
 * Turns one text into another for three sed commands, writing each result over what *out held.
 * Substitution walks the matches from left to right, copies the text between them unchanged and
 * sends the replacement through a writer that changes case. Transliteration maps bytes or whole
 * UTF-8 characters through a table. Listing escapes what isn't printable ASCII and folds long
 * lines. No state outlives a call except what the matcher keeps.
 */
#include "subcmd_gnu/text/sed_edit.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cwctype>
#include <utility>

#include "base/utf8.h"

namespace {

size_t character_length(std::string_view text, bool utf8) {
  return utf8 && !text.empty() ? dovrik_utf8_decode(text.data(), text.size(), nullptr) : 1;
}

// Appends to a text with the changes of case that a replacement has asked for.
struct case_writer_t {
  std::string& out;
  bool utf8;
  char all = 0, once = 0;

  // A lower-case letter holds for the next character only; an upper-case one holds until another
  // replaces it or 'E' ends it.
  void change(char how) {
    once = islower(how) ? how : 0;
    if (!once) all = how == 'E' ? 0 : how;
  }

  // Goes character by character only while a change is pending. With `once` at 'u' and `all` at 0,
  // "abc" gives "A" in the loop and "bc" in one piece behind it. An empty text leaves `once`
  // pending.
  void put(std::string_view text) {
    while ((all || once) && !text.empty()) {
      const bool upper = toupper(once ? std::exchange(once, 0) : all) == 'U';
      uint32_t c = uint8_t(text[0]);
      const size_t length = utf8 ? dovrik_utf8_decode(text.data(), text.size(), &c) : 1;
      char bytes[4];
      if (length == 1)
        out += static_cast<char>(c > 127 ? c : upper ? toupper(c) : tolower(c));
      else
        out.append(bytes, dovrik_utf8_encode(upper ? towupper(c) : towlower(c), bytes));
      text.remove_prefix(length);
    }
    out += text;
  }
};

// Finds the matches in a text from left to right. Where lines end with NUL, a multi-line expression
// sees them one by one.
class finder_t {
 public:
  finder_t(dovrik_sed_regex_t& regex, std::string_view text, char line_end)
      : matcher_(regex.matcher),
        text_(text),
        end_(regex.multiline && line_end != '\n' ? end_of_line(0) : text.size()) {}

  bool find(size_t from, std::span<dovrik_regex_span_t> spans) {
    // The first test keeps the offset inside the piece, since `from` may lie one past its end.
    // After a move to the next piece `from` may lie before start_, hence the max.
    while (from > end_ || !matcher_.find(text_.substr(start_, end_ - start_),
                                         std::max(from, start_) - start_, spans)) {
      if (end_ == text_.size()) return false;
      start_ = end_ + 1;
      end_ = end_of_line(start_);
    }
    // The matcher counts from the start of the piece, the caller from that of the whole text.
    for (dovrik_regex_span_t& span : spans) span.start += start_, span.end += start_;
    return true;
  }

 private:
  size_t end_of_line(size_t start) const { return std::min(text_.find('\0', start), text_.size()); }

  dovrik_line_matcher_t& matcher_;
  const std::string_view text_;
  size_t start_ = 0, end_;  // of what the expression sees
};

}  // namespace

bool dovrik_sed_substitute(const dovrik_sed_substitution_t& s, dovrik_sed_regex_t& regex,
                           std::string_view text, const dovrik_sed_text_opts_t& opts,
                           std::string* out) {
  dovrik_regex_span_t groups[10];
  const std::span spans(groups, s.last_group + 1);
  const dovrik_regex_span_t& match = groups[0];
  out->clear();
  // No match can end at SIZE_MAX, so an empty match at the very start still counts.
  size_t from = 0, copied = 0, last_end = SIZE_MAX;
  int64_t count = 0;
  for (finder_t finder(regex, text, opts.line_end); finder.find(from, spans);) {
    from = match.end;
    // Steps over a character so that an empty match can't be found forever. Replacing "x*" by "-"
    // throughout "abc" matches at 0, 1, 2 and 3 and gives "-a-b-c-"; then `from` is 4, past the
    // end, and the search stops.
    if (match.start == match.end) from += character_length(text.substr(from), opts.utf8);
    // An empty match right behind a match is none.
    if (std::exchange(last_end, match.end) == match.end || ++count < s.occurrence) continue;
    // Matches passed over before the wanted occurrence didn't move `copied`, so they are copied
    // here as plain text.
    out->append(text.substr(copied, match.start - copied));
    copied = match.end;
    case_writer_t writer = {*out, opts.utf8};
    for (const dovrik_sed_piece_t& piece : s.replacement) {
      writer.put(piece.text);
      if (piece.case_change) writer.change(piece.case_change);
      if (piece.group < 0) continue;
      const dovrik_regex_span_t& group = groups[piece.group];
      if (group.start < group.end) writer.put(text.substr(group.start, group.end - group.start));
    }
    if (!s.global) break;
  }
  if (count < s.occurrence) return false;
  out->append(text.substr(copied));
  return true;
}

void dovrik_sed_transliterate(const dovrik_sed_cmd_t& command, std::string_view text,
                              std::string* out) {
  if (!command.byte_map.empty()) {
    out->resize(text.size());
    // The lambda takes uint8_t so that bytes above 127 don't become negative indexes; the map
    // needs an entry for every byte that can occur.
    std::transform(text.begin(), text.end(), out->begin(),
                   [map = command.byte_map.data()](uint8_t byte) { return map[byte]; });
    return;
  }
  out->clear();
  while (!text.empty()) {
    const std::string_view character = text.substr(0, character_length(text, true));
    const auto mapped = command.char_map.find(character);
    out->append(mapped == command.char_map.end() ? character : mapped->second);
    text.remove_prefix(character.size());
  }
}

void dovrik_sed_list(std::string_view text, size_t width, char line_end, std::string* out) {
  out->clear();
  size_t column = 0;
  for (const char c : text) {
    const uint8_t byte = c;
    // Both strings hold their characters in the same order: a newline is found at 4, where the
    // second has 'n'. NUL isn't found, as the view ends before it, and becomes \000.
    const size_t named = std::string_view("\\\a\b\f\n\r\t\v").find(c);
    char form[5];
    const size_t length =
        named != std::string_view::npos
            ? snprintf(form, sizeof form, "\\%c", "\\abfnrtv"[named])
            : snprintf(form, sizeof form, byte < ' ' || byte > '~' ? "\\%03o" : "%c", byte);
    // Folds before a form that doesn't fit, so an escape is never split. With a width of 10 and
    // column 8, "\033" would reach 12 and moves to the next line.
    if (column > 0 && column + length > width) {
      (*out += '\\') += line_end;
      column = 0;
    }
    *out += form;
    column += length;
  }
  *out += '$';
}
