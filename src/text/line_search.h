// text/line_search.h — finds the lines of a text that match a pattern, without looking at most of
// them: it first searches for the literal parts that every match must contain.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "text/match/literal_search.h"
#include "text/match/regex_automaton.h"

struct dovrik_arena_t;
struct dovrik_regex_t;

struct dovrik_line_search_opts_t {
  bool literal;  // the pattern is a text, not an expression (text/regex_dialect.h)
  bool icase;
  bool multiline;  // matches may span lines: use find_match
};

// One thread uses an object at a time; it may search any number of texts.
class dovrik_line_search_t {
 public:
  dovrik_line_search_t() = default;
  ~dovrik_line_search_t();
  dovrik_line_search_t(const dovrik_line_search_t&) = delete;
  dovrik_line_search_t& operator=(const dovrik_line_search_t&) = delete;

  // Once, before anything else. 0, or a negative code with the reason in *out_msg (may stay NULL).
  int open(const char* pattern, const dovrik_line_search_opts_t& opts, dovrik_arena_t* arena,
           const char** out_msg);

  // In place of that: the pattern of an open one, for another thread.
  int open_like(const dovrik_line_search_t& other);

  // The text that the next calls search; it must stay as it is meanwhile.
  void set_text(std::string_view text) { text_ = text; }

  // Finds the first matching line that starts at or behind `from`, which is the start of a line. A
  // CR before the line feed is no part of the line.
  bool find_line(size_t from, size_t* start);

  // Finds the first match in the whole text from there on.
  bool find_match(size_t from, size_t* start, size_t* end);

 private:
  size_t next_candidate(size_t from) const;
  bool matches(std::string_view line);

  std::string pattern_;
  dovrik_line_search_opts_t opts_ = {};
  dovrik_regex_t* regex_ = nullptr;
  std::optional<dovrik_literal_search_t> needles_;     // every match contains one of them
  bool plain_ = false;                                 // and each of them is a match
  std::optional<dovrik_regex_automaton_t> automaton_;  // accepts every line that matches
  bool exact_ = false;                                 // and no other
  std::string_view text_;
};
