/*
 * Checks ML-KEM at its three levels, then the polynomial arithmetic beneath it. Each level runs
 * four checks in a fixed order: a known key, a known exchange with a damaged ciphertext, a fresh
 * exchange, and refusals. They share the same buffers, so the refusals work on the fresh key pair
 * after one field in each half is spoilt. With four more checks on arithmetic and arguments this
 * makes the 16 results announced in the plan.
 */
#include "crypto/pq/ml_kem.h"

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// Keys from NIST's vectors. `exchange` hashes what another implementation gives for m = d: the
// ciphertext, the secret, and the secret once the first bit of the ciphertext is flipped.
constexpr struct {
  const char *d, *z, *sk_sha256, *exchange_sha256;
} known[] = {
    {"2cb843a02ef02ee109305f39119fabf49ab90a57ffecb3a0e75e179450f52761",
     "84cc9121ae56fbf39e67adbd83ad2d3e3bb80843645206bdd9f2f629e3cc49b7",
     "0c48e1338e5329cb7850f0a8cf7bd6ea3b4071158269fc129afd984b8ee14543",
     "7bfae04d2249ffcea137e1a393f9987cd2d394a1fe81ed766f5cb518a60a9b35"},
    {"e34a701c4c87582f42264ee422d3c684d97611f2523efe0c998af05056d693dc",
     "a85768f3486bd32a01bf9a8f21ea938e648eae4e5448c34c3eb88820b159eedd",
     "104b3444c3de2b81143788d27e17648f45c80f617f906156db2258da96dead40",
     "83b5c0a25027e3a154d94cc452a58fe25b7ed04a1366bd82562d94a3feb77b0f"},
    {"49ac8b99bb1e6a8ea818261f8be68bdeaa52897e7ec6c40b530bc760ab77dce3",
     "99e3246884181f8e1dd44e0c7629093330221fd67d9b7d6e1510b2dbad8762f7",
     "2f8af73000bd5247a74312ac70386444290bc4b80da6fae05aeb1196dbd8912e",
     "3abf1309233499b15fa3a46bf385839f4408c65da967b2426f04e68315b5d292"},
};

void check_level(unsigned level) {
  const auto& p = *dovrik_ml_kem_get_params(level);
  const bytes_t d = unhex(known[level].d), z = unhex(known[level].z);
  bytes_t pk(p.pk_len), sk(p.sk_len), ct(p.ct_len), sent(32), received(32);
  dovrik_ml_kem_keygen_internal(level, &d[0], &z[0], &pk[0], &sk[0]);
  dovrik_test_ok(peer_digest(EVP_sha256(), sk) == unhex(known[level].sk_sha256), "a known key");

  // `d` serves a second time here, as the message to encapsulate.
  dovrik_ml_kem_encaps_internal(level, &pk[0], &d[0], &ct[0], &sent[0]);
  // The copy leaves `ct` intact for the digest below. Decapsulation must still return 0 for the
  // forged one: ML-KEM answers a bad ciphertext with a different secret, not with an error.
  bytes_t forged = ct;
  forged[0] ^= 1;
  dovrik_test_ok(
      dovrik_ml_kem_decaps(level, &forged[0], &sk[0], &received[0]) == 0 &&
          peer_digest(EVP_sha256(), ct + sent + received) == unhex(known[level].exchange_sha256),
      "a known ciphertext, secret and rejection");

  dovrik_test_ok(dovrik_ml_kem_keygen(level, &pk[0], &sk[0]) == 0 &&
                     dovrik_ml_kem_encaps(level, &pk[0], &ct[0], &sent[0]) == 0 &&
                     dovrik_ml_kem_decaps(level, &ct[0], &sk[0], &received[0]) == 0 &&
                     sent == received,
                 "both sides of a fresh exchange agree");

  // Coefficients take 12 bits, low bits first, and the last 32 bytes are the matrix seed. The last
  // coefficient is thus 0x10 >> 4 | 0xd0 << 4 = 0xd01 = 3329, one above the largest reduced value.
  pk[p.pk_len - 34] = 0x10, pk[p.pk_len - 33] = 0xd0;  // the last coefficient is 3329
  // The secret key ends in the 32-byte hash of the public key and 32 bytes of `z`, so this hits
  // the hash.
  sk[p.sk_len - 64] ^= 1;
  dovrik_test_ok(dovrik_ml_kem_encaps(level, &pk[0], &ct[0], &sent[0]) == -1160 &&
                     dovrik_ml_kem_decaps(level, &ct[0], &sk[0], &received[0]) == -1160,
                 "an unreduced public key and a secret key with a wrong hash are refused");
}

}  // namespace

int test_ml_kem() {
  dovrik_test_plan(16);
  for (unsigned level = 0; level < 3; level++) check_level(level);

  // The output is also an input, so this covers work in place too. The first entry gives 0 - 1 =
  // -1, which must come out as 3328.
  int16_t a[256] = {0, -3329, -6658}, b[256] = {1};
  dovrik_ml_kem_poly_sub(a, a, b);
  dovrik_test_ok(a[0] == 3328 && a[1] == 0 && a[2] == 0, "negative multiples of q reduce to 0");
  dovrik_ml_kem_poly_add(a, a, b);
  dovrik_test_ok(a[0] == 0, "so does a sum of q");

  for (int i = 0; i < 256; i++) a[i] = int16_t(7 * i + 3);
  dovrik_ml_kem_ntt(a);
  dovrik_ml_kem_invntt(a);
  bool scaled = true;
  // The largest product, 1788 * 65536, still fits an int. For i = 0 the expected value is 3 *
  // 65536 % 3329 = 197.
  for (int i = 0; i < 256; i++) scaled &= a[i] == (7 * i + 3) * 65536 % 3329;
  dovrik_test_ok(scaled, "the transform and its inverse multiply by 2^16");

  // One byte is enough, since the level must be refused before anything is written.
  uint8_t unused[1];
  dovrik_test_ok(dovrik_ml_kem_keygen(3, unused, unused) == -1160 &&
                     dovrik_ml_kem_keygen(1, nullptr, nullptr) == -1160,
                 "an unknown level, missing buffers");
  return dovrik_test_done();
}
