// crypto/tls/tls_fixture.h — for tests only: a self-signed certificate, valid for a day, whose
// 512-bit key stands in the source.
#pragma once

#include "base/arena.h"
#include "crypto/pubkey/rsa.h"

struct dovrik_tls_fixture_t {
  dovrik_rsa_privkey_t key;
  dovrik_rsa_pubkey_t pub;
  const uint8_t* cert_der;  // in the arena, as the PEM text
  size_t cert_der_len;
  const char* cert_pem;
};

// The name is cut at 255 bytes. 0; -1130 for a null argument; -12 or -1131 without memory.
int dovrik_tls_fixture_generate(const char* common_name, dovrik_arena_t* arena,
                                dovrik_tls_fixture_t* fixture);
