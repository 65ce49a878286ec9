// LZMA2 cuts data into chunks, stored or LZMA-coded, which share one history; a chunk's first byte
// tells what is reset before it.
#include "compress/compress_lzma2.h"

#include "base/byte_order.h"
#include "compress/codec_support.h"
#include "compress/lzma_core.h"

namespace {

// Turns a run of chunks into a source of plain bytes. A call of `produce` either reads a chunk's
// header through `read_chunk` or hands out the next piece of the chunk's output, with `left`
// counting down what remains. Stored and decoded bytes go into the same window of `lzma`.
// `has_history` and `has_props` make a chunk fail that builds on state not yet set up.
constexpr int malformed = DOVRIK_ERR_XZ_FORMAT;

struct chunk_reader_t : dovrik_source_t {
  dovrik_source_t* in;
  dovrik_arena_t* arena;
  uint32_t dict_size;  // 0: unknown
  bool has_history, has_props;
  bool stored;
  uint64_t left = 0;  // of the chunk's output
  const uint8_t* packed_end;
  dovrik_compress_lzma_decoder_t lzma;
  uint8_t packed[(64 << 10) + dovrik_compress_lzma_decoder_t::input_slack];

  void restart(uint32_t size) {
    // Only the base part begins anew, with its refill kept; `lzma` and its memory stay.
    static_cast<dovrik_source_t&>(*this) = {.refill = refill};
    dict_size = size;
    has_history = has_props = false;
  }

  int read_coded(uint8_t control) {
    if (dict_size > dovrik_compress_lzma_max_dict) return DOVRIK_ERR_XZ_DICTIONARY;
    uint8_t fields[3];
    const bool new_props = control >= 0xC0;
    if (const int rc = dovrik_source_read_exact(in, fields, 2 + new_props, malformed)) return rc;
    if (new_props)
      has_props = dovrik_compress_lzma_props_decode_byte(&lzma.props, fields[2], dict_size) == 0;
    // The size is stored less one, and the range decoder's start alone takes five bytes.
    const size_t len = dovrik_load_be16(fields) + 1;
    if (!has_props || len < 5) return malformed;
    if (const int rc = dovrik_source_read_exact(in, packed, len, malformed)) return rc;
    packed_end = packed + len;
    // The decoder may run past the chunk's end, which `produce` notices only afterwards, so the
    // slack has to hold defined bytes.
    memset(packed + len, 0, lzma.input_slack);
    if (control >= 0xA0) lzma.reset_models();
    lzma.start(packed);
    // These are bits 16 to 20 of the size: control 0xE1 with size bytes 00 00 gives 65536 + 1.
    left += (control & 0x1F) << 16;
    return packed[0] == 0 ? 0 : DOVRIK_ERR_LZMA_DATA;
  }

  // In the manner of `produce`.
  int read_chunk() {
    uint8_t control, size[2];
    int rc = dovrik_source_read_exact(in, &control, 1, malformed);
    if (rc || control == 0) return rc;
    stored = control < 0x80;
    if (stored && control > 2) return DOVRIK_ERR_LZMA2_BLOCK;
    if (control == 1 || control >= 0xE0) {
      // The cap lets stored chunks through under a larger dictionary, which `read_coded` refuses.
      if (!lzma.set_dictionary(arena, std::min(dict_size, dovrik_compress_lzma_max_dict)))
        return -ENOMEM;
      // A stored chunk can reset the history too, and the next coded one must then bring
      // properties.
      has_history = true, has_props = false;
    }
    if (!has_history) return malformed;
    if ((rc = dovrik_source_read_exact(in, size, 2, malformed))) return rc;
    left = dovrik_load_be16(size) + 1;
    return !stored && (rc = read_coded(control)) ? rc : 1;
  }

  int produce() {
    if (left == 0) return read_chunk();
    uint64_t len = left;
    uint8_t* const data = lzma.make_room(&len);
    left -= len;
    if (stored) {
      if (const int rc = dovrik_source_read_exact(in, data, len, malformed)) return rc;
      // Counts the stored bytes into the history, where later matches can reach them.
      lzma.position += len;
      return dovrik_source_offer(this, data, len);
    }
    const int rc = lzma.run(packed_end, len);
    if (lzma.input > packed_end || lzma.end_marker) return DOVRIK_ERR_LZMA_DATA;
    if (rc) return rc;
    // The last piece must use up the packed bytes exactly, with no match half copied.
    if (left == 0 && (lzma.pending || lzma.code != 0 || lzma.input != packed_end))
      return DOVRIK_ERR_LZMA_DATA;
    return dovrik_source_offer(this, data, len);
  }
};

}  // namespace

dovrik_source_t* dovrik_compress_lzma2_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                                              uint8_t property) {
  auto* reader = dovrik_source_make<chunk_reader_t>(arena, in);
  if (!reader) return nullptr;
  reader->arena = arena;
  reader->restart(dovrik_compress_lzma2_dict_size(property));
  // Comes after `restart`, which would wipe the status.
  if (reader->dict_size == 0) reader->status = DOVRIK_ERR_LZMA_PROPS;
  return reader;
}

void dovrik_compress_lzma2_restart(dovrik_source_t* reader, uint32_t dict_size) {
  static_cast<chunk_reader_t*>(reader)->restart(dict_size);
}
