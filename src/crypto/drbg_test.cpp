/*
 * Compares the generator with fixed outputs and checks when it refuses to work. Cases that compare
 * output begin with a newly seeded record, so none depends on what an earlier case drew. The last
 * one uses a zero-filled record that was never seeded.
 */
#include "crypto/drbg.h"

#include <cstring>
#include <string>

#include "base/hex.h"
#include "selftest/tap.h"

namespace {

const uint8_t zeros[32] = {};

dovrik_drbg_t fresh() {
  dovrik_drbg_t d;
  dovrik_drbg_instantiate(&d, zeros, sizeof zeros, nullptr, 0, nullptr, 0);
  return d;
}

// Returns an empty string on refusal as well as for length 0. `len` may be at most 64, which fills
// `out` and, with the final null, `hex`.
std::string generate(dovrik_drbg_t* d, size_t len, const char* additional = nullptr) {
  uint8_t out[64];
  char hex[129] = "";
  if (dovrik_drbg_generate(d, out, len, additional, additional ? strlen(additional) : 0) == 0)
    dovrik_hex_encode(out, len, hex);
  return hex;
}

}  // namespace

int test_drbg() {
  dovrik_test_plan(5);
  const char first[] = "3bfcfcbce13be445f7a300bb7c9fcf74ff3e9739735a418f87bfaaf46c0cee17";

  dovrik_drbg_t d = fresh();
  // The empty request must not advance the generator, or the next 32 bytes would differ from
  // `first`.
  bool good = generate(&d, 0).empty() && generate(&d, 32) == first;
  good &= generate(&d, 32) == "ddbcbd6ad6df109ee0d0ff5a1e901c2c1419005a6bd33d54ce06370344681321";
  good &= generate(&d, 32) == "457da7c423c59983e05f7e27eb905244f4fa1a7824f31c2be2157da22d9e3960";
  dovrik_test_ok(good, "successive outputs");

  d = fresh();
  // The second half differs from the second output above, since key and value are replaced between
  // calls but not within one.
  dovrik_test_ok(
      generate(&d, 64) ==
          first + std::string("f71f2f5661c10c1850f2a19695351f720768a96f78da26e4d64b890899d666e5"),
      "an output longer than a block");

  d = fresh();
  dovrik_test_ok(generate(&d, 32, "additional-input-1") ==
                     "3726bff6f0aea8b76cdc188a5aecf97a9eb293ff50f73b9311468a66b53fbc57",
                 "additional input");

  uint8_t entropy[48];
  for (uint8_t i = 0; i < sizeof entropy; i++) entropy[i] = i;
  d = fresh();
  // One past the limit: a counter of exactly 2^48 would still be served.
  d.reseed_counter = (uint64_t(1) << 48) + 1;
  uint8_t out = 0xab;
  good = dovrik_drbg_generate(&d, &out, 1, nullptr, 0) == DOVRIK_ERR_DRBG_RESEED_REQUIRED;
  good &= out == 0xab && dovrik_drbg_reseed(&d, entropy, sizeof entropy, nullptr, 0) == 0;
  dovrik_test_ok(good && generate(&d, 32) ==
                             "c97fd30b42c815156741eb3c19991969f4e61649c1e5532ae6cee2a1d79f86fe",
                 "a worn-out generator refuses until it is reseeded");

  d = {};
  dovrik_test_ok(dovrik_drbg_generate(&d, &out, 1, nullptr, 0) == -22 &&
                     dovrik_drbg_reseed(&d, entropy, sizeof entropy, nullptr, 0) == -22,
                 "an unseeded generator refuses");
  return dovrik_test_done();
}
