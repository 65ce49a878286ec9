/*
 * Checks the SHA-2 functions against fixed digests, both through the one-call hex functions and
 * through init, update and final. `all_lengths` condenses 300 messages into one digest per
 * algorithm, so a single constant covers short, block-sized and multi-block input. `test_sha2`
 * goes from the published digests to the streamed lengths and a long message. It then repeats the
 * SHA-256 run while a `dovrik_crypto_portable_t` object exists.
 */
#include "crypto/sha2.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "crypto/crypto_cpu.h"
#include "selftest/tap.h"

namespace {

// Every length around the block ends, each message absorbed in three uneven pieces; the digests are
// hashed again to make one value to compare.
template <class Ctx>
std::string all_lengths(void (*init)(Ctx*), void (*update)(Ctx*, const void*, size_t),
                        void (*final)(Ctx*, uint8_t*), void (*to_hex)(const uint8_t*, char*),
                        size_t digest_len) {
  // Sized for the longest variant: SHA-512 gives 64 bytes, hence 128 hex digits and a terminator
  // in `hex` below.
  uint8_t message[300], digest[64];
  // 7 is odd, so the byte values repeat only after 256 positions and a block taken from the wrong
  // offset changes the digest.
  for (size_t i = 0; i < sizeof message; i++) message[i] = uint8_t(i * 7);
  Ctx all;
  init(&all);
  for (size_t len = 0; len < sizeof message; len++) {
    Ctx one;
    init(&one);
    // Length 200 splits into 66, 64 and 70 bytes. Up to length 96 the last piece is empty, and at
    // length 0 all three are, so empty updates are covered too.
    const size_t first = len / 3, second = std::min(len, first + 64);
    update(&one, message, first);
    update(&one, message + first, second - first);
    update(&one, message + second, len - second);
    final(&one, digest);
    // Only `digest_len` bytes count; the rest of the buffer is not part of a shorter digest.
    update(&all, digest, digest_len);
  }
  final(&all, digest);
  char hex[129];
  to_hex(digest, hex);
  return hex;
}

}  // namespace

int test_sha2() {
  struct {
    void (*hash)(const void*, size_t, char*);
    const char *empty, *abc;
  } const vectors[] = {
      {dovrik_sha224_hex, "d14a028c2a3a2bc9476102bb288234c415a2b01f828ea62ac5b3e42f",
       "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"},
      {dovrik_sha256_hex, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
       "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
      {dovrik_sha384_hex,
       "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da"
       "274edebfe76f65fbd51ad2f14898b95b",
       "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed"
       "8086072ba1e7cc2358baeca134c825a7"},
      {dovrik_sha512_hex,
       "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
       "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e",
       "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
       "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
  };
  // One result for the published digests, four for the streamed lengths, one for the long message
  // and one for the portable run.
  dovrik_test_plan(7);
  bool published = true;
  char hex[129];
  for (const auto& v : vectors) {
    // The empty message comes as a null pointer with length 0, which the one-call functions have
    // to accept.
    v.hash(nullptr, 0, hex);
    published &= strcmp(hex, v.empty) == 0;
    v.hash("abc", 3, hex);
    published &= strcmp(hex, v.abc) == 0;
  }
  dovrik_test_ok(published, "published digests of the empty message and of abc");

  dovrik_test_ok(all_lengths(dovrik_sha224_init, dovrik_sha224_update, dovrik_sha224_final,
                             dovrik_sha224_to_hex,
                             28) == "d62fdab79503c3793d945f468f497851a5ad4a43c2630b59e22d7b50",
                 "SHA-224 of every length");
  // Kept as a lambda because the same run, with the same expected digest, is needed again at the
  // end.
  const auto sha256_holds = [] {
    return all_lengths(dovrik_sha256_init, dovrik_sha256_update, dovrik_sha256_final,
                       dovrik_sha256_to_hex,
                       32) == "f65f14b090e805017546322e618401d41f0710c213e013a5131eb38bbe8f367f";
  };
  dovrik_test_ok(sha256_holds(), "SHA-256 of every length");
  dovrik_test_ok(all_lengths(dovrik_sha384_init, dovrik_sha384_update, dovrik_sha384_final,
                             dovrik_sha384_to_hex, 48) ==
                     "cb5c261a5471690f763a4168dfa3c2ee6011f568ecd03e25a3014563f430c32b"
                     "8e7d3f10d1c89ed40ee89827b60e354e",
                 "SHA-384 of every length");
  dovrik_test_ok(all_lengths(dovrik_sha512_init, dovrik_sha512_update, dovrik_sha512_final,
                             dovrik_sha512_to_hex, 64) ==
                     "8dbfff7fba0e8bdbab57c3b7ce89219cf36e43c426ac64166db2ed89c603f2e1"
                     "89f415de2614e940d4abc94ffb5f3db0da34196e9b42d6150fab1546a662ec58",
                 "SHA-512 of every length");

  // A million bytes are exactly 15625 blocks of 64, so the padding needs a block of its own.
  const std::string million(1'000'000, 'a');
  dovrik_sha256_hex(million.data(), million.size(), hex);
  dovrik_test_ok(
      strcmp(hex, "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0") == 0,
      "a long message in one call");
  // Lives until the function returns, so the check has to come after it, and checks placed below
  // it would run under it too.
  const dovrik_crypto_portable_t portable;
  dovrik_test_ok(sha256_holds(), "the portable code agrees");
  return dovrik_test_done();
}
