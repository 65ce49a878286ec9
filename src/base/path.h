// base/path.h — making folders.
#pragma once

#include <sys/types.h>

// Makes the folder and every missing one above it, each with `mode` (the umask applies). 0 when the
// folder exists afterwards, else -1 with errno.
int dovrik_path_mkdir_p(const char* path, mode_t mode);
