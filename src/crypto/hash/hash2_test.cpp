/*
 * Compares SHA-1 and BLAKE2s with the peer's digests, hashing each message both whole and in
 * pieces. SHA-1 is run a second time for the portable code.
 */
#include "crypto/hash/hash2.h"

#include "crypto/crypto_cpu.h"
#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

template <class Ctx>
bool agrees(const EVP_MD* md, const Ctx& fresh, void (*update)(Ctx*, const void*, size_t),
            void (*final)(Ctx*, uint8_t*), void (*oneshot)(const void*, size_t, uint8_t*)) {
  noise_t noise;
  bool good = true;
  for (size_t i = 0; i < 300; i++) {
    // The first 200 messages have the lengths 0 to 199, which covers the edges of the first three
    // blocks; the rest vary below 3000.
    const bytes_t data = noise.bytes(i < 200 ? i : noise.below(3000));
    const bytes_t expected = peer_digest(md, data);
    uint8_t whole[32], pieces[32];
    oneshot(data.data(), data.size(), whole);
    // Final spends a context, so each message starts from a copy of the prepared one.
    Ctx ctx = fresh;
    noise.split(data.size(), [&](size_t at, size_t n) { update(&ctx, &data[at], n); });
    final(&ctx, pieces);
    good &= equals(whole, expected) && equals(pieces, expected);
  }
  return good;
}

bool sha1_agrees() {
  dovrik_sha1_ctx_t fresh;
  dovrik_sha1_init(&fresh);
  return agrees(EVP_sha1(), fresh, dovrik_sha1_update, dovrik_sha1_final, dovrik_sha1);
}

}  // namespace

int test_hash2() {
  dovrik_test_plan(4);
  dovrik_test_ok(sha1_agrees(), "SHA-1 agrees with the peer");

  dovrik_blake2s_ctx_t ctx;
  // 33 is out of range and falls back to 32, so the result can be compared with the peer's 32-byte
  // digest.
  dovrik_blake2s_init(&ctx, 33);
  dovrik_test_ok(
      agrees(EVP_blake2s256(), ctx, dovrik_blake2s_update, dovrik_blake2s_final, dovrik_blake2s),
      "BLAKE2s agrees with the peer; an impossible length means 32");
  bytes_t digest(16);
  dovrik_blake2s_init(&ctx, 16);
  dovrik_blake2s_update(&ctx, "abc", 3);
  dovrik_blake2s_final(&ctx, digest.data());
  dovrik_test_ok(digest == unhex("aa4938119b1dc7b87cbad0ffd200d0ae"), "BLAKE2s of 16 bytes");

  // Declared after the first SHA-1 run, so that only the run below falls within its lifetime.
  const dovrik_crypto_portable_t portable;
  dovrik_test_ok(sha1_agrees(), "so does the portable SHA-1");
  return dovrik_test_done();
}
