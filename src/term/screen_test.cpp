/*
 * Checks the widget list and the resize flag by raising SIGWINCH in the test's own process, each
 * widget counting its calls in its slot of g_told. The three checks build on each other: the
 * widgets registered in the first are those counted in the second.
 */
#include "term/screen.h"

#include <csignal>

#include "selftest/tap.h"
#include "term/terminal.h"

namespace {

// One slot more than the list holds, for the widget that is refused.
int g_told[17];
void on_resize(void* user) {
  ++*static_cast<int*>(user);
}
constexpr dovrik_screen_widget_ops_t widget = {on_resize};

}  // namespace

int test_screen() {
  dovrik_test_plan(3);
  bool taken = true;
  for (int i = 0; i < 16; i++) taken &= dovrik_screen_register(&widget, &g_told[i]) == 0;
  dovrik_test_ok(taken && dovrik_screen_register(&widget, &g_told[3]) == 0 &&
                     dovrik_screen_register(&widget, &g_told[16]) == -1 &&
                     dovrik_screen_register(nullptr, nullptr) == -1,
                 "16 widgets fit, a known one again");

  dovrik_screen_init();
  dovrik_term_drain_resize();
  const bool quiet = g_told[0] == 0;
  raise(SIGWINCH);
  raise(SIGWINCH);
  dovrik_screen_unregister(&widget, &g_told[1]);
  dovrik_term_drain_resize();
  dovrik_term_drain_resize();
  dovrik_test_ok(quiet && g_told[0] == 1 && g_told[1] == 0 && g_told[15] == 1,
                 "each is told once, however often the size changed");

  dovrik_screen_fini();
  raise(SIGWINCH);
  dovrik_term_drain_resize();
  for (int& told : g_told) dovrik_screen_unregister(&widget, &told);
  // Set by hand, as the signal no longer does it, so that the drain really goes through the
  // emptied list.
  dovrik_term_resize_pending = 1;
  dovrik_term_drain_resize();
  dovrik_test_ok(g_told[0] == 1, "nobody is told afterwards");
  return dovrik_test_done();
}
