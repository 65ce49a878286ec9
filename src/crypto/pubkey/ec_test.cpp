/*
 * Checks the curve code against OpenSSL as an independent peer, then against input it must refuse.
 * On each curve the two sides swap encoded public keys, agree on an ECDH secret and verify one
 * another's ECDSA signatures. Edge cases on P-521 follow, where one check leaves the key at
 * infinity that the next one uses.
 */
#define OPENSSL_SUPPRESS_DEPRECATED  // EC_KEY takes plain numbers and points
#include "crypto/pubkey/ec.h"

#include <openssl/ec.h>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// 66 bytes hold a P-521 number, and the leading zeros of a shorter one do no harm. The caller owns
// the result.
BIGNUM* to_peer(const dovrik_bn_t& a) {
  uint8_t bytes[66];
  dovrik_bn_to_bytes(&a, bytes, 66);
  return BN_bin2bn(bytes, 66, nullptr);
}

// BN_bn2bin drops leading zeros, so the length it returns has to go along with the bytes.
void from_peer(dovrik_bn_t* r, const BIGNUM* a) {
  uint8_t bytes[66];
  dovrik_bn_from_bytes(r, bytes, BN_bn2bin(a, bytes));
}

void check_with_peer(int curve, int nid) {
  const auto theirs = own(EC_KEY_new_by_curve_name(nid), EC_KEY_free),
             ours = own(EC_KEY_new_by_curve_name(nid), EC_KEY_free);
  dovrik_ec_privkey_t priv;
  dovrik_ec_pubkey_t pub, peer{curve, {}};
  uint8_t bytes[133];
  size_t len;
  dovrik_ec_keygen(curve, &priv, &pub);
  dovrik_ec_point_encode(&pub.Q, curve, bytes, sizeof bytes, &len);
  // `ours` gets the public half alone, enough to verify with and to be the peer's partner in ECDH.
  EC_KEY_oct2key(ours.get(), bytes, len, nullptr);
  EC_KEY_generate_key(theirs.get());
  EC_POINT_point2oct(EC_KEY_get0_group(theirs.get()), EC_KEY_get0_public_key(theirs.get()),
                     POINT_CONVERSION_UNCOMPRESSED, bytes, len, nullptr);
  dovrik_ec_point_decode(&peer.Q, curve, bytes, len);

  dovrik_bn_t secret, expected;
  dovrik_bn_from_bytes(
      &expected, bytes,
      ECDH_compute_key(bytes, 66, EC_KEY_get0_public_key(ours.get()), theirs.get(), nullptr));
  dovrik_test_ok(
      dovrik_ec_ecdh(&priv, &peer, &secret) == 0 && dovrik_bn_cmp(&secret, &expected) == 0,
      "ECDH with the peer");

  bool good = true;
  int hash = 0;
  for (const EVP_MD* md : {EVP_sha256(), EVP_sha384(), EVP_sha512()}) {
    const bytes_t digest = peer_digest(md, {'a'});
    const auto signature =
        own(ECDSA_do_sign(&digest[0], int(digest.size()), theirs.get()), ECDSA_SIG_free);
    dovrik_ecdsa_sig_t sig;
    from_peer(&sig.r, ECDSA_SIG_get0_r(signature.get()));
    from_peer(&sig.s, ECDSA_SIG_get0_s(signature.get()));
    good &= dovrik_ecdsa_verify(&peer, hash, "a", 1, &sig) == 0 &&
            dovrik_ecdsa_verify(&peer, hash, "b", 1, &sig) == -1121;
    // s + n equals s modulo n, so only a range check on s can refuse it.
    dovrik_bn_add(&sig.s, &sig.s, dovrik_ec_get_params(curve)->n);
    good &= dovrik_ecdsa_verify(&peer, hash, "a", 1, &sig) == -1121;
    // `hash` steps on here, after its last use in the pass, to stay level with `md`.
    dovrik_ecdsa_sign(&priv, hash++, "a", 1, &sig);
    // set0 takes ownership of both numbers and frees the old r and s, which were copied out above.
    ECDSA_SIG_set0(signature.get(), to_peer(sig.r), to_peer(sig.s));
    good &= ECDSA_do_verify(&digest[0], int(digest.size()), signature.get(), ours.get()) == 1;
  }
  dovrik_test_ok(good, "ECDSA both ways with every hash; another message and s + n fail");
}

}  // namespace

int test_ec() {
  dovrik_test_plan(9);
  check_with_peer(1, NID_X9_62_prime256v1);
  check_with_peer(2, NID_secp384r1);
  check_with_peer(3, NID_secp521r1);

  const dovrik_ec_params_t& p521 = *dovrik_ec_get_params(3);
  dovrik_ec_pubkey_t pub{3, *p521.G};
  // (x, p - y) is the negative of G.
  dovrik_bn_sub(&pub.Q.y, p521.p, &pub.Q.y);
  dovrik_test_ok(dovrik_ec_point_add(&pub.Q, &pub.Q, p521.G, 3) == 0 && pub.Q.infinity,
                 "G - G is at infinity");

  // Under the key at infinity, r = G.x and s = e would pass.
  dovrik_ecdsa_sig_t sig{p521.G->x, {}};
  // e / s is then 1 and the key's multiple vanishes, which leaves G itself, with x equal to r.
  dovrik_bn_from_bytes(&sig.s, peer_digest(EVP_sha256(), {'a'}).data(), 32);
  const dovrik_ec_privkey_t priv{3, sig.s};
  const dovrik_ec_pubkey_t off_curve{3, {p521.G->x, p521.G->x, 0}};
  dovrik_test_ok(dovrik_ecdsa_verify(&pub, 0, "a", 1, &sig) == -1121 &&
                     dovrik_ec_ecdh(&priv, &pub, &sig.r) == -1122 &&
                     dovrik_ec_ecdh(&priv, &off_curve, &sig.r) == -1122,
                 "keys at infinity and off the curve");

  // One byte more than the 133 of an encoding, so that len + 1 stays inside the buffer.
  uint8_t bytes[134] = {};
  size_t len;
  dovrik_ec_point_encode(p521.G, 3, bytes, sizeof bytes, &len);
  const int trailing = dovrik_ec_point_decode(&pub.Q, 3, bytes, len + 1);
  // x + p is below 2^522, so it still fits 66 bytes; the decoder must refuse it, not reduce it.
  dovrik_bn_add(&sig.r, &p521.G->x, p521.p);
  dovrik_bn_to_bytes(&sig.r, bytes + 1, 66);
  dovrik_test_ok(trailing == -1122 && dovrik_ec_point_decode(&pub.Q, 3, bytes, len) == -1122 &&
                     dovrik_ec_point_decode(&pub.Q, 4, bytes, len) == -1120,
                 "a trailing byte, x + p, an unknown curve");
  return dovrik_test_done();
}
