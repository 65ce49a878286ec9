#include "base/random.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>

#include "selftest/tap.h"

int test_random() {
  dovrik_test_plan(3);

  // Larger than what the kernel gives in one call; no 8 bytes of it may stay as they were.
  std::string big(1 << 20, '\0');
  const bool filled = dovrik_random_strong(big.data(), big.size()) == 0 &&
                      big.find(std::string(8, '\0')) == std::string::npos;
  dovrik_test_ok(filled, "a large buffer is filled to the end");
  dovrik_test_ok(dovrik_random_strong(nullptr, 1) == -1, "a null buffer is refused");

  bool shaped = true;
  for (size_t len : {0, 1, 7, 8, 16, 33, 200}) {
    char id[202], other[202];
    memset(id, '#', sizeof id);
    dovrik_random_id_hex(id, len);
    dovrik_random_id_hex(other, len);
    shaped &= strspn(id, "0123456789abcdef") == len && id[len] == 0 && id[len + 1] == '#';
    shaped &= len < 16 || strcmp(id, other) != 0;
  }
  dovrik_test_ok(shaped, "identifiers have the asked length and differ");
  return dovrik_test_done();
}
