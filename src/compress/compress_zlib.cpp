/*
 * Wraps DEFLATE in a two-byte header and a big-endian Adler-32 of the plain data. Reading, the
 * decoder and the DEFLATE reader inside it share one input: the header is taken first, then the
 * data is forwarded and summed, and the trailer is read where DEFLATE stopped. Writing, the header
 * goes out at once and the DEFLATE writer adds the trailer through a table of callbacks. The
 * one-shot functions and the reusable decoder are built on these two.
 */
#include "compress/compress_zlib.h"

#include "base/adler32.h"
#include "base/byte_order.h"
#include "compress/codec_support.h"
#include "compress/compress_deflate.h"

namespace {

constexpr size_t header_size = 2, trailer_size = 4;

int check_header(const uint8_t* header) {
  // The low four bits must be 8, DEFLATE, and the top bit 0, which keeps the window within 32 KiB.
  // Both bytes as one number must divide by 31: 0x789C is 30876 = 31 * 996.
  if ((header[0] & 0x8F) != 8 || dovrik_load_be16(header) % 31) return DOVRIK_ERR_ZLIB_HEADER;
  return header[1] & 0x20 ? DOVRIK_ERR_ZLIB_DICT : 0;
}

// What can be told of a whole stream without decoding it.
int check_frame(const void* src, size_t len) {
  size_t header_len;
  if (const int rc = dovrik_compress_zlib_check_header(src, len, &header_len)) return rc;
  return len < header_size + trailer_size ? DOVRIK_ERR_ZLIB_TRUNCATED : 0;
}

// The Adler-32 of no data is 1, hence the start here and in the decoder.
constexpr dovrik_compress_deflate_check_t check = {
    .start = 1, .add = dovrik_adler32, .write = [](dovrik_sink_t* out, uint32_t adler, uint64_t) {
      uint8_t trailer[trailer_size];
      dovrik_store_be32(trailer, adler);
      return dovrik_sink_write(out, trailer, sizeof trailer);
    }};

}  // namespace

struct dovrik_compress_zlib_decoder_t : dovrik_source_t {
  dovrik_source_t* in = nullptr;
  dovrik_source_t* deflate;
  bool header_read = false;
  uint32_t adler = 1;

  int produce() {
    uint8_t field[trailer_size];
    if (!header_read) {
      int rc = dovrik_source_read_exact(in, field, header_size, DOVRIK_ERR_ZLIB_TRUNCATED);
      if (rc || (rc = check_header(field))) return rc;
      header_read = true;
    }
    int rc = dovrik_source_forward(this, deflate);
    if (rc > 0) adler = dovrik_adler32(adler, next, at_hand());
    // Data and errors both return here; the trailer is read only once DEFLATE has ended with 0.
    if (rc || (rc = dovrik_source_read_exact(in, field, trailer_size, DOVRIK_ERR_ZLIB_TRUNCATED)))
      return rc;
    return dovrik_load_be32(field) == adler ? 0 : DOVRIK_ERR_ZLIB_CHECKSUM;
  }
};

using decoder_t = dovrik_compress_zlib_decoder_t;

dovrik_source_t* dovrik_compress_zlib_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* reader = dovrik_source_make<decoder_t>(arena, in);
  return reader && (reader->deflate = dovrik_compress_deflate_reader(arena, in)) ? reader : nullptr;
}

dovrik_sink_t* dovrik_compress_zlib_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level) {
  dovrik_sink_t* writer = dovrik_compress_deflate_writer(arena, out, level, &check);
  // Goes straight to `out`, ahead of all compressed data, and is the same for every level. A
  // failure is kept as the writer's status.
  if (writer) writer->status = dovrik_sink_write(out, "\x78\x9C", header_size);
  return writer;
}

int dovrik_compress_zlib_check_header(const void* src, size_t len, size_t* header_len) {
  if (!src || !header_len) return -EINVAL;
  if (len < header_size) return DOVRIK_ERR_ZLIB_TRUNCATED;
  const int rc = check_header(static_cast<const uint8_t*>(src));
  // A preset dictionary is named by 4 more bytes, so 78 20 alone is truncated and becomes a
  // dictionary error only from 6 bytes on.
  if (rc == DOVRIK_ERR_ZLIB_DICT && len < header_size + 4) return DOVRIK_ERR_ZLIB_TRUNCATED;
  if (rc == 0) *header_len = header_size;
  return rc;
}

int dovrik_compress_zlib_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len) {
  if (!arena || !out || !out_len) return -EINVAL;
  if (const int rc = check_frame(src, len)) return rc;
  // Six bytes leave no room for DEFLATE data, so the reader would fail. The trailer has to be 1,
  // the sum of nothing.
  if (len == header_size + trailer_size) {  // some writers leave out even the empty block
    if (dovrik_load_be32(static_cast<const uint8_t*>(src) + header_size) != 1)
      return DOVRIK_ERR_ZLIB_CHECKSUM;
    return dovrik_heap_sink_t().copy_to(arena, out, out_len);
  }
  const int rc =
      dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_zlib_reader);
  // Error codes are negative, so the range runs from DATA down to LENGTH. A new DEFLATE code
  // outside it would reach the caller unchanged.
  const bool of_deflate = rc <= DOVRIK_ERR_DEFLATE_DATA && rc >= DOVRIK_ERR_DEFLATE_LENGTH;
  return of_deflate ? DOVRIK_ERR_ZLIB_DATA : rc;
}

int dovrik_compress_zlib_compress_level(const void* src, size_t len, dovrik_arena_t* arena,
                                        uint8_t** out, size_t* out_len, int level) {
  return dovrik_codec_encode_all(src, len, arena, out, out_len, [=](auto& scratch, auto* sink) {
    return dovrik_compress_zlib_writer(scratch, sink, level);
  });
}

int dovrik_compress_zlib_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len) {
  return dovrik_compress_zlib_compress_level(src, len, arena, out, out_len, 6);
}

int dovrik_compress_zlib_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  if (!arena || !out) return -EINVAL;
  dovrik_source_t none;  // every decode brings its own
  auto* decoder = static_cast<decoder_t*>(dovrik_compress_zlib_reader(arena, &none));
  if (!decoder) return -ENOMEM;
  // `none` ends with this function, so the decoder must not keep pointing to it.
  dovrik_compress_zlib_decoder_reset(decoder);
  *out = decoder;
  return 0;
}

void dovrik_compress_zlib_decoder_reset(decoder_t* decoder) {
  if (!decoder) return;
  // Clears the source's own state but keeps refill, without which it couldn't produce. The DEFLATE
  // reader is left alone; decode() restarts it.
  static_cast<dovrik_source_t&>(*decoder) = {.refill = decoder->refill};
  decoder->in = nullptr;
  decoder->header_read = false;
  decoder->adler = 1;
}

int dovrik_compress_zlib_decode(decoder_t* decoder, const void* in, size_t in_len, void* out,
                                size_t out_cap, size_t* out_len) {
  if (!decoder || !out || !out_len) return -EINVAL;
  if (const int rc = check_frame(in, in_len)) return rc;
  return dovrik_codec_decode_into(in, in_len, out, out_cap, out_len, DOVRIK_ERR_COMPRESS_FULL,
                                  [=](auto&, dovrik_source_t* source) {
                                    // Starting afresh on every call makes the decoder usable after
                                    // a failed one. The reset clears `in`, so the new source is
                                    // set after it.
                                    dovrik_compress_zlib_decoder_reset(decoder);
                                    dovrik_compress_deflate_reader_restart(decoder->deflate,
                                                                           source);
                                    decoder->in = source;
                                    return decoder;
                                  });
}
