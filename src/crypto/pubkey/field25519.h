// crypto/pubkey/field25519.h — numbers modulo p = 2^255 - 19, in five limbs of 51 bits.
//
// Sums are not carried: a factor or a subtrahend may be the sum of up to four other results. No
// branch and no address depends on a value.
#pragma once

#include <array>

#include "base/byte_order.h"
#include "crypto/secret.h"

struct dovrik_field25519_t {
  using self_t = dovrik_field25519_t;
  using u128 = unsigned __int128;
  static constexpr uint64_t mask = (uint64_t(1) << 51) - 1;

  uint64_t v[5];

  // Little-endian; the highest bit is ignored.
  static self_t from_bytes(const uint8_t* in) {
    return {{dovrik_load_le64(in) & mask, dovrik_load_le64(in + 6) >> 3 & mask,
             dovrik_load_le64(in + 12) >> 6 & mask, dovrik_load_le64(in + 19) >> 1 & mask,
             dovrik_load_le64(in + 24) >> 12 & mask}};
  }

  // Fully reduced.
  std::array<uint8_t, 32> bytes() const {
    self_t r = carried();
    uint64_t carry = 19;  // adding it reaches 2^255 exactly when r reaches p
    for (const uint64_t limb : r.v) carry = (limb + carry) >> 51;
    carry *= 19;
    for (uint64_t& limb : r.v) carry += limb, limb = carry & mask, carry >>= 51;
    std::array<uint8_t, 32> out;
    for (int i = 0; i < 4; i++)
      dovrik_store_le64(&out[8 * i], r.v[i] >> 13 * i | r.v[i + 1] << (51 - 13 * i));
    return out;
  }

  self_t operator+(const self_t& b) const {
    return {{v[0] + b.v[0], v[1] + b.v[1], v[2] + b.v[2], v[3] + b.v[3], v[4] + b.v[4]}};
  }

  self_t operator-(const self_t& b) const {
    constexpr uint64_t high = 8 * mask, low = high - 8 * 18;  // the limbs of 8p
    return (*this +
            self_t{{low - b.v[0], high - b.v[1], high - b.v[2], high - b.v[3], high - b.v[4]}})
        .carried();
  }

  __attribute__((always_inline)) self_t operator*(const self_t& b) const {
    return from_columns(
        [&](int i, int j) { return u128(v[i]) * (i + j > 4 ? 19 * b.v[j] : b.v[j]); });
  }

  __attribute__((always_inline)) self_t squared() const {
    return from_columns([&](int i, int j) {
      return i > j ? 0 : u128(i < j ? 2 * v[i] : v[i]) * (i + j > 4 ? 19 * v[j] : v[j]);
    });
  }

  self_t squared(int times) const {
    self_t r = *this;
    while (times-- > 0) r = r.squared();
    return r;
  }

  // To the power (p - 5) / 8 = 2^252 - 3. `onesN` is the power 2^N - 1.
  self_t root_power() const {
    const self_t ones2 = squared(1) * *this, ones5 = (ones2.squared(2) * ones2).squared(1) * *this;
    const self_t ones10 = ones5.squared(5) * ones5, ones20 = ones10.squared(10) * ones10;
    const self_t ones50 = (ones20.squared(20) * ones20).squared(10) * ones10;
    const self_t ones100 = ones50.squared(50) * ones50;
    return ((ones100.squared(100) * ones100).squared(50) * ones50).squared(2) * *this;
  }

  // 0 for 0.
  self_t inverse() const { return root_power().squared(3) * squared(1) * *this; }

  void take_if(const self_t& other, uint64_t all_or_none) {
#pragma GCC unroll 5
    for (int i = 0; i < 5; i++) v[i] ^= (v[i] ^ other.v[i]) & all_or_none;
  }

  void swap_if(self_t& other, uint64_t all_or_none) {
    const self_t before = *this;
    take_if(other, all_or_none);
    other.take_if(before, all_or_none);
  }

 private:
  self_t carried() const {
    return {{(v[0] & mask) + 19 * (v[4] >> 51), (v[1] & mask) + (v[0] >> 51),
             (v[2] & mask) + (v[1] >> 51), (v[3] & mask) + (v[2] >> 51),
             (v[4] & mask) + (v[3] >> 51)}};
  }

  // `term(i, j)` is what limbs i and j add to column (i + j) mod 5.
  template <class Fn>
  __attribute__((always_inline)) static self_t from_columns(Fn term) {
    self_t r;
    uint64_t carry = 0;
#pragma GCC unroll 5
    for (int k = 0; k < 5; k++) {
      const u128 sum = term(0, k) + term(1, (k + 4) % 5) + term(2, (k + 3) % 5) +
                       term(3, (k + 2) % 5) + term(4, (k + 1) % 5) + carry;
      r.v[k] = uint64_t(sum) & mask;
      carry = uint64_t(sum >> 51);
    }
    r.v[0] += 19 * carry;
    r.v[1] += r.v[0] >> 51;
    r.v[0] &= mask;
    return r;
  }
};
