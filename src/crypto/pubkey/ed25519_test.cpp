/*
 * Compares X25519 and Ed25519 with OpenSSL on random keys, then tries special encodings. Each pass
 * derives public keys, a shared secret and a signature from one seed on both sides, and reuses the
 * buffers once they have been compared. The last checks use signatures whose equation holds, so
 * that only the rules on encoding and range can refuse them.
 */
#include "crypto/pubkey/ed25519.h"

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

int test_ed25519() {
  dovrik_test_plan(4);
  noise_t noise;
  bool agrees = true, signs = true;
  for (size_t len = 0; len < 40; len++) {
    const bytes_t seed = noise.bytes(32), point = noise.bytes(32), msg = noise.bytes(5 * len);
    const auto priv =
        own(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, &seed[0], 32), EVP_PKEY_free);
    // Any 32 bytes will do as a peer, so random ones also try the ignored top bit.
    const auto peer =
        own(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, &point[0], 32), EVP_PKEY_free);
    const auto exchange = own(EVP_PKEY_CTX_new(priv.get(), nullptr), EVP_PKEY_CTX_free);
    bytes_t ours(32), theirs(32), sig(64), expected(64);
    size_t size = 32;
    EVP_PKEY_get_raw_public_key(priv.get(), &theirs[0], &size);
    agrees &= dovrik_x25519_public_key(&seed[0], &ours[0]) == 0 && ours == theirs;
    EVP_PKEY_derive_init(exchange.get());
    EVP_PKEY_derive_set_peer(exchange.get(), peer.get());
    EVP_PKEY_derive(exchange.get(), &theirs[0], &size);
    agrees &= dovrik_x25519_shared(&seed[0], &point[0], &ours[0]) == 0 && ours == theirs;

    const auto key =
        own(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, &seed[0], 32), EVP_PKEY_free);
    const auto signer = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestSignInit(signer.get(), nullptr, nullptr, nullptr, key.get());
    // `size` goes in as the room for the signature, hence the new value.
    EVP_DigestSign(signer.get(), &expected[0], &(size = 64), msg.data(), msg.size());
    dovrik_ed25519_public_key(&seed[0], &ours[0]);
    dovrik_ed25519_sign(&seed[0], msg.data(), msg.size(), &sig[0]);
    // Ed25519 is deterministic, so whole signatures can be compared.
    signs &=
        sig == expected && dovrik_ed25519_verify(&ours[0], msg.data(), msg.size(), &sig[0]) == 0;
    sig[noise.below(64)] ^= 1;
    signs &= dovrik_ed25519_verify(&ours[0], msg.data(), msg.size(), &sig[0]) == -1141;
  }
  dovrik_test_ok(agrees, "X25519 agrees with the peer");
  dovrik_test_ok(signs, "so does Ed25519; a changed bit fails");

  // Under the neutral point as a key, R = neutral and S = 0 sign anything.
  const bytes_t neutral = bytes_t{1} + bytes_t(31);
  auto verify = [&](const bytes_t& pub, const bytes_t& s) {
    return dovrik_ed25519_verify(&pub[0], "", 0, (neutral + s).data());
  };
  // 0x80 puts a sign on x = 0, and 0xee to 0x7f spell p + 1; a lax decoder would read both as the
  // neutral point.
  dovrik_test_ok(
      verify(neutral, bytes_t(32)) == 0 &&
          verify(bytes_t{1} + bytes_t(30) + bytes_t{0x80}, bytes_t(32)) == -1141 &&
          verify(bytes_t{0xee} + bytes_t(30, 0xff) + bytes_t{0x7f}, bytes_t(32)) == -1141,
      "keys with a negative 0 or with y + p");
  // The order times the base point is neutral too, so only the range check can refuse this S.
  dovrik_test_ok(
      verify(neutral, unhex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010")) ==
          -1141,
      "S at the group's order");
  return dovrik_test_done();
}
