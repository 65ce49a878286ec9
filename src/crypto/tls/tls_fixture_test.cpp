/*
 * Generates certificates for a short and an overlong name and has both the project's own X.509
 * code and OpenSSL verify them.
 */
#include "crypto/tls/tls_fixture.h"

#include "crypto/cert/cert_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

int test_tls_fixture() {
  dovrik_test_plan(4);
  const dovrik_arena_scope_t arena;
  for (const std::string& name : {std::string("a.test"), std::string(300, 'n')}) {
    dovrik_tls_fixture_t made;
    dovrik_x509_cert_t cert;
    dovrik_test_ok(
        !dovrik_tls_fixture_generate(name.c_str(), arena, &made) &&
            !dovrik_x509_parse_pem(made.cert_pem, arena, &cert) &&
            cert.subject_cn == name.substr(0, 255) && !dovrik_x509_verify_self_signed(&cert) &&
            !dovrik_x509_check_validity(&cert, 0) && cert.not_after - cert.not_before == 86400,
        "it is valid for a day");
    // `d2i_X509` moves the pointer it is given past the certificate, so `made.cert_der` no longer
    // points to the start afterwards.
    const auto theirs = own(d2i_X509(nullptr, &made.cert_der, long(made.cert_der_len)), X509_free);
    dovrik_test_ok(theirs && X509_verify(theirs.get(), X509_get0_pubkey(theirs.get())) == 1,
                   "the peer verifies it");
  }
  return dovrik_test_done();
}
