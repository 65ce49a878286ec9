/*
 * Tests the start-up tree in two settings: on a pseudo-terminal of 24 by 30, whose output is
 * replayed into a model screen and compared as a whole, and on a memory stream, where no animation
 * may appear. Calls without a tracker and the text form of durations follow. The planned number of
 * checks has to match those made.
 */
#include "term/init_tracker.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/tap.h"
#include "term/output.h"

namespace {

// What is on the screen after `bytes`; durations are written "T".
std::string screen(const std::string& bytes) {
  // Durations differ from run to run, so what stands between brackets is replaced before the
  // comparison: "(12ms)" becomes "(T)".
  std::string text = dovrik_test_screen(bytes, 24, 30);
  for (size_t at = 0; (at = text.find('(', at)) != text.npos; at++)
    text.replace(at + 1, text.find(')', at) - at - 1, "T");
  return text;
}

int start_up() {
  dovrik_init_tracker_t* t = dovrik_init_tracker_alloc(nullptr);
  dovrik_init_tracker_begin(t, "Config");
  dovrik_init_tracker_end(t, "Config", DOVRIK_INIT_DONE, nullptr);
  dovrik_init_tracker_begin(t, "Tools");
  dovrik_init_tracker_begin(t, "LSP");
  // These 45 characters meet a screen of 30 columns, so the ticks below redraw a tree with a line
  // that doesn't fit.
  dovrik_init_tracker_detail(t, "%s", "a detail that is longer than the line is wide");
  for (int i = 0; i < 3; i++) dovrik_init_tracker_tick();
  dovrik_init_tracker_detail(t, "%s", "");
  dovrik_init_tracker_end(t, "LSP", DOVRIK_INIT_SKIPPED, nullptr);
  dovrik_init_tracker_step_aside(t, true);
  dovrik_init_tracker_tick();
  dovrik_out_puts(stderr, "a warning\n");
  dovrik_init_tracker_step_aside(t, false);
  dovrik_init_tracker_tick();
  dovrik_init_tracker_end(t, "Tools", DOVRIK_INIT_FAILED, "2 of 3");
  dovrik_init_tracker_finish(t);
  // Becomes the exit status of the child: 0 needs both the tracker gone and the midline flag of
  // standard error cleared.
  return dovrik_init_tracker_get() || *dovrik_out_midline_flag(stderr);
}

}  // namespace

int test_init_tracker() {
  dovrik_test_plan(4);
  dovrik_test_pty pty(24, 30, start_up);
  const bool ended = pty.finish() == 0;
  const std::string shown = screen(pty.output);
  const bool right = shown ==
                     "a warning\n"
                     "✓ dovrik init (T)\n"
                     "  ✓ Config (T)\n"
                     "  ✗ Tools (T) — 2 of 3\n"
                     "    − LSP (T)\n"
                     "✓ dovrik ready (T)\n";
  dovrik_test_ok(ended && right, "the tree is redrawn in place");
  if (!right) fprintf(stderr, "# got\n%s", shown.c_str());

  char* text = nullptr;
  size_t len = 0;
  FILE* file = open_memstream(&text, &len);
  dovrik_init_tracker_t* t = dovrik_init_tracker_alloc(file);
  dovrik_init_tracker_begin(t, "SlowOp");
  dovrik_init_tracker_detail(t, "phase %d: connecting...", 1);
  dovrik_init_tracker_tick();
  // A memory stream brings `len` up to date on a flush; without it the check for silence could
  // miss what the tick had written.
  fflush(file);
  const bool silent = len == 0;
  dovrik_init_tracker_render(t);
  dovrik_test_ok(silent && strstr(text, "SlowOp") && strstr(text, "phase 1: connecting...") &&
                     !strchr(text, '\033'),
                 "what is no terminal gets text when asked, not an animation");
  dovrik_init_tracker_free(t);
  fclose(file);
  free(text);

  dovrik_init_tracker_begin(nullptr, "x");
  dovrik_init_tracker_finish(dovrik_init_tracker_get());
  dovrik_init_tracker_tick();
  dovrik_test_ok(!dovrik_init_tracker_get(), "without a tracker nothing happens");

  // The boundaries matter: 1950 rounds up to "2.0s" and 9960 to "10.0s", as it is still below ten
  // seconds, while 10999 loses its fraction and gives "10s".
  static constexpr struct {
    int64_t ms;
    const char* text;
  } durations[] = {{0, "0ms"},     {999, "999ms"},  {1000, "1.0s"}, {1234, "1.2s"},
                   {1950, "2.0s"}, {9960, "10.0s"}, {10999, "10s"}};
  bool all = true;
  for (const auto& d : durations) {
    char buf[32];
    all &= dovrik_init_tracker_format_ms(buf, d.ms) == int(strlen(d.text)) && !strcmp(buf, d.text);
  }
  dovrik_test_ok(all, "durations");
  return dovrik_test_done();
}
