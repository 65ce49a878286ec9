/*
 * Reads archives by absolute offset with pread, so header reads and ranges can share one
 * descriptor. A range hands its bytes to whatever pulls from it: produce() refills the buffer on
 * demand, and jump() moves the fetch offset ahead without reading. The copying loop drains any
 * such source into a sink while it sums the bytes, and the LZMA helper puts a decoder between the
 * two.
 */
#include "archive/archive_input.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/compress_lzma.h"

namespace {

constexpr size_t first_piece = 4096;
constexpr uint64_t max_offset = INT64_MAX;

}  // namespace

int dovrik_archive_open_file(const char* path, dovrik_fd_t* fd, uint64_t* size) {
  // O_NONBLOCK keeps the open of a FIFO from waiting for a writer; the type check below then turns
  // it away.
  dovrik_fd_t file(open(path, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
  struct stat info;
  if (!file || fstat(file.get(), &info) != 0) return -errno;
  if (!S_ISREG(info.st_mode)) return S_ISDIR(info.st_mode) ? -EISDIR : -ESPIPE;
  *fd = std::move(file);
  *size = info.st_size;
  return 0;
}

int dovrik_archive_range_t::produce() {
  if (from == to) return 0;
  const size_t wanted = std::min<uint64_t>(piece, to - from);
  const ssize_t n = TEMP_FAILURE_RETRY(pread(fd, buffer, wanted, from));
  if (n <= 0) return n ? -errno : DOVRIK_ERR_ARCHIVE_READ;
  from += n;
  // After a jump the reads ask for 4096, 8192, 16384 bytes and so on, and reach the full 131072
  // with the sixth.
  piece = std::min(piece * 2, sizeof buffer);
  return dovrik_source_offer(this, buffer, n);
}

int dovrik_archive_range_t::jump(uint64_t len) {
  if (len <= at_hand()) return next += len, 0;
  // With 100 bytes at hand, a jump of 1000 empties the buffer and moves `from` by the other 900. A
  // jump past `to` fails before anything is changed.
  len -= at_hand();
  if (len > to - from) return DOVRIK_ERR_ARCHIVE_READ;
  next = end;
  from += len, count += len;
  piece = first_piece;
  return 0;
}

dovrik_archive_range_t* dovrik_archive_range(dovrik_arena_t* arena, int fd, uint64_t offset,
                                             uint64_t len) {
  auto* range = dovrik_source_make<dovrik_archive_range_t>(arena);
  if (!range) return nullptr;
  range->fd = fd;
  range->from = offset, range->to = offset + len;
  range->piece = sizeof range->buffer;
  // The sum above may wrap, so the bound is tested by subtraction, and only once offset itself is
  // within it.
  if (offset > max_offset || len > max_offset - offset) range->status = DOVRIK_ERR_ARCHIVE_READ;
  return range;
}

int dovrik_archive_read_at(int fd, uint64_t offset, void* buf, size_t len) {
  for (size_t done = 0; done < len;) {
    // pread may return less than was asked for, hence the loop; 0 means that the file ended too
    // early.
    const ssize_t n =
        TEMP_FAILURE_RETRY(pread(fd, static_cast<char*>(buf) + done, len - done, offset + done));
    if (n <= 0) return n ? -errno : DOVRIK_ERR_ARCHIVE_READ;
    done += n;
  }
  return 0;
}

int dovrik_archive_copy_summed(dovrik_source_t* in, dovrik_sink_t* out, uint64_t len,
                               uint32_t* crc) {
  uint32_t sum = 0;
  while (len > 0) {
    if (const int rc = dovrik_source_fill(in); rc <= 0) return rc ? rc : DOVRIK_ERR_ARCHIVE_FORMAT;
    const size_t n = std::min<uint64_t>(len, in->at_hand());
    // The first block starts from ~0, all ones, and each later one from the complement of the sum
    // so far.
    sum = dovrik_crc32(~sum, in->next, n);
    if (const int rc = dovrik_sink_write(out, in->next, n)) return rc;
    in->next += n, len -= n;
  }
  *crc = sum;
  return 0;
}

int dovrik_archive_lzma_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                               const uint8_t* properties, uint64_t size, dovrik_source_t** out) {
  // No match can reach back further than the output is long, so `size` caps the dictionary. A
  // request for 64 MiB with a size of 100000 gives 100000, and a size of 10 gives the minimum of
  // 4096.
  const uint32_t dictionary =
      std::max<uint64_t>(4096, std::min<uint64_t>(dovrik_load_le32(properties + 1), size));
  if (dictionary > dovrik_compress_lzma_max_dict) return DOVRIK_ERR_XZ_DICTIONARY;
  dovrik_compress_lzma_props_t props;
  if (const int rc = dovrik_compress_lzma_props_decode_byte(&props, properties[0], dictionary))
    return rc;
  *out = dovrik_compress_lzma_raw_reader(arena, in, props, size);
  return *out ? 0 : -ENOMEM;
}
