#include "base/fnv1a.h"

#include "selftest/tap.h"

int test_fnv1a() {
  static constexpr char nine[] = "123456789";
  uint32_t small;
  uint64_t large;
  dovrik_fnv1a32_init(&small, DOVRIK_FNV1A32_BASIS);
  dovrik_fnv1a64_init(&large, DOVRIK_FNV1A64_BASIS);
  for (int i = 0; i < 9; i += 3) {
    dovrik_fnv1a32_update(&small, nine + i, 3);
    dovrik_fnv1a64_update(&large, nine + i, 3);
  }
  dovrik_test_plan(2);
  dovrik_test_ok(dovrik_fnv1a32(DOVRIK_FNV1A32_BASIS, nine, 9) == 0xBB86B11C &&
                     dovrik_fnv1a32_final(&small) == 0xBB86B11C,
                 "32 bits, whole and in pieces");
  dovrik_test_ok(dovrik_fnv1a64(DOVRIK_FNV1A64_BASIS, nine, 9) == 0x6D5573923C6CDFC &&
                     dovrik_fnv1a64_final(&large) == 0x6D5573923C6CDFC,
                 "64 bits, whole and in pieces");
  return dovrik_test_done();
}
