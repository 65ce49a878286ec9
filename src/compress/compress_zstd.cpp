/*
 * Writes and reads Zstandard frames made of raw and run-length blocks; entropy-coded blocks are
 * refused. The writer collects up to 128 KiB and stores it behind a 3-byte block header. The
 * decoder steps through frame header, blocks and optional checksum, and takes further frames as
 * part of the same data. As a source it is pulled by its reader; decode() drives the same steps
 * itself and keeps the place between calls, so a frame can arrive in several pieces.
 */
#include "compress/compress_zstd.h"

#include "base/byte_order.h"
#include "compress/codec_support.h"
#include "compress/xxhash.h"

namespace {

constexpr size_t max_block = 128 << 10, block_header_size = 3;
constexpr int cut = DOVRIK_ERR_ZSTD_TRUNCATED;
// The magic; no size, checksum or dictionary; a window of 128 KiB.
constexpr uint8_t frame_header[] = {0x28, 0xB5, 0x2F, 0xFD, 0x00, 0x38};
enum : uint32_t { raw_block, run_block };

int put_raw_block(dovrik_sink_t* out, const void* data, size_t len, bool last) {
  uint8_t header[4];
  // Bit 0 marks the last block, bits 1 and 2 are the kind, 0 for raw, and the length lies above: a
  // last block of 5 bytes is 5 << 3 | 1 = 41. A full block gives 2^20, so three bytes are enough.
  dovrik_store_le32(header, static_cast<uint32_t>(len << 3 | last));
  dovrik_sink_write(out, header, block_header_size);
  return dovrik_sink_write(out, data, len);
}

struct writer_t : dovrik_block_sink_t<writer_t> {
  uint8_t data[max_block];

  uint8_t* block() { return data; }
  size_t block_size() const { return max_block; }
  int encode(size_t len, bool last) { return put_raw_block(out, data, len, last); }
};

}  // namespace

struct dovrik_compress_zstd_decoder_t : dovrik_source_t {
  dovrik_source_t* in = nullptr;
  enum { at_start, in_frame, in_last_block, after_frame } place = at_start;
  bool has_checksum;
  dovrik_xxh64_t hash;
  uint64_t block_limit;
  // What is still to come of a raw block. It is forwarded piece by piece from `in`, so only runs
  // need a buffer here.
  uint64_t raw_left = 0;
  // A member, as the bytes offered from it are read after produce() has returned.
  uint8_t run[max_block];

  int read_frame_header() {
    uint8_t header[5];
    const int foreign = place == at_start ? DOVRIK_ERR_ZSTD_MAGIC : DOVRIK_ERR_COMPRESS_TRAILING;
    if (const int rc = dovrik_source_read_opening(in, header, 5, {frame_header, 4}, foreign, cut))
      return rc;
    const uint8_t flags = header[4];
    if (flags & 8) return DOVRIK_ERR_ZSTD_RESERVED;
    const bool single_segment = flags & 0x20;
    has_checksum = flags & 4;
    hash = {};
    block_limit = max_block;
    if (!single_segment) {
      uint8_t window;
      if (const int rc = dovrik_source_read_exact(in, &window, 1, cut)) return rc;
      // The low three bits are eighths, the others an exponent: 0x38 gives 8 << 14 = 128 KiB. A
      // smaller window lowers the limit for blocks too.
      block_limit = std::min(block_limit, uint64_t{8u + window % 8} << (7 + window / 8));
    }
    place = in_frame;
    // The flags 0 to 3 stand for 0, 1, 2 and 4 bytes.
    const size_t dictionary_id = (1 << (flags & 3)) / 2;
    // The flags 1 to 3 stand for 2, 4 and 8 bytes; 0 means one byte in a single segment, else
    // none.
    const size_t content_size = flags >> 6 ? 1 << (flags >> 6) : single_segment;
    return dovrik_source_skip(in, dictionary_id + content_size, cut);
  }

  int read_block() {
    // Only three bytes are read, so the fourth has to be 0 for the 32-bit load.
    uint8_t bytes[4] = {};
    if (const int rc = dovrik_source_read_exact(in, bytes, block_header_size, cut)) return rc;
    const uint32_t header = dovrik_load_le32(bytes), kind = header >> 1 & 3, len = header >> 3;
    if (kind > run_block || len > block_limit) return DOVRIK_ERR_ZSTD_UNSUPPORTED;
    // Set before the block's data is delivered; produce() looks at raw_left first, so the checksum
    // waits for it.
    if (header & 1) place = in_last_block;
    if (kind == raw_block) {
      raw_left = len;
      return 0;
    }
    if (const int rc = dovrik_source_read_exact(in, bytes, 1, cut)) return rc;
    // A run is one byte in the input, and `len` is its unpacked length. The check against
    // block_limit keeps it inside the buffer.
    memset(run, bytes[0], len);
    return dovrik_source_offer(this, run, len);
  }

  int read_frame_end() {
    place = after_frame;
    uint8_t stored[4];
    if (!has_checksum) return 0;
    if (const int rc = dovrik_source_read_exact(in, stored, sizeof stored, cut)) return rc;
    // The frame stores the low 32 bits of the 64-bit hash.
    const auto own = static_cast<uint32_t>(hash.value());
    return dovrik_load_le32(stored) == own ? 0 : DOVRIK_ERR_ZSTD_CHECKSUM;
  }

  int produce() {
    int rc;
    if (raw_left) {
      rc = dovrik_source_forward(this, in, &raw_left, cut);
    } else if (place == in_frame) {
      rc = read_block();
    } else if (place == in_last_block) {
      rc = read_frame_end();
    } else {
      // The input may end only here, between frames. Before the first frame an empty input is an
      // error.
      if (place == after_frame && (rc = dovrik_source_fill(in)) <= 0) return rc;
      rc = read_frame_header();
    }
    if (rc > 0 && has_checksum) hash.add(next, at_hand());
    // A step without data returns 0, which would pass for the end, so it becomes 1.
    return rc < 0 ? rc : 1;
  }
};

using decoder_t = dovrik_compress_zstd_decoder_t;

dovrik_source_t* dovrik_compress_zstd_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  return dovrik_source_make<decoder_t>(arena, in);
}

dovrik_sink_t* dovrik_compress_zstd_writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_sink_make<writer_t>(arena, out, frame_header);
}

int dovrik_compress_zstd_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len) {
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_zstd_reader);
}

int dovrik_compress_zstd_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len) {
  if (!src) return -EINVAL;
  return dovrik_codec_encode_all(src, len, arena, out, out_len, dovrik_compress_zstd_writer);
}

size_t dovrik_compress_zstd_max_compressed_size(size_t len) {
  // Rounds up without overflowing: 131073 bytes take 2 blocks and at most 131073 + 6 + 6 = 131085
  // bytes. Empty input counts as one block.
  const size_t blocks = len ? (len - 1) / max_block + 1 : 1;
  const size_t framing = sizeof frame_header + block_header_size * blocks;
  return len > SIZE_MAX - framing ? 0 : len + framing;
}

int dovrik_compress_zstd_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

void dovrik_compress_zstd_decoder_reset(decoder_t* decoder) {
  // Without parentheses after the type, the 128 KiB of `run` are not cleared.
  if (decoder) new (decoder) decoder_t;
}

int dovrik_compress_zstd_decode(decoder_t* d, const void* in, size_t in_len, void* out,
                                size_t out_cap, size_t* out_len) {
  if (!d || !in || !out || !out_len) return -EINVAL;
  *out_len = 0;
  dovrik_source_t source = dovrik_source_from_memory(in, in_len);
  dovrik_span_sink_t sink(out, out_cap, cut);
  d->in = &source;
  int rc = 0;
  // Stops at the frame's end, or between blocks when the input is used up, and the next call goes
  // on from there. A cut inside a block or its header is an error. After a whole frame nothing
  // more is decoded until a reset.
  while (rc == 0 && d->place != d->after_frame &&
         (d->place != d->in_frame || d->raw_left || source.at_hand())) {
    rc = dovrik_is_interrupted() ? -EINTR : d->produce();
    if (rc > 0) rc = dovrik_sink_write(&sink, d->next, d->at_hand());
    // produce() returns 1 for steps without data too, and a piece left at hand would then be
    // written twice.
    d->next = d->end;
  }
  d->in = nullptr;
  if (rc == 0) *out_len = sink.used;
  return rc;
}

int dovrik_compress_zstd_encoder_alloc(int level, dovrik_arena_t* arena,
                                       dovrik_compress_zstd_encoder_t** out) {
  const int rc = dovrik_codec_alloc(arena, out);
  // A level outside 0 to 9 becomes 3.
  if (rc == 0) (*out)->level = level >= 0 && level <= 9 ? level : 3;
  return rc;
}

int dovrik_compress_zstd_encode_block(dovrik_compress_zstd_encoder_t* encoder, dovrik_arena_t*,
                                      const void* src, size_t len, void* out, size_t out_cap,
                                      size_t* out_len) {
  if (!encoder || !src || !out || !out_len) return -EINVAL;
  if (len > max_block) return DOVRIK_ERR_COMPRESS_FULL;
  dovrik_span_sink_t sink(out, out_cap, DOVRIK_ERR_COMPRESS_FULL);
  // One raw block marked as last, without a frame header; it needs len + 3 bytes of room. Empty
  // input writes nothing.
  const int rc = len ? put_raw_block(&sink, src, len, true) : 0;
  if (rc == 0) *out_len = sink.used;
  return rc;
}
