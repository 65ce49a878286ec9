/*
 * Checks the rows against OpenSSL as the peer: digests, MACs, ciphers and key derivations must
 * give the same bytes for the same input. RSA takes its key from OpenSSL, but its signatures are
 * checked with the library's own verifier. Further cases cover name matching, list capacity and
 * the refusal of bad arguments. test_evp makes the key and data that most checks share and runs
 * them in turn.
 */
#include "crypto/evp.h"

#include <openssl/hmac.h>
#include <openssl/kdf.h>
#include <openssl/rsa.h>

#include <string>

#include "crypto/crypto_testing.h"
#include "crypto/pubkey/rsa.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

void check_names() {
  std::string all;
  for (auto list : {dovrik_evp_list_md, dovrik_evp_list_aead, dovrik_evp_list_mac,
                    dovrik_evp_list_pkey, dovrik_evp_list_kdf, dovrik_evp_list_rand}) {
    const char* names[16];
    // The loop trusts the returned count, which is not limited by the capacity, so the array must
    // have room for the largest family, now four names.
    for (int i = 0, n = list(names, 16); i < n; i++) all.append(names[i]).append(" ");
  }
  dovrik_test_ok(all ==
                     "SHA-224 SHA-256 SHA-384 SHA-512 AES-128-GCM AES-256-GCM HMAC-SHA256 "
                     "HMAC-SHA384 HMAC-SHA512 RSA HKDF-SHA256 HKDF-SHA384 PBKDF2-SHA256 CSPRNG ",
                 "lists every row in order");
  const char* two[2] = {};
  // Operands run from left to right: the slots are looked at after the call with -1 and before the
  // call with 1 fills the first. Both calls still return 4.
  dovrik_test_ok(dovrik_evp_list_md(two, -1) == 4 && !two[0] && dovrik_evp_list_md(two, 1) == 4 &&
                     two[0] && !two[1],
                 "a list keeps to its capacity");
  // Near misses are one character short, one too long, and a carriage return in place of the
  // hyphen. Those two differ only in bit 0x20, the bit that separates ASCII cases, so a matcher
  // that just masked it out would accept the name.
  dovrik_test_ok(dovrik_evp_get_md("sha-512") && !dovrik_evp_get_md("SHA-51") &&
                     !dovrik_evp_get_md("SHA-5120") && !dovrik_evp_get_md("SHA\r512") &&
                     !dovrik_evp_get_md(nullptr),
                 "whole names match, in either case");
}

void check_hashes(const bytes_t& key, const bytes_t& data) {
  uint8_t out[64], expected[64];
  for (const std::string bits : {"224", "256", "384", "512"}) {
    const EVP_MD* peer = EVP_get_digestbyname(("SHA" + bits).c_str());
    const auto* md = dovrik_evp_get_md(("SHA-" + bits).c_str());
    const size_t size = EVP_MD_get_size(peer);
    dovrik_test_ok(md->digest_size == size && int(md->block_size) == EVP_MD_get_block_size(peer) &&
                       dovrik_evp_md_oneshot(md, data.data(), data.size(), out) == 0 &&
                       equals(out, peer_digest(peer, data)),
                   md->name);
    const auto* mac = dovrik_evp_get_mac(("HMAC-SHA" + bits).c_str());
    // There is no HMAC-SHA224 row, so 224 gets a digest check only.
    if (!mac) continue;
    HMAC(peer, key.data(), int(key.size()), data.data(), data.size(), expected, nullptr);
    dovrik_test_ok(mac->mac_size == size &&
                       dovrik_evp_mac_oneshot(mac, key.data(), key.size(), data.data(), data.size(),
                                              out) == 0 &&
                       std::equal(out, out + size, expected),
                   mac->name);
  }
  const auto* mac = dovrik_evp_get_mac("HMAC-SHA256");
  dovrik_evp_md_t big = *dovrik_evp_get_md("SHA-256");
  // One byte above the digest one-shot's room of 256. The rows are constant, so a copy is changed;
  // the refusal comes before any of its functions run.
  big.ctx_size = 257;
  // The last case passes a valid key, so that only the null data with length 1 can be the reason
  // for the refusal.
  dovrik_test_ok(dovrik_evp_md_oneshot(nullptr, "", 0, out) == -1111 &&
                     dovrik_evp_md_oneshot(&big, "", 0, out) == -1112 &&
                     dovrik_evp_mac_oneshot(mac, nullptr, 0, "", 0, out) == -1111 &&
                     dovrik_evp_mac_oneshot(mac, "k", 1, nullptr, 1, out) == -1111,
                 "one-shots refuse what they can't run");
}

void check_aead(const char* name, const EVP_CIPHER* peer, const bytes_t& plain) {
  noise_t noise;
  const auto* row = dovrik_evp_get_aead(name);
  const bytes_t key = noise.bytes(32), nonce = noise.bytes(row->nonce_size), aad = noise.bytes(5);
  // Gives the key size of the other row: 48 - 16 = 32 and 48 - 32 = 16. The 32-byte key serves
  // both rows, AES-128 taking its first half.
  const size_t len = plain.size(), other_size = 48 - row->key_size;
  // The tag sits right behind the ciphertext, so the whole buffer can be compared with the peer's
  // output in one step.
  bytes_t sealed(len + row->tag_size), opened(len);
  const auto seal = [&](size_t key_len) {
    return row->seal(key.data(), key_len, nonce.data(), 12, aad.data(), 5, plain.data(), len,
                     sealed.data(), &sealed[len], 16);
  };
  const auto open = [&](size_t key_len) {
    return row->open(key.data(), key_len, nonce.data(), 12, aad.data(), 5, sealed.data(), len,
                     &sealed[len], 16, opened.data());
  };
  // The order matters: open reads the ciphertext and tag that seal has just written.
  dovrik_test_ok(seal(row->key_size) == 0 && sealed == peer_encrypt(peer, key, nonce, plain, aad) &&
                     open(row->key_size) == 0 && opened == plain,
                 name);
  // One flipped bit in the tag must make open fail with -1. The wrong key sizes give -22 from the
  // row's own check.
  sealed[len] ^= 1;
  dovrik_test_ok(open(row->key_size) == -1 && seal(other_size) == -22 && open(other_size) == -22,
                 "a wrong tag and the other row's key are refused");
}

void check_kdfs(const bytes_t& secret, const bytes_t& salt) {
  // 70 is a multiple of neither digest size, so the last block is cut: 32 + 32 + 6 bytes with
  // SHA-256, 48 + 22 with SHA-384.
  bytes_t out(70), expected(70);
  const uint8_t info[] = "info";
  // Compares with whatever `expected` holds, so the peer must have filled it before each call.
  const auto derives = [&](const char* name) {
    const int rc = dovrik_evp_get_kdf(name)->derive(salt.data(), salt.size(), secret.data(),
                                                    secret.size(), info, 4, out.data(), out.size());
    dovrik_test_ok(rc == 0 && out == expected, name);
  };
  for (const EVP_MD* md : {EVP_sha256(), EVP_sha384()}) {
    const auto ctx = own(EVP_PKEY_CTX_new_id(EVP_PKEY_HKDF, nullptr), EVP_PKEY_CTX_free);
    size_t len = expected.size();
    EVP_PKEY_derive_init(ctx.get());
    EVP_PKEY_CTX_set_hkdf_md(ctx.get(), md);
    EVP_PKEY_CTX_set1_hkdf_salt(ctx.get(), salt.data(), int(salt.size()));
    EVP_PKEY_CTX_set1_hkdf_key(ctx.get(), secret.data(), int(secret.size()));
    EVP_PKEY_CTX_add1_hkdf_info(ctx.get(), info, 4);
    EVP_PKEY_derive(ctx.get(), expected.data(), &len);
    derives(md == EVP_sha256() ? "HKDF-SHA256" : "HKDF-SHA384");
  }
  // The peer's PBKDF2 has no `info`, whereas the row is given one; equal output shows that the row
  // ignores it.
  PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(secret.data()), int(secret.size()), salt.data(),
                    int(salt.size()), 10000, EVP_sha256(), int(expected.size()), expected.data());
  derives("PBKDF2-SHA256");
}

void check_rsa() {
  const auto peer = own(EVP_RSA_gen(1024), EVP_PKEY_free);
  // With a null target the call only returns the encoded length. The second call writes and moves
  // the pointer it is given, hence the separate `at`.
  bytes_t der(i2d_PrivateKey(peer.get(), nullptr));
  uint8_t* at = der.data();
  i2d_PrivateKey(peer.get(), &at);
  dovrik_rsa_privkey_t key;
  dovrik_rsa_privkey_init(&key);
  bool same = dovrik_rsa_parse_private_der(der.data(), der.size(), &key) == 0;
  const dovrik_rsa_pubkey_t* pub = &key;
  const auto* row = dovrik_evp_get_pkey("RSA");
  // A signature is as long as the modulus: 1024 bits are 128 bytes.
  uint8_t sig[128];
  size_t len = 0;
  // The direct call with hash - 1 pins down the numbering. If the row's sign and verify were both
  // off by the same amount, they would still agree with each other.
  for (int hash = 1; hash <= 3; hash++)
    same &= row->sign(&key, hash, "m", 1, sig, sizeof sig, &len) == 0 &&
            dovrik_rsa_verify(pub, hash - 1, "m", 1, sig, len) == 0 &&
            row->verify(pub, hash, "m", 1, sig, len) == 0 &&
            row->verify(pub, hash, "n", 1, sig, len) == DOVRIK_ERR_RSA_VERIFY;
  // 0 and 4 lie just outside the range on either side.
  dovrik_test_ok(same && row->sign(&key, 0, "m", 1, sig, sizeof sig, &len) == -1111 &&
                     row->verify(pub, 4, "m", 1, sig, len) == -1111,
                 "RSA counts its hashes from 1 to 3");
}

}  // namespace

int test_evp() {
  // Must equal the number of results reported: 3 for names, 8 for hashes, 4 for ciphers, 3 for
  // derivations, 1 for RSA and 1 for random bytes.
  dovrik_test_plan(20);
  noise_t noise;
  const bytes_t key = noise.bytes(32), data = noise.bytes(200);
  check_names();
  check_hashes(key, data);
  check_aead("AES-128-GCM", EVP_aes_128_gcm(), data);
  check_aead("AES-256-GCM", EVP_aes_256_gcm(), data);
  check_kdfs(key, data);
  check_rsa();
  bytes_t random(32);
  // A zero byte turns up once in 256 on average, so 12 among 32 is next to impossible by chance,
  // while an untouched buffer has 32.
  dovrik_test_ok(dovrik_evp_get_rand("CSPRNG")->bytes(random.data(), 32) == 0 &&
                     std::count(random.begin(), random.end(), 0) < 12,
                 "CSPRNG");
  return dovrik_test_done();
}
