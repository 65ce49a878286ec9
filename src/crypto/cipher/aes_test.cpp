/*
 * Checks the AES modes and GCM against a published block and against OpenSSL's EVP ciphers, with
 * generated keys, lengths and splits. Each check folds its comparisons into one bool, which
 * becomes one test result. The agreement checks run twice, the second time while a
 * `dovrik_crypto_portable_t` object is alive; the refusals run once, in between.
 */
#include "crypto/cipher/aes.h"

#include "crypto/cipher/aes_gcm.h"
#include "crypto/crypto_cpu.h"
#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// Pairs a key length with the peer's ciphers for it. The loops index it modulo 3, so neighbouring
// rounds use different key sizes.
constexpr struct {
  size_t key_len;
  const EVP_CIPHER* (*cbc)(), *(*ctr)(), *(*gcm)();
} sizes[] = {
    {16, EVP_aes_128_cbc, EVP_aes_128_ctr, EVP_aes_128_gcm},
    {24, EVP_aes_192_cbc, EVP_aes_192_ctr, EVP_aes_192_gcm},
    {32, EVP_aes_256_cbc, EVP_aes_256_ctr, EVP_aes_256_gcm},
};

bool published_block() {
  const bytes_t key = unhex("2b7e151628aed2a6abf7158809cf4f3c");
  const bytes_t plain = unhex("6bc1bee22e409f96e93d7e117393172a");
  uint8_t block[16];
  // The decryption works in place on the block just compared, so the order of these conditions
  // matters.
  return dovrik_aes_ecb_encrypt_oneshot(key.data(), 16, plain.data(), block) == 0 &&
         equals(block, unhex("3ad77bb40d7a3660a89ecaf32466ef97")) &&
         dovrik_aes_ecb_decrypt_oneshot(key.data(), 16, block, block) == 0 && equals(block, plain);
}

bool modes_agree() {
  noise_t noise;
  bool good = true;
  for (size_t blocks = 1; blocks < 60; blocks++) {
    const auto& size = sizes[blocks % 3];
    const bytes_t key = noise.bytes(size.key_len), iv = noise.bytes(16);
    bytes_t plain = noise.bytes(16 * blocks), data = plain;
    uint8_t* p = data.data();
    dovrik_aes_cbc_encrypt_oneshot(key.data(), key.size(), iv.data(), p, data.size(), p);
    good &= data == peer_encrypt(size.cbc(), key, iv, plain);
    dovrik_aes_ctx_t ctx;
    bytes_t back(data.size());
    dovrik_aes_init(&ctx, key.data(), key.size(), false);
    // Pieces of 144 bytes are nine blocks, one more than the eight that the x86 code takes at
    // once, so a full piece runs its wide and its single step. The IV of a later piece is the
    // ciphertext block before it, which is why the output goes to `back` and leaves `data` intact.
    for (size_t at = 0; at < data.size(); at += 144)
      dovrik_aes_cbc_decrypt(&ctx, at ? p + at - 16 : iv.data(), p + at, &back[at],
                             std::min<size_t>(144, data.size() - at));
    good &= back == plain;
    dovrik_aes_cbc_decrypt_oneshot(key.data(), key.size(), iv.data(), p, data.size(), p);
    good &= data == plain;

    // Cuts 0 to 15 bytes off, so that CTR also ends inside a block: 17 blocks become 271 bytes.
    // `data` holds the plaintext again by now and keeps its full size, hence the comparison by
    // pointer.
    for (size_t cut = blocks % 16; cut > 0; cut--) plain.pop_back();
    dovrik_aes_ctr_oneshot(key.data(), key.size(), iv.data(), p, plain.size(), p);
    good &= equals(p, peer_encrypt(size.ctr(), key, iv, plain));
  }
  return good;
}

// From fffffffd the fourth block, at offset 48, has the count 00000000. A carry into the byte 0c
// would change that block. The 145 bytes take ten counters, the last for a single byte, so the
// next unused count is 7.
bool counter_wraps() {
  const bytes_t key(16, 7);
  bytes_t counter = unhex("0102030405060708090a0b0c fffffffd"), stream(145);
  bytes_t fourth = unhex("0102030405060708090a0b0c 00000000");
  dovrik_aes_ecb_encrypt_oneshot(key.data(), 16, fourth.data(), fourth.data());
  dovrik_aes_ctx_t ctx;
  dovrik_aes_init(&ctx, key.data(), 16, false);
  // The input is zeros, so `stream` receives the bare keystream. The context was set up for
  // decryption, which CTR must accept too.
  dovrik_aes_ctr_crypt(&ctx, counter.data(), stream.data(), stream.data(), 145, counter.data());
  return equals(&stream[48], fourth) && counter == unhex("0102030405060708090a0b0c 00000007");
}

bool gcm_agrees() {
  noise_t noise;
  bool good = true;
  for (size_t i = 0; i < 150; i++) {
    const auto& size = sizes[i % 3];
    // IVs run from 1 to 16 bytes, so both the 12-byte case and the hashed ones come up.
    const bytes_t key = noise.bytes(size.key_len), iv = noise.bytes(1 + i % 16);
    const bytes_t aad = noise.bytes(i % 5 ? noise.below(200) : 0);
    // The first 40 rounds take 0 to 19 bytes, around the edge of one block; later ones can exceed
    // the 4096-byte slice.
    const bytes_t plain = noise.bytes(i < 40 ? i / 2 : noise.below(9000));
    const bytes_t sealed = peer_encrypt(size.gcm(), key, iv, plain, aad);
    const size_t len = plain.size();

    bytes_t data(sealed.size());
    dovrik_aes_gcm_t gcm;
    dovrik_aes_gcm_init(&gcm, key.data(), key.size(), iv.data(), iv.size());
    noise.split(aad.size(), [&](size_t at, size_t n) { dovrik_aes_gcm_aad(&gcm, &aad[at], n); });
    noise.split(len, [&](size_t at, size_t n) {
      dovrik_aes_gcm_encrypt_update(&gcm, &plain[at], &data[at], n);
    });
    good &= dovrik_aes_gcm_final(&gcm, &data[len], 16, false) == 0 && data == sealed;

    // The same stream backwards, this time in place: `data` holds the ciphertext with its tag
    // behind it.
    dovrik_aes_gcm_init(&gcm, key.data(), key.size(), iv.data(), iv.size());
    noise.split(aad.size(), [&](size_t at, size_t n) { dovrik_aes_gcm_aad(&gcm, &aad[at], n); });
    noise.split(len, [&](size_t at, size_t n) {
      dovrik_aes_gcm_decrypt_update(&gcm, &data[at], &data[at], n);
    });
    good &= dovrik_aes_gcm_final(&gcm, &data[len], 16, true) == 0 && equals(data.data(), plain);
    data = sealed;

    // The tag length goes through 12 to 16. Opening overwrites `data`, so it is restored from
    // `sealed` before the next call.
    auto open = [&] {
      return dovrik_aes_gcm_decrypt_oneshot(key.data(), key.size(), iv.data(), iv.size(),
                                            aad.data(), aad.size(), data.data(), len, data.data(),
                                            &data[len], 12 + i % 5);
    };
    good &= open() == 0 && equals(data.data(), plain);
    data = sealed;
    // Flips a bit in the ciphertext or the first 12 bytes of the tag. A later tag byte might lie
    // outside a shortened tag and go unnoticed.
    data[noise.below(len + 12)] ^= 1;
    good &= open() == -1 && equals(data.data(), bytes_t(len));
  }
  return good;
}

void check_engine() {
  dovrik_test_ok(published_block(), "a published block, both ways");
  dovrik_test_ok(modes_agree(), "CBC and CTR agree with the peer, in place");
  dovrik_test_ok(counter_wraps(), "the counter wraps in its last four bytes");
  dovrik_test_ok(gcm_agrees(), "GCM agrees with the peer at every split; a forgery leaves zeros");
}

void check_refusals() {
  uint8_t b[32] = {};
  dovrik_aes_ctx_t ctx;
  dovrik_aes_init(&ctx, b, 16, true);
  // The refused 20-byte key must leave the 16-byte encryption context usable, because the next
  // conditions rely on it.
  bool refused = dovrik_aes_init(&ctx, b, 20, true) == -22 &&
                 dovrik_aes_ecb_decrypt(&ctx, b, b) == -22 &&
                 dovrik_aes_cbc_encrypt(&ctx, b, b, b, 0) == -22 &&
                 dovrik_aes_cbc_encrypt(&ctx, b, b, b, 17) == -22 &&
                 dovrik_aes_ctr_crypt(&ctx, nullptr, b, b, 0, nullptr) == -22;
  dovrik_aes_reset(&ctx);
  refused &= dovrik_aes_ecb_decrypt(&ctx, b, b) == -22;
  // `b` served as output throughout and must still be zero, which shows that no refused call wrote
  // to it.
  dovrik_test_ok(refused && equals(b, bytes_t(32)), "wrong lengths, direction, and a wiped key");

  // AAD and input always have length 1 here, so a null pointer for either is an error and not an
  // empty buffer.
  auto seal = [&](size_t iv_len, const void* aad, const uint8_t* in, uint8_t* out, size_t tag_len) {
    return dovrik_aes_gcm_encrypt_oneshot(b, 16, b, iv_len, aad, 1, in, 1, out, b, tag_len);
  };
  dovrik_test_ok(seal(12, nullptr, b, b, 16) == -22 && seal(12, b, nullptr, b, 16) == -22 &&
                     seal(12, b, b, nullptr, 16) == -22 && seal(0, b, b, b, 16) == -22 &&
                     seal(17, b, b, b, 16) == -22 && seal(12, b, b, b, 11) == -22,
                 "GCM refuses a length without its buffer, and odd IVs and tags");

  dovrik_aes_gcm_t gcm;
  dovrik_aes_gcm_init(&gcm, b, 16, b, 12);
  dovrik_test_ok(
      dovrik_aes_gcm_encrypt_update(&gcm, b, b, 0) == 0 && dovrik_aes_gcm_aad(&gcm, b, 1) == 0 &&
          dovrik_aes_gcm_encrypt_update(&gcm, b, b, 1) == 0 &&
          dovrik_aes_gcm_encrypt_update(&gcm, b, b, size_t(1) << 36) == -22 &&
          dovrik_aes_gcm_aad(&gcm, b, 1) == -22 && dovrik_aes_gcm_final(&gcm, b, 16, false) == 0 &&
          dovrik_aes_gcm_final(&gcm, b, 16, false) == -22 &&
          dovrik_aes_gcm_encrypt_update(&gcm, b, b, 1) == -22,
      "GCM calls out of order or beyond the counter");
}

}  // namespace

int test_aes() {
  // Four results from each run of `check_engine` and three refusals; a new check must change this
  // number.
  dovrik_test_plan(11);
  check_engine();
  check_refusals();
  // Has to stay in scope until the second run has finished.
  const dovrik_crypto_portable_t portable;
  check_engine();
  return dovrik_test_done();
}
