#include "base/crc.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "selftest/tap.h"

namespace {

std::string sample(size_t n) {
  std::string bytes(n, '\0');
  uint32_t state = 1;
  for (char& c : bytes) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return bytes;
}

// The definition itself, bit by bit.
uint32_t slow_crc32(uint32_t poly, const std::string& bytes) {
  uint32_t reg = ~0u;
  for (const unsigned char c : bytes) {
    reg ^= c;
    for (int bit = 0; bit < 8; bit++) reg = (reg >> 1) ^ (reg & 1 ? poly : 0);
  }
  return ~reg;
}

// Every length takes another way through table, folded and left-over bytes.
bool all_lengths_agree() {
  for (size_t n = 0; n < 300; n++) {
    const std::string bytes = sample(n);
    const uint32_t whole = dovrik_crc32(~0u, bytes.data(), n);
    if (whole != slow_crc32(0xEDB88320, bytes)) return false;
    if (dovrik_crc32c(~0u, bytes.data(), n) != slow_crc32(0x82F63B78, bytes)) return false;

    const size_t half = n * 2 / 3;
    dovrik_crc32_ctx_t crc32;
    dovrik_crc32_init(&crc32, 0x04C11DB7, ~0u, ~0u);
    dovrik_crc32_update(&crc32, bytes.data(), half);
    dovrik_crc32_update(&crc32, bytes.data() + half, n - half);
    if (dovrik_crc32_final(&crc32) != whole) return false;
    if (dovrik_crc32(~dovrik_crc32(~0u, bytes.data(), half), bytes.data() + half, n - half) !=
        whole)
      return false;

    dovrik_crc64_ctx_t crc64;
    dovrik_crc64_init(&crc64, 0x42F0E1EBA9EA3693, 0, 0);
    for (const char& c : bytes) dovrik_crc64_update(&crc64, &c, 1);
    if (dovrik_crc64_final(&crc64) != dovrik_crc64(0, bytes.data(), n)) return false;

    uint64_t xz = 0;
    for (const char& c : bytes) xz = dovrik_crc64_xz(xz, &c, 1);
    if (xz != dovrik_crc64_xz(0, bytes.data(), n)) return false;
  }
  return true;
}

}  // namespace

int test_crc() {
  static constexpr char nine[] = "123456789";
  dovrik_test_plan(9);
  dovrik_test_ok(dovrik_crc16_ibm(0, nine, 9) == 0xBB3D, "CRC-16/ARC");
  dovrik_test_ok(dovrik_crc16_x25(0xFFFF, nine, 9) == 0x906E, "CRC-16/X-25");
  dovrik_test_ok(dovrik_crc32(~0u, nine, 9) == 0xCBF43926, "CRC-32");
  dovrik_test_ok(dovrik_crc32c(~0u, nine, 9) == 0xE3069283, "CRC-32C");
  dovrik_test_ok(dovrik_crc64(0, nine, 9) == 0x6C40DF5F0B497347, "CRC-64");
  dovrik_test_ok(dovrik_crc32_bzip2(0, nine, 9) == 0xFC891918, "CRC-32/BZIP2");
  dovrik_test_ok(dovrik_crc64_xz(0, nine, 9) == 0x995DC9BBDF1939FA, "CRC-64/XZ");
  dovrik_test_ok(all_lengths_agree(), "the same at every length, whole or in pieces");

  static constexpr struct {
    uint16_t poly, init, xorout, result;
  } streams[] = {{0x8005, 0, 0, 0xBB3D}, {0x1021, 0xFFFF, 0xFFFF, 0x906E}, {0x1234, 7, 0, 7}};
  bool good = true;
  for (const auto& s : streams) {
    dovrik_crc16_ctx_t ctx;
    dovrik_crc16_init(&ctx, s.poly, s.init, s.xorout);
    for (int i = 0; i < 9; i += 3) dovrik_crc16_update(&ctx, nine + i, 3);
    good = good && dovrik_crc16_final(&ctx) == s.result;
  }
  dovrik_test_ok(good, "CRC-16 in pieces; an unknown polynomial changes nothing");
  return dovrik_test_done();
}
