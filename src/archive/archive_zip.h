// archive/archive_zip.h — reads ZIP files whose members are stored or packed with DEFLATE, bzip2,
// LZMA or Zstandard. Members stream to the disk. ZIP64 and encryption are
// DOVRIK_ERR_ARCHIVE_METHOD.
#pragma once

#include "archive/archive.h"
#include "archive/zip_format.h"
#include "base/arena.h"

struct dovrik_zip_t;

struct dovrik_zip_entry_t {
  const char* name;
  uint32_t method;
  uint32_t crc32;
  uint64_t compressed_size, uncompressed_size;
  uint32_t dos_time, dos_date;
  bool is_dir;
  bool is_link;      // its data is the target; it is extracted as a file
  bool is_readable;  // needs neither a password nor ZIP64
  uint32_t local_offset;
};

// The list lives in the arena. *out is NULL after a failure.
int dovrik_zip_open(const char* path, dovrik_arena_t* arena, dovrik_zip_t** out);
void dovrik_zip_close(dovrik_zip_t* zip);  // NULL is fine

const dovrik_zip_entry_t* dovrik_zip_list(const dovrik_zip_t* zip, uint32_t* count);

int dovrik_zip_extract_entry(dovrik_zip_t* zip, const dovrik_zip_entry_t* entry,
                             const char* destination, int overwrite);

// Extracts in order until a member fails, or would be one more than `max_entries` or bring the
// bytes above `max_bytes` (0: any). What came before stays.
int dovrik_zip_extract_all_limited(dovrik_zip_t* zip, const char* destination, int overwrite,
                                   int64_t max_entries, uint64_t max_bytes,
                                   dovrik_archive_watch_t* watch = nullptr);
