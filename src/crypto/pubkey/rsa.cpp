/*
 * Reads RSA keys from DER or PEM and uses them to encrypt, decrypt, sign and verify. The PEM
 * parsers unwrap the text and hand the bytes to the DER ones, which take the numbers in order and
 * test modulus and exponent. The four operations work on a padded block as long as the modulus,
 * and block_t's raise carries it through the public or private power. They don't repeat the
 * parsers' tests, so they count on a key that passed them.
 */
#include "crypto/pubkey/rsa.h"

#include <algorithm>
#include <cerrno>

#include "base/random.h"
#include "crypto/cert/der.h"
#include "crypto/cert/pem.h"
#include "crypto/hash/sha2_choice.h"
#include "crypto/secret.h"

namespace {

using pubkey_t = dovrik_rsa_pubkey_t;
using privkey_t = dovrik_rsa_privkey_t;

constexpr size_t overhead = 11;  // 00, the block's type, eight bytes of padding, 00

// As many bytes as the modulus has.
struct block_t {
  explicit block_t(const pubkey_t* key) : size(dovrik_rsa_key_size(key)) {}
  ~block_t() { dovrik_secret_wipe(bytes); }

  // Raises `in` by one of the two operations into `out`; `too_large` unless it is below n.
  template <class Op, class Key>
  int raise(Op op, const Key* key, const uint8_t* in, uint8_t* out, int too_large) const {
    dovrik_bn_t number;
    int rc = dovrik_bn_from_bytes(&number, in, size);
    // Adding n to a number doesn't change its power, so without this bound a signature would have
    // a second valid form. `number` is input and output at once.
    if (!rc) rc = dovrik_bn_cmp(&number, &key->n) < 0 ? op(&number, key, &number) : too_large;
    if (!rc) rc = dovrik_bn_to_bytes(&number, out, size);
    dovrik_secret_wipe(number);
    return rc;
  }

  const size_t size;
  // Callers rely on these zeros for byte 0 and the separator, which they never write. Byte 0 also
  // keeps a padded block below n, whose first byte isn't 0.
  uint8_t bytes[dovrik_bn_max_bytes] = {};
};

int pad_digest(int hash, const void* msg, size_t len, block_t* block) {
  uint8_t info[19 + 64] = {0x30, 0, 0x30, 13, 6, 9, 0x60, 0x86, 0x48, 1, 0x65, 3, 4, 2, 0, 5, 0, 4};
  const size_t digest_len = dovrik_sha2_digest(hash, msg, len, info + 19), size = 19 + digest_len;
  if (!digest_len || !block->size) return DOVRIK_ERR_RSA_ARG;
  if (block->size < size + overhead) return DOVRIK_ERR_RSA_LENGTH;
  info[1] = uint8_t(size - 2), info[14] = uint8_t(hash + 1), info[18] = uint8_t(digest_len);
  block->bytes[1] = 1;
  // fill_n returns the end of the FF bytes, and + 1 steps over the separator. With 129 bytes and
  // SHA-256, 129 - 51 - 3 = 75 of them fill 2 to 76, and the info takes 78 to 128.
  std::copy_n(info, size, std::fill_n(block->bytes + 2, block->size - size - 3, 0xFF) + 1);
  return 0;
}

bool take_numbers(dovrik_der_t* from, std::initializer_list<dovrik_bn_t*> numbers) {
  for (dovrik_bn_t* number : numbers)
    if (!from->take_any().get(dovrik_asn1_get_integer_bignum, number) || number->neg) return false;
  return true;
}

// With an exponent of 1, anybody can sign. With a huge one, a peer's certificates cost a minute.
bool is_sound(const pubkey_t* key) {
  const size_t bits = dovrik_bn_bit_len(&key->n);
  if (dovrik_bn_bit_len(&key->e) > (bits > 3072 ? 64 : bits)) return false;
  // `used` comes first, so limbs[0] is read only if the modulus isn't 0. A product of two odd
  // primes is odd.
  return key->n.used && key->n.limbs[0] % 2 && dovrik_bn_cmp_u32(&key->e, 3) >= 0;
}

template <class Key>
int parse_pem(const char* text, std::string_view label, Key* key,
              int (*parse)(const uint8_t*, size_t, Key*)) {
  if (!text || !key) return DOVRIK_ERR_RSA_ARG;
  const dovrik_arena_scope_t arena(4096);
  uint8_t* der;
  size_t len;
  char* found;
  if (const int rc = arena ? dovrik_pem_decode(text, arena, &der, &len, &found) : -ENOMEM)
    return rc;
  if (!len) return DOVRIK_ERR_RSA_PARSE;
  const int rc = found == label ? parse(der, len, key) : DOVRIK_ERR_RSA_PARSE;
  // These bytes may be a private key, so they are wiped even if the label or the numbers were
  // wrong.
  explicit_bzero(der, len);
  return rc;
}

}  // namespace

void dovrik_rsa_privkey_init(privkey_t* key) {
  if (key) *key = {};
}

size_t dovrik_rsa_key_size(const pubkey_t* key) {
  return key ? dovrik_bn_byte_len(&key->n) : 0;
}

int dovrik_rsa_parse_public_der(const uint8_t* der, size_t len, pubkey_t* key) {
  if (!der || !key) return DOVRIK_ERR_RSA_ARG;
  dovrik_der_t info = dovrik_der_t(der, len).take(DOVRIK_ASN1_SEQUENCE);
  dovrik_der_t algorithm = info.take(DOVRIK_ASN1_SEQUENCE);
  dovrik_der_t numbers = info.take(DOVRIK_ASN1_BIT_STRING).bits().take(DOVRIK_ASN1_SEQUENCE);
  char oid[32];
  const bool good = algorithm.take_any().get(dovrik_asn1_get_oid, oid, sizeof oid) &&
                    strcmp(oid, "1.2.840.113549.1.1.1") == 0 && algorithm.take_any() &&
                    take_numbers(&numbers, {&key->n, &key->e}) && is_sound(key);
  return good ? 0 : DOVRIK_ERR_RSA_PARSE;
}

int dovrik_rsa_parse_private_der(const uint8_t* der, size_t len, privkey_t* k) {
  if (!der || !k) return DOVRIK_ERR_RSA_ARG;
  dovrik_der_t numbers = dovrik_der_t(der, len).take(DOVRIK_ASN1_SEQUENCE);
  int64_t version;
  // Version 0 is the form with two primes. The list below follows the order in the DER.
  const bool good =
      numbers.take_any().get(dovrik_asn1_get_integer, &version) && version == 0 &&
      take_numbers(&numbers, {&k->n, &k->e, &k->d, &k->p, &k->q, &k->dp, &k->dq, &k->qinv}) &&
      is_sound(k);
  return good ? 0 : DOVRIK_ERR_RSA_PARSE;
}

int dovrik_rsa_parse_public_pem(const char* text, pubkey_t* key) {
  return parse_pem(text, "PUBLIC KEY", key, dovrik_rsa_parse_public_der);
}

int dovrik_rsa_parse_private_pem(const char* text, privkey_t* key) {
  return parse_pem(text, "RSA PRIVATE KEY", key, dovrik_rsa_parse_private_der);
}

int dovrik_rsa_public_op(dovrik_bn_t* out, const pubkey_t* key, const dovrik_bn_t* in) {
  return out && key && in ? dovrik_bn_modpow(out, in, &key->e, &key->n) : DOVRIK_ERR_RSA_ARG;
}

int dovrik_rsa_private_op(dovrik_bn_t* out, const privkey_t* key, const dovrik_bn_t* in) {
  if (!out || !key || !in) return DOVRIK_ERR_RSA_ARG;
  if (!key->p.used || !key->q.used || !key->dp.used || !key->dq.used || !key->qinv.used)
    return dovrik_bn_modpow(out, in, &key->d, &key->n);
  // Garner: with the powers a modulo p and b modulo q, it is b + q * ((a - b) / q modulo p).
  dovrik_bn_t a, b;
  int rc = dovrik_bn_modpow(&a, in, &key->dp, &key->p);
  if (!rc) rc = dovrik_bn_modpow(&b, in, &key->dq, &key->q);
  // Example with p = 11, q = 7, qinv = 8, a = 4 and b = 3: (4 - 3) * 8 = 8 modulo 11, and 3 + 7 *
  // 8 = 59, which is 4 modulo 11 and 3 modulo 7.
  if (!rc) rc = dovrik_bn_sub(&a, &a, &b);
  if (!rc) rc = dovrik_bn_mul(&a, &a, &key->qinv);
  if (!rc) rc = dovrik_bn_mod(&a, &a, &key->p);
  if (!rc) rc = dovrik_bn_mul(&a, &a, &key->q);
  if (!rc) rc = dovrik_bn_add(out, &a, &b);
  // Together with the result, either power would give away a prime factor of n.
  dovrik_secret_wipe(a), dovrik_secret_wipe(b);
  return rc;
}

int dovrik_rsa_encrypt(const pubkey_t* key, const void* msg, size_t len, uint8_t* out, size_t cap,
                       size_t* out_len) {
  block_t block(key);
  if (!block.size || !msg || !out || !out_len) return DOVRIK_ERR_RSA_ARG;
  // The first test keeps the subtraction from wrapping. A 129-byte modulus takes up to 118 bytes.
  if (block.size < overhead || len > block.size - overhead) return DOVRIK_ERR_RSA_LENGTH;
  if (cap < block.size) return DOVRIK_ERR_RSA_CAPACITY;
  block.bytes[1] = 2;
  uint8_t* const separator = block.bytes + block.size - len - 1;
  // Decryption ends the padding at the first 0, so none may occur here. remove() moves the other
  // bytes to the front and returns their end, and the next round draws only what is missing: three
  // zeros mean three new bytes.
  for (uint8_t* at = block.bytes + 2; at != separator; at = std::remove(at, separator, 0))
    if (dovrik_random_strong(at, separator - at)) return DOVRIK_ERR_RSA_ARG;
  memcpy(separator + 1, msg, len);
  const int rc = block.raise(dovrik_rsa_public_op, key, block.bytes, out, DOVRIK_ERR_RSA_LENGTH);
  if (!rc) *out_len = block.size;
  return rc;
}

int dovrik_rsa_decrypt(const privkey_t* key, const uint8_t* ct, size_t len, uint8_t* out,
                       size_t cap, size_t* out_len) {
  block_t block(key);
  if (!block.size || !ct || !out || !out_len) return DOVRIK_ERR_RSA_ARG;
  if (len != block.size) return DOVRIK_ERR_RSA_LENGTH;
  if (const int rc =
          block.raise(dovrik_rsa_private_op, key, ct, block.bytes, DOVRIK_ERR_RSA_PADDING))
    return rc;
  // len stands for "no separator". Running downwards, each 0 byte replaces the index found before,
  // so the lowest one from 2 on wins; zeros inside the message don't matter.
  size_t separator = len;
  for (size_t i = len; i-- > 2;)  // no branch on the data
    separator ^= (separator ^ i) & dovrik_secret_mask(block.bytes[i] == 0);
  // Plain | evaluates each test, and they share one error, so neither tells which one failed. A
  // separator at 10 or later leaves the eight bytes of padding at 2 to 9.
  if ((separator < overhead - 1) | (separator == len) | block.bytes[0] | (block.bytes[1] ^ 2))
    return DOVRIK_ERR_RSA_PADDING;
  *out_len = len - separator - 1;
  if (cap < *out_len) return DOVRIK_ERR_RSA_CAPACITY;
  std::copy_n(block.bytes + separator + 1, *out_len, out);
  return 0;
}

int dovrik_rsa_sign(const privkey_t* key, int hash, const void* msg, size_t len, uint8_t* sig,
                    size_t cap, size_t* sig_len) {
  if (!msg || !sig || !sig_len) return DOVRIK_ERR_RSA_ARG;
  block_t block(key);
  if (const int rc = pad_digest(hash, msg, len, &block)) return rc;
  if (cap < block.size) return DOVRIK_ERR_RSA_CAPACITY;
  const int rc = block.raise(dovrik_rsa_private_op, key, block.bytes, sig, DOVRIK_ERR_RSA_LENGTH);
  if (!rc) *sig_len = block.size;
  return rc;
}

// Compares whole blocks: what the signature holds is never parsed.
int dovrik_rsa_verify(const pubkey_t* key, int hash, const void* msg, size_t len,
                      const uint8_t* sig, size_t sig_len) {
  if (!msg || !sig) return DOVRIK_ERR_RSA_ARG;
  block_t expected(key), found(key);
  if (const int rc = pad_digest(hash, msg, len, &expected)) return rc;
  // raise() reads found.size bytes from sig, so this has to come first.
  if (sig_len != found.size) return DOVRIK_ERR_RSA_LENGTH;
  if (const int rc =
          found.raise(dovrik_rsa_public_op, key, sig, found.bytes, DOVRIK_ERR_RSA_VERIFY))
    return rc;
  return dovrik_secret_equal(found.bytes, expected.bytes, sig_len) ? 0 : DOVRIK_ERR_RSA_VERIFY;
}
