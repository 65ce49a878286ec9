// crypto/cert/cert_testing.h — for tests: RSA keys and certificates made by OpenSSL.
#pragma once

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <string>

#include "crypto/cert/x509.h"
#include "crypto/crypto_testing.h"

namespace crypto_testing {

template <class T>
bytes_t der_of(const T* object, int (*encode)(const T*, uint8_t**)) {
  bytes_t der(encode(object, nullptr));
  uint8_t* at = der.data();
  encode(object, &at);
  return der;
}

struct peer_cert_t {
  using extensions_t = std::vector<std::pair<const char*, const char*>>;  // as in openssl.cnf

  // Valid from two days ago to `days` from now. Without an issuer it signs itself.
  peer_cert_t(std::string_view name, const peer_cert_t* issuer, const extensions_t& extensions = {},
              int days = 1) {
    X509* x = cert.get();
    X509_set_version(x, 2);
    X509_gmtime_adj(X509_getm_notBefore(x), -2 * 86400);
    X509_gmtime_adj(X509_getm_notAfter(x), days * 86400L);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const uint8_t*>(name.data()), int(name.size()), -1,
                               0);
    X509_set_pubkey(x, key.get());
    for (const auto& [kind, value] : extensions)
      X509_add_ext(
          x, own(X509V3_EXT_nconf(nullptr, nullptr, kind, value), X509_EXTENSION_free).get(), -1);
    sign(issuer ? *issuer : *this);
  }

  void sign(const peer_cert_t& issuer) {
    X509_set_issuer_name(cert.get(), X509_get_subject_name(issuer.cert.get()));
    X509_sign(cert.get(), issuer.key.get(), EVP_sha384());
  }

  bytes_t der() const { return der_of(cert.get(), i2d_X509); }

  // Null when it is refused.
  const dovrik_x509_cert_t* parsed(dovrik_arena_t* arena) const {
    auto* ours = dovrik_arena_array<dovrik_x509_cert_t>(arena, 1);
    const bytes_t bytes = der();
    return dovrik_x509_parse_der(bytes.data(), bytes.size(), arena, ours) == 0 ? ours : nullptr;
  }

  const char* pem(dovrik_arena_t* arena) const {
    const auto text = own(BIO_new(BIO_s_mem()), BIO_free_all);
    PEM_write_bio_X509(text.get(), cert.get());
    char* start;
    const long len = BIO_get_mem_data(text.get(), &start);
    return dovrik_arena_strndup(arena, start, len);
  }

  std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key = own(EVP_RSA_gen(768), EVP_PKEY_free);
  std::unique_ptr<X509, void (*)(X509*)> cert = own(X509_new(), X509_free);
};

inline constexpr std::pair<const char*, const char*> is_ca = {"basicConstraints",
                                                              "critical,CA:true"};

}  // namespace crypto_testing
