// platform/file_lock.h — keeps threads of this process from changing the same file at once.
//
// One recursive lock per path string, held by the thread that acquired it and released by it as
// often as acquired. Paths are compared as strings ("a/b" and "./a/b" differ); other processes
// don't see these locks.
#pragma once

#include <cstddef>

#include "platform/thread.h"

struct dovrik_arena_t;
struct dovrik_file_lock_manager_t;

dovrik_file_lock_manager_t* dovrik_file_lock_manager_alloc();  // NULL without memory

// Frees the registry; a path that another thread still holds is reported and left allocated. NULL
// is fine.
void dovrik_file_lock_manager_free(dovrik_file_lock_manager_t* mgr);

// Blocks until the calling thread holds `path`. *lock (may be NULL) gets the path's mutex, NULL on
// failure. 0, -1 for a NULL registry or path, -ENOMEM.
int dovrik_file_lock_acquire(dovrik_file_lock_manager_t* mgr, const char* path,
                             dovrik_mutex_t** lock);

// 1 when taken (again, by its owner), 0 when another thread holds it, -1 or -ENOMEM as above.
int dovrik_file_lock_try_acquire(dovrik_file_lock_manager_t* mgr, const char* path);

// Gives up one acquisition. Unknown paths, NULL and paths that the caller doesn't hold are ignored.
void dovrik_file_lock_release(dovrik_file_lock_manager_t* mgr, const char* path);

// 1 when some thread holds the path.
int dovrik_file_lock_is_locked(dovrik_file_lock_manager_t* mgr, const char* path);

// The calling thread's id when it holds the path itself, else 0.
dovrik_thread_t dovrik_file_lock_get_owner(dovrik_file_lock_manager_t* mgr, const char* path);

// Whoever needs several paths takes them in one global order, so that threads with overlapping sets
// never wait for each other in a circle.

// The same pointers in lock order, in the arena. NULL for NULL arguments, n == 0 or no memory.
const char** dovrik_file_lock_sort_paths(dovrik_arena_t* arena, const char** paths, size_t n);

// Takes all n paths; locks[i] gets the mutex of the i-th path in lock order. On failure nothing is
// held and every lock is NULL: -1 for NULL arguments (also among the paths), -ENOMEM, -EINTR when
// the thread's interrupt flag is set.
int dovrik_file_lock_acquire_sorted(dovrik_file_lock_manager_t* mgr, const char** paths, size_t n,
                                    dovrik_mutex_t** locks);
void dovrik_file_lock_release_sorted(dovrik_file_lock_manager_t* mgr, const char** paths, size_t n);
