// crypto/cert/x509.h — what a chain's verification needs of an X.509 certificate (RFC 5280).
//
// Any certificate parses; only RSA signatures over SHA-256, -384 and -512 can be verified. Results
// are 0, -12, a code below, or one of pem.h or rsa.h.
#pragma once

#include <string_view>

#include "base/arena.h"
#include "crypto/pubkey/rsa.h"

inline constexpr int DOVRIK_ERR_X509_ARG = -1080;  // also: no RSA key, or an unknown algorithm
inline constexpr int DOVRIK_ERR_X509_PARSE = -1081;
inline constexpr int DOVRIK_ERR_X509_SIGNATURE = -1082;
inline constexpr int DOVRIK_ERR_X509_EXPIRED = -1083;
inline constexpr int DOVRIK_ERR_X509_HOSTNAME = -1084;

// Pointers lead into the arena that it was parsed with.
struct dovrik_x509_cert_t {
  int version;  // 2 for v3
  const uint8_t* serial;
  size_t serial_len;
  char sig_oid[64];
  std::string_view issuer, subject;      // as they are encoded
  char issuer_cn[256], subject_cn[256];  // empty without one, or for one that holds a NUL
  int64_t not_before, not_after;
  dovrik_rsa_pubkey_t pubkey;
  int has_pubkey;
  char san[16][256];  // the first DNS names that could match a host
  int san_count;
  int has_dns_name;  // also one that couldn't
  int bc_present, bc_ca, pathlen_present, pathlen;
  int no_cert_sign;  // there is a keyUsage, and it lacks keyCertSign
  int unknown_critical;
  const uint8_t* tbs;  // the signed bytes
  size_t tbs_len;
  const uint8_t* sig;
  size_t sig_len;
  int sig_hash, sig_known;
};

// A failure leaves the record half filled.
int dovrik_x509_parse_der(const uint8_t* der, size_t len, dovrik_arena_t* arena,
                          dovrik_x509_cert_t* cert);
int dovrik_x509_parse_pem(const char* text, dovrik_arena_t* arena, dovrik_x509_cert_t* cert);

// The signature and nothing else; x509_chain.h judges the rest.
int dovrik_x509_verify_self_signed(const dovrik_x509_cert_t* cert);
int dovrik_x509_verify_signed_by(const dovrik_x509_cert_t* cert, const dovrik_x509_cert_t* issuer);

int dovrik_x509_check_validity(const dovrik_x509_cert_t* cert, int64_t now);  // 0: the present

// Against the DNS names, or without any against the common name. "*." stands for one label.
int dovrik_x509_check_hostname(const dovrik_x509_cert_t* cert, const char* host);
