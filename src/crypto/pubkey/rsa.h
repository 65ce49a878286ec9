// crypto/pubkey/rsa.h — RSA with the PKCS #1 v1.5 schemes for encryption and signatures (RFC 8017).
//
// There is no key generation and no blinding. Results are 0, a code below, or one of bignum.h or
// pem.h; outputs are written only on success. `hash` is 0, 1 or 2 for SHA-256, -384 or -512.
#pragma once

#include "crypto/pubkey/bignum.h"

inline constexpr int DOVRIK_ERR_RSA_ARG = -1070;  // also: no randomness
inline constexpr int DOVRIK_ERR_RSA_PARSE = -1071;
inline constexpr int DOVRIK_ERR_RSA_PADDING = -1072;
inline constexpr int DOVRIK_ERR_RSA_VERIFY = -1073;
inline constexpr int DOVRIK_ERR_RSA_LENGTH = -1074;  // an input doesn't suit the key's size
inline constexpr int DOVRIK_ERR_RSA_CAPACITY = -1075;

struct dovrik_rsa_pubkey_t {
  dovrik_bn_t n, e;
};

struct dovrik_rsa_privkey_t : dovrik_rsa_pubkey_t {
  dovrik_bn_t d, p, q, dp, dq, qinv;  // all but d may be 0; that is slower
};

void dovrik_rsa_privkey_init(dovrik_rsa_privkey_t* key);
size_t dovrik_rsa_key_size(const dovrik_rsa_pubkey_t* key);  // in bytes

// SubjectPublicKeyInfo ("PUBLIC KEY") and RSAPrivateKey ("RSA PRIVATE KEY"). A failure may leave
// the key half filled. The exponent is no longer than the modulus; above 3072 bits, than 64 bits.
int dovrik_rsa_parse_public_der(const uint8_t* der, size_t len, dovrik_rsa_pubkey_t* key);
int dovrik_rsa_parse_private_der(const uint8_t* der, size_t len, dovrik_rsa_privkey_t* key);
int dovrik_rsa_parse_public_pem(const char* text, dovrik_rsa_pubkey_t* key);
int dovrik_rsa_parse_private_pem(const char* text, dovrik_rsa_privkey_t* key);

int dovrik_rsa_public_op(dovrik_bn_t* out, const dovrik_rsa_pubkey_t* key, const dovrik_bn_t* in);
int dovrik_rsa_private_op(dovrik_bn_t* out, const dovrik_rsa_privkey_t* key, const dovrik_bn_t* in);

int dovrik_rsa_encrypt(const dovrik_rsa_pubkey_t* key, const void* msg, size_t len, uint8_t* out,
                       size_t cap, size_t* out_len);
// *out_len is set also when `cap` is too small.
int dovrik_rsa_decrypt(const dovrik_rsa_privkey_t* key, const uint8_t* ct, size_t len, uint8_t* out,
                       size_t cap, size_t* out_len);

// These hash the message themselves.
int dovrik_rsa_sign(const dovrik_rsa_privkey_t* key, int hash, const void* msg, size_t len,
                    uint8_t* sig, size_t cap, size_t* sig_len);
int dovrik_rsa_verify(const dovrik_rsa_pubkey_t* key, int hash, const void* msg, size_t len,
                      const uint8_t* sig, size_t sig_len);
