// compress/bit_io.h — reading and writing numbers of any width, in either order of the bits.
//
// Both keep up to 64 bits in a register and touch memory eight bytes at a time. They are small
// records: a hot loop works on a local copy, which the compiler then keeps in registers.
#pragma once

#include <cassert>
#include <cstdint>

#include "base/byte_order.h"
#include "compress/compress.h"

enum class dovrik_bit_order_t {
  low_first,   // DEFLATE, LZW, Brotli, GIF, WebP
  high_first,  // bzip2, JPEG
};

// Reads up to seven bytes ahead in its source. Beyond the end of the data it yields zeros, so a
// decoder need ask `overrun` only once in a while.
template <dovrik_bit_order_t order>
struct dovrik_bit_reader_t {
  static constexpr bool low_first = order == dovrik_bit_order_t::low_first;

  dovrik_source_t* source = nullptr;
  uint64_t bits = 0;  // the next bit is the lowest or the highest
  int64_t count = 0;  // of valid bits; negative once more were taken than the source had

  // Makes sure that `n` bits can be peeked at and dropped.
  [[gnu::always_inline]] void need(int n) {
    assert(n <= 56);
    if (count >= n) return;
    if (source->at_hand() >= 8) [[likely]]
      return take_word();
    while (count < n && dovrik_source_fill(source) > 0) take_byte();
  }
  // The two steps of that, for a decoder that minds its source itself. take_word leaves at least 56
  // bits; take_byte is false when the piece at hand is used up.
  [[gnu::always_inline]] void take_word() {
    assert(source->at_hand() >= 8 && count >= 0);
    bits |= low_first ? dovrik_load_le64(source->next) << count
                      : dovrik_load_be64(source->next) >> count;
    source->next += (count ^ 63) >> 3;  // the whole bytes that had room
    count |= 56;
  }
  [[gnu::always_inline]] bool take_byte() {
    if (source->at_hand() == 0) return false;
    assert(count >= 0 && count <= 56);
    bits |= uint64_t{*source->next++} << (low_first ? count : 56 - count);
    count += 8;
    return true;
  }

  uint64_t peek(int n) const {
    assert(n >= 0 && n <= 32);
    return low_first ? bits & ((uint64_t{1} << n) - 1) : bits >> 1 >> (63 - n);
  }
  void drop(int n) {
    // Shifts mask like this anyway; saying so lets the compiler drop a caller's own mask.
    bits = low_first ? bits >> (n & 63) : bits << (n & 63);
    count -= n;
  }
  uint32_t take(int n) {
    assert(count >= n || source->at_hand() == 0);  // needed before, or beyond the end
    const auto value = static_cast<uint32_t>(peek(n));
    drop(n);
    return value;
  }
  uint32_t read(int n) {
    need(n);
    return take(n);
  }
  // Moves to the next whole byte and returns the bits passed over.
  uint32_t align() { return take(static_cast<int>(count & 7)); }
  // The whole bytes that were read ahead go back to the source. They must all be of its present
  // piece, as they are once the bits that were asked for have been dropped.
  void give_back() {
    if (count > 0) source->next -= count / 8, count &= 7;
    const int kept = count > 0 ? static_cast<int>(count) : 0;
    bits &= low_first ? (uint64_t{1} << kept) - 1 : ~(UINT64_MAX >> kept);
  }
  // Both, so that the source can be used directly.
  uint32_t release() {
    const uint32_t passed = align();
    give_back();
    return passed;
  }

  bool has(int n) {
    need(n);
    return count >= n;
  }
  bool overrun() const { return count < 0; }
  // What to report for an overrun: the source's own error, or `cut` when it just ended.
  int error(int cut) const { return source->status < 0 ? source->status : cut; }
};

// Writes into a buffer that the caller has made large enough, plus eight bytes.
template <dovrik_bit_order_t order>
struct dovrik_bit_writer_t {
  static constexpr bool low_first = order == dovrik_bit_order_t::low_first;

  uint8_t* next = nullptr;  // behind the whole bytes; may be set back once those are handed on
  uint64_t bits = 0;
  unsigned count = 0;  // bits of the byte that is not whole yet

  [[gnu::always_inline]] void write(uint64_t value, unsigned n) {
    assert(n <= 56 && value >> n == 0 && count < 8);
    if constexpr (low_first) {
      bits |= value << count;
      count += n;
      dovrik_store_le64(next, bits);
      bits >>= count & 56;
    } else {
      assert(n > 0);
      bits = bits << n | value;
      count += n;
      dovrik_store_be64(next, bits << (64 - count));
    }
    next += count >> 3;
    count &= 7;
  }
  // Completes the last byte with zeros.
  void align() {
    if (count) write(0, 8 - count);
  }
};
