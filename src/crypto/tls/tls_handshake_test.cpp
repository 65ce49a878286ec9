// Derived keys and Finished are proved by the handshakes of tls_session_test.cpp.
#include "crypto/tls/tls_handshake.h"

#include <openssl/kdf.h>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

int test_tls_handshake() {
  dovrik_test_plan(5);
  // With the five bytes of "label" the seed reaches 256, the most the PRF takes.
  const bytes_t secret = noise_t().bytes(200), seed = noise_t().bytes(251);
  for (const int suite : {1, 2}) {
    // 101 is a multiple of neither 32 nor 48, so both hashes end in a partly used block.
    bytes_t ours(101), theirs(101);
    size_t len = theirs.size();
    // OpenSSL's PRF takes no separate label, so the label goes in front of the seed.
    const bytes_t text = bytes_t{'l', 'a', 'b', 'e', 'l'} + seed;
    const auto ctx = own(EVP_PKEY_CTX_new_id(EVP_PKEY_TLS1_PRF, nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_derive_init(ctx.get());
    EVP_PKEY_CTX_set_tls1_prf_md(ctx.get(), suite == 1 ? EVP_sha256() : EVP_sha384());
    EVP_PKEY_CTX_set1_tls1_prf_secret(ctx.get(), secret.data(), 200);
    EVP_PKEY_CTX_add1_tls1_prf_seed(ctx.get(), text.data(), 256);
    EVP_PKEY_derive(ctx.get(), theirs.data(), &len);
    const auto derive = [&](const char* label) {
      return dovrik_tls_prf(secret.data(), 200, label, seed.data(), 251, ours.data(), len, suite);
    };
    // "label!" makes 257 bytes, one too many.
    dovrik_test_ok(!derive("label") && ours == theirs && derive("label!") == -22,
                   "the PRF is the peer's, up to its longest input");
  }

  const bytes_t random = noise_t().bytes(32);
  const uint16_t suites[] = {0x9C, 0x3C};
  // Two suites need 43 + 4 = 47 bytes, so a capacity of 46 must fail. The expected header holds
  // 0x2b, which is 43, the message without its own four bytes.
  bytes_t out(47);
  size_t len;
  dovrik_test_ok(
      dovrik_tls_build_client_hello(random.data(), suites, 2, out.data(), 46, &len) ==
              DOVRIK_ERR_TLS_HS_SIZE &&
          !dovrik_tls_build_client_hello(random.data(), suites, 2, out.data(), 47, &len) &&
          out == unhex("0100002b 0303") + random + unhex("00 0004 009c003c 0100"),
      "ClientHello");

  // 2 + 32 + 1 + 2 + 2 + 1 = 40 bytes. With 39 the two-byte session id no longer fits, although
  // the 38-byte minimum is met.
  const bytes_t body = unhex("0303") + random + unhex("02 aabb 009d 00");
  dovrik_tls_server_hello_t hello;
  dovrik_test_ok(
      dovrik_tls_parse_server_hello(body.data(), 39, &hello) == DOVRIK_ERR_TLS_HS_MALFORMED &&
          !dovrik_tls_parse_server_hello(body.data(), 40, &hello) && hello.cipher_suite == 0x9D &&
          hello.session_id[1] == 0xBB,
      "ServerHello");

  const dovrik_arena_scope_t arena;
  uint8_t* cert;
  const auto first = [&](const bytes_t& list) {
    return dovrik_tls_parse_cert_msg(list.data(), list.size(), arena, &cert, &len);
  };
  // The first list claims 6 bytes where 5 follow. In the second a 3-byte certificate with its
  // length needs 6 bytes of a 5-byte list, although the message itself is long enough. The third
  // holds two certificates, and just the first is to be returned.
  dovrik_test_ok(first(unhex("000006 000002 aabb")) && first(unhex("000005 000003 aabb cc")) &&
                     !first(unhex("000009 000002 aabb 000001 cc")) && len == 2 && cert[1] == 0xBB,
                 "Certificate");
  return dovrik_test_done();
}
