/*
 * Wraps opendir and readdir so that a walk gets each entry with its kind and finds errors in one
 * place. The constructors settle stream_ and error_ together, next() advances, and names() drains
 * what is left. Once error_ is set, next() no longer touches the stream.
 */
#include "platform/dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>

dovrik_platform_dir_t::dovrik_platform_dir_t(const char* path)
    : stream_(opendir(path)), error_(stream_ ? 0 : errno) {}

dovrik_platform_dir_t::dovrik_platform_dir_t(int fd)
    : stream_(fd < 0 ? nullptr : fdopendir(fd)), error_(stream_ ? 0 : errno) {
  // fdopendir takes the descriptor only when it succeeds. error_ is already stored, so close can't
  // spoil the errno.
  if (!stream_ && fd >= 0) close(fd);
}

dovrik_platform_dir_t::~dovrik_platform_dir_t() {
  if (stream_) closedir(stream_);
}

int dovrik_platform_dir_t::fd() const {
  return dirfd(stream_);
}

const dovrik_platform_dirent_t* dovrik_platform_dir_t::next() {
  while (!error_) {
    // readdir returns null both at the end and on failure; only a cleared errno tells them apart.
    errno = 0;
    const dirent* found = readdir(stream_);
    if (!found) {
      error_ = errno;
      break;
    }
    const std::string_view name = found->d_name;
    if (name == "." || name == "..") continue;
    int type = found->d_type;
    struct stat st;
    if (type == DT_UNKNOWN &&  // some file systems don't tell
        fstatat(fd(), found->d_name, &st, AT_SYMLINK_NOFOLLOW) == 0)
      type = IFTODT(st.st_mode);
    entry_ = {found->d_name, type, type == DT_DIR, type == DT_REG, type == DT_LNK};
    return &entry_;
  }
  return nullptr;
}

std::vector<std::string> dovrik_platform_dir_t::names() {
  std::vector<std::string> all;
  while (const auto* entry = next()) all.emplace_back(entry->name);
  return all;
}
