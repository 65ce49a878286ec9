// Writes DEFLATE with the fixed code, one block for every 256 KiB.
//
// Matches are found through hash chains over four bytes. Since the code is fixed, a symbol's bits
// are known the moment it is chosen: they go out at once, a whole match in one write, with no pass
// to count them first.
#include <bit>

#include "compress/codec_support.h"
#include "compress/compress_deflate.h"
#include "compress/deflate_tables.h"
#include "compress/huffman.h"

using namespace dovrik_deflate;

namespace {

constexpr size_t chunk_size = 256 << 10;
constexpr size_t max_stored = 65535;
constexpr size_t shortest_coded = 20;  // less is stored
constexpr int hash_bits = 16;
constexpr uint32_t min_match = 4;

struct effort_t {
  int depth;          // candidates looked at
  uint32_t enough;    // a match of this length ends the search
  uint32_t doubtful;  // a shorter one is given up for a better one a byte later
};
constexpr effort_t efforts[10] = {{0, 0, 0},       {1, 32, 0},     {2, 32, 0},    {4, 32, 0},
                                  {8, 64, 8},      {16, 96, 16},   {32, 128, 32}, {64, 258, 64},
                                  {128, 258, 128}, {256, 258, 258}};

struct match_t {
  uint32_t length = 0, distance = 1;

  // In bits, up to a constant: a literal takes eight, each doubling of the distance one.
  int saving() const { return int(8 * length) - int(std::bit_width((distance - 1) | 2)); }
};

using bit_writer_t = dovrik_bit_writer_t<dovrik_bit_order_t::low_first>;

struct code_t {
  uint16_t bits, length;
};

struct fixed_code_t {
  code_t symbols[257];
  code_t lengths[max_match + 1];  // with their extra bits
  uint32_t distances[32];

  fixed_code_t() {
    uint32_t codes[288];
    dovrik_huffman_codes({fixed_lengths.data(), 288}, dovrik_bit_order_t::low_first, codes);
    dovrik_huffman_codes({&fixed_lengths[288], 32}, dovrik_bit_order_t::low_first, distances);
    for (int i = 0; i <= end_of_block; i++) symbols[i] = {uint16_t(codes[i]), fixed_lengths[i]};
    for (int code = 0; code < 29; code++) {
      const int width = fixed_lengths[257 + code];
      for (int extra = 0; extra < 1 << length_extra(code); extra++)
        lengths[length_base[code] + extra] = {uint16_t(codes[257 + code] | extra << width),
                                              uint16_t(width + length_extra(code))};
    }
  }

  void put_symbol(bit_writer_t& writer, int symbol) const {
    writer.write(symbols[symbol].bits, symbols[symbol].length);
  }
  void put_match(bit_writer_t& writer, uint32_t length, uint32_t distance) const {
    const uint32_t back = distance - 1;
    const unsigned extra = std::bit_width(back | 2) - 2;
    const uint64_t bits = distances[2 * extra + (back >> extra)] | (back & ((1u << extra) - 1))
                                                                       << 5;
    const code_t code = lengths[length];
    writer.write(code.bits | bits << code.length, code.length + 5 + extra);
  }
};

// How many bytes are equal, given that the first four are. May read seven bytes beyond `limit`.
uint32_t match_length(const uint8_t* a, const uint8_t* b, uint32_t limit) {
  for (uint32_t n = min_match; n < limit; n += 8)
    if (const uint64_t differ = dovrik_load_le64(a + n) ^ dovrik_load_le64(b + n))
      return std::min(limit, n + std::countr_zero(differ) / 8);
  return limit;
}

struct writer_t : dovrik_block_sink_t<writer_t> {
  effort_t effort;
  const dovrik_compress_deflate_check_t* check;
  uint32_t sum;
  bit_writer_t bits;
  bool hashed = false;  // `heads` is set up

  // Positions count from the start of `text`. The block begins one window in, so position 0 is
  // always too far back and serves as "none".
  uint32_t heads[1 << hash_bits];
  uint16_t steps[window_size];  // back to the position before with the same hash
  uint8_t text[window_size + chunk_size + 8];
  uint8_t coded[chunk_size / 8 * 9 + 64];

  uint8_t* block() { return text + window_size; }
  size_t block_size() const { return effort.depth ? chunk_size : max_stored; }

  // Enters a position and returns the distance to the one before it with the same hash.
  uint32_t insert(uint32_t at) {
    uint32_t& head = heads[dovrik_load_le32(text + at) * 0x9E3779B1u >> (32 - hash_bits)];
    const uint32_t distance = std::min<uint32_t>(at - head, window_size);
    head = at;
    steps[at % window_size] = static_cast<uint16_t>(distance);
    return distance;
  }

  // Enters `at` and looks for the best match there that is longer than `longest`.
  [[gnu::always_inline]] match_t find(uint32_t at, uint32_t stop, uint32_t longest, int tries) {
    const uint8_t* const here = text + at;
    const uint32_t limit = std::min<uint32_t>(max_match, stop - at);
    const uint32_t enough = std::min(effort.enough, limit);
    match_t best;
    for (uint32_t distance = insert(at); distance < window_size && tries > 0; tries--) {
      const uint8_t* const there = here - distance;
      if (dovrik_load_le32(there + longest - 3) == dovrik_load_le32(here + longest - 3) &&
          dovrik_load_le32(there) == dovrik_load_le32(here)) {
        const match_t match = {match_length(here, there, limit), distance};
        if (match.length > longest) {
          longest = match.length;
          if (match.saving() > best.saving()) best = match;
          if (longest >= enough) break;
        }
      }
      distance += steps[(at - distance) % window_size];
    }
    return best;
  }

  void put_fixed(size_t len, bool last) {
    static const fixed_code_t code;
    if (!hashed) memset(heads, 0, sizeof heads);
    hashed = true;
    memset(block() + len, 0, 8);
    bit_writer_t writer = bits;
    writer.write(last | 1 << 1, 3);
    const auto stop = static_cast<uint32_t>(window_size + len);
    const uint32_t hashable = stop - (min_match - 1);
    uint32_t at = window_size;
    while (at < hashable) {
      match_t match = find(at, stop, min_match - 1, effort.depth);
      if (match.length == 0) {
        code.put_symbol(writer, text[at++]);
        continue;
      }
      uint32_t unseen = at + 1;
      while (match.length < effort.doubtful && unseen < hashable) {
        const match_t later = find(unseen++, stop, match.length - 1, effort.depth / 2);
        if (later.saving() <= match.saving()) break;
        code.put_symbol(writer, text[at++]);
        match = later;
      }
      code.put_match(writer, match.length, match.distance);
      at += match.length;
      for (const uint32_t n = std::min(at, hashable); unseen < n; unseen++) insert(unseen);
    }
    while (at < stop) code.put_symbol(writer, text[at++]);
    code.put_symbol(writer, end_of_block);
    bits = writer;
  }

  void put_stored(size_t len, bool last) {
    const uint8_t* data = block();
    do {
      const size_t n = std::min(len, max_stored);
      len -= n;
      bits.write(last && len == 0, 3);
      bits.align();
      bits.write(n | (n ^ 0xFFFF) << 16, 32);
      bits.next = std::copy_n(data, n, bits.next);
      data += n;
    } while (len > 0);
  }

  void slide() {
    memcpy(text, text + chunk_size, window_size);
    for (uint32_t& head : heads) head = head > chunk_size ? head - chunk_size : 0;
  }

  int encode(size_t len, bool last) {
    if (check) sum = check->add(sum, block(), len);
    bits.next = coded;
    const bit_writer_t before = bits;
    const bool search = effort.depth > 0 && len >= shortest_coded;
    if (search) put_fixed(len, last);
    if (!search || static_cast<size_t>(bits.next - coded) > len + 5 * (len / max_stored + 1)) {
      bits = before;
      put_stored(len, last);
    }
    if (last)
      bits.align();
    else if (search)
      slide();
    assert(bits.next + 8 <= std::end(coded));
    const int rc = dovrik_sink_write(out, coded, bits.next - coded);
    return rc == 0 && last && check ? check->write(out, sum, count) : rc;
  }
};

}  // namespace

dovrik_sink_t* dovrik_compress_deflate_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level,
                                              const dovrik_compress_deflate_check_t* check) {
  auto* writer = dovrik_sink_make<writer_t>(arena, out);
  if (!writer) return nullptr;
  writer->effort = efforts[std::clamp(level, 0, 9)];
  writer->check = check, writer->sum = check ? check->start : 0;
  return writer;
}

int dovrik_compress_deflate_compress_level(const void* src, size_t len, dovrik_arena_t* arena,
                                           uint8_t** out, size_t* out_len, int level) {
  if (!src) return -EINVAL;
  return dovrik_codec_encode_all(src, len, arena, out, out_len, [=](auto& scratch, auto* sink) {
    return dovrik_compress_deflate_writer(scratch, sink, level);
  });
}

int dovrik_compress_deflate_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len) {
  return dovrik_compress_deflate_compress_level(src, len, arena, out, out_len, 6);
}
