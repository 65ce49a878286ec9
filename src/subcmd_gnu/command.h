// subcmd_gnu/command.h — what the GNU-compatible commands share: their messages, reading operands
// and writing to standard output. Files are written through platform/output_file.h.
//
// A command is one file: usage text, option table (base/option_scan.h), the work on one input,
// main, and its row (config/subcmd_row.h). It answers --help itself, since only its scanner can
// tell an option from a value. Its test is a table (selftest/command_cases.h). Results here are 0
// or a negative errno.
#pragma once

#include <sys/stat.h>

#include <cstddef>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/option_scan.h"
#include "config/subcmd_row.h"
#include "platform/fd_writer.h"
#include "platform/shim.h"

// How a command speaks:  constexpr dovrik_command_t command = {"wc", 1};
struct dovrik_command_t {
  const char* name;
  int trouble;  // its exit code when something went wrong

  // Prints "dovrik NAME: ", the text and a line end on standard error, after whatever is waiting
  // for standard output. fail also returns `trouble`.
  void say(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  int fail(const char* format, ...) const __attribute__((format(printf, 2, 3)));

  // "dovrik NAME: SUBJECT: No such file or directory", for an errno of either sign.
  int fail_on(std::string_view subject, int error) const;

  // "-x requires an argument" or "unrecognized option '-x'", for an item that is no option.
  int fail_on(const dovrik_option_item_t& item) const;

  // Print a row's help text or the program's version line, and finish.
  int help(const char* text, const char* program) const;
  int version() const;

  // The last step of main: sends standard output on its way and returns `code`; when any of it was
  // lost, says so and returns `trouble`.
  int finish(int code) const;
};

// Whether LC_ALL, LC_CTYPE or LANG names UTF-8. If so, the C library's character functions are set
// to it; false where it can't do that.
bool dovrik_command_use_utf8();

// Reads a whole word as a decimal number of at least `min`; larger ones than `max` become `max`.
bool dovrik_command_parse_number(const char* text, int64_t min, int64_t max, int64_t* number);

// Adds the lines of a file ("-" too), without their ends, to `lines`.
int dovrik_command_read_lines(const char* path, char end, std::vector<std::string>* lines);

// One operand: a file, pipe or device, or standard input for "-".
class dovrik_command_reader_t {
 public:
  // `flags` are added to those of open(2), O_NOFOLLOW say. A folder is -EISDIR.
  int open(const char* path, int flags = 0);

  // Reads what is there, at most `len` bytes, and returns their number: 0 only at the end, or a
  // negative errno. read_full waits for all `len` unless the input ends.
  ssize_t read(void* data, size_t len);
  ssize_t read_full(void* data, size_t len);

  // Reads to the end, whatever size the file claims to have. -EFBIG above `max` bytes.
  int read_all(std::string* data, size_t max);

  int fd() const { return fd_; }
  bool is_stdin() const { return fd_ >= 0 && !owned_; }
  const struct stat& info() const { return info_; }  // as it was when opened

 private:
  dovrik_fd_t owned_;
  int fd_ = -1;
  struct stat info_ = {};
};

// The one writer of standard output.
dovrik_fd_writer_t& dovrik_command_stdout();
