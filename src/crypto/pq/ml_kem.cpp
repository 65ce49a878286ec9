// Names follow FIPS 203. The matrix is never stored: each entry is sampled where it is used.
#include "crypto/pq/ml_kem.h"

#include <cstring>

#include "base/random.h"
#include "crypto/pq/lattice.h"
#include "crypto/pq/shake_stream.h"
#include "crypto/secret.h"

namespace {

constexpr int q = 3329, max_k = 4;
// 256 coefficients of 12 bits make 384 bytes; the longest ciphertext is that of the last level.
constexpr size_t poly_bytes = 384, max_ct_len = 1568;
using ring = dovrik_lattice_ring_t<int16_t, q, 17, 7>;
using poly_t = ring::poly_t;
using params_t = dovrik_ml_kem_params_t;

// The lengths follow from the first columns: 384k + 32, 768k + 96 and 32(k * du + dv). For k = 3
// that gives 1184, 2400 and 32 * 34 = 1088.
constexpr params_t levels[] = {
    {2, 3, 2, 10, 4, 800, 1632, 768},
    {3, 2, 2, 10, 4, 1184, 2400, 1088},
    {4, 2, 2, 11, 5, 1568, 3168, 1568},
};

void hash_h(const uint8_t* data, size_t len, uint8_t out[32]) {
  dovrik_sha3_ctx_t ctx;
  dovrik_sha3_256_init(&ctx);
  dovrik_sha3_256_update(&ctx, data, len);
  dovrik_sha3_256_final(&ctx, out);
}

void hash_g(const uint8_t first[32], const uint8_t* second, size_t second_len, uint8_t out[64]) {
  dovrik_sha3_ctx_t ctx;
  dovrik_sha3_512_init(&ctx);
  dovrik_sha3_512_update(&ctx, first, 32);
  dovrik_sha3_512_update(&ctx, second, second_len);
  dovrik_sha3_512_final(&ctx, out);
}

// Candidates of 12 bits from q up are dropped, not reduced, to keep the entries uniform. The
// second of a pair may come when the polynomial is full, hence the test of `n`. The entry counts
// as already transformed.
poly_t matrix_entry(const uint8_t* rho, int row, int column) {
  const uint8_t place[] = {uint8_t(column), uint8_t(row)};
  dovrik_shake_stream_t stream(128, {{rho, 32}, place});
  poly_t a;
  for (int n = 0; n < 256;) {
    const uint64_t pair = stream.number(3);
    for (const uint64_t candidate : {pair & 0xfff, pair >> 12})
      if (candidate < q && n < 256) a[n++] = int16_t(candidate);
  }
  return a;
}

// The counter sets apart the draws from one seed, so no two of them may share a value.
poly_t noise(const uint8_t* seed, int counter, int eta) {
  uint8_t bytes[64 * 3];
  const uint8_t suffix[] = {uint8_t(counter)};
  dovrik_shake256_parts({{seed, 32}, suffix}, bytes, 64 * eta);
  poly_t a;
  dovrik_ml_kem_cbd(a.data(), bytes, eta);
  return a;
}

poly_t transformed(poly_t a) {
  ring::ntt(a.data());
  return a;
}

void add(poly_t& sum, const poly_t& a) {
  ring::add(sum.data(), sum.data(), a.data());
}

// A transformed polynomial is 128 residues of degree one, modulo X^2 - gamma.
void add_product(poly_t& sum, const poly_t& a, const poly_t& b) {
  for (int i = 0; i < 256; i += 2) {
    // Neighbouring pairs share a root with opposite signs: i = 0 and 2 use plus and minus
    // `zetas[64]`, i = 4 goes on to `zetas[65]`. `gamma` is 64 bits wide because the triple
    // product outgrows 32.
    const int64_t zeta = ring::zetas[64 + i / 4], gamma = i % 4 ? -zeta : zeta;
    sum[i] = ring::reduce(sum[i] + a[i] * b[i] + a[i + 1] * b[i + 1] * gamma);
    sum[i + 1] = ring::reduce(sum[i + 1] + a[i] * b[i + 1] + a[i + 1] * b[i]);
  }
}

void encode(uint8_t* vector, int index, const poly_t& a) {
  dovrik_lattice_pack(vector + index * poly_bytes, 12, [&](int i) { return a[i]; });
}

// Values up to 4095 can come out; they are not reduced here, which lets encapsulation detect them.
poly_t decode(const uint8_t* vector, int index) {
  poly_t a;
  dovrik_lattice_unpack(vector + index * poly_bytes, 12,
                        [&](int i, int32_t value) { a[i] = int16_t(value); });
  return a;
}

uint8_t* compress(uint8_t* out, const poly_t& a, int d) {
  return dovrik_lattice_pack(out, d, [&](int i) { return dovrik_ml_kem_compress(a[i], d); });
}

poly_t decompress(const uint8_t* in, int d) {
  poly_t a;
  dovrik_lattice_unpack(in, d,
                        [&](int i, int32_t y) { a[i] = dovrik_ml_kem_decompress(uint16_t(y), d); });
  return a;
}

// The output depends on nothing but the arguments; decapsulation relies on this when it encrypts
// again to compare.
void encrypt(const params_t& p, const uint8_t* pk, const uint8_t* m, const uint8_t* coins,
             uint8_t* ct) {
  const uint8_t* rho = pk + p.k * poly_bytes;
  poly_t y[max_k], v{};
  for (int i = 0; i < p.k; i++) y[i] = transformed(noise(coins, i, p.eta1));
  for (int i = 0; i < p.k; i++) {
    poly_t u{};
    // Row and column are swapped against key generation, which gives the transposed matrix.
    for (int j = 0; j < p.k; j++) add_product(u, matrix_entry(rho, j, i), y[j]);
    ring::inverse_ntt(u.data());
    // This noise was never transformed, so it can be added only after the inverse transform. Its
    // counters follow those of `y`, and 2k is left for `v`.
    add(u, noise(coins, p.k + i, p.eta2));
    ct = compress(ct, u, p.du);
    add_product(v, decode(pk, i), y[i]);
  }
  ring::inverse_ntt(v.data());
  add(v, noise(coins, 2 * p.k, p.eta2));
  // A message bit of 1 becomes 1665, about q / 2, and 0 stays 0, so that small noise can be
  // rounded away.
  add(v, decompress(m, 1));
  compress(ct, v, p.dv);
}

void decrypt(const params_t& p, const uint8_t* sk, const uint8_t* ct, uint8_t* m) {
  poly_t w{};
  for (int i = 0; i < p.k; i++, ct += 32 * p.du)
    add_product(w, decode(sk, i), transformed(decompress(ct, p.du)));
  ring::inverse_ntt(w.data());
  // The loop has moved `ct` on to the last polynomial. Subtracting the product leaves the message
  // plus noise.
  ring::sub(w.data(), decompress(ct, p.dv).data(), w.data());
  // Rounding to one bit removes the noise: 1765 gives 1, while 100 and 3300 give 0, as values near
  // q wrap round.
  compress(m, w, 1);
}

}  // namespace

const params_t* dovrik_ml_kem_get_params(unsigned level) {
  return level < std::size(levels) ? &levels[level] : nullptr;
}

int dovrik_ml_kem_keygen_internal(unsigned level, const uint8_t d[32], const uint8_t z[32],
                                  uint8_t* pk, uint8_t* sk) {
  const params_t* p = dovrik_ml_kem_get_params(level);
  if (!p || !d || !z || !pk || !sk) return DOVRIK_ERR_ML_KEM;
  uint8_t seeds[64];
  const uint8_t k = uint8_t(p->k), *rho = seeds, *sigma = seeds + 32;
  // Hashing k along with the seed gives each level different keys from the same `d`.
  hash_g(d, &k, 1, seeds);
  poly_t s[max_k];
  for (int i = 0; i < k; i++) s[i] = transformed(noise(sigma, i, p->eta1));
  for (int i = 0; i < k; i++) {
    // `t` starts as the noise and the products are added to it, all in transformed form.
    poly_t t = transformed(noise(sigma, k + i, p->eta1));
    for (int j = 0; j < k; j++) add_product(t, matrix_entry(rho, i, j), s[j]);
    encode(pk, i, t);
    encode(sk, i, s[i]);
  }
  memcpy(pk + k * poly_bytes, rho, 32);
  // The secret key holds, in order, the secret vector, the public key, its hash and `z`.
  // Decapsulation finds them by these offsets.
  memcpy(sk + k * poly_bytes, pk, p->pk_len);
  hash_h(pk, p->pk_len, sk + p->sk_len - 64);
  memcpy(sk + p->sk_len - 32, z, 32);
  return 0;
}

int dovrik_ml_kem_keygen(unsigned level, uint8_t* pk, uint8_t* sk) {
  uint8_t seeds[64];
  if (dovrik_random_strong(seeds, sizeof seeds) != 0) return DOVRIK_ERR_ML_KEM;
  return dovrik_ml_kem_keygen_internal(level, seeds, seeds + 32, pk, sk);
}

int dovrik_ml_kem_encaps_internal(unsigned level, const uint8_t* pk, const uint8_t m[32],
                                  uint8_t* ct, uint8_t* ss) {
  const params_t* p = dovrik_ml_kem_get_params(level);
  if (!p || !pk || !m || !ct || !ss) return DOVRIK_ERR_ML_KEM;
  // Refuses a public key with a coefficient outside [0, q), before anything is written.
  for (int i = 0; i < p->k; i++)
    for (const int16_t coefficient : decode(pk, i))
      if (coefficient >= q) return DOVRIK_ERR_ML_KEM;
  uint8_t h[32], secret_and_coins[64];
  hash_h(pk, p->pk_len, h);
  // The key's hash goes in with `m`, so both the shared secret and the coins depend on the public
  // key.
  hash_g(m, h, 32, secret_and_coins);
  encrypt(*p, pk, m, secret_and_coins + 32, ct);
  memcpy(ss, secret_and_coins, 32);
  return 0;
}

int dovrik_ml_kem_encaps(unsigned level, const uint8_t* pk, uint8_t* ct, uint8_t* ss) {
  uint8_t m[32];
  if (dovrik_random_strong(m, sizeof m) != 0) return DOVRIK_ERR_ML_KEM;
  return dovrik_ml_kem_encaps_internal(level, pk, m, ct, ss);
}

int dovrik_ml_kem_decaps(unsigned level, const uint8_t* ct, const uint8_t* sk, uint8_t* ss) {
  const params_t* p = dovrik_ml_kem_get_params(level);
  if (!p || !ct || !sk || !ss) return DOVRIK_ERR_ML_KEM;
  const uint8_t *pk = sk + p->k * poly_bytes, *stored_h = pk + p->pk_len, *z = stored_h + 32;
  uint8_t h[32], m[32], secret_and_coins[64], again[max_ct_len], rejection[32];
  hash_h(pk, p->pk_len, h);
  // Catches a key whose public part and stored hash disagree; the secret vector and `z` are not
  // covered.
  if (memcmp(h, stored_h, 32) != 0) return DOVRIK_ERR_ML_KEM;
  decrypt(*p, sk, ct, m);
  hash_g(m, h, 32, secret_and_coins);
  encrypt(*p, pk, m, secret_and_coins + 32, again);
  // Computed whether or not the ciphertext matches. The mask then picks between the two secrets
  // without a branch, and the result is 0 either way, so the caller isn't told which one it got.
  dovrik_shake256_parts({{z, 32}, {ct, p->ct_len}}, rejection, 32);
  const uint64_t genuine = dovrik_secret_mask(dovrik_secret_equal(ct, again, p->ct_len));
  for (int i = 0; i < 32; i++)
    ss[i] = uint8_t((secret_and_coins[i] & genuine) | (rejection[i] & ~genuine));
  return 0;
}

void dovrik_ml_kem_poly_add(int16_t out[256], const int16_t a[256], const int16_t b[256]) {
  ring::add(out, a, b);
}

void dovrik_ml_kem_poly_sub(int16_t out[256], const int16_t a[256], const int16_t b[256]) {
  ring::sub(out, a, b);
}

void dovrik_ml_kem_ntt(int16_t poly[256]) {
  ring::ntt(poly);
}

void dovrik_ml_kem_invntt(int16_t poly[256]) {
  // 2^16 is 2285 modulo q, so this after `dovrik_ml_kem_ntt` doesn't give back the input but 2285
  // times it.
  ring::inverse_ntt(poly, 1 << 16);
}

// Each coefficient is the number of ones in its low `eta` bits less that in the next `eta`: with
// eta 2, the bits 0111 give 2 - 1 = 1. Negative values stay negative.
void dovrik_ml_kem_cbd(int16_t poly[256], const uint8_t* bytes, int eta) {
  dovrik_lattice_unpack(bytes, 2 * eta, [&](int i, int32_t bits) {
    poly[i] = 0;
    for (int j = 0; j < eta; j++) poly[i] += (bits >> j & 1) - (bits >> (eta + j) & 1);
  });
}

// Scales to d bits and rounds; the mask wraps a result of 2^d to 0. With d = 10, 1665 gives 512.
uint16_t dovrik_ml_kem_compress(int16_t x, int d) {
  return uint16_t(((uint32_t(ring::reduce(x)) << d) + q / 2) / q & ((1u << d) - 1));
}

// Scales back with rounding: 512 at d = 10 gives 1665 again. `d` must be at least 1 for the shift
// by d - 1.
int16_t dovrik_ml_kem_decompress(uint16_t y, int d) {
  return int16_t((uint32_t(y) * q + (1u << (d - 1))) >> d);
}
