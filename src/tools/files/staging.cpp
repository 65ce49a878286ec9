#include "tools/files/staging.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "base/arena.h"
#include "base/clock.h"
#include "platform/dir.h"
#include "platform/file_heritage.h"
#include "platform/fileio.h"
#include "tools/files/change_diff.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"

namespace {

// Nobody looks at the diff of larger files, nor at a longer diff.
constexpr off_t max_diffed = 64 << 20;
constexpr size_t max_diff = 1 << 20;
constexpr size_t max_held = 128;  // files that a commit keeps open, to lock and to compare them

std::string beside(const std::string& path, const std::string& name) {
  return path.substr(0, path.rfind('/') + 1) + name;  // none: npos + 1 is 0
}

// Siblings are named ".dovrik_PID_XXXXXX.tmp", so that those of a killed run can be told.
void remove_orphans(const std::string& folder) {
  dovrik_platform_dir_t dir(folder);
  while (const auto* entry = dir.next()) {
    int pid = 0, end = 0;
    sscanf(entry->name, ".dovrik_%7d_%*6[A-Za-z0-9].tmp%n", &pid, &end);
    if (end && !entry->name[end] && pid > 0 && kill(pid, 0) != 0 && errno == ESRCH)
      unlink((folder + "/" + entry->name).c_str());
  }
}

// Takes over what belongs to a file besides its content, as far as the system allows. Returns the
// permission bits to finish with.
mode_t inherit(const std::string& path, int fd) {
  const dovrik_tools_place_t from(path.c_str());
  struct stat old;
  if (!from || lstat(from.path(), &old) != 0 || !S_ISREG(old.st_mode))
    return 0644 & ~dovrik_fileio_umask();
  return dovrik_file_inherit(fd, old, from.path());
}

// Shared folders of virtual machines know no modes, or show every file as the host's and refuse to
// change it. Where the file has kept the mode that it was made with, it may be closed to this user:
// over sshfs it can belong to someone else.
bool set_mode(int fd, mode_t mode) {
  if (fchmod(fd, mode) == 0 || errno == ENOTSUP) return true;
  const int error = errno;
  struct stat now;
  if (fstat(fd, &now) == 0 && (now.st_mode & 07777) != 0600) return true;
  errno = error;
  return false;
}

// A device, pipe or socket. A plain file in the place of /dev/null would break the whole machine.
bool is_special(const char* path) {
  struct stat info;
  return lstat(path, &info) == 0 && !S_ISREG(info.st_mode) && !S_ISLNK(info.st_mode) &&
         !S_ISDIR(info.st_mode);
}

bool is_as_expected(const dovrik_tools_staged_t& file) {
  if (!file.seen && !file.is_new) return true;
  const dovrik_tools_place_t place(file.path.c_str());
  struct stat now;
  if (!place || lstat(place.path(), &now) != 0) return file.is_new;
  if (file.is_new) return false;
  const struct stat& seen = *file.seen;
  return now.st_dev == seen.st_dev && now.st_ino == seen.st_ino && now.st_size == seen.st_size &&
         now.st_ctim.tv_sec == seen.st_ctim.tv_sec && now.st_ctim.tv_nsec == seen.st_ctim.tv_nsec;
}

// Whoever has read the file that was changed or moved here knows the new one just as well, and
// whoever wrote a new one knows that.
void keep_known(const dovrik_tools_staged_t& file, dovrik_read_paths_t* read) {
  const char *path = file.path.c_str(), *like = file.like.c_str();
  struct stat now, old = {};
  if (lstat(path, &now) != 0) return;
  const int64_t mtime_ns = dovrik_clock_ns(now.st_mtim);
  if (file.seen)
    dovrik_read_paths_follow(read, path, dovrik_clock_ns(file.seen->st_mtim), path, mtime_ns);
  else if (file.is_new && !*like)
    dovrik_read_paths_record(read, path, mtime_ns);
  else if (!*like || lstat(like, &old) == 0)
    dovrik_read_paths_follow(read, like, dovrik_clock_ns(old.st_mtim), path, mtime_ns);
}

// One version of a file, which stays readable when it loses its name. Only regular files count.
class version_t {
 public:
  void open(const std::string& path) {
    const dovrik_tools_place_t place(path.c_str());
    struct stat status;
    if (!place || lstat(place.path(), &status) != 0 || !S_ISREG(status.st_mode)) return;
    fd_.reset(::open(place.path(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    can_show_ = fd_ && status.st_size <= max_diffed;
  }
  // Of several runs of this program that have seen the same file, one replaces it. The others wait
  // here and then find it changed.
  void wait_for_turn() const {
    for (int i = 0; fd_ && i < 100 && flock(fd_.get(), LOCK_EX | LOCK_NB) != 0; i++) usleep(1000);
  }
  bool can_show() const { return can_show_; }
  std::string path() const {
    return fd_ ? "/proc/self/fd/" + std::to_string(fd_.get()) : "/dev/null";
  }

 private:
  dovrik_fd_t fd_;
  bool can_show_ = true;
};

struct versions_t {
  version_t replaced, model, fresh;
};

}  // namespace

dovrik_tools_staging_t::~dovrik_tools_staging_t() {
  for (const change_t& change : changes_) {
    if (change.sibling.empty()) continue;
    const dovrik_tools_place_t place(beside(change.file.path, change.sibling).c_str());
    if (place) unlink(place.path());
  }
}

bool dovrik_tools_staging_t::fail(size_t index, const char* step) {
  failure_ = {index, changes_[index].file.path.c_str(), step, strerror(errno)};
  return false;
}

bool dovrik_tools_staging_t::write(dovrik_tools_staged_t file, std::string_view content) {
  return write(std::move(file), [&](int fd) { return dovrik_fileio_write_all(fd, content); });
}

bool dovrik_tools_staging_t::write(dovrik_tools_staged_t staged,
                                   const std::function<bool(int fd)>& fill) {
  const size_t index = changes_.size();
  changes_.push_back({std::move(staged), false, ""});
  const dovrik_tools_staged_t& file = changes_.back().file;
  const dovrik_tools_place_t place(file.path.c_str());
  if (!place) return fail(index, "mkstemp");
  if (is_special(place.path())) {
    failure_ = {index, file.path.c_str(), "check", "not a regular file"};
    return false;
  }
  if (index == 0 || beside(changes_[index - 1].file.path, "") != beside(file.path, ""))
    remove_orphans(beside(place.path(), "."));
  std::string sibling = beside(place.path(), ".dovrik_" + std::to_string(getpid()) + "_XXXXXX.tmp");
  dovrik_fd_t fd(dovrik_platform_mkstemps(sibling.data(), strlen(".tmp")));
  if (!fd) return fail(index, "mkstemp");
  changes_.back().sibling = sibling.substr(sibling.rfind('/') + 1);
  if (!fill(fd.get())) return fail(index, "write error");
  const mode_t mode =
      file.mode ? *file.mode : inherit(file.like.empty() ? file.path : file.like, fd.get());
  return (set_mode(fd.get(), mode) && close(fd.release()) == 0) || fail(index, "flush error");
}

void dovrik_tools_staging_t::remove(dovrik_tools_staged_t file) {
  changes_.push_back({std::move(file), true, ""});
}

bool dovrik_tools_staging_t::apply(size_t index) {
  change_t& change = changes_[index];
  const dovrik_tools_place_t place(change.file.path.c_str());
  if (change.removes) return (place && unlink(place.path()) == 0) || fail(index, "unlink");
  if (!place || dovrik_fileio_rename(beside(place.path(), change.sibling).c_str(), place.path(),
                                     !change.file.is_new) != 0)
    return fail(index, "rename");
  change.sibling.clear();
  return true;
}

int dovrik_tools_staging_t::commit(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx) {
  std::vector<versions_t> held(std::min(changes_.size(), max_held));
  for (size_t i = 0; i < held.size(); i++) {
    const change_t& change = changes_[i];
    held[i].replaced.open(change.file.path);
    held[i].replaced.wait_for_turn();
    if (!change.file.like.empty()) held[i].model.open(change.file.like);
    if (!change.removes) held[i].fresh.open(beside(change.file.path, change.sibling));
  }
  for (size_t i = 0; i < changes_.size(); i++) {
    if (is_as_expected(changes_[i].file)) continue;
    failure_ = {i, changes_[i].file.path.c_str(), "check", "changed by another program meanwhile"};
    return DOVRIK_FILE_CHANGED;
  }
  for (size_t i = 0; i < changes_.size(); i++) {
    if (!apply(i)) return -1;
    if (ctx) keep_known(changes_[i].file, ctx->read_paths);
  }

  // Only now: a run that is killed during a long diff would leave the new files beside the old.
  std::string diffs;
  for (size_t i = 0; ctx && ctx->diff_out && i < held.size(); i++) {
    const dovrik_tools_staged_t& file = changes_[i].file;
    const auto is_its_heir = [&](const change_t& other) { return other.file.like == file.path; };
    const version_t& before = file.like.empty() ? held[i].replaced : held[i].model;
    if (!before.can_show() || !held[i].fresh.can_show() ||
        (changes_[i].removes && std::any_of(changes_.begin(), changes_.end(), is_its_heir)))
      continue;
    const dovrik_arena_scope_t scratch;
    const char* diff = dovrik_tools_approval_diff_text(
        before.path().c_str(), held[i].fresh.path().c_str(), scratch, file.path.c_str());
    if (diff && diffs.size() + strlen(diff) <= max_diff) diffs += diff;
  }
  if (!diffs.empty()) *ctx->diff_out = dovrik_arena_strdup(arena, diffs.c_str());
  return 0;
}
