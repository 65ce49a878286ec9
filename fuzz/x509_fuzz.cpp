// DER as a tree of any shape, as a key, as a certificate; and text as a bundle.
#include "crypto/cert/asn1.h"
#include "crypto/cert/x509_chain.h"
#include "fuzz.h"

DOVRIK_FUZZ(input) {
  const auto* der = reinterpret_cast<const uint8_t*>(input.data());
  dovrik_asn1_reader_t r;
  dovrik_asn1_header_t h;
  for (int rc = dovrik_asn1_init(&r, der, input.size()); rc >= 0;) {
    char oid[32];
    tm time;
    dovrik_asn1_reader_t copy = r;
    if (dovrik_asn1_get_oid(&copy, oid, sizeof oid)) dovrik_asn1_get_time(&copy, &time);
    rc = dovrik_asn1_next(&r, &h);
    if (rc >= 0)
      rc = rc              ? dovrik_asn1_leave(&r)
           : h.constructed ? dovrik_asn1_enter(&r)
                           : dovrik_asn1_skip(&r);
    dovrik_fuzz_require(r.pos <= input.size());
  }
  dovrik_rsa_privkey_t key;
  dovrik_rsa_parse_private_der(der, input.size(), &key);

  const dovrik_arena_scope_t arena(8);  // a block a request, so that the sanitizer sees their ends
  dovrik_x509_cert_t cert;
  if (dovrik_x509_parse_der(der, input.size(), arena, &cert) == 0) {
    dovrik_x509_check_hostname(&cert, "a.test");
    dovrik_x509_verify_self_signed(&cert);
  }
  dovrik_x509_store_t store;
  dovrik_x509_store_init(&store, arena);
  dovrik_fuzz_require(dovrik_x509_store_add_pem(&store, std::string(input).c_str()) == store.count);
}
