/*
 * Reads and writes Brotli streams whose data is stored uncompressed. The reader peeks at the head
 * of its input, decides whether a window size comes first, then lets parser_t walk the headers and
 * hands on the data between them. parser_t and the reader share one source, so each header must be
 * released to a byte boundary before data is taken. The writer puts a header before each block and
 * ends with an empty last meta-block.
 */
#include "compress/compress_brotli.h"

#include "compress/codec_support.h"

namespace {

constexpr int cut = DOVRIK_ERR_BROTLI_TRUNCATED;
// The longest length that five nibbles can hold, as it is stored less one: FFFFF.
constexpr size_t written_block = 1 << 20;
// Enough to see a whole meta-block of this program and the header behind it.
constexpr size_t head_size = written_block + 16;

// Reads the headers of a stream; the first error stays.
struct parser_t {
  dovrik_bit_reader_t<dovrik_bit_order_t::low_first> bits;
  int rc = 0;

  // After an error it yields 0 and reads nothing, so callers can take several fields in a row and
  // look at `rc` once.
  uint32_t take(int n) {
    uint32_t value = 0;
    if (rc == 0) rc = dovrik_compress_brotli_read_bits(&bits, n, &value);
    return value;
  }
  void expect(bool holds, int code) {
    if (rc == 0 && !holds) rc = code;
  }
  void end_header() { expect(bits.release() == 0, DOVRIK_ERR_BROTLI_RESERVED); }

  // The size itself matters only to compressed data.
  void skip_window_size() {
    // One bit 0 is a whole window size. Otherwise three bits follow, and three more if those are
    // 0; of these the value 1 is not valid.
    if (take(1) && take(3) == 0) expect(take(3) != 1, DOVRIK_ERR_BROTLI_WINDOW);
  }

  void skip_metadata() {
    expect(take(1) == 0, DOVRIK_ERR_BROTLI_RESERVED);
    const int size = static_cast<int>(take(2));
    const uint32_t len = take(8 * size);
    // A length must not use more bytes than it needs: with a size of 2, a top byte of 0 is an
    // error. A size of 0 means no bytes at all.
    expect(size < 2 || len >> 8 * (size - 1), DOVRIK_ERR_BROTLI_LENGTH);
    end_header();
    if (rc == 0 && size) rc = dovrik_source_skip(bits.source, len + 1, cut);
  }

  // The length of the data that the source now stands before; 0 at the end and after an error.
  uint32_t next_data() {
    for (bool last = false; rc == 0 && !last;) {
      last = take(1);
      if (last && take(1)) {
        end_header();
        break;
      }
      const int nibbles = 4 + static_cast<int>(take(2));
      if (nibbles == 7) {
        skip_metadata();
        continue;
      }
      const uint32_t len = take(4 * nibbles);
      expect(nibbles == 4 || len >> 4 * (nibbles - 1), DOVRIK_ERR_BROTLI_LENGTH);
      // The last meta-block has no bit for uncompressed data, so one with data in it is always
      // compressed.
      expect(!last && take(1), DOVRIK_ERR_BROTLI_COMPRESSED);
      end_header();
      if (rc == 0) return len + 1;
    }
    if (rc == 0) rc = dovrik_source_expect_end(bits.source);
    return 0;
  }
};

// Whether the head of a stream holds up: in the standard form to the end of its first data, in the
// old form, which is only the second guess, as far as it goes.
bool is_plausible(const dovrik_source_t& head, bool standard) {
  dovrik_source_t in = dovrik_source_from_memory(head.next, std::min(head.at_hand(), head_size));
  parser_t parser{{&in}};
  if (standard) parser.skip_window_size();
  while (const uint32_t len = parser.next_data()) {
    parser.rc = dovrik_source_skip(&in, len, cut);
    if (standard) break;
  }
  // Running out of bytes is no evidence against a form when the head was cut off at head_size; in
  // a shorter head the stream itself is cut.
  return parser.rc == 0 || (parser.rc == cut && in.count == head_size);
}

struct reader_t : dovrik_source_t {
  dovrik_source_t* in;
  parser_t parser;
  uint64_t left = 0;

  int produce() {
    if (!parser.bits.source) {
      if (const int rc = dovrik_source_fill(in); rc < 0) return rc;
      parser.bits.source = in;
      // The old form is chosen only if the standard one fails and the old one holds. If both fail,
      // the errors reported are those of the standard form.
      if (is_plausible(*in, true) || !is_plausible(*in, false)) parser.skip_window_size();
    }
    if (left == 0) left = parser.next_data();
    return left ? dovrik_source_forward(this, in, &left, cut) : parser.rc;
  }
};

struct writer_t : dovrik_block_sink_t<writer_t> {
  bool started = false;
  uint8_t data[written_block];

  uint8_t* block() { return data; }
  size_t block_size() const { return written_block; }

  int encode(size_t len, bool last) {
    uint8_t header[16];
    dovrik_bit_writer_t<dovrik_bit_order_t::low_first> bits{header};
    // Write errors need no check here: they stay in out->status, which encode returns.
    const auto send = [&] {
      bits.align();
      dovrik_sink_write(out, header, bits.next - header);
      bits.next = header;
    };
    if (!started) bits.write(0, 1);  // a window of 64 KiB
    started = true;
    if (len > 0) {
      // 65536 is stored as FFFF and fits four nibbles; 65537 is stored as 10000 and needs a fifth.
      const bool five_nibbles = len > 1 << 16;
      bits.write(five_nibbles << 1, 3);  // not the last
      bits.write(len - 1, five_nibbles ? 20 : 16);
      bits.write(1, 1);  // uncompressed
      send();
      dovrik_sink_write(out, data, len);
    }
    if (last) bits.write(3, 2);  // the last, and empty
    send();
    return out->status;
  }
};

}  // namespace

dovrik_source_t* dovrik_compress_brotli_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  return dovrik_source_make<reader_t>(arena, dovrik_source_peek(arena, in, head_size));
}

dovrik_sink_t* dovrik_compress_brotli_writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_sink_make<writer_t>(arena, out);
}

int dovrik_compress_brotli_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                      uint8_t** out, size_t* out_len) {
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_brotli_reader);
}

int dovrik_compress_brotli_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len) {
  return dovrik_codec_encode_all(src, len, arena, out, out_len, dovrik_compress_brotli_writer);
}

int dovrik_compress_brotli_read_bits(dovrik_bit_reader_t<dovrik_bit_order_t::low_first>* reader,
                                     int n, uint32_t* value) {
  // `value` is left alone on failure, which is why parser_t::take sets it to 0 first.
  if (!reader->has(n)) return reader->error(cut);
  *value = reader->read(n);
  return 0;
}

int dovrik_compress_brotli_decoder_alloc(dovrik_arena_t* arena,
                                         dovrik_compress_brotli_decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

int dovrik_compress_brotli_decode(dovrik_compress_brotli_decoder_t*, const void* src,
                                  size_t src_len, void* out, size_t out_cap, size_t* out_len) {
  return dovrik_codec_decode_into(src, src_len, out, out_cap, out_len, DOVRIK_ERR_COMPRESS_FULL,
                                  dovrik_compress_brotli_reader);
}
