// text/match/line_matcher.h — the matching behind grep and sed: basic and extended expressions as
// the GNU programs read them, and fixed texts, over lines of any bytes.
//
// Three stages, each asked only where the one before can't decide: a search for the texts that a
// match must hold, an automaton, and the C library. Plain texts never get beyond the first, and
// most expressions need the last only to tell where a match and its groups lie.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "text/match/literal_search.h"
#include "text/match/regex_automaton.h"
#include "text/regex.h"

struct dovrik_line_matcher_opts_t {
  dovrik_regex_syntax_t syntax = {};
  bool lenient = false;     // as in grep: a stray "{" or ")" is itself, a leading "*" too
  bool words = false;       // a match has no letter, digit or "_" next to it
  bool whole_line = false;  // a match is the whole line
  int line_end = -1;        // the byte between lines for find_line; no line holds it
};

// One thread uses an object at a time.
class dovrik_line_matcher_t {
 public:
  // Once, before anything else. A line matches when any of the patterns does. False when one is
  // invalid: *invalid is its index and *why the reason.
  bool open(std::vector<std::string> patterns, const dovrik_line_matcher_opts_t& opts,
            size_t* invalid, const char** why);

  size_t groups() const { return groups_; }  // of the pattern that has most

  bool matches(std::string_view line);

  // Finds the leftmost, then longest match at or behind `from`. spans[0] gets it, the others the
  // groups of a single pattern, which take time. The search in a line begins at 0 and moves on.
  bool find(std::string_view line, size_t from, std::span<dovrik_regex_span_t> spans);

  // Finds the first line that matches among lines that all have their end; *line is without it.
  bool find_line(std::string_view lines, std::string_view* line);

  // Whether the C library has ever given up, for lack of memory. That was reported as no match.
  bool failed() const { return failed_; }

 private:
  struct regex_free_t {
    void operator()(dovrik_regex_t* regex) const { dovrik_regex_free(regex); }
  };
  struct expression_t {
    std::string pattern;
    bool is_ascii;
    std::unique_ptr<dovrik_regex_t, regex_free_t> compiled[2] = {};  // for bytes, for UTF-8
    dovrik_regex_span_t next = {};  // one of several: its next match in the line at hand
  };

  bool is_plain(std::string_view pattern) const;
  void build_filters(const std::vector<std::string>& patterns);
  const dovrik_regex_t* compiled(expression_t& expression, bool wide, const char** why);
  bool confirm(std::string_view line);
  bool find_exactly(std::string_view line, size_t from, std::span<dovrik_regex_span_t> spans);
  bool find_with(const dovrik_regex_t* regex, std::string_view line, size_t from,
                 std::span<dovrik_regex_span_t> spans);
  bool search(const dovrik_regex_t* regex, std::string_view line, size_t from,
              std::span<dovrik_regex_span_t> spans);
  bool shorten_to_word(const dovrik_regex_t* regex, std::string_view line,
                       dovrik_regex_span_t* match) const;
  bool word_before(std::string_view line, size_t at) const;
  bool word_behind(std::string_view line, size_t at) const;

  dovrik_line_matcher_opts_t opts_;
  std::vector<expression_t> expressions_;  // none when the needles are the patterns
  std::optional<dovrik_literal_search_t> needles_;
  std::optional<dovrik_regex_automaton_t> automaton_;
  bool exact_ = true, exact_beyond_ = true;  // see dovrik_regex_outline_t
  bool wide_line_ = false;                   // the line at hand may need the UTF-8 compilation
  std::string_view checked_line_;
  size_t groups_ = 0;
  bool failed_ = false;
};
