/*
 * Turns symbol frequencies into code lengths under a limit, and lengths into codes for a writer or
 * a table for a reader. Codes and table are derived separately, yet both number the symbols by
 * length and then by symbol, so the lengths alone make the two sides agree. No state is kept
 * between calls, and the working arrays are on the stack, sized by the limits in the header.
 */
#include "compress/huffman.h"

#include <algorithm>
#include <array>
#include <cassert>

namespace {

using per_length_t = std::array<uint32_t, dovrik_huffman_max_length + 2>;

constexpr auto reversed_bytes = [] {
  std::array<uint8_t, 256> table{};
  for (int byte = 0; byte < 256; byte++)
    for (int bit = 0; bit < 8; bit++) table[byte] |= (byte >> bit & 1) << (7 - bit);
  return table;
}();

// Reverses all 24 bits bytewise and shifts out the surplus: 110 of length 3 becomes 0x600000, and
// >> 21 leaves 011.
uint32_t reversed(uint32_t code, int length) {
  const uint32_t all = reversed_bytes[code & 255] << 16 | reversed_bytes[code >> 8 & 255] << 8 |
                       reversed_bytes[code >> 16];
  return all >> (24 - length);
}

// Writes `entry` into every slot of a table of `width` bits whose index begins with `code`.
void spread(uint32_t* table, int width, dovrik_bit_order_t order, uint32_t code, int length,
            uint32_t entry) {
  // With the high bit first, the slots of a code are neighbours; with the low bit first, the code
  // sits in the low index bits and its slots are 1 << length apart. In a table of width 5, code 10
  // takes slots 16 to 23, or 1, 5, 9 up to 29.
  if (order == dovrik_bit_order_t::high_first) {
    std::fill_n(table + (code << (width - length)), 1u << (width - length), entry);
    return;
  }
  for (uint32_t i = reversed(code, length); i < 1u << width; i += 1u << length) table[i] = entry;
}

// Turns ascending weights into the depths of their leaves, and returns the greatest. Inner nodes
// arise in ascending order too, so two queues do the work of a heap.
int depths_of(const uint64_t* leaves, size_t n, uint8_t* depths) {
  // Needs at least two leaves: n of them make n - 1 inner nodes, and the root is the last, n - 2.
  uint64_t inner[dovrik_huffman_max_symbols];
  uint16_t leaf_parent[dovrik_huffman_max_symbols], parent[dovrik_huffman_max_symbols];
  size_t leaf = 0, node = 0;
  for (size_t made = 0; made < n - 1; made++) {
    uint64_t sum = 0;
    for (int child = 0; child < 2; child++) {
      // When node == made, no inner node is waiting, so a leaf must be taken. A tie goes to the
      // leaf, which keeps the tree shallow.
      const bool take_leaf = leaf < n && (node == made || leaves[leaf] <= inner[node]);
      sum += take_leaf ? leaves[leaf] : inner[node];
      (take_leaf ? leaf_parent[leaf++] : parent[node++]) = static_cast<uint16_t>(made);
    }
    inner[made] = sum;
  }
  inner[n - 2] = 0;  // from here on: depths
  // A parent is made after its children and so has the higher index; going downwards, its depth is
  // there before it is asked for. Weights 1, 1, 2, 8 end up at depths 3, 3, 2, 1.
  for (size_t i = n - 2; i-- > 0;) inner[i] = inner[parent[i]] + 1;
  for (size_t i = 0; i < n; i++) depths[i] = static_cast<uint8_t>(inner[leaf_parent[i]] + 1);
  return *std::max_element(depths, depths + n);
}

}  // namespace

void dovrik_huffman_lengths(std::span<const uint32_t> frequencies, int limit, uint8_t* lengths) {
  // The second condition lets the flattening below come to an end: once all weights are 1 the tree
  // is balanced, and its depth fits the limit.
  assert(frequencies.size() <= dovrik_huffman_max_symbols && frequencies.size() <= size_t{1}
                                                                                       << limit);
  uint64_t keys[dovrik_huffman_max_symbols], weights[dovrik_huffman_max_symbols];
  size_t n = 0;
  for (size_t symbol = 0; symbol < frequencies.size(); symbol++) {
    lengths[symbol] = frequencies[symbol] > 0;
    // The frequency above the symbol in one key sorts by frequency, then by symbol, and brings the
    // symbol along.
    if (frequencies[symbol]) keys[n++] = uint64_t{frequencies[symbol]} << 16 | symbol;
  }
  if (n < 2) return;
  std::sort(keys, keys + n);
  for (size_t i = 0; i < n; i++) weights[i] = keys[i] >> 16;
  uint8_t depths[dovrik_huffman_max_symbols];
  // Rounding up keeps weights from becoming 0, and halving keeps them in ascending order, so they
  // need no new sort.
  while (depths_of(weights, n, depths) > limit)  // flatter weights make a flatter tree
    for (size_t i = 0; i < n; i++) weights[i] = (weights[i] + 1) / 2;
  for (size_t i = 0; i < n; i++) lengths[keys[i] & 0xFFFF] = depths[i];
}

void dovrik_huffman_codes(std::span<const uint8_t> lengths, dovrik_bit_order_t order,
                          uint32_t* codes) {
  per_length_t counts{}, next{};
  for (const uint8_t length : lengths) counts[length]++;
  // The first code of a length follows the last one of the length before, with a zero appended.
  // Lengths 3, 1, 2, 3 give the codes 110, 0, 10, 111.
  for (int length = 1; length < dovrik_huffman_max_length; length++)
    next[length + 1] = (next[length] + counts[length]) << 1;
  for (const uint8_t length : lengths) {
    const uint32_t code = length ? next[length]++ : 0;
    assert(code >> length == 0);  // no more codes than their lengths allow
    *codes++ = order == dovrik_bit_order_t::low_first ? reversed(code, length) : code;
  }
}

bool dovrik_huffman_build(std::span<const uint8_t> lengths, const uint32_t* payloads,
                          dovrik_bit_order_t order, int root_bits, std::span<uint32_t> table) {
  assert(root_bits >= 5 && root_bits <= 15);
  constexpr int longest = dovrik_huffman_max_length;
  size_t used = size_t{1} << root_bits;
  if (lengths.size() > dovrik_huffman_max_symbols || used > table.size()) return false;
  per_length_t counts{}, starts{};
  for (const uint8_t length : lengths) {
    if (length > longest) return false;
    counts[length]++;
  }
  uint64_t space = 0;  // that the codes take, in units of the longest
  for (int length = 1; length <= longest; length++) {
    space += uint64_t{counts[length]} << (longest - length);
    // Where each length starts among the sorted symbols. Length 0 is not counted, so the last
    // start is the number of symbols with a code.
    starts[length + 1] = starts[length] + counts[length];
  }
  if (space > 1u << longest) return false;
  const bool complete = space == 1u << longest;

  const size_t n = starts[longest + 1];
  uint16_t sorted[dovrik_huffman_max_symbols];
  for (size_t symbol = 0; symbol < lengths.size(); symbol++)
    if (lengths[symbol]) sorted[starts[lengths[symbol]]++] = static_cast<uint16_t>(symbol);
  const auto entry_of = [&](uint32_t symbol, int bits) {
    // The factor puts the length into both the bits to drop and the bits of code. It is at most 15
    // in either table, so it fits the four bits of the latter.
    return (payloads ? payloads[symbol] : symbol << 16) + bits * 0x101u;
  };
  const auto clear = [&](uint32_t* part, int width) {
    // A complete code writes every slot itself, so only an incomplete one needs its gaps marked
    // beforehand.
    if (!complete) std::fill_n(part, 1u << width, dovrik_huffman_invalid | width * 0x101u);
  };

  clear(table.data(), root_bits);
  uint32_t at = 0;  // the next code, followed by zeros up to the longest length
  size_t i = 0;
  for (; i < n && lengths[sorted[i]] <= root_bits; i++) {
    const int length = lengths[sorted[i]];
    spread(table.data(), root_bits, order, at >> (longest - length), length,
           entry_of(sorted[i], length));
    at += 1u << (longest - length);
  }
  const uint32_t per_prefix = 1u << (longest - root_bits);
  while (i < n) {  // one second table for the codes that share their first root_bits
    size_t stop = i;
    // Lengths ascend, so the sum meets per_prefix exactly unless the codes run out. With root_bits
    // 5 that is 32768, or eight codes of 8 bits at 4096 each.
    for (uint32_t taken = 0; stop < n && taken < per_prefix; stop++)
      taken += 1u << (longest - lengths[sorted[stop]]);
    // The last code of the group is its longest and sets the width.
    const int width = lengths[sorted[stop - 1]] - root_bits;
    // A link has 16 bits for the start of its table, hence the second bound.
    if (used + (size_t{1} << width) > std::min<size_t>(table.size(), 0x10000)) return false;
    spread(table.data(), root_bits, order, at / per_prefix, root_bits,
           static_cast<uint32_t>(used << 16) | dovrik_huffman_link | width << 8 | root_bits);
    clear(&table[used], width);
    for (; i < stop; i++) {
      const int length = lengths[sorted[i]];
      spread(&table[used], width, order, at % per_prefix >> (longest - length), length - root_bits,
             entry_of(sorted[i], length - root_bits));
      at += 1u << (longest - length);
    }
    used += size_t{1} << width;
  }
  return true;
}
