// crypto/evp.h — the library's algorithms by name, in six families of constant rows.
//
// Nothing is allocated and there is no state: any thread may call at any time.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_EVP_ARG = -1111;  // a null pointer or an unknown hash
inline constexpr int DOVRIK_ERR_EVP_CTX_SIZE =
    -1112;  // the row's context is too big for a one-shot

// "SHA-224", "SHA-256", "SHA-384", "SHA-512". `ctx` is `ctx_size` aligned bytes of the caller.
struct dovrik_evp_md_t {
  const char* name;
  size_t digest_size, block_size, ctx_size;
  void (*init)(void* ctx);
  void (*update)(void* ctx, const void* data, size_t len);
  void (*final)(void* ctx, uint8_t* out);
};

// "AES-128-GCM", "AES-256-GCM". Results as in aes_gcm.h; a key of another size is -22.
struct dovrik_evp_aead_t {
  const char* name;
  size_t key_size, nonce_size, tag_size;
  int (*seal)(const uint8_t* key, size_t key_len, const uint8_t* nonce, size_t nonce_len,
              const void* aad, size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
              uint8_t* tag, size_t tag_len);
  int (*open)(const uint8_t* key, size_t key_len, const uint8_t* nonce, size_t nonce_len,
              const void* aad, size_t aad_len, const uint8_t* in, size_t len, const uint8_t* tag,
              size_t tag_len, uint8_t* out);
};

// "HMAC-SHA256", "HMAC-SHA384", "HMAC-SHA512".
struct dovrik_evp_mac_t {
  const char* name;
  size_t mac_size, ctx_size;
  void (*init)(void* ctx, const void* key, size_t key_len);
  void (*update)(void* ctx, const void* data, size_t len);
  void (*final)(void* ctx, uint8_t* out);
};

// "RSA" (type 1), with the keys and results of rsa.h. `hash` is 1, 2 or 3 for SHA-256, -384 or
// -512.
struct dovrik_evp_pkey_t {
  const char* name;
  int type;
  int (*sign)(const void* key, int hash, const void* msg, size_t msg_len, uint8_t* sig,
              size_t sig_cap, size_t* sig_len);
  int (*verify)(const void* key, int hash, const void* msg, size_t msg_len, const uint8_t* sig,
                size_t sig_len);
};

// "HKDF-SHA256" and "HKDF-SHA384", with the results of tls13.h; "PBKDF2-SHA256", which runs 10,000
// rounds, ignores `info` and can't fail.
struct dovrik_evp_kdf_t {
  const char* name;
  int (*derive)(const void* salt, size_t salt_len, const void* secret, size_t secret_len,
                const void* info, size_t info_len, uint8_t* out, size_t out_len);
};

// "CSPRNG", with the results of dovrik_random_strong.
struct dovrik_evp_rand_t {
  const char* name;
  int (*bytes)(void* buf, size_t len);
};

// ASCII case is ignored. NULL for a null or unknown name.
const dovrik_evp_md_t* dovrik_evp_get_md(const char* name);
const dovrik_evp_aead_t* dovrik_evp_get_aead(const char* name);
const dovrik_evp_mac_t* dovrik_evp_get_mac(const char* name);
const dovrik_evp_pkey_t* dovrik_evp_get_pkey(const char* name);
const dovrik_evp_kdf_t* dovrik_evp_get_kdf(const char* name);
const dovrik_evp_rand_t* dovrik_evp_get_rand(const char* name);

// Write at most `capacity` names and return how many the family has.
int dovrik_evp_list_md(const char** names, int capacity);
int dovrik_evp_list_aead(const char** names, int capacity);
int dovrik_evp_list_mac(const char** names, int capacity);
int dovrik_evp_list_pkey(const char** names, int capacity);
int dovrik_evp_list_kdf(const char** names, int capacity);
int dovrik_evp_list_rand(const char** names, int capacity);

// Init, update and final on a context of at most 256 (digest) or 512 bytes (MAC). `data` may be
// null when `len` is 0, `key` never. Return 0 or a code above.
int dovrik_evp_md_oneshot(const dovrik_evp_md_t* md, const void* data, size_t len, uint8_t* out);
int dovrik_evp_mac_oneshot(const dovrik_evp_mac_t* mac, const void* key, size_t key_len,
                           const void* data, size_t len, uint8_t* out);
