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
//   bits 0-7    how many bits to drop        bit 13  link: the value is where a second table
//   starts, bits 8-11   how many of them are code            and bits 8-11 are the width of its
//   index bits 16-31  the value                    bit 14  no code begins like this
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

// The next symbol by a table without payloads, -1 for bits that are no code.
template <dovrik_bit_order_t order>
[[gnu::always_inline]] inline int dovrik_huffman_decode(dovrik_bit_reader_t<order>& reader,
                                                        const uint32_t* table, int root_bits) {
  reader.need(dovrik_huffman_max_length);
  uint32_t entry = table[reader.peek(root_bits)];
  if (entry & (dovrik_huffman_link | dovrik_huffman_invalid)) [[unlikely]] {
    if (entry & dovrik_huffman_link) {
      reader.drop(root_bits);
      entry = table[(entry >> 16) + reader.peek(entry >> 8 & 15)];
    }
    if (entry & dovrik_huffman_invalid) return -1;
  }
  reader.drop(entry & 63);
  return static_cast<int>(entry >> 16);
}
