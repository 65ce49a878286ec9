/*
 * Creates files, folders and links below one destination, by calls relative to folder descriptors.
 * Files and links pass through admit, which cleans or refuses the name, and then place, which
 * enters the parent folder and runs the caller's lambda on a name in it. `here_` is the folder
 * last entered and the one those lambdas write into, so an enter in between changes where they
 * write. open comes first; commit or the destructor gives the folders their modes once the work
 * inside them is done.
 */
#include "archive/archive_dest.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <climits>
#include <cstring>

#include "base/io_interrupt.h"
#include "base/path.h"
#include "base/split.h"

namespace {

constexpr int unsafe = DOVRIK_ERR_ARCHIVE_UNSAFE_PATH;
// Positive, while errors are negative: std::min(rc, 0) in the callers makes it a success and lets
// errors pass.
constexpr int left_out = 1;
// O_PATH descriptors serve as a start for the *at calls but not for fchmod, so set_folder_modes
// opens folders anew.
constexpr int folder_flags = O_PATH | O_DIRECTORY | O_CLOEXEC;

int result_of(int call) {
  return call == 0 ? 0 : -errno;
}

dovrik_fd_t copy_of(const dovrik_fd_t& fd) {
  return dovrik_fd_t(fcntl(fd.get(), F_DUPFD_CLOEXEC, 0));
}

}  // namespace

int dovrik_archive_dest_t::open(const char* folder) {
  if (dovrik_path_mkdir_p(folder, 0755) != 0) return -errno;
  // The destination itself may be a link; O_NOFOLLOW applies to the components below it.
  root_.reset(::open(folder, folder_flags));
  if (!root_) return -errno;
  root_length_ = strlen(folder);
  return getrandom(&token_, sizeof token_, 0) < 0 ? -errno : 0;
}

// Starts from the current folder where it can: from a/b, the way to a/b/c/d takes two steps, while
// a/bc starts at the root, as the slash is part of the comparison. The shorter way gives up here_,
// so a failure leaves it empty and the next call starts at the root.
int dovrik_archive_dest_t::enter(std::string_view folder, bool make) {
  if (here_ && folder == here_name_) return 0;
  const bool below = here_ && folder.starts_with(here_name_ + '/');
  std::string_view rest = below ? folder.substr(here_name_.size() + 1) : folder;
  dovrik_fd_t at = below ? std::move(here_) : copy_of(root_);
  if (!at) return -errno;
  while (!rest.empty()) {
    const std::string component(dovrik_take_until(&rest, '/'));
    const auto step = [&] {
      return openat(at.get(), component.c_str(), folder_flags | O_NOFOLLOW);
    };
    int next = step();
    if (next < 0 && errno == ENOENT && make) {
      const bool is_made = mkdirat(at.get(), component.c_str(), 0755) == 0;
      // Notes the path so far as made here, without a mode: in a/b/c with b/c left it is 5 - 3 - 1
      // = 1 character, a.
      if (is_made) folders_[std::string(folder, 0, folder.size() - rest.size() - !rest.empty())];
      if (is_made || errno == EEXIST) next = step();
    }
    if (next < 0) return errno == ENOTDIR || errno == ELOOP ? unsafe : -errno;
    at.reset(next);
  }
  here_ = std::move(at);
  here_name_ = folder;
  return 0;
}

int dovrik_archive_dest_t::enter_parent(std::string_view name, bool make, std::string* leaf) {
  const size_t slash = name.rfind('/');
  *leaf = name.substr(slash + 1);
  return enter(name.substr(0, slash == name.npos ? 0 : slash), make);
}

// 0 to go on, `left_out`, or an error.
int dovrik_archive_dest_t::admit(dovrik_archive_kind_t kind, std::string_view name,
                                 const std::string& target, std::string* clean) {
  if (dovrik_is_interrupted()) return -EINTR;
  if (!dovrik_archive_clean_name(name, clean)) return unsafe;
  // What cleans to nothing is the destination itself: as a folder it needs no work, as anything
  // else it is refused.
  if (clean->empty()) return kind == dovrik_archive_kind_t::folder ? left_out : unsafe;
  if (root_length_ + 1 + clean->size() >= PATH_MAX) return -ENAMETOOLONG;
  return watch_ && watch_->allows && !watch_->allows(kind, *clean, target) ? left_out : 0;
}

// The sibling's name follows from the member's, so that a hard link finds one that waits.
std::string dovrik_archive_dest_t::sibling_of(std::string_view leaf) const {
  char name[64];
  snprintf(name, sizeof name, ".dovrik-tmp-%d-%" PRIx64, getpid(),
           token_ ^ std::hash<std::string_view>()(leaf));
  return name;
}

int dovrik_archive_dest_t::put_in_place(const std::string& leaf) {
  const std::string sibling = sibling_of(leaf);
  const int rc = result_of(renameat(here_.get(), sibling.c_str(), here_.get(), leaf.c_str()));
  unlinkat(here_.get(), sibling.c_str(), 0);  // also stays when both are names of one file
  return rc;
}

// Tries the name itself first; -EEXIST from the lambda says that it is taken. Then the member is
// passed over, or made as a sibling that replaces the old entry at once or, when held back, in
// commit.
int dovrik_archive_dest_t::place(const std::string& name, const make_fn& make) {
  std::string leaf;
  if (const int rc = enter_parent(name, true, &leaf)) return rc;
  // To look first would leave others time to put something there.
  if (const int rc = make(leaf.c_str(), nullptr); rc != -EEXIST) {
    if (rc == 0 && holds_back_) created_.append(name.c_str(), name.size() + 1);
    if (rc == 0 && !overwrite_ && watch_) versions_.insert(name);
    return rc;
  }
  if (!overwrite_ && !versions_.contains(name)) {
    if (watch_) watch_->kept++;
    return 0;
  }
  struct stat old;
  if (fstatat(here_.get(), leaf.c_str(), &old, AT_SYMLINK_NOFOLLOW) != 0) return -errno;
  if (S_ISDIR(old.st_mode)) return -EISDIR;
  const std::string sibling = sibling_of(leaf);
  // An earlier version of this member may wait under the same sibling. It makes room, and its name
  // is in waiting_ already; if it were listed twice, the second rename in commit would find
  // nothing and fail.
  const bool waits = holds_back_ && unlinkat(here_.get(), sibling.c_str(), 0) == 0;
  if (const int rc = make(sibling.c_str(), &old)) return rc;
  if (!holds_back_) return put_in_place(leaf);
  if (!waits) waiting_.append(name.c_str(), name.size() + 1);
  return 0;
}

int dovrik_archive_dest_t::add_folder(std::string_view name, std::optional<mode_t> mode) {
  std::string clean, leaf;
  if (const int rc = admit(dovrik_archive_kind_t::folder, name, {}, &clean)) return std::min(rc, 0);
  if (const int rc = enter_parent(clean, true, &leaf)) return rc;
  // Until it is filled it must let us in, and nobody in whom its own mode keeps out.
  const bool is_made = mkdirat(here_.get(), leaf.c_str(), (mode.value_or(0755) & 0777) | 0700) == 0;
  if (!is_made && errno != EEXIST) return -errno;
  // A folder made as a parent before its own entry came still gets its mode; one that was there
  // before is left alone.
  if (is_made || folders_.contains(clean)) folders_[clean] = mode;
  // What exists has to be a folder and not a link, which entering it finds out.
  return is_made ? 0 : enter(clean, false);
}

// The deepest first, since a folder may close itself to us.
int dovrik_archive_dest_t::set_folder_modes() {
  int first = 0;
  std::string leaf;
  for (auto folder = folders_.rbegin(); folder != folders_.rend(); folder++) {
    if (!folder->second) continue;
    int rc = enter_parent(folder->first, false, &leaf);
    const dovrik_fd_t fd(
        rc ? -1
           : openat(here_.get(), leaf.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat now;
    if (!rc && (!fd || fstat(fd.get(), &now) != 0)) rc = -errno;
    // The setuid, setgid and sticky bits stay as they are: 02755 now and 0775 asked for under
    // umask 022 give 02755, so fchmod is not needed.
    const mode_t wanted = rc ? 0 : (now.st_mode & 07000) | (*folder->second & 0777 & ~umask_);
    // FAT and its like know no modes.
    if (!rc && wanted != (now.st_mode & 07777) && fchmod(fd.get(), wanted) != 0 && errno != EPERM &&
        errno != ENOTSUP)
      rc = -errno;
    if (!first) first = rc;
  }
  folders_.clear();
  return first;
}

int dovrik_archive_dest_t::add_file(std::string_view name, const fill_fn& fill,
                                    std::optional<mode_t> mode, std::optional<int64_t> mtime) {
  std::string clean;
  if (const int rc = admit(dovrik_archive_kind_t::file, name, {}, &clean)) return std::min(rc, 0);
  return place(clean, [&](const char* leaf, const struct stat* old) {
    const bool keeps_old = !mode && old && S_ISREG(old->st_mode);
    // openat takes the umask off again, so bits lost to it are set by fchmod below: after
    // keep_modes, 0775 under umask 022 is 0755 at first.
    const mode_t bits = keeps_old ? old->st_mode & 0777 : mode.value_or(0666) & 0777 & ~umask_;
    // O_EXCL gives place its -EEXIST and does not follow a link at the leaf. It also means that
    // the unlinkat below removes a file made here.
    dovrik_fd_t file(openat(here_.get(), leaf, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, bits));
    if (!file) return -errno;
    dovrik_arena_reset(scratch_);
    dovrik_sink_t* out = dovrik_sink_to_fd(scratch_, file.get());
    int rc = out ? fill(out) : -ENOMEM;
    // FAT and its like know no modes.
    if (!rc && (keeps_old || mode) && (bits & dovrik_fileio_umask()) &&
        fchmod(file.get(), bits) != 0 && errno != EPERM && errno != ENOTSUP)
      rc = -errno;
    // After the data, since writing would change the time. A failure to set it does not fail the
    // member.
    if (!rc && mtime) {
      const timespec times[] = {{*mtime, 0}, {*mtime, 0}};
      futimens(file.get(), times);
    }
    if (!rc) rc = result_of(close(file.release()));
    if (rc) unlinkat(here_.get(), leaf, 0);
    return rc;
  });
}

int dovrik_archive_dest_t::add_symlink(std::string_view name, const std::string& target) {
  if (!dovrik_archive_link_is_safe(target)) return unsafe;
  std::string clean;
  if (const int rc = admit(dovrik_archive_kind_t::symlink, name, target, &clean))
    return std::min(rc, 0);
  return place(clean, [&](const char* leaf, const struct stat*) {
    return result_of(symlinkat(target.c_str(), here_.get(), leaf));
  });
}

int dovrik_archive_dest_t::add_hard_link(std::string_view name, std::string_view target) {
  std::string clean, original, original_leaf;
  if (!dovrik_archive_clean_name(target, &original) || original.empty()) return unsafe;
  if (const int rc = admit(dovrik_archive_kind_t::hard_link, name, original, &clean))
    return std::min(rc, 0);
  if (const int rc = enter_parent(original, false, &original_leaf)) return rc;
  // place moves here_ to the new name's folder, so the original's is kept in a copy.
  const dovrik_fd_t folder = copy_of(here_);
  if (!folder) return -errno;
  struct stat info;
  // When the original waits for commit, the link goes to its sibling, as its own name still leads
  // to the old file.
  if (const std::string sibling = sibling_of(original_leaf);
      holds_back_ && fstatat(folder.get(), sibling.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0)
    original_leaf = sibling;
  if (clean == original)  // tar writes this for a file that it was given twice
    return result_of(fstatat(folder.get(), original_leaf.c_str(), &info, AT_SYMLINK_NOFOLLOW));
  // A second name for a link that was there before is a new link, and may lead elsewhere.
  char text[PATH_MAX];
  // On anything but a link this fails, and the check of the target is passed over.
  const ssize_t len = readlinkat(folder.get(), original_leaf.c_str(), text, sizeof text);
  if (len >= 0 && !dovrik_archive_link_is_safe({text, static_cast<size_t>(len)})) return unsafe;
  return place(clean, [&](const char* leaf, const struct stat*) {
    return result_of(linkat(folder.get(), original_leaf.c_str(), here_.get(), leaf, 0));
  });
}

int dovrik_archive_dest_t::report(std::string_view name, int rc) {
  if (rc && watch_ && !watch_->cause) watch_->failed = name, watch_->cause = rc;
  return rc;
}

// Calls act(result of entering its folder, leaf) for each name, and forgets them.
template <class F>
void dovrik_archive_dest_t::drain(std::string* names, F act) {
  std::string leaf;
  // The string's own NUL behind the last name's makes the empty name that ends the loop.
  for (const char* name = names->c_str(); *name; name += strlen(name) + 1) {
    const int rc = enter_parent(name, false, &leaf);
    act(rc, leaf);
  }
  names->clear();
}

// Goes on after a failure and returns the first. Modes come last, since renaming needs folders
// that can be written to.
int dovrik_archive_dest_t::commit() {
  int first = 0;
  drain(&waiting_, [&](int rc, const std::string& leaf) {
    if (!rc) rc = put_in_place(leaf);
    if (!first) first = rc;
  });
  created_.clear();
  const int rc = set_folder_modes();
  return first ? first : rc;
}

// Folders made here stay, even with `all`.
void dovrik_archive_dest_t::discard(bool all) {
  drain(&waiting_, [&](int rc, const std::string& leaf) {
    if (!rc) unlinkat(here_.get(), sibling_of(leaf).c_str(), 0);
  });
  if (!all) created_.clear();
  drain(&created_, [&](int rc, const std::string& leaf) {
    if (!rc) unlinkat(here_.get(), leaf.c_str(), 0);
  });
}
