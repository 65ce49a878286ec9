// crypto/pubkey/montgomery.h — arithmetic modulo an odd number m > 1, on 64-bit limbs, lowest
// first.
//
// A value x is held as x * R mod m with R = 2^(64 * limbs), so that a product needs no division.
// No branch and no address depends on a value. Results may be operands.
#pragma once

#include <array>
#include <bit>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "crypto/secret.h"

// With `exact` every number has all `capacity` limbs, and the loops unroll.
template <size_t capacity, bool exact>
class dovrik_montgomery_t {
 public:
  using value_t = std::array<uint64_t, capacity>;

  constexpr explicit dovrik_montgomery_t(const value_t& modulus, size_t limbs = capacity)
      : m_(modulus), limbs_(limbs) {
    assert(m_[0] & 1 && m_[limbs - 1]);
    uint64_t inverse = m_[0];  // right in 3 bits; each step doubles them
    for (int i = 0; i < 5; i++) inverse *= 2 - m_[0] * inverse;
    minus_inverse_ = -inverse;
    const int top_bit = int(std::bit_width(m_[limbs - 1])) - 1;
    one_[limbs - 1] = uint64_t(1) << top_bit;
    for (int i = top_bit; i < 64; i++) add(one_, one_, one_);
    r_squared_ = one_;  // becomes 2^limbs, and by six squarings R
    for (size_t i = 0; i < limbs; i++) add(r_squared_, r_squared_, r_squared_);
    for (int i = 0; i < 6; i++) mul(r_squared_, r_squared_, r_squared_);
  }

  constexpr size_t limbs() const { return exact ? capacity : limbs_; }
  constexpr const value_t& modulus() const { return m_; }
  constexpr const value_t& one() const { return one_; }

  // Between plain numbers (any below R) and the form held.
  constexpr void enter(value_t& r, const value_t& plain) const { mul(r, plain, r_squared_); }
  constexpr void leave(value_t& plain, const value_t& a) const { mul(plain, a, value_t{1}); }

  constexpr void add(value_t& r, const value_t& a, const value_t& b) const {
    const uint64_t carry = add_masked(r, a, b, ~uint64_t(0));
    add_masked(r, r, m_, carry - subtract(r, r, m_));
  }

  constexpr void sub(value_t& r, const value_t& a, const value_t& b) const {
    add_masked(r, r, m_, -subtract(r, a, b));
  }

  // Column by column: sums a * b + q * m, choosing each limb of q so that a low column becomes 0.
  constexpr void mul(value_t& r, const value_t& a, const value_t& b) const {
    const size_t n = limbs();
    value_t q;
    u128 sum = 0;
    uint64_t overflow = 0;
    auto accumulate = [&](uint64_t x, uint64_t y) {
      const u128 product = u128(x) * y;
      sum += product;
      overflow += sum < product;
    };
    auto column = [&](size_t k) __attribute__((always_inline)) {
      const size_t end = k < n ? k : n;
#pragma GCC unroll 8
      for (size_t i = k < n ? 0 : k - n + 1; i < end; i++) {
        accumulate(a[i], b[k - i]);
        accumulate(q[i], m_[k - i]);
      }
      if (k < n) {
        accumulate(a[k], b[0]);
        q[k] = uint64_t(sum) * minus_inverse_;
        accumulate(q[k], m_[0]);
      } else {
        r[k - n] = uint64_t(sum);  // no later column reads this limb of an operand
      }
      sum = sum >> 64 | u128(overflow) << 64;
      overflow = 0;
    };
    if constexpr (exact) {
#pragma GCC unroll 18
      for (size_t k = 0; k < 2 * capacity; k++) column(k);
    } else {
      for (size_t k = 0; k < 2 * n; k++) column(k);
    }
    add_masked(r, r, m_, uint64_t(sum) - subtract(r, r, m_));
  }

  // `exponent` is a plain number of `bits` bits, not 0. Time depends on `bits` alone, except that
  // short exponents count as public.
  void pow(value_t& r, const value_t& base, const value_t& exponent, size_t bits) const {
    value_t result = one_, powers[16], factor{};
    const size_t window = bits <= 32 ? 1 : 4, count = size_t(1) << window;
    powers[0] = one_;
    powers[1] = base;
    for (size_t i = 2; i < count; i++) mul(powers[i], powers[i - 1], base);
    for (size_t at = (bits + window - 1) / window * window; at > 0;) {
      for (size_t i = 0; i < window && at < bits; i++) mul(result, result, result);
      at -= window;
      const uint64_t digit = exponent[at / 64] >> at % 64 & (count - 1);
      if (window == 1 && digit == 0) continue;
      for (size_t i = 0; i < count; i++) take_if(factor, powers[i], i == digit);
      mul(result, result, factor);
    }
    r = result;
  }

  void take_if(value_t& r, const value_t& a, bool condition) const {
    const uint64_t mask = dovrik_secret_mask(condition);
    for (size_t i = 0; i < limbs(); i++) r[i] ^= (r[i] ^ a[i]) & mask;
  }

 private:
  using u128 = unsigned __int128;

  // r = a + (b & mask); returns the carry.
  constexpr uint64_t add_masked(value_t& r, const value_t& a, const value_t& b,
                                uint64_t mask) const {
    uint64_t carry = 0;
    const size_t n = limbs();
#pragma GCC unroll 9
    for (size_t i = 0; i < n; i++) {
      const uint64_t partial = a[i] + (b[i] & mask), total = partial + carry;
      carry = (partial < a[i]) | (total < partial);
      r[i] = total;
    }
    return carry;
  }

  // r = a - b; returns the borrow.
  constexpr uint64_t subtract(value_t& r, const value_t& a, const value_t& b) const {
    uint64_t borrow = 0;
    const size_t n = limbs();
#pragma GCC unroll 9
    for (size_t i = 0; i < n; i++) {
      const uint64_t partial = a[i] - b[i], total = partial - borrow;
      borrow = (a[i] < b[i]) | (partial < borrow);
      r[i] = total;
    }
    return borrow;
  }

  value_t m_, one_{}, r_squared_{};
  size_t limbs_;
  uint64_t minus_inverse_ = 0;  // -1 / m modulo 2^64
};

// The limbs of a constant that is written in lower-case hexadecimal digits.
template <size_t limbs>
constexpr std::array<uint64_t, limbs> dovrik_limbs_from_hex(std::string_view text) {
  std::array<uint64_t, limbs> value{};
  for (size_t i = 0; i < text.size(); i++) {
    const char digit = text[text.size() - 1 - i];
    value[i / 16] |= uint64_t(digit <= '9' ? digit - '0' : digit - 'a' + 10) << i % 16 * 4;
  }
  return value;
}
