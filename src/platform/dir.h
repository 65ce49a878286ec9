// platform/dir.h — the entries of one folder, in the order that the file system has them.
//
//   dovrik_platform_dir_t folder(path);
//   while (const auto* entry = folder.next()) use(entry->name);
//   if (folder.error()) …
//
// Every walk over a tree reads its folders through this; where it descends is its own business.
#pragma once

#include <dirent.h>

#include <string>
#include <vector>

struct dovrik_platform_dirent_t {
  const char* name;
  int type;                         // a DT_ value; DT_UNKNOWN only when the entry can't be examined
  bool is_dir, is_reg, is_symlink;  // of the entry itself, links not followed
};

class dovrik_platform_dir_t {
 public:
  explicit dovrik_platform_dir_t(const char* path);
  explicit dovrik_platform_dir_t(const std::string& path) : dovrik_platform_dir_t(path.c_str()) {}
  // Takes over an open folder. A negative `fd` is a failure with the present errno.
  explicit dovrik_platform_dir_t(int fd);
  ~dovrik_platform_dir_t();
  dovrik_platform_dir_t(const dovrik_platform_dir_t&) = delete;
  dovrik_platform_dir_t& operator=(const dovrik_platform_dir_t&) = delete;

  // Whether it could be opened. One that could not has no entries.
  explicit operator bool() const { return stream_; }

  // The errno of the opening or reading that failed, else 0.
  int error() const { return error_; }

  // For the *at calls on the entries of an open folder.
  int fd() const;

  // The next entry, never "." or ".."; it holds until the next call. Null at the end.
  const dovrik_platform_dirent_t* next();

  // The names of all further entries: for a caller that sorts them, or changes the folder.
  std::vector<std::string> names();

 private:
  DIR* stream_;
  int error_;
  dovrik_platform_dirent_t entry_ = {};
};
