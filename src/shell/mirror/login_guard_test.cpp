/*
 * Drives one guard through four checks with made-up times, so each check builds on the tries and
 * logins that the earlier ones left.
 */
#include "shell/mirror/login_guard.h"

#include "selftest/tap.h"

int test_login_guard() {
  dovrik_test_plan(4);
  dovrik_login_guard_t guard;
  const auto tries = [&guard](std::initializer_list<const char*> addresses, int64_t now) {
    int admitted = 0;
    for (int i = 0; i < 100; i++)
      for (const char* address : addresses) {
        if (!guard.admits(address, now)) continue;
        admitted++;
        guard.note(address, false);
      }
    return admitted;
  };
  dovrik_test_ok(tries({"a"}, 0) == 2 && guard.admits("owner", 10),
                 "one stranger can't lock the owner out");
  guard.note("owner", true);
  // By 1500 the tries at 0 and 10 have expired. The addresses take turns, so a to d get one each
  // and e none.
  dovrik_test_ok(tries({"a", "b", "c", "d", "e"}, 1500) == 4 && tries({"f"}, 1999) == 0,
                 "all strangers together get a few tries a second");
  bool admitted = true;
  for (int i = 0; i < 100; i++) {
    admitted &= guard.admits("owner", 1999);
    guard.note("owner", true);
  }
  dovrik_test_ok(admitted, "who has logged in is not slowed down");
  // The fourth wrong one ends the owner's standing, and the strangers' four tries of 1500 then
  // shut it out. At 3000 these have expired, and it gets a stranger's two.
  dovrik_test_ok(tries({"owner"}, 1999) == 4 && tries({"owner"}, 3000) == 2,
                 "until it begins to guess");
  return dovrik_test_done();
}
