// platform/file_heritage.h — what a file that replaces another takes over from it.
#pragma once

#include <sys/stat.h>

// Gives the open file `heir` the owner and group of `old`, and the access list and other extended
// attributes of the file at `path`, as far as the system allows. Returns the mode to
// set once it is written: the old one, less what would now count for another owner or group.
mode_t dovrik_file_inherit(int heir, const struct stat& old, const char* path);
