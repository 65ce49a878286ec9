/*
 * Checks HMAC against fixed values, twice for each id: one short message computed in place, and a
 * digest over the codes of 150 key lengths. The second covers keys shorter than, equal to and
 * longer than a block.
 */
#include "crypto/hmac.h"

#include <cstring>
#include <string>

#include "selftest/tap.h"

namespace {

std::string hex(const uint8_t* bytes, size_t len) {
  char text[129];
  dovrik_hmac_to_hex(bytes, len, text);
  return text;
}

// Codes under keys of every length up to beyond the longest block, hashed to one value to compare.
std::string all_keys(uint32_t id) {
  // Key and message lie one after the other, `len` bytes each, so at most 298 bytes are used.
  uint8_t bytes[300], code[64];
  for (size_t i = 0; i < sizeof bytes; i++) bytes[i] = uint8_t(i * 7);
  dovrik_sha256_ctx_t all;
  dovrik_sha256_init(&all);
  for (size_t len = 0; len < 150; len++) {
    dovrik_hmac_ctx_t one;
    dovrik_hmac_init(&one, id, bytes, len);
    dovrik_hmac_update(&one, bytes + len, len / 2);
    // The message goes in as two pieces, to exercise streaming: 5 bytes as 2 and 3.
    dovrik_hmac_update(&one, bytes + len + len / 2, len - len / 2);
    dovrik_hmac_final(&one, code);
    // Only the digest's length counts; the rest of `code` isn't written for the shorter hashes.
    dovrik_sha256_update(&all, code, dovrik_hmac_digest_len(id));
  }
  dovrik_sha256_final(&all, code);
  return hex(code, 32);
}

}  // namespace

int test_hmac() {
  // The last row's id is outside the enum and expects the values of SHA-256.
  static constexpr struct {
    uint32_t id;
    const char *jefe, *all_keys;
  } cases[] = {
      {DOVRIK_HMAC_SHA224, "a30e01098bc6dbbf45690f3a7e9e6d0f8bbea2a39e6148008fd05e44",
       "ee5e4df4424782ee1b50de7e9ea0633f22a69766100234f18c6dd9c760bb8b76"},
      {DOVRIK_HMAC_SHA256, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843",
       "6e991fe807c5054e98874a65479af60c6f9ae55f9364887136c8729da3247447"},
      {DOVRIK_HMAC_SHA384,
       "af45d2e376484031617f78d2b58a6b1b9c7ef464f5a01b47e42ec3736322445e"
       "8e2240ca5e69e2c78b3239ecfab21649",
       "0787e472bf859dd47b140e18004b65227e7cc341217d552fe55df82b01c2eec3"},
      {DOVRIK_HMAC_SHA512,
       "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea250554"
       "9758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737",
       "05efad96a7540b29f5ee5e30af7e9e413e04387af44e395557b4142bcaf71546"},
      {7, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843",
       "6e991fe807c5054e98874a65479af60c6f9ae55f9364887136c8729da3247447"},
  };
  dovrik_test_plan(2 * std::size(cases));
  for (const auto& c : cases) {
    // The array is longer than the 28-byte message because the code, up to 64 bytes, replaces it.
    uint8_t code[64] = "what do ya want for nothing?";
    dovrik_hmac_compute(c.id, "Jefe", 4, code, 28, code);  // in place
    dovrik_test_ok(hex(code, dovrik_hmac_digest_len(c.id)) == c.jefe, "a published code");
    dovrik_test_ok(all_keys(c.id) == c.all_keys, "keys of every length");
  }
  return dovrik_test_done();
}
