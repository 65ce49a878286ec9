// platform/fileio.h — replaces whole files so that a reader sees the old or the new content, never
// a part. New content goes to a sibling "<path>.tmp.<pid>", which takes the target's place only
// once it is complete. Results are 0 or a negative errno.
//
// This is for the program's own files, which only the user may read. The user's files keep their
// mode and owner: tools change them through tools/files/staging.h, commands through
// platform/output_file.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

struct dovrik_atomic_writer_t {  // owned by the caller, usually on the stack
  FILE* file;
  char target[4096];
  char temp[4128];
  int open;
};

// Starts a new version of `path`. -22 for a missing or empty path and for anything but a file
// (devices, pipes, folders), -36 for a path that is too long, -17 while another writer is at work
// on the same target.
int dovrik_atomic_writer_open(dovrik_atomic_writer_t* w, const char* path);

// The stream to write the new content to with any stdio call; null when the writer is not open.
FILE* dovrik_atomic_writer_file(dovrik_atomic_writer_t* w);

// Puts the new content in place; `durable` forces it to the disk first. On any failure, an earlier
// failed write to the stream included, the target keeps its old content. The writer is closed
// either way.
int dovrik_atomic_writer_commit(dovrik_atomic_writer_t* w, bool durable);

// Drops the new content. Does nothing when the writer is not open, so it may follow a commit.
void dovrik_atomic_writer_abort(dovrik_atomic_writer_t* w);

// Replaces the whole file at `path` by `len` bytes. `buf` may be null when `len` is 0.
int dovrik_fileio_write_buf(const char* path, const void* buf, size_t len, bool durable);

// Writes all bytes to a descriptor that blocks. False with errno.
bool dovrik_fileio_write_all(int fd, std::string_view bytes);

// Reads a file of at most `max` bytes whole. -27 for a longer one; `text` is written only on
// success.
int dovrik_fileio_read_text(const char* path, size_t max, std::string* text);

// Reads up to `len` bytes from a place in the file, less only where it ends. The file must be no
// link; `text` is written only on success.
int dovrik_fileio_read_range(const char* path, int64_t offset, size_t len, std::string* text);

// Takes the lock file at `path`, which is created when missing: the returned descriptor holds the
// lock until it is closed. Whoever holds the lock may remove the file. With `wait` the call blocks
// while another process has it, else it returns -EWOULDBLOCK; or another negative errno.
int dovrik_fileio_lock(const char* path, bool wait);

// rename() that fails with EEXIST in place of overwriting, unless that is wanted. 0, or -1 with
// errno.
int dovrik_fileio_rename(const char* from, const char* to, bool overwrite);

// The permission bits that the user keeps from new files, as they were at the start.
unsigned dovrik_fileio_umask();

// fopen, close-on-exec; null with errno EINVAL when an argument is null.
FILE* dovrik_fopen(const char* path, const char* mode);

// Closes a stream at the end of a scope, where the result of closing doesn't matter.
struct dovrik_file_closer_t {
  void operator()(FILE* file) const { fclose(file); }
};
using dovrik_file_ptr_t = std::unique_ptr<FILE, dovrik_file_closer_t>;

// Opens a new, uniquely named sibling of `path` for writing and copies its name into `tmp_out`.
// `mode` must be "wb". Null with errno on failure, and then no file is left behind.
FILE* dovrik_fopen_tmp(const char* path, const char* mode, char* tmp_out, size_t tmp_cap);
