/*
 * Tells whether a line matches a set of patterns, and where. open has to come first: it either
 * turns all patterns into needles and leaves expressions_ empty, or fills expressions_ and has
 * build_filters derive needles and an automaton that can reject lines early. matches and find_line
 * run these filters and end in confirm; find ends in find_exactly, which gets its spans through
 * find_with and search. Compiled expressions are kept for later searches, and errors of the C
 * library gather in failed_.
 */
#include "text/match/line_matcher.h"

#include <algorithm>
#include <clocale>
#include <cstring>
#include <cwctype>

#include "base/utf8.h"

namespace {

using node_t = dovrik_regex_node_t;

constexpr size_t none = std::string_view::npos;

// In the basic syntax + ? { | ( ) are ordinary and a backslash could make them operators, so they
// stay bare: "a.b+" becomes "a\.b+".
std::string escaped_for_basic_syntax(std::string_view text) {
  std::string pattern;
  for (const char c : text) {
    if (std::string_view("\\.[*^$").find(c) != none) pattern += '\\';
    pattern += c;
  }
  return pattern;
}

}  // namespace

bool dovrik_line_matcher_t::is_plain(std::string_view pattern) const {
  const dovrik_regex_syntax_t& syntax = opts_.syntax;
  // The needles pair only ASCII letters, so a pattern such as "É" that ignores case is left to the
  // C library.
  if (syntax.utf8 && syntax.icase && !dovrik_utf8_is_ascii(pattern)) return false;
  return syntax.dialect == syntax.fixed ||
         pattern.find_first_of(syntax.dialect == syntax.basic ? "\\.[*^$" : "\\.[*^$+?{|()") ==
             none;
}

bool dovrik_line_matcher_t::open(std::vector<std::string> patterns,
                                 const dovrik_line_matcher_opts_t& opts, size_t* invalid,
                                 const char** why) {
  opts_ = opts;
  // One pattern that isn't plain sends all of them the other way. An empty list passes too and
  // makes a matcher that finds nothing.
  if (std::all_of(patterns.begin(), patterns.end(), [&](auto& p) { return is_plain(p); })) {
    needles_.emplace(std::move(patterns), opts.syntax.icase);
    return true;
  }
  const bool is_fixed = opts.syntax.dialect == opts.syntax.fixed;
  for (std::string& pattern : patterns) {
    if (!is_fixed &&
        !dovrik_regex_tidy(&pattern, opts.syntax.dialect == opts.syntax.extended, opts.lenient)) {
      *invalid = expressions_.size();
      *why = "A class is written [[:space:]], not [:space:]";
      return false;
    }
    // compiled() knows only basic and extended and takes fixed for basic, so a fixed text has to
    // be escaped here.
    expressions_.push_back(
        {is_fixed ? escaped_for_basic_syntax(pattern) : pattern, dovrik_utf8_is_ascii(pattern)});
    if (is_plain(pattern)) continue;  // can't be invalid, and is compiled when it is needed
    const dovrik_regex_t* regex = compiled(expressions_.back(), false, why);
    if (!regex) {
      *invalid = expressions_.size() - 1;
      return false;
    }
    groups_ = std::max(groups_, dovrik_regex_groups(regex));
  }
  build_filters(patterns);
  return true;
}

void dovrik_line_matcher_t::build_filters(const std::vector<std::string>& patterns) {
  node_t root = {.kind = node_t::choice};
  for (const std::string& pattern : patterns) {
    dovrik_regex_outline_t outline = dovrik_regex_outline(pattern, opts_.syntax);
    // With words alone, a hit of the automaton says nothing about the neighbours of the match.
    // With whole_line the anchors added to root below decide, and find_with doesn't look at words
    // either.
    exact_ &= outline.exact && (!opts_.words || opts_.whole_line);
    exact_beyond_ &= outline.exact_beyond;
    root.parts.push_back(std::move(outline.root));
  }
  // Single common bytes are in nearly every line: then the automaton is faster by itself.
  std::vector<std::string> needles = dovrik_regex_needles(root, opts_.syntax.icase);
  const auto is_common = [](const std::string& needle) {
    return needle.size() == 1 && (islower(uint8_t(needle[0])) || needle[0] == ' ');
  };
  if (!needles.empty() && std::none_of(needles.begin(), needles.end(), is_common))
    needles_.emplace(std::move(needles), opts_.syntax.icase);
  if (opts_.whole_line) root = {.parts = {{node_t::line_start}, root, {node_t::line_end}}};
  automaton_.emplace(root, opts_.line_end);
  if (automaton_->usable()) return;
  automaton_.reset();
  // A needle by itself is only a hint, so without an automaton confirm has to ask the C library.
  exact_ = false;
}

// The C library is several times faster on bytes, which is all that ASCII needs.
const dovrik_regex_t* dovrik_line_matcher_t::compiled(expression_t& expression, bool wide,
                                                      const char** why) {
  // A pattern beyond ASCII needs the UTF-8 compilation even for an ASCII line: taken as bytes,
  // "é*" would repeat only the second byte of the letter.
  wide = opts_.syntax.utf8 && (wide || !expression.is_ascii);
  auto& regex = expression.compiled[wide];
  if (regex) return regex.get();
  static const locale_t bytes = newlocale(LC_ALL_MASK, "C", nullptr);
  // uselocale(nullptr) changes nothing and returns the thread's locale, which a wide compilation
  // therefore uses. Without the call that puts `before` back, the byte locale would outlast this
  // method.
  const locale_t before = uselocale(wide ? nullptr : bytes);
  const dovrik_regex_options_t options = {opts_.syntax.dialect == opts_.syntax.extended,
                                          opts_.syntax.icase, opts_.syntax.multiline, false};
  regex.reset(dovrik_regex_compile_gnu(expression.pattern, options, opts_.lenient, why));
  uselocale(before);
  return regex.get();
}

// ---- Where a match lies. A null `regex` stands for the needles.

bool dovrik_line_matcher_t::word_behind(std::string_view line, size_t at) const {
  if (at >= line.size()) return false;
  uint32_t c = uint8_t(line[at]);
  if (c < 128) return isalnum(c) || c == '_';
  return opts_.syntax.utf8 && dovrik_utf8_decode(&line[at], line.size() - at, &c) > 1 &&
         iswalnum(c);
}

// Steps back to where the character before `at` begins; if that takes more than one byte, decoding
// must end exactly at `at`. For "é" and `at` 2, start becomes 0 and the length 2 fits.
bool dovrik_line_matcher_t::word_before(std::string_view line, size_t at) const {
  if (at == 0) return false;
  size_t start = at - 1;
  while (opts_.syntax.utf8 && start > 0 && at - start < 4 && (line[start] & 0xC0) == 0x80) start--;
  return (start == at - 1 || dovrik_utf8_decode(&line[start], at - start, nullptr) == at - start) &&
         word_behind(line, start);
}

bool dovrik_line_matcher_t::search(const dovrik_regex_t* regex, std::string_view line, size_t from,
                                   std::span<dovrik_regex_span_t> spans) {
  if (regex) {
    const int rc = dovrik_regex_exec(regex, line.empty() ? "" : line.data(), line.size(), from,
                                     spans.data(), spans.size(), nullptr, nullptr, nullptr);
    failed_ |= rc != 0 && rc != DOVRIK_ERR_REGEX_NO_MATCH;
    return rc == 0;
  }
  // A whole-line match starts at 0, so a search from further on gets the empty text, where `from`
  // is out of range and find returns none at once.
  const size_t start = needles_->find(opts_.whole_line && from ? "" : line, from);
  if (start == none) return false;
  if (!spans.empty())
    spans[0] = {start, start + needles_->longest_prefix(line.substr(start)), true};
  return true;
}

// Keeps the start and tries shorter matches until no word character follows. With needles "ab" and
// "ab c" in "ab cd", the match 0 to 4 has "d" behind it; the longest within "ab " ends at 2,
// before a space, and is taken.
bool dovrik_line_matcher_t::shorten_to_word(const dovrik_regex_t* regex, std::string_view line,
                                            dovrik_regex_span_t* match) const {
  if (word_before(line, match->start)) return false;
  while (word_behind(line, match->end)) {
    if (match->end == match->start) return false;
    const size_t stop = match->end - 1;
    const size_t length =
        regex ? dovrik_regex_longest_at(regex, line, match->start, stop)
              : needles_->longest_prefix(line.substr(match->start, stop - match->start));
    // For the needles this also covers `none`, the largest size_t. A match that passes ends at
    // least a byte earlier than the last, so the loop ends.
    if (length > stop - match->start) return false;
    match->end = match->start + length;
  }
  return true;
}

bool dovrik_line_matcher_t::find_with(const dovrik_regex_t* regex, std::string_view line,
                                      size_t from, std::span<dovrik_regex_span_t> spans) {
  if (!opts_.words && !opts_.whole_line) return search(regex, line, from, spans);
  dovrik_regex_span_t own;
  if (spans.empty()) spans = {&own, 1};
  while (from <= line.size() && search(regex, line, from, spans)) {
    // One search is enough: a match of the whole line would be leftmost and longest, so if another
    // is found, there is none.
    if (opts_.whole_line) return spans[0].start == 0 && spans[0].end == line.size();
    if (shorten_to_word(regex, line, &spans[0])) return true;
    from = spans[0].start + 1;
    while (opts_.syntax.utf8 && from < line.size() && (line[from] & 0xC0) == 0x80) from++;
  }
  return false;
}

bool dovrik_line_matcher_t::find_exactly(std::string_view line, size_t from,
                                         std::span<dovrik_regex_span_t> spans) {
  if (expressions_.empty()) return find_with(nullptr, line, from, spans);
  // A search that goes on in a line doesn't look through all of it again.
  const bool goes_on =
      from > 0 && line.data() == checked_line_.data() && line.size() == checked_line_.size();
  if (!goes_on) wide_line_ = opts_.syntax.utf8 && !dovrik_utf8_is_ascii(line);
  checked_line_ = line;
  const auto find_by = [&](expression_t& expression, std::span<dovrik_regex_span_t> found) {
    const char* why;
    const dovrik_regex_t* regex = compiled(expression, wide_line_, &why);
    failed_ |= !regex;
    return regex && find_with(regex, line, from, found);
  };
  if (expressions_.size() == 1 || spans.empty())
    return std::any_of(expressions_.begin(), expressions_.end(),
                       [&](expression_t& expression) { return find_by(expression, spans); });
  spans[0] = {none, 0, false};
  for (expression_t& expression : expressions_) {
    dovrik_regex_span_t& next = expression.next;
    // A stored match at or behind `from` is still its pattern's next one: with matches at 2 and 9,
    // a search from 5 repeats only the first. A failed search needs the reset, as find_with may
    // leave a rejected match in next.
    if ((!goes_on || next.start < from) && !find_by(expression, {&next, 1}))
      next = {none, 0, false};
    if (next.start < spans[0].start || (next.start == spans[0].start && next.end > spans[0].end))
      spans[0] = next;
  }
  return spans[0].matched;
}

bool dovrik_line_matcher_t::find(std::string_view line, size_t from,
                                 std::span<dovrik_regex_span_t> spans) {
  std::fill(spans.begin(), spans.end(), dovrik_regex_span_t{});
  if (!expressions_.empty()) {
    if (needles_ && needles_->find(line, from) == none) return false;
    // The automaton takes the beginning of its text for a line start, so it can't judge the rest
    // of a line.
    if (automaton_ && from == 0 && automaton_->find(line) == none) return false;
  }
  return find_exactly(line, from, spans);
}

// ---- Whether there is one

// For a line that the filters have let pass.
bool dovrik_line_matcher_t::confirm(std::string_view line) {
  // Needles that are the patterns settle it unless the surroundings of the match count. With
  // expressions, only an exact automaton does.
  if (expressions_.empty() ? !opts_.words && !opts_.whole_line
                           : exact_ && (exact_beyond_ || dovrik_utf8_is_ascii(line)))
    return true;
  return find_exactly(line, 0, {});
}

bool dovrik_line_matcher_t::matches(std::string_view line) {
  return (!needles_ || needles_->find(line, 0) != none) &&
         (!automaton_ || automaton_->find(line) != none) && confirm(line);
}

bool dovrik_line_matcher_t::find_line(std::string_view lines, std::string_view* line) {
  const char end = static_cast<char>(opts_.line_end);
  while (!lines.empty()) {
    // Behind the last end byte the automaton would see one more, empty line: for ^$ in "a\n" it
    // would report 2, which lies in no line.
    const std::string_view text = lines.substr(0, lines.size() - 1);
    const size_t at = needles_ ? needles_->find(text, 0) : automaton_ ? automaton_->find(text) : 0;
    if (at == none) return false;
    // `at` can be the end byte itself, where a match with $ is complete. Searching strictly before
    // it and forward from it still gives the right line: in "ab\ncd\n", 2 gives 0 to 2.
    const auto* before = static_cast<const char*>(memrchr(lines.data(), end, at));
    const size_t first = before ? before + 1 - lines.data() : 0, last = lines.find(end, at);
    const std::string_view candidate = lines.substr(first, last - first);
    if ((!needles_ || !automaton_ || automaton_->find(candidate) != none) && confirm(candidate)) {
      *line = candidate;
      return true;
    }
    lines.remove_prefix(last + 1);
  }
  return false;
}
