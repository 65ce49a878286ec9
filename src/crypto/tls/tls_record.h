// crypto/tls/tls_record.h — TLS 1.2 records: their header, and their protection by AES-GCM (RFC
// 5288) or by AES-CBC with HMAC-SHA-256.
//
// Results are 0 or a code below; the header and key operations say -22 for a bad argument.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_TLS_RECORD_ARG = -1091;  // also: keys of the other kind, or none
inline constexpr int DOVRIK_ERR_TLS_RECORD_SHORT = -1092;
inline constexpr int DOVRIK_ERR_TLS_RECORD_AUTH = -1093;
inline constexpr int DOVRIK_ERR_TLS_RECORD_SIZE = -1094;  // of a buffer, or above a limit
inline constexpr int DOVRIK_ERR_TLS_RECORD_VERSION = -1095;

inline constexpr size_t dovrik_tls_max_plain = 16384, dovrik_tls_max_fragment = 18432;

// One direction of a connection.
struct dovrik_tls_record_t {
  int cipher;  // 0 none; 1 and 2 GCM, 3 and 4 CBC, with 128 and 256 bits
  uint8_t gcm_key[32], fixed_iv[4];
  size_t gcm_key_len;
  uint8_t mac_key[32];
  size_t mac_key_len;
  uint8_t cbc_key[32];
  size_t cbc_key_len;
  uint64_t seq;
};

struct dovrik_tls_record_header_t {
  uint8_t type;
  uint16_t version, length;
};

int dovrik_tls_record_set_aead(dovrik_tls_record_t* state, const uint8_t* key, size_t key_len,
                               const uint8_t fixed_iv[4]);
int dovrik_tls_record_set_cbc(dovrik_tls_record_t* state, const uint8_t* key, size_t key_len,
                              const uint8_t* mac_key, size_t mac_key_len);

int dovrik_tls_record_write_header(uint8_t out[5], uint8_t type, uint16_t version, uint16_t length);
// Fills `header` also when it refuses the version or the length.
int dovrik_tls_record_parse_header(const uint8_t* bytes, size_t len,
                                   dovrik_tls_record_header_t* header);

// These work on what follows the header, and count the record when they succeed. The buffers must
// not overlap. Opening a CBC record needs room for all but its IV.
using dovrik_tls_record_fn = int(dovrik_tls_record_t* state, uint8_t type, const uint8_t* in,
                                 size_t len, uint8_t* out, size_t cap, size_t* out_len);
dovrik_tls_record_fn dovrik_tls_record_gcm_encrypt, dovrik_tls_record_gcm_decrypt,
    dovrik_tls_record_cbc_encrypt, dovrik_tls_record_cbc_decrypt;
