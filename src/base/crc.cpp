#include "base/crc.h"

#include <array>

#include "base/byte_order.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace {

// Polynomials: the first four bit-reversed, as their registers shift right.
constexpr uint32_t poly_ibm = 0xA001;
constexpr uint32_t poly_x25 = 0x8408;
constexpr uint32_t poly_ieee = 0xEDB88320;
constexpr uint32_t poly_castagnoli = 0x82F63B78;
constexpr uint64_t poly_ecma = 0x42F0E1EBA9EA3693;
constexpr uint64_t poly_xz = 0xC96C5795D7870F42;             // ECMA's, bit-reversed
constexpr uint64_t poly_bzip2 = uint64_t{0x04C11DB7} << 32;  // works in the register's upper half

template <class T>
constexpr T shift_right(T reg, T poly) {
  return (reg >> 1) ^ (reg & 1 ? poly : 0);
}

constexpr uint64_t shift_left(uint64_t reg, uint64_t poly) {
  return (reg << 1) ^ (reg >> 63 ? poly : 0);
}

// tables[k][i] is what byte i does to the register after k further zero bytes: eight bytes then
// need eight independent look-ups.
template <class T>
using tables_t = std::array<std::array<T, 256>, 8>;

template <auto poly>
constexpr auto make_reflected() {
  tables_t<decltype(poly)> t{};
  for (uint32_t i = 0; i < 256; i++) {
    t[0][i] = i;
    for (int bit = 0; bit < 8; bit++) t[0][i] = shift_right(t[0][i], poly);
  }
  for (size_t k = 1; k < 8; k++)
    for (size_t i = 0; i < 256; i++) t[k][i] = (t[k - 1][i] >> 8) ^ t[0][t[k - 1][i] & 0xFF];
  return t;
}

constexpr tables_t<uint64_t> make_forward(uint64_t poly) {
  tables_t<uint64_t> t{};
  for (uint64_t i = 0; i < 256; i++) {
    t[0][i] = i << 56;
    for (int bit = 0; bit < 8; bit++) t[0][i] = shift_left(t[0][i], poly);
  }
  for (size_t k = 1; k < 8; k++)
    for (size_t i = 0; i < 256; i++) t[k][i] = (t[k - 1][i] << 8) ^ t[0][t[k - 1][i] >> 56];
  return t;
}

template <auto poly>
constexpr auto reflected = make_reflected<poly>();
template <uint64_t poly>
constexpr tables_t<uint64_t> forward = make_forward(poly);

template <class T>
uint64_t look_up(const tables_t<T>& t, uint64_t word) {
  return t[7][word & 0xFF] ^ t[6][word >> 8 & 0xFF] ^ t[5][word >> 16 & 0xFF] ^
         t[4][word >> 24 & 0xFF] ^ t[3][word >> 32 & 0xFF] ^ t[2][word >> 40 & 0xFF] ^
         t[1][word >> 48 & 0xFF] ^ t[0][word >> 56];
}

template <auto poly, class T = decltype(poly)>
T update_with_tables(decltype(poly) reg, const void* data, size_t len) {
  const auto* p = static_cast<const unsigned char*>(data);
  const auto& t = reflected<poly>;
  for (; len >= 8; len -= 8, p += 8) reg = static_cast<T>(look_up(t, dovrik_load_le64(p) ^ reg));
  for (; len > 0; len--) reg = (reg >> 8) ^ t[0][(reg ^ *p++) & 0xFF];
  return reg;
}

#if defined(__x86_64__)

constexpr size_t fold_minimum = 64;

// x^n modulo the polynomial, placed as carry-less multiplication of reversed bits wants it.
constexpr long long power(uint32_t poly, int n) {
  uint32_t reg = 0x80000000;
  while (n-- > 0) reg = shift_right(reg, poly);
  return static_cast<long long>(reg) << 1;
}
constexpr long long power(uint64_t poly, int n) {
  uint64_t reg = uint64_t{1} << 63;
  for (n += 31; n > 0; n--) reg = shift_right(reg, poly);
  return static_cast<long long>(reg);
}

// Moves a remainder `distance` bits ahead and adds the data found there.
[[gnu::target("pclmul")]] inline __m128i fold(__m128i remainder, __m128i factors, __m128i data) {
  return _mm_xor_si128(data, _mm_xor_si128(_mm_clmulepi64_si128(remainder, factors, 0x00),
                                           _mm_clmulepi64_si128(remainder, factors, 0x11)));
}

// Folds all whole 16-byte pieces into one, which has the same checksum, and leaves the rest to the
// tables. Needs fold_minimum bytes.
template <auto poly>
[[gnu::target("pclmul")]] auto update_with_folding(decltype(poly) reg, const void* data,
                                                   size_t len) {
  const auto* p = static_cast<const unsigned char*>(data);
  const auto load = [](const unsigned char* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  };
  constexpr __m128i by_64 = {power(poly, 512 + 32), power(poly, 512 - 32)};
  constexpr __m128i by_16 = {power(poly, 128 + 32), power(poly, 128 - 32)};

  __m128i a = _mm_xor_si128(load(p), _mm_cvtsi64_si128(static_cast<long long>(reg)));
  __m128i b = load(p + 16), c = load(p + 32), d = load(p + 48);
  for (p += 64, len -= 64; len >= 64; p += 64, len -= 64) {
    a = fold(a, by_64, load(p));
    b = fold(b, by_64, load(p + 16));
    c = fold(c, by_64, load(p + 32));
    d = fold(d, by_64, load(p + 48));
  }
  a = fold(fold(fold(a, by_16, b), by_16, c), by_16, d);
  for (; len >= 16; p += 16, len -= 16) a = fold(a, by_16, load(p));

  unsigned char folded[16];
  _mm_storeu_si128(reinterpret_cast<__m128i*>(folded), a);
  return update_with_tables<poly>(update_with_tables<poly>(0, folded, sizeof folded), p, len);
}

#endif

template <auto poly>
auto update(decltype(poly) reg, const void* data, size_t len) {
#if defined(__x86_64__)
  if (len >= fold_minimum && __builtin_cpu_supports("pclmul"))
    return update_with_folding<poly>(reg, data, len);
#endif
  return update_with_tables<poly>(reg, data, len);
}

template <uint64_t poly>
uint64_t update_forward(uint64_t reg, const void* data, size_t len) {
  const auto& t = forward<poly>;
  const auto* p = static_cast<const unsigned char*>(data);
  for (; len >= 8; len -= 8, p += 8) reg = look_up(t, dovrik_load_le64(p) ^ __builtin_bswap64(reg));
  for (; len > 0; len--) reg = (reg << 8) ^ t[0][(reg >> 56) ^ *p++];
  return reg;
}

uint64_t update_bitwise(uint64_t reg, uint64_t poly, const void* data, size_t len) {
  const auto* p = static_cast<const unsigned char*>(data);
  for (; len > 0; len--) {
    reg ^= uint64_t{*p++} << 56;
    for (int bit = 0; bit < 8; bit++) reg = shift_left(reg, poly);
  }
  return reg;
}

uint32_t reversed(uint32_t poly, int bits) {
  uint32_t result = 0;
  for (int i = 0; i < bits; i++) result |= (poly >> i & 1) << (bits - 1 - i);
  return result;
}

}  // namespace

uint16_t dovrik_crc16_ibm(uint16_t crc, const void* data, size_t len) {
  return data ? update_with_tables<poly_ibm>(crc, data, len) : crc;
}

uint16_t dovrik_crc16_x25(uint16_t crc, const void* data, size_t len) {
  return data ? ~update_with_tables<poly_x25>(crc, data, len) : crc;
}

uint32_t dovrik_crc32(uint32_t reg, const void* data, size_t len) {
  return data ? ~update<poly_ieee>(reg, data, len) : reg;
}

uint32_t dovrik_crc32c(uint32_t reg, const void* data, size_t len) {
  return data ? ~update<poly_castagnoli>(reg, data, len) : reg;
}

uint64_t dovrik_crc64(uint64_t reg, const void* data, size_t len) {
  return data ? update_forward<poly_ecma>(reg, data, len) : reg;
}

uint32_t dovrik_crc32_bzip2(uint32_t crc, const void* data, size_t len) {
  return data ? ~update_forward<poly_bzip2>(uint64_t{~crc} << 32, data, len) >> 32 : crc;
}

uint64_t dovrik_crc64_xz(uint64_t crc, const void* data, size_t len) {
  return data ? ~update<poly_xz>(~crc, data, len) : crc;
}

void dovrik_crc16_init(dovrik_crc16_ctx_t* ctx, uint16_t poly, uint16_t init, uint16_t xorout) {
  if (ctx) *ctx = {init, static_cast<uint16_t>(reversed(poly, 16)), xorout};
}

void dovrik_crc16_update(dovrik_crc16_ctx_t* ctx, const void* data, size_t len) {
  if (!ctx || !data) return;
  if (ctx->poly == poly_ibm)
    ctx->reg = update_with_tables<poly_ibm>(ctx->reg, data, len);
  else if (ctx->poly == poly_x25)
    ctx->reg = update_with_tables<poly_x25>(ctx->reg, data, len);
}

uint16_t dovrik_crc16_final(const dovrik_crc16_ctx_t* ctx) {
  return ctx ? ctx->reg ^ ctx->xorout : 0;
}

void dovrik_crc32_init(dovrik_crc32_ctx_t* ctx, uint32_t poly, uint32_t init, uint32_t xorout) {
  if (ctx) *ctx = {init, reversed(poly, 32), xorout};
}

void dovrik_crc32_update(dovrik_crc32_ctx_t* ctx, const void* data, size_t len) {
  if (!ctx || !data) return;
  if (ctx->poly == poly_ieee)
    ctx->reg = update<poly_ieee>(ctx->reg, data, len);
  else if (ctx->poly == poly_castagnoli)
    ctx->reg = update<poly_castagnoli>(ctx->reg, data, len);
}

uint32_t dovrik_crc32_final(const dovrik_crc32_ctx_t* ctx) {
  return ctx ? ctx->reg ^ ctx->xorout : 0;
}

void dovrik_crc64_init(dovrik_crc64_ctx_t* ctx, uint64_t poly, uint64_t init, uint64_t xorout) {
  if (ctx) *ctx = {init, poly, xorout};
}

void dovrik_crc64_update(dovrik_crc64_ctx_t* ctx, const void* data, size_t len) {
  if (!ctx || !data) return;
  ctx->reg = ctx->poly == poly_ecma ? update_forward<poly_ecma>(ctx->reg, data, len)
                                    : update_bitwise(ctx->reg, ctx->poly, data, len);
}

uint64_t dovrik_crc64_final(const dovrik_crc64_ctx_t* ctx) {
  return ctx ? ctx->reg ^ ctx->xorout : 0;
}
