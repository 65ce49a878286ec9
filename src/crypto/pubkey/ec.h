// crypto/pubkey/ec.h — ECDH and ECDSA (FIPS 186-4) on the curves P-256, P-384 and P-521.
//
// `curve` is 1, 2 or 3 in that order; `hash` is 0, 1 or 2 for SHA-256, SHA-384 or SHA-512.
// Operations return 0, -5 without randomness, or a code below, and write only on success. A result
// may be an operand. Every point that comes in is checked. Any thread may call at any time.
#pragma once

#include "crypto/pubkey/bignum.h"

inline constexpr int DOVRIK_ERR_EC_ARG = -1120;  // also differing curves, a compressed point
inline constexpr int DOVRIK_ERR_EC_VERIFY = -1121;
inline constexpr int DOVRIK_ERR_EC_POINT = -1122;  // off the curve, or wrongly at infinity
inline constexpr int DOVRIK_ERR_EC_SIZE = -1123;

struct dovrik_ec_point_t {
  dovrik_bn_t x, y;  // 0 at infinity
  int infinity;
};

struct dovrik_ec_params_t {
  int curve;
  const char *name, *oid;
  size_t field_bits, coord_len;
  const dovrik_bn_t *p, *a, *b, *n;
  const dovrik_ec_point_t* G;
};

struct dovrik_ec_privkey_t {
  int curve;
  dovrik_bn_t d;
};

struct dovrik_ec_pubkey_t {
  int curve;
  dovrik_ec_point_t Q;
};

struct dovrik_ecdsa_sig_t {
  dovrik_bn_t r, s;
};

const dovrik_ec_params_t* dovrik_ec_get_params(int curve);  // NULL for an unknown curve
size_t dovrik_ec_coord_len(int curve);                      // 32, 48, 66, or 0

int dovrik_ec_point_add(dovrik_ec_point_t* r, const dovrik_ec_point_t* p,
                        const dovrik_ec_point_t* q, int curve);
int dovrik_ec_scalar_mult(dovrik_ec_point_t* r, const dovrik_bn_t* k, const dovrik_ec_point_t* p,
                          int curve);

int dovrik_ec_keygen(int curve, dovrik_ec_privkey_t* priv, dovrik_ec_pubkey_t* pub);

// The secret is the x coordinate of the shared point.
int dovrik_ec_ecdh(const dovrik_ec_privkey_t* priv, const dovrik_ec_pubkey_t* peer,
                   dovrik_bn_t* secret);

// Both hash the message themselves.
int dovrik_ecdsa_sign(const dovrik_ec_privkey_t* priv, int hash, const void* msg, size_t msg_len,
                      dovrik_ecdsa_sig_t* sig);
int dovrik_ecdsa_verify(const dovrik_ec_pubkey_t* pub, int hash, const void* msg, size_t msg_len,
                        const dovrik_ecdsa_sig_t* sig);

// The uncompressed form of SEC 1: the byte 4, x and y, exactly 2 * coord_len + 1 bytes.
int dovrik_ec_point_encode(const dovrik_ec_point_t* point, int curve, uint8_t* out, size_t cap,
                           size_t* out_len);
int dovrik_ec_point_decode(dovrik_ec_point_t* point, int curve, const uint8_t* in, size_t len);
