// An LZ4 block is a row of sequences: a token with two lengths, literals, a match. Most are short,
// so away from the buffers' ends they are copied in fixed sizes, whatever their lengths.
#include "compress/compress_lz4.h"

#include <memory>

#include "base/byte_order.h"
#include "compress/codec_support.h"
#include "compress/match_copy.h"
#include "compress/xxhash.h"

namespace {

// Bounds each compressed block, packed and unpacked, whatever smaller maximum a frame's header
// announces. The reader's buffers have this size.
constexpr size_t max_block = 4 << 20;
// The top bit of a block's size word marks its bytes as stored, the other 31 bits are the size.
constexpr uint32_t is_stored = 1u << 31;
constexpr int cut = DOVRIK_ERR_LZ4_TRUNCATED;
// The magic; independent blocks of up to 4 MiB without checksums; the header's own.
constexpr uint8_t frame_header[] = {0x04, 0x22, 0x4D, 0x18, 0x60, 0x70, 0x73};
// Bits of a frame's flag byte. Its top two bits are the version, which read_frame_header checks
// apart from these.
enum : uint8_t { content_checksum = 4, content_size = 8, block_checksums = 16, independent = 32 };

// A length of 15 goes on in bytes, up to one below 255.
bool extend(const uint8_t*& in, const uint8_t* in_end, size_t& length) {
  // At least one byte follows, even if it is 0. FF FF 00 adds 510, which makes 525 of a length of
  // 15. False means the input ended before a byte below 255.
  do {
    if (in == in_end) return false;
    length += *in;
  } while (*in++ == 255);
  return true;
}

// Decodes one bare block to `start`, with `dict` taken as the bytes just before it. `*out_len` is
// set only on success; on an error the output may be partly written.
int decode_block(const uint8_t* in, size_t in_len, const uint8_t* dict, size_t dict_len,
                 uint8_t* const start, size_t room, size_t* out_len) {
  const uint8_t *const in_end = in + in_len, *const out_end = start + room;
  uint8_t* out = start;
  while (in < in_end) {
    const uint8_t token = *in++;
    size_t literals = token >> 4;
    // Copies 16 bytes but advances only by the real count, so what is too much gets overwritten or
    // lies behind the end. With at most 14 literals, 2 of the 16 input bytes remain, enough to
    // load the distance below unchecked.
    if (literals < 15 && in_end - in >= 16 && out_end - out >= 16) [[likely]] {
      memcpy(out, in, 16);
      in += literals, out += literals;
    } else {
      // Near an end, or with a long run, the lengths are checked exactly. The input is checked
      // before the room, so a cut block is reported as cut even if it wouldn't fit.
      if ((literals == 15 && !extend(in, in_end, literals)) || literals > size_t(in_end - in))
        return cut;
      if (literals > size_t(out_end - out)) return DOVRIK_ERR_COMPRESS_FULL;
      memcpy(out, in, literals);
      in += literals, out += literals;
      // The last sequence has literals and no match. The fast path needs no such test, because it
      // leaves at least 2 bytes of input.
      if (in == in_end) break;
      if (in_end - in < 2) return cut;
    }
    const size_t distance = dovrik_load_le16(in), done = out - start;
    in += 2;
    size_t length = token & 15;
    if (length == 15 && !extend(in, in_end, length)) return cut;
    length += 4;
    // A distance of 0 wraps around to the largest size_t here, so it fails this test and is
    // refused by the next one. The slack is room for a copy that writes beyond `length`.
    if (distance - 1 < done && length + dovrik_match_slack <= room - done) [[likely]] {
      dovrik_match_copy(out, distance, length);
      out += length;
      continue;
    }
    if (distance - 1 >= done + dict_len) return DOVRIK_ERR_LZ4_OFFSET;
    if (length > room - done) return DOVRIK_ERR_COMPRESS_FULL;
    // Goes byte by byte because a match may begin in the dictionary and run on into bytes it has
    // just written. With dictionary ABCDEFGH, nothing done, distance 3 and length 5, it takes F,
    // G, H from the dictionary, then F, G from the output.
    for (size_t i = done; i < done + length; i++)
      *out++ = i < distance ? dict[dict_len + i - distance] : start[i - distance];
  }
  *out_len = out - start;
  return 0;
}

struct reader_t : dovrik_source_t {
  dovrik_source_t* in;
  // in_block lasts until the block's checksum has been dealt with. at_start and after_frame both
  // expect a header, but differ in the error for a wrong magic and in whether the input may end
  // there.
  enum { at_start, in_frame, in_block, after_frame } place = at_start;
  uint8_t flags;
  // told_size counts only if the flags have content_size. frame_start is the output count at the
  // frame's header, so that frames before it don't enter the comparison.
  uint64_t told_size, frame_start;
  uint64_t stored_left = 0;  // a stored block passes through, so it may have any size
  dovrik_xxh32_t block_hash, content_hash;
  uint8_t packed[max_block], plain[max_block];

  int read_frame_header() {
    // Room for the longest header accepted: 4 bytes of magic, flags, block size, 8 of content size
    // and the checksum.
    uint8_t header[15];
    const int foreign = place == at_start ? DOVRIK_ERR_LZ4_MAGIC : DOVRIK_ERR_COMPRESS_TRAILING;
    if (const int rc = dovrik_source_read_opening(in, header, 6, {frame_header, 4}, foreign, cut))
      return rc;
    flags = header[4];
    // The version must be 1. Blocks linked to earlier ones are refused, as each block is decoded
    // without any history.
    if (flags >> 6 != 1 || !(flags & independent) || header[5] & 15) return DOVRIK_ERR_LZ4_FLAGS;
    // The index of the checksum byte. Six bytes have been read into 0 to 5, so the call below
    // fetches what is left, the checksum included: 1 byte or 9.
    const size_t len = flags & content_size ? 14 : 6;
    if (const int rc = dovrik_source_read_exact(in, header + 6, len - 5, cut)) return rc;
    // The checksum is the second lowest byte of the XXH32 over everything between the magic and
    // itself.
    if (header[len] != (dovrik_compress_lz4_xxh32(header + 4, len - 4) >> 8 & 0xFF))
      return DOVRIK_ERR_LZ4_CHECKSUM;
    if (flags & content_size) told_size = dovrik_load_le64(header + 6);
    frame_start = count;
    content_hash = {};
    place = in_frame;
    return 0;
  }

  // Reads the four checksum bytes only if the frame's flags announce them, so callers may call it
  // unconditionally.
  int verify(uint8_t flag, const dovrik_xxh32_t& hash) {
    uint8_t stored[4];
    if (!(flags & flag)) return 0;
    if (const int rc = dovrik_source_read_exact(in, stored, 4, cut)) return rc;
    return dovrik_load_le32(stored) == hash.value() ? 0 : DOVRIK_ERR_LZ4_CHECKSUM;
  }

  int read_frame_end() {
    place = after_frame;
    if (const int rc = verify(content_checksum, content_hash)) return rc;
    return flags & content_size && count - frame_start != told_size ? DOVRIK_ERR_LZ4_CONTENT_SIZE
                                                                    : 0;
  }

  // Takes the next size word and acts on it: 0 ends the frame, a stored block is left for produce
  // to forward, a compressed one is decoded whole. The block hash covers the bytes as they stand
  // in the frame, the content hash what comes out.
  int read_block() {
    uint8_t bytes[4];
    if (const int rc = dovrik_source_read_exact(in, bytes, 4, cut)) return rc;
    const uint32_t word = dovrik_load_le32(bytes);
    if (word == 0) return read_frame_end();
    block_hash = {};
    place = in_block;
    if (word & is_stored) {
      stored_left = word & ~is_stored;
      return 0;
    }
    if (word > max_block) return DOVRIK_ERR_LZ4_BLOCK;
    if (const int rc = dovrik_source_read_exact(in, packed, word, cut)) return rc;
    if (flags & block_checksums) block_hash.add(packed, word);
    size_t len;
    const int rc = decode_block(packed, word, nullptr, 0, plain, max_block, &len);
    // Too little room here means that the block yields more than 4 MiB, which is an error of the
    // input, not of the caller's buffer.
    if (rc) return rc == DOVRIK_ERR_COMPRESS_FULL ? DOVRIK_ERR_LZ4_BLOCK : rc;
    return dovrik_source_offer(this, plain, len);
  }

  // One step of the state machine per call. stored_left has to be tested before `place`, since a
  // stored block is in_block from its first byte; once it is used up, the same state leads to the
  // checksum.
  int produce() {
    int rc;
    if (stored_left) {
      rc = dovrik_source_forward(this, in, &stored_left, cut);
      if (flags & block_checksums) block_hash.add(next, at_hand());
    } else if (place == in_block) {
      place = in_frame;
      rc = verify(block_checksums, block_hash);
    } else if (place == in_frame) {
      rc = read_block();
    } else {
      // After a frame the input may end, and a fill of 0 is then the regular end. At the start
      // this isn't asked, so an empty input goes on to the header.
      if (place == after_frame && (rc = dovrik_source_fill(in)) <= 0) return rc;
      rc = read_frame_header();
    }
    // Hashes what this step has put out. Steps that only read a header or checksum give 0, which
    // becomes 1 because 0 would tell the caller that the stream is over.
    if (rc > 0 && flags & content_checksum) content_hash.add(next, at_hand());
    return rc < 0 ? rc : 1;
  }
};

struct writer_t : dovrik_block_sink_t<writer_t> {
  uint8_t data[4 + max_block + 4];  // with room for the size and the end mark

  uint8_t* block() { return data + 4; }
  size_t block_size() const { return max_block; }
  // The size word, the block and the end mark lie side by side, so one write sends them all. The
  // mark is stored after each block but sent only with the last.
  int encode(size_t len, bool last) {
    dovrik_store_le32(data, static_cast<uint32_t>(len) | is_stored);
    dovrik_store_le32(block() + len, 0);
    return dovrik_sink_write(out, data, 4 + len + (last ? 4 : 0));
  }
};

bool is_frame(const void* src, size_t len) {
  return len >= 4 && memcmp(src, frame_header, 4) == 0;
}

// A bare block doesn't tell how much it holds.
int decompress_block(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                     size_t* out_len) {
  // Each round decodes from the beginning with four times the room. The 7 bytes of a block that
  // yields 530 get 92, 368 and then 1472. An input byte yields at most about 255, so few rounds
  // are needed.
  for (size_t room = 4 * len + 64;; room *= 4) {
    const std::unique_ptr<uint8_t[]> plain(new (std::nothrow) uint8_t[room]);
    if (!plain) return -ENOMEM;
    size_t n;
    const int rc =
        decode_block(static_cast<const uint8_t*>(src), len, nullptr, 0, plain.get(), room, &n);
    if (rc == DOVRIK_ERR_COMPRESS_FULL) continue;
    if (rc) return rc;
    // `plain` is freed on return, so the result has to be collected into the arena.
    dovrik_source_t all = dovrik_source_from_memory(plain.get(), n);
    return dovrik_source_collect(&all, arena, out, out_len);
  }
}

}  // namespace

using decoder_t = dovrik_compress_lz4_decoder_t;

dovrik_source_t* dovrik_compress_lz4_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  return dovrik_source_make<reader_t>(arena, in);
}

dovrik_sink_t* dovrik_compress_lz4_writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_sink_make<writer_t>(arena, out, frame_header);
}

int dovrik_compress_lz4_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len) {
  if (!src || !arena || !out || !out_len) return -EINVAL;
  if (!is_frame(src, len)) return decompress_block(src, len, arena, out, out_len);
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_lz4_reader);
}

int dovrik_compress_lz4_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                 size_t* out_len) {
  return dovrik_codec_encode_all(src, len, arena, out, out_len, dovrik_compress_lz4_writer);
}

uint32_t dovrik_compress_lz4_xxh32(const void* data, size_t len) {
  dovrik_xxh32_t hash;
  hash.add(static_cast<const uint8_t*>(data), len);
  return hash.value();
}

int dovrik_compress_lz4_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

int dovrik_compress_lz4_decode_block(decoder_t*, const void* src, size_t src_len, const void* dict,
                                     size_t dict_len, void* out, size_t out_cap, size_t* out_len) {
  if (!src || !out || !out_len || (dict_len && !dict)) return -EINVAL;
  // Distances have 16 bits and reach back 65535 bytes at most, so a larger dictionary would have
  // bytes no match can name.
  if (dict_len > 64 << 10) return DOVRIK_ERR_LZ4_DICT;
  return decode_block(static_cast<const uint8_t*>(src), src_len, static_cast<const uint8_t*>(dict),
                      dict_len, static_cast<uint8_t*>(out), out_cap, out_len);
}

int dovrik_compress_lz4_decode_frame(decoder_t* decoder, const void* src, size_t src_len, void* out,
                                     size_t out_cap, size_t* out_len) {
  if (!decoder || !src) return -EINVAL;
  if (!is_frame(src, src_len))
    return dovrik_compress_lz4_decode_block(decoder, src, src_len, nullptr, 0, out, out_cap,
                                            out_len);
  return dovrik_codec_decode_into(src, src_len, out, out_cap, out_len, DOVRIK_ERR_COMPRESS_FULL,
                                  dovrik_compress_lz4_reader);
}
