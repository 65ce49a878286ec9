// The portable cipher. A column of the state is one little-endian word; SubBytes and MixColumns of
// one byte are one look-up in a table that the compiler derives from the field's arithmetic. The
// look-ups depend on the key, so this path is not constant-time.
#include "crypto/cipher/aes_engine.h"

#include <array>
#include <bit>
#include <cstring>

#include "base/byte_order.h"

namespace {

// Multiplies in GF(2^8) by shift and add: `a` doubles once for each bit of `b` and is added where
// that bit is set. A bit shifted out at the top comes back as 0x1b, so 0x80 times 2 is 0x1b.
constexpr uint8_t field_multiply(uint8_t a, uint8_t b) {
  uint8_t product = 0;
  for (; b; b >>= 1, a = uint8_t(a << 1 ^ (a & 0x80 ? 0x1b : 0)))
    if (b & 1) product ^= a;
  return product;
}

using box_t = std::array<uint8_t, 256>;

constexpr box_t sbox = [] {
  // Zero has no inverse and the loop below never reaches it, so its entry is set here.
  box_t box{0x63};
  // 3 generates the field and 0xf6 is its inverse, so `inverse` stays the inverse of `x`.
  uint8_t x = 1, inverse = 1;
  for (int i = 0; i < 255; i++, x = field_multiply(x, 3), inverse = field_multiply(inverse, 0xf6)) {
    box[x] = 0x63;
    // The affine step adds the inverse to itself rotated by 1 to 4 bits. For x = 1 that gives
    // 0x1f, and with 0x63 the entry 0x7c.
    for (int by = 0; by < 5; by++) box[x] ^= std::rotl(inverse, by);
  }
  return box;
}();

constexpr box_t inverse_sbox = [] {
  box_t box{};
  for (int x = 0; x < 256; x++) box[sbox[x]] = uint8_t(x);
  return box;
}();

struct direction_t {
  box_t box;
  std::array<uint32_t, 256> mixed;  // what a byte in row 0 adds to its column
  int shift;                        // row r of a column comes from `r * shift` columns further on
};

// Packs the four products of one substituted byte into a word, row 0 lowest. In the forward table,
// byte 0 becomes 0x63 and its entry 0xa56363c6.
constexpr direction_t make_direction(const box_t& box, std::array<uint8_t, 4> factors, int shift) {
  direction_t direction{box, {}, shift};
  for (int x = 0; x < 256; x++)
    for (int row = 0; row < 4; row++)
      direction.mixed[x] |= uint32_t(field_multiply(box[x], factors[row])) << 8 * row;
  return direction;
}
constexpr direction_t forward = make_direction(sbox, {2, 1, 1, 3}, 1);
// Decryption shifts the rows the other way: three columns further on, modulo 4, is one column
// back.
constexpr direction_t backward = make_direction(inverse_sbox, {14, 9, 13, 11}, 3);

using block_t = std::array<uint32_t, 4>;

block_t load(const uint8_t* p) {
  return {dovrik_load_le32(p), dovrik_load_le32(p + 4), dovrik_load_le32(p + 8),
          dovrik_load_le32(p + 12)};
}

void store(uint8_t* p, const block_t& block) {
  for (int i = 0; i < 4; i++) dovrik_store_le32(p + 4 * i, block[i]);
}

block_t operator^(const block_t& a, const block_t& b) {
  return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]};
}

// The mixing matrix is circulant, so the table for row 0 serves the other rows once its word is
// rotated by 8 bits per row. The last round has no mixing: there the rotation just puts the plain
// substituted byte in its row.
template <const direction_t& direction, bool last>
block_t round(const block_t& state, const uint8_t* key) {
  block_t next = load(key);
#pragma GCC unroll 16
  for (int i = 0; i < 16; i++) {
    const int column = i / 4, row = i % 4;
    const uint8_t byte = state[(column + row * direction.shift) % 4] >> 8 * row;
    next[column] ^= std::rotl(last ? direction.box[byte] : direction.mixed[byte], 8 * row);
  }
  return next;
}

template <const direction_t& direction>
block_t cipher(const uint8_t (*keys)[16], int rounds, block_t state) {
  state = state ^ load(keys[0]);
  for (int i = 1; i < rounds; i++) state = round<direction, false>(state, keys[i]);
  return round<direction, true>(state, keys[rounds]);
}

void cbc_encrypt(const dovrik_aes_ctx_t& ctx, const uint8_t* iv, const uint8_t* in, uint8_t* out,
                 size_t blocks) {
  for (block_t chain = load(iv); blocks > 0; blocks--, in += 16, out += 16) {
    chain = cipher<forward>(ctx.round_keys, ctx.rounds, load(in) ^ chain);
    store(out, chain);
  }
}

void cbc_decrypt(const dovrik_aes_ctx_t& ctx, const uint8_t* iv, const uint8_t* in, uint8_t* out,
                 size_t blocks) {
  for (block_t chain = load(iv); blocks > 0; blocks--, in += 16, out += 16) {
    // Kept before the store, because with `in` equal to `out` the store destroys the ciphertext
    // that the next block needs.
    const block_t block = load(in);
    store(out, cipher<backward>(ctx.inverse_keys, ctx.rounds, block) ^ chain);
    chain = block;
  }
}

void ctr(const dovrik_aes_ctx_t& ctx, const uint8_t* start, const uint8_t* in, uint8_t* out,
         size_t blocks) {
  for (block_t counter = load(start); blocks > 0; blocks--, in += 16, out += 16) {
    store(out, cipher<forward>(ctx.round_keys, ctx.rounds, counter) ^ load(in));
    // The count is big-endian in a word loaded as little-endian, hence the two swaps. The sum
    // wraps within this word and never carries into the other twelve bytes.
    counter[3] = __builtin_bswap32(__builtin_bswap32(counter[3]) + 1);
  }
}

uint32_t substitute(uint32_t word) {
  uint32_t result = 0;
  for (int at = 0; at < 32; at += 8) result |= uint32_t(sbox[uint8_t(word >> at)]) << at;
  return result;
}

// `backward.mixed` applies the inverse S-box first. Looking up sbox[byte] cancels that and leaves
// InvMixColumns alone.
uint32_t unmix(uint32_t column) {
  uint32_t result = 0;
  for (int at = 0; at < 32; at += 8)
    result ^= std::rotl(backward.mixed[sbox[uint8_t(column >> at)]], at);
  return result;
}

}  // namespace

const dovrik_aes_engine_t dovrik_aes_portable_engine = {cbc_encrypt, cbc_decrypt, ctr, substitute,
                                                        unmix};

void dovrik_aes_expand_key(const dovrik_aes_engine_t& engine, dovrik_aes_ctx_t* ctx,
                           const uint8_t* key) {
  // 10, 12 and 14 rounds give 4, 6 and 8 key words.
  const int rounds = ctx->rounds, key_words = rounds - 6;
  auto word_at = [&](int i) { return &ctx->round_keys[i / 4][i % 4 * 4]; };
  memcpy(ctx->round_keys, key, 4 * key_words);
  uint32_t word = dovrik_load_le32(word_at(key_words - 1));
  uint8_t constant = 1;
  for (int i = key_words, phase = 0; i < 4 * (rounds + 1); i++) {
    if (phase == 0) {
      // In a little-endian word, rotating right by 8 moves the first byte to the end, and the
      // constant lands in the first byte.
      word = engine.substitute(std::rotr(word, 8)) ^ constant;
      constant = field_multiply(constant, 2);
    } else if (key_words == 8 && phase == 4) {
      word = engine.substitute(word);
    }
    // `word` still holds the previous word, changed or not, so this line completes the recurrence
    // for all phases.
    word ^= dovrik_load_le32(word_at(i - key_words));
    dovrik_store_le32(word_at(i), word);
    if (++phase == key_words) phase = 0;
  }
  if (ctx->encrypt) return;
  // The decryption rounds run backwards, so the keys are stored in reverse. Since those rounds mix
  // before adding the key, the inner keys must be unmixed as well; the first and last meet no
  // mixing and stay as they are.
  for (int i = 0; i <= rounds; i++) {
    block_t round_key = load(ctx->round_keys[rounds - i]);
    if (i > 0 && i < rounds)
      for (uint32_t& column : round_key) column = engine.unmix(column);
    store(ctx->inverse_keys[i], round_key);
  }
}
