// subcmd_gnu/text/line_reader.h — reads an input in blocks of whole lines.
#pragma once

#include <cstdlib>
#include <string_view>

#include "subcmd_gnu/command.h"

// Needs 256 KB and room for the longest line. One object may read many inputs in turn.
class dovrik_line_reader_t {
 public:
  explicit dovrik_line_reader_t(char line_end) : line_end_(line_end) {}
  ~dovrik_line_reader_t() { free(buffer_); }
  dovrik_line_reader_t(const dovrik_line_reader_t&) = delete;
  dovrik_line_reader_t& operator=(const dovrik_line_reader_t&) = delete;

  // 0 or a negative errno. `bytewise` takes no byte beyond a line from the input.
  int open(const char* path, int flags = 0, bool bytewise = false);
  const dovrik_command_reader_t& input() const { return input_; }

  // The next lines, as many as have arrived, each with its end; empty at the end of the input and
  // after an error. They stay until the next call, and the last `keep` bytes of what earlier calls
  // gave stay right before them.
  std::string_view next(size_t keep = 0);

  // From the lines that hold one on, NUL bytes end lines too: they become the line end.
  void split_at_nul() { splits_at_nul_ = true; }
  bool saw_nul() const { return saw_nul_; }

  bool end_was_added() const { return end_was_added_; }  // to the last line, which had none
  int error() const { return error_; }                   // -EFBIG for a line above 2 GB

  // Leaves an input that can seek at the last `unused` bytes that were given, for the next reader.
  void give_back(size_t unused);

 private:
  bool make_room();

  const char line_end_;
  dovrik_command_reader_t input_;
  char* buffer_ = nullptr;
  size_t capacity_ = 0, given_ = 0, filled_ = 0;
  bool bytewise_ = false, splits_at_nul_ = false;
  bool at_end_ = true, saw_nul_ = false, end_was_added_ = false;
  int error_ = 0;
};
