#include "text/line_search.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>

#include "base/arena.h"
#include "base/strutils.h"
#include "text/regex.h"
#include "text/regex_dialect.h"

namespace {

constexpr size_t max_needles = 16;
constexpr size_t none = std::string_view::npos;

// Reads an extended regular expression just well enough to name, for each of its alternatives, the
// longest text that it can't match without. When in doubt a part counts as unknown.
class needle_finder_t {
 public:
  explicit needle_finder_t(std::string_view pattern) : p_(pattern) { strip_group(); }

  // Empty when some alternative has no such text.
  std::vector<std::string> run() {
    std::vector<std::string> found;
    while (i_ < p_.size()) {
      if (p_[i_] == '|') {
        i_++;
        if (!close_alternative(&found)) return {};
      } else {
        token();
      }
    }
    if (!close_alternative(&found) || found.size() > max_needles) return {};
    return found;
  }

  bool plain = true;  // the alternatives are nothing but these texts

 private:
  // A group around the whole pattern hides its alternatives.
  void strip_group() {
    while (p_.starts_with('(')) {
      i_ = 1;
      skip_group();
      const bool whole = i_ == p_.size() && p_.ends_with(')');
      i_ = 0;
      if (!whole) return;
      p_ = p_.substr(1, p_.size() - 2);
    }
  }

  void token() {
    const char c = p_[i_++];
    std::optional<char> literal;
    if (c == '(') {
      skip_group();
    } else if (c == '[') {
      skip_bracket();
    } else if (c == '\\' && i_ < p_.size()) {
      const char next = p_[i_++];
      if (ispunct(static_cast<unsigned char>(next)) && !strchr("<>`'", next)) literal = next;
    } else if (!strchr(".^$*+?{})", c)) {
      literal = c;
    }
    const bool repeats = i_ < p_.size() && strchr("*+?{", p_[i_]);
    const bool optional = repeats && skip_repeats();
    if (literal && !optional) run_ += *literal;
    if (literal && optional) drop_character(*literal);
    if (literal && !repeats) return;
    plain = false;
    close_run();
  }

  // A multi-byte character is optional as a whole.
  void drop_character(char last) {
    if ((last & 0xC0) != 0x80) return;
    while (!run_.empty() && (run_.back() & 0xC0) == 0x80) run_.pop_back();
    if (!run_.empty() && (run_.back() & 0x80)) run_.pop_back();
  }

  // True when what stands before them may be missing.
  bool skip_repeats() {
    bool optional = false;
    for (; i_ < p_.size() && strchr("*+?{", p_[i_]); i_++) {
      optional |= p_[i_] != '+';
      if (p_[i_] == '{') i_ = std::min(p_.find('}', i_), p_.size() - 1);
    }
    return optional;
  }

  void skip_group() {
    for (int depth = 1; i_ < p_.size() && depth > 0;) {
      const char c = p_[i_++];
      if (c == '\\') i_++;
      if (c == '[') skip_bracket();
      depth += (c == '(') - (c == ')');
    }
    i_ = std::min(i_, p_.size());
  }

  void skip_bracket() {
    if (i_ < p_.size() && p_[i_] == '^') i_++;
    if (i_ < p_.size() && p_[i_] == ']') i_++;
    while (i_ < p_.size() && p_[i_] != ']') {
      const char kind = p_[i_] == '[' && i_ + 1 < p_.size() ? p_[i_ + 1] : 0;
      i_++;
      if (!kind || !strchr(".:=", kind)) continue;
      const char closing[] = {kind, ']'};
      const size_t end = p_.find(std::string_view(closing, 2), i_ + 1);
      if (end != none) i_ = end + 2;
    }
    i_ = std::min(i_ + 1, p_.size());
  }

  void close_run() {
    if (run_.size() > best_.size()) best_ = run_;
    run_.clear();
  }

  bool close_alternative(std::vector<std::string>* found) {
    close_run();
    if (best_.empty()) return false;
    found->push_back(std::move(best_));
    best_.clear();
    return true;
  }

  std::string_view p_;
  size_t i_ = 0;
  std::string run_, best_;
};

}  // namespace

dovrik_line_search_t::~dovrik_line_search_t() {
  dovrik_regex_free(regex_);
}

int dovrik_line_search_t::open(const char* pattern, const dovrik_line_search_opts_t& opts,
                               dovrik_arena_t* arena, const char** out_msg) {
  pattern_ = pattern;
  opts_ = opts;
  const std::string text = opts.literal ? pattern : dovrik_regex_to_posix(pattern, nullptr);
  const char* expression =
      opts.literal ? dovrik_regex_escape_ere(arena, pattern, text.size()) : text.c_str();
  if (!expression) {
    *out_msg = "out of memory";
    return DOVRIK_ERR_REGEX_NO_MEMORY;
  }
  const dovrik_regex_options_t regex = {true, opts.icase, !opts.multiline, false};
  if (const int rc = dovrik_regex_compile(&regex_, arena, expression, &regex, out_msg)) return rc;

  if (opts.literal) {
    needles_ = {text};
    plain_ = true;
  } else {
    needle_finder_t finder(text);
    needles_ = finder.run();
    plain_ = finder.plain && !needles_.empty();
  }
  // No line holds a line feed, nor a CR at its end: leave such patterns to the expression.
  if (text.find_first_of("\r\n") != text.npos) plain_ = false;
  icase_ = opts.icase;
  if (icase_)
    for (auto& needle : needles_)
      std::transform(needle.begin(), needle.end(), needle.begin(), dovrik_ascii_lower);
  return 0;
}

int dovrik_line_search_t::open_like(const dovrik_line_search_t& other) {
  const dovrik_arena_scope_t scratch;
  const char* message;
  return open(other.pattern_.c_str(), other.opts_, scratch, &message);
}

void dovrik_line_search_t::set_text(std::string_view text) {
  text_ = text;
  hits_.assign(needles_.size(), 0);
  if (needles_.empty() || !icase_) return;
  folded_.resize(text.size());
  std::transform(text.begin(), text.end(), folded_.begin(), dovrik_ascii_lower);
}

// The first place from there on where a match can be, or `none`.
size_t dovrik_line_search_t::next_candidate(size_t from) {
  if (needles_.empty()) return from < text_.size() ? from : none;
  const std::string_view text = icase_ ? folded_ : text_;
  size_t first = none;
  for (size_t i = 0; i < needles_.size(); i++) {
    size_t& hit = hits_[i];
    if (hit != none && (hit < from || hit == 0)) {
      const void* at = from < text.size() ? memmem(text.data() + from, text.size() - from,
                                                   needles_[i].data(), needles_[i].size())
                                          : nullptr;
      hit = at ? size_t(static_cast<const char*>(at) - text.data()) : none;
    }
    first = std::min(first, hit);
  }
  return first;
}

bool dovrik_line_search_t::find_line(size_t from, size_t* start) {
  for (size_t at; (at = next_candidate(from)) != none;) {
    const auto* before = static_cast<const char*>(memrchr(text_.data() + from, '\n', at - from));
    const size_t first = before ? size_t(before + 1 - text_.data()) : from;
    if (plain_) {
      *start = first;
      return true;
    }
    const size_t newline = std::min(text_.find('\n', at), text_.size());
    size_t last = newline;
    while (last > first && text_[last - 1] == '\r') last--;
    if (dovrik_regex_match(regex_, text_.data() + first, last - first)) {
      *start = first;
      return true;
    }
    from = newline + 1;
  }
  return false;
}

bool dovrik_line_search_t::find_match(size_t from, size_t* start, size_t* end) {
  dovrik_regex_span_t span;
  if (from > text_.size() || next_candidate(from) == none ||
      dovrik_regex_exec(regex_, text_.data(), text_.size(), from, &span, 1, nullptr, nullptr,
                        nullptr) != 0)
    return false;
  *start = span.start;
  *end = span.end;
  return true;
}
