// Edwards points are in extended coordinates, whose addition holds for every pair. Scalars are cut
// into 64 signed digits; for the base point a table holds every digit's multiple at every place.
#include "crypto/pubkey/ed25519.h"

#include <algorithm>

#include "crypto/pubkey/field25519.h"
#include "crypto/pubkey/montgomery.h"
#include "crypto/sha2.h"

namespace {

using element_t = dovrik_field25519_t;
using bytes32_t = std::array<uint8_t, 32>;
using scalar_t = std::array<uint64_t, 4>;

constexpr element_t zero = {}, one = {{1}};
constexpr element_t curve_d = {
    {0x34dca135978a3, 0x1a8283b156ebd, 0x5e7a26001c029, 0x739c663a03cbb, 0x52036cee2b6ff}};
constexpr element_t root_of_minus_one = {
    {0x61b274a0ea0b0, 0xd5a5fc8f189d, 0x7ef5e9cbd0c60, 0x78595a6804c9e, 0x2b8324804fc1d}};
constexpr dovrik_montgomery_t<4, true> scalars{
    dovrik_limbs_from_hex<4>("1000000000000000000000000000000014def9dea2f79cd65812631a5cf5d3ed")};

scalar_t load(const uint8_t* in) {
  return {dovrik_load_le64(in), dovrik_load_le64(in + 8), dovrik_load_le64(in + 16),
          dovrik_load_le64(in + 24)};
}

// Clearing three bits makes k a multiple of 8, which cancels any part of small order in a peer's
// point. Bit 255 is cleared and bit 254 set, so k stays below 2^255, as digits() requires.
scalar_t clamped(const uint8_t* in) {
  scalar_t k = load(in);
  k[0] &= ~uint64_t(7);
  k[3] = k[3] << 2 >> 2 | uint64_t(1) << 62;
  return k;
}

// Stands for (x / z, y / z), with t = x * y / z.
struct point_t {
  element_t x, y, z, t;
};
constexpr point_t neutral = {zero, one, one, zero};

struct addend_t {  // a point, ready to be added
  element_t y_plus_x, y_minus_x, z2, t2d;
};
using multiples_t = std::array<addend_t, 8>;  // 1 to 8 times a point

addend_t prepare(const point_t& p) {
  return {p.y + p.x, p.y - p.x, p.z + p.z, (p.t + p.t) * curve_d};
}

point_t dovrik_ed25519_point_add(const point_t& p, const addend_t& q) {
  const element_t a = (p.y - p.x) * q.y_minus_x, b = (p.y + p.x) * q.y_plus_x;
  const element_t c = p.t * q.t2d, d = p.z * q.z2, e = b - a, f = d - c, g = d + c, h = b + a;
  return {e * f, g * h, f * g, e * h};
}

point_t times_16(point_t p) {
  for (int i = 0; i < 4; i++) {
    const element_t a = p.x.squared(), b = p.y.squared(), c = p.z.squared(), h = a + b;
    const element_t e = h - (p.x + p.y).squared(), g = a - b, f = c + c + g;
    p = {e * f, g * h, f * g, i == 3 ? e * h : zero};  // doubling does not read t
  }
  return p;
}

multiples_t multiples(point_t p) {
  multiples_t table = {prepare(p)};
  for (int i = 1; i < 8; i++) table[i] = prepare(p = dovrik_ed25519_point_add(p, table[0]));
  return table;
}

addend_t select(const multiples_t& table, int digit) {
  // For -3 the mask is all ones: the exclusive or gives 2, and subtracting the mask adds 1, for a
  // size of 3.
  const uint64_t negative = dovrik_secret_mask(digit < 0), size = (digit ^ negative) - negative;
  // The neutral point, which stays when the digit is 0. The loop reads every entry, so memory
  // access does not depend on the digit.
  addend_t r = {one, one, one + one, zero};
  for (uint64_t i = 0; i < 8; i++) {
    const uint64_t wanted = dovrik_secret_mask(size == i + 1);
    r.y_plus_x.take_if(table[i].y_plus_x, wanted);
    r.y_minus_x.take_if(table[i].y_minus_x, wanted);
    r.z2.take_if(table[i].z2, wanted);
    r.t2d.take_if(table[i].t2d, wanted);
  }
  // The negative of (x, y) is (-x, y): y + x and y - x trade places, and t changes sign.
  r.y_plus_x.swap_if(r.y_minus_x, negative);
  r.t2d.take_if(zero - r.t2d, negative);
  return r;
}

// Of a scalar below 2^255, in base 16, from -8 to 8.
std::array<int, 64> digits(const scalar_t& k) {
  std::array<int, 64> out;
  for (int i = 0, carry = 0; i < 64; i++) {
    const int digit = int(k[i / 16] >> i % 16 * 4 & 15) + carry;
    // From 8 up a digit loses 16 and carries 1: 0x29 gives 9 - 16 = -7, then 2 + 1 = 3, and 3 * 16
    // - 7 = 41. The top digit has nowhere to carry; below 2^255 it is at most 7 + 1 = 8, the end
    // of select()'s range.
    carry = i < 63 ? (digit + 8) >> 4 : 0;
    out[i] = digit - 16 * carry;
  }
  return out;
}

// y is below 2^255, so the top bit is free for the parity of x. Dividing by z gives equal points
// equal bytes.
bytes32_t encode(const point_t& p) {
  const element_t scale = p.z.inverse();
  bytes32_t out = (p.y * scale).bytes();
  out[31] |= uint8_t((p.x * scale).bytes()[0] << 7);
  return out;
}

bool decode(const uint8_t* in, point_t* p) {
  const element_t y = element_t::from_bytes(in), u = y * y - one, v = y * y * curve_d + one;
  // from_bytes() ignores the sign bit and accepts a y of p or more; comparing with the reduced
  // bytes refuses such a second spelling.
  bytes32_t canonical = y.bytes();
  canonical[31] |= in[31] & 0x80;
  if (!std::equal(canonical.begin(), canonical.end(), in)) return false;
  // The curve equation gives x^2 = u / v. If that is a square, v * x^2 is now u or -u, and the
  // root of -1 mends the latter.
  element_t x = u * (u * v).root_power();
  auto is_root = [&] { return (v * x.squared()).bytes() == u.bytes(); };
  if (!is_root()) x = x * root_of_minus_one;
  if (x.bytes()[0] % 2 != in[31] >> 7) x = zero - x;
  *p = {x, y, one, x * y};
  // is_root() sees x as it now stands, so this also refuses a y that has no x on the curve. *p has
  // been written even then.
  return is_root() && x.bytes()[0] % 2 == in[31] >> 7;  // there is no odd 0
}

// places[i] holds 1 to 8 times 16^i times the base point, in all 512 addends of 160 bytes.
struct base_table_t {
  multiples_t places[64];
  base_table_t() {
    bytes32_t encoded;  // y = 4/5
    encoded.fill(0x66);
    encoded[0] = 0x58;
    point_t p = neutral;
    decode(encoded.data(), &p);
    for (multiples_t& place : places) place = multiples(p), p = times_16(p);
  }
};

point_t base_times(const scalar_t& k) {
  static const base_table_t table;
  const auto d = digits(k);
  point_t sum = neutral;
  for (int i = 0; i < 64; i++) sum = dovrik_ed25519_point_add(sum, select(table.places[i], d[i]));
  return sum;
}

point_t dovrik_ed25519_scalar_mult(const scalar_t& k, const point_t& p) {
  const multiples_t table = multiples(p);
  const auto d = digits(k);
  point_t sum = neutral;
  // From the top digit down: 16 times the sum so far, plus the digit's multiple of p.
  for (int i = 63; i >= 0; i--) sum = dovrik_ed25519_point_add(times_16(sum), select(table, d[i]));
  return sum;
}

std::array<uint8_t, 64> hash(std::initializer_list<const uint8_t*> halves, const void* msg,
                             size_t len) {
  dovrik_sha512_ctx_t ctx;
  dovrik_sha512_init(&ctx);
  for (const uint8_t* half : halves) dovrik_sha512_update(&ctx, half, 32);
  dovrik_sha512_update(&ctx, msg, len);
  std::array<uint8_t, 64> digest;
  dovrik_sha512_final(&ctx, digest.data());
  return digest;
}

// Modulo the group's order. Entering Montgomery form multiplies by 2^256.
scalar_t reduce(const std::array<uint8_t, 64>& wide) {
  scalar_t low = load(&wide[0]), high = load(&wide[32]);
  // mul() divides by 2^256 and one() is 2^256, so this just brings low below the order, as add()
  // needs it.
  scalars.mul(low, low, scalars.one());
  scalars.enter(high, high);
  scalars.add(low, low, high);
  return low;
}

}  // namespace

int dovrik_x25519_shared(const uint8_t priv[32], const uint8_t peer[32], uint8_t out[32]) {
  if (!priv || !peer || !out) return DOVRIK_ERR_X25519_ARG;
  const scalar_t k = clamped(priv);
  const element_t u = element_t::from_bytes(peer);
  // The two points differ by the peer's throughout, which lets the ladder add them without knowing
  // y.
  element_t x2 = one, z2 = zero, x3 = u, z3 = one;
  uint64_t swapped = 0;  // the last bit is 0, so the ladder ends unswapped
  for (int t = 254; t >= 0; t--) {
    const uint64_t bit = dovrik_secret_mask(k[t / 64] >> t % 64 & 1);
    // Swaps only when this bit differs from the last, which undoes the former swap and makes the
    // new one in a single step.
    x2.swap_if(x3, swapped ^ bit);
    z2.swap_if(z3, swapped ^ bit);
    swapped = bit;
    const element_t a = x2 + z2, b = x2 - z2, aa = a.squared(), bb = b.squared(), e = aa - bb;
    const element_t da = (x3 - z3) * a, cb = (x3 + z3) * b;
    x3 = (da + cb).squared();
    z3 = (da - cb).squared() * u;
    x2 = aa * bb;
    z2 = e * (aa + e * element_t{{121665}});
  }
  memcpy(out, (x2 * z2.inverse()).bytes().data(), 32);
  return 0;
}

int dovrik_x25519_public_key(const uint8_t priv[32], uint8_t pub[32]) {
  static constexpr uint8_t base[32] = {9};
  return dovrik_x25519_shared(priv, base, pub);
}

int dovrik_ed25519_public_key(const uint8_t seed[32], uint8_t pub[32]) {
  if (!seed || !pub) return DOVRIK_ERR_ED25519_ARG;
  memcpy(pub, encode(base_times(clamped(hash({}, seed, 32).data()))).data(), 32);
  return 0;
}

int dovrik_ed25519_sign(const uint8_t seed[32], const void* msg, size_t msg_len, uint8_t sig[64]) {
  if (!seed || !msg || !sig) return DOVRIK_ERR_ED25519_ARG;
  const auto expanded = hash({}, seed, 32);
  // The second half of the hash and the message determine r, so signing needs no randomness.
  const scalar_t secret = clamped(&expanded[0]), r = reduce(hash({&expanded[32]}, msg, msg_len));
  const bytes32_t pub = encode(base_times(secret)), commitment = encode(base_times(r));
  scalar_t s = reduce(hash({commitment.data(), pub.data()}, msg, msg_len));
  // enter() multiplies by 2^256 and mul() divides it out again, so s becomes a plain product
  // although `secret` never enters Montgomery form.
  scalars.enter(s, s);
  scalars.mul(s, s, secret);
  scalars.add(s, s, r);
  memcpy(sig, commitment.data(), 32);
  for (int i = 0; i < 4; i++) dovrik_store_le64(sig + 32 + 8 * i, s[i]);
  return 0;
}

int dovrik_ed25519_verify(const uint8_t pub[32], const void* msg, size_t msg_len,
                          const uint8_t sig[64]) {
  if (!pub || !msg || !sig) return DOVRIK_ERR_ED25519_ARG;
  const scalar_t s = load(sig + 32), &order = scalars.modulus();
  point_t a;
  // Without the bound, s plus the order would be a second signature for the same message. Limbs
  // are lowest first, hence the reversed iterators.
  if (!std::lexicographical_compare(s.rbegin(), s.rend(), order.rbegin(), order.rend()) ||
      !decode(pub, &a))
    return DOVRIK_ERR_ED25519_VERIFY;
  const point_t minus_a = {zero - a.x, a.y, a.z, zero - a.t};
  const point_t product =
      dovrik_ed25519_scalar_mult(reduce(hash({sig, pub}, msg, msg_len)), minus_a);
  // Solves the equation for R and compares bytes, so the R in the signature is never decoded and
  // only its canonical encoding matches.
  const bytes32_t commitment = encode(dovrik_ed25519_point_add(base_times(s), prepare(product)));
  return memcmp(commitment.data(), sig, 32) == 0 ? 0 : DOVRIK_ERR_ED25519_VERIFY;
}
