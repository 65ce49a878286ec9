// archive/archive_walk.h — visits a file, or a folder and all below it, to pack them: a folder
// before what is in it, otherwise in the file system's order.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <string>

#include "platform/shim.h"

struct dovrik_archive_item_t {
  std::string path;  // from the working directory
  std::string name;  // in the archive
  int folder;        // with `leaf`, for the *at calls
  const char* leaf;
  bool follow;  // if it is a link
  int depth;
  // A negative errno when the item can't be looked at; a folder that can't be read comes a second
  // time with one.
  int error;
  struct stat info;

  // Opens it for reading, if it is a regular file still, and tells how it is now.
  int open(dovrik_fd_t* file, struct stat* now) const;
};

// One item, which may start a walk. `path` must outlive it.
dovrik_archive_item_t dovrik_archive_item(const char* path, const char* name, bool follow);

inline constexpr int dovrik_archive_walk_prune = 1;

// `visit` returns 0, dovrik_archive_walk_prune to stay out of a folder, or an error, which ends the
// walk as its result. Links below the start are followed only with `follow`; one that leads back to
// a folder above it then comes with -ELOOP.
int dovrik_archive_walk(dovrik_archive_item_t start,
                        const std::function<int(const dovrik_archive_item_t&)>& visit,
                        bool follow = false);
