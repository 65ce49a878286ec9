// A Snappy block is its length followed by literals and copies. It is walked twice, first only to
// check it, so that memory is taken for what it really holds and not for what it claims.
#include "compress/compress_snappy.h"

#include <bit>
#include <span>

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/match_copy.h"

namespace {

// Decodes bare blocks and framed streams, and writes framed ones. `walk_block` knows the block
// format: its callers run it without `out` first, and get or compare the room by its result before
// the second run. For frames, `reader_t` checks the identifier, then goes chunk by chunk, decoding
// where needed and comparing the checksum before the bytes go out. `is_framed` picks the path for
// the calls that take either form.
constexpr int cut = DOVRIK_ERR_SNAPPY_TRUNCATED;
constexpr uint8_t identifier[] = {0xFF, 6, 0, 0, 's', 'N', 'a', 'P', 'p', 'Y'};
enum : uint8_t { compressed_chunk, stored_chunk, identifier_chunk = 0xFF };
// Values of the tag's low two bits; 2 and 3 are copies with distances of two and four bytes.
enum : uint8_t { literal, near_copy };
// Six bits of the tag hold the length less one; 60 to 63 there mean that one to four bytes of
// length follow.
constexpr size_t longest_short_literal = 60;

using bytes_t = std::span<const uint8_t>;

// The CRC of no bytes is 0, set here without a call, so `data` may be null then.
uint32_t masked_crc(const void* data, size_t len) {
  return std::rotr(len ? dovrik_crc32c(~0u, data, len) : 0, 15) + 0xA282EAD8;
}

// Takes a little-endian number off the front.
bool take(bytes_t& in, size_t size, uint64_t* value) {
  if (in.size() < size) return false;
  *value = 0;
  for (size_t i = 0; i < size; i++) *value |= uint64_t{in[i]} << 8 * i;
  in = in.subspan(size);
  return true;
}

// Finds the length of what the block holds, and with `out` writes that too.
int walk_block(bytes_t in, uint8_t* out, size_t* out_len) {
  uint64_t told = 0, done = 0, tag = 0x80;
  // Seven bits a byte, lowest first, in five bytes at most: AC 02 is 44 + (2 << 7) = 300.
  for (int shift = 0; tag & 0x80; shift += 7) {
    if (shift > 28 || !take(in, 1, &tag)) return cut;
    told |= (tag & 0x7F) << shift;
  }
  while (take(in, 1, &tag)) {
    uint64_t length = tag >> 2, distance;
    if ((tag & 3) == literal) {
      if (length >= longest_short_literal && !take(in, length - 59, &length)) return cut;
      if (++length > in.size()) return cut;
      if (out) memcpy(out + done, in.data(), length);
      in = in.subspan(length);
    } else {
      if (!take(in, 1 << ((tag & 3) - 1), &distance)) return cut;
      // For tag 0x25 and byte 0x10, the length is (9 & 7) + 4 = 5 and the distance 0x10 + (1 << 8)
      // = 272.
      length = (tag & 3) == near_copy ? (length & 7) + 4 : length + 1;
      if ((tag & 3) == near_copy) distance |= tag >> 5 << 8;
      // A distance of 0 wraps to the largest number, so this one test refuses it along with those
      // that reach before the start.
      if (distance - 1 >= done) return DOVRIK_ERR_SNAPPY_OFFSET;
      if (out) dovrik_match_copy_exact(out + done, distance, length);
    }
    done += length;
  }
  if (done != static_cast<uint32_t>(told)) return DOVRIK_ERR_SNAPPY_LENGTH;
  *out_len = done;
  return 0;
}

// A buffer of the arena that is replaced when it is too small.
struct room_t {
  uint8_t* data = nullptr;
  size_t size = 0;

  bool reserve(dovrik_arena_t* arena, size_t len) {
    if (data && len <= size) return true;
    // The old content is not carried over, so a caller fills the buffer anew. The 1 asks the arena
    // for something even when `len` is 0.
    size = std::max({len, 2 * size, size_t{1}});
    return (data = static_cast<uint8_t*>(dovrik_arena_push(arena, size)));
  }
};

int decode_into(dovrik_arena_t* arena, bytes_t block, room_t* room, size_t* len) {
  if (const int rc = walk_block(block, nullptr, len)) return rc;
  return room->reserve(arena, *len) ? walk_block(block, room->data, len) : -ENOMEM;
}

struct reader_t : dovrik_source_t {
  dovrik_source_t* in;
  dovrik_arena_t* arena;
  bool identified = false;
  // Both are reused from chunk to chunk; stored data is offered straight out of `packed`.
  room_t packed, plain;

  int read_data(uint8_t kind, size_t len) {
    if (len < 4) return cut;
    if (!packed.reserve(arena, len)) return -ENOMEM;
    if (const int rc = dovrik_source_read_exact(in, packed.data, len, cut)) return rc;
    const uint8_t* data = packed.data + 4;
    len -= 4;
    if (kind == compressed_chunk) {
      if (const int rc = decode_into(arena, {data, len}, &plain, &len)) return rc;
      data = plain.data;
    }
    // The checksum is over the plain data, so it can be compared only after decoding.
    if (masked_crc(data, len) != dovrik_load_le32(packed.data)) return DOVRIK_ERR_SNAPPY_CRC;
    return dovrik_source_offer(this, data, len);
  }

  int produce() {
    uint8_t header[sizeof identifier];
    if (!identified) {
      if (const int rc = dovrik_source_read_exact(in, header, sizeof header, cut)) return rc;
      if (memcmp(header, identifier, sizeof header)) return cut;
      identified = true;
    }
    // The input may end here, between chunks; a header cut short is an error.
    int rc = dovrik_source_fill(in);
    if (rc <= 0 || (rc = dovrik_source_read_exact(in, header, 4, cut))) return rc;
    const size_t len = dovrik_load_le32(header) >> 8;
    if (header[0] <= stored_chunk) return read_data(header[0], len);
    rc = header[0] == identifier_chunk ? cut : dovrik_source_skip(in, len, cut);
    return rc ? rc : 1;
  }
};

// With less than the full ten bytes, or one of them different, `src` is read as a bare block.
bool is_framed(const void* src, size_t len) {
  return len >= sizeof identifier && memcmp(src, identifier, sizeof identifier) == 0;
}

}  // namespace

using decoder_t = dovrik_compress_snappy_decoder_t;

dovrik_source_t* dovrik_compress_snappy_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* reader = dovrik_source_make<reader_t>(arena, in);
  if (reader) reader->arena = arena;
  return reader;
}

int dovrik_compress_snappy_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                      uint8_t** out, size_t* out_len) {
  if (!src || !arena || !out || !out_len) return -EINVAL;
  if (is_framed(src, len))
    return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_snappy_reader);
  room_t room;
  size_t n;
  const int rc = decode_into(arena, {static_cast<const uint8_t*>(src), len}, &room, &n);
  if (rc == 0) *out = room.data, *out_len = n;
  return rc;
}

// Looks for no matches: the data goes out as literals of up to 60 bytes in one chunk, whose 24-bit
// length limits the input.
int dovrik_compress_snappy_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len) {
  if ((!src && len > 0) || !arena || !out || !out_len || len >> 24) return -EINVAL;
  // Checksum, length, tags and data: 100 bytes make 4 + 1 + 2 + 100 = 107. `len | 1` gives an
  // empty input its one length byte.
  const size_t chunk_len = 4 + (std::bit_width(len | 1) + 6) / 7 +
                           (len + longest_short_literal - 1) / longest_short_literal + len;
  // The extra bytes can pass the limit though `len` alone does not.
  if (chunk_len >> 24) return -EINVAL;
  auto* const start =
      static_cast<uint8_t*>(dovrik_arena_push(arena, sizeof identifier + 4 + chunk_len));
  if (!start) return -ENOMEM;
  uint8_t* at = std::copy_n(identifier, sizeof identifier, start);
  dovrik_store_le32(at, static_cast<uint32_t>(chunk_len << 8 | compressed_chunk));
  dovrik_store_le32(at + 4, masked_crc(src, len));
  at += 8;
  size_t rest = len;
  for (; rest > 0x7F; rest >>= 7) *at++ = static_cast<uint8_t>(rest | 0x80);
  *at++ = static_cast<uint8_t>(rest);
  for (size_t done = 0; done < len; done += longest_short_literal) {
    const size_t n = std::min(len - done, longest_short_literal);
    *at++ = static_cast<uint8_t>((n - 1) << 2 | literal);
    at = std::copy_n(static_cast<const uint8_t*>(src) + done, n, at);
  }
  *out = start;
  *out_len = at - start;
  return 0;
}

int dovrik_compress_snappy_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

int dovrik_compress_snappy_decode_block(decoder_t*, const void* src, size_t src_len, void* out,
                                        size_t out_cap, size_t* out_len) {
  if (!src || !out || !out_len) return -EINVAL;
  const bytes_t block(static_cast<const uint8_t*>(src), src_len);
  size_t len;
  // Nothing is written to `out` unless the whole block has passed this first walk and fits.
  if (const int rc = walk_block(block, nullptr, &len)) return rc;
  return len > out_cap ? DOVRIK_ERR_COMPRESS_FULL
                       : walk_block(block, static_cast<uint8_t*>(out), out_len);
}

int dovrik_compress_snappy_decode_framed(decoder_t* decoder, const void* src, size_t src_len,
                                         void* out, size_t out_cap, size_t* out_len) {
  if (!decoder || !src) return -EINVAL;
  if (!is_framed(src, src_len))
    return dovrik_compress_snappy_decode_block(decoder, src, src_len, out, out_cap, out_len);
  return dovrik_codec_decode_into(src, src_len, out, out_cap, out_len, DOVRIK_ERR_COMPRESS_FULL,
                                  dovrik_compress_snappy_reader);
}
