// text/text_census.h — counts lines, words and characters of a text that arrives in pieces.
#pragma once

#include <cstdint>
#include <string_view>

// Lines end with LF, CR LF or CR; words are set apart by ASCII white space; characters are those of
// UTF-8. Call finish() once before reading the counts.
struct dovrik_text_census_t {
  int64_t bytes = 0, lines = 0, words = 0, characters = 0;
  int64_t max_line_bytes = 0;  // without the line's end
  bool has_lf = false, has_crlf = false, ends_with_newline = false;

  void add(std::string_view piece);
  void finish();

 private:
  void count_words(std::string_view piece);
  void count_lines(std::string_view piece);
  void end_line();

  int64_t line_bytes_ = 0;
  bool after_space_ = true, after_cr_ = false;
};
