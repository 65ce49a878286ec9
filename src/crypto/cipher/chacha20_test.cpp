/*
 * Compares sealing, opening and bare tags with the linked OpenSSL, with known results and at the
 * limits on length and counter. The AEAD comparison runs twice, first with whatever code the
 * processor allows and at the end with the portable code alone. Inputs come from a generator with
 * a fixed start, so both runs see the same bytes.
 */
#include "crypto/cipher/chacha20.h"

#include "crypto/crypto_cpu.h"
#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

bool aead_agrees() {
  noise_t noise;
  bool good = true;
  for (size_t i = 0; i < 200; i++) {
    // Lengths are 0 to 49, then multiples of 64 from 0 to 2,496, then anything below 3,000.
    const size_t len = i < 50 ? i : i < 90 ? 64 * (i - 50) : noise.below(3000);
    const bytes_t key = noise.bytes(32), nonce = noise.bytes(12), aad = noise.bytes(i % 40);
    const bytes_t plain = noise.bytes(len);
    bytes_t data = plain + bytes_t(16);
    uint8_t* p = data.data();
    dovrik_chacha20_poly1305_seal(&key[0], &nonce[0], aad.data(), aad.size(), p, len, p, p + len);
    good &= data == peer_encrypt(EVP_chacha20_poly1305(), key, nonce, plain, aad);
    auto open = [&] {
      return dovrik_chacha20_poly1305_open(&key[0], &nonce[0], aad.data(), aad.size(), p, len,
                                           p + len, p);
    };
    // The flipped bit may fall in the ciphertext or in the tag behind it. Once it is flipped back,
    // opening can succeed only if the refused call left the buffer unchanged.
    const size_t at = noise.below(len + 16);
    data[at] ^= 1;
    good &= open() == DOVRIK_ERR_CHACHA_TAG;
    data[at] ^= 1;
    good &= open() == 0 && equals(p, plain);
  }
  return good;
}

bool mac_is(const bytes_t& key, const bytes_t& msg, const bytes_t& expected) {
  uint8_t tag[16];
  return dovrik_poly1305_mac(key.data(), msg.data(), msg.size(), tag) == 0 && equals(tag, expected);
}

// With all bits set, every limb is as large as it gets.
bool largest_limbs_agree() {
  const bytes_t key(32, 0xff), msg(1040, 0xff);
  bytes_t expected(16);
  EVP_Q_mac(nullptr, "POLY1305", nullptr, nullptr, nullptr, &key[0], 32, &msg[0], msg.size(),
            &expected[0], 16, nullptr);
  return mac_is(key, msg, expected);
}

}  // namespace

int test_chacha20() {
  dovrik_test_plan(7);
  dovrik_test_ok(aead_agrees(), "seal agrees with the peer; a forgery leaves the buffer alone");

  const bytes_t key = unhex("85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b");
  const std::string_view text = "Cryptographic Forum Research Group";
  dovrik_test_ok(mac_is(key, {text.begin(), text.end()}, unhex("a8061dc1305136c6c22b8baf0c0127a9")),
                 "a published Poly1305 tag");
  // Here r is 2 and s is 0. The block counts as 2^129 - 1, doubled 2^130 - 2, which is p + 3, so
  // the tag is 3.
  dovrik_test_ok(mac_is(bytes_t{2} + bytes_t(31), bytes_t(16, 0xff), bytes_t{3} + bytes_t(15)),
                 "a sum between p and 2^130 is reduced");
  dovrik_test_ok(largest_limbs_agree(), "no carry is lost");

  bytes_t data(65536);
  uint8_t *p = data.data(), tag[16];
  const uint8_t* k = key.data();
  // One byte of AAD takes 16 and 65,505 bytes take 65,520, which is 16 too many; 16 + 65,504 just
  // fits. Rounding SIZE_MAX up would wrap.
  dovrik_test_ok(dovrik_chacha20_poly1305_seal(k, k, k, 1, p, 65505, p, tag) == -1150 &&
                     dovrik_chacha20_poly1305_seal(k, k, k, 1, p, SIZE_MAX, p, tag) == -1150 &&
                     data == bytes_t(65536) &&
                     dovrik_chacha20_poly1305_seal(k, k, k, 16, p, 65504, p, tag) == 0,
                 "the bound is checked before anything is written");

  // The peer reads a 16-byte IV: the block counter in little-endian order, then the nonce, here
  // the first 12 bytes of the key.
  const bytes_t last_block = peer_encrypt(EVP_chacha20(), key, bytes_t(4, 0xff) + key, bytes_t(64));
  uint8_t block[65] = {};
  dovrik_test_ok(dovrik_chacha20_crypt(k, k, UINT32_MAX, block, 65) == -1150 &&
                     dovrik_chacha20_crypt(k, k, UINT32_MAX, block, 64) == 0 &&
                     equals(block, last_block),
                 "the last block can be used, the counter does not wrap");

  // Lives until the function returns, so checks placed after it run portable code too.
  const dovrik_crypto_portable_t portable;
  dovrik_test_ok(aead_agrees(), "the portable code agrees too");
  return dovrik_test_done();
}
