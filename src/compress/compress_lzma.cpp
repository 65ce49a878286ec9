/*
 * Decodes LZMA, either as a source that is pulled from or straight into a caller's buffer. Both
 * ways go through a feeder, which stages input in a padded buffer and runs the decoder on it; the
 * output appears in the decoder's window and is handed on from there. The source allocates its
 * decoder once the properties are known, decodes until the end marker or the told size, and then
 * checks that the stream ended properly. The buffer function works on a decoder of the caller,
 * whose window can last from one call to the next.
 */
#include "compress/compress_lzma.h"

#include "base/byte_order.h"
#include "compress/codec_support.h"
#include "compress/lzma_core.h"

namespace {

using decoder_t = dovrik_compress_lzma_decoder_t;
using props_t = dovrik_compress_lzma_props_t;

// Five bytes of properties and eight of unpacked size.
constexpr size_t header_size = 13;
constexpr size_t slack = decoder_t::input_slack;

bool is_sound(const props_t& p) {
  return p.lc <= 4 && p.lp <= 4 && p.lc + p.lp <= 4 && p.pb <= 4 && p.dict_size > 0 &&
         p.dict_size <= dovrik_compress_lzma_max_dict;
}

// Feeds a decoder from a source, through a padded buffer.
struct feeder_t {
  dovrik_source_t* in;
  decoder_t* decoder = nullptr;
  // The end of the real input in `staged`, with `slack` zeros behind it. NULL until the first
  // stage().
  uint8_t* staged_end = nullptr;
  bool all_staged = false;
  uint8_t staged[(64 << 10) + slack];

  size_t unused() const { return staged_end - decoder->input; }

  int stage() {
    // What the decoder hasn't used yet moves to the front, and the source fills up the rest.
    // Getting less than was wanted means that the source is at its end.
    const size_t kept = staged_end ? unused() : 0, wanted = sizeof staged - slack - kept;
    if (kept) memmove(staged, decoder->input, kept);
    size_t got;
    if (const int rc = dovrik_source_read(in, staged + kept, wanted, &got)) return rc;
    decoder->input = staged;
    staged_end = staged + kept + got;
    all_staged = got < wanted;
    memset(staged_end, 0, slack);
    return 0;
  }

  int start() {
    if (const int rc = stage()) return rc;
    // The range decoder is started from the first five bytes, so a shorter input can't be a
    // stream.
    if (unused() < 5) return DOVRIK_ERR_LZMA_DATA;
    decoder->reset_models();
    decoder->start(staged);
    return 0;
  }

  // Decodes up to *len bytes to *data, and sets *len to their number.
  int decode(uint64_t* len, const uint8_t** data) {
    // While more input may come, run() gets a limit `slack` bytes before the end. With no more
    // than that left it couldn't get on, so the buffer is refilled first.
    if (const int rc = !all_staged && unused() <= slack ? stage() : 0) return rc;
    *data = decoder->make_room(len);
    const int rc = decoder->run(all_staged ? staged_end : staged_end - slack, *len);
    // On the last of the input a step may read on into the zeros behind it. Having used any of
    // them means that the stream was cut.
    if (decoder->input > staged_end) return DOVRIK_ERR_LZMA_DATA;
    *len = decoder->window + decoder->position - *data;
    return rc;
  }
};

struct reader_t : dovrik_source_t, feeder_t {
  dovrik_arena_t* arena;
  bool is_file;
  props_t props;
  uint64_t size;

  int begin() {
    if (is_file) {
      uint8_t header[header_size];
      int rc = dovrik_source_read_exact(in, header, sizeof header, DOVRIK_ERR_LZMA_DATA);
      if (rc || (rc = dovrik_compress_lzma_props_decode_5(&props, header))) return rc;
      size = dovrik_load_le64(header + 5);
    }
    // A told size of 0 with no input behind it is an empty stream and ends here, without a
    // decoder. If there is input, it has to be a proper stream.
    if (const int rc = size == 0 ? dovrik_source_fill(in) : 1; rc <= 0) return rc;
    int rc = dovrik_compress_lzma_decoder_alloc(arena, &props, &decoder);
    return rc || (rc = start()) ? rc : 1;
  }

  // Runs at the end marker or at the told size, and returns 0 for a proper end. `pending` is what
  // remains of a match, so a match that runs past the told size is an error.
  int finish() {
    // A range decoder that has had all its bits is at 0; if not, only the end marker may be left.
    if (!decoder->end_marker && !decoder->pending && decoder->code != 0) {
      // Asks for one byte more, only to make the decoder read the marker. If it doesn't find one,
      // the data goes on beyond its told size.
      uint64_t len = 1;
      const uint8_t* data;
      if (const int rc = decode(&len, &data)) return rc;
      if (!decoder->end_marker) return DOVRIK_ERR_LZMA_DATA;
    }
    // A marker that comes before the told size is reached is an error too. With an unlimited size
    // there is nothing to compare.
    if (decoder->pending || decoder->code != 0 ||
        (size != dovrik_compress_unlimited && count != size))
      return DOVRIK_ERR_LZMA_DATA;
    if (!is_file) return 0;
    // A file has to be the last thing in its input, so neither the staged bytes nor the source may
    // have any left.
    return unused() ? DOVRIK_ERR_COMPRESS_TRAILING : dovrik_source_expect_end(in);
  }

  int produce() {
    if (!decoder) return begin();
    if (decoder->end_marker || count == size) return finish();
    // Only an upper bound: decode() sets `len` to what it really put out, and later calls bring
    // the rest.
    uint64_t len = size - count;
    const uint8_t* data;
    const int rc = decode(&len, &data);
    return rc ? rc : dovrik_source_offer(this, data, len);
  }
};

}  // namespace

int dovrik_compress_lzma_props_decode_byte(props_t* props, uint8_t byte, uint32_t dict_size) {
  if (!props) return -EINVAL;
  // The byte is (pb * 5 + lp) * 9 + lc. 93 gives lc 3, lp 0 and pb 2. From 225 on pb is above 4,
  // which is_sound refuses, and `*props` then stays as it was.
  const props_t decoded = {byte % 9u, byte / 9u % 5, byte / 45u, dict_size};
  if (!is_sound(decoded)) return DOVRIK_ERR_LZMA_PROPS;
  *props = decoded;
  return 0;
}

int dovrik_compress_lzma_props_decode_5(props_t* props, const uint8_t* bytes) {
  if (!props || !bytes) return -EINVAL;
  // The minimum of 4096 holds only for the five-byte form; the function called below accepts any
  // size above 0 up to the maximum.
  const uint32_t dict_size = dovrik_load_le32(bytes + 1);
  return dict_size < 4096 ? DOVRIK_ERR_LZMA_PROPS
                          : dovrik_compress_lzma_props_decode_byte(props, bytes[0], dict_size);
}

dovrik_source_t* dovrik_compress_lzma_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* reader = dovrik_source_make<reader_t>(arena, in);
  if (reader) reader->arena = arena, reader->is_file = true;
  return reader;
}

dovrik_source_t* dovrik_compress_lzma_raw_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                                                 const props_t& props, uint64_t size) {
  // The cast holds because the file reader is made as a reader_t. Its header isn't read before the
  // first produce(), so the properties can still be put in its place.
  auto* reader = static_cast<reader_t*>(dovrik_compress_lzma_reader(arena, in));
  if (reader) reader->is_file = false, reader->props = props, reader->size = size;
  return reader;
}

int dovrik_compress_lzma_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len) {
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_lzma_reader);
}

int dovrik_compress_lzma_decoder_alloc(dovrik_arena_t* arena, const props_t* props,
                                       decoder_t** out) {
  if (!arena || !props || !out) return -EINVAL;
  if (!is_sound(*props)) return DOVRIK_ERR_LZMA_PROPS;
  auto* decoder = dovrik_codec_new<decoder_t>(arena);
  if (!decoder || !decoder->set_dictionary(arena, props->dict_size)) return -ENOMEM;
  decoder->props = *props;
  *out = decoder;
  return 0;
}

// Forgets history and models but keeps the window's memory and the properties.
void dovrik_compress_lzma_decoder_reset(decoder_t* decoder) {
  if (!decoder) return;
  decoder->reset_models();
  decoder->position = 0, decoder->wrapped = false;
}

int dovrik_compress_lzma_decode(decoder_t* decoder, const void* in, size_t in_len, void* out,
                                size_t out_cap, size_t* out_len, size_t* in_consumed,
                                int reset_window) {
  if (!decoder || !in || !out || !out_len || !in_consumed) return -EINVAL;
  // Without a reset, matches may reach into what earlier calls decoded. The models start afresh
  // either way, in start().
  if (reset_window) dovrik_compress_lzma_decoder_reset(decoder);
  dovrik_arena_scope_t scratch;
  dovrik_source_t source = dovrik_source_from_memory(in, in_len);
  auto* feeder = dovrik_codec_new<feeder_t>(scratch);
  if (!feeder) return -ENOMEM;
  feeder->in = &source, feeder->decoder = decoder;
  if (const int rc = feeder->start()) return rc;
  size_t done = 0;
  // Output comes in pieces, as much as the window has room for at a time, and the interrupt is
  // checked between them.
  while (done < out_cap && !decoder->end_marker) {
    uint64_t len = out_cap - done;
    const uint8_t* data;
    if (const int rc = dovrik_is_interrupted() ? -EINTR : feeder->decode(&len, &data)) return rc;
    memcpy(static_cast<uint8_t*>(out) + done, data, len);
    done += len;
  }
  // A match cut off by `out_cap` is an error. The feeder reads ahead, so its unused bytes are
  // taken off the source's position: 1000 read with 40 unused are 960 consumed. Both results are
  // set only on success.
  if (decoder->pending) return DOVRIK_ERR_LZMA_DATA;
  *out_len = done;
  *in_consumed = source.position() - feeder->unused();
  return 0;
}
