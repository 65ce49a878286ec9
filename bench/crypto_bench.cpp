// Ciphers and hashes on 16 KB, key agreement and signatures, beside the linked OpenSSL.
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <cstdlib>
#include <ctime>

#include "bench.h"
#include "crypto/cipher/aes_gcm.h"
#include "crypto/cipher/chacha20.h"
#include "crypto/crypto_testing.h"
#include "crypto/hash/hash2.h"
#include "crypto/hash/sha3.h"
#include "crypto/pubkey/ec.h"
#include "crypto/pubkey/ed25519.h"
#include "crypto/pubkey/rsa.h"

using namespace crypto_testing;

namespace {

constexpr int size = 16384;
// Bytes not listed are zero. As constants of the namespace they can be used in lambdas without a
// capture.
constexpr uint8_t key[32] = {1, 2, 3}, iv[16] = {4, 5, 6}, message[32] = {7, 8, 9};

// Processor time of one call of `work`, which tells whether it succeeded.
double seconds(auto work) {
  const clock_t start = clock();
  // Calls go in batches of 16 so that reading the clock costs little, until more than 0.15 s have
  // passed. A call of 1 ms stops after 160 calls, at 0.16 s, and 0.16 / 160 gives the 1 ms back.
  for (int calls = 16;; calls += 16) {
    for (int i = 0; i < 16; i++)
      if (!work()) abort();
    const double spent = double(clock() - start) / CLOCKS_PER_SEC;
    if (spent > 0.15) return spent / calls;
  }
}

void compare(const std::string& work, auto ours, auto theirs) {
  // Multiplied because single calls are tiny: 20 us each is shown as 20 ms.
  dovrik_bench_row(work + ", 1000 times", "OpenSSL", 1000 * seconds(ours), 1000 * seconds(theirs));
}

// Both sides set their key up for every message.
void cipher(const std::string& name, const EVP_CIPHER* peer, bool encrypt, auto ours) {
  const bytes_t in = noise_t().bytes(size);
  // The 16 spare bytes take our tag, or whatever the peer's final step writes.
  bytes_t out(size + 16);
  const auto ctx = own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  // Chooses the cipher once. The timed call passes a null cipher, which keeps this choice and sets
  // up key and iv again.
  EVP_CipherInit_ex(ctx.get(), peer, nullptr, key, iv, encrypt);
  // The input is a whole number of 16-byte blocks but was never encrypted, so the decryption's
  // final step would fail on its padding.
  EVP_CIPHER_CTX_set_padding(ctx.get(), 0);
  compare(
      name + ", 16 KB", [&] { return ours(in.data(), out.data()) == 0; },
      [&] {
        int n;
        return EVP_CipherInit_ex(ctx.get(), nullptr, nullptr, key, iv, encrypt) &&
               EVP_CipherUpdate(ctx.get(), out.data(), &n, in.data(), size) &&
               EVP_CipherFinal_ex(ctx.get(), &out[size], &n);
      });
}

void digest(const std::string& name, const EVP_MD* peer, auto ours) {
  const bytes_t in = noise_t().bytes(size);
  // 64 bytes are enough for the longest digest that EVP_Digest writes.
  uint8_t out[64];
  compare(
      name + ", 16 KB", [&] { return ours(in.data(), size, out), true; },
      [&] { return EVP_Digest(in.data(), size, out, nullptr, peer, nullptr); });
}

// Takes over the peer's key.
void signatures(const std::string& name, EVP_PKEY* peer, const EVP_MD* md, auto sign, auto verify) {
  const auto owned = own(peer, EVP_PKEY_free);
  // Has room for an RSA-2048 signature, 256 bytes, the longest one made here.
  uint8_t sig[256];
  // Set by the peer's signing together with sig, and read by its verifying, so the two comparisons
  // cannot change places.
  size_t len;
  compare(
      name + " signing", [&] { return sign() == 0; },
      [&] {
        const auto ctx = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        // The length goes in as the room available and comes out as the length used. ECDSA
        // signatures vary in length, so without the reset a short one would leave too little room
        // for the next.
        len = sizeof sig;
        return EVP_DigestSignInit(ctx.get(), nullptr, md, nullptr, peer) == 1 &&
               EVP_DigestSign(ctx.get(), sig, &len, message, sizeof message) == 1;
      });
  compare(
      name + " verifying", [&] { return verify() == 0; },
      [&] {
        const auto ctx = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        return EVP_DigestVerifyInit(ctx.get(), nullptr, md, nullptr, peer) == 1 &&
               EVP_DigestVerify(ctx.get(), sig, len, message, sizeof message) == 1;
      });
}

}  // namespace

DOVRIK_BENCH(ciphers) {
  cipher("AES-128-CBC decryption", EVP_aes_128_cbc(), false, [](auto in, auto out) {
    return dovrik_aes_cbc_decrypt_oneshot(key, 16, iv, in, size, out);
  });
  cipher("AES-128-CTR", EVP_aes_128_ctr(), true,
         [](auto in, auto out) { return dovrik_aes_ctr_oneshot(key, 16, iv, in, size, out); });
  // Twelve bytes of iv are used, which is OpenSSL's default for GCM. Our tag lands right behind
  // the 16 KB of output.
  cipher("AES-128-GCM", EVP_aes_128_gcm(), true, [](auto in, auto out) {
    return dovrik_aes_gcm_encrypt_oneshot(key, 16, iv, 12, nullptr, 0, in, size, out, out + size,
                                          16);
  });
  cipher("ChaCha20-Poly1305", EVP_chacha20_poly1305(), true, [](auto in, auto out) {
    return dovrik_chacha20_poly1305_seal(key, iv, nullptr, 0, in, size, out, out + size);
  });
}

DOVRIK_BENCH(hashes) {
  digest("SHA-1", EVP_sha1(), dovrik_sha1);
  digest("BLAKE2s", EVP_blake2s256(), dovrik_blake2s);
  // SHA-3 is called in three steps, so a lambda gives it the shape that digest expects.
  digest("SHA3-256", EVP_sha3_256(), [](const void* in, size_t len, uint8_t* out) {
    dovrik_sha3_ctx_t ctx;
    dovrik_sha3_256_init(&ctx);
    dovrik_sha3_256_update(&ctx, in, len);
    dovrik_sha3_256_final(&ctx, out);
  });
}

DOVRIK_BENCH(curve25519) {
  uint8_t pub[32], out[64];
  // Each side agrees on a secret with itself: its own public key stands in for that of the other
  // party. This costs the same as two different keys.
  const auto peer = own(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), EVP_PKEY_free);
  const auto ctx = own(EVP_PKEY_CTX_new(peer.get(), nullptr), EVP_PKEY_CTX_free);
  EVP_PKEY_derive_init(ctx.get());
  EVP_PKEY_derive_set_peer(ctx.get(), peer.get());
  dovrik_x25519_public_key(key, pub);
  size_t len = 32;
  compare(
      "X25519", [&] { return dovrik_x25519_shared(key, pub, out) == 0; },
      [&] { return EVP_PKEY_derive(ctx.get(), out, &len) == 1; });
  // pub is written over with the Ed25519 key, so X25519 has to be finished by now. out changes its
  // role too: our signing fills it with the signature that our verifying reads.
  dovrik_ed25519_public_key(key, pub);
  signatures(
      "Ed25519", EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), nullptr,
      [&] { return dovrik_ed25519_sign(key, message, sizeof message, out); },
      [&] { return dovrik_ed25519_verify(pub, message, sizeof message, out); });
}

DOVRIK_BENCH(ecdsa) {
  for (int curve : {1, 2}) {
    const char* name = curve == 1 ? "P-256" : "P-384";
    dovrik_ec_privkey_t priv;
    dovrik_ec_pubkey_t pub;
    dovrik_ecdsa_sig_t sig;
    if (dovrik_ec_keygen(curve, &priv, &pub)) abort();
    // The peer hashes with SHA-256 on both curves, and generates its key on the curve of the same
    // name.
    signatures(
        name, EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", name), EVP_sha256(),
        [&] { return dovrik_ecdsa_sign(&priv, 0, message, sizeof message, &sig); },
        [&] { return dovrik_ecdsa_verify(&pub, 0, message, sizeof message, &sig); });
  }
}

DOVRIK_BENCH(rsa) {
  EVP_PKEY* peer = EVP_RSA_gen(2048);
  // The first call, without a buffer, just returns the length. The second writes the key and moves
  // `at` past its end, which is why der.data() is used afterwards. Parsing it gives both sides the
  // same key.
  bytes_t der(i2d_PrivateKey(peer, nullptr));
  uint8_t *at = der.data(), sig[256];
  i2d_PrivateKey(peer, &at);
  dovrik_rsa_privkey_t priv;
  dovrik_rsa_privkey_init(&priv);
  if (dovrik_rsa_parse_private_der(der.data(), der.size(), &priv)) abort();
  size_t len;
  // The peer's key is freed in there and must not be used afterwards. Our verifying needs the sig
  // and len that our signing left.
  signatures(
      "RSA-2048", peer, EVP_sha256(),
      [&] { return dovrik_rsa_sign(&priv, 0, message, sizeof message, sig, sizeof sig, &len); },
      [&] { return dovrik_rsa_verify(&priv, 0, message, sizeof message, sig, len); });
}
