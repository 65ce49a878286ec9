/*
 * Checks cell equality, then takes one pool through growth, bad offsets, refused lengths and reuse
 * after a reset.
 */
#include "term/tcell.h"

#include <string>

#include "selftest/tap.h"

int test_tcell() {
  dovrik_test_plan(2);
  dovrik_tcell_t a, b;
  dovrik_tcell_clear(&a);
  dovrik_tcell_clear(&b);
  bool right = dovrik_tcell_equal(&a, &b) && a.width == 1;
  b.sgr.fg_r = 1;
  right &= !dovrik_tcell_equal(&a, &b);
  dovrik_test_ok(right, "cells are equal when they look alike");

  dovrik_tcell_pool_t pool;
  dovrik_tcell_pool_init(&pool);
  const std::string text(600, 'x');
  size_t length = 0;
  const uint32_t euro = dovrik_tcell_pool_intern(&pool, "€", 3);
  // The first record fills offsets 1 to 5, so this one starts at 6 and ends at 608. That is more
  // than the first 256 bytes, so the buffer must grow.
  const uint32_t big = dovrik_tcell_pool_intern(&pool, text.data(), text.size());
  const auto get = [&](uint32_t offset) {
    const char* bytes = dovrik_tcell_pool_get(&pool, offset, &length);
    return std::string(bytes ? bytes : "", length);
  };
  // At big + 1 the length is mixed from a length byte and an 'x', which gives far more than the
  // bytes that are left.
  right = get(euro) == "€" && get(big) == text && get(0).empty() && get(big + 1).empty() &&
          get(60'000).empty() && dovrik_tcell_pool_intern(&pool, nullptr, 1) == 0 &&
          dovrik_tcell_pool_intern(&pool, text.data(), 65'536) == 0;
  dovrik_tcell_pool_reset(&pool);
  // After the reset records start at 1 again, where the euro sign stood.
  right &= get(euro).empty() && dovrik_tcell_pool_intern(&pool, "A", 1) == euro && get(euro) == "A";
  dovrik_tcell_pool_fini(&pool);
  dovrik_test_ok(right && !pool.buffer, "clusters survive growth, and no offset reads outside");
  return dovrik_test_done();
}
