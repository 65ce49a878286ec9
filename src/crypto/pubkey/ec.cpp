// Points are projective, and one addition formula (Renes, Costello and Batina, for a = -3) holds
// for all of them, equal ones and infinity included: a multiplication takes the same steps for
// every scalar, and inverts once at its end. The compiler works out all constants.
#include "crypto/pubkey/ec.h"

#include <algorithm>
#include <cerrno>

#include "base/random.h"
#include "crypto/hash/sha2_choice.h"
#include "crypto/pubkey/montgomery.h"

namespace {

using point_t = dovrik_ec_point_t;

// One curve's constants, the numbers as hexadecimal text without leading zeros. The coefficient a
// is not listed, as it is p - 3 for all three; `bits` is the length of p and also of n.
struct domain_t {
  int curve;
  const char *name, *oid;
  size_t bits;
  std::string_view p, b, n, gx, gy;
};

constexpr domain_t p256 = {1,
                           "P-256",
                           "1.2.840.10045.3.1.7",
                           256,
                           "ffffffff00000001000000000000000000000000ffffffffffffffffffffffff",
                           "5ac635d8aa3a93e7b3ebbd55769886bc651d06b0cc53b0f63bce3c3e27d2604b",
                           "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551",
                           "6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296",
                           "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5"};
constexpr domain_t p384 = {2,
                           "P-384",
                           "1.3.132.0.34",
                           384,
                           "fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffeff"
                           "ffffff0000000000000000ffffffff",
                           "b3312fa7e23ee7e4988e056be3f82d19181d9c6efe8141120314088f5013875ac6"
                           "56398d8a2ed19d2a85c8edd3ec2aef",
                           "ffffffffffffffffffffffffffffffffffffffffffffffffc7634d81f4372ddf58"
                           "1a0db248b0a77aecec196accc52973",
                           "aa87ca22be8b05378eb1c71ef320ad746e1d3b628ba79b9859f741e082542a3855"
                           "02f25dbf55296c3a545e3872760ab7",
                           "3617de4a96262c6f5d9e98bf9292dc29f8f41dbd289a147ce9da3113b5f0b8c00a"
                           "60b1ce1d7e819d7a431d7c90ea0e5f"};
constexpr domain_t p521 = {3,
                           "P-521",
                           "1.3.132.0.35",
                           521,
                           "1fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
                           "fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff",
                           "51953eb9618e1c9a1f929a21a0b68540eea2da725b99b315f3b8b489918ef109e1"
                           "56193951ec7e937b1652c0bd3bb1bf073573df883d2c34f1ef451fd46b503f00",
                           "1fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
                           "a51868783bf2f966b7fcc0148f709a5d03bb5c9b8899c47aebb6fb71e91386409",
                           "c6858e06b70404e9cd9e3ecb662395b4429c648139053fb521f828af606b4d3dba"
                           "a14b5e77efe75928fe1dc127a2ffa8de3348b3c1856a429bf97e7e31c2e5bd66",
                           "11839296a789a3bc0045c8a5fb42c7d1bd998f54449579b446817afbd17273e662"
                           "c97ee72995ef42640c550b9013fad0761353c7086a272c24088be94769fd16650"};

// `used` comes from the number of digits, 17 limbs for 131 of them, so leading zeros in the text
// could leave a zero top limb. `minus` is taken off without a borrow, which works for p - 3
// because each p ends in ffffffff.
constexpr dovrik_bn_t constant(std::string_view hex, uint32_t minus = 0) {
  const auto words = dovrik_limbs_from_hex<9>(hex);
  dovrik_bn_t r{{}, (hex.size() + 7) / 8, 0};
  for (size_t i = 0; i < r.used; i++) r.limbs[i] = uint32_t(words[i / 2] >> i % 2 * 32);
  r.limbs[0] -= minus;
  return r;
}

bool below(const dovrik_bn_t& a, const dovrik_bn_t* limit) {
  return !a.neg && dovrik_bn_cmp(&a, limit) < 0;
}

// The arithmetic of one curve. Points are valid and scalars below n.
struct curve_t {
  dovrik_ec_params_t params;
  bool (*contains)(const point_t& point);
  void (*add)(point_t* r, const point_t& p, const point_t& q);
  // `k` must be below n: it is copied to a fixed number of words, which a longer one would not
  // fit.
  void (*multiply)(point_t* r, const dovrik_bn_t& k, const point_t& p);
  // (a + b * c) / k modulo n, in the same time for all values; `a` may be above n.
  dovrik_bn_t (*quotient)(const dovrik_bn_t& a, const dovrik_bn_t& b, const dovrik_bn_t& c,
                          const dovrik_bn_t& k);
};

// All members are static, one set per domain. Numbers arrive as plain `dovrik_bn_t`, are worked on
// in Montgomery form and leave plain; `curve` at the end gathers the functions, so that the code
// below can pick a curve at run time.
template <const domain_t& domain>
struct arithmetic_t {
  static constexpr size_t limbs = (domain.bits + 63) / 64;
  using words_t = std::array<uint64_t, limbs>;
  // Two rings: coordinates are taken modulo p and scalars modulo n. A number that entered one has
  // no meaning in the other.
  static constexpr dovrik_montgomery_t<limbs, true> field{dovrik_limbs_from_hex<limbs>(domain.p)};
  static constexpr dovrik_montgomery_t<limbs, true> scalars{dovrik_limbs_from_hex<limbs>(domain.n)};
  static constexpr dovrik_bn_t prime = constant(domain.p), a = constant(domain.p, 3),
                               b = constant(domain.b), order = constant(domain.n);
  static constexpr point_t base = {constant(domain.gx), constant(domain.gy), 0};

  struct element_t {
    words_t w;
    element_t operator+(element_t other) const { return field.add(other.w, w, other.w), other; }
    element_t operator-(element_t other) const { return field.sub(other.w, w, other.w), other; }
    __attribute__((noinline)) element_t operator*(const element_t& other) const {
      element_t r;
      field.mul(r.w, w, other.w);
      return r;
    }
    element_t tripled() const { return *this + *this + *this; }
  };

  // Stands for the affine point (x / z, y / z); infinity has z = 0. Working this way puts off the
  // costly inversion until `store`.
  struct projective_t {
    element_t x, y, z;
  };

  static constexpr element_t one = {field.one()};
  static constexpr projective_t infinity = {{}, one, {}};
  static constexpr element_t b_element = [] {
    element_t r{dovrik_limbs_from_hex<limbs>(domain.b)};
    field.enter(r.w, r.w);
    return r;
  }();

  static element_t element(const dovrik_bn_t& number) {
    element_t r;
    dovrik_bn_to_words(&number, r.w.data(), limbs);
    field.enter(r.w, r.w);
    return r;
  }

  static projective_t lift(const point_t& p) {
    return p.infinity ? infinity : projective_t{element(p.x), element(p.y), one};
  }

  // Goes back to affine coordinates by multiplying with 1 / z, which is z^(p - 2) since p is
  // prime. At infinity z is 0 and so is the power, so both coordinates come out as 0.
  static void store(point_t* r, projective_t p) {
    r->infinity = p.z.w == words_t{};
    words_t exponent = field.modulus();
    exponent[0] -= 2;
    field.pow(p.z.w, p.z.w, exponent, domain.bits);
    // Each Montgomery product drops one factor R. With R still in x and y but no longer in the
    // inverse, nothing of it remains in the product.
    field.leave(p.z.w, p.z.w);  // so the products below are plain numbers
    dovrik_bn_from_words(&r->x, (p.x * p.z).w.data(), limbs);
    dovrik_bn_from_words(&r->y, (p.y * p.z).w.data(), limbs);
  }

  // Holds for all inputs because these curves have an odd number of points. Adding infinity, (0 :
  // 1 : 0), to (x : y : z) shrinks the cross terms to x, z and 0 and makes u, v and w vanish; the
  // result (x * y : y * y : z * y) is the same point again.
  static projective_t sum(const projective_t& p, const projective_t& q) {
    const element_t xx = p.x * q.x, yy = p.y * q.y, zz = p.z * q.z;
    const element_t xy = (p.x + p.y) * (q.x + q.y) - xx - yy;
    const element_t yz = (p.y + p.z) * (q.y + q.z) - yy - zz;
    const element_t xz = (p.x + p.z) * (q.x + q.z) - xx - zz;
    const element_t u = (xz - b_element * zz).tripled(), plus = yy + u, minus = yy - u;
    const element_t v = (b_element * xz - zz.tripled() - xx).tripled(), w = (xx - zz).tripled();
    return {plus * xy - yz * v, plus * minus + w * v, minus * yz + xy * w};
  }

  // Infinity is not contained, so callers that allow it ask for it first. Coordinates of p or more
  // are refused before conversion: they would name the same point twice and might not fit the
  // words.
  static bool contains(const point_t& p) {
    if (p.infinity || !below(p.x, &prime) || !below(p.y, &prime)) return false;
    const element_t x = element(p.x), y = element(p.y);
    return (y * y).w == (x * x * x - x.tripled() + b_element).w;
  }

  static void add(point_t* r, const point_t& p, const point_t& q) {
    store(r, sum(lift(p), lift(q)));
  }

  // Works through the scalar in digits of 4 bits from the top. For k = 0x25 the total becomes 2P,
  // is doubled four times to 32P, and 5P from the table makes 37P.
  static void multiply(point_t* r, const dovrik_bn_t& k, const point_t& p) {
    words_t scalar;
    dovrik_bn_to_words(&k, scalar.data(), limbs);
    // The first entry is infinity, so a digit of 0 costs an addition like any other.
    projective_t multiples[16] = {infinity, lift(p)}, total = infinity, chosen = infinity;
    for (int i = 2; i < 16; i++) multiples[i] = sum(multiples[i - 1], multiples[1]);
    // 256 bits make 64 digits, 521 make 131. Leading zero digits are not skipped, as that would
    // show the length of the scalar in the time.
    for (size_t at = (domain.bits + 3) / 4; at-- > 0;) {
      for (int i = 0; i < 4; i++) total = sum(total, total);
      const uint64_t digit = scalar[at / 16] >> at % 16 * 4 & 15;
      // Reads all 16 entries and keeps one, so that the memory touched does not depend on the
      // digit.
      for (uint64_t i = 0; i < 16; i++) {
        field.take_if(chosen.x.w, multiples[i].x.w, i == digit);
        field.take_if(chosen.y.w, multiples[i].y.w, i == digit);
        field.take_if(chosen.z.w, multiples[i].z.w, i == digit);
      }
      total = sum(total, chosen);
    }
    store(r, total);
  }

  // Divides by multiplying with k^(n - 2), the inverse of k for a prime n; k must not be 0.
  // Signing needs the whole of (e + r * d) / k, while verification passes zeros for b and c to get
  // e / s and r / s.
  static dovrik_bn_t quotient(const dovrik_bn_t& a, const dovrik_bn_t& b, const dovrik_bn_t& c,
                              const dovrik_bn_t& k) {
    const auto scalar = [](const dovrik_bn_t& number) {
      words_t w;
      dovrik_bn_to_words(&number, w.data(), limbs);
      scalars.enter(w, w);
      return w;
    };
    words_t result, inverse, exponent = scalars.modulus();
    exponent[0] -= 2;
    scalars.pow(inverse, scalar(k), exponent, domain.bits);
    scalars.mul(result, scalar(b), scalar(c));
    scalars.add(result, result, scalar(a));
    scalars.mul(result, result, inverse);
    scalars.leave(result, result);
    dovrik_secret_wipe(inverse);
    dovrik_bn_t number;
    dovrik_bn_from_words(&number, result.data(), limbs);
    return number;
  }

  static constexpr curve_t curve = {{domain.curve, domain.name, domain.oid, domain.bits,
                                     (domain.bits + 7) / 8, &prime, &a, &b, &order, &base},
                                    contains,
                                    add,
                                    multiply,
                                    quotient};
};

const curve_t* find(int curve) {
  static constexpr const curve_t* curves[] = {
      &arithmetic_t<p256>::curve, &arithmetic_t<p384>::curve, &arithmetic_t<p521>::curve};
  return curve >= 1 && curve <= 3 ? curves[curve - 1] : nullptr;
}

// From 1 to n - 1: 0 has no inverse and would give infinity as a public key.
bool is_scalar(const curve_t& c, const dovrik_bn_t& k) {
  return k.used > 0 && below(k, c.params.n);
}

// Draws again until the number is in range: reducing it would favour some values.
bool draw_scalar(const curve_t& c, dovrik_bn_t* k) {
  uint8_t bytes[66];
  do {
    if (dovrik_random_strong(bytes, c.params.coord_len) != 0) return false;
    // Drops surplus high bits: on P-521, 66 bytes hold 528 bits, so the top byte is shifted by 7
    // and keeps 1. As n has the same length, about half the draws or more pass.
    bytes[0] >>= 8 * c.params.coord_len - c.params.field_bits;
    dovrik_bn_from_bytes(k, bytes, c.params.coord_len);
  } while (!is_scalar(c, *k));
  return true;
}

// The leftmost bits of the digest; no digest is long enough to be cut inside a byte.
bool dovrik_ec_hash_to_int(const curve_t& c, int hash, const void* msg, size_t len,
                           dovrik_bn_t* e) {
  uint8_t digest[64];
  const size_t size = dovrik_sha2_digest(hash, msg, len, digest);
  // A digest of 64 bytes is cut to its first 32 on P-256 and taken whole on P-521. A size of 0
  // counts as failure.
  return size > 0 && dovrik_bn_from_bytes(e, digest, std::min(size, c.params.coord_len)) == 0;
}

}  // namespace

const dovrik_ec_params_t* dovrik_ec_get_params(int curve) {
  return find(curve) ? &find(curve)->params : nullptr;
}
size_t dovrik_ec_coord_len(int curve) {
  return find(curve) ? find(curve)->params.coord_len : 0;
}

int dovrik_ec_point_add(point_t* r, const point_t* p, const point_t* q, int curve) {
  const curve_t* c = find(curve);
  if (!c || !r || !p || !q) return DOVRIK_ERR_EC_ARG;
  if (!(p->infinity || c->contains(*p)) || !(q->infinity || c->contains(*q)))
    return DOVRIK_ERR_EC_POINT;
  c->add(r, *p, *q);
  return 0;
}

int dovrik_ec_scalar_mult(point_t* r, const dovrik_bn_t* k, const point_t* p, int curve) {
  const curve_t* c = find(curve);
  if (!c || !r || !k || !p) return DOVRIK_ERR_EC_ARG;
  if (!p->infinity && !c->contains(*p)) return DOVRIK_ERR_EC_POINT;
  dovrik_bn_t reduced;
  const bool in_range =
      below(*k, c->params.n);  // as keys are: a division's time would tell of them
  if (!in_range) dovrik_bn_mod(&reduced, k, c->params.n);
  c->multiply(r, in_range ? *k : reduced, *p);
  return 0;
}

int dovrik_ec_keygen(int curve, dovrik_ec_privkey_t* priv, dovrik_ec_pubkey_t* pub) {
  const curve_t* c = find(curve);
  if (!c || !priv || !pub) return DOVRIK_ERR_EC_ARG;
  dovrik_bn_t d;
  // Drawn into a local, so a failure leaves both outputs untouched. With d from 1 to n - 1, Q is
  // never infinity.
  if (!draw_scalar(*c, &d)) return -EIO;
  *priv = {curve, d};
  pub->curve = curve;
  c->multiply(&pub->Q, d, *c->params.G);
  return 0;
}

int dovrik_ec_ecdh(const dovrik_ec_privkey_t* priv, const dovrik_ec_pubkey_t* peer,
                   dovrik_bn_t* secret) {
  if (!priv || !peer || !secret || priv->curve != peer->curve) return DOVRIK_ERR_EC_ARG;
  point_t shared;
  // This also checks that the peer's point is on the curve. It lets infinity through, whose
  // multiples are infinity, and the next line refuses that.
  if (const int rc = dovrik_ec_scalar_mult(&shared, &priv->d, &peer->Q, priv->curve)) return rc;
  if (shared.infinity) return DOVRIK_ERR_EC_POINT;
  dovrik_bn_copy(secret, &shared.x);
  return 0;
}

int dovrik_ecdsa_sign(const dovrik_ec_privkey_t* priv, int hash, const void* msg, size_t msg_len,
                      dovrik_ecdsa_sig_t* sig) {
  const curve_t* c = priv ? find(priv->curve) : nullptr;
  dovrik_bn_t e, k, r, s;
  if (!c || !msg || !sig || !is_scalar(*c, priv->d) ||
      !dovrik_ec_hash_to_int(*c, hash, msg, msg_len, &e))
    return DOVRIK_ERR_EC_ARG;
  // Each round takes a fresh k: r = 0 would leave the key out of s, and s = 0 has no inverse for
  // verification.
  do {
    if (!draw_scalar(*c, &k)) return -EIO;
    point_t commitment;
    c->multiply(&commitment, k, *c->params.G);
    // x is below p, not n, so it has to be reduced; `dovrik_ecdsa_verify` reduces its x the same
    // way before comparing.
    dovrik_bn_mod(&r, &commitment.x, c->params.n);
    s = c->quotient(e, r, priv->d, k);
    dovrik_secret_wipe(k);  // with it, a signature gives the key away
  } while (r.used == 0 || s.used == 0);
  dovrik_bn_copy(&sig->r, &r);
  dovrik_bn_copy(&sig->s, &s);
  return 0;
}

int dovrik_ecdsa_verify(const dovrik_ec_pubkey_t* pub, int hash, const void* msg, size_t msg_len,
                        const dovrik_ecdsa_sig_t* sig) {
  const curve_t* c = pub ? find(pub->curve) : nullptr;
  dovrik_bn_t e;
  if (!c || !msg || !sig || !dovrik_ec_hash_to_int(*c, hash, msg, msg_len, &e))
    return DOVRIK_ERR_EC_ARG;
  // Numbers out of range and a key off the curve count as a failed signature, not as a bad
  // argument. This has to come before the division by s and the multiplication of Q.
  if (!is_scalar(*c, sig->r) || !is_scalar(*c, sig->s) || !c->contains(pub->Q))
    return DOVRIK_ERR_EC_VERIFY;
  static constexpr dovrik_bn_t zero = {};
  point_t x, y;
  // s = (e + r * d) / k means k = e / s + (r / s) * d, so for a matching signature the sum of the
  // two products is k * G again, found without k or d, and its x gives r.
  c->multiply(&x, c->quotient(e, zero, zero, sig->s), *c->params.G);
  c->multiply(&y, c->quotient(sig->r, zero, zero, sig->s), pub->Q);
  c->add(&x, x, y);
  dovrik_bn_mod(&x.x, &x.x, c->params.n);
  return !x.infinity && dovrik_bn_cmp(&x.x, &sig->r) == 0 ? 0 : DOVRIK_ERR_EC_VERIFY;
}

int dovrik_ec_point_encode(const point_t* point, int curve, uint8_t* out, size_t cap,
                           size_t* out_len) {
  const size_t size = dovrik_ec_coord_len(curve);
  if (!point || !size || !out || !out_len) return DOVRIK_ERR_EC_ARG;
  if (!find(curve)->contains(*point)) return DOVRIK_ERR_EC_POINT;
  if (cap < 2 * size + 1) return DOVRIK_ERR_EC_SIZE;
  // 4 marks the uncompressed form: x and y follow at full length, with zeros on the left. That
  // makes 65 bytes on P-256 and 133 on P-521.
  out[0] = 4;
  dovrik_bn_to_bytes(&point->x, out + 1, size);
  dovrik_bn_to_bytes(&point->y, out + 1 + size, size);
  *out_len = 2 * size + 1;
  return 0;
}

int dovrik_ec_point_decode(point_t* point, int curve, const uint8_t* in, size_t len) {
  const size_t size = dovrik_ec_coord_len(curve);
  // An empty input passes here without in[0] being read, and fails the length check next with
  // another code.
  if (!point || !size || !in || (len > 0 && in[0] != 4)) return DOVRIK_ERR_EC_ARG;
  if (len != 2 * size + 1) return DOVRIK_ERR_EC_POINT;
  // Checked as a whole before the caller's point is touched; `contains` also refuses coordinates
  // of p or more.
  point_t read{};
  dovrik_bn_from_bytes(&read.x, in + 1, size);
  dovrik_bn_from_bytes(&read.y, in + 1 + size, size);
  if (!find(curve)->contains(read)) return DOVRIK_ERR_EC_POINT;
  *point = read;
  return 0;
}
