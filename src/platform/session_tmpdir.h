// platform/session_tmpdir.h — the private temporary folder of this process,
// "<tmpdir>/dovrik-<uid>-<n>/<pid>", and removing trees.
//
// It is readable by the user alone, made at the first call, and made anew when somebody removed it.
// Any thread may ask for it; the other calls are for start-up and the end.
#pragma once

#include <cstddef>

// 0, or -1. A forked child gets a folder of its own.
int dovrik_platform_session_tmpdir(char* buf, size_t cap);
// Removes what processes that no longer run left beside it.
void dovrik_platform_tmpdir_prune();
// Removes the folder with all that is in it. The next session_tmpdir makes a new one.
void dovrik_platform_session_tmpdir_cleanup();
// Forgets the folder without touching it: it stays for whoever knows its name.
void dovrik_platform_session_tmpdir_forget();

// Makes `path`, or accepts it when it is a real folder of this user, with mode 0700. 0, or -1.
int dovrik_platform_private_dir_ensure(const char* path);
// Removes a file or a folder with all that is in it; links are removed, not followed, and what is
// mounted below it stays. `depth` is 0. Stops early when the thread is interrupted. Failures are
// ignored.
void dovrik_platform_remove_tree(const char* path, int depth);
