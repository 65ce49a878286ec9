#include "base/env.h"

#include <climits>
#include <cstring>

#include "selftest/tap.h"

int test_env() {
  static constexpr char name[] = "DOVRIK_TEST_ENV";
  static constexpr struct {
    const char* value;    // NULL: unset
    int as_bool, as_int;  // with fallback 7
  } cases[] = {
      {nullptr, 7, 7},
      {"", 7, 7},
      {"1", 1, 1},
      {"TRUE", 1, 7},
      {"yes", 1, 7},
      {"On", 1, 7},
      {"0", 0, 0},
      {"random", 0, 7},
      {"-100", 0, -100},
      {"12.34", 0, 7},
      {"99999999999", 0, INT_MAX},
      {"-99999999999", 0, INT_MIN},
  };
  bool good = true;
  for (const auto& c : cases) {
    good = good && dovrik_env_set(name, c.value) == 0 &&
           dovrik_env_get_bool(name, 7) == c.as_bool && dovrik_env_get_int(name, 7) == c.as_int;
    const char* value = dovrik_env_get(name);
    good = good && (c.value ? value && strcmp(value, c.value) == 0 : !value);
  }
  dovrik_test_plan(2);
  dovrik_test_ok(good, "text, switches and numbers");
  dovrik_test_ok(dovrik_env_unset(name) == 0 && !dovrik_env_get(name) && !dovrik_env_get(nullptr) &&
                     dovrik_env_set(nullptr, "x") == -22 && dovrik_env_unset(nullptr) == -22 &&
                     dovrik_env_set("a=b", "x") == -1,
                 "removal and names that can't be");
  return dovrik_test_done();
}
