// archive/zip_format.h — the layout of a ZIP file, for its reader and its writer.
//
// Each member is a local header and its data. The central directory after them repeats the headers
// with their offsets, and the end record, last in the file but for a comment, says where that is.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t dovrik_zip_local_signature = 0x04034B50;
inline constexpr uint32_t dovrik_zip_central_signature = 0x02014B50;
inline constexpr uint32_t dovrik_zip_end_signature = 0x06054B50;
inline constexpr uint32_t dovrik_zip_descriptor_signature = 0x08074B50;
inline constexpr uint32_t dovrik_zip_zip64_locator_signature = 0x07064B50;

inline constexpr size_t dovrik_zip_local_size = 30;
inline constexpr size_t dovrik_zip_central_size = 46;
inline constexpr size_t dovrik_zip_end_size = 22;

// In a size or an offset: the true one is in a ZIP64 record.
inline constexpr uint32_t dovrik_zip_escape = 0xFFFFFFFF;

enum : uint32_t {
  DOVRIK_ZIP_STORED = 0,
  DOVRIK_ZIP_DEFLATE = 8,
  DOVRIK_ZIP_BZIP2 = 12,
  DOVRIK_ZIP_LZMA = 14,
  DOVRIK_ZIP_ZSTD = 93,
};

enum : uint16_t {
  DOVRIK_ZIP_FLAG_ENCRYPTED = 1 << 0,
  DOVRIK_ZIP_FLAG_DESCRIPTOR = 1 << 3,  // the sum and the sizes follow the data
  DOVRIK_ZIP_FLAG_UTF8 = 1 << 11,
};
