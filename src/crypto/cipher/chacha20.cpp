// ChaCha20 computes 4, 8 or 16 blocks at once, one in each lane of the compiler's vectors, so the
// same text serves every processor. Poly1305 keeps its sum in two 64-bit limbs and a few bits.
#include "crypto/cipher/chacha20.h"

#include <utility>

#include "base/byte_order.h"
#include "crypto/crypto_cpu.h"
#include "crypto/secret.h"

#define ALWAYS_INLINE __attribute__((always_inline)) inline

static_assert(std::endian::native == std::endian::little, "lanes are used as keystream bytes");

namespace {

using lanes4_t = uint32_t __attribute__((vector_size(16)));

template <int by, class Lanes>
ALWAYS_INLINE void add_xor_rotate(Lanes& a, const Lanes& b, Lanes& c) {
  a += b;
  c ^= a;
  c = c << by | c >> (32 - by);
}

// Interleaves the first half of all words with the second. Four times over, that turns "a word of
// every block" into "the words of one block".
template <class Lanes, size_t... lane>
ALWAYS_INLINE void riffle(const Lanes* in, Lanes* out, std::index_sequence<lane...>) {
  constexpr size_t n = sizeof...(lane);
#pragma GCC unroll 8
  for (int i = 0; i < 8; i++) {
    out[2 * i] = __builtin_shufflevector(in[i], in[i + 8], (lane / 2 + lane % 2 * n)...);
    out[2 * i + 1] = __builtin_shufflevector(in[i], in[i + 8], ((n + lane) / 2 + lane % 2 * n)...);
  }
}

template <class Lanes>
ALWAYS_INLINE void keystream(const uint32_t* state, Lanes (&x)[16]) {
  constexpr size_t lanes = sizeof(Lanes) / 4;
  Lanes steps = {}, other[16];
#pragma GCC unroll 16
  for (uint32_t i = 0; i < lanes; i++) steps[i] = i;
#pragma GCC unroll 16
  for (int i = 0; i < 16; i++) x[i] = Lanes{} + state[i];
  x[12] += steps;
  for (int double_round = 0; double_round < 10; double_round++) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) {
      const int slant = i / 4;  // four columns, then four diagonals
      Lanes &a = x[i % 4], &b = x[4 + (i + slant) % 4];
      Lanes &c = x[8 + (i + 2 * slant) % 4], &d = x[12 + (i + 3 * slant) % 4];
      add_xor_rotate<16>(a, b, d);
      add_xor_rotate<12>(c, d, b);
      add_xor_rotate<8>(a, b, d);
      add_xor_rotate<7>(c, d, b);
    }
  }
#pragma GCC unroll 16
  for (int i = 0; i < 16; i++) x[i] += state[i];
  x[12] += steps;
#pragma GCC unroll 2
  for (int i = 0; i < 2; i++) {
    riffle(x, other, std::make_index_sequence<lanes>());
    riffle(other, x, std::make_index_sequence<lanes>());
  }
}

template <class Lanes>
ALWAYS_INLINE void xor_stream(uint32_t* state, const uint8_t* in, uint8_t* out, size_t len) {
  constexpr size_t stride = 16 * sizeof(Lanes);
  uint8_t last[stride];
  for (size_t at = 0; at < len; at += stride, state[12] += stride / 64) {
    const bool whole = len - at >= stride;
    if (!whole) {
      memset(last, 0, stride);
      memcpy(last, in + at, len - at);
    }
    const uint8_t* from = whole ? in + at : last;
    uint8_t* to = whole ? out + at : last;
    Lanes x[16], data;
    keystream(state, x);
#pragma GCC unroll 16
    for (size_t i = 0; i < 16; i++) {
      memcpy(&data, from + i * sizeof data, sizeof data);
      data ^= x[i];
      memcpy(to + i * sizeof data, &data, sizeof data);
    }
    if (!whole) memcpy(out + at, last, len - at);
  }
}

#ifdef __x86_64__
using lanes8_t = uint32_t __attribute__((vector_size(32)));
using lanes16_t = uint32_t __attribute__((vector_size(64)));

__attribute__((target("avx2"))) void xor_avx2(uint32_t* state, const uint8_t* in, uint8_t* out,
                                              size_t len) {
  xor_stream<lanes8_t>(state, in, out, len);
}

__attribute__((target("avx512f"))) void xor_avx512(uint32_t* state, const uint8_t* in, uint8_t* out,
                                                   size_t len) {
  xor_stream<lanes16_t>(state, in, out, len);
}
#endif

void chacha(const uint8_t* key, const uint8_t* nonce, uint32_t counter, const uint8_t* in,
            uint8_t* out, size_t len) {
  uint32_t state[16];
  memcpy(state, "expand 32-byte k", 16);
  memcpy(state + 4, key, 32);
  state[12] = counter;
  memcpy(state + 13, nonce, 12);
#ifdef __x86_64__
  if (len > 512 && DOVRIK_CRYPTO_CPU_HAS("avx512f")) return xor_avx512(state, in, out, len);
  if (len > 256 && DOVRIK_CRYPTO_CPU_HAS("avx2")) return xor_avx2(state, in, out, len);
#endif
  xor_stream<lanes4_t>(state, in, out, len);
}

class poly1305_t {
 public:
  explicit poly1305_t(const uint8_t* key)
      : r0_(dovrik_load_le64(key) & 0x0ffffffc0fffffff),
        r1_(dovrik_load_le64(key + 8) & 0x0ffffffc0ffffffc),
        s_(load(key + 16)) {}

  // A short last block is filled with zeros if `padded`, and else ends the message.
  void add(const void* data, size_t len, bool padded) {
    auto* p = static_cast<const uint8_t*>(data);
    add_blocks(p, len / 16, 1);
    if (len % 16 == 0) return;
    uint8_t last[16] = {};
    memcpy(last, p + len / 16 * 16, len % 16);
    last[len % 16] = !padded;
    add_blocks(last, 1, padded);
  }

  void finish(uint8_t* tag) const {
    // The sum is below 2p. It reaches p = 2^130 - 5 exactly when adding 5 carries into bit 130.
    const uint64_t reaches_p = (top_ + (low_ + 5 < low_)) >> 2;
    const u128 result = low_ + 5 * reaches_p + s_;
    dovrik_store_le64(tag, uint64_t(result));
    dovrik_store_le64(tag + 8, uint64_t(result >> 64));
  }

 private:
  using u128 = unsigned __int128;

  static u128 load(const uint8_t* p) {
    return u128(dovrik_load_le64(p + 8)) << 64 | dovrik_load_le64(p);
  }

  void add_blocks(const uint8_t* p, size_t blocks, uint64_t bit_128) {
    const uint64_t r0 = r0_, r1 = r1_, r1_folded = r1 + r1 / 4;  // r1 * 2^128 = r1 / 4 * 5 modulo p
    u128 low = low_;
    uint64_t top = top_;
    for (; blocks > 0; blocks--, p += 16) {
      top += bit_128 + __builtin_add_overflow(low, load(p), &low);
      const uint64_t h0 = uint64_t(low), h1 = uint64_t(low >> 64);
      const u128 d0 = u128(h0) * r0 + u128(h1) * r1_folded;
      const u128 d1 = u128(h0) * r1 + u128(h1) * r0 + (top * r1_folded + uint64_t(d0 >> 64));
      top = top * r0 + uint64_t(d1 >> 64);
      low = d1 << 64 | uint64_t(d0);
      top = top % 4 + __builtin_add_overflow(low, u128(top / 4 * 5), &low);
    }
    low_ = low;
    top_ = top;
  }

  uint64_t r0_, r1_, top_ = 0;
  u128 s_, low_ = 0;
};

bool aead_accepts(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aad_len,
                  const uint8_t* in, size_t len, const uint8_t* out, const uint8_t* tag) {
  constexpr size_t limit = 65520;
  if (!key || !nonce || !tag || (aad_len > 0 && !aad) || (len > 0 && (!in || !out))) return false;
  return aad_len <= limit && len <= limit && (aad_len + 15) / 16 + (len + 15) / 16 <= limit / 16;
}

void aead_tag(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aad_len,
              const uint8_t* ciphertext, size_t len, uint8_t* tag) {
  uint8_t one_time_key[32] = {}, lengths[16];
  chacha(key, nonce, 0, one_time_key, one_time_key, sizeof one_time_key);
  dovrik_store_le64(lengths, aad_len);
  dovrik_store_le64(lengths + 8, len);
  poly1305_t mac(one_time_key);
  mac.add(aad, aad_len, true);
  mac.add(ciphertext, len, true);
  mac.add(lengths, sizeof lengths, true);
  mac.finish(tag);
}

}  // namespace

int dovrik_chacha20_crypt(const uint8_t key[32], const uint8_t nonce[12], uint32_t counter,
                          uint8_t* data, size_t len) {
  if (!key || !nonce || (len > 0 && !data)) return DOVRIK_ERR_CHACHA_ARG;
  if (len > ((uint64_t(1) << 32) - counter) * 64) return DOVRIK_ERR_CHACHA_ARG;
  chacha(key, nonce, counter, data, data, len);
  return 0;
}

int dovrik_poly1305_mac(const uint8_t key[32], const void* msg, size_t len, uint8_t tag[16]) {
  if (!key || !tag || (len > 0 && !msg)) return DOVRIK_ERR_CHACHA_ARG;
  poly1305_t mac(key);
  mac.add(msg, len, false);
  mac.finish(tag);
  return 0;
}

int dovrik_chacha20_poly1305_seal(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
                                  uint8_t tag[16]) {
  if (!aead_accepts(key, nonce, aad, aad_len, in, len, out, tag)) return DOVRIK_ERR_CHACHA_ARG;
  chacha(key, nonce, 1, in, out, len);
  aead_tag(key, nonce, aad, aad_len, out, len, tag);
  return 0;
}

int dovrik_chacha20_poly1305_open(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len,
                                  const uint8_t tag[16], uint8_t* out) {
  if (!aead_accepts(key, nonce, aad, aad_len, in, len, out, tag)) return DOVRIK_ERR_CHACHA_ARG;
  uint8_t expected[16];
  aead_tag(key, nonce, aad, aad_len, in, len, expected);
  if (!dovrik_secret_equal(expected, tag, 16)) return DOVRIK_ERR_CHACHA_TAG;
  chacha(key, nonce, 1, in, out, len);
  return 0;
}
