// archive/archive_input.h — for the readers: a range of an archive's file as a source, and copying
// a member under its checksum.
#pragma once

#include "archive/archive.h"
#include "compress/compress.h"
#include "platform/shim.h"

// Opens a regular file for reading; never waits for a pipe.
int dovrik_archive_open_file(const char* path, dovrik_fd_t* fd, uint64_t* size);

// The bytes of a file from `from` up to `to`; DOVRIK_ERR_ARCHIVE_READ where the file ends before.
// The descriptor stays the caller's, and its position is neither used nor moved.
struct dovrik_archive_range_t : dovrik_source_t {
  int fd;
  uint64_t from, to;  // what is still to be fetched
  size_t piece;       // small after a jump, since the next one may be near; then it grows
  uint8_t buffer[128 << 10];

  int produce();
  int jump(uint64_t len);  // drops bytes without reading them
};

dovrik_archive_range_t* dovrik_archive_range(dovrik_arena_t* arena, int fd, uint64_t offset,
                                             uint64_t len);

// Reads exactly `len` bytes at `offset`.
int dovrik_archive_read_at(int fd, uint64_t offset, void* buf, size_t len);

// Hands on exactly `len` bytes and gives their CRC-32; DOVRIK_ERR_ARCHIVE_FORMAT if there are
// fewer.
int dovrik_archive_copy_summed(dovrik_source_t* in, dovrik_sink_t* out, uint64_t len,
                               uint32_t* crc);

// A decoder of bare LZMA data of `size` bytes. Its dictionary is no larger than that, whatever the
// five `properties` ask for.
int dovrik_archive_lzma_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                               const uint8_t* properties, uint64_t size, dovrik_source_t** out);
