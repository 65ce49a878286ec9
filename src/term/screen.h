// term/screen.h — who is told when the terminal changes its size.
#pragma once

struct dovrik_screen_widget_ops_t {
  void (*resize)(void* user);
};

// Start and stop watching for size changes. The list of widgets is independent of both.
void dovrik_screen_init();
void dovrik_screen_fini();

// Widgets are told in order of registration, from dovrik_term_drain_resize. Returns 0, also for a
// pair that is known already; -1 without operations or when 16 are registered.
int dovrik_screen_register(const dovrik_screen_widget_ops_t* ops, void* user);
void dovrik_screen_unregister(const dovrik_screen_widget_ops_t* ops, void* user);

// Whether the terminal wraps its lines anew when its width changes. Most do; others cut them.
bool dovrik_screen_rewraps();

// Whoever keeps rows at the bottom of the screen says how they are painted (null: nobody does).
// Whoever has erased the screen down to its end asks for that.
void dovrik_screen_set_bottom(void (*repaint)());
void dovrik_screen_repaint_bottom();
