/*
 * Moves bytes between stacked sources and sinks and turns result codes into words. Reading goes
 * through dovrik_source_fill, which asks a source for a new piece only when the old one is used
 * up, and keeps the end or the first error in `status`. Writing goes through dovrik_sink_write,
 * which keeps the first error likewise. dovrik_source_copy joins the two sides, and skip, pump and
 * collect are built on it. A piece is only lent, so it must be used before the next refill.
 */
#include "compress/compress.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/io_interrupt.h"
#include "compress/codec_support.h"

namespace {

// DOVRIK_ERR_COMPRESS_FULL and DOVRIK_ERR_COMPRESS_LIMIT have no entry: -105 and -27 are negated
// Linux errno values, which strerror can word.
constexpr struct {
  int code;
  const char* text;
} error_texts[] = {
    {DOVRIK_ERR_COMPRESS_TRAILING, "trailing garbage after the compressed data"},
    {DOVRIK_ERR_LZW_MAGIC, "not in .Z format"},
    {DOVRIK_ERR_LZW_FLAGS, "only .Z data in block mode with 16-bit codes is supported"},
    {DOVRIK_ERR_LZW_CODE, "invalid LZW code"},
    {DOVRIK_ERR_DEFLATE_DATA, "invalid compressed data"},
    {DOVRIK_ERR_DEFLATE_HUFFMAN, "invalid Huffman code"},
    {DOVRIK_ERR_DEFLATE_DISTANCE, "invalid distance"},
    {DOVRIK_ERR_DEFLATE_LENGTH, "invalid length"},
    {DOVRIK_ERR_BZIP2_MAGIC, "not bzip2 format"},
    {DOVRIK_ERR_BZIP2_BLOCKSIZE, "invalid blocksize"},
    {DOVRIK_ERR_BZIP2_DATA, "truncated or malformed stream"},
    {DOVRIK_ERR_BZIP2_CRC, "CRC check failed"},
    {DOVRIK_ERR_BZIP2_HUFFMAN, "invalid Huffman code"},
    {DOVRIK_ERR_BZIP2_BWT, "invalid BWT data"},
    {DOVRIK_ERR_GZIP_FORMAT, "not in gzip format"},
    {DOVRIK_ERR_GZIP_CRC, "CRC check failed"},
    {DOVRIK_ERR_GZIP_METHOD, "unsupported compression method"},
    {DOVRIK_ERR_GZIP_FLAGS, "unsupported flags"},
    {DOVRIK_ERR_GZIP_TRUNCATED, "truncated data"},
    {DOVRIK_ERR_ZSTD_MAGIC, "not a Zstandard frame"},
    {DOVRIK_ERR_ZSTD_RESERVED, "reserved bit set in the Zstandard frame header"},
    {DOVRIK_ERR_ZSTD_UNSUPPORTED,
     "compressed Zstandard data is not supported: unpack it with zstd first"},
    {DOVRIK_ERR_ZSTD_CHECKSUM, "Zstandard checksum mismatch"},
    {DOVRIK_ERR_ZSTD_TRUNCATED, "truncated or malformed stream"},
    {DOVRIK_ERR_XZ_MAGIC, "not an XZ file"},
    {DOVRIK_ERR_XZ_FORMAT, "truncated or malformed stream"},
    {DOVRIK_ERR_LZMA2_BLOCK, "invalid block"},
    {DOVRIK_ERR_LZMA_PROPS, "invalid LZMA properties"},
    {DOVRIK_ERR_XZ_FILTER, "filters other than LZMA2 are not supported"},
    {DOVRIK_ERR_LZMA_DISTANCE, "dictionary too large"},
    {DOVRIK_ERR_XZ_CRC, "CRC check failed"},
    {DOVRIK_ERR_LZMA_DATA, "corrupt LZMA stream"},
    {DOVRIK_ERR_XZ_DICTIONARY, "dictionaries above 64 MiB are not supported"},
    {DOVRIK_ERR_ZLIB_HEADER, "not in zlib format"},
    {DOVRIK_ERR_ZLIB_DICT, "preset dictionaries are not supported"},
    {DOVRIK_ERR_ZLIB_CHECKSUM, "Adler-32 check failed"},
    {DOVRIK_ERR_ZLIB_DATA, "invalid compressed data"},
    {DOVRIK_ERR_ZLIB_TRUNCATED, "truncated data"},
    {DOVRIK_ERR_LZ4_MAGIC, "not an LZ4 frame"},
    {DOVRIK_ERR_LZ4_FLAGS, "invalid LZ4 frame flags (linked blocks are not supported)"},
    {DOVRIK_ERR_LZ4_BLOCK, "invalid LZ4 block"},
    {DOVRIK_ERR_LZ4_OFFSET, "invalid LZ4 match offset"},
    {DOVRIK_ERR_LZ4_TRUNCATED, "truncated or malformed stream"},
    {DOVRIK_ERR_LZ4_CHECKSUM, "LZ4 checksum mismatch"},
    {DOVRIK_ERR_LZ4_DICT, "dictionary too large"},
    {DOVRIK_ERR_LZ4_CONTENT_SIZE, "content size mismatch"},
    {DOVRIK_ERR_SNAPPY_TRUNCATED, "truncated or malformed stream"},
    {DOVRIK_ERR_SNAPPY_OFFSET, "invalid Snappy copy offset"},
    {DOVRIK_ERR_SNAPPY_LENGTH, "content size mismatch"},
    {DOVRIK_ERR_SNAPPY_CRC, "CRC check failed"},
    {DOVRIK_ERR_BROTLI_TRUNCATED, "truncated or malformed stream"},
    {DOVRIK_ERR_BROTLI_COMPRESSED, "compressed meta-block not supported"},
    {DOVRIK_ERR_BROTLI_LENGTH, "invalid meta-block length"},
    {DOVRIK_ERR_BROTLI_RESERVED, "reserved/fill bit set"},
    {DOVRIK_ERR_BROTLI_WINDOW, "window size out of range"},
};

// The buffer is part of the object, so each refill overwrites the piece handed out before.
struct fd_source_t : dovrik_source_t {
  int fd;
  uint8_t buffer[128 << 10];

  int produce() {
    ssize_t n;
    // A signal may break off a read without any fault. It is tried again unless the thread itself
    // was interrupted, and then -EINTR goes up.
    while ((n = read(fd, buffer, sizeof buffer)) < 0)
      if (errno != EINTR || dovrik_is_interrupted()) return -errno;
    return n ? dovrik_source_offer(this, buffer, n) : 0;
  }
};

struct peek_t : dovrik_source_t {
  dovrik_source_t* in;
  uint8_t* head;
  size_t head_len;

  // Only the first piece may need joining. With a head_len of 16 and pieces of 5, 5 and 20 bytes
  // below, the head gets 5 + 5 + 6, and the next call hands on the other 14 where they lie.
  int produce() {
    const int rc = dovrik_source_fill(in);
    if (rc <= 0) return rc;
    size_t len = in->at_hand();
    // `count` is still 0 here during the first refill, since dovrik_source_fill adds to it only
    // afterwards. A first piece that is long enough passes uncopied.
    if (count == 0 && len < head_len) {
      const int failed = dovrik_source_read(in, head, head_len, &len);
      return failed ? failed : dovrik_source_offer(this, head, len);
    }
    // Marks the piece as used below, so that the next call fetches a new one. Its bytes stay valid
    // until then.
    in->next += len;
    return dovrik_source_offer(this, in->next - len, len);
  }
};

struct fd_sink_t : dovrik_sink_t {
  int fd;

  // write may take less than it was given: if 4 of 10 bytes go out, the next round offers the
  // other 6.
  int consume(const uint8_t* data, size_t len) {
    while (len > 0) {
      const ssize_t n = ::write(fd, data, len);
      // After EINTR n is -1, so nothing advances and the loop goes on to the interruption check.
      if (n < 0 && errno != EINTR) return -errno;
      if (n > 0) data += n, len -= n;
      if (len > 0 && dovrik_is_interrupted()) return -EINTR;
    }
    return 0;
  }
  // There is nothing held back to write, and the descriptor belongs to the caller.
  int close() { return 0; }
};

}  // namespace

const char* dovrik_compress_error_text(int code) {
  for (const auto& entry : error_texts)
    if (entry.code == code) return entry.text;
  return strerror(-code);
}

// Loops because a refill may return 1 with an empty piece, which must not look like the end of the
// data.
int dovrik_source_fill(dovrik_source_t* source) {
  while (source->next == source->end) {
    if (source->status <= 0) return source->status;
    // An interruption is stored like any other error, so the source yields nothing more after it.
    source->status = dovrik_is_interrupted() ? -EINTR : source->refill(source);
    source->count += source->at_hand();
  }
  return 1;
}

// On an error *got is not set, though bytes before it may already be in `buf` and gone from the
// source.
int dovrik_source_read(dovrik_source_t* source, void* buf, size_t len, size_t* got) {
  size_t done = 0;
  while (done < len) {
    const int rc = dovrik_source_fill(source);
    if (rc < 0) return rc;
    if (rc == 0) break;
    const size_t n = std::min(len - done, source->at_hand());
    memcpy(static_cast<uint8_t*>(buf) + done, source->next, n);
    source->next += n;
    done += n;
  }
  *got = done;
  return 0;
}

int dovrik_source_read_exact(dovrik_source_t* source, void* buf, size_t len, int cut) {
  size_t got;
  if (const int rc = dovrik_source_read(source, buf, len, &got)) return rc;
  return got == len ? 0 : cut;
}

// Reads the bytes and drops them instead of seeking, so it works on pipes and decoders too.
int dovrik_source_skip(dovrik_source_t* source, uint64_t len, int cut) {
  dovrik_sink_t nowhere = dovrik_sink_to_nowhere();
  return dovrik_source_copy(source, &nowhere, len, cut);
}

int dovrik_source_copy(dovrik_source_t* source, dovrik_sink_t* sink, uint64_t len, int cut) {
  // A NULL here stands for a maker that failed further up, hence the code for no memory.
  if (!source || !sink) return -ENOMEM;
  while (len > 0) {
    const int rc = dovrik_source_fill(source);
    if (rc <= 0) return rc ? rc : cut;
    // Compares in 64 bits, so that a large `len` is not shortened first; the result fits size_t
    // because at_hand does.
    const size_t n = std::min<uint64_t>(len, source->at_hand());
    // The source moves on only after the sink has taken the bytes, so after a failed write it
    // still stands before them.
    if (const int failed = dovrik_sink_write(sink, source->next, n)) return failed;
    source->next += n;
    len -= n;
  }
  return 0;
}

// A `cut` of 0 makes an early end a success. The fill afterwards tells an exact fit from an
// excess: with a limit of 10, ten bytes give 0, while eleven give the limit error after ten were
// written. It also brings out an error that a decoder finds only at its end.
int dovrik_source_pump(dovrik_source_t* source, dovrik_sink_t* sink, uint64_t limit) {
  if (const int rc = dovrik_source_copy(source, sink, limit, 0)) return rc;
  const int more = dovrik_source_fill(source);
  return more > 0 ? DOVRIK_ERR_COMPRESS_LIMIT : more;
}

int dovrik_source_collect(dovrik_source_t* source, dovrik_arena_t* arena, uint8_t** out,
                          size_t* out_len, uint64_t limit) {
  // Gathers on the heap because the length is not known beforehand; the arena gets its block only
  // once all has been read without error.
  dovrik_heap_sink_t all;
  const int rc = dovrik_source_pump(source, &all, limit);
  return rc ? rc : all.copy_to(arena, out, out_len);
}

dovrik_source_t dovrik_source_from_memory(const void* data, size_t len) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  // The whole block is the first piece and doesn't pass through a refill, so `count` starts at
  // `len` and position() at 0.
  return {bytes, bytes + len, [](dovrik_source_t*) { return 0; }, 1, len};
}

dovrik_source_t* dovrik_source_from_fd(dovrik_arena_t* arena, int fd) {
  auto* source = dovrik_source_make<fd_source_t>(arena);
  if (source) source->fd = fd;
  return source;
}

dovrik_source_t* dovrik_source_peek(dovrik_arena_t* arena, dovrik_source_t* in, size_t len) {
  auto* peek = dovrik_source_make<peek_t>(arena, in);
  if (!peek) return nullptr;
  // Asks for at least one byte, so that a `len` of 0 doesn't request an empty block.
  peek->head = static_cast<uint8_t*>(dovrik_arena_push(arena, std::max<size_t>(len, 1)));
  peek->head_len = len;
  return peek->head ? peek : nullptr;
}

// An empty write never reaches the callback, and a failed one adds nothing to `count`, even if
// part of it went out.
int dovrik_sink_write(dovrik_sink_t* sink, const void* data, size_t len) {
  if (sink->status || len == 0) return sink->status;
  sink->status = sink->write(sink, static_cast<const uint8_t*>(data), len);
  if (!sink->status) sink->count += len;
  return sink->status;
}

int dovrik_sink_finish(dovrik_sink_t* sink) {
  if (!sink) return -ENOMEM;
  // A sink that has failed is not finished, so no trailer follows broken data.
  if (!sink->status && sink->finish) sink->status = sink->finish(sink);
  return sink->status;
}

dovrik_sink_t* dovrik_sink_to_fd(dovrik_arena_t* arena, int fd) {
  auto* sink = dovrik_sink_make<fd_sink_t>(arena);
  if (sink) sink->fd = fd;
  return sink;
}

dovrik_sink_t dovrik_sink_to_nowhere() {
  return {[](dovrik_sink_t*, const uint8_t*, size_t) { return 0; }};
}
