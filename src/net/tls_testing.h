// net/tls_testing.h — for self-tests: a certificate for a server on this machine.
#pragma once

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <cstdio>

// Writes a key and its certificate for "localhost" and 127.0.0.1, signed by itself.
inline bool dovrik_test_make_certificate(const char* cert_file, const char* key_file) {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* cert = X509_new();
  // The field counts from zero, so 2 means X.509 version 3, the one that has extensions.
  X509_set_version(cert, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(cert), 1);
  // Valid from an hour ago until an hour from now.
  X509_gmtime_adj(X509_getm_notBefore(cert), -3600);
  X509_gmtime_adj(X509_getm_notAfter(cert), 3600);
  X509_set_pubkey(cert, key);
  X509_NAME* name = X509_get_subject_name(cert);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("test"), -1, -1, 0);
  // Issuer and subject are the same and the key signs its own certificate, so a client must trust
  // this very certificate.
  X509_set_issuer_name(cert, name);
  // Hosts are matched against these names, not against the common name "test".
  X509_EXTENSION* names =
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1");
  // Adds a copy, so names is freed separately below. It must precede the signature, which covers
  // the extensions.
  X509_add_ext(cert, names, -1);
  bool ok = X509_sign(cert, key, EVP_sha256()) > 0;
  if (FILE* file = fopen(cert_file, "w")) {
    ok = ok && PEM_write_X509(file, cert);
    fclose(file);
  }
  if (FILE* file = fopen(key_file, "w")) {
    // Without a cipher the key is written unencrypted, and loading it asks for no password.
    ok = ok && PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
    fclose(file);
  }
  X509_EXTENSION_free(names);
  X509_free(cert);
  EVP_PKEY_free(key);
  return ok;
}
