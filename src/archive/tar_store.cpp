/*
 * Wraps data in .xz or Zstandard framing without a real compressor. The block sink underneath
 * collects bytes in `piece`, behind room for a header, and hands them to `encode`. That sends the
 * opening once, lets the format fill in the header, writes header and data in one go, and sends
 * the closing after the last piece. The xz variant also keeps running sizes, because its closing
 * has to state them.
 */
#include "archive/tar_store.h"

#include <string>

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"

namespace {

using namespace std::string_literals;

constexpr size_t piece_size = 8192;
constexpr size_t piece_header = 3;  // in both formats

// T gives the bytes of `opening()` and `closing()`; its `frame(len)` fills in the header of a piece
// and tells how many of its bytes follow.
template <class T>
struct store_t : dovrik_block_sink_t<T> {
  bool started = false;
  uint64_t plain_size = 0;
  uint8_t piece[piece_header + piece_size];

  uint8_t* block() { return piece + piece_header; }
  size_t block_size() const { return piece_size; }

  // No piece is written for a `len` of 0, so empty input gives just the opening and the closing.
  int encode(size_t len, bool last) {
    T* self = static_cast<T*>(this);
    if (!started) send(self->opening());
    started = true;
    plain_size += len;
    if (len) dovrik_sink_write(this->out, piece, piece_header + self->frame(len));
    if (last) send(self->closing());
    return this->out->status;
  }
  void send(const std::string& bytes) { dovrik_sink_write(this->out, bytes.data(), bytes.size()); }
};

std::string le32(uint32_t value) {
  std::string bytes(4, 0);
  dovrik_store_le32(bytes.data(), value);
  return bytes;
}

std::string crc_of(const std::string& bytes) {
  return le32(dovrik_crc32(0xFFFFFFFF, bytes.data(), bytes.size()));
}

// Seven bits a byte, lowest first, with the top bit set on all but the last: 300 becomes AC 02.
std::string multibyte(uint64_t value) {
  std::string bytes;
  for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
  return bytes + static_cast<char>(value);
}

// One block of uncompressed LZMA2 chunks, without a check.
struct xz_t : store_t<xz_t> {
  uint64_t packed_size = 1;  // with the chunks' end mark

  static std::string opening() {
    const std::string flags = "\0\0"s, block_header = "\x02\x00\x21\x01\x16\0\0\0"s;
    return "\xFD\x37zXZ\0"s + flags + crc_of(flags) + block_header + crc_of(block_header);
  }
  size_t frame(size_t len) {
    piece[0] = 1;
    dovrik_store_be16(piece + 1, len - 1);
    packed_size += piece_header + len;
    return len;
  }
  // The 12 is the block header with its sum. For 5 bytes of data `packed_size` is 1 + 3 + 5 = 9,
  // so the end mark is followed by three zeros to reach a multiple of 4.
  std::string closing() const {
    std::string index = "\0\1"s + multibyte(12 + packed_size) + multibyte(plain_size);
    index.append(-index.size() % 4, 0);
    index += crc_of(index);
    const std::string footer = le32(index.size() / 4 - 1) + "\0\0"s;
    return std::string(1 + -packed_size % 4, 0) + index + crc_of(footer) + footer + "YZ";
  }
};

struct zstd_t : store_t<zstd_t> {
  static std::string opening() { return "\x28\xB5\x2F\xFD\x00\x38"s; }
  // A block equal to itself shifted by one byte is a run, and one byte of it suffices: 8192 equal
  // bytes take 4. `len` must not be 0. No piece is marked as the last; the empty block in
  // `closing` is.
  size_t frame(size_t len) {
    const bool is_run = memcmp(block(), block() + 1, len - 1) == 0;
    memcpy(piece, le32(len << 3 | is_run << 1).data(), piece_header);
    return is_run ? 1 : len;
  }
  static std::string closing() { return "\1\0\0"s; }
};

}  // namespace

dovrik_sink_t* dovrik_tar_store_xz(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_sink_make<xz_t>(arena, out);
}

dovrik_sink_t* dovrik_tar_store_zstd(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_sink_make<zstd_t>(arena, out);
}
