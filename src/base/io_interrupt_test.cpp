#include "base/io_interrupt.h"

#include <thread>

#include "selftest/tap.h"

int test_io_interrupt() {
  dovrik_test_plan(6);
  dovrik_interrupt_scope_t restore(nullptr);
  dovrik_set_interrupted(1);
  dovrik_test_ok(!dovrik_is_interrupted(), "without a flag nothing is interrupted");

  int mine = 0, other = 0;
  dovrik_interrupt_register(&mine);
  dovrik_flag_set(&mine, 2);
  dovrik_test_ok(dovrik_is_interrupted(), "a value set after binding is seen");
  dovrik_clear_interrupted();
  dovrik_test_ok(!dovrik_is_interrupted() && mine == 0, "clearing writes the bound flag");

  dovrik_flag_set(&mine, 1);
  {
    dovrik_interrupt_scope_t scope(&other);
    dovrik_test_ok(!dovrik_is_interrupted(), "only the newest binding counts");
  }
  dovrik_test_ok(dovrik_interrupt_current() == &mine, "a scope puts the earlier binding back");

  bool seen = false;
  std::thread([&seen, flag = dovrik_interrupt_current()] {
    const int before = dovrik_is_interrupted();
    dovrik_interrupt_register(flag);
    seen = !before && dovrik_is_interrupted();
  }).join();
  dovrik_test_ok(seen, "a thread starts unbound and can watch its caller's flag");
  return dovrik_test_done();
}
