#include "platform/output_file.h"

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <csignal>
#include <cstdlib>

#include "platform/file_heritage.h"
#include "platform/fileio.h"

namespace {

constexpr int fatal_signals[] = {SIGINT, SIGQUIT, SIGTERM, SIGHUP, SIGPIPE, SIGXFSZ};

dovrik_output_file_t* newest;    // the list of those with a temporary
std::atomic<pid_t> list_holder;  // a process id, so that a forked child finds the lock free

sigset_t fatal_set() {
  sigset_t set;
  sigemptyset(&set);
  for (const int signal : fatal_signals) sigaddset(&set, signal);
  return set;
}

// Keeps the handler and other threads out while a temporary and the list disagree. Its holder must
// not allocate: the handler may be waiting for it in a thread that was inside malloc.
class list_lock_t {
 public:
  list_lock_t() {
    const sigset_t set = fatal_set();
    pthread_sigmask(SIG_BLOCK, &set, &before_);
    for (const pid_t self = getpid(); list_holder.exchange(self) == self;) sched_yield();
  }
  ~list_lock_t() {
    list_holder = 0;
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }

 private:
  sigset_t before_;
};

// A signal that is ignored, as under nohup, or that has a handler stays as it is.
void catch_fatal_signals(void (*handler)(int)) {
  for (const int signal : fatal_signals) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_DFL)
      dovrik_platform_signal_install(signal, handler);
  }
}

// The target's name gives way where the suffix would make it too long.
std::string sibling_of(const std::string& target, const std::string& suffix) {
  const size_t name = target.rfind('/') + 1;
  return target.substr(0, name + NAME_MAX - std::min<size_t>(suffix.size(), NAME_MAX)) + suffix;
}

// Whoever opened the file behind such a name would not see a successor.
bool names_a_descriptor(std::string_view path) {
  return path.starts_with("/dev/fd/") || path.starts_with("/proc/");
}

std::string absolute_if_possible(const std::string& path) {
  char here[PATH_MAX];
  const bool joins = !path.starts_with('/') && getcwd(here, sizeof here) && access(here, X_OK) == 0;
  return joins ? here + ('/' + path) : path;
}

bool same_file(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

}  // namespace

bool dovrik_output_is_stdout(const char* path) {
  struct stat named, standard;
  for (const std::string_view name : {"-", "/dev/stdout"})  // which a chroot may lack
    if (name == path) return true;
  return stat(path, &named) == 0 && fstat(STDOUT_FILENO, &standard) == 0 &&
         same_file(named, standard);
}

// ---- Opening

int dovrik_output_file_t::open(const char* path) {
  abort();
  if (dovrik_output_is_stdout(path)) return open(STDOUT_FILENO);
  struct stat old;
  if (stat(path, &old) != 0)
    return errno == ENOENT && *path ? replace(absolute_if_possible(path)) : -errno;
  if (std::string_view(path) == "/dev/stderr") return open(STDERR_FILENO);
  if (!S_ISREG(old.st_mode) || names_a_descriptor(path)) {
    fd_.reset(::open(path, O_WRONLY | O_TRUNC | O_CLOEXEC | O_NOCTTY));
    return fd_ ? start_writing() : -errno;
  }
  char real[PATH_MAX];
  if (!realpath(path, real) || access(real, W_OK) != 0) return -errno;
  if (const int error = replace(real)) return error;
  if (model_) model_->st_mode &= 0777;  // other content has no claim to set-user-ID
  return 0;
}

int dovrik_output_file_t::open(int fd) {
  abort();
  fd_.reset(fcntl(fd, F_DUPFD_CLOEXEC, 3));
  return fd_ ? start_writing() : -errno;
}

int dovrik_output_file_t::replace(const std::string& target, std::string_view suffix) {
  abort();
  if (struct stat old; lstat(target.c_str(), &old) == 0 && !S_ISLNK(old.st_mode)) {
    if (!S_ISREG(old.st_mode)) return S_ISDIR(old.st_mode) ? -EISDIR : -EINVAL;
    keep_mode_and_owner(old_ = old, target);
  }
  times_[0].tv_nsec = times_[1].tv_nsec = UTIME_OMIT;
  target_ = target;

  catch_fatal_signals(remove_all_and_die);
  const std::string ending =
      suffix.empty() ? ".dovrik-tmp-" + std::to_string(getpid()) : std::string(suffix);
  int error = create_temporary(sibling_of(target, ending), ending.ends_with("XXXXXX"));
  // Another thread's, or left by a killed process.
  if (error == -EEXIST) error = create_temporary(sibling_of(target, ".dovrik-tmp-XXXXXX"), true);
  return error ? error : start_writing();
}

int dovrik_output_file_t::create_temporary(std::string name, bool make_unique) {
  const list_lock_t lock;
  fd_.reset(make_unique ? mkostemp(name.data(), O_CLOEXEC)
                        : ::open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!fd_) return -errno;
  temporary_.swap(name);
  creator_ = getpid();
  older_ = newest;
  newest = this;
  return 0;
}

int dovrik_output_file_t::start_writing() {
  out_ = dovrik_fd_writer_t(fd());
  return fstat(fd(), &new_) == 0 ? 0 : -errno;
}

bool dovrik_output_file_t::is_itself(const struct stat& file) const {
  return (S_ISREG(old_.st_mode) && same_file(old_, file)) ||
         (S_ISREG(new_.st_mode) && same_file(new_, file));
}

// ---- Attributes

void dovrik_output_file_t::keep_mode_and_owner(const struct stat& model, std::string path) {
  model_ = model;
  model_path_ = std::move(path);
}

void dovrik_output_file_t::keep_times(const struct stat& model) {
  times_[0] = model.st_atim;
  times_[1] = model.st_mtim;
}

int dovrik_output_file_t::apply_attributes() {
  const mode_t mode = model_ ? dovrik_file_inherit(fd(), *model_, model_path_.c_str())
                             : 0666 & ~dovrik_fileio_umask();
  // FAT and its like know no modes.
  const auto failed = [](int result) { return result != 0 && errno != EPERM && errno != ENOTSUP; };
  return failed(fchmod(fd(), mode)) || failed(futimens(fd(), times_)) ? -errno : 0;
}

// ---- Ending

int dovrik_output_file_t::close(bool durable) {
  if (!fd_) return result_;
  result_ = out_.flush();
  if (!result_ && !temporary_.empty()) result_ = apply_attributes();
  if (!result_ && durable && fsync(fd()) != 0) result_ = -errno;
  if (::close(fd_.release()) != 0 && !result_) result_ = -errno;
  out_ = dovrik_fd_writer_t();
  return result_;
}

int dovrik_output_file_t::commit(bool overwrite) {
  int error = close();
  if (!error && !temporary_.empty()) {
    const list_lock_t lock;
    if (dovrik_fileio_rename(temporary_.c_str(), target_.c_str(), overwrite) == 0)
      forget_temporary();
    else
      error = -errno;
  }
  abort();
  return error;
}

void dovrik_output_file_t::abort() {
  if (!temporary_.empty()) {
    const list_lock_t lock;
    unlink(temporary_.c_str());
    forget_temporary();
  }
  fd_.reset();
  out_ = dovrik_fd_writer_t();
  result_ = -EBADF;
  old_ = new_ = {};
  model_.reset();
}

void dovrik_output_file_t::forget_temporary() {
  dovrik_output_file_t** link = &newest;
  while (*link != this) link = &(*link)->older_;
  *link = older_;
  temporary_.clear();
}

// The lock is never given back, so no other thread can add a temporary.
void dovrik_output_file_t::remove_all_and_die(int signal) {
  const list_lock_t lock;
  for (const auto* file = newest; file; file = file->older_)
    if (file->creator_ == getpid()) unlink(file->temporary_.c_str());
  ::signal(signal, SIG_DFL);
  sigset_t only;
  sigemptyset(&only);
  sigaddset(&only, signal);
  pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
  raise(signal);
  _exit(128 + signal);  // the first process of a container outlives its own signal
}
