// subcmd_gnu/command.h — what the GNU-compatible commands share: their messages, reading operands,
// writing bytes as they are, and replacing a file once its successor is complete.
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

// Buffers bytes for a descriptor that it doesn't own. The first failure sticks, and what follows is
// dropped: look at error() now and then, and flush at the end. Nothing is flushed by itself.
class dovrik_command_writer_t {
 public:
  explicit dovrik_command_writer_t(int fd = -1) : fd_(fd) {}

  void write(std::string_view data) {
    if (data.size() >= capacity_ - used_) return write_beyond(data);
    data.copy(buffer_.get() + used_, data.size());
    used_ += data.size();
  }
  void write(const void* data, size_t len) { write({static_cast<const char*>(data), len}); }
  void put(char byte) { write(&byte, 1); }
  void number(uint64_t value);
  void format(const char* format, ...) __attribute__((format(printf, 2, 3)));

  int flush();  // returns error()
  int error() const { return error_; }
  int fd() const { return fd_; }

 private:
  void write_beyond(std::string_view data);
  void send(std::string_view data);

  int fd_;
  int error_ = 0;
  std::unique_ptr<char[]> buffer_;
  size_t used_ = 0, capacity_ = 0;
};

// The one writer of standard output.
dovrik_command_writer_t& dovrik_command_stdout();

// The successor of a file, existing or not: a temporary sibling that takes the name on commit.
// Without a commit it is removed, also when SIGINT, SIGQUIT, SIGTERM, SIGHUP, SIGPIPE or SIGXFSZ
// ends the process. For the main thread only.
class dovrik_command_replacement_t {
 public:
  dovrik_command_replacement_t() = default;
  dovrik_command_replacement_t(const dovrik_command_replacement_t&) = delete;
  dovrik_command_replacement_t& operator=(const dovrik_command_replacement_t&) = delete;
  ~dovrik_command_replacement_t() { abort(); }

  // Creates "TARGET.dovrik-tmp-PID", or TARGET and `suffix`, whose closing "XXXXXX" is made unique:
  // exclusively and with mode 0600. -EISDIR or -EINVAL when the target is a folder, device, pipe or
  // socket. A symbolic link is replaced, not followed.
  int open(const std::string& target, std::string_view suffix = {});

  dovrik_command_writer_t& out() { return out_; }
  const std::string& temporary() const { return temporary_; }

  // The successor inherits (platform/file_heritage.h) from the regular file that it replaces, else
  // it gets the mode of any new file. These choose another model, and its times too.
  void keep_mode_and_owner(const struct stat& model, std::string path);
  void keep_times(const struct stat& model);

  // Completes the temporary, so that a backup can be made before the commit. `durable` forces it to
  // the disk.
  int close(bool durable = false);

  // Closes, where that is still to do, and renames. Without `overwrite` an existing target is
  // -EEXIST. After any failure the target is as it was.
  int commit(bool overwrite = true);

  void abort();

 private:
  static void remove_all_and_die(int signal);
  int apply_attributes();
  void forget();

  std::string target_, temporary_;
  dovrik_fd_t fd_;
  dovrik_command_writer_t out_;
  int error_ = 0;
  std::optional<struct stat> model_;
  std::string model_path_;
  timespec times_[2] = {};
  dovrik_command_replacement_t* older_ = nullptr;  // in the list of those with a temporary
};
