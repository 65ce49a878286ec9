// compress/huffman.h — canonical prefix codes: lengths from frequencies, codes and decoding tables
// from lengths. Codes are assigned by length, then by symbol; a length of 0 means no code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "compress/bit_io.h"

inline constexpr int dovrik_huffman_max_length = 20;
inline constexpr size_t dovrik_huffman_max_symbols = 4096;

// Lengths of at most `limit` bits that make the data short. Symbols of frequency 0 get no code, a
// lone symbol gets one bit. 2^limit must be at least the number of symbols.
void dovrik_huffman_lengths(std::span<const uint32_t> frequencies, int limit, uint8_t* lengths);

// The code of every symbol, ready for a bit writer of that order. The lengths must be sound.
void dovrik_huffman_codes(std::span<const uint8_t> lengths, dovrik_bit_order_t order,
                          uint32_t* codes);

// A decoding table is indexed by the next `root_bits` of the input; longer codes go on in a second
// table. An entry holds
// - in bits 0 to 7, how many bits to drop, and in bits 8 to 11 how many of them are code;
// - in bits 16 to 31, the value;
// - in bit 13, that it is a link: the value is where a second table starts, and bits 8 to 11 are
//   the width of its index;
// - in bit 14, that no code begins like this.
// Bits 12 and 15 are the caller's.
inline constexpr uint32_t dovrik_huffman_link = 1u << 13;
inline constexpr uint32_t dovrik_huffman_invalid = 1u << 14;

// Entries that any code of these measures needs at most.
constexpr size_t dovrik_huffman_table_size(size_t symbols, int root_bits, int max_length) {
  return (size_t{1} << root_bits) +
         (max_length > root_bits ? symbols + (size_t{3} << (max_length - root_bits)) : 0);
}

// Fills `table`; `root_bits` is 5 to 15. A symbol's entry is its code's length added to
// `payloads[symbol]`, so a payload may bring extra bits to drop, flags and a value; without
// payloads the value is the symbol. False when there are more codes than their lengths allow or the
// table is too small. An incomplete code is accepted.
bool dovrik_huffman_build(std::span<const uint8_t> lengths, const uint32_t* payloads,
                          dovrik_bit_order_t order, int root_bits, std::span<uint32_t> table);

// The entry that a link leads to, for a reader that has dropped the link's bits.
template <dovrik_bit_order_t order>
[[gnu::always_inline]] inline uint32_t dovrik_huffman_follow(
    const dovrik_bit_reader_t<order>& reader, const uint32_t* table, uint32_t link) {
  return table[(link >> 16) + reader.peek(link >> 8 & 15)];
}

// The entry of the next code, whose bits are still to drop. False for bits that are no code.
template <dovrik_bit_order_t order>
[[gnu::always_inline]] inline bool dovrik_huffman_look_up(dovrik_bit_reader_t<order>& reader,
                                                          const uint32_t* table, int root_bits,
                                                          uint32_t* entry) {
  *entry = table[reader.peek(root_bits)];
  if (!(*entry & (dovrik_huffman_link | dovrik_huffman_invalid))) [[likely]]
    return true;
  if (*entry & dovrik_huffman_link) {
    reader.drop(root_bits);
    *entry = dovrik_huffman_follow(reader, table, *entry);
  }
  return !(*entry & dovrik_huffman_invalid);
}

// The next symbol by a table without payloads, -1 for bits that are no code.
template <dovrik_bit_order_t order>
[[gnu::always_inline]] inline int dovrik_huffman_decode(dovrik_bit_reader_t<order>& reader,
                                                        const uint32_t* table, int root_bits) {
  reader.need(dovrik_huffman_max_length);
  uint32_t entry;
  if (!dovrik_huffman_look_up(reader, table, root_bits, &entry)) return -1;
  reader.drop(entry & 63);
  return static_cast<int>(entry >> 16);
}
