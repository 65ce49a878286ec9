// crypto/crypto_testing.h — what the tests of this folder share: byte strings, repeatable noise and
// the linked OpenSSL as a peer.
#pragma once

#include <openssl/evp.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/hex.h"

namespace crypto_testing {

using bytes_t = std::vector<uint8_t>;

// Blanks may stand between bytes. The result's data() is never null.
inline bytes_t unhex(std::string_view text) {
  bytes_t bytes;
  bytes.reserve(1);
  for (size_t i = 0; i + 1 < text.size(); i += text[i] == ' ' ? 1 : 2)
    if (text[i] != ' ')
      bytes.push_back(uint8_t(dovrik_hex_digit(text[i]) * 16 + dovrik_hex_digit(text[i + 1])));
  return bytes;
}

inline bytes_t operator+(bytes_t a, const bytes_t& b) {
  for (uint8_t byte : b) a.push_back(byte);
  return a;
}

inline bool equals(const uint8_t* bytes, const bytes_t& expected) {
  return std::equal(expected.begin(), expected.end(), bytes);
}

// The same numbers in every run, so that a failure can be repeated.
class noise_t {
 public:
  size_t below(size_t limit) {
    state_ = state_ * 6364136223846793005 + 1442695040888963407;
    return (state_ >> 33) % limit;
  }

  // The result's data() is never null.
  bytes_t bytes(size_t len) {
    bytes_t result;
    result.reserve(std::max<size_t>(len, 1));
    while (result.size() < len) result.push_back(uint8_t(below(256)));
    return result;
  }

  // Calls `piece(offset, length)` for consecutive pieces of `len` bytes, some of them empty.
  template <class Fn>
  void split(size_t len, Fn piece) {
    for (size_t at = 0; at < len;) {
      const size_t n = std::min(len - at, below(below(2) ? 20 : 400));
      piece(at, n);
      at += n;
    }
  }

 private:
  uint64_t state_ = 1;
};

// Owns an object of the peer.
template <class T>
std::unique_ptr<T, void (*)(T*)> own(T* object, void (*release)(T*)) {
  return {object, release};
}

// Encrypts without padding; an AEAD's 16-byte tag follows the ciphertext.
inline bytes_t peer_encrypt(const EVP_CIPHER* cipher, const bytes_t& key, const bytes_t& iv,
                            const bytes_t& plain, const bytes_t& aad = {}) {
  const auto ctx = own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const bool aead = EVP_CIPHER_get_flags(cipher) & EVP_CIPH_FLAG_AEAD_CIPHER;
  bytes_t out(plain.size() + (aead ? 16 : 0));
  int n;
  EVP_EncryptInit_ex(ctx.get(), cipher, nullptr, nullptr, nullptr);
  if (aead) EVP_CIPHER_CTX_ctrl(ctx.get(), EVP_CTRL_AEAD_SET_IVLEN, int(iv.size()), nullptr);
  EVP_EncryptInit_ex(ctx.get(), nullptr, nullptr, key.data(), iv.data());
  EVP_CIPHER_CTX_set_padding(ctx.get(), 0);
  if (!aad.empty()) EVP_EncryptUpdate(ctx.get(), nullptr, &n, aad.data(), int(aad.size()));
  if (!plain.empty()) EVP_EncryptUpdate(ctx.get(), out.data(), &n, plain.data(), int(plain.size()));
  EVP_EncryptFinal_ex(ctx.get(), out.data() + plain.size(), &n);
  if (aead) EVP_CIPHER_CTX_ctrl(ctx.get(), EVP_CTRL_AEAD_GET_TAG, 16, &out[plain.size()]);
  return out;
}

// `xof_len` is the output length of a SHAKE.
inline bytes_t peer_digest(const EVP_MD* md, const bytes_t& data, size_t xof_len = 0) {
  const auto ctx = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  bytes_t out(xof_len ? xof_len : EVP_MD_get_size(md));
  EVP_DigestInit_ex(ctx.get(), md, nullptr);
  EVP_DigestUpdate(ctx.get(), data.data(), data.size());
  if (xof_len)
    EVP_DigestFinalXOF(ctx.get(), out.data(), xof_len);
  else
    EVP_DigestFinal_ex(ctx.get(), out.data(), nullptr);
  return out;
}

}  // namespace crypto_testing
