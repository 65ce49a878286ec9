// A bzip2 block is decoded in four stages: Huffman codes, move-to-front with runs of the front
// byte, the inverse Burrows-Wheeler transform, and runs of four equal bytes with a count.
//
// The inverse transform follows a chain through a table of 3.6 MB, and a single walker would wait
// for the cache at every step. So the chain is cut at evenly spaced entries, sixteen pieces are
// walked at a time, and the pieces are joined afterwards.
#include "compress/compress_bzip2.h"

#include <numeric>

#include "base/crc.h"
#include "compress/bzip2_format.h"
#include "compress/codec_support.h"
#include "compress/huffman.h"

using namespace dovrik_bzip2;

namespace {

using bit_reader_t = dovrik_bit_reader_t<dovrik_bit_order_t::high_first>;

constexpr int root_bits = 10;
constexpr size_t table_size = dovrik_huffman_table_size(max_symbols, root_bits, 20);
constexpr uint32_t lane_count = 16, cut_spacing = 1024;
constexpr size_t piece_size = 128 << 10;

// The Huffman and move-to-front stages of one block.
struct symbol_decoder_t {
  uint8_t list[256];  // the bytes in use, the latest first
  int bytes_in_use;
  uint32_t selector_count;
  uint8_t selectors[1 << 15];
  uint32_t tables[max_tables][table_size];

  int read_tables(bit_reader_t& bits) {
    memset(list, 0, sizeof list);
    bytes_in_use = 0;
    const uint32_t ranges = bits.read(16);
    for (int range = 0; range < 16; range++) {
      const uint32_t used = ranges << range & 0x8000 ? bits.read(16) : 0;
      for (int i = 0; i < 16; i++)
        if (used << i & 0x8000) list[bytes_in_use++] = static_cast<uint8_t>(16 * range + i);
    }
    if (bytes_in_use == 0) return DOVRIK_ERR_BZIP2_DATA;
    const uint32_t table_count = bits.read(3);
    selector_count = bits.read(15);
    if (table_count < 2 || table_count > max_tables || selector_count == 0)
      return DOVRIK_ERR_BZIP2_HUFFMAN;

    uint8_t recent[16] = {0, 1, 2, 3, 4, 5};
    for (uint32_t i = 0; i < selector_count; i++) {
      bits.need(8);
      const unsigned ones = std::countl_one(static_cast<uint8_t>(bits.peek(8)));
      if (ones >= table_count) return DOVRIK_ERR_BZIP2_HUFFMAN;
      bits.drop(ones + 1);
      selectors[i] = move_to_front(recent, ones);
    }
    for (uint32_t i = 0; i < table_count; i++)
      if (!read_table(bits, tables[i])) return DOVRIK_ERR_BZIP2_HUFFMAN;
    return 0;
  }

  bool read_table(bit_reader_t& bits, std::span<uint32_t> table) const {
    uint8_t lengths[max_symbols];
    const size_t symbols = bytes_in_use + 2;
    uint32_t length = bits.read(5);
    for (size_t i = 0; i < symbols; i++) {
      while (length <= 20 && bits.read(1)) length += bits.read(1) ? -1 : 1;
      if (length > 20) return false;
      lengths[i] = static_cast<uint8_t>(length);
    }
    return dovrik_huffman_build({lengths, symbols}, nullptr, dovrik_bit_order_t::high_first,
                                root_bits, table);
  }

  // Fills `block`, which has 16 bytes to spare, and returns its length or an error.
  int read_symbols(bit_reader_t& reader, uint8_t* block, uint32_t limit, uint32_t* counts) {
    bit_reader_t bits = reader;
    const int last_symbol = bytes_in_use + 1;
    uint32_t len = 0, weight = 1;
    const auto leave = [&](int result) {
      reader = bits;
      return result;
    };
    for (uint32_t group = 0; group < selector_count; group++) {
      const uint32_t* table = tables[selectors[group]];
      for (uint32_t i = 0; i < group_size; i++) {
        const int symbol = dovrik_huffman_decode(bits, table, root_bits);
        if (symbol < 0) return leave(DOVRIK_ERR_BZIP2_HUFFMAN);
        if (symbol == last_symbol) return leave(static_cast<int>(len));
        // Without a branch: a run's digit moves the front byte to the front, `weight` times or
        // twice that; any other symbol moves another byte there, once.
        const uint32_t run = -static_cast<uint32_t>(symbol <= run_b);
        const uint32_t n = ((weight << (symbol & 1)) & run) | (1 & ~run);
        weight = 1 + ((2 * weight - 1) & run);
        const uint8_t byte = move_to_front(list, (symbol - 1) & ~run);
        if (n > limit - len) return leave(DOVRIK_ERR_BZIP2_DATA);
        memset(block + len, byte, 16);
        if (n > 16) memset(block + len, byte, n);
        counts[byte] += n;
        len += n;
      }
    }
    return leave(DOVRIK_ERR_BZIP2_HUFFMAN);
  }
};

// The inverse Burrows-Wheeler transform.
struct unsorter_t {
  struct piece_t {
    uint32_t lane, start, end;
    uint32_t next;  // piece
  };

  uint32_t chain[max_block];  // the next entry, and in the low byte what it yields
  piece_t pieces[max_block / cut_spacing + 1];
  uint8_t lanes[lane_count][max_block];  // a lane seldom fills more than its share

  void run(uint8_t* block, uint32_t len, uint32_t origin, uint32_t* counts) {
    std::exclusive_scan(counts, counts + 256, counts, 0u);
    for (uint32_t i = 0; i < len; i++) chain[counts[block[i]]++] = i << 8 | block[i];
    walk(len, origin % cut_spacing);
    // The chain of a periodic block is a short cycle, which this goes round several times.
    for (uint32_t done = 0, id = origin / cut_spacing; done < len; id = pieces[id].next) {
      const piece_t& piece = pieces[id];
      const uint32_t n = std::min(piece.end - piece.start, len - done);
      memcpy(block + done, lanes[piece.lane] + piece.start, n);
      done += n;
    }
  }

  // A piece runs from an entry whose index leaves `cut` modulo cut_spacing up to the next such.
  void walk(uint32_t len, uint32_t cut) {
    uint32_t at[lane_count];
    piece_t* walking[lane_count];
    uint32_t next_start = cut;
    const auto begin = [&](uint32_t lane, uint32_t step) {
      walking[lane] = next_start < len ? &pieces[next_start / cut_spacing] : nullptr;
      if (walking[lane]) *walking[lane] = {lane, step, 0, 0};
      at[lane] = next_start;
      next_start += cut_spacing;
      return walking[lane] != nullptr;
    };
    const auto advance = [&](uint32_t lane, uint32_t step) {
      const uint32_t entry = chain[at[lane]];
      lanes[lane][step] = static_cast<uint8_t>(entry);
      at[lane] = entry >> 8;
      if ((entry >> 8) % cut_spacing != cut) [[likely]]
        return true;
      walking[lane]->end = step + 1;
      walking[lane]->next = at[lane] / cut_spacing;
      return false;
    };

    bool all_busy = true;
    for (uint32_t lane = 0; lane < lane_count; lane++) all_busy &= begin(lane, 0);
    uint32_t step = 0;
    for (; all_busy; step++) {
#pragma GCC unroll 16
      for (uint32_t lane = 0; lane < lane_count; lane++)
        if (!advance(lane, step)) all_busy &= begin(lane, step + 1);
    }
    for (uint32_t lane = 0; lane < lane_count; lane++)
      for (uint32_t own = step; walking[lane] && advance(lane, own);) own++;
  }
};

}  // namespace

struct dovrik_compress_bzip2_decoder_t : dovrik_source_t {
  bit_reader_t bits;
  bool header_read = false, stream_ended = false;
  uint32_t block_limit;
  uint32_t stored_crc, block_crc, combined_crc;
  uint32_t block_len = 0, expanded = 0;

  symbol_decoder_t symbols;
  unsorter_t unsorter;
  uint8_t block[max_block + 16];
  uint8_t piece[piece_size + 288];

  // Bits beyond the end of the input explain whatever else went wrong.
  int checked(int rc) const { return bits.overrun() ? bits.error(DOVRIK_ERR_BZIP2_DATA) : rc; }

  int read_header() {
    const uint32_t header = bits.read(32);
    const uint32_t level = (header & 0xFF) - '0';
    const bool magic = header >> 8 == 0x425A68;  // "BZh"
    if (header_read && !magic) return bits.error(DOVRIK_ERR_COMPRESS_TRAILING);
    if (!magic) return checked(DOVRIK_ERR_BZIP2_MAGIC);
    if (level < 1 || level > 9) return checked(DOVRIK_ERR_BZIP2_BLOCKSIZE);
    block_limit = level * level_size;
    combined_crc = 0;
    header_read = true, stream_ended = false;
    return 0;
  }

  // Or the end of the stream.
  int read_block() {
    const uint64_t high = bits.read(24), magic = high << 24 | bits.read(24);
    stored_crc = bits.read(32);
    if (magic == end_magic) {
      bits.align();
      stream_ended = true;
      return checked(stored_crc == combined_crc ? 0 : DOVRIK_ERR_BZIP2_CRC);
    }
    if (magic != block_magic || bits.read(1)) return checked(DOVRIK_ERR_BZIP2_DATA);
    const uint32_t origin = bits.read(24);
    if (const int rc = checked(symbols.read_tables(bits))) return rc;
    uint32_t counts[256] = {};
    const int len = checked(symbols.read_symbols(bits, block, block_limit, counts));
    if (len < 0) return len;
    if (origin >= static_cast<uint32_t>(len)) return DOVRIK_ERR_BZIP2_BWT;
    unsorter.run(block, len, origin, counts);
    block_len = len, expanded = 0, block_crc = 0;
    return 0;
  }

  // Undoes the runs of the block's next share and offers it.
  int expand() {
    const uint8_t *in = block + expanded, *const in_end = block + block_len;
    uint8_t* out = piece;
    while (in < in_end && out < piece + piece_size) {
      size_t plain;  // bytes before the next run
      if (in_end - in >= 16) {
        const uint64_t word = dovrik_load_le64(in);
        plain =
            first_zero_byte((word ^ dovrik_load_le64(in + 1)) | (word ^ dovrik_load_le64(in + 2)) |
                            (word ^ dovrik_load_le64(in + 3)));
        memcpy(out, in, 8);
        if (plain == 8) {
          in += 8, out += 8;
          continue;
        }
        in += plain, out += plain;
      } else if (in_end - in < 5 || memcmp(in, in + 1, 3)) {
        *out++ = *in++;
        continue;
      }
      out = std::fill_n(out, 4 + in[4], in[0]);
      in += 5;
    }
    expanded = static_cast<uint32_t>(in - block);
    block_crc = dovrik_crc32_bzip2(block_crc, piece, out - piece);
    if (in == in_end) {
      if (block_crc != stored_crc) return DOVRIK_ERR_BZIP2_CRC;
      combined_crc = combine_crc(combined_crc, block_crc);
    }
    return dovrik_source_offer(this, piece, out - piece);
  }

  // One step within a stream, in the manner of `produce`.
  int advance() {
    if (expanded < block_len) return expand();
    const int rc = header_read && !stream_ended ? read_block() : read_header();
    return rc ? rc : 1;
  }

  int produce() {
    if (stream_ended) {
      while (bits.has(8) && bits.peek(8) == 0) bits.drop(8);
      if (!bits.has(8)) return bits.error(0);
    }
    return advance();
  }
};

using decoder_t = dovrik_compress_bzip2_decoder_t;

dovrik_source_t* dovrik_compress_bzip2_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* decoder = in ? dovrik_source_make<decoder_t>(arena) : nullptr;
  if (decoder) decoder->bits.source = in;
  return decoder;
}

int dovrik_compress_bzip2_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len) {
  return dovrik_codec_decode_all(src, len, arena, out, out_len, dovrik_compress_bzip2_reader);
}

int dovrik_compress_bzip2_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  return dovrik_codec_alloc(arena, out);
}

void dovrik_compress_bzip2_decoder_reset(decoder_t* decoder) {
  if (decoder) new (decoder) decoder_t;
}

int dovrik_compress_bzip2_decode(decoder_t* d, const void* in, size_t in_len, void* out,
                                 size_t out_cap, size_t* produced) {
  if (!d || !in || !out || !produced) return -EINVAL;
  *produced = 0;
  dovrik_source_t source = dovrik_source_from_memory(in, in_len);
  dovrik_span_sink_t sink(out, out_cap, DOVRIK_ERR_BZIP2_DATA);
  d->bits.source = &source;
  int rc = 0;
  while (rc == 0 && !d->stream_ended &&
         (!d->header_read || d->expanded < d->block_len || d->bits.has(8))) {
    rc = dovrik_is_interrupted() ? -EINTR : d->advance();
    if (rc > 0) rc = dovrik_sink_write(&sink, d->next, d->at_hand());
    d->next = d->end;
  }
  d->bits.source = nullptr;
  if (rc == 0) *produced = sink.used;
  return rc;
}
