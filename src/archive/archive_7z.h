// archive/archive_7z.h — reads 7z archives whose folders (the runs of members that are packed
// together) have one coder each: Copy, LZMA, LZMA2, DEFLATE, bzip2 or Zstandard. Filters and
// encryption are DOVRIK_ERR_ARCHIVE_METHOD; the decoders' own errors pass.
#pragma once

#include <cstdint>

#include "archive/archive.h"
#include "base/arena.h"

struct dovrik_7z_t;

struct dovrik_7z_entry_t {
  const char* name;  // UTF-8; may be empty
  uint64_t size;
  uint32_t crc32;
  bool has_crc;
  bool is_dir;
  bool is_link;          // its data is the target; it is extracted as a file
  int64_t mtime;         // 0 when it is missing or before 1970
  int32_t folder_index;  // -1 without data
  uint64_t offset;       // in what the folder decodes to
};

// The list lives in the arena. *out is NULL after a failure.
int dovrik_7z_open(const char* path, dovrik_arena_t* arena, dovrik_7z_t** out);
void dovrik_7z_close(dovrik_7z_t* archive);  // NULL is fine

const dovrik_7z_entry_t* dovrik_7z_list(const dovrik_7z_t* archive, uint32_t* count);

// Extracts in order until a member fails; each folder is decoded once, and streams to the disk.
// Nothing is made when there are more members than a positive `max_entries`, or more bytes than
// `max_bytes`.
int dovrik_7z_extract_all_limited(dovrik_7z_t* archive, const char* destination, int overwrite,
                                  int64_t max_entries, uint64_t max_bytes,
                                  dovrik_archive_watch_t* watch = nullptr);
