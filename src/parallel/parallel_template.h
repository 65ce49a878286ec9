// parallel/parallel_template.h — turns a template and the values of one job into its command or
// tag.
//
//   {}  the columns, with blanks between them       {#}  the job's number    {%}  its worker's
//   {.} without the extension    {/} base name      {//} folder              {/.} base name's stem
//   {2} {name}  one column; with the same changes as {.2}, {2.}, {/name} and so on
//
// Braces around anything else are text, but for what can only be meant for another program.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_parallel_job_t {
  int64_t seq = 0;   // its place in the input, from 1
  int64_t slot = 1;  // its worker, from 1
  std::vector<std::string> columns = {};
  bool grouped = false;  // of several items: a word with {} or its kin stands once for each column
  std::string block = {};  // its standard input
  int64_t start_ms = 0;    // by the wall clock
};

enum class dovrik_parallel_change_t : uint8_t {
  TEXT,
  AS_IS,
  NO_EXTENSION,
  BASE,
  FOLDER,
  STEM,
  JOB_NUMBER,
  SLOT
};

struct dovrik_parallel_template_t {
  struct piece_t {
    dovrik_parallel_change_t change = dovrik_parallel_change_t::TEXT;
    char text = 0;
    size_t column = 0;  // 0: all
  };
  std::vector<std::vector<piece_t>> words;  // what lies between two words is a word too
  bool has_token = false;
  bool has_slot = false;  // {%}
};

// The first replacement string of GNU parallel that would stay in the text here, and give every job
// the same words: "{= … =}" holds Perl, "{-1}" counts from the last column. "" when there is none.
std::string dovrik_parallel_foreign_token(std::string_view text);

// `names` are those of the columns.
dovrik_parallel_template_t dovrik_parallel_parse(std::string_view text,
                                                 std::span<const std::string> names);

// With `quote` each column reaches the shell as data (parallel/shell_writer.h). 0, or -22 when that
// can't be done.
int dovrik_parallel_expand(const dovrik_parallel_template_t& pattern,
                           const dovrik_parallel_job_t& job, bool quote, std::string* out);
