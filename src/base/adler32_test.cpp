/*
 * Checks the checksum against known values and against a plain byte-by-byte version, in one call
 * and in pieces.
 */
#include "base/adler32.h"

#include <string>

#include "selftest/tap.h"

namespace {

// The definition itself, reduced at every byte.
uint32_t slow(uint32_t start, const std::string& bytes) {
  uint32_t a = start & 0xFFFF, b = start >> 16;
  for (const unsigned char c : bytes) {
    a = (a + c) % 65521;
    b = (b + a) % 65521;
  }
  return b << 16 | a;
}

}  // namespace

int test_adler32() {
  dovrik_test_plan(3);
  dovrik_test_ok(dovrik_adler32(1, "123456789", 9) == 0x91E01DE && dovrik_adler32(1, "", 0) == 1 &&
                     dovrik_adler32(1, nullptr, 1) == 0,
                 "known values");

  // All bytes 255 on top of the largest start is what comes closest to an overflow.
  bool good = true;
  // The lengths lie on both sides of a 16-byte piece and of a 5552-byte block; 20000 runs through
  // three full blocks and a rest.
  for (const size_t n : {1, 15, 16, 17, 5551, 5552, 5553, 20000}) {
    const std::string bytes(n, '\xFF');
    const uint32_t start = 65520u << 16 | 65520u;
    good = good && dovrik_adler32(start, bytes.data(), n) == slow(start, bytes);
  }
  dovrik_test_ok(good, "the sums never overflow");

  std::string bytes(10000, '\0');
  for (size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<char>(i);
  dovrik_adler32_ctx_t ctx;
  dovrik_adler32_init(&ctx, 1);
  // 100 bytes are six pieces of 16 and 4 single bytes, so with SSE2 each update takes both paths.
  for (size_t i = 0; i < bytes.size(); i += 100) dovrik_adler32_update(&ctx, &bytes[i], 100);
  dovrik_test_ok(dovrik_adler32_final(&ctx) == slow(1, bytes), "in pieces");
  return dovrik_test_done();
}
