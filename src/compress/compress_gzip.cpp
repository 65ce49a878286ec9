/*
 * Wraps raw DEFLATE streams in gzip members and takes them out again. Reading is a chain of
 * sources: the gzip reader parses a header, passes on what the DEFLATE reader yields while summing
 * it, then checks the trailer and looks for a further member. Both readers draw on the same input,
 * which works because the DEFLATE reader takes nothing beyond its stream. Writing puts the header
 * out first and leaves the trailer to the DEFLATE writer, through a checksum record. The FILE
 * variants put a record of their own at the far end of the chain, as its source or sink.
 */
#include "compress/compress_gzip.h"

#include <ctime>

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/compress_deflate.h"

namespace {

// Bits of the header's flag byte. Bit 0 has no name here and is let through; a header with any of
// the top three bits set is refused.
enum : uint8_t { has_crc = 2, has_extra = 4, has_name = 8, has_comment = 16, reserved = 0xE0 };
constexpr uint8_t magic[] = {0x1F, 0x8B};
constexpr size_t header_size = 10, trailer_size = 8;
constexpr int cut = DOVRIK_ERR_GZIP_TRUNCATED;

// Takes and returns the finished CRC, so 0 starts a sum and a result can be passed in again for
// the next piece. The complement turns it back into the running register, all ones for 0.
uint32_t crc_add(uint32_t crc, const void* data, size_t len) {
  return len ? dovrik_crc32(~crc, data, len) : crc;
}

// A time of 0 stands for the present. A clock that fails with -1 gives 0.
uint32_t or_now(uint32_t mtime) {
  return mtime ? mtime : static_cast<uint32_t>(std::max<time_t>(time(nullptr), 0));
}

struct reader_t : dovrik_source_t {
  dovrik_source_t* in;
  dovrik_source_t* deflate;
  dovrik_compress_gzip_info_t info{};
  bool in_member = false;
  uint32_t crc;  // of the header while that is read, then of the data
  // Room for 256 and 512 characters and a NUL. `info.header` points into these, so they must keep
  // the first member's text.
  char name[257], comment[513];

  // For the header fields that the header's own CRC covers, so that reading and summing cannot get
  // out of step.
  int read_field(void* field, size_t len) {
    const int rc = dovrik_source_read_exact(in, field, len, cut);
    if (rc == 0) crc = crc_add(crc, field, len);
    return rc;
  }

  // Reads up to a NUL; of the first member, what fits is kept.
  template <size_t size>
  int read_text(char (&kept)[size], const char** text) {
    size_t len = 0;
    for (char c;;) {
      if (const int rc = read_field(&c, 1)) return rc;
      if (c == 0) break;
      // Characters that do not fit, or belong to a later member, are still read and summed, as the
      // header CRC and the position in `in` depend on them.
      if (!info.header_read && len < size - 1) kept[len++] = c;
    }
    if (!info.header_read) kept[len] = 0;
    *text = kept;
    return 0;
  }

  // Only the length is kept; the content is read for the CRC and dropped. A length of 600 is read
  // as 256, 256 and 88.
  int read_extra(uint16_t* len) {
    uint8_t piece[256];
    int rc = read_field(piece, 2);
    if (rc == 0) *len = dovrik_load_le16(piece);
    for (size_t done = 0; rc == 0 && done < *len; done += sizeof piece)
      rc = read_field(piece, std::min(*len - done, sizeof piece));
    return rc;
  }

  int read_header() {
    uint8_t fixed[header_size];
    // Input that does not open with the magic is no gzip at all at the start, but trailing data
    // once a member has been read.
    const int foreign = info.header_read ? DOVRIK_ERR_COMPRESS_TRAILING : DOVRIK_ERR_GZIP_FORMAT;
    int rc = dovrik_source_read_opening(in, fixed, sizeof fixed, magic, foreign, cut);
    if (rc) return rc;
    if (fixed[2] != 8) return DOVRIK_ERR_GZIP_METHOD;
    if (fixed[3] & reserved) return DOVRIK_ERR_GZIP_FLAGS;
    crc = crc_add(0, fixed, sizeof fixed);

    dovrik_compress_gzip_header_t header{};
    header.flags = fixed[3], header.mtime = dovrik_load_le32(fixed + 4);
    header.xfl = fixed[8], header.os = fixed[9];
    if (header.flags & has_extra && (rc = read_extra(&header.extra_len))) return rc;
    if (header.flags & has_name && (rc = read_text(name, &header.name))) return rc;
    if (header.flags & has_comment && (rc = read_text(comment, &header.comment))) return rc;
    if (header.flags & has_crc) {
      // Read without read_field, since the CRC does not cover itself. `fixed` can be reused, as
      // its values are in `header` by now. The stored value is the low half of the CRC so far.
      if ((rc = dovrik_source_read_exact(in, fixed, 2, cut))) return rc;
      header.header_crc = dovrik_load_le16(fixed);
      if (header.header_crc != (crc & 0xFFFF)) return DOVRIK_ERR_GZIP_CRC;
    }
    if (!info.header_read) info.header = header;
    info.header_read = in_member = true;
    // From here on the sum is that of the data. The restart belongs to each member, because
    // read_trailer compares the DEFLATE reader's count with the size of this member alone.
    crc = 0;
    dovrik_compress_deflate_reader_restart(deflate, in);
    return 0;
  }

  int read_trailer() {
    uint8_t trailer[trailer_size];
    if (const int rc = dovrik_source_read_exact(in, trailer, sizeof trailer, cut)) return rc;
    if (dovrik_load_le32(trailer) != crc) return DOVRIK_ERR_GZIP_CRC;
    // The size is stored modulo 2^32: 5 GiB of data has 1 GiB here.
    if (dovrik_load_le32(trailer + 4) != static_cast<uint32_t>(deflate->count))
      return DOVRIK_ERR_GZIP_FORMAT;
    // The CRC is in the low half and the size in the high one. Set after both checks, so it is
    // that of the last member that passed.
    info.trailer = dovrik_load_le64(trailer);
    in_member = false;
    return 0;
  }

  int produce() {
    int rc;
    if (!in_member) {
      // Zeros between members are padding. If the input ends after them, the whole source ends
      // here with 0.
      if (info.header_read && (rc = dovrik_source_skip_zeros(in)) <= 0) return rc;
      if ((rc = read_header())) return rc;
    }
    rc = dovrik_source_forward(this, deflate);
    if (rc > 0) crc = crc_add(crc, next, at_hand());
    // A clean end of `in` in the middle of the stream means a cut file; if `in` itself failed, or
    // the stream is damaged in another way, the code stays as it is.
    if (rc == DOVRIK_ERR_DEFLATE_DATA && in->status == 0) return cut;
    // A finished member gives 1 even though it adds no bytes, so that the next call looks for
    // another member. A 0 would end the source after the first.
    return rc || (rc = read_trailer()) ? rc : 1;
  }
};

constexpr dovrik_compress_deflate_check_t check = {
    .start = 0, .add = crc_add, .write = [](dovrik_sink_t* out, uint32_t crc, uint64_t len) {
      uint8_t trailer[trailer_size];
      // Little-endian order puts the CRC first, and the shift drops the bits of the length above
      // 32.
      dovrik_store_le64(trailer, len << 32 | crc);
      return dovrik_sink_write(out, trailer, sizeof trailer);
    }};

// Lets the fields of a header that was read from `src` point there.
void point_into(dovrik_compress_gzip_header_t* header, const uint8_t* src) {
  // The reader's own copies may be shortened and go away with its arena, hence the pointers into
  // `src`. The fields have a fixed order: with 4 bytes of extra data, that begins at 12 and the
  // name at 16. The header must have been read without error, so that each text has its NUL.
  const char* at = reinterpret_cast<const char*>(src) + header_size;
  if (header->flags & has_extra) header->extra = src + header_size + 2, at += 2 + header->extra_len;
  if (header->name) header->name = at, at += strlen(at) + 1;
  if (header->comment) header->comment = at;
}

// stdio need not set errno. Callers clear it first, so that an older error is not reported.
int stdio_error() {
  return errno ? -errno : -EIO;
}

}  // namespace

dovrik_source_t* dovrik_compress_gzip_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* reader = dovrik_source_make<reader_t>(arena, in);
  return reader && (reader->deflate = dovrik_compress_deflate_reader(arena, in)) ? reader : nullptr;
}

// `reader` must come from dovrik_compress_gzip_reader, as the cast is not checked.
const dovrik_compress_gzip_info_t& dovrik_compress_gzip_info(const dovrik_source_t* reader) {
  return static_cast<const reader_t*>(reader)->info;
}

dovrik_sink_t* dovrik_compress_gzip_writer(dovrik_arena_t* arena, dovrik_sink_t* out,
                                           const char* name, uint32_t mtime, int level) {
  dovrik_sink_t* writer = dovrik_compress_deflate_writer(arena, out, level, &check);
  if (!writer) return nullptr;
  uint8_t header[header_size] = {magic[0], magic[1], 8};
  header[3] = name ? has_name : 0;
  dovrik_store_le32(header + 4, mtime);
  // 2 marks the smallest output and 4 the fastest, which here includes storing.
  header[8] = level >= 9 ? 2 : level <= 1 ? 4 : 0;
  header[9] = 3;  // Unix
  dovrik_sink_write(out, header, sizeof header);
  // The name goes out with its NUL. The result is left in the status, where encoder_open looks for
  // it.
  writer->status = dovrik_sink_write(out, name, name ? strlen(name) + 1 : 0);
  return writer;
}

uint32_t dovrik_compress_gzip_crc32(const void* data, size_t len) {
  return crc_add(0, data, len);
}

int dovrik_compress_gzip_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len,
                                    dovrik_compress_gzip_header_t* header, uint64_t* trailer) {
  if (!src || !arena || !out || !out_len) return -EINVAL;
  // Header and trailer alone take 18 bytes, which leaves nothing for a DEFLATE stream.
  if (len <= header_size + trailer_size) return cut;
  dovrik_arena_scope_t scratch;
  dovrik_source_t in = dovrik_source_from_memory(src, len);
  dovrik_source_t* reader = dovrik_compress_gzip_reader(scratch, &in);
  if (const int rc = dovrik_source_collect(reader, arena, out, out_len)) return rc;
  // With several members the trailer is that of the last, while the header is that of the first.
  if (trailer) *trailer = dovrik_compress_gzip_info(reader).trailer;
  if (header) {
    *header = dovrik_compress_gzip_info(reader).header;
    point_into(header, static_cast<const uint8_t*>(src));
  }
  return 0;
}

int dovrik_compress_gzip_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len, const char* name, uint32_t mtime, int level) {
  if (!src) return -EINVAL;
  return dovrik_codec_encode_all(src, len, arena, out, out_len, [=](auto& scratch, auto* sink) {
    return dovrik_compress_gzip_writer(scratch, sink, name, or_now(mtime), level);
  });
}

// The two records below live in the arena that they own.

struct dovrik_compress_gzip_encoder_t : dovrik_sink_t {
  // This record is the sink below the gzip writer, so its count is of compressed bytes, header and
  // trailer included.
  dovrik_arena_t* arena;
  FILE* file;
  dovrik_sink_t* gzip;
  uint64_t header_len;

  int consume(const uint8_t* data, size_t len) {
    errno = 0;
    return fwrite(data, 1, len, file) == len ? 0 : stdio_error();
  }
  int close() {
    errno = 0;
    // Flushes but does not close: the file stays the caller's.
    return fflush(file) == 0 ? 0 : stdio_error();
  }
};

int dovrik_compress_gzip_encoder_open(FILE* file, const char* name, uint32_t mtime, int level,
                                      dovrik_compress_gzip_encoder_t** out) {
  if (!file || !out) return -EINVAL;
  if (name && strlen(name) > 255) return -ENAMETOOLONG;
  dovrik_arena_t* arena = dovrik_arena_alloc(0);
  auto* encoder = dovrik_sink_make<dovrik_compress_gzip_encoder_t>(arena);
  if (encoder) encoder->arena = arena, encoder->file = file;
  dovrik_sink_t* gzip = dovrik_compress_gzip_writer(arena, encoder, name && *name ? name : nullptr,
                                                    or_now(mtime), level);
  if (const int rc = gzip ? gzip->status : -ENOMEM) {
    dovrik_arena_free(arena);
    return rc;
  }
  encoder->gzip = gzip;
  // Just the header has been written so far: 16 bytes for the name "a.txt". Taken later, the count
  // would include compressed data.
  encoder->header_len = encoder->count;
  *out = encoder;
  return 0;
}

int dovrik_compress_gzip_encoder_open_default(FILE* file, const char* name, uint32_t mtime,
                                              dovrik_compress_gzip_encoder_t** out) {
  return dovrik_compress_gzip_encoder_open(file, name, mtime, 6, out);
}

int dovrik_compress_gzip_encoder_feed(dovrik_compress_gzip_encoder_t* encoder, const void* data,
                                      size_t len) {
  return !encoder || (!data && len) ? -EINVAL : dovrik_sink_write(encoder->gzip, data, len);
}

int dovrik_compress_gzip_encoder_close(dovrik_compress_gzip_encoder_t* encoder,
                                       uint64_t* deflate_size) {
  if (!encoder) return -EINVAL;
  // The order matters: the first call sends the last block and the trailer into `encoder`, the
  // second flushes them to the file. The arena goes even after a failure, and the encoder with it,
  // so the size is worked out before.
  int rc = dovrik_sink_finish(encoder->gzip);
  if (rc == 0) rc = dovrik_sink_finish(encoder);
  if (rc == 0 && deflate_size) *deflate_size = encoder->count - encoder->header_len - trailer_size;
  dovrik_arena_free(encoder->arena);
  return rc;
}

struct dovrik_compress_gzip_decoder_t : dovrik_source_t {
  dovrik_arena_t* arena;
  FILE* file;
  reader_t* gzip;
  uint8_t buffer[64 << 10];

  int produce() {
    errno = 0;
    const size_t n = fread(buffer, 1, sizeof buffer, file);
    // An error comes before any bytes that were read along with it; no bytes and no error is the
    // end.
    return ferror(file) ? stdio_error() : n ? dovrik_source_offer(this, buffer, n) : 0;
  }
};

int dovrik_compress_gzip_decoder_open(FILE* file, dovrik_compress_gzip_header_t* header,
                                      dovrik_compress_gzip_decoder_t** out) {
  if (!file || !out) return -EINVAL;
  dovrik_arena_t* arena = dovrik_arena_alloc(0);
  auto* decoder = dovrik_source_make<dovrik_compress_gzip_decoder_t>(arena);
  if (decoder) decoder->arena = arena, decoder->file = file;
  auto* gzip = static_cast<reader_t*>(dovrik_compress_gzip_reader(arena, decoder));
  // Reading the header now refuses a foreign file at once, and produce then goes straight to the
  // data. The texts in `header` lie in the reader and last until the close.
  if (const int rc = gzip ? gzip->read_header() : -ENOMEM) {
    dovrik_arena_free(arena);
    return rc;
  }
  decoder->gzip = gzip;
  if (header) *header = gzip->info.header;
  *out = decoder;
  return 0;
}

int dovrik_compress_gzip_decoder_read(dovrik_compress_gzip_decoder_t* decoder, size_t,
                                      dovrik_compress_gzip_sink_fn sink, void* user) {
  if (!decoder || !sink) return -EINVAL;
  int rc;
  // Runs through all members in one call. A negative answer from `sink` leaves before `next`
  // moves, so that piece does not count as used; other answers go on.
  for (reader_t* gzip = decoder->gzip; (rc = dovrik_source_fill(gzip)) > 0; gzip->next = gzip->end)
    if ((rc = sink(gzip->next, gzip->at_hand(), user)) < 0) break;
  return rc ? rc : dovrik_compress_gzip_done;
}

int dovrik_compress_gzip_decoder_close(dovrik_compress_gzip_decoder_t* decoder, uint64_t* trailer) {
  if (!decoder) return 0;
  // Copied before the arena that holds it goes. It stays 0 if no member was read to its end.
  if (trailer) *trailer = decoder->gzip->info.trailer;
  dovrik_arena_free(decoder->arena);
  return 0;
}
