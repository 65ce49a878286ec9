// archive/tar_format.h — the layout of a tar archive, for its reader and its writer.
//
// An archive is a row of 512-byte blocks: for each member a header, then its data, filled up with
// zeros. A block of zeros in a header's place ends it. What a header has no room for goes before
// it, as the data of a pseudo-member: 'x' with PAX records, or GNU's 'L' (name) and 'K' (link).
#pragma once

#include <cstdint>

enum dovrik_tar_compression_t : int {
  DOVRIK_TAR_NONE,
  DOVRIK_TAR_GZIP,
  DOVRIK_TAR_BZIP2,
  DOVRIK_TAR_COMPRESS,
  DOVRIK_TAR_XZ,
  DOVRIK_TAR_ZSTD,
};

inline constexpr uint64_t dovrik_tar_block = 512;

// Texts lack their NUL when they fill the field; numbers are octal.
struct dovrik_tar_header_t {
  char name[100], mode[8], uid[8], gid[8], size[12], mtime[12], chksum[8], typeflag;
  char linkname[100], magic[6], version[2], uname[32], gname[32], devmajor[8], devminor[8];
  char prefix[155], padding[12];
};
static_assert(sizeof(dovrik_tar_header_t) == dovrik_tar_block);

constexpr uint64_t dovrik_tar_padding(uint64_t size) {
  return -size % dovrik_tar_block;
}

// The sum of all bytes, with blanks in place of the checksum's own.
inline uint32_t dovrik_tar_checksum(const dovrik_tar_header_t& header) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&header);
  uint32_t sum = 0;
  for (uint64_t i = 0; i < dovrik_tar_block; i++) sum += bytes[i];
  for (const uint8_t own : header.chksum) sum += ' ' - own;
  return sum;
}
