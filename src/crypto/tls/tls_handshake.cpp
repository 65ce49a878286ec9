/*
 * Derives TLS 1.2 keys and writes or reads the few handshake messages a client needs. The secrets
 * rest on `dovrik_tls_prf`: `derive` feeds it two randoms for the master secret and the key block,
 * and Finished feeds it a transcript hash. The suite index from `dovrik_tls_map_suite` selects the
 * hash and the key lengths. Builders and parsers work on caller buffers and keep no state. A
 * parsed ServerHello still points into its message, whereas a certificate is copied to the arena.
 */
#include "crypto/tls/tls_handshake.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <iterator>

#include "base/random.h"
#include "crypto/hash/sha2_choice.h"
#include "crypto/hmac.h"
#include "crypto/secret.h"
#include "crypto/tls/tls_wire.h"

namespace {

// A row's position plus one is the suite index, so reordering rows changes the meaning of stored
// indexes and of `with_sha384`.
constexpr struct {
  uint16_t number;
  size_t mac_key_len, enc_key_len, iv_len;
} suites[] = {{0x009C, 0, 16, 4}, {0x009D, 0, 32, 4}, {0x003C, 32, 16, 0}, {0x003D, 32, 32, 0}};

constexpr int with_sha384 = 2;

// The seed is the two randoms in the order given, and that order differs between the callers.
int derive(const uint8_t* secret, size_t len, const char* label, const uint8_t* first_random,
           const uint8_t* second_random, uint8_t* out, size_t out_len, int suite) {
  if (!first_random || !second_random) return -EINVAL;
  uint8_t seed[64];
  std::copy_n(second_random, 32, std::copy_n(first_random, 32, seed));
  return dovrik_tls_prf(secret, len, label, seed, sizeof seed, out, out_len, suite);
}

}  // namespace

int dovrik_tls_map_suite(uint16_t number) {
  for (int i = 0; i < std::ssize(suites); i++)
    if (suites[i].number == number) return i + 1;
  return 0;
}

int dovrik_tls_prf(const uint8_t* secret, size_t secret_len, const char* label, const uint8_t* seed,
                   size_t seed_len, uint8_t* out, size_t out_len, int suite) {
  // `seed_len` is tested first so that `256 - seed_len` cannot wrap.
  if (!secret || !label || !seed || !out || seed_len > 256 || strlen(label) > 256 - seed_len)
    return -EINVAL;
  const uint32_t id = suite == with_sha384 ? DOVRIK_HMAC_SHA384 : DOVRIK_HMAC_SHA256;
  const size_t step = dovrik_hmac_digest_len(id), text_len = strlen(label) + seed_len;
  // A(i) takes the first `step` bytes, 32 or 48, with label and seed right behind it, so one HMAC
  // call can cover all three.
  uint8_t chain[48 + 256], block[48];  // A(i), the label, the seed
  std::copy_n(seed, seed_len, std::copy_n(label, strlen(label), chain + step));
  // A(1) is the HMAC of label and seed alone.
  dovrik_hmac_compute(id, secret, secret_len, chain + step, text_len, chain);
  // For 101 bytes SHA-256 takes four rounds and SHA-384 three; either way the last round gives 5
  // bytes.
  for (size_t at = 0; at < out_len; at += step) {
    dovrik_hmac_compute(id, secret, secret_len, chain, step + text_len, block);
    std::copy_n(block, std::min(step, out_len - at), out + at);
    // Overwrites A(i) with A(i+1) in place; label and seed behind it stay for the next round.
    dovrik_hmac_compute(id, secret, secret_len, chain, step, chain);
  }
  dovrik_secret_wipe(chain), dovrik_secret_wipe(block);
  return 0;
}

int dovrik_tls_master_secret(const uint8_t* pre_master, size_t len, const uint8_t client_random[32],
                             const uint8_t server_random[32], uint8_t out[48], int suite) {
  // The client's random comes first here and the server's first in the key expansion; the protocol
  // fixes both orders, and swapping them gives keys the peer does not have.
  return derive(pre_master, len, "master secret", client_random, server_random, out, 48, suite);
}

int dovrik_tls_key_expansion(const uint8_t master[48], const uint8_t server_random[32],
                             const uint8_t client_random[32], int suite, dovrik_tls_keys_t* keys) {
  // Enough for the largest demand, two 32-byte MAC keys and two 32-byte keys.
  uint8_t block[128];
  // Label and seed have fixed lengths within the PRF's limit, so a failure here means a null
  // pointer.
  if (!keys ||
      derive(master, 48, "key expansion", server_random, client_random, block, sizeof block, suite))
    return -EINVAL;
  if (suite < 1 || suite > std::ssize(suites)) return DOVRIK_ERR_TLS_HS_SUITE;
  const auto [number, mac, key, iv] = suites[suite - 1];
  *keys = {{}, {}, {}, {}, {}, {}, mac, key, iv};
  // The block is cut in this order, and lengths of 0 take nothing. For suite 1 the keys are bytes
  // 0-15 and 16-31 and the IVs 32-35 and 36-39.
  const std::pair<uint8_t*, size_t> pieces[] = {
      {keys->client_write_mac_key, mac}, {keys->server_write_mac_key, mac},
      {keys->client_write_key, key},     {keys->server_write_key, key},
      {keys->client_write_iv, iv},       {keys->server_write_iv, iv}};
  const uint8_t* from = block;
  for (const auto& [to, len] : pieces) std::copy_n(from, len, to), from += len;
  dovrik_secret_wipe(block);
  return 0;
}

int dovrik_tls_finished_verify(const uint8_t master[48], const char* label, const uint8_t* messages,
                               size_t len, uint8_t out[12], int suite) {
  if (!messages) return -EINVAL;
  uint8_t digest[64];
  // The hash must match the PRF's; its 32 or 48 bytes become the seed.
  const size_t digest_len = dovrik_sha2_digest(suite == with_sha384, messages, len, digest);
  return dovrik_tls_prf(master, 48, label, digest, digest_len, out, 12, suite);
}

int dovrik_tls_generate_random(uint8_t out[32]) {
  if (!out) return -EINVAL;
  // The time fills the first four bytes, and the random part starts where `dovrik_tls_put`
  // stopped.
  return dovrik_random_strong(dovrik_tls_put(out, 4, time(nullptr)), 28) ? -EIO : 0;
}

int dovrik_tls_build_client_hello(const uint8_t random[32], const uint16_t* offered, size_t count,
                                  uint8_t* out, size_t cap, size_t* out_len) {
  if (!random || !offered || !out || !out_len) return -EINVAL;
  // 43 is the 4-byte header plus 39 fixed body bytes. The bound on `count` comes first: it keeps
  // `2 * count` from wrapping and within its 16-bit field.
  if (count > 0x7FFF || cap < 43 + 2 * count) return DOVRIK_ERR_TLS_HS_SIZE;
  dovrik_tls_hs_write_header(out, 1, 39 + 2 * count);
  uint8_t* at = std::copy_n(random, 32, dovrik_tls_put(out + 4, 2, dovrik_tls_version));
  *at++ = 0;  // no session to resume
  at = dovrik_tls_put(at, 2, 2 * count);
  for (size_t i = 0; i < count; i++) at = dovrik_tls_put(at, 2, offered[i]);
  *out_len = dovrik_tls_put(at, 2, 0x0100) - out;  // one way to compress: not at all
  return 0;
}

int dovrik_tls_parse_server_hello(const uint8_t* body, size_t len,
                                  dovrik_tls_server_hello_t* hello) {
  if (!body || !hello) return -EINVAL;
  // 38 bytes are the fixed fields with an empty session id, so `body[34]` is read only once it is
  // known to exist. Bytes after the compression method are ignored.
  if (len < 38 || body[34] > 32 || len < 38u + body[34]) return DOVRIK_ERR_TLS_HS_MALFORMED;
  const uint8_t* rest = body + 35 + body[34];
  *hello = {uint16_t(dovrik_tls_get(body, 2)), {},     body[34], body + 35,
            uint16_t(dovrik_tls_get(rest, 2)), rest[2]};
  std::copy_n(body + 2, 32, hello->random);
  return 0;
}

int dovrik_tls_parse_cert_msg(const uint8_t* body, size_t len, dovrik_arena_t* arena,
                              uint8_t** cert, size_t* cert_len) {
  if (!body || !arena || !cert || !cert_len) return -EINVAL;
  if (len < 6) return DOVRIK_ERR_TLS_HS_MALFORMED;
  const size_t all = dovrik_tls_get(body, 3), first = dovrik_tls_get(body + 3, 3);
  // Both lengths have 24 bits, so adding 3 cannot wrap. The second test also rejects an empty
  // list; certificates after the first are not looked at.
  if (all + 3 > len || first + 3 > all) return DOVRIK_ERR_TLS_HS_MALFORMED;
  if (!(*cert = static_cast<uint8_t*>(dovrik_arena_push(arena, first)))) return -ENOMEM;
  std::copy_n(body + 6, *cert_len = first, *cert);
  return 0;
}

int dovrik_tls_hs_write_header(uint8_t out[4], uint8_t type, size_t length) {
  if (!out) return -EINVAL;
  // The length field has three bytes.
  if (length > 0xFFFFFF) return DOVRIK_ERR_TLS_HS_SIZE;
  out[0] = type;
  dovrik_tls_put(out + 1, 3, length);
  return 0;
}

// The length is reported without comparing it with `len`, so the caller must see that the whole
// body is there.
int dovrik_tls_hs_parse_header(const uint8_t* bytes, size_t len, dovrik_tls_hs_header_t* header) {
  if (!bytes || !header) return -EINVAL;
  if (len < 4) return DOVRIK_ERR_TLS_HS_SIZE;
  *header = {bytes[0], uint32_t(dovrik_tls_get(bytes + 1, 3))};
  return 0;
}
