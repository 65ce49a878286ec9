// An .xz stream wraps rows of LZMA2 chunks in blocks with a checksum each, and ends with an index
// of the blocks' sizes. The file is read once, from the front: the index is held against a checksum
// of the sizes that were seen.
#include "compress/compress_xz.h"

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/compress_lzma2.h"
#include "crypto/sha2.h"

namespace {

constexpr int malformed = DOVRIK_ERR_XZ_FORMAT;
// The stream's header (magic 6, flags 2, CRC 4) and its footer (CRC 4, index size 4, flags 2,
// "YZ") are both 12 bytes long.
constexpr size_t magic_size = sizeof dovrik_compress_xz_magic, frame_size = 12;

bool has_crc32(const uint8_t* data, size_t len, const uint8_t* stored) {
  return dovrik_crc32(~0u, data, len) == dovrik_load_le32(stored);
}

// The checksum of a block's data.
struct check_t {
  enum : uint8_t { none = 0, crc32 = 1, crc64 = 4, sha256 = 10 };
  uint8_t kind;
  uint64_t crc;
  dovrik_sha256_ctx_t sha;

  static bool knows(uint8_t kind) {
    return kind == none || kind == crc32 || kind == crc64 || kind == sha256;
  }
  // Kind 1 gives 4 << 0 = 4 bytes, kind 4 gives 4 << 1 = 8, kind 10 gives 4 << 3 = 32. Kinds that
  // knows() refuses must not get here.
  size_t size() const { return kind == none ? 0 : 4u << (kind - 1) / 3; }
  void start() {
    crc = 0;
    dovrik_sha256_init(&sha);
  }
  void add(const uint8_t* data, size_t len) {
    // dovrik_crc32 wants the inverted running value, so the 0 from start() goes in as ~0, the same
    // beginning as in has_crc32().
    if (kind == crc32) crc = dovrik_crc32(~static_cast<uint32_t>(crc), data, len);
    if (kind == crc64) crc = dovrik_crc64_xz(crc, data, len);
    if (kind == sha256) dovrik_sha256_update(&sha, data, len);
  }
  bool equals(const uint8_t* stored) {
    uint8_t own[32];
    if (kind == sha256)
      dovrik_sha256_final(&sha, own);
    else
      dovrik_store_le64(own, crc);
    // Stored little-endian, a CRC-32 lies in the first 4 bytes of the 8, and size() compares just
    // those. Without a check the size is 0 and every block matches.
    return memcmp(own, stored, size()) == 0;
  }
};

// Reads the fields of a block header or an index; the first error stays.
struct field_reader_t {
  dovrik_source_t* in;
  uint64_t len = 0;
  uint32_t crc = 0;
  int rc = 0;

  uint8_t byte() {
    uint8_t value = 0;
    if (rc == 0) rc = dovrik_source_read_exact(in, &value, 1, malformed);
    crc = dovrik_crc32(~crc, &value, 1);
    // Counts on after an error too, which lets the loop over an index's padding come to its end.
    len++;
    return value;
  }
  void expect(bool holds, int code = malformed) {
    if (rc == 0 && !holds) rc = code;
  }
  // Seven bits a byte, lowest first, with the top bit set on all but the last: AC 02 is 0x2C + (2
  // << 7) = 300. A byte at shift 56 that asks for another is above 1 and sets rc, so the shift
  // never goes further.
  uint64_t number() {
    uint64_t value = 0;
    for (int shift = 0;; shift += 7) {
      const uint8_t part = byte();
      expect(shift < 56 || part <= 1);
      value |= uint64_t{part & 0x7Fu} << shift;
      if (rc || part < 0x80) return value;
    }
  }
};

// Stands for a list of the blocks' sizes.
struct block_sizes_t {
  uint64_t count = 0, hash = 0;

  void add(uint64_t unpadded, uint64_t plain) {
    const uint64_t sizes[] = {unpadded, plain};
    // Each pair is hashed on top of those before it, so order counts, and memory stays the same
    // for any number of blocks. Both lists are hashed here, so the machine's byte order doesn't
    // matter.
    hash = dovrik_crc64_xz(hash, sizes, sizeof sizes);
    count++;
  }
  bool operator==(const block_sizes_t&) const = default;
};

int check_stream_header(const uint8_t* header) {
  // The checksum goes first: damaged flags are a CRC error, intact but unknown ones a format
  // error.
  if (!has_crc32(header + 6, 2, header + 8)) return DOVRIK_ERR_XZ_CRC;
  return header[6] == 0 && check_t::knows(header[7]) ? 0 : malformed;
}

// A state machine over `place`: a stream header leads to in_stream, where blocks come and go until
// the index and footer lead to after_stream. From there another stream may begin or the input may
// end.
struct xz_reader_t : dovrik_source_t {
  // Can't be mistaken for a size that was told, as number() accepts none that large.
  static constexpr uint64_t untold = UINT64_MAX;

  dovrik_source_t* in;
  // Reads from the same `in`, so that the position of `in` tells how many packed bytes the chunks
  // took.
  dovrik_source_t* chunks;
  enum { at_start, in_stream, in_block, after_stream } place = at_start;
  check_t check;
  block_sizes_t seen;
  uint64_t block_start, data_start;  // positions in `in`
  uint64_t told_packed, told_plain;

  int read_stream_header() {
    uint8_t header[frame_size];
    // Wrong magic means a foreign file only at the start; after a whole stream it is trailing
    // data.
    const int foreign = place == at_start ? DOVRIK_ERR_XZ_MAGIC : DOVRIK_ERR_COMPRESS_TRAILING;
    if (const int rc = dovrik_source_read_opening(in, header, sizeof header,
                                                  dovrik_compress_xz_magic, foreign, malformed))
      return rc;
    check.kind = header[7];
    seen = {};
    place = in_stream;
    return check_stream_header(header);
  }

  int read_block_header() {
    uint8_t header[1024];
    // Needs a byte at hand that isn't 0, as produce() makes sure. A first byte of 2 means 8 bytes
    // and 4 of checksum; the largest, 255, means 1020 + 4, which just fills the buffer.
    const size_t len = *in->next * 4;  // without its checksum
    block_start = in->position();
    if (const int rc = dovrik_source_read_exact(in, header, len + 4, malformed)) return rc;
    if (!has_crc32(header, len, header + len)) return DOVRIK_ERR_XZ_CRC;
    dovrik_source_t rest = dovrik_source_from_memory(header + 1, len - 1);
    field_reader_t fields{&rest};
    const uint8_t flags = fields.byte();
    fields.expect((flags & 0x3C) == 0);
    // Both sizes are optional, each with its own flag, and the packed one comes first. They are
    // held against the real sizes at the block's end.
    told_packed = flags & 0x40 ? fields.number() : untold;
    told_plain = flags & 0x80 ? fields.number() : untold;
    // The two low bits hold the number of filters less one, so 0 is a single filter, and 0x21 is
    // LZMA2. Its properties are one byte, the dictionary's size.
    fields.expect((flags & 3) == 0 && fields.number() == 0x21, DOVRIK_ERR_XZ_FILTER);
    fields.expect(fields.number() == 1);
    const uint32_t dict_size = dovrik_compress_lzma2_dict_size(fields.byte());
    fields.expect(dict_size != 0 && dovrik_source_skip_zeros(&rest) <= 0);
    dovrik_compress_lzma2_restart(chunks, dict_size);
    check.start();
    data_start = in->position();
    place = in_block;
    return fields.rc;
  }

  int read_block_end() {
    const uint64_t packed = in->position() - data_start;
    if ((told_packed != untold && told_packed != packed) ||
        (told_plain != untold && told_plain != chunks->count))
      return malformed;
    // The index lists header, chunks and checksum without the padding, so this must be added up
    // before the padding is read.
    seen.add(in->position() - block_start + check.size(), chunks->count);
    // Unsigned wrap-around gives the distance to the next multiple of 4: 5 packed bytes need 3
    // more. The header is a multiple of 4 itself and doesn't count.
    const size_t padding = -packed % 4;
    uint8_t tail[3 + 32];
    if (const int rc = dovrik_source_read_exact(in, tail, padding + check.size(), malformed))
      return rc;
    // With its terminator the literal has three zeros, the most padding there can be.
    if (memcmp(tail, "\0\0", padding)) return malformed;
    place = in_stream;
    return check.equals(tail + padding) ? 0 : DOVRIK_ERR_XZ_CRC;
  }

  int read_index_and_footer() {
    field_reader_t fields{in};
    // The 0 that told the index from a block; it is read through `fields` because the index's
    // checksum and length include it.
    fields.byte();
    fields.expect(fields.number() == seen.count);
    block_sizes_t listed;
    while (fields.rc == 0 && listed.count < seen.count) {
      // Read ahead of the call, since the order in which arguments are evaluated is not fixed.
      const uint64_t unpadded = fields.number();
      listed.add(unpadded, fields.number());
    }
    while (fields.len % 4) fields.expect(fields.byte() == 0);
    if (fields.rc) return fields.rc;

    // The index's checksum and the footer, read past `fields` so that fields.crc and fields.len
    // cover just what comes before them.
    uint8_t tail[4 + frame_size];
    if (const int rc = dovrik_source_read_exact(in, tail, sizeof tail, malformed)) return rc;
    if (dovrik_load_le32(tail) != fields.crc) return DOVRIK_ERR_XZ_CRC;
    const uint8_t* const footer = tail + 4;
    const uint8_t ending[] = {0, check.kind, 'Y', 'Z'};
    place = after_stream;
    // The footer stores the index's size in units of 4 bytes, less one. With the checksum's 4
    // bytes that is (len + 4) / 4 - 1 = len / 4: 8 bytes of fields give 2.
    return listed == seen && has_crc32(footer + 4, 6, footer) &&
                   dovrik_load_le32(footer + 4) == fields.len / 4 && !memcmp(footer + 8, ending, 4)
               ? 0
               : malformed;
  }

  // Takes one step. A step that yields no data, such as a header, also returns 1; 0 comes only
  // when the input ends behind a complete stream.
  int produce() {
    int rc;
    if (place == in_block) {
      rc = dovrik_source_forward(this, chunks);
      // `next` points at the decoded piece by now, which is summed before it is handed out.
      if (rc > 0) check.add(next, at_hand());
      if (rc == 0) rc = read_block_end();
    } else if (place == in_stream) {
      if ((rc = dovrik_source_fill(in)) <= 0) return rc ? rc : malformed;
      // A block header begins with its size, which is never 0; a 0 begins the index.
      rc = *in->next ? read_block_header() : read_index_and_footer();
    } else {
      if (place == after_stream && (rc = dovrik_source_skip_zeros(in)) <= 0) return rc;
      rc = read_stream_header();
    }
    return rc < 0 ? rc : 1;
  }
};

// Bare chunks that must fill their input, or an .xz file with a damaged header would pass for
// empty.
struct sole_chunks_t : dovrik_source_t {
  dovrik_source_t* in;
  dovrik_source_t* chunks;

  int produce() {
    const int rc = dovrik_source_forward(this, chunks);
    return rc == 0 && in->at_hand() ? malformed : rc;
  }
};

// For a source that is all at hand.
dovrik_source_t* either_form(dovrik_arena_t* arena, dovrik_source_t* in, uint32_t dict_size) {
  if (in->at_hand() < magic_size || memcmp(in->next, dovrik_compress_xz_magic, magic_size) ||
      (in->at_hand() >= frame_size && check_stream_header(in->next) == 0))
    return dovrik_compress_xz_reader(arena, in);
  in->next += magic_size;
  auto* reader = dovrik_source_make<sole_chunks_t>(arena, in);
  if (!reader || !(reader->chunks = dovrik_compress_lzma2_reader(arena, in, 0))) return nullptr;
  dovrik_compress_lzma2_restart(reader->chunks, dict_size);
  return reader;
}

}  // namespace

using decoder_t = dovrik_compress_lzma2_decoder_t;

dovrik_source_t* dovrik_compress_xz_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* reader = dovrik_source_make<xz_reader_t>(arena, in);
  return reader && (reader->chunks = dovrik_compress_lzma2_reader(arena, in, 0)) ? reader : nullptr;
}

int dovrik_compress_lzma2_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len) {
  return dovrik_codec_decode_all(src, len, arena, out, out_len, [](auto& scratch, auto* in) {
    return either_form(scratch, in, 0);
  });
}

int dovrik_compress_lzma2_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

void dovrik_compress_lzma2_decoder_reset(decoder_t* decoder) {
  // Forgets the dictionary's size as well, so set_props has to be called again before compressed
  // chunks.
  if (decoder) *decoder = {};
}

int dovrik_compress_lzma2_set_props(decoder_t* decoder, uint8_t property) {
  if (!decoder) return -EINVAL;
  if (dovrik_compress_lzma2_dict_size(property) == 0) return DOVRIK_ERR_LZMA_PROPS;
  decoder->dict_size = dovrik_compress_lzma2_dict_size(property);
  return 0;
}

int dovrik_compress_lzma2_decode(decoder_t* decoder, const void* in, size_t in_len, void* out,
                                 size_t out_cap, size_t* out_len) {
  if (!decoder) return -EINVAL;
  return dovrik_codec_decode_into(in, in_len, out, out_cap, out_len, malformed,
                                  [=](auto& scratch, auto* source) {
                                    return either_form(scratch, source, decoder->dict_size);
                                  });
}
