// crypto/tls/tls_handshake.h — the messages and the key derivation of a TLS 1.2 client (RFC 5246).
//
// Results are 0, -22 for a null pointer, or a code below. A `suite` is an index from
// dovrik_tls_map_suite; the second derives with SHA-384, the others with SHA-256.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/arena.h"

inline constexpr int DOVRIK_ERR_TLS_HS_SIZE = -1096;  // of a buffer, a length or a header
inline constexpr int DOVRIK_ERR_TLS_HS_MALFORMED = -1097;
inline constexpr int DOVRIK_ERR_TLS_HS_SUITE = -1099;

struct dovrik_tls_keys_t {
  uint8_t client_write_mac_key[32], server_write_mac_key[32];
  uint8_t client_write_key[32], server_write_key[32];
  uint8_t client_write_iv[4], server_write_iv[4];
  size_t mac_key_len, enc_key_len, iv_len;
};

struct dovrik_tls_server_hello_t {
  uint16_t version;
  uint8_t random[32];
  uint8_t session_id_len;
  const uint8_t* session_id;  // inside the message
  uint16_t cipher_suite;
  uint8_t compression;
};

struct dovrik_tls_hs_header_t {
  uint8_t type;
  uint32_t length;
};

// 1 to 4 for 0x009C, 0x009D (RSA with AES-GCM), 0x003C and 0x003D (with AES-CBC); else 0.
int dovrik_tls_map_suite(uint16_t number);

// Label and seed together have at most 256 bytes.
int dovrik_tls_prf(const uint8_t* secret, size_t secret_len, const char* label, const uint8_t* seed,
                   size_t seed_len, uint8_t* out, size_t out_len, int suite = 1);
int dovrik_tls_master_secret(const uint8_t* pre_master, size_t len, const uint8_t client_random[32],
                             const uint8_t server_random[32], uint8_t out[48], int suite = 1);
int dovrik_tls_key_expansion(const uint8_t master[48], const uint8_t server_random[32],
                             const uint8_t client_random[32], int suite, dovrik_tls_keys_t* keys);
int dovrik_tls_finished_verify(const uint8_t master[48], const char* label, const uint8_t* messages,
                               size_t len, uint8_t out[12], int suite = 1);

int dovrik_tls_generate_random(uint8_t out[32]);  // -5 without randomness

// A whole message without extensions.
int dovrik_tls_build_client_hello(const uint8_t random[32], const uint16_t* suites, size_t count,
                                  uint8_t* out, size_t cap, size_t* out_len);

// These take a message without its header. The second copies the first certificate (-12).
int dovrik_tls_parse_server_hello(const uint8_t* body, size_t len,
                                  dovrik_tls_server_hello_t* hello);
int dovrik_tls_parse_cert_msg(const uint8_t* body, size_t len, dovrik_arena_t* arena,
                              uint8_t** cert, size_t* cert_len);

int dovrik_tls_hs_write_header(uint8_t out[4], uint8_t type, size_t length);
int dovrik_tls_hs_parse_header(const uint8_t* bytes, size_t len, dovrik_tls_hs_header_t* header);
