/*
 * Drives the terminal presenter through pseudo-terminals and compares what ends up on the screen,
 * in the footer or in the raw output with what is expected. Bodies such as turn and
 * ask_at_terminal run in a child behind dovrik_test_pty, and their return value comes back through
 * finish(), so a number is their way to report. The test functions stay in the parent, where they
 * type keys, replay output into a screen and emit the results. Only test_without_region calls the
 * presenter in the parent itself.
 */
#include "shell/presenter_terminal.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "packs/builtins.h"
#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/tap.h"
#include "shell/footer.h"
#include "term/live_region.h"
#include "term/output.h"
#include "tools/files/change_diff.h"

namespace {

// Static because the presenter's `user` points back at the record, so the record has to stay in
// one place while a body uses it.
dovrik_presenter_terminal_t g_presenter;

// Switches the region to active and interactive by hand instead of asking the terminal, so that a
// body draws the same way wherever it runs. It initialises the one shared record anew, so a
// reference from an earlier call then means the new presenter.
dovrik_presenter_terminal_t& presenter() {
  dovrik_lr_t* lr = dovrik_lr_alloc();
  dovrik_lr_set_active(lr, 1);
  dovrik_lr_set_interactive(lr, 1);
  dovrik_presenter_terminal_init(&g_presenter, lr);
  return g_presenter;
}

// Both parts must match: an empty `detail` demands that the footer shows none, which catches a
// percentage left over from an upload.
bool footer_shows(int state, const char* detail) {
  const dovrik_footer_state_t* footer = dovrik_footer_state();
  return footer->state == state && strcmp(footer->state_detail, detail) == 0;
}

// Spinners come and go without a trace on the screen. Returns the number of the step that failed.
int turn() {
  // The numbers name checks, not their order: 8 is the second one. They are nonzero because 0
  // means that the body succeeded.
  dovrik_presenter_terminal_t& p = presenter();
  dovrik_out_puts(stdout, "before\n");
  dovrik_presenter_terminal_show_preparing(&p);
  if (!p.spinner || !footer_shows(DOVRIK_FOOTER_PREPARING, "")) return 1;
  p.api_upload_progress(9, 9, p.user);  // too small to follow
  if (!footer_shows(DOVRIK_FOOTER_WAITING, "")) return 8;
  p.api_upload_progress(0, 100, p.user);
  // 29 of 100 bytes makes "Sending... 29%". The call with 0 before it starts the upload, and the
  // full 100 below must bring back the waiting state with the spinner still turning.
  p.api_upload_progress(29, 100, p.user);
  if (!footer_shows(DOVRIK_FOOTER_SENDING, "Sending... 29%")) return 2;
  p.api_upload_progress(100, 100, p.user);
  if (!p.spinner || !footer_shows(DOVRIK_FOOTER_WAITING, "")) return 3;
  // An empty piece of reasoning is no sign of an answer, so the spinner has to survive it; the
  // first text takes it away.
  p.reasoning_chunk("", p.user);
  if (!p.spinner) return 4;
  p.content_chunk("Hello", p.user);
  if (p.spinner || !footer_shows(DOVRIK_FOOTER_RESPONDING, "")) return 5;
  p.tool_begin("notify_user", "id", R"({"message":"mind this","level":"info"})", 0, p.user);
  if (!footer_shows(DOVRIK_FOOTER_TOOL, "notify_user")) return 6;
  p.tool_end("notify_user", "id", 1, 0, "sent", nullptr, p.user);
  // A second request after the tool starts a spinner again, and the expected screen proves that it
  // leaves nothing between the tool's box and "Done.".
  p.api_upload_progress(1, 2, p.user);
  p.content_chunk("Done.", p.user);
  dovrik_presenter_terminal_turn_summary(&p, nullptr);
  dovrik_presenter_terminal_reset(&p);
  return p.lr || p.user || p.content_chunk ? 7 : 0;
}

// Each case pairs a raw tool result with a way of closing the box. For bash the exit line decides
// over `ok`: 2 and -1 fail although `ok` is 1, while a 1 marked as accepted is done. For git_show
// and read_tool_result the same line doesn't turn success into failure. The search case checks
// that text before a carriage return is overwritten, and that the count comes from the last line.
int tool_results() {
  dovrik_tools_register_builtins();
  dovrik_presenter_terminal_t& p = presenter();
  std::string ten;
  for (int i = 1; i <= 10; i++) ten += std::to_string(i) + "\n";
  const struct {
    const char* tool;
    int ok;
    std::string output;
    const char* diff;
  } cases[] = {
      {"bash", 1, ten + "\n[dovrik-stderr]\n10\n[/dovrik-stderr]\n[exit code: 0]", nullptr},
      {"bash", 1, "no\n[exit code: 2]", nullptr},
      {"bash", 1, "\n[exit code: 1 ; expected: 0,1 ; status: accepted]", nullptr},
      {"bash", 1, "ended\n[exit code: -1]", nullptr},
      {"git_show", 1, "x\n[exit code: 2]\n", nullptr},
      {"read_tool_result", 1, "page\n[exit code: 2]", nullptr},
      {"search_files", 1, "10%\r20%\ra.c:1\r\n(3 files, 1 results)", nullptr},
      {"edit_file", 1, "", "@@ -1 +1 @@\n-old\n\x1b[32m+new\x1b[0m\n"},
      {"glob", 0, R"({"error_code":"TOOL_ERROR","detail":"no such folder"})", nullptr},
      {"todo_write", 1, ten, nullptr},
      {"read_file", 1, std::string(9999, 'x'), nullptr},
  };
  for (const auto& c : cases) p.tool_end(c.tool, "id", c.ok, 7, c.output.c_str(), c.diff, p.user);
  dovrik_presenter_terminal_reset(&p);
  return 0;
}

constexpr const char* tool_results_text =
    "│ 1                                   │\n"
    "│ 2                                   │\n"
    "│ 3                                   │\n"
    "│ 4                                   │\n"
    "│ 5                                   │\n"
    "│ … (2 more lines)                    │\n"
    "│ 8                                   │\n"
    "│ 9                                   │\n"
    "│ 10                                  │\n"
    "╰─▶ ✓ done · 7ms · exit:0 ◀───────────╯\n"
    "│ no                                  │\n"
    "╰─▶ ✗ failed · 7ms · exit:2 ◀─────────╯\n"
    "╰─▶ ✓ done · 7ms · exit:1 ◀───────────╯\n"
    "│ ended                               │\n"
    "╰─▶ ✗ failed · 7ms · exit:-1 ◀────────╯\n"
    "│ x                                   │\n"
    "╰─▶ ✓ done · 7ms · 17 bytes ◀─────────╯\n"
    "│ page                                │\n"
    "╰─▶ ✓ done · 7ms · 19 bytes ◀─────────╯\n"
    "│ a.c:1                               │\n"
    "│ (3 files, 1 results)                │\n"
    "╰─▶ ✓ done · 7ms · 1 result ◀─────────╯\n"
    "│ @@ -1 +1 @@                         │\n"
    "│ -old                                │\n"
    "│ +new                                │\n"
    "╰─▶ ✓ done · 7ms · 0 bytes ◀──────────╯\n"
    "╰─▶ ✗ failed · 7ms · no such folder ◀─╯\n"
    "│ 1                                   │\n"
    "│ 2                                   │\n"
    "│ 3                                   │\n"
    "│ 4                                   │\n"
    "│ 5                                   │\n"
    "│ 6                                   │\n"
    "│ 7                                   │\n"
    "│ 8                                   │\n"
    "│ 9                                   │\n"
    "│ 10                                  │\n"
    "╰─▶ ✓ done · 7ms · 21 bytes ◀─────────╯\n"
    "│ xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx │\n"
    "│ xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx │\n"
    "│ xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx… │\n"
    "╰─▶ ✓ done · 7ms · 9999 bytes ◀───────╯\n";

void test_screens() {
  static constexpr struct {
    const char* name;
    int (*body)();
    const char* screen;
  } cases[] = {
      {"a turn", turn,
       "before\nHello\n╭─■ notify_user  mind this ■──────────╮\n"
       "╰─▶ ✓ done · ok ◀─────────────────────╯\n\nDone.\n"},
      {"tool results", tool_results, tool_results_text},
  };
  for (const auto& c : cases) {
    // The size given to the terminal and to the screen model must agree, or rows would wrap in
    // different places.
    dovrik_test_pty terminal(60, 40, c.body);
    const int failed = terminal.finish();
    const std::string screen = dovrik_test_screen(terminal.output, 60, 40);
    if (failed || screen != c.screen) printf("# step %d\n%s", failed, screen.c_str());
    dovrik_test_ok(failed == 0 && screen == c.screen, c.name);
  }
}

// A change as it is approved, and once more when it is done.
int diff_twice() {
  dovrik_footer_install(nullptr, nullptr, nullptr);
  dovrik_presenter_terminal_t& p = presenter();
  // Printing for an approval happens outside the presenter, so the region is also made the current
  // one, as screen_t does in the shell.
  dovrik_lr_current = p.lr;
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &p;
  dovrik_tools_approval_print_diff("old", "new", &ctx);
  // The diff text is allocated from this arena, so the scope has to stay open until tool_end has
  // drawn it.
  const dovrik_arena_scope_t arena;
  p.tool_end("edit_file", "id", 1, 7, "", dovrik_tools_approval_diff_text("old", "new", arena),
             p.user);
  // Leaves without destructors or exit handlers, so nothing is drawn after the second diff.
  _exit(0);
}

void test_diff() {
  // With the diff sign in front these lines read "--- note" and "+++i;", which look like file
  // headers but must be drawn as changes.
  std::string old_text = "-- note\n", new_text = "++i;\n";
  for (int i = 10; i < 25; i++) {
    old_text += "old " + std::to_string(i) + "\n";
    new_text += "new " + std::to_string(i) + "\n";
  }
  // Eight lines of 20000 characters make 160000, enough to tell a footer drawn per piece from one
  // drawn per line or once at the end.
  for (int i = 0; i < 8; i++) new_text += std::string(20000, 'x') + "\n";
  dovrik_test_write_file("old", old_text);
  dovrik_test_write_file("new", new_text);
  dovrik_test_pty terminal(60, 80, diff_twice);
  terminal.finish();
  const std::string& output = terminal.output;
  bool same = true;
  for (const char* text : {"-old 12", "+new 12", "--- note", "+++i;"}) {
    // Cuts out the whole raw row around the first match, colours included, and looks for the same
    // bytes again further on. Starting at start + 1 keeps the row from finding itself.
    const size_t start = output.rfind('\n', output.find(text)) + 1;
    const std::string row = output.substr(start, output.find('\n', start) - start);
    same &= output.find(row, start + 1) != output.npos;
  }
  dovrik_test_ok(same, "a change that is done looks as it did when it was approved");
  size_t longest = 0;
  // Measures the distance between neighbouring "ready" texts of the footer. Drawing after every
  // line would leave gaps near 20000, drawing after the whole diff more than 160000; the accepted
  // range lies between.
  for (size_t last = 0, at; (at = output.find("ready", last)) != output.npos; last = at + 1)
    longest = std::max(longest, at - last);
  dovrik_test_ok(longest > 64000 && longest < 128000,
                 "the footer is drawn behind pieces of a diff, not behind each line or the whole");
}

// Packs two answers into one exit status: the loop question counts 2, the round limit 1. Going on
// and then stopping gives 2, stopping twice gives 0.
int ask_at_terminal() {
  dovrik_presenter_terminal_t& p = presenter();
  return p.doom_loop(nullptr, 3, p.user) * 2 + p.round_limit(100, p.user);
}

int ask_without_input() {
  const int null = open("/dev/null", O_RDWR);
  // Replaces standard input in the child alone, so the pickers have no terminal to read from while
  // output still goes to one.
  dup2(null, STDIN_FILENO);
  return ask_at_terminal();
}

void test_questions() {
  dovrik_test_pty terminal(24, 80, ask_at_terminal);
  // Each key is typed only after its picker has been awaited, as an earlier key might be read by
  // something else. A tool name of null is shown as "(unknown)".
  bool right = terminal.expect("(unknown) x 3") && terminal.expect("Esc=Stop");
  terminal.type("c");
  right &= terminal.expect("100 rounds") && terminal.expect("Esc=Stop");
  terminal.type("\x1b");
  dovrik_test_ok(right && terminal.finish() == 2, "the user decides whether to go on");
  dovrik_test_ok(dovrik_test_pty(24, 80, ask_without_input).finish() == 0, "nobody to ask: stop");
}

// A null region must make every call here harmless, null text and null arguments included. The
// record starts uninitialised, so init has to set each field that the calls read.
void test_without_region() {
  dovrik_presenter_terminal_t p;
  dovrik_presenter_terminal_init(&p, nullptr);
  dovrik_presenter_terminal_show_preparing(&p);
  int sum = p.content_chunk("x", p.user) + p.content_chunk(nullptr, p.user) + p.mark(p.user);
  p.tool_begin("x", "id", nullptr, 0, p.user);
  p.tool_line("x", 1, 0, p.user);
  p.tool_diff_line("x", 1, 1, p.user);
  p.tool_end("x", "id", 1, 0, nullptr, nullptr, p.user);
  p.api_upload_progress(1, 2, p.user);
  p.turn_summary(1, 1, 1, -1, 1, 1, p.user);
  p.info_msg("x", 0, p.user);
  p.rewind(0, p.user);
  p.flush(p.user);
  dovrik_presenter_terminal_turn_summary(&p, nullptr);
  dovrik_test_ok(sum == 0, "nothing to draw on");
}

}  // namespace

int test_presenter_terminal() {
  // Two screens, two checks of the diff, two of the questions and one without a region make 7; a
  // new case must raise the number.
  dovrik_test_plan(7);
  test_screens();
  test_diff();
  test_questions();
  test_without_region();
  return dovrik_test_done();
}
