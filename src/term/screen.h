// term/screen.h — who is told when the terminal changes its size.
#pragma once

#include <string>
#include <string_view>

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

// Whoever leaves the cursor within a line says how many columns stand before it there, wrapped or
// not: one terminal loses the place when its size changes.
void dovrik_screen_note_line(int columns);

// Whoever keeps rows at the bottom of the screen (null: nobody does) paints them again for those
// who have erased the screen down to its end, and gives way to text.
struct dovrik_screen_bottom_t {
  void (*repaint)();
  std::string (*carry)(std::string_view text);
};
void dovrik_screen_set_bottom(const dovrik_screen_bottom_t* bottom);
void dovrik_screen_repaint_bottom();

// Text as it is to be written where the cursor stands behind all other: it scrolls the whole
// screen, and the bottom's rows follow below. The terminal may have another size than we know of.
std::string dovrik_screen_carry_bottom(std::string_view text);
