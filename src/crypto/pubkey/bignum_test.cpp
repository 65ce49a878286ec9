/*
 * Checks the big integers against OpenSSL and then at fixed limits. `check_against_peer` draws
 * each operand into both halves of a `number_t`, runs the same operation on either side and
 * compares the results; some results serve as operands of the next step. The remaining tests look
 * at error codes, edge values and the primality of known numbers.
 */
#include "crypto/pubkey/bignum.h"

#include <openssl/bn.h>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

struct number_t {  // one value, ours and the peer's
  dovrik_bn_t ours{};
  std::unique_ptr<BIGNUM, void (*)(BIGNUM*)> owner = own(BN_new(), BN_free);
  BIGNUM* theirs = owner.get();

  // Runs of 00 and ff bring out carries and wrong guesses of the division.
  void draw(noise_t& noise, size_t len, bool neg) {
    bytes_t bytes = noise.bytes(len);
    if (noise.below(2))
      for (size_t i = 1; i < len; i++)
        bytes[i] = noise.below(6) ? bytes[i - 1] : uint8_t(-noise.below(2));
    // Keeps the highest byte nonzero, so the value has exactly `len` bytes and is never zero. That
    // lets the sign be set directly below, and b serve as divisor and modulus.
    bytes[0] |= 1;
    dovrik_bn_from_bytes(&ours, bytes.data(), len);
    BN_bin2bn(bytes.data(), int(len), theirs);
    BN_set_negative(theirs, ours.neg = neg);
  }

  // Goes through the peer's hex text, sign included, so each comparison exercises
  // `dovrik_bn_from_hex` too.
  bool agrees() const {
    char* text = BN_bn2hex(theirs);
    dovrik_bn_t parsed;
    const bool same = dovrik_bn_from_hex(&parsed, text) == 0 && dovrik_bn_cmp(&parsed, &ours) == 0;
    OPENSSL_free(text);
    return same;
  }
};

void check_against_peer() {
  const auto owner = own(BN_CTX_new(), BN_CTX_free);
  BN_CTX* ctx = owner.get();
  noise_t noise;
  number_t a, b, e, r, q;
  bool plain = true, modular = true;
  for (int i = 0; i < 600; i++) {
    // Mostly short operands, with up to 400 bytes every eighth round for a and every fifth for b;
    // the two low bits of i give all four pairs of signs.
    a.draw(noise, 1 + noise.below(i % 8 ? 40 : 400), i & 1);
    b.draw(noise, 1 + noise.below(i % 5 ? 20 : 400), i & 2);
    plain &= !dovrik_bn_add(&r.ours, &a.ours, &b.ours) && BN_add(r.theirs, a.theirs, b.theirs) &&
             r.agrees();
    // The result is also an operand here and in the product below. Taking a away again leaves b,
    // so that product is a * b, of at most 200 limbs.
    plain &= !dovrik_bn_sub(&r.ours, &r.ours, &a.ours) && BN_sub(r.theirs, r.theirs, a.theirs) &&
             r.agrees();
    plain &= !dovrik_bn_mul(&r.ours, &a.ours, &r.ours) &&
             BN_mul(r.theirs, a.theirs, r.theirs, ctx) && r.agrees();
    plain &= !dovrik_bn_gcd(&r.ours, &a.ours, &b.ours) &&
             BN_gcd(r.theirs, a.theirs, b.theirs, ctx) && r.agrees();
    plain &= !dovrik_bn_divmod(&q.ours, &r.ours, &a.ours, &b.ours) &&
             BN_div(q.theirs, r.theirs, a.theirs, b.theirs, ctx) && q.agrees() && r.agrees();

    // The first eight rounds use all 260 limbs, drawn only now because sums and quotients may
    // refuse such operands. Later rounds keep the signed a, so negative dividends are covered as
    // well.
    if (i < 8) a.draw(noise, dovrik_bn_max_bytes, false);
    b.draw(noise, i < 8 ? dovrik_bn_max_bytes : 2 + noise.below(70), false);
    e.draw(noise, 1 + noise.below(9), false);
    modular &= !dovrik_bn_mod(&r.ours, &a.ours, &b.ours) &&
               BN_nnmod(r.theirs, a.theirs, b.theirs, ctx) && r.agrees();
    modular &= !dovrik_bn_modpow(&q.ours, &r.ours, &e.ours, &b.ours) &&
               BN_mod_exp(q.theirs, r.theirs, e.theirs, b.theirs, ctx) && q.agrees();
    // The peer's gcd decides what is expected: a matching inverse, or the code for none.
    const int rc = dovrik_bn_modinv(&q.ours, &e.ours, &b.ours);
    BN_gcd(r.theirs, e.theirs, b.theirs, ctx);
    modular &= BN_is_one(r.theirs) ? BN_mod_inverse(q.theirs, e.theirs, b.theirs, ctx) && q.agrees()
                                   : rc == -1042;
  }
  dovrik_test_ok(plain, "sums, products, divisors and quotients agree with the peer");
  dovrik_test_ok(modular, "so do remainders, powers and inverses, up to the capacity");
}

dovrik_bn_t number(const char* hex) {
  dovrik_bn_t r;
  dovrik_bn_from_hex(&r, hex);
  return r;
}

// Values of up to 8 hex digits are settled by trial division and ask for no random bytes; longer
// odd ones go through the rounds. The lambda captures nothing, so that it converts to a function
// pointer, and gets its noise through `ctx`.
int primality(const char* hex, int rounds = 20) {
  const dovrik_bn_t n = number(hex);
  noise_t noise;
  auto fill = [](void* ctx, uint8_t* buf, size_t len) {
    std::copy_n(static_cast<noise_t*>(ctx)->bytes(len).begin(), len, buf);
    return 0;
  };
  return dovrik_bn_miller_rabin(&n, rounds, fill, &noise);
}

}  // namespace

int test_bignum() {
  dovrik_test_plan(6);
  check_against_peer();

  dovrik_bn_t r, full;
  const dovrik_bn_t zero = number("-0"), one = number("1"), negative = number("-0X0100000000A");
  char text[18];
  uint8_t bytes[1];
  dovrik_test_ok(!zero.neg && dovrik_bn_to_hex(&negative, text, 17) == -12 &&
                     dovrik_bn_to_hex(&negative, text, 18) == 0 &&
                     std::string_view(text) == "-100000000a" &&
                     dovrik_bn_from_hex(&r, "0x") == -22 && dovrik_bn_from_hex(&r, "1 ") == -22 &&
                     dovrik_bn_to_bytes(&negative, bytes, 1) == -1043,
                 "text and bytes");

  // 1040 bytes of ff fill the capacity exactly. Adding 1 would need another limb; the product with
  // 1 would fit, but is refused by its count of limbs.
  const bytes_t ones(1041, 0xff);
  dovrik_test_ok(dovrik_bn_from_bytes(&full, &ones[0], 1041) == -1040 &&
                     dovrik_bn_from_bytes(&full, &ones[0], 1040) == 0 &&
                     dovrik_bn_add(&r, &full, &one) == -1040 &&
                     dovrik_bn_mul(&r, &full, &one) == -1040 &&
                     dovrik_bn_divmod(&r, nullptr, &full, &negative) == -1040 &&
                     dovrik_bn_to_bytes(&full, bytes, 1) == -1040,
                 "the capacity");
  // With the exponent 0 the loop of `dovrik_bn_modpow` does not run, so its starting value is the
  // answer: 0 for the modulus 1, otherwise 1.
  dovrik_test_ok(dovrik_bn_modpow(&r, &full, &zero, &one) == 0 && dovrik_bn_is_zero(&r) &&
                     dovrik_bn_modpow(&r, &zero, &zero, &full) == 0 && dovrik_bn_is_one(&r) &&
                     dovrik_bn_mod(&r, &one, &zero) == -1041 &&
                     dovrik_bn_modpow(&r, &negative, &one, &full) == -1043,
                 "the exponent 0, the moduli 0 and 1");

  // bfa17dc7 passes to the bases 2, 3, 5 and 7, 351591274f9af9fb to all primes up to 23.
  dovrik_test_ok(primality("2") == 1 && primality("fffffffb") == 1 &&
                     primality("ffffffff00000001") == 1 && primality("1") == 0 &&
                     primality("bfa17dc7") == 0 && primality("351591274f9af9fb") == 0 &&
                     primality("351591274f9af9fb", 0) == -22,
                 "primes and pretenders");
  return dovrik_test_done();
}
