/*
 * Computes MD5 over data that may arrive in pieces of varied size. Update gathers bytes in the
 * context's buffer and folds each full block into the state through transform; final pads, appends
 * the length and writes the state out. The padding goes through update as well, so a context needs
 * init again after final.
 */
#include "pdf/file/pdf_md5.h"

#include <bit>

#include "base/byte_order.h"

namespace {

constexpr uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

void dovrik_md5_init(dovrik_md5_ctx_t* ctx) {
  *ctx = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, 0, {}};
}

void dovrik_md5_transform(dovrik_md5_ctx_t* ctx, const uint8_t block[64]) {
  uint32_t a = ctx->state[0], b = ctx->state[1], c = ctx->state[2], d = ctx->state[3];
  for (int i = 0; i < 64; i++) {
    const int round = i / 16;
    const uint32_t mixed[4] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
    // These indexes run past 15 and are wrapped at the load above: in step 17, 5 * 17 + 1 = 86
    // picks word 6.
    const int word[4] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
    const uint32_t sum =
        a + mixed[round] + sines[i] + dovrik_load_le32(block + word[round] % 16 * 4);
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, shifts[round][i % 4]);
  }
  ctx->state[0] += a;
  ctx->state[1] += b;
  ctx->state[2] += c;
  ctx->state[3] += d;
}

void dovrik_md5_update(dovrik_md5_ctx_t* ctx, const void* data, size_t len) {
  for (size_t i = 0; i < len; i++) {
    ctx->buffer[ctx->count / 8 % 64] = static_cast<const uint8_t*>(data)[i];
    // The count is in bits, so 512 is one full block, and the next byte lands at 0 again.
    if ((ctx->count += 8) % 512 == 0) dovrik_md5_transform(ctx, ctx->buffer);
  }
}

void dovrik_md5_final(dovrik_md5_ctx_t* ctx, uint8_t out[16]) {
  static constexpr uint8_t padding[64] = {0x80};
  uint8_t length[8];
  // Taken before the padding, which update would count too.
  dovrik_store_le64(length, ctx->count);
  // Fills up to 56 bytes modulo 64, leaving 8 for the length. After 3 bytes it adds 1 + 116 % 64 =
  // 53; after 56 it adds 64, as at least the 0x80 must go in.
  dovrik_md5_update(ctx, padding, 1 + (119 - ctx->count / 8 % 64) % 64);
  dovrik_md5_update(ctx, length, sizeof length);
  for (int i = 0; i < 4; i++) dovrik_store_le32(out + 4 * i, ctx->state[i]);
}
