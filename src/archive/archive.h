// archive/archive.h — what tar, ZIP and 7z share: error codes, and which names may be extracted.
//
// Results in this folder are 0, a code below, one of compress/compress.h, or a negative errno (-22
// bad argument, -12 no memory, -4 the thread was interrupted).
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

enum : int {
  DOVRIK_ERR_ARCHIVE_FORMAT = -1001,
  DOVRIK_ERR_ARCHIVE_READ = -1002,  // the archive ends early
  DOVRIK_ERR_ARCHIVE_METHOD = -1003,
  DOVRIK_ERR_ARCHIVE_UNSAFE_PATH = -1004,
  DOVRIK_ERR_ARCHIVE_LIMIT = -1005,
  DOVRIK_ERR_ARCHIVE_IO = -1006,
  DOVRIK_ERR_ARCHIVE_CHECKSUM = -1007,
  DOVRIK_ERR_ARCHIVE_CODEC = -1008,
};

// Words for any such result; never NULL.
const char* dovrik_archive_error_text(int code);

// ZIP and 7z report what the file system refuses as DOVRIK_ERR_ARCHIVE_IO; other results pass.
int dovrik_archive_io_code(int code);

// A member's name without "." components and final "/"; "" is the destination itself. False for a
// name that is empty or absolute, begins with a drive letter, or holds a backslash, "//" or "..".
bool dovrik_archive_clean_name(std::string_view name, std::string* clean);

// Does a symbolic link with this target stay below its own folder? Goes by the text alone.
bool dovrik_archive_link_is_safe(std::string_view target);

// 1 when a member of this name may be created below `destination`, which need not exist if it is
// absolute: the name is clean, fits into a path, and leads through nothing but real folders. Its
// last component may be a link, which would be replaced, unless the name ends with "/". Else 0.
int dovrik_archive_path_is_safe(const char* name, const char* destination);

enum class dovrik_archive_kind_t { file, folder, symlink, hard_link };

// Lets the caller of an extraction have a say about each member, and tells what was not written.
struct dovrik_archive_watch_t {
  // False leaves the member out, which is no failure. `name` is clean, and so is the `target` of a
  // hard link. May be empty.
  std::function<bool(dovrik_archive_kind_t kind, const std::string& name,
                     const std::string& target)>
      allows;
  size_t kept = 0;  // members whose names were taken, without `overwrite`
  // The first member that failed, and why: the system's error where the result only says "IO".
  std::string failed = {};
  int cause = 0;
};
