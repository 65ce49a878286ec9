#include "base/macros.h"

#include "selftest/tap.h"

int test_macros() {
  struct record_t {
    char first;
    int second;
  } record = {};
  static const int five[5] = {};
  int calls = 0;
  const auto count = [&] { return ++calls; };
  dovrik_test_plan(3);
  dovrik_test_ok(ARRAY_SIZE(five) == 5 && ARRAY_SIZE("abc") == 4, "array sizes");
  dovrik_test_ok(CONTAINER_OF(&record.second, record_t, second) == &record, "enclosing record");
  dovrik_test_ok(MIN(count(), 7) == 1 && MAX(3, count()) == 3 && calls == 2 && MAX(2u, 7L) == 7,
                 "smaller and larger, each argument evaluated once");
  return dovrik_test_done();
}
