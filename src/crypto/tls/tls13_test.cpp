/*
 * Checks the TLS 1.3 derivations against published examples, against OpenSSL's HMAC, and at the
 * limits of their arguments. Return codes are ignored in the first three checks, where a failure
 * shows as wrong bytes.
 */
#include "crypto/tls/tls13.h"

#include <openssl/hmac.h>

#include <string>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

int test_tls13() {
  dovrik_test_plan(4);
  const bytes_t ikm(22, 0x0b), salt = unhex("000102030405060708090a0b0c"),
                               info = unhex("f0f1f2f3f4f5f6f7f8f9");
  uint8_t early[48], handshake[48], master[48], out[48];
  // The extracted key is not compared itself; a mistake in it would spoil the 42 expanded bytes.
  dovrik_tls13_hkdf_extract(0, &salt[0], salt.size(), &ikm[0], ikm.size(), early);
  dovrik_tls13_hkdf_expand(0, early, 32, &info[0], info.size(), out, 42);
  dovrik_test_ok(equals(out, unhex("3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5b"
                                   "f34007208d5b887185865")),
                 "the first example of RFC 5869");

  const bytes_t shared = unhex("8bd4054fb55b9d63fdfbacf9f04b9f0d35e6d63f537563efd46272900f89492d");
  // There is no PSK, so the first stage runs on its default input. Comparing the master secret
  // covers the two stages it is built from.
  dovrik_tls13_key_schedule(0, nullptr, 0, &shared[0], 32, early, handshake, master);
  dovrik_test_ok(
      equals(master, unhex("18df06843d13a08bf2a449844c5f8a478001bc4d4c627984d5a41da8d0402919")),
      "the first handshake of RFC 8448");

  // The label's input to HKDF written out by hand: 48 bytes wanted, a 14-byte label "tls13
  // finished", an empty context, and the block counter 1. One SHA-384 block fills the key, so one
  // HMAC call is enough.
  const bytes_t label = unhex("0030 0e 746c73313320 66696e6973686564 00 01");
  uint8_t key[48], expected[48];
  HMAC(EVP_sha384(), master, 32, &label[0], label.size(), key, nullptr);
  HMAC(EVP_sha384(), key, 48, peer_digest(EVP_sha384(), ikm).data(), 48, expected, nullptr);
  dovrik_tls13_finished_verify(1, master, 32, &ikm[0], ikm.size(), out);
  dovrik_test_ok(equals(out, {expected, expected + 48}), "Finished with SHA-384");

  auto expand = [&](size_t label_len, const void* context, size_t context_len) {
    return dovrik_tls13_hkdf_expand_label(0, master, 32, std::string(label_len, 'a').c_str(),
                                          context, context_len, out, 32);
  };
  // A label of 246 fills the 256-byte buffer exactly, and one more byte in label or context fails.
  // 8161 is 255 * 32 + 1; `out` has 48 bytes, so that length must be refused before anything is
  // written.
  dovrik_test_ok(expand(246, nullptr, 0) == 0 && expand(247, nullptr, 0) == -1101 &&
                     expand(246, key, 1) == -1101 && expand(1, nullptr, 1) == -22 &&
                     dovrik_tls13_hkdf_expand(0, master, 32, nullptr, 0, out, 8161) == -1101 &&
                     dovrik_tls13_key_schedule(2, nullptr, 0, nullptr, 0, out, out, out) == -1100,
                 "long labels and outputs, a missing context, an unknown hash");
  return dovrik_test_done();
}
