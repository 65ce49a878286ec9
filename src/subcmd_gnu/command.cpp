#include "subcmd_gnu/command.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <clocale>
#include <cstdarg>

#include "base/strutils.h"
#include "base/version.h"
#include "platform/file_heritage.h"
#include "platform/fileio.h"

namespace {

constexpr size_t writer_capacity = 64 << 10;

std::string formatted(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  std::string text(std::max(0, vsnprintf(nullptr, 0, format, arguments)), '\0');
  vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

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
  say_text(name, formatted(format, arguments));
  va_end(arguments);
}

int dovrik_command_t::fail(const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  say_text(name, formatted(format, arguments));
  va_end(arguments);
  return trouble;
}

int dovrik_command_t::fail_on(std::string_view subject, int error) const {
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
  if (!error && fflush(stdout) != 0) error = errno;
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
  for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"})
    if (const char* name = getenv(variable); dovrik_is_set(name))
      return (strcasestr(name, "utf-8") || strcasestr(name, "utf8")) &&
             setlocale(LC_CTYPE, "C.UTF-8");
  return false;
}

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
  for (size_t at = 0; at < text.size(); at += lines->back().size() + 1)
    lines->push_back(text.substr(at, text.find(end, at) - at));
  return 0;
}

int dovrik_command_reader_t::open(const char* path, int flags) {
  const bool is_standard = strcmp(path, "-") == 0;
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
  if (claimed > max && !is_stdin()) return -EFBIG;
  std::string all;
  // One byte more than expected shows the end without growing.
  for (size_t step = claimed ? claimed + 1 : 8192;; step = all.size()) {
    const size_t used = all.size();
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

void dovrik_command_writer_t::number(uint64_t value) {
  char digits[20];
  write(digits, std::to_chars(digits, std::end(digits), value).ptr - digits);
}

void dovrik_command_writer_t::format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write(formatted(format, arguments));
  va_end(arguments);
}

int dovrik_command_writer_t::flush() {
  send({buffer_.get(), used_});
  used_ = 0;
  return error_;
}

void dovrik_command_writer_t::write_beyond(std::string_view data) {
  flush();
  if (data.size() >= writer_capacity / 2) return send(data);
  if (!buffer_) buffer_.reset(new char[capacity_ = writer_capacity]);
  used_ = data.copy(buffer_.get(), data.size());
}

void dovrik_command_writer_t::send(std::string_view data) {
  while (!data.empty() && !error_) {
    const ssize_t n = TEMP_FAILURE_RETRY(::write(fd_, data.data(), data.size()));
    if (n > 0)
      data.remove_prefix(n);
    else
      error_ = n < 0 ? -errno : -EIO;
  }
}

dovrik_command_writer_t& dovrik_command_stdout() {
  static dovrik_command_writer_t writer(STDOUT_FILENO);
  return writer;
}

// ---- Replacing

namespace {

constexpr int fatal_signals[] = {SIGINT, SIGQUIT, SIGTERM, SIGHUP, SIGPIPE, SIGXFSZ};

dovrik_command_replacement_t* newest_replacement;

// Keeps the handler out while a temporary and the list of them disagree.
class signals_held_t {
 public:
  signals_held_t() {
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : fatal_signals) sigaddset(&set, signal);
    pthread_sigmask(SIG_BLOCK, &set, &before_);
  }
  ~signals_held_t() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

// A signal that is ignored, as under nohup, or that has a handler stays as it is.
bool catch_fatal_signals(void (*handler)(int)) {
  for (const int signal : fatal_signals) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_DFL)
      dovrik_platform_signal_install(signal, handler);
  }
  return true;
}

// The target's name gives way where the suffix would make it too long.
std::string sibling_of(const std::string& target, const std::string& suffix) {
  const size_t name = target.rfind('/') + 1;
  return target.substr(0, name + NAME_MAX - std::min<size_t>(suffix.size(), NAME_MAX)) + suffix;
}

}  // namespace

void dovrik_command_replacement_t::remove_all_and_die(int signal) {
  for (const auto* r = newest_replacement; r; r = r->older_) unlink(r->temporary_.c_str());
  ::signal(signal, SIG_DFL);
  raise(signal);
}

int dovrik_command_replacement_t::open(const std::string& target, std::string_view suffix) {
  abort();
  struct stat old;
  const bool exists = lstat(target.c_str(), &old) == 0 && !S_ISLNK(old.st_mode);
  if (exists && !S_ISREG(old.st_mode)) return S_ISDIR(old.st_mode) ? -EISDIR : -EINVAL;
  model_.reset();
  if (exists) keep_mode_and_owner(old, target);
  times_[0].tv_nsec = times_[1].tv_nsec = UTIME_OMIT;

  [[maybe_unused]] static const bool caught = catch_fatal_signals(remove_all_and_die);
  const signals_held_t held;
  std::string name = sibling_of(
      target, suffix.empty() ? ".dovrik-tmp-" + std::to_string(getpid()) : std::string(suffix));
  if (!suffix.ends_with("XXXXXX")) {
    fd_.reset(::open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!fd_ && errno != EEXIST) return -errno;
    if (!fd_) name = sibling_of(target, ".dovrik-tmp-XXXXXX");  // left by a killed process
  }
  if (!fd_) fd_.reset(mkostemp(name.data(), O_CLOEXEC));
  if (!fd_) return -errno;
  target_ = target;
  temporary_ = std::move(name);
  out_ = dovrik_command_writer_t(fd_.get());
  error_ = 0;
  older_ = newest_replacement;
  newest_replacement = this;
  return 0;
}

void dovrik_command_replacement_t::keep_mode_and_owner(const struct stat& model, std::string path) {
  model_ = model;
  model_path_ = std::move(path);
}

void dovrik_command_replacement_t::keep_times(const struct stat& model) {
  times_[0] = model.st_atim;
  times_[1] = model.st_mtim;
}

int dovrik_command_replacement_t::apply_attributes() {
  const mode_t mode = model_ ? dovrik_file_inherit(fd_.get(), *model_, model_path_.c_str())
                             : 0666 & ~dovrik_fileio_umask();
  // FAT and its like know no modes.
  const auto failed = [](int result) { return result != 0 && errno != EPERM && errno != ENOTSUP; };
  return failed(fchmod(fd_.get(), mode)) || failed(futimens(fd_.get(), times_)) ? -errno : 0;
}

int dovrik_command_replacement_t::close(bool durable) {
  if (temporary_.empty()) return -EBADF;
  if (!fd_) return error_;
  error_ = out_.flush();
  if (!error_) error_ = apply_attributes();
  if (!error_ && durable && fsync(fd_.get()) != 0) error_ = -errno;
  if (::close(fd_.release()) != 0 && !error_) error_ = -errno;
  out_ = dovrik_command_writer_t();
  return error_;
}

int dovrik_command_replacement_t::commit(bool overwrite) {
  int error = close();
  const signals_held_t held;
  if (!error && dovrik_fileio_rename(temporary_.c_str(), target_.c_str(), overwrite) != 0)
    error = -errno;
  error ? abort() : forget();
  return error;
}

void dovrik_command_replacement_t::abort() {
  if (temporary_.empty()) return;
  const signals_held_t held;
  unlink(temporary_.c_str());
  fd_.reset();
  out_ = dovrik_command_writer_t();
  forget();
}

void dovrik_command_replacement_t::forget() {
  dovrik_command_replacement_t** link = &newest_replacement;
  while (*link != this) link = &(*link)->older_;
  *link = older_;
  temporary_.clear();
}
