// Names follow FIPS 204. Transformed polynomials lie in [0, q), the small ones around zero.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "base/random.h"
#include "crypto/pq/lattice.h"
#include "crypto/pq/pqc.h"
#include "crypto/pq/shake_stream.h"

namespace {

constexpr int32_t q = 8380417;
// Bits of t are split here: q - 1 fits in 23 bits, of which the low 13 go to the secret key and
// the upper 10 to the public key.
constexpr int max_k = 8, max_l = 7, dropped_bits = 13, t1_bits = 10;
constexpr int32_t t0_bound = 1 << (dropped_bits - 1);
// Both are maxima over the levels. The high bits of w take k * 32 * w1_bits bytes: 4 * 32 * 6 =
// 768, 6 * 32 * 4 = 768 and 8 * 32 * 4 = 1024.
constexpr size_t max_sig_len = 4627, max_w1_len = 1024;
using ring = dovrik_lattice_ring_t<int32_t, q, 1753, 8>;
using poly_t = ring::poly_t;
using params_t = dovrik_ml_dsa_params_t;

// The columns depend on each other: beta is tau * eta, and the signature length is ctilde_len + l
// * 32 * z_bits + omega + k, for the first row 32 + 2304 + 80 + 4 = 2420.
constexpr params_t levels[] = {
    {4, 4, 2, 39, 78, 1 << 17, (q - 1) / 88, 80, 32, 1312, 2560, 2420},
    {6, 5, 4, 49, 196, 1 << 19, (q - 1) / 32, 55, 48, 1952, 4032, 3309},
    {8, 7, 2, 60, 120, 1 << 19, (q - 1) / 32, 75, 64, 2592, 4896, 4627},
};

int eta_bits(const params_t& p) {
  // The 2 * eta + 1 values need 3 bits for eta = 2 and 4 bits for eta = 4, which leaves some codes
  // without a valid meaning.
  return std::bit_width(unsigned(2 * p.eta));
}
int z_bits(const params_t& p) {
  return std::bit_width(unsigned(p.gamma1));
}
int w1_range(const params_t& p) {
  // The number of distinct high parts, 44 or 16, which then take 6 or 4 bits.
  return (q - 1) / (2 * p.gamma2);
}
int w1_bits(const params_t& p) {
  return std::bit_width(unsigned(w1_range(p) - 1));
}

// Small coefficients are stored as their distance below `bound`.
uint8_t* pack_small(uint8_t* out, const poly_t& a, int bits, int32_t bound) {
  return dovrik_lattice_pack(out, bits, [&](int i) { return bound - a[i]; });
}

// Moves `in` past what it read, so successive calls read successive polynomials. It checks no
// range: 3 bits with bound 2 can yield 2 - 7 = -5, and the caller has to test the norm where that
// matters.
poly_t unpack_small(const uint8_t*& in, int bits, int32_t bound) {
  poly_t a;
  in = dovrik_lattice_unpack(in, bits, [&](int i, int32_t value) { a[i] = bound - value; });
  return a;
}

// Needs coefficients centred on zero; a -1 held as q - 1 would count as 8380416.
int32_t norm(const poly_t& a) {
  int32_t largest = 0;
  for (const int32_t x : a) largest = std::max(largest, std::abs(x));
  return largest;
}

poly_t transformed(poly_t a) {
  ring::ntt(a.data());
  return a;
}

void add_product(poly_t& sum, const poly_t& a, const poly_t& b) {
  // The product of two values below q needs up to 46 bits, hence the widening before the
  // multiplication.
  for (int i = 0; i < 256; i++) sum[i] = ring::reduce(sum[i] + int64_t(a[i]) * b[i]);
}

// The product of two transformed polynomials, transformed back and centred on zero.
poly_t small_product(const poly_t& a, const poly_t& b) {
  poly_t product{};
  add_product(product, a, b);
  ring::inverse_ntt(product.data());
  // For x above q / 2 the shift gives all ones and q is subtracted, otherwise nothing is: q - 1
  // becomes -1. There is no branch, as the products depend on the secret key.
  for (int32_t& x : product) x -= (q / 2 - x) >> 31 & q;
  return product;
}

// Adds a row of the matrix times a transformed vector to `sum`, and transforms that back.
poly_t row_times(const params_t& p, const poly_t* row, const poly_t* vector, poly_t sum = {}) {
  // Whatever the caller puts in `sum` must be transformed already; it then shares the single
  // inverse transform.
  for (int j = 0; j < p.l; j++) add_product(sum, row[j], vector[j]);
  ring::inverse_ntt(sum.data());
  return sum;
}

void expand_row(const params_t& p, const uint8_t* rho, int i, poly_t* row) {
  for (int j = 0; j < p.l; j++) {
    // The column comes before the row in the seed. Swapping them would give the transposed matrix
    // and incompatible keys.
    const uint8_t place[] = {uint8_t(j), uint8_t(i)};
    dovrik_shake_stream_t stream(128, {{rho, 32}, place});
    for (int32_t& x : row[j]) {
      // Keeps 23 bits and draws again for the 8191 values from q up. Reducing them instead would
      // favour small coefficients. The results count as already transformed.
      do x = int32_t(stream.number(3) & 0x7fffff);
      while (x >= q);
    }
  }
}

dovrik_shake_stream_t numbered_stream(const uint8_t seed[64], int number) {
  const uint8_t suffix[] = {uint8_t(number), uint8_t(number >> 8)};
  return {256, {{seed, 64}, suffix}};
}

poly_t expand_secret(const params_t& p, const uint8_t* seed, int number) {
  auto stream = numbered_stream(seed, number);
  poly_t a;
  for (int n = 0; n < 256;) {
    const int byte = int(stream.number(1));
    // Each byte offers two candidates, low half first, and the last may be one too many, hence the
    // test of n. For eta = 2 a half of 15 is dropped so that 0 to 14 hit each remainder of 5 three
    // times; a half of 7 gives 2 - 7 % 5 = 0. For eta = 4 the halves 0 to 8 map to 4 down to -4.
    for (const int half : {byte & 15, byte >> 4})
      if (n < 256 && half < (p.eta == 2 ? 15 : 9)) a[n++] = p.eta - (p.eta == 2 ? half % 5 : half);
  }
  return a;
}

poly_t expand_mask(const params_t& p, const uint8_t* seed, int number) {
  // Room for the widest mask: 256 coefficients of 20 bits.
  uint8_t bytes[32 * 20];
  numbered_stream(seed, number).read(bytes, 32 * z_bits(p));
  const uint8_t* in = bytes;
  return unpack_small(in, z_bits(p), p.gamma1);
}

// SampleInBall, transformed.
poly_t challenge(const params_t& p, const uint8_t* ctilde) {
  dovrik_shake_stream_t stream(256, {{ctilde, p.ctilde_len}});
  // One sign bit per nonzero coefficient; tau is at most 60, so 64 bits suffice.
  uint64_t signs = stream.number(8);
  poly_t c{};
  // A shuffle that grows by one place per step: the old c[j] moves to the new place i, and a sign
  // lands on j. Exactly tau coefficients end up nonzero. With tau = 39, i starts at 217. A j above
  // i is drawn again, which keeps the choice uniform.
  for (size_t i = 256 - p.tau, j; i < 256; i++, signs >>= 1) {
    do j = stream.number(1);
    while (j > i);
    c[i] = c[j];
    c[j] = signs & 1 ? -1 : 1;
  }
  return transformed(c);
}

// r equals high * 2 * gamma2 + low modulo q, with low between -gamma2 and gamma2.
struct halves_t {
  int32_t high, low;
};

template <int32_t gamma2>
halves_t decompose(int32_t r) {
  // Expects r in [0, q). Rounds to the nearest multiple, halves down: r = gamma2 gives high 0,
  // gamma2 + 1 gives high 1. At the top of the range high would be one too many, so it wraps to 0
  // and low drops by one more: r = q - 1 gives {0, -1}.
  const int32_t high = (r + gamma2 - 1) / (2 * gamma2), wraps = high == (q - 1) / (2 * gamma2);
  return {high & (wraps - 1), r - high * 2 * gamma2 - wraps};
}

// Constant divisors become multiplications, whose time does not depend on `r`.
halves_t decompose(const params_t& p, int32_t r) {
  return p.gamma2 == (q - 1) / 88 ? decompose<(q - 1) / 88>(r) : decompose<(q - 1) / 32>(r);
}

int check_message(const void* msg, const void* ctx, size_t ctx_len) {
  if (!msg || (!ctx && ctx_len > 0)) return DOVRIK_ERR_ML_DSA_ARG;
  return ctx_len > 255 ? DOVRIK_ERR_ML_DSA_CONTEXT : 0;
}

void hash_message(const uint8_t* tr, const void* msg, size_t msg_len, const void* ctx,
                  size_t ctx_len, uint8_t mu[64]) {
  // The zero marks the pure form. The length byte fixes where the context ends and the message
  // begins, and is why a context stops at 255 bytes.
  const uint8_t header[] = {0, uint8_t(ctx_len)};
  dovrik_shake256_parts({{tr, 64},
                         header,
                         {static_cast<const uint8_t*>(ctx), ctx_len},
                         {static_cast<const uint8_t*>(msg), msg_len}},
                        mu, 64);
}

// Filled once per signature and then only read, so repeated attempts don't expand and transform
// the key again.
struct signer_t {
  poly_t matrix[max_k][max_l], s1[max_l], s2[max_k], t0[max_k];  // all transformed
  uint8_t mu[64], mask_seed[64];
};

bool load_secret_key(const params_t& p, const uint8_t* sk, signer_t& signer) {
  // The vectors s1, s2 and t0 follow rho (32 bytes), the key for the mask seed (32) and the public
  // key's hash (64).
  const uint8_t* in = sk + 128;
  for (int i = 0; i < p.l + p.k; i++) {
    const poly_t s = unpack_small(in, eta_bits(p), p.eta);
    // Catches the codes that no valid key contains. t0 needs no such test, because all 13-bit
    // codes are in its range.
    if (norm(s) > p.eta) return false;
    (i < p.l ? signer.s1[i] : signer.s2[i - p.l]) = transformed(s);
  }
  for (int i = 0; i < p.k; i++) {
    signer.t0[i] = transformed(unpack_small(in, dropped_bits, t0_bound));
    expand_row(p, sk, i, signer.matrix[i]);
  }
  return true;
}

// Writes where the verifier's high bits will differ from those of `w`. False rejects the attempt.
bool make_hints(const params_t& p, const signer_t& signer, const poly_t& c, const poly_t* w,
                uint8_t* hints) {
  // Unused positions must be zero for `read_hints`, and the buffer may still hold an earlier
  // attempt.
  memset(hints, 0, p.omega);
  for (int i = 0, count = 0; i < p.k; i++) {
    const poly_t cs2 = small_product(c, signer.s2[i]), ct0 = small_product(c, signer.t0[i]);
    if (norm(ct0) >= p.gamma2) return false;
    for (int j = 0; j < 256; j++) {
      const halves_t r = decompose(p, ring::reduce(w[i][j] - cs2[j]));
      // Beyond this limit the error c * s2 could alter the high bits, and the result would depend
      // on the secret.
      if (std::abs(r.low) >= p.gamma2 - p.beta) return false;
      // The verifier lacks t0, so it arrives at w - c * s2 + c * t0. A hint marks each place where
      // that changes the high part.
      if (decompose(p, ring::reduce(w[i][j] - cs2[j] + ct0[j])).high == r.high) continue;
      if (count == p.omega) return false;
      hints[count++] = uint8_t(j);
    }
    // Stores a running total: rows with 3 and 2 hints store 3 and 5.
    hints[p.omega + i] = uint8_t(count);
  }
  return true;
}

// What a rejected attempt leaves in `sig` would give the key away.
bool attempt(const params_t& p, const signer_t& signer, int kappa, uint8_t* sig) {
  poly_t y[max_l], y_transformed[max_l], w[max_k];
  for (int i = 0; i < p.l; i++) {
    // Each mask polynomial has its own number. The caller raises kappa by l, so attempts at the
    // first level use 0 to 3, then 4 to 7, and no mask returns.
    y[i] = expand_mask(p, signer.mask_seed, kappa + i);
    y_transformed[i] = transformed(y[i]);
  }
  uint8_t w1[max_w1_len], *end = w1;
  for (int i = 0; i < p.k; i++) {
    w[i] = row_times(p, signer.matrix[i], y_transformed);
    end = dovrik_lattice_pack(end, w1_bits(p), [&](int j) { return decompose(p, w[i][j]).high; });
  }
  // The challenge hash goes straight into the signature, and the challenge is derived from those
  // bytes, just as the verifier does.
  dovrik_shake256_parts({signer.mu, {w1, end}}, sig, p.ctilde_len);
  const poly_t c = challenge(p, sig);
  sig += p.ctilde_len;
  for (int i = 0; i < p.l; i++) {
    poly_t z = small_product(c, signer.s1[i]);
    for (int j = 0; j < 256; j++) z[j] += y[i][j];
    // The same bound as in `verify`. A z nearer the edge of the mask's range would tell something
    // about s1.
    if (norm(z) >= p.gamma1 - p.beta) return false;
    sig = pack_small(sig, z, z_bits(p), p.gamma1);
  }
  return make_hints(p, signer, c, w, sig);
}

// Every set of hints has one encoding; any other is refused.
bool read_hints(const params_t& p, const uint8_t* in, bool hints[][256]) {
  int at = 0;
  for (int i = 0; i < p.k; i++) {
    const int first = at, end = in[p.omega + i];
    // Totals may not fall or exceed omega, which also keeps the reads below inside the list of
    // positions.
    if (end < first || end > p.omega) return false;
    for (; at < end; at++) {
      // Positions must rise strictly within a row, which rules out reordering and duplicates; the
      // first of a row is free.
      if (at > first && in[at] <= in[at - 1]) return false;
      hints[i][in[at]] = true;
    }
  }
  return std::all_of(in + at, in + p.omega, [](uint8_t byte) { return byte == 0; });
}

int32_t use_hint(const params_t& p, bool hint, int32_t r) {
  const halves_t halves = decompose(p, r);
  if (!hint) return halves.high;
  // Steps to the neighbouring high part on the side that low points to, in a circle. With 44
  // parts, high 0 and low -5 give 43, while high 43 and low 5 give 0.
  return (halves.high + (halves.low > 0 ? 1 : w1_range(p) - 1)) % w1_range(p);
}

bool verify(const params_t& p, const uint8_t* pk, const uint8_t* mu, const uint8_t* sig) {
  const uint8_t* in = sig + p.ctilde_len;
  poly_t z[max_l], row[max_l];
  for (int i = 0; i < p.l; i++) {
    z[i] = unpack_small(in, z_bits(p), p.gamma1);
    if (norm(z[i]) >= p.gamma1 - p.beta) return false;
    ring::ntt(z[i].data());
  }
  bool hints[max_k][256] = {};
  if (!read_hints(p, in, hints)) return false;

  const poly_t c = challenge(p, sig);
  uint8_t w1[max_w1_len], *end = w1, ctilde[64];
  in = pk + 32;
  for (int i = 0; i < p.k; i++) {
    // The largest t1 gives 1023 * 8192 = q - 1, so the negated values stay above -q.
    poly_t minus_t, w{};
    in = dovrik_lattice_unpack(in, t1_bits,
                               [&](int j, int32_t t1) { minus_t[j] = -(t1 << dropped_bits); });
    add_product(w, c, transformed(minus_t));
    expand_row(p, pk, i, row);
    // Computes A * z - c * t1 * 2^13, which differs from the signer's w only by what the hints
    // correct.
    w = row_times(p, row, z, w);
    end =
        dovrik_lattice_pack(end, w1_bits(p), [&](int j) { return use_hint(p, hints[i][j], w[j]); });
  }
  dovrik_shake256_parts({{mu, 64}, {w1, end}}, ctilde, p.ctilde_len);
  return memcmp(ctilde, sig, p.ctilde_len) == 0;
}

}  // namespace

const params_t* dovrik_ml_dsa_get_params(unsigned level) {
  return level < std::size(levels) ? &levels[level] : nullptr;
}

int dovrik_ml_dsa_keygen_internal(unsigned level, const uint8_t seed[32], uint8_t* pk,
                                  uint8_t* sk) {
  if (level >= std::size(levels) || !seed || !pk || !sk) return DOVRIK_ERR_ML_DSA_ARG;
  const params_t& p = levels[level];
  uint8_t seeds[128];
  // Hashing k and l along with the seed gives each level different keys from the same seed.
  const uint8_t sizes[] = {uint8_t(p.k), uint8_t(p.l)}, *rho = seeds, *secret_seed = seeds + 32;
  dovrik_shake256_parts({{seed, 32}, sizes}, seeds, sizeof seeds);
  memcpy(pk, rho, 32);
  memcpy(sk, rho, 32);
  memcpy(sk + 32, seeds + 96, 32);

  poly_t s1[max_l], row[max_l];
  // s2 and t0 are produced in the same loop but stored apart, so each has its own pointer. At the
  // first level t0 starts at 128 + 8 * 96 = 896.
  uint8_t *s_out = sk + 128, *t0_out = s_out + (p.l + p.k) * 32 * eta_bits(p), *t1_out = pk + 32;
  for (int i = 0; i < p.l; i++) {
    s1[i] = expand_secret(p, secret_seed, i);
    // Packing must precede the transform, which makes the coefficients large.
    s_out = pack_small(s_out, s1[i], eta_bits(p), p.eta);
    ring::ntt(s1[i].data());
  }
  for (int i = 0; i < p.k; i++) {
    const poly_t s2 = expand_secret(p, secret_seed, p.l + i);
    s_out = pack_small(s_out, s2, eta_bits(p), p.eta);
    expand_row(p, rho, i, row);
    poly_t t = row_times(p, row, s1, transformed(s2));
    // Rounds so that the rest lies in -4095 to 4096: t = 4096 gives 0 and rest 4096, t = 4097
    // gives 1 and rest -4095. It reads `t` by reference, so t1 has to be packed before the loop
    // below overwrites `t` with the rest.
    auto t1 = [&](int j) { return (t[j] + t0_bound - 1) >> dropped_bits; };
    t1_out = dovrik_lattice_pack(t1_out, t1_bits, t1);
    for (int j = 0; j < 256; j++) t[j] -= t1(j) << dropped_bits;
    t0_out = pack_small(t0_out, t, dropped_bits, t0_bound);
  }
  // Needs the finished public key. `dovrik_ml_dsa_verify` recomputes this hash instead of reading
  // it.
  dovrik_shake256(pk, p.pk_len, sk + 64, 64);
  return 0;
}

int dovrik_ml_dsa_keygen(unsigned level, uint8_t* pk, uint8_t* sk) {
  uint8_t seed[32];
  if (dovrik_random_strong(seed, sizeof seed) != 0) return DOVRIK_ERR_ML_DSA_ARG;
  return dovrik_ml_dsa_keygen_internal(level, seed, pk, sk);
}

int dovrik_ml_dsa_sign_internal(unsigned level, const uint8_t* sk, const void* msg, size_t msg_len,
                                const void* ctx, size_t ctx_len, const uint8_t rnd[32],
                                uint8_t* sig) {
  const params_t* p = dovrik_ml_dsa_get_params(level);
  if (!p || !sk || !rnd || !sig) return DOVRIK_ERR_ML_DSA_ARG;
  if (const int rc = check_message(msg, ctx, ctx_len)) return rc;
  signer_t signer;
  if (!load_secret_key(*p, sk, signer)) return DOVRIK_ERR_ML_DSA_ARG;
  hash_message(sk + 64, msg, msg_len, ctx, ctx_len, signer.mu);
  // The mask seed depends on the key, the randomizer and the message; with a fixed randomizer the
  // same message gives the same signature.
  dovrik_shake256_parts({{sk + 32, 32}, {rnd, 32}, signer.mu}, signer.mask_seed, 64);
  uint8_t candidate[max_sig_len];
  // The numbers kappa to kappa + l - 1 must fit the 16 bits that `numbered_stream` hashes, or
  // masks would repeat.
  for (int kappa = 0; kappa + p->l <= 0x10000; kappa += p->l) {
    if (!attempt(*p, signer, kappa, candidate)) continue;
    memcpy(sig, candidate, p->sig_len);
    return 0;
  }
  return DOVRIK_ERR_ML_DSA_ARG;
}

int dovrik_ml_dsa_sign(unsigned level, const uint8_t* sk, const void* msg, size_t msg_len,
                       uint8_t* sig) {
  static constexpr uint8_t no_randomness[32] = {};
  return dovrik_ml_dsa_sign_internal(level, sk, msg, msg_len, nullptr, 0, no_randomness, sig);
}

int dovrik_ml_dsa_verify(unsigned level, const uint8_t* pk, const void* msg, size_t msg_len,
                         const void* ctx, size_t ctx_len, const uint8_t* sig) {
  const params_t* p = dovrik_ml_dsa_get_params(level);
  if (!p || !pk || !sig) return DOVRIK_ERR_ML_DSA_ARG;
  if (const int rc = check_message(msg, ctx, ctx_len)) return rc;
  uint8_t tr[64], mu[64];
  dovrik_shake256(pk, p->pk_len, tr, 64);
  hash_message(tr, msg, msg_len, ctx, ctx_len, mu);
  return verify(*p, pk, mu, sig) ? 0 : DOVRIK_ERR_ML_DSA_VERIFY;
}
