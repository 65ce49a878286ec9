// Every code names a string of a dictionary that both sides build alike: each new entry is the
// string before plus the first byte of the next. Codes begin nine bits wide and grow with the
// dictionary. They travel in groups of eight, and a group is padded out when the width changes.
#include "compress/compress_lzw.h"

#include "compress/bit_io.h"
#include "compress/codec_support.h"

namespace {

// Reads and writes .Z streams. The decoder's `produce` turns codes into strings piece by piece,
// while the encoder's `consume` grows a string as long as the dictionary knows it, and `close`
// writes the one left over. Both count codes in `in_group` and must widen at the same code, or
// what follows is misread. The reader and writer handle the header; the calls on a caller's buffer
// run the same two types without it, and reset them first.
constexpr uint32_t clear_code = 256, first_code = 257, code_limit = 1 << 16;
constexpr int min_width = 9, max_width = 16;
constexpr size_t piece_size = 128 << 10;
constexpr uint8_t header[3] = {0x1F, 0x9D, 0x80 | max_width};

}  // namespace

struct dovrik_compress_lzw_decoder_t : dovrik_source_t {
  dovrik_bit_reader_t<dovrik_bit_order_t::low_first> bits;
  bool header_read = false;
  int width = min_width;
  uint32_t in_group = 0;
  uint32_t next_code = first_code;
  int previous = -1;
  uint8_t previous_first = 0;  // the first byte of its string

  // A string is kept as the code of all but its last byte, plus that byte. The length is at most
  // 65280, reached when each entry extends the one before, so it fits 16 bits.
  struct {
    uint16_t prefix, length;
    uint8_t last;
  } entries[code_limit];
  // A string begun just below `piece_size` may run past it, hence the extra room.
  uint8_t piece[piece_size + code_limit];

  int read_header() {
    const uint32_t magic = bits.read(16), flags = bits.read(8);
    if (bits.overrun() || magic != dovrik_load_le16(header))
      return bits.error(DOVRIK_ERR_LZW_MAGIC);
    header_read = true;
    return (flags & 0x9F) == header[2] ? 0 : DOVRIK_ERR_LZW_FLAGS;
  }

  // Eight codes of n bits fill n bytes. After three codes of nine bits, five more are skipped: 27
  // + 45 = 72 bits.
  void change_width(int new_width) {
    for (; in_group % 8; in_group++) bits.read(width);
    width = new_width;
  }

  uint32_t length_of(uint32_t code) const { return code < 256 ? 1 : entries[code].length; }

  // Writes the string of a known code, from its end to its start.
  uint8_t* spell(uint32_t code, uint8_t* out) const {
    uint8_t* const stop = out + length_of(code);
    for (uint8_t* at = stop; code > 255; code = entries[code].prefix) *--at = entries[code].last;
    *out = static_cast<uint8_t>(code);
    return stop;
  }

  int produce() {
    if (const int rc = header_read ? 0 : read_header()) return rc;
    uint8_t* out = piece;
    while (out < piece + piece_size) {
      // An entry is made here only when the next code arrives, so `next_code` runs one behind the
      // encoder's: 512 widens to ten bits here, 513 there.
      if (next_code >> width && width < max_width) change_width(width + 1);
      // Too few bits for a code mean the end. What is already spelled goes out first; the next
      // call then ends, or fails if a clear code came last.
      if (!bits.has(width)) {
        if (out > piece) break;
        return bits.error(next_code == clear_code ? DOVRIK_ERR_LZW_CODE : 0);
      }
      const uint32_t code = bits.read(width);
      in_group++;
      if (code > (previous < 0 ? 255 : next_code)) return DOVRIK_ERR_LZW_CODE;
      if (code == clear_code) {
        // Pads even if the width is nine already. `previous` stays set, so the next code makes
        // entry 256 and brings `next_code` to 257, where it also stands after the first code of a
        // stream.
        change_width(min_width);
        next_code = clear_code;  // the entry that follows is never used
        continue;
      }
      uint8_t* const start = out;
      // A code equal to `next_code` names the entry about to be made: the previous string plus its
      // own first byte. With the codes 97 and 257 that is "a", then "aa".
      out = spell(code == next_code ? previous : code, out);
      if (code == next_code) *out++ = previous_first;
      if (previous >= 0 && next_code < code_limit)
        entries[next_code++] = {uint16_t(previous), uint16_t(length_of(previous) + 1), *start};
      previous = static_cast<int>(code), previous_first = *start;
    }
    return dovrik_source_offer(this, piece, out - piece);
  }
};

struct dovrik_compress_lzw_encoder_t : dovrik_sink_t {
  static constexpr int slot_bits = 17;

  dovrik_sink_t* out;
  dovrik_bit_writer_t<dovrik_bit_order_t::low_first> bits;
  int width;
  uint32_t in_group, next_code;
  int current;  // the code of the string so far

  // At most 65279 of the 131072 slots are taken, so a search reaches a free one.
  uint16_t slots[1 << slot_bits];  // codes by the hash of their key; 0 is free
  uint32_t keys[code_limit];       // prefix and last byte
  uint8_t coded[piece_size + 64];

  void put(uint32_t code) {
    if (next_code > 1u << width && width < max_width) {
      for (; in_group % 8; in_group++) bits.write(0, width);
      width++;
    }
    bits.write(code, width);
    in_group++;
  }

  int flush() {
    const size_t len = bits.next - coded;
    bits.next = coded;
    return dovrik_is_interrupted() ? -EINTR : dovrik_sink_write(out, coded, len);
  }

  // Needs at least one byte while `current` is -1, to begin a string with. For "aaa" it puts 97,
  // makes entry 257 for "aa" and ends with 257 in `current`, which `close` writes.
  int consume(const uint8_t* data, size_t len) {
    const uint8_t* const stop = data + len;
    uint32_t string = current < 0 ? *data++ : current;
    for (; data < stop; data++) {
      const uint32_t key = string << 8 | *data;
      uint32_t slot = key * 0x9E3779B1u >> (32 - slot_bits);
      while (slots[slot] && keys[slots[slot]] != key) slot = (slot + 1) % std::size(slots);
      if (slots[slot]) {
        string = slots[slot];
        continue;
      }
      put(string);
      // The search stopped at the free slot where this key belongs.
      if (next_code < code_limit) keys[slots[slot] = static_cast<uint16_t>(next_code++)] = key;
      string = *data;
      if (const int rc = bits.next >= coded + piece_size ? flush() : 0) return rc;
    }
    current = static_cast<int>(string);
    return 0;
  }

  int close() {
    if (current >= 0) put(current);
    bits.align();
    return flush();
  }
};

using decoder_t = dovrik_compress_lzw_decoder_t;
using encoder_t = dovrik_compress_lzw_encoder_t;

dovrik_source_t* dovrik_compress_lzw_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* decoder = in ? dovrik_source_make<decoder_t>(arena) : nullptr;
  if (decoder) decoder->bits.source = in;
  return decoder;
}

dovrik_sink_t* dovrik_compress_lzw_writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  auto* encoder = dovrik_sink_make<encoder_t>(arena, out);
  if (!encoder) return nullptr;
  dovrik_compress_lzw_encoder_reset(encoder);
  // Written past `put`, so that groups are counted from the first code.
  for (const uint8_t byte : header) encoder->bits.write(byte, 8);
  return encoder;
}

int dovrik_compress_lzw_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len) {
  if (len < sizeof header) return -EINVAL;
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_lzw_reader);
}

int dovrik_compress_lzw_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                 size_t* out_len) {
  if (!src) return -EINVAL;
  return dovrik_codec_encode_all(src, len, arena, out, out_len, dovrik_compress_lzw_writer);
}

int dovrik_compress_lzw_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

void dovrik_compress_lzw_decoder_reset(decoder_t* decoder) {
  // Leaves `entries` unset, as no code from `next_code` on is looked up there. `refill` and the
  // source must be set again afterwards.
  if (decoder) new (decoder) decoder_t;
}

int dovrik_compress_lzw_decode(decoder_t* decoder, const void* in, size_t in_len, void* out,
                               size_t out_cap, size_t* out_len) {
  if (!decoder || !in || !out || !out_len) return -EINVAL;
  dovrik_source_t source = dovrik_source_from_memory(in, in_len);
  dovrik_span_sink_t sink(out, out_cap, -ENOSPC);
  dovrik_compress_lzw_decoder_reset(decoder);
  decoder->refill = dovrik_source_refill<decoder_t>;
  decoder->bits.source = &source;
  decoder->header_read = true;
  const int rc = dovrik_source_pump(decoder, &sink);
  // `source` ends with this call, so the decoder must not keep its address.
  decoder->bits.source = nullptr;
  *out_len = rc == 0 || rc == -ENOSPC ? sink.used : 0;
  return rc;
}

int dovrik_compress_lzw_encoder_alloc(dovrik_arena_t* arena, encoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

void dovrik_compress_lzw_encoder_reset(encoder_t* encoder) {
  if (!encoder) return;
  encoder->bits = {encoder->coded};
  encoder->width = min_width;
  encoder->in_group = 0;
  encoder->next_code = first_code;
  encoder->current = -1;
  // `keys` can keep old values, being read only through a slot in use.
  memset(encoder->slots, 0, sizeof encoder->slots);
}

int dovrik_compress_lzw_encode(encoder_t* encoder, const void* src, size_t len, void* out,
                               size_t out_cap, size_t* out_len) {
  if (!encoder || !src || !out || !out_len) return -EINVAL;
  dovrik_span_sink_t sink(out, out_cap, -ENOSPC);
  dovrik_compress_lzw_encoder_reset(encoder);
  encoder->out = &sink;
  int rc = len ? encoder->consume(static_cast<const uint8_t*>(src), len) : 0;
  if (rc == 0) rc = encoder->close();
  encoder->out = nullptr;
  *out_len = sink.used;
  return rc;
}
