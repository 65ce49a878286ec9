/*
 * Computes the four SHA-2 digests, with one set of templates for 32-bit and 64-bit words; the
 * context's type selects the word. Init sets the starting state, update passes whole blocks to
 * absorb and keeps the rest in the context, and finish pads that rest and writes the state out.
 * absorb counts the bits and compresses, with the processor's SHA instructions where they can be
 * used for 32-bit words. The public functions add little more than the starting values and the
 * digest's length.
 */
#include "crypto/sha2.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <type_traits>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "base/byte_order.h"
#include "base/hex.h"
#include "crypto/crypto_cpu.h"

namespace {

// First 64 bits of the fractional parts of the cube roots of the first 80 primes. SHA-256 uses the
// first 32 bits of the first 64 of them.
constexpr std::array<uint64_t, 80> round_constants = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817,
};

// The array's size is also the number of rounds in compress: 64 for 32-bit words, 80 for 64-bit
// ones.
template <class Word>
constexpr auto constants = [] {
  std::array<Word, sizeof(Word) == 4 ? 64 : 80> k{};
  for (size_t i = 0; i < k.size(); i++) k[i] = Word(round_constants[i] >> (64 - 8 * sizeof(Word)));
  return k;
}();

// The same of the square roots of the first 8 primes and of the next 8. SHA-256 starts from the
// upper halves of the former, SHA-224 from the lower halves of the latter.
constexpr uint64_t roots_1_to_8[8] = {
    0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
    0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179,
};
constexpr uint64_t roots_9_to_16[8] = {
    0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
    0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4,
};

struct rotations_t {
  int sum0[3], sum1[3];      // rotations
  int sigma0[3], sigma1[3];  // two rotations and a shift
};
template <class Word>
constexpr rotations_t rotations =
    sizeof(Word) == 4 ? rotations_t{{2, 13, 22}, {6, 11, 25}, {7, 18, 3}, {17, 19, 10}}
                      : rotations_t{{28, 34, 39}, {14, 18, 41}, {1, 8, 7}, {19, 61, 6}};

// The message is big-endian whatever the processor. Both loads fit the 64-bit type of the ?:, so
// narrowing the result to Word loses nothing.
template <class Word>
Word load_big_endian(const uint8_t* p) {
  return sizeof(Word) == 4 ? dovrik_load_be32(p) : dovrik_load_be64(p);
}

template <class Word>
void compress(Word* state, const uint8_t* data, size_t blocks) {
  constexpr auto& k = constants<Word>;
  constexpr auto& r = rotations<Word>;
  auto sum = [](Word x, const int(&by)[3]) {
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
  };
  auto sigma = [](Word x, const int(&by)[3]) {
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ (x >> by[2]);
  };
  for (; blocks > 0; blocks--, data += 16 * sizeof(Word)) {
    Word w[k.size()];
    for (size_t i = 0; i < 16; i++) w[i] = load_big_endian<Word>(data + i * sizeof(Word));
    // Each further word mixes those 2, 7, 15 and 16 places back, so the loop must run upwards.
    // Sums wrap at the word's size, as SHA-2 wants.
    for (size_t i = 16; i < k.size(); i++)
      w[i] = sigma(w[i - 2], r.sigma1) + w[i - 7] + sigma(w[i - 15], r.sigma0) + w[i - 16];

    auto [a, b, c, d, e, f, g, h] = std::to_array(
        {state[0], state[1], state[2], state[3], state[4], state[5], state[6], state[7]});
#pragma GCC unroll 16  // a word is back in its register after 8 rounds
    for (size_t i = 0; i < k.size(); i++) {
      // The term with g takes the bits of f where e has a 1 and those of g elsewhere: e = 1100, f
      // = 1010 and g = 0110 give 1010.
      const Word t1 = h + sum(e, r.sum1) + (g ^ (e & (f ^ g))) + k[i] + w[i];
      // The last term is the majority of a, b and c, bit by bit: 1100, 1010 and 0110 give 1110.
      const Word t2 = sum(a, r.sum0) + ((a & b) | (c & (a | b)));
      // The order matters: each word moves on before it is overwritten, and e takes the old d.
      h = g, g = f, f = e, e = d + t1;
      d = c, c = b, b = a, a = t1 + t2;
    }
    const Word added[8] = {a, b, c, d, e, f, g, h};
    for (size_t i = 0; i < 8; i++) state[i] += added[i];
  }
}

#ifdef __x86_64__
// The processor's SHA instructions keep the state as the pairs ABEF and CDGH and do two rounds
// each.
__attribute__((target("sha,sse4.1"))) void compress_x86(uint32_t* state, const uint8_t* data,
                                                        size_t blocks) {
  // Reverses the bytes within each 32-bit word, since the message is big-endian and the load
  // isn't.
  const __m128i byte_swap = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
  auto* halves = reinterpret_cast<__m128i*>(state);
  // The names list the words from the highest lane down, while the state is stored with a in the
  // lowest. The shuffles and the two merges below turn ABCD and EFGH into the pairs the
  // instructions want.
  const __m128i cdab = _mm_shuffle_epi32(_mm_loadu_si128(halves), 0xb1);
  const __m128i efgh = _mm_shuffle_epi32(_mm_loadu_si128(halves + 1), 0x1b);
  __m128i abef = _mm_alignr_epi8(cdab, efgh, 8);
  __m128i cdgh = _mm_blend_epi16(efgh, cdab, 0xf0);

  for (; blocks > 0; blocks--, data += 64) {
    const __m128i abef_before = abef, cdgh_before = cdgh;
    __m128i w[4];  // the last 16 words of the message schedule
#pragma GCC unroll 16
    for (int i = 0; i < 16; i++) {
      // w is a ring: this slot still holds the four words from 16 places back, which the new ones
      // are built from and then replace.
      __m128i& next = w[i % 4];
      if (i < 4) {
        next = _mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i);
        next = _mm_shuffle_epi8(next, byte_swap);
      } else {
        const __m128i last = w[(i + 3) % 4];
        // msg1 adds the sigma0 terms, the next line the words 7 places back. msg2 has to come
        // last: its sigma1 terms for the upper two words need the finished lower two.
        next = _mm_sha256msg1_epu32(next, w[(i + 1) % 4]);
        next = _mm_add_epi32(next, _mm_alignr_epi8(last, w[(i + 2) % 4], 4));
        next = _mm_sha256msg2_epu32(next, last);
      }
      const auto* k = reinterpret_cast<const __m128i*>(constants<uint32_t>.data()) + i;
      const __m128i sum = _mm_add_epi32(next, _mm_loadu_si128(k));
      // Two rounds use the lower two words of sum and yield the new ABEF, while the old ABEF
      // becomes CDGH. So the variables trade roles here, and the second call, with the upper two
      // words moved down, trades them back.
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0e));
    }
    abef = _mm_add_epi32(abef, abef_before);
    cdgh = _mm_add_epi32(cdgh, cdgh_before);
  }

  // Undoes the reordering from the start, so that the state in memory has the layout compress uses
  // too.
  const __m128i feba = _mm_shuffle_epi32(abef, 0x1b);
  const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xb1);
  _mm_storeu_si128(halves, _mm_blend_epi16(feba, dchg, 0xf0));
  _mm_storeu_si128(halves + 1, _mm_alignr_epi8(dchg, feba, 8));
}

// clang 14, which builds the fuzz targets, knows no name for this feature.
bool has_sha_instructions() {
#ifdef __clang__
  return false;
#else
  // compress_x86 is built for both features; without either, the processor could meet an
  // instruction it doesn't have.
  return DOVRIK_CRYPTO_CPU_HAS("sha") && DOVRIK_CRYPTO_CPU_HAS("sse4.1");
#endif
}
#endif

void absorb(dovrik_sha256_ctx_t* ctx, const uint8_t* data, size_t blocks) {
  ctx->bit_count += uint64_t(blocks) * 512;
#ifdef __x86_64__
  if (has_sha_instructions()) return compress_x86(ctx->state, data, blocks);
#endif
  compress(ctx->state, data, blocks);
}

void absorb(dovrik_sha512_ctx_t* ctx, const uint8_t* data, size_t blocks) {
  const uint64_t bits = uint64_t(blocks) * 1024;
  ctx->bit_count_lo += bits;
  // An unsigned sum has wrapped exactly when it is below what was added. From 2^64 - 1024, adding
  // 2048 leaves 1024, so one is carried.
  ctx->bit_count_hi += ctx->bit_count_lo < bits;
  compress(ctx->state, data, blocks);
}

unsigned __int128 absorbed_bits(const dovrik_sha256_ctx_t* ctx) {
  return ctx->bit_count;
}
unsigned __int128 absorbed_bits(const dovrik_sha512_ctx_t* ctx) {
  return static_cast<unsigned __int128>(ctx->bit_count_hi) << 64 | ctx->bit_count_lo;
}

template <class Ctx>
void update(Ctx* ctx, const void* data, size_t len) {
  // `data` may be null here, and memcpy must not get a null pointer even for 0 bytes.
  if (len == 0) return;
  constexpr size_t block_len = sizeof ctx->block;
  auto* p = static_cast<const uint8_t*>(data);
  // A block begun earlier is completed first, to keep the message in order. With 64-byte blocks,
  // 50 bytes waiting and 100 new ones, 14 complete the block, 64 are compressed straight from the
  // caller's memory and 22 wait. `buffered` is thus below the block's size after each call.
  if (ctx->buffered > 0) {
    const size_t n = std::min(len, block_len - ctx->buffered);
    memcpy(ctx->block + ctx->buffered, p, n);
    ctx->buffered += n;
    if (ctx->buffered < block_len) return;
    absorb(ctx, ctx->block, 1);
    p += n;
    len -= n;
  }
  if (len >= block_len) absorb(ctx, p, len / block_len);
  ctx->buffered = len % block_len;
  memcpy(ctx->block, p + len - ctx->buffered, ctx->buffered);
}

// Pads the message with a one bit, zeros and its length in bits.
template <class Ctx>
void finish(Ctx* ctx, uint8_t* out, size_t digest_len) {
  constexpr size_t block_len = sizeof ctx->block, length_len = block_len / 8;
  // Taken before the padding goes through absorb, which would count it as message.
  const auto bits = absorbed_bits(ctx) + 8 * ctx->buffered;
  size_t used = ctx->buffered;
  ctx->block[used++] = 0x80;
  // The length must end the last block. With 64-byte blocks, 55 waiting bytes and the 0x80 just
  // leave room for its 8 bytes; with 56, the zeros and the length go into one more block.
  if (used > block_len - length_len) {
    memset(ctx->block + used, 0, block_len - used);
    absorb(ctx, ctx->block, 1);
    used = 0;
  }
  memset(ctx->block + used, 0, block_len - used);
  for (size_t i = 0; i < length_len; i++) ctx->block[block_len - 1 - i] = uint8_t(bits >> (8 * i));
  absorb(ctx, ctx->block, 1);

  constexpr size_t word = sizeof ctx->state[0];
  // Writes the words big-endian and stops at digest_len, which is how the shorter digests are cut.
  // With 4-byte words, byte 5 is state[1] >> 16.
  for (size_t i = 0; i < digest_len; i++)
    out[i] = uint8_t(ctx->state[i / word] >> (8 * (word - 1 - i % word)));
}

template <class Ctx>
void hash_to_hex(void (*init)(Ctx*), size_t digest_len, const void* data, size_t len, char* out) {
  Ctx ctx;
  uint8_t digest[64];
  init(&ctx);
  update(&ctx, data, len);
  finish(&ctx, digest, digest_len);
  dovrik_hex_encode(digest, digest_len, out);
}

template <class Ctx>
void start(Ctx* ctx, const uint64_t (&roots)[8], int shift) {
  *ctx = {};
  // The cast keeps the low bits, so for 32-bit words a shift of 32 picks the upper half and 0 the
  // lower: 0x6a09e667f3bcc908 gives 0x6a09e667, and 0xcbbb9d5dc1059ed8 gives 0xc1059ed8.
  for (size_t i = 0; i < 8; i++)
    ctx->state[i] = std::remove_reference_t<decltype(ctx->state[0])>(roots[i] >> shift);
}

}  // namespace

void dovrik_sha224_init(dovrik_sha256_ctx_t* ctx) {
  start(ctx, roots_9_to_16, 0);
}
void dovrik_sha256_init(dovrik_sha256_ctx_t* ctx) {
  start(ctx, roots_1_to_8, 32);
}
void dovrik_sha384_init(dovrik_sha512_ctx_t* ctx) {
  start(ctx, roots_9_to_16, 0);
}
void dovrik_sha512_init(dovrik_sha512_ctx_t* ctx) {
  start(ctx, roots_1_to_8, 0);
}

// Updates don't depend on the digest's length, so both algorithms of a context type run the same
// code.
void dovrik_sha224_update(dovrik_sha256_ctx_t* ctx, const void* data, size_t len) {
  update(ctx, data, len);
}
void dovrik_sha256_update(dovrik_sha256_ctx_t* ctx, const void* data, size_t len) {
  update(ctx, data, len);
}
void dovrik_sha384_update(dovrik_sha512_ctx_t* ctx, const void* data, size_t len) {
  update(ctx, data, len);
}
void dovrik_sha512_update(dovrik_sha512_ctx_t* ctx, const void* data, size_t len) {
  update(ctx, data, len);
}

// Drops the last of the eight state words: 28 bytes are seven.
void dovrik_sha224_final(dovrik_sha256_ctx_t* ctx, uint8_t* out) {
  finish(ctx, out, 28);
}
void dovrik_sha256_final(dovrik_sha256_ctx_t* ctx, uint8_t* out) {
  finish(ctx, out, 32);
}
// Six of the eight 64-bit words.
void dovrik_sha384_final(dovrik_sha512_ctx_t* ctx, uint8_t* out) {
  finish(ctx, out, 48);
}
void dovrik_sha512_final(dovrik_sha512_ctx_t* ctx, uint8_t* out) {
  finish(ctx, out, 64);
}

void dovrik_sha224_to_hex(const uint8_t* digest, char* out) {
  dovrik_hex_encode(digest, 28, out);
}
void dovrik_sha256_to_hex(const uint8_t* digest, char* out) {
  dovrik_hex_encode(digest, 32, out);
}
void dovrik_sha384_to_hex(const uint8_t* digest, char* out) {
  dovrik_hex_encode(digest, 48, out);
}
void dovrik_sha512_to_hex(const uint8_t* digest, char* out) {
  dovrik_hex_encode(digest, 64, out);
}

// The init function also tells the template which context to use; the length must belong to the
// same algorithm.
void dovrik_sha224_hex(const void* data, size_t len, char* out) {
  hash_to_hex(dovrik_sha224_init, 28, data, len, out);
}
void dovrik_sha256_hex(const void* data, size_t len, char* out) {
  hash_to_hex(dovrik_sha256_init, 32, data, len, out);
}
void dovrik_sha384_hex(const void* data, size_t len, char* out) {
  hash_to_hex(dovrik_sha384_init, 48, data, len, out);
}
void dovrik_sha512_hex(const void* data, size_t len, char* out) {
  hash_to_hex(dovrik_sha512_init, 64, data, len, out);
}
