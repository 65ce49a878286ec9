// The sponge over Keccak-f[1600]. Lane (x, y) is state[x + 5y]. A round reads one copy of the state
// and writes the other, row by row, so that only a row and the column parities need registers.
#include "crypto/hash/sha3.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/byte_order.h"
#include "base/hex.h"
#include "crypto/crypto_cpu.h"

namespace {

// The shift register runs on from round to round, seven steps in each; step j sets bit 2^j - 1. In
// round 0 it goes from 1 to 0x40, so only bit 0 is set. In round 1 it is odd at steps 1, 3 and 4
// (0x71, 0xb5, 0x1b), which gives 0x8082.
constexpr auto round_constants = [] {
  std::array<uint64_t, 24> constants{};
  uint8_t lfsr = 1;
  for (uint64_t& constant : constants)
    for (int j = 0; j < 7; j++, lfsr = uint8_t(lfsr << 1 ^ (lfsr & 0x80 ? 0x71 : 0)))
      constant |= uint64_t(lfsr & 1) << ((1 << j) - 1);
  return constants;
}();

// Indexed by the lane a value comes from, not the one it moves to.
constexpr int rotations[25] = {0,  1,  62, 28, 27, 36, 44, 6,  55, 20, 3,  10, 43,
                               25, 39, 41, 45, 15, 21, 8,  18, 2,  61, 56, 14};

// `in` and `out` must not overlap, since each row written draws on all five rows of `in`. Inlining
// is forced so that `all_rounds_x86` compiles this source for its own instruction set.
__attribute__((always_inline)) inline void round(const uint64_t* in, uint64_t* out,
                                                 uint64_t constant) {
  uint64_t parity[5], theta[5], row[5];
#pragma GCC unroll 5
  for (int x = 0; x < 5; x++) parity[x] = in[x] ^ in[x + 5] ^ in[x + 10] ^ in[x + 15] ^ in[x + 20];
#pragma GCC unroll 5
  for (int x = 0; x < 5; x++) theta[x] = parity[(x + 4) % 5] ^ std::rotl(parity[(x + 1) % 5], 1);
#pragma GCC unroll 5
  for (int y = 0; y < 5; y++) {
#pragma GCC unroll 5
    for (int x = 0; x < 5; x++) {
      // Lane (x, y) of the result comes from column x + 3y, modulo 5, and row x: for (1, 0) that
      // is lane 6, turned by 44 bits. Theta goes by the source column.
      const int from = (x + 3 * y) % 5 + 5 * x;
      row[x] = std::rotl(in[from] ^ theta[from % 5], rotations[from]);
    }
#pragma GCC unroll 5
    for (int x = 0; x < 5; x++) out[x + 5 * y] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
  }
  out[0] ^= constant;
}

// Two rounds a pass bring the result back into `state` without a copy, which needs an even number
// of rounds.
__attribute__((always_inline)) inline void all_rounds(uint64_t* state) {
  uint64_t other[25];
  for (int i = 0; i < 24; i += 2) {
    round(state, other, round_constants[i]);
    round(other, state, round_constants[i + 1]);
  }
}

#ifdef __x86_64__
// The same with "and not" and with rotations that keep their operand.
__attribute__((target("bmi,bmi2"))) void all_rounds_x86(uint64_t* state) {
  all_rounds(state);
}
#endif

void dovrik_keccak_f1600(dovrik_sha3_ctx_t* ctx) {
  ctx->pos = 0;
#ifdef __x86_64__
  if (DOVRIK_CRYPTO_CPU_HAS("bmi") && DOVRIK_CRYPTO_CPU_HAS("bmi2"))
    return all_rounds_x86(ctx->state);
#endif
  all_rounds(ctx->state);
}

// `strength` is half the capacity, in bytes: the length of a SHA-3 digest.
void start(dovrik_sha3_ctx_t* ctx, size_t strength) {
  *ctx = {{}, sizeof ctx->state - 2 * strength, 0, 0};
}

// Bytes fill a lane from its low end whatever the host's byte order: byte 10 goes to lane 1,
// shifted by 16.
void mix_byte(dovrik_sha3_ctx_t* ctx, size_t at, uint8_t byte) {
  ctx->state[at / 8] ^= uint64_t(byte) << at % 8 * 8;
}

// Input is XORed straight into the state, so a part block needs no buffer and splitting the data
// over calls changes nothing. At rate 136 and `pos` 130, 20 bytes go in as 6, a permutation, then
// 14.
void absorb(dovrik_sha3_ctx_t* ctx, const void* data, size_t len) {
  auto* p = static_cast<const uint8_t*>(data);
  while (len > 0) {
    size_t at = ctx->pos;
    const size_t end = at + std::min(len, ctx->rate - at);
    len -= end - at;
    while (at < end && at % 8) mix_byte(ctx, at++, *p++);
    for (; at + 8 <= end; at += 8, p += 8) ctx->state[at / 8] ^= dovrik_load_le64(p);
    while (at < end) mix_byte(ctx, at++, *p++);
    ctx->pos = end;
    // Permuting as soon as a block is full, which also resets `pos`, leaves `pad` room for its
    // first byte and lets each pass above take at least one.
    if (end == ctx->rate) dovrik_keccak_f1600(ctx);
  }
}

// With one byte left in the block both marks share it: 0x06 and 0x80 make 0x86. The permutation
// leaves `pos` at 0, where `squeeze` begins.
void pad(dovrik_sha3_ctx_t* ctx, uint8_t domain) {
  mix_byte(ctx, ctx->pos, domain);
  mix_byte(ctx, ctx->rate - 1, 0x80);
  dovrik_keccak_f1600(ctx);
}

void squeeze(dovrik_sha3_ctx_t* ctx, uint8_t* out, size_t len) {
  for (size_t n; len > 0; out += n, len -= n, ctx->pos += n) {
    // Permuting before a read, not after, spares a permutation when the output ends with the
    // block.
    if (ctx->pos == ctx->rate) dovrik_keccak_f1600(ctx);
    const uint64_t lane = ctx->state[ctx->pos / 8];
    // 28 bytes go out as three lanes and four single bytes. The rates are multiples of 8, so a
    // lane never crosses the block's end.
    n = len >= 8 && ctx->pos % 8 == 0 ? 8 : 1;
    if (n == 8)
      dovrik_store_le64(out, lane);
    else
      *out = uint8_t(lane >> ctx->pos % 8 * 8);
  }
}

// The suffix bits, lowest first, topped by the first padding bit. They keep SHA3-256 and SHAKE256
// apart, whose rates are equal.
constexpr uint8_t hash_domain = 0x06, shake_domain = 0x1f;

// All of `data` is absorbed before `out` is written, so the two may overlap.
void sponge(size_t strength, uint8_t domain, const void* data, size_t len, uint8_t* out,
            size_t out_len) {
  dovrik_sha3_ctx_t ctx;
  start(&ctx, strength);
  absorb(&ctx, data, len);
  pad(&ctx, domain);
  squeeze(&ctx, out, out_len);
}

}  // namespace

#define DEFINE_SHA3(bits)                                                                  \
  void dovrik_sha3_##bits##_init(dovrik_sha3_ctx_t* ctx) {                                 \
    start(ctx, bits / 8);                                                                  \
  }                                                                                        \
  void dovrik_sha3_##bits##_update(dovrik_sha3_ctx_t* ctx, const void* data, size_t len) { \
    absorb(ctx, data, len);                                                                \
  }                                                                                        \
  void dovrik_sha3_##bits##_final(dovrik_sha3_ctx_t* ctx, uint8_t* out) {                  \
    pad(ctx, hash_domain);                                                                 \
    squeeze(ctx, out, bits / 8);                                                           \
  }                                                                                        \
  void dovrik_sha3_##bits##_to_hex(const uint8_t* digest, char* out) {                     \
    dovrik_hex_encode(digest, bits / 8, out);                                              \
  }                                                                                        \
  void dovrik_sha3_##bits##_hex(const void* data, size_t len, char* out) {                 \
    uint8_t digest[bits / 8];                                                              \
    sponge(bits / 8, hash_domain, data, len, digest, bits / 8);                            \
    dovrik_sha3_##bits##_to_hex(digest, out);                                              \
  }

// Finalize must run once, between the last absorb and the first squeeze: it mixes in the padding.
#define DEFINE_SHAKE(bits)                                                                 \
  void dovrik_shake##bits##_init(dovrik_sha3_ctx_t* ctx) {                                 \
    start(ctx, bits / 8);                                                                  \
  }                                                                                        \
  void dovrik_shake##bits##_absorb(dovrik_sha3_ctx_t* ctx, const void* data, size_t len) { \
    absorb(ctx, data, len);                                                                \
  }                                                                                        \
  void dovrik_shake##bits##_finalize(dovrik_sha3_ctx_t* ctx) {                             \
    pad(ctx, shake_domain);                                                                \
    ctx->squeezing = 1;                                                                    \
  }                                                                                        \
  void dovrik_shake##bits##_squeeze(dovrik_sha3_ctx_t* ctx, uint8_t* out, size_t len) {    \
    squeeze(ctx, out, len);                                                                \
  }                                                                                        \
  void dovrik_shake##bits(const void* data, size_t len, uint8_t* out, size_t out_len) {    \
    sponge(bits / 8, shake_domain, data, len, out, out_len);                               \
  }

// The rate is 200 less twice the strength: 144, 136, 104 and 72 bytes for the hashes, 168 and 136
// for the SHAKEs.
DEFINE_SHA3(224)
DEFINE_SHA3(256)
DEFINE_SHA3(384)
DEFINE_SHA3(512)
DEFINE_SHAKE(128)
DEFINE_SHAKE(256)
