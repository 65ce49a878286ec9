// platform/linkless.h — opens and makes what a path names without following a link, in whatever
// part of the path. Who has judged a path that is free of links reaches that very place, though
// somebody may have put a link in the way since.
//
// Results are those of the system calls: -1 with errno, ELOOP or ENOTDIR for a link.
#pragma once

#include <sys/types.h>

#include <string>

// open(), close-on-exec.
int dovrik_linkless_open(const char* path, int flags, mode_t mode = 0);

// Opens a folder for dovrik_platform_dir_t.
int dovrik_linkless_open_folder(const std::string& path);

// mkdir(). With `parents` it also makes every missing folder above, and one that exists is fine.
int dovrik_linkless_mkdir(const char* path, mode_t mode, bool parents);
