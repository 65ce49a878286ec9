// archive/archive_tar.h — a tar file, compressed or not, that is checked and listed whole before
// anything is extracted. For one pass, and for pipes, there is tar_stream.h.
#pragma once

#include <memory>

#include "archive/tar_stream.h"

struct dovrik_tar_t {
  dovrik_tar_compression_t kind = DOVRIK_TAR_NONE;
  int count = 0;
  const dovrik_tar_entry_t* entries = nullptr;
  uint64_t limit = 0;
  int preserve_times = 1;  // 0: files keep the time of their extraction

  dovrik_fd_t file;
  std::unique_ptr<dovrik_tar_stream_t> stream;
};

// The list lives in the arena. `limit`, unless 0, bounds what a compressed archive decodes to.
// *out is NULL after a failure.
int dovrik_tar_open_limited(const char* path, dovrik_arena_t* arena, uint64_t limit,
                            dovrik_tar_t** out);
int dovrik_tar_open(const char* path, dovrik_arena_t* arena, dovrik_tar_t** out);
void dovrik_tar_close(dovrik_tar_t* tar);  // NULL is fine

const dovrik_tar_entry_t* dovrik_tar_list(const dovrik_tar_t* tar, int* count);

// One member of the list. Taken in their order, any number of them cost one decoding together.
int dovrik_tar_extract_entry(dovrik_tar_t* tar, const dovrik_tar_entry_t* entry,
                             const char* destination, int overwrite);

// The first `max_entries` members, or all unless that is positive. Goes on after a member that
// fails, and returns the first failure.
int dovrik_tar_extract_all(dovrik_tar_t* tar, const char* destination, int overwrite,
                           long max_entries, dovrik_archive_watch_t* watch = nullptr);
