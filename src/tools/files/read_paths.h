// tools/files/read_paths.h — remembers which files the session has read, and in which state, so
// that the editing tools can insist on reading first.
//
// One registry an agent, shared by its threads. Modification times are in nanoseconds. A NULL
// registry means that the rule is off.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_mutex_t;

struct dovrik_read_path_t {
  char* path;  // normalised
  int64_t mtime_ns;
};

struct dovrik_read_paths_t {
  dovrik_read_path_t* entries;
  size_t count;
  size_t capacity;
  dovrik_mutex_t* lock;
};

dovrik_read_paths_t* dovrik_read_paths_alloc();  // NULL when memory runs out
void dovrik_read_paths_free(dovrik_read_paths_t* r);
void dovrik_read_paths_clear(dovrik_read_paths_t* r);

// Notes a read; a file that is known gets the new time.
void dovrik_read_paths_record(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns);

// The file counts as never read: what was seen of it is no longer true.
void dovrik_read_paths_forget(dovrik_read_paths_t* r, const char* path);

// 0 when the file was read in this state; -1 when it never was, -2 when it changed since, each with
// a sentence in *reason (may be NULL).
int dovrik_read_paths_check(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                            const char** reason);

size_t dovrik_read_paths_count(const dovrik_read_paths_t* r);
// 0 with the entry, or -1. The path stays valid until it is forgotten or cleared.
int dovrik_read_paths_entry(const dovrik_read_paths_t* r, size_t i, const char** path,
                            int64_t* mtime_ns);
