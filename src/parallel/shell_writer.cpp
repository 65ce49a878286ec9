#include "parallel/shell_writer.h"

#include <algorithm>
#include <utility>

namespace {

bool is_one_of(char c, std::string_view set) {
  return set.find(c) != set.npos;
}

bool is_name_character(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

bool is_harmless(char c) {
  return is_name_character(c) || is_one_of(c, "./:=@%+,-");
}

// `prefix` goes before each of the `special` characters, `suffix` behind it.
std::string escaped(std::string_view value, std::string_view special, std::string_view prefix,
                    std::string_view suffix) {
  std::string out;
  for (const char c : value) {
    if (is_one_of(c, special))
      out.append(prefix).append(1, c).append(suffix);
    else
      out += c;
  }
  return out;
}

}  // namespace

dovrik_shell_writer_t::place_t dovrik_shell_writer_t::place() const {
  if (lost_ || arithmetic_ != SIZE_MAX || before_ == '\\' || before_ == '$') return UNCLEAR;
  if (std::any_of(open_.begin(), open_.end(), [](char c) { return is_one_of(c, "`}]\n"); }))
    return UNCLEAR;
  if (open_.empty() || open_.back() == ')') return BARE;
  return open_.back() == '"' ? DOUBLE_QUOTES : SINGLE_QUOTES;
}

void dovrik_shell_writer_t::text(std::string_view text) {
  written_ += text;
  for (const char c : text) step(c);
}

bool dovrik_shell_writer_t::value(std::string_view value) {
  const place_t here = place();
  // "$dir" and the value "x" must not make "$dirx", nor "$dir", an empty value and "x".
  if (in_name_ && here != UNCLEAR && (value.empty() || is_name_character(value[0]))) text("\"\"");
  if (!value.empty() && std::all_of(value.begin(), value.end(), is_harmless)) {
    text(value);
  } else if (here == DOUBLE_QUOTES) {
    text(escaped(value, "\\$`\"", "\\", ""));
  } else if (here != UNCLEAR) {
    const char* quote = here == BARE ? "'" : "";
    text(quote + escaped(value, "'", "'\\", "'") + quote);
  } else {
    return false;
  }
  return true;
}

void dovrik_shell_writer_t::step(char c) {
  const char before = std::exchange(before_, 0);
  const char closer = open_.empty() ? ')' : open_.back();
  in_name_ = (in_name_ || before == '$') && is_name_character(c);
  if (before == '\\') {
    // The shell drops an escaped line end first, and joins what stood around it.
    if (c == '\n')
      before_ = before_escape_;
    else if (closer == ')')
      word_ += c;
    return;
  }
  if (closer == '\'' || closer == '\n') {
    if (c == closer) open_.pop_back();
  } else if (c == '\\') {
    before_ = c;
    before_escape_ = before;
  } else if (closer == ')') {
    step_bare(c, before);
  } else if (c == closer) {
    open_.pop_back();
  } else if (closer == '`' || opens_expansion(c, before)) {
    return;
  } else if (closer != '"') {
    // Whether quotes and brackets nest in ${…} and $[…] depends on the shell.
    lost_ |= is_one_of(c, "'\"{[");
  }
}

// What opens both in double quotes and outside them.
bool dovrik_shell_writer_t::opens_expansion(char c, char before) {
  if (c == '$') {
    before_ = before == '$' ? 0 : c;  // "$$" is complete
  } else if (c == '`') {
    open_.push_back(c);
  } else if (before == '$' && is_one_of(c, "({[")) {
    open_.push_back(c == '(' ? ')' : c == '{' ? '}' : ']');
    if (c == '(') before_ = c, word_.clear();
  } else {
    return false;
  }
  return true;
}

void dovrik_shell_writer_t::step_bare(char c, char before) {
  if (c == '#' && word_.empty()) return open_.push_back('\n');
  lost_ |= c == '#' && word_ == ")";  // a comment behind "(a)", but none behind "$(a)"
  if (is_one_of(c, " \t\n;&|<>()")) {
    // A pattern of `case` ends in a parenthesis that closes nothing.
    lost_ |= word_ == "case" && !open_.empty();
    word_.clear();
  } else {
    word_ += c;
  }
  if (opens_expansion(c, before)) return;
  // Here-documents, and $'…', which only some shells know.
  lost_ |= (c == '<' && before == '<') || (c == '\'' && before == '$');
  if (c == '(' && before == '(') arithmetic_ = std::min(arithmetic_, open_.size());
  if (c == '<' || c == '(') before_ = c;
  if (c == '\'' || c == '"') open_.push_back(c);
  if (c == '(') open_.push_back(')');
  if (c == ')' && !open_.empty()) {
    open_.pop_back();
    if (open_.size() < arithmetic_) arithmetic_ = SIZE_MAX;
    word_ = ")";
  }
}
