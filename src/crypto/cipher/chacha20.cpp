// ChaCha20 computes 4, 8 or 16 blocks at once, one in each lane of the compiler's vectors, so the
// same text serves every processor.
#include "crypto/cipher/chacha20.h"

#include <utility>

#include "base/byte_order.h"
#include "crypto/cipher/poly1305.h"
#include "crypto/crypto_cpu.h"
#include "crypto/secret.h"

// Inlining is required here, not just faster: a helper has to be compiled for the instruction set
// of the function that calls it.
#define ALWAYS_INLINE __attribute__((always_inline)) inline

static_assert(std::endian::native == std::endian::little, "lanes are used as keystream bytes");

namespace {

using lanes4_t = uint32_t __attribute__((vector_size(16)));

// A quarter of ChaCha's quarter round, done for all lanes at once. The rotation is a template
// argument, so the shifts are constants.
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
    // With four lanes the indices are 0, 4, 1, 5 here and 2, 6, 3, 7 in the next line, where 4 and
    // up mean the second vector.
    out[2 * i] = __builtin_shufflevector(in[i], in[i + 8], (lane / 2 + lane % 2 * n)...);
    out[2 * i + 1] = __builtin_shufflevector(in[i], in[i + 8], ((n + lane) / 2 + lane % 2 * n)...);
  }
}

template <class Lanes>
ALWAYS_INLINE void keystream(const Lanes (&start)[16], Lanes (&x)[16]) {
  constexpr size_t lanes = sizeof(Lanes) / 4;
  Lanes other[16];
#pragma GCC unroll 16
  for (int i = 0; i < 16; i++) x[i] = start[i];
  for (int double_round = 0; double_round < 10; double_round++) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) {
      // For i = 4 the slant is 1 and the words are 0, 5, 10 and 15, the first diagonal.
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
  // Adding the start state keeps the rounds from being run backwards from the keystream. It must
  // precede the interleaving, while `x` still has one word of the state per vector.
  for (int i = 0; i < 16; i++) x[i] += start[i];
#pragma GCC unroll 2
  // Two passes of two riffles are the four needed, and the result ends in `x`.
  for (int i = 0; i < 2; i++) {
    riffle(x, other, std::make_index_sequence<lanes>());
    riffle(other, x, std::make_index_sequence<lanes>());
  }
}

template <class Lanes>
ALWAYS_INLINE void xor_stream(const uint32_t* state, const uint8_t* in, uint8_t* out, size_t len) {
  constexpr size_t stride = 16 * sizeof(Lanes), lanes = sizeof(Lanes) / 4;
  // Through memory: of "vector + number" g++ makes a hundred instructions before it knows the
  // target.
  uint32_t words[16][lanes];
  // Word 12 is the block counter, so each lane starts one block after the lane before it.
  for (uint32_t i = 0; i < 16; i++)
    for (uint32_t lane = 0; lane < lanes; lane++) words[i][lane] = state[i] + (i == 12 ? lane : 0);
  Lanes start[16];
  memcpy(start, words, sizeof start);
  uint8_t last[stride];
  // Each pass uses one counter per lane, so word 12 advances by the number of lanes.
  for (size_t at = 0; at < len; at += stride, start[12] += uint32_t{lanes}) {
    const bool whole = len - at >= stride;
    if (!whole) {
      // A short tail goes through a full-size buffer, so the vector code never reads or writes
      // beyond the caller's `len` bytes.
      memset(last, 0, stride);
      memcpy(last, in + at, len - at);
    }
    const uint8_t* from = whole ? in + at : last;
    uint8_t* to = whole ? out + at : last;
    Lanes x[16], data;
    keystream(start, x);
#pragma GCC unroll 16
    for (size_t i = 0; i < 16; i++) {
      // The input is loaded before the store to the same offset, so `in` and `out` may be equal.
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

__attribute__((target("avx2"))) void xor_avx2(const uint32_t* state, const uint8_t* in,
                                              uint8_t* out, size_t len) {
  xor_stream<lanes8_t>(state, in, out, len);
}

__attribute__((target("avx512f"))) void xor_avx512(const uint32_t* state, const uint8_t* in,
                                                   uint8_t* out, size_t len) {
  xor_stream<lanes16_t>(state, in, out, len);
}
#endif

void chacha(const uint8_t* key, const uint8_t* nonce, uint32_t counter, const uint8_t* in,
            uint8_t* out, size_t len) {
  uint32_t state[16];
  // Copies the 16 characters without the terminator. Constant, key, counter and nonce fill 4, 8, 1
  // and 3 words.
  memcpy(state, "expand 32-byte k", 16);
  memcpy(state + 4, key, 32);
  state[12] = counter;
  memcpy(state + 13, nonce, 12);
#ifdef __x86_64__
  // A wider variant is used only when the next narrower one would need more than one pass. 300
  // bytes take two passes of 256, but one of 512 with AVX2.
  if (len > 512 && DOVRIK_CRYPTO_CPU_HAS("avx512f")) return xor_avx512(state, in, out, len);
  if (len > 256 && DOVRIK_CRYPTO_CPU_HAS("avx2")) return xor_avx2(state, in, out, len);
#endif
  xor_stream<lanes4_t>(state, in, out, len);
}

bool aead_accepts(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aad_len,
                  const uint8_t* in, size_t len, const uint8_t* out, const uint8_t* tag) {
  constexpr size_t limit = 65520;
  if (!key || !nonce || !tag || (aad_len > 0 && !aad) || (len > 0 && (!in || !out))) return false;
  // AAD and text share 4095 blocks, each rounded up by itself. One byte of AAD leaves room for
  // 65504 bytes of text, not 65520. The two comparisons before it keep the additions from
  // overflowing.
  return aad_len <= limit && len <= limit && (aad_len + 15) / 16 + (len + 15) / 16 <= limit / 16;
}

void aead_tag(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aad_len,
              const uint8_t* ciphertext, size_t len, uint8_t* tag) {
  uint8_t one_time_key[32] = {}, lengths[16];
  // Encrypting zeros with counter 0 gives the one-time key for the MAC. The text starts at counter
  // 1, so the two never share a block.
  chacha(key, nonce, 0, one_time_key, one_time_key, sizeof one_time_key);
  dovrik_store_le64(lengths, aad_len);
  dovrik_store_le64(lengths + 8, len);
  dovrik_poly1305_t mac(one_time_key);
  // AAD, ciphertext and lengths must go in this order on both sides, with the lengths as
  // little-endian byte counts.
  mac.add(aad, aad_len, true);
  mac.add(ciphertext, len, true);
  mac.add(lengths, sizeof lengths, true);
  mac.finish(tag);
}

}  // namespace

int dovrik_chacha20_crypt(const uint8_t key[32], const uint8_t nonce[12], uint32_t counter,
                          uint8_t* data, size_t len) {
  if (!key || !nonce || (len > 0 && !data)) return DOVRIK_ERR_CHACHA_ARG;
  // Refuses a length that would wrap the counter and repeat keystream. From 0xffffffff one block
  // of 64 bytes is left.
  if (len > ((uint64_t(1) << 32) - counter) * 64) return DOVRIK_ERR_CHACHA_ARG;
  chacha(key, nonce, counter, data, data, len);
  return 0;
}

int dovrik_poly1305_mac(const uint8_t key[32], const void* msg, size_t len, uint8_t tag[16]) {
  if (!key || !tag || (len > 0 && !msg)) return DOVRIK_ERR_CHACHA_ARG;
  // A Poly1305 key must serve for one message only; the caller sees to that here.
  dovrik_poly1305_t mac(key);
  mac.add(msg, len, false);
  mac.finish(tag);
  return 0;
}

int dovrik_chacha20_poly1305_seal(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
                                  uint8_t tag[16]) {
  if (!aead_accepts(key, nonce, aad, aad_len, in, len, out, tag)) return DOVRIK_ERR_CHACHA_ARG;
  chacha(key, nonce, 1, in, out, len);
  // The tag covers the ciphertext, so it can be computed only once `out` is filled.
  aead_tag(key, nonce, aad, aad_len, out, len, tag);
  return 0;
}

int dovrik_chacha20_poly1305_open(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len,
                                  const uint8_t tag[16], uint8_t* out) {
  if (!aead_accepts(key, nonce, aad, aad_len, in, len, out, tag)) return DOVRIK_ERR_CHACHA_ARG;
  uint8_t expected[16];
  // Computed from `in` before anything is decrypted: after a mismatch `out` is untouched, and
  // in-place use still hashes the ciphertext.
  aead_tag(key, nonce, aad, aad_len, in, len, expected);
  if (!dovrik_secret_equal(expected, tag, 16)) return DOVRIK_ERR_CHACHA_TAG;
  chacha(key, nonce, 1, in, out, len);
  return 0;
}
