// crypto/cert/x509_chain.h — trusted certificates, and the way from a leaf to one of them.
//
// Checked are times, the leaf's host, signatures, basicConstraints and keyCertSign; not revocation,
// policies or extended key usage. Of a trusted certificate only name, key and times count.
#pragma once

#include "crypto/cert/x509.h"

inline constexpr int DOVRIK_ERR_CHAIN_ARG = -1190;
inline constexpr int DOVRIK_ERR_CHAIN_NO_ISSUER = -1191;
inline constexpr int DOVRIK_ERR_CHAIN_EXPIRED = -1192;
inline constexpr int DOVRIK_ERR_CHAIN_TOO_LONG = -1193;  // 10 steps, or 100 signatures tried
inline constexpr int DOVRIK_ERR_CHAIN_NOT_CA = -1194;
inline constexpr int DOVRIK_ERR_CHAIN_PATHLEN = -1195;
inline constexpr int DOVRIK_ERR_CHAIN_CRITICAL = -1196;

struct dovrik_x509_store_t {
  dovrik_x509_cert_t* certs;
  int count, capacity;
  dovrik_arena_t* arena;  // holds all of it
};

struct dovrik_x509_chain_result_t {
  int verified;
  int depth;          // 1 when the leaf's issuer is trusted
  const char* error;  // a constant; null on success
};

void dovrik_x509_store_init(dovrik_x509_store_t* store, dovrik_arena_t* arena);

// These return the number of certificates added, or -1. Other blocks and damaged ones are skipped.
int dovrik_x509_store_add_pem(dovrik_x509_store_t* store, const char* text);
int dovrik_x509_store_load_file(dovrik_x509_store_t* store, const char* path);  // up to 1 MiB
int dovrik_x509_store_load_system(dovrik_x509_store_t* store);

int dovrik_x509_issuer_matches(const dovrik_x509_cert_t* cert, const dovrik_x509_cert_t* candidate);

// Tries every issuer of the right name; when none leads to the store, the first obstacle is
// reported. `host` and entries of `intermediates` may be null; `now` 0 is the present.
int dovrik_x509_verify_chain(const dovrik_x509_cert_t* leaf,
                             const dovrik_x509_cert_t* const* intermediates, int count,
                             const dovrik_x509_store_t* store, const char* host, int64_t now,
                             dovrik_x509_chain_result_t* result);
