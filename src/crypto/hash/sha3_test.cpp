/*
 * Compares the hashes and the SHAKEs with a peer implementation for every input length below 350,
 * both at once and in pieces. The whole comparison runs twice, the second time while a
 * `dovrik_crypto_portable_t` is alive.
 */
#include "crypto/hash/sha3.h"

#include "crypto/crypto_cpu.h"
#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// The order must match the fields of the struct below, which is filled by position.
#define SHA3(n)                                                                              \
  {                                                                                          \
    EVP_sha3_##n, dovrik_sha3_##n##_init, dovrik_sha3_##n##_update, dovrik_sha3_##n##_final, \
        dovrik_sha3_##n##_hex                                                                \
  }
constexpr struct {
  const EVP_MD* (*peer)();
  void (*init)(dovrik_sha3_ctx_t*);
  void (*update)(dovrik_sha3_ctx_t*, const void*, size_t);
  void (*final)(dovrik_sha3_ctx_t*, uint8_t*);
  void (*hex)(const void*, size_t, char*);
} hashes[] = {SHA3(224), SHA3(256), SHA3(384), SHA3(512)};

void check_all_lengths() {
  noise_t noise;
  bool hashes_agree = true, shakes_agree = true;
  // Two blocks of the widest rate, 168 bytes, are 336, so even SHAKE128 gets past its second
  // block.
  for (size_t len = 0; len < 350; len++) {
    const bytes_t data = noise.bytes(len);
    dovrik_sha3_ctx_t ctx;
    for (const auto& hash : hashes) {
      uint8_t digest[64];
      char text[129];
      hash.init(&ctx);
      noise.split(len, [&](size_t at, size_t n) { hash.update(&ctx, &data[at], n); });
      hash.final(&ctx, digest);
      hash.hex(data.data(), len, text);
      const bytes_t expected = peer_digest(hash.peer(), data);
      hashes_agree &= equals(digest, expected) && unhex(text) == expected;
    }
    // 400 bytes are more than two blocks of either SHAKE, so squeezing has to permute on its way.
    bytes_t out(400);
    dovrik_shake256(data.data(), len, out.data(), 400);
    shakes_agree &= out == peer_digest(EVP_shake256(), data, 400);
    dovrik_shake128(data.data(), len, out.data(), 400);
    shakes_agree &= out == peer_digest(EVP_shake128(), data, 400);
    // Cleared so that the one-call result can't pass for the streamed one.
    out.assign(400, 0);
    dovrik_shake128_init(&ctx);
    noise.split(len, [&](size_t at, size_t n) { dovrik_shake128_absorb(&ctx, &data[at], n); });
    dovrik_shake128_finalize(&ctx);
    noise.split(400, [&](size_t at, size_t n) { dovrik_shake128_squeeze(&ctx, &out[at], n); });
    shakes_agree &= out == peer_digest(EVP_shake128(), data, 400);
  }
  dovrik_test_ok(hashes_agree, "the hashes agree with the peer across two blocks");
  dovrik_test_ok(shakes_agree, "so do the SHAKEs, however they are squeezed");
}

}  // namespace

int test_sha3() {
  dovrik_test_plan(4);
  check_all_lengths();
  // Nothing refers to this object; its effect lies in its lifetime, so it must stand between the
  // two runs.
  const dovrik_crypto_portable_t portable;
  check_all_lengths();
  return dovrik_test_done();
}
