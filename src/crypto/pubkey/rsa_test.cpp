/*
 * Checks the RSA code against OpenSSL as the peer, with one fresh key for the whole run. Keys,
 * signatures and ciphertexts pass between the two sides, then hand-made blocks test what must be
 * refused. The steps share buffers and depend on their order: a later one reuses the last
 * signature in `out`, and key.p stays 0 once it has been cleared.
 */
#include "crypto/pubkey/rsa.h"

#include "crypto/cert/cert_testing.h"
#include "crypto/cert/pem.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

bytes_t peer_sign(EVP_PKEY* key, const EVP_MD* md, const bytes_t& msg) {
  const auto ctx = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  size_t len = EVP_PKEY_get_size(key);
  bytes_t sig(len);
  EVP_DigestSignInit(ctx.get(), nullptr, md, nullptr, key);
  EVP_DigestSign(ctx.get(), sig.data(), &len, msg.data(), msg.size());
  return sig;
}

// The lengths in the prefix are fixed, so `n_and_e` must be exactly six bytes: two integers of one
// byte each.
int parse_numbers(const char* n_and_e) {
  const bytes_t der = unhex("301a 300d 06092a864886f70d010101 0500 030900 3006") + unhex(n_and_e);
  dovrik_rsa_pubkey_t key;
  return dovrik_rsa_parse_public_der(der.data(), der.size(), &key);
}

}  // namespace

int test_rsa() {
  dovrik_test_plan(10);
  const dovrik_arena_scope_t arena;
  constexpr size_t size = 129;  // with room for s + n
  // 1028 bits leave the top four bits of the 129 bytes free, so a signature plus the modulus still
  // fits.
  const auto theirs = own(EVP_RSA_gen(8 * size - 4), EVP_PKEY_free);
  const bytes_t private_der = der_of(theirs.get(), i2d_PrivateKey),
                public_der = der_of(theirs.get(), i2d_PUBKEY);
  const char* pem =
      dovrik_pem_encode("RSA PRIVATE KEY", private_der.data(), private_der.size(), arena);
  dovrik_rsa_privkey_t key;
  dovrik_rsa_pubkey_t pub;
  dovrik_test_ok(dovrik_rsa_parse_public_pem(pem, &pub) == DOVRIK_ERR_RSA_PARSE &&
                     !dovrik_rsa_parse_private_pem(pem, &key) &&
                     !dovrik_rsa_parse_public_der(public_der.data(), public_der.size(), &pub) &&
                     dovrik_rsa_key_size(&pub) == size,
                 "the peer's keys are read");
  // The good key is n = 33, e = 3. The others have e = 1, n = 34, n with its sign bit set, and e =
  // 65, which has 7 bits against 6.
  dovrik_test_ok(
      !parse_numbers("020121 020103") && parse_numbers("020121 020101") &&
          parse_numbers("020122 020103") && parse_numbers("0201a1 020103") &&
          parse_numbers("020121 020141"),
      "but no exponent of 1 or of more bits than the modulus, no even and no negative modulus");

  const bytes_t msg = noise_t().bytes(size - 11);
  bytes_t out(size);
  uint8_t block[size];
  size_t len;
  int hash = 0;
  for (const EVP_MD* md : {EVP_sha256(), EVP_sha384(), EVP_sha512()}) {
    const bytes_t sig = peer_sign(theirs.get(), md, msg);
    dovrik_test_ok(
        !dovrik_rsa_sign(&key, hash, msg.data(), msg.size(), out.data(), size, &len) &&
            out == sig &&
            !dovrik_rsa_verify(&pub, hash, msg.data(), msg.size(), sig.data(), size) &&
            dovrik_rsa_verify(&pub, hash, msg.data(), 5, sig.data(), size) == DOVRIK_ERR_RSA_VERIFY,
        EVP_MD_get0_name(md));
    hash++;
  }
  // `out` still holds the SHA-512 signature. The sum has the same power modulo n, so only the
  // range check can refuse it.
  dovrik_bn_t number;
  dovrik_bn_from_bytes(&number, out.data(), size);
  dovrik_bn_add(&number, &number, &pub.n);
  dovrik_test_ok(
      !dovrik_bn_to_bytes(&number, block, size) &&
          dovrik_rsa_verify(&pub, 2, msg.data(), msg.size(), block, size) == DOVRIK_ERR_RSA_VERIFY,
      "a signature plus the modulus is none");

  const auto ctx = own(EVP_PKEY_CTX_new(theirs.get(), nullptr), EVP_PKEY_CTX_free);
  EVP_PKEY_decrypt_init(ctx.get());
  // 119 bytes are one too many for this key. Our encryption leaves 129 in len, which the peer then
  // reads as its capacity.
  dovrik_test_ok(
      dovrik_rsa_encrypt(&pub, out.data(), size - 10, block, size, &len) == DOVRIK_ERR_RSA_LENGTH &&
          !dovrik_rsa_encrypt(&pub, msg.data(), msg.size(), block, size, &len) &&
          EVP_PKEY_decrypt(ctx.get(), out.data(), &len, block, size) == 1 && len == msg.size() &&
          equals(out.data(), msg),
      "the peer decrypts the longest message");
  EVP_PKEY_encrypt_init(ctx.get());
  EVP_PKEY_encrypt(ctx.get(), block, &(len = size), msg.data(), msg.size());
  // Both rounds decrypt the same block. Clearing p after the first sends the second through d.
  for (const char* way : {"we decrypt the peer's", "also without the primes"}) {
    out.assign(size, 0);
    dovrik_test_ok(!dovrik_rsa_decrypt(&key, block, size, out.data(), msg.size(), &len) &&
                       len == msg.size() && equals(out.data(), msg),
                   way);
    dovrik_bn_zero(&key.p);
  }

  bool refused = true;
  // Filled up with 11, these have seven bytes of padding, no separator, and type 1. The public
  // power wraps them so that decryption meets exactly these blocks.
  for (bytes_t bad :
       {unhex("0002 11111111111111 00"), unhex("0002"), unhex("0001 1111111111111111 00")}) {
    bad.resize(size, 0x11);
    dovrik_bn_from_bytes(&number, bad.data(), size);
    dovrik_rsa_public_op(&number, &pub, &number);
    dovrik_bn_to_bytes(&number, block, size);
    refused &=
        dovrik_rsa_decrypt(&key, block, size, out.data(), size, &len) == DOVRIK_ERR_RSA_PADDING;
  }
  dovrik_test_ok(refused, "short, endless and foreign padding");
  return dovrik_test_done();
}
