/*
 * Gives the commands one way to speak, to read operands and to end. Ordinary output gathers in one
 * shared writer, and a message on standard error first flushes that writer and stdio, so text
 * appears in the order it was produced. The reader hands back system call failures as negative
 * errnos, which fail_on takes as they are. A main should return through finish, where a failed
 * write is turned into the exit code.
 */
#include "subcmd_gnu/command.h"

#include <algorithm>
#include <climits>
#include <clocale>
#include <cstdarg>

#include "base/strutils.h"
#include "base/version.h"

namespace {

void say_text(const char* name, const std::string& text) {
  dovrik_command_stdout().flush();
  fflush(stdout);
  fprintf(stderr, "dovrik %s: %s\n", name, text.c_str());
}

}  // namespace

// ---- Messages

void dovrik_command_t::say(const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  say_text(name, dovrik_vformat(format, arguments));
  va_end(arguments);
}

int dovrik_command_t::fail(const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  say_text(name, dovrik_vformat(format, arguments));
  va_end(arguments);
  return trouble;
}

int dovrik_command_t::fail_on(std::string_view subject, int error) const {
  // The reader returns -ENOENT where finish holds a plain errno; abs lets both reach strerror.
  say_text(name, std::string(subject) + ": " + strerror(abs(error)));
  return trouble;
}

int dovrik_command_t::fail_on(const dovrik_option_item_t& item) const {
  return fail(item.id == DOVRIK_OPTION_MISSING_VALUE ? "%s requires an argument"
                                                     : "unrecognized option '%s'",
              item.spelling().c_str());
}

int dovrik_command_t::help(const char* text, const char* program) const {
  dovrik_command_stdout().write(dovrik_subcmd_help_text(text, program));
  return finish(0);
}

int dovrik_command_t::version() const {
  dovrik_command_stdout().write(DOVRIK_VERSION_LINE);
  return finish(0);
}

int dovrik_command_t::finish(int code) const {
  int error = dovrik_command_stdout().flush();
  // The first error found is kept; later steps run only while there is none.
  if (!error && fflush(stdout) != 0) error = errno;
  // An earlier fflush, such as the one before a message, may have failed already. Its errno is
  // gone by now but the stream's flag stays, so EIO stands in for it.
  if (!error && ferror(stdout)) error = EIO;
  // Some file systems report a failure only on closing, which a copy of the descriptor shows too.
  if (!error) {
    const int copy = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
    if (copy >= 0 && close(copy) != 0) error = errno;
  }
  return error ? fail_on("write error", error) : code;
}

// ---- Reading

bool dovrik_command_use_utf8() {
  // The first variable that is set decides, even against a later one: LC_ALL=C with
  // LANG=en_US.UTF-8 gives false.
  for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"})
    if (const char* name = getenv(variable); dovrik_is_set(name))
      return (strcasestr(name, "utf-8") || strcasestr(name, "utf8")) &&
             setlocale(LC_CTYPE, "C.UTF-8");
  return false;
}

// strtoll stops at the largest int64_t on overflow, so huge input is clamped like any other
// without a look at errno. With min 1 and max 100, "500" gives 100, while "0", "5k" and "" return
// false and leave *number alone.
bool dovrik_command_parse_number(const char* text, int64_t min, int64_t max, int64_t* number) {
  char* end;
  const int64_t value = strtoll(text, &end, 10);
  if (end == text || *end || value < min) return false;
  *number = std::min(value, max);
  return true;
}

int dovrik_command_read_lines(const char* path, char end, std::vector<std::string>* lines) {
  dovrik_command_reader_t reader;
  std::string text;
  if (const int error = reader.open(path)) return error;
  if (const int error = reader.read_all(&text, INT_MAX)) return error;
  // Each step passes the line just added and its end mark. "a\n\nb" gives "a", "" and "b", and
  // "a\n" gives only "a". In a last line without a mark, find returns npos and substr clips the
  // length.
  for (size_t at = 0; at < text.size(); at += lines->back().size() + 1)
    lines->push_back(text.substr(at, text.find(end, at) - at));
  return 0;
}

int dovrik_command_reader_t::open(const char* path, int flags) {
  const bool is_standard = strcmp(path, "-") == 0;
  // Stays -1 until every check has passed, so after a failure is_stdin() is false. owned_ is left
  // empty for standard input, which is how is_stdin() tells it apart.
  fd_ = -1;
  owned_.reset(is_standard ? -1 : ::open(path, O_RDONLY | O_CLOEXEC | O_NOCTTY | flags));
  const int fd = is_standard ? STDIN_FILENO : owned_.get();
  if (fd < 0 || fstat(fd, &info_) != 0) return -errno;
  if (S_ISDIR(info_.st_mode)) return -EISDIR;
  fd_ = fd;
  return 0;
}

ssize_t dovrik_command_reader_t::read(void* data, size_t len) {
  const ssize_t n = TEMP_FAILURE_RETRY(::read(fd_, data, len));
  return n < 0 ? -errno : n;
}

// A count below `len` therefore means the end, which read_all relies on. An error drops the count
// of what was read before it.
ssize_t dovrik_command_reader_t::read_full(void* data, size_t len) {
  size_t done = 0;
  while (done < len) {
    const ssize_t n = read(static_cast<char*>(data) + done, len - done);
    if (n < 0) return n;
    if (n == 0) break;
    done += n;
  }
  return done;
}

int dovrik_command_reader_t::read_all(std::string* data, size_t max) {
  const size_t claimed = S_ISREG(info_.st_mode) ? info_.st_size : 0;
  // Standard input may stand part way into its file, so its size alone doesn't refuse it.
  if (claimed > max && !is_stdin()) return -EFBIG;
  std::string all;
  // One byte more than expected shows the end without growing.
  for (size_t step = claimed ? claimed + 1 : 8192;; step = all.size()) {
    const size_t used = all.size();
    // One byte above `max` is enough to prove the input too long. For endless input and a max of
    // 100000, the total doubles from 8192 to 65536, then a step of 34465 makes 100001 and ends in
    // -EFBIG.
    if (step > max - used) step = max - used + 1;
    all.resize(used + step);
    const ssize_t n = read_full(all.data() + used, step);
    if (n < 0) return static_cast<int>(n);
    all.resize(used + n);
    if (all.size() > max) return -EFBIG;
    if (size_t(n) < step) break;
  }
  *data = std::move(all);
  return 0;
}

// ---- Writing

dovrik_fd_writer_t& dovrik_command_stdout() {
  static dovrik_fd_writer_t writer(STDOUT_FILENO);
  return writer;
}
