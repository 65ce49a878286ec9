/*
 * Searches a text in stages, the cheap ones first. Opening a pattern derives from it literal
 * needles, an automaton where one is usable, and the compiled expression. The line search jumps to
 * the next needle, widens that spot to its line, and asks the automaton and then the expression
 * only if the needle alone doesn't settle it. The search across lines uses the needles just to
 * give up early. Both need a successful open and a text set before.
 */
#include "text/line_search.h"

#include <algorithm>
#include <cstring>

#include "base/arena.h"
#include "text/regex.h"
#include "text/regex_dialect.h"

namespace {

constexpr size_t none = std::string_view::npos;

}  // namespace

dovrik_line_search_t::~dovrik_line_search_t() {
  dovrik_regex_free(regex_);
}

int dovrik_line_search_t::open(const char* pattern, const dovrik_line_search_opts_t& opts,
                               dovrik_arena_t* arena, const char** out_msg) {
  pattern_ = pattern;
  opts_ = opts;
  std::string_view written = pattern;
  // The prefix must be looked for first: with opts.icase in front, the short circuit would leave
  // it standing in the expression.
  const bool icase = (!opts.literal && dovrik_regex_take_icase(&written)) || opts.icase;
  const char* lacks = nullptr;
  const std::string text = opts.literal ? pattern : dovrik_regex_to_posix(written, &lacks);
  const char* expression =
      opts.literal ? dovrik_regex_escape_ere(arena, pattern, text.size()) : text.c_str();
  if (!expression) {
    *out_msg = "out of memory";
    return DOVRIK_ERR_REGEX_NO_MEMORY;
  }
  const dovrik_regex_options_t regex = {true, icase, !opts.multiline, false};
  if (const int rc = dovrik_regex_compile(&regex_, arena, expression, &regex, out_msg)) {
    if (lacks) *out_msg = lacks;
    return rc;
  }

  const bool is_text = opts.literal || text.find_first_of("\\.[]()*+?{}|^$") == none;
  std::vector<std::string> needles = {text};
  if (!is_text) {
    const dovrik_regex_outline_t outline =
        dovrik_regex_outline(text, {dovrik_regex_syntax_t::extended, icase});
    needles = dovrik_regex_needles(outline.root, icase);
    // Without a usable automaton, matches() relies on the expression alone.
    if (!automaton_.emplace(outline.root, -1).usable()) automaton_.reset();
    exact_ = outline.exact;
  }
  if (!needles.empty()) needles_.emplace(std::move(needles), icase);
  // No line holds a line feed, nor a CR at its end: leave such patterns to the expression.
  plain_ = is_text && text.find_first_of("\r\n") == none;
  return 0;
}

int dovrik_line_search_t::open_like(const dovrik_line_search_t& other) {
  const dovrik_arena_scope_t scratch;
  const char* message;
  // Starts from the pattern as it was first given, so an ignore-case prefix is taken again;
  // nothing compiled is shared between the two objects.
  return open(other.pattern_.c_str(), other.opts_, scratch, &message);
}

// The first place from there on where a match can be, or `none`.
size_t dovrik_line_search_t::next_candidate(size_t from) const {
  // At the very end there is no candidate, so a final line feed doesn't begin another, empty line.
  // Without needles every position is a candidate.
  return from >= text_.size() ? none : needles_ ? needles_->find(text_, from) : from;
}

// The C library tries every start anew, which takes minutes on a minified file's one line. Unlike
// the automaton it lets no "." match a NUL.
bool dovrik_line_search_t::matches(std::string_view line) {
  if (automaton_ && automaton_->find(line) == none) return false;
  return (automaton_ && exact_ && line.find('\0') == none) ||
         dovrik_regex_match(regex_, line.data(), line.size());
}

bool dovrik_line_search_t::find_line(size_t from, size_t* start) {
  for (size_t at; (at = next_candidate(from)) != none;) {
    // The needle may lie several lines on. In "ab\nfoo" with from 0 it is at 3, and the line feed
    // at 2 makes 3 the start; with none between, the line starts at from.
    const auto* before = static_cast<const char*>(memrchr(text_.data() + from, '\n', at - from));
    const size_t first = before ? size_t(before + 1 - text_.data()) : from;
    if (plain_) {
      *start = first;
      return true;
    }
    const size_t newline = std::min(text_.find('\n', at), text_.size());
    size_t last = newline;
    while (last > first && text_[last - 1] == '\r') last--;
    if (matches(text_.substr(first, last - first))) {
      *start = first;
      return true;
    }
    // After a last line without a line feed this is one past the size, which next_candidate()
    // answers with none.
    from = newline + 1;
  }
  return false;
}

bool dovrik_line_search_t::find_match(size_t from, size_t* start, size_t* end) {
  dovrik_regex_span_t span;
  // The expression starts at from and not at the candidate, since a needle may stand in the middle
  // of a match that begins earlier.
  if (from > text_.size() || next_candidate(from) == none ||
      dovrik_regex_exec(regex_, text_.data(), text_.size(), from, &span, 1, nullptr, nullptr,
                        nullptr) != 0)
    return false;
  *start = span.start;
  *end = span.end;
  return true;
}
