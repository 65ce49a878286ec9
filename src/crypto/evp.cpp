/*
 * Builds constant tables that map algorithm names to sizes and function pointers, one table for
 * each family, and searches them by name. The templates at the top turn typed hash, HMAC and
 * AES-GCM functions into rows with a common signature, so a caller picks a row once and then works
 * through its pointers. The getters and listers are thin wrappers over find and list, while the
 * one-shots drive a row's init, update and final on a stack buffer. Rows have static lifetime, so
 * a returned pointer stays valid for the whole program and is not released.
 */
#include "crypto/evp.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

#include "base/random.h"
#include "crypto/cipher/aes_gcm.h"
#include "crypto/hmac.h"
#include "crypto/pubkey/rsa.h"
#include "crypto/secret.h"
#include "crypto/sha2.h"
#include "crypto/tls/tls13.h"

namespace {

constexpr int pbkdf2_rounds = 10000;

// Calls an operation on a context of its own type through an untyped pointer.
template <class Ctx, auto operation, class... Args>
void untyped(void* ctx, Args... args) {
  // The cast holds only if ctx is memory of at least the row's ctx_size, aligned for Ctx; nothing
  // here can check it.
  operation(static_cast<Ctx*>(ctx), args...);
}

// The digest size is passed by hand because SHA-224 and SHA-384 borrow the context types of longer
// digests. The block size can be read off the context's own buffer.
template <class Ctx, auto init, auto update, auto final>
constexpr dovrik_evp_md_t md_row(const char* name, size_t digest_size) {
  return {name,
          digest_size,
          sizeof(Ctx::block),
          sizeof(Ctx),
          untyped<Ctx, init>,
          untyped<Ctx, update, const void*, size_t>,
          untyped<Ctx, final, uint8_t*>};
}

template <size_t key_size>
constexpr dovrik_evp_aead_t gcm_row(const char* name) {
  const auto seal = [](const uint8_t* key, size_t key_len, const uint8_t* nonce, size_t nonce_len,
                       const void* aad, size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
                       uint8_t* tag, size_t tag_len) {
    // Ties the row to its key size: the call below takes any length as an argument, so a 32-byte
    // key would otherwise get past the AES-128 row.
    if (key_len != key_size) return -EINVAL;
    return dovrik_aes_gcm_encrypt_oneshot(key, key_len, nonce, nonce_len, aad, aad_len, in, len,
                                          out, tag, tag_len);
  };
  const auto open = [](const uint8_t* key, size_t key_len, const uint8_t* nonce, size_t nonce_len,
                       const void* aad, size_t aad_len, const uint8_t* in, size_t len,
                       const uint8_t* tag, size_t tag_len, uint8_t* out) {
    if (key_len != key_size) return -EINVAL;
    // A row's open takes the tag before the output, this call the output before the tag, so the
    // two change places here.
    return dovrik_aes_gcm_decrypt_oneshot(key, key_len, nonce, nonce_len, aad, aad_len, in, len,
                                          out, tag, tag_len);
  };
  return {name, key_size, 12, 16, seal, open};
}

template <uint32_t id>
constexpr dovrik_evp_mac_t hmac_row(const char* name, size_t mac_size) {
  using ctx_t = dovrik_hmac_ctx_t;
  // HMAC's init takes the hash id as its second argument, which the row's signature lacks, so a
  // lambda supplies it. Update and final fit the plain adapter.
  const auto init = [](void* ctx, const void* key, size_t key_len) {
    dovrik_hmac_init(static_cast<ctx_t*>(ctx), id, key, key_len);
  };
  return {name,
          mac_size,
          sizeof(ctx_t),
          init,
          untyped<ctx_t, dovrik_hmac_update, const void*, size_t>,
          untyped<ctx_t, dovrik_hmac_final, uint8_t*>};
}

int dovrik_evp_rsa_sign(const void* key, int hash, const void* msg, size_t msg_len, uint8_t* sig,
                        size_t sig_cap, size_t* sig_len) {
  // Rows number the hashes from 1, the RSA functions from 0: hash 1 goes on as 0 and hash 3 as 2.
  // The check comes first so that 0 can't become -1.
  if (hash < 1 || hash > 3) return DOVRIK_ERR_EVP_ARG;
  return dovrik_rsa_sign(static_cast<const dovrik_rsa_privkey_t*>(key), hash - 1, msg, msg_len, sig,
                         sig_cap, sig_len);
}

int dovrik_evp_rsa_verify(const void* key, int hash, const void* msg, size_t msg_len,
                          const uint8_t* sig, size_t sig_len) {
  if (hash < 1 || hash > 3) return DOVRIK_ERR_EVP_ARG;
  return dovrik_rsa_verify(static_cast<const dovrik_rsa_pubkey_t*>(key), hash - 1, msg, msg_len,
                           sig, sig_len);
}

template <int hash>
int hkdf(const void* salt, size_t salt_len, const void* ikm, size_t ikm_len, const void* info,
         size_t info_len, uint8_t* out, size_t out_len) {
  // Room for the longer of the two hashes; with SHA-256 just the first 32 bytes are used.
  uint8_t prk[48];
  int rc = dovrik_tls13_hkdf_extract(hash, salt, salt_len, ikm, ikm_len, prk);
  // Expand runs only on a key that extract has completed. Either failure code reaches the caller,
  // and the wipe below happens on both paths.
  if (rc == 0)
    rc = dovrik_tls13_hkdf_expand(hash, prk, dovrik_tls13_hash_size(hash), info, info_len, out,
                                  out_len);
  dovrik_secret_wipe(prk);
  return rc;
}
constexpr auto dovrik_evp_hkdf_sha256 = hkdf<0>, dovrik_evp_hkdf_sha384 = hkdf<1>;

// RFC 8018, section 5.2.
int dovrik_evp_pbkdf2_sha256(const void* salt, size_t salt_len, const void* password,
                             size_t password_len, const void*, size_t, uint8_t* out,
                             size_t out_len) {
  // `keyed` keeps the HMAC state right after the password went in. Copying it to `ctx` starts each
  // MAC afresh without hashing the password again.
  dovrik_hmac_ctx_t keyed, ctx;
  dovrik_hmac_init(&keyed, DOVRIK_HMAC_SHA256, password, password_len);
  uint8_t link[32], sum[32];
  // Each pass yields 32 bytes, and blocks count from 1. For 70 bytes there are three passes, at
  // offsets 0, 32 and 64.
  for (size_t at = 0, block = 1; at < out_len; at += sizeof sum, block++) {
    // The block number enters the MAC as four big-endian bytes, so block 1 is 0, 0, 0, 1 on any
    // machine.
    const uint8_t index[] = {uint8_t(block >> 24), uint8_t(block >> 16), uint8_t(block >> 8),
                             uint8_t(block)};
    ctx = keyed;
    dovrik_hmac_update(&ctx, salt, salt_len);
    dovrik_hmac_update(&ctx, index, sizeof index);
    dovrik_hmac_final(&ctx, link);
    memcpy(sum, link, sizeof sum);
    // Starts at 1 because the MAC over salt and index was already the first round; the loop adds
    // 9,999 more. Each MAC takes the one before as its message, and `sum` gathers the XOR of them
    // all.
    for (int round = 1; round < pbkdf2_rounds; round++) {
      ctx = keyed;
      dovrik_hmac_update(&ctx, link, sizeof link);
      dovrik_hmac_final(&ctx, link);
      for (size_t i = 0; i < sizeof sum; i++) sum[i] ^= link[i];
    }
    // The last block is cut to what is still wanted: 6 bytes at offset 64 of a 70-byte output.
    memcpy(out + at, sum, std::min(sizeof sum, out_len - at));
  }
  dovrik_secret_wipe(keyed);
  dovrik_secret_wipe(ctx);
  dovrik_secret_wipe(link);
  dovrik_secret_wipe(sum);
  return 0;
}

constexpr auto dovrik_evp_csprng_bytes = dovrik_random_strong;

constexpr dovrik_evp_md_t md_rows[] = {
    md_row<dovrik_sha256_ctx_t, dovrik_sha224_init, dovrik_sha224_update, dovrik_sha224_final>(
        "SHA-224", 28),
    md_row<dovrik_sha256_ctx_t, dovrik_sha256_init, dovrik_sha256_update, dovrik_sha256_final>(
        "SHA-256", 32),
    md_row<dovrik_sha512_ctx_t, dovrik_sha384_init, dovrik_sha384_update, dovrik_sha384_final>(
        "SHA-384", 48),
    md_row<dovrik_sha512_ctx_t, dovrik_sha512_init, dovrik_sha512_update, dovrik_sha512_final>(
        "SHA-512", 64),
};
constexpr dovrik_evp_aead_t aead_rows[] = {gcm_row<16>("AES-128-GCM"), gcm_row<32>("AES-256-GCM")};
constexpr dovrik_evp_mac_t mac_rows[] = {
    hmac_row<DOVRIK_HMAC_SHA256>("HMAC-SHA256", 32),
    hmac_row<DOVRIK_HMAC_SHA384>("HMAC-SHA384", 48),
    hmac_row<DOVRIK_HMAC_SHA512>("HMAC-SHA512", 64),
};
constexpr dovrik_evp_pkey_t pkey_rows[] = {{"RSA", 1, dovrik_evp_rsa_sign, dovrik_evp_rsa_verify}};
constexpr dovrik_evp_kdf_t kdf_rows[] = {
    {"HKDF-SHA256", dovrik_evp_hkdf_sha256},
    {"HKDF-SHA384", dovrik_evp_hkdf_sha384},
    {"PBKDF2-SHA256", dovrik_evp_pbkdf2_sha256},
};
constexpr dovrik_evp_rand_t rand_rows[] = {{"CSPRNG", dovrik_evp_csprng_bytes}};

template <class Row, size_t count>
const Row* find(const Row (&rows)[count], const char* name) {
  if (!name) return nullptr;
  const std::string_view wanted = name;
  // Only the caller's character is raised to upper case, so row names must be written in capitals
  // or they can never match. Characters outside a to z must match exactly. std::equal gets both
  // ends of both ranges, so a mere prefix fails too.
  const auto same = [](char given, char upper) {
    return (given >= 'a' && given <= 'z' ? given - 'a' + 'A' : given) == upper;
  };
  for (const Row& row : rows)
    if (std::equal(wanted.begin(), wanted.end(), row.name, row.name + strlen(row.name), same))
      return &row;
  return nullptr;
}

template <class Row, size_t count>
int list(const Row (&rows)[count], const char** names, int capacity) {
  // A null `names` or a capacity of zero or less writes nothing, since the bound is then not above
  // 0.
  for (int i = 0; names && i < std::min(capacity, int(count)); i++) names[i] = rows[i].name;
  // The full row count whatever the capacity, so a call with null `names` tells how large an array
  // to bring.
  return count;
}

// `key` is empty for a digest and holds the key pointer and its length for a MAC, so one body
// serves both kinds of row.
template <size_t room, class Row, class... Key>
int oneshot(const Row* row, const void* data, size_t len, uint8_t* out, Key... key) {
  if (!row || !out || (!data && len > 0)) return DOVRIK_ERR_EVP_ARG;
  // Must come before init, which would write past the buffer if the context were larger than
  // `room`.
  if (row->ctx_size > room) return DOVRIK_ERR_EVP_CTX_SIZE;
  alignas(std::max_align_t) unsigned char ctx[room];
  row->init(ctx, key...);
  // Skipped for empty input, so a null `data` never reaches the row's update.
  if (len > 0) row->update(ctx, data, len);
  row->final(ctx, out);
  // After a MAC the context can still hold state derived from the key.
  dovrik_secret_wipe(ctx);
  return 0;
}

}  // namespace

const dovrik_evp_md_t* dovrik_evp_get_md(const char* name) {
  return find(md_rows, name);
}

const dovrik_evp_aead_t* dovrik_evp_get_aead(const char* name) {
  return find(aead_rows, name);
}

const dovrik_evp_mac_t* dovrik_evp_get_mac(const char* name) {
  return find(mac_rows, name);
}

const dovrik_evp_pkey_t* dovrik_evp_get_pkey(const char* name) {
  return find(pkey_rows, name);
}

const dovrik_evp_kdf_t* dovrik_evp_get_kdf(const char* name) {
  return find(kdf_rows, name);
}

const dovrik_evp_rand_t* dovrik_evp_get_rand(const char* name) {
  return find(rand_rows, name);
}

int dovrik_evp_list_md(const char** names, int capacity) {
  return list(md_rows, names, capacity);
}

int dovrik_evp_list_aead(const char** names, int capacity) {
  return list(aead_rows, names, capacity);
}

int dovrik_evp_list_mac(const char** names, int capacity) {
  return list(mac_rows, names, capacity);
}

int dovrik_evp_list_pkey(const char** names, int capacity) {
  return list(pkey_rows, names, capacity);
}

int dovrik_evp_list_kdf(const char** names, int capacity) {
  return list(kdf_rows, names, capacity);
}

int dovrik_evp_list_rand(const char** names, int capacity) {
  return list(rand_rows, names, capacity);
}

int dovrik_evp_md_oneshot(const dovrik_evp_md_t* md, const void* data, size_t len, uint8_t* out) {
  return oneshot<256>(md, data, len, out);
}

int dovrik_evp_mac_oneshot(const dovrik_evp_mac_t* mac, const void* key, size_t key_len,
                           const void* data, size_t len, uint8_t* out) {
  // Tested here because oneshot passes the key on unseen. A null key is refused even with length
  // 0.
  return key ? oneshot<512>(mac, data, len, out, key, key_len) : DOVRIK_ERR_EVP_ARG;
}
