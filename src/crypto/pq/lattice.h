// crypto/pq/lattice.h — what ML-KEM and ML-DSA share: polynomials modulo q and X^256 + 1, their
// number-theoretic transform, and their packing into bits.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The transform has `layers` layers; `root` is a primitive 2^(layers + 1)-th root of unity. All
// operations take any coefficients and leave them in [0, q), without a branch on their values.
template <class Coefficient, int32_t q, int32_t root, int layers>
struct dovrik_lattice_ring_t {
  using poly_t = std::array<Coefficient, 256>;

  static constexpr Coefficient reduce(int64_t a) {
    const int32_t rest = int32_t(a % q);
    return Coefficient(rest + (rest >> 31 & q));
  }

  // Powers of the root in bit-reversed order.
  static constexpr auto zetas = [] {
    std::array<int64_t, 1 << layers> table{};
    int64_t power = 1;
    for (int i = 0; i < 1 << layers; i++, power = power * root % q) {
      int reversed = 0;
      for (int bit = 0; bit < layers; bit++) reversed = reversed << 1 | (i >> bit & 1);
      table[reversed] = power;
    }
    return table;
  }();

  static void add(Coefficient* out, const Coefficient* a, const Coefficient* b) {
    for (int i = 0; i < 256; i++) out[i] = reduce(int64_t(a[i]) + b[i]);
  }

  static void sub(Coefficient* out, const Coefficient* a, const Coefficient* b) {
    for (int i = 0; i < 256; i++) out[i] = reduce(int64_t(a[i]) - b[i]);
  }

  static void ntt(Coefficient* a) {
    for (int len = 128, k = 1; len >= 256 >> layers; len /= 2)
      for (int start = 0; start < 256; start += 2 * len, k++)
        for (int j = start; j < start + len; j++) {
          const int64_t t = zetas[k] * a[j + len];
          a[j + len] = reduce(a[j] - t);
          a[j] = reduce(a[j] + t);
        }
  }

  // Undoes `ntt` and multiplies by `factor`.
  static void inverse_ntt(Coefficient* a, int64_t factor = 1) {
    for (int len = 256 >> layers, k = (1 << layers) - 1; len <= 128; len *= 2)
      for (int start = 0; start < 256; start += 2 * len, k--)
        for (int j = start; j < start + len; j++) {
          const int64_t t = a[j];
          a[j] = reduce(t + a[j + len]);
          a[j + len] = reduce(zetas[k] * (a[j + len] - t));
        }
    const int64_t scale = reduce(factor * (q - ((q - 1) >> layers)));  // factor / 2^layers
    for (int i = 0; i < 256; i++) a[i] = reduce(scale * a[i]);
  }
};

// Writes `value(0)` to `value(255)` in `bits` bits each, lowest first; returns the end.
template <class Fn>
uint8_t* dovrik_lattice_pack(uint8_t* out, int bits, Fn value) {
  uint64_t held = 0;
  for (int i = 0, count = 0; i < 256; i++) {
    held |= uint64_t(value(i)) << count;
    for (count += bits; count >= 8; count -= 8, held >>= 8) *out++ = uint8_t(held);
  }
  return out;
}

// The reverse: calls `take(index, value)` 256 times; returns the end.
template <class Fn>
const uint8_t* dovrik_lattice_unpack(const uint8_t* in, int bits, Fn take) {
  uint64_t held = 0;
  for (int i = 0, count = 0; i < 256; i++, count -= bits, held >>= bits) {
    for (; count < bits; count += 8) held |= uint64_t(*in++) << count;
    take(i, int32_t(held & ((1u << bits) - 1)));
  }
  return in;
}
