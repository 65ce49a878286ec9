/*
 * Checks the footer in two ways: test_texts compares the lines and summaries built from a
 * hand-made state, and test_screen runs small programs in pseudo-terminals and replays their
 * output through a screen model. fill_screen is the common start of most of these programs, and
 * below_text then tells whether the text above the footer survived. Child programs report heights
 * through their exit status.
 */
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <utility>

#include "config/config.h"
#include "platform/signals.h"
#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/tap.h"
#include "shell/footer.h"
#include "shell/footer_text.h"
#include "term/foreign_text.h"
#include "term/live_region.h"
#include "term/screen.h"
#include "term/terminal.h"

namespace {

std::string text_of(const dovrik_footer_state_t& footer, size_t lines) {
  std::string text;
  // Filtering takes the escape sequences out, so the expected texts can be written plainly.
  for (const std::string& line : dovrik_footer_build_lines(footer, lines))
    text += dovrik_text_filtered(line, false) + "\n";
  return text;
}

void test_texts() {
  dovrik_config_t config = {};
  // The name carries an escape sequence that would set the window title; the expected line shows a
  // bare "m".
  strcpy(config.model, "m\33]0;x\a");
  strcpy(config.provider, "p");
  config.permission_mode = DOVRIK_PERMISSION_MODE_PLAN;
  dovrik_footer_state_t footer = {};
  footer.cols = 50;
  footer.config = &config;
  footer.auto_approve = 1;
  footer.review_mode = footer.subagent_depth = footer.subagent_count = 2;
  footer.api_status = DOVRIK_FOOTER_API_RATE_LIMIT;
  footer.compaction_kind = footer.compaction_until_ms = 1;  // long ago
  // The first line takes 47 of the 50 columns, so "REVIEW ONCE" has to start the next. The
  // compaction ended long ago and isn't shown.
  dovrik_test_ok(text_of(footer, 8) ==
                     "● ready · perm plan! · ctx 0% | 0/128Ki · p | m\n"
                     "REVIEW ONCE · subagent d2 2 · ⚠ api:429\n",
                 "the status flows into lines, without what a model's name smuggles");
  // "p | ", 45 letters and the ellipsis make exactly 50 columns. With two lines allowed, the model
  // takes the second and the review and subagent parts drop out.
  memset(config.model, 'x', 100);
  dovrik_test_ok(text_of(footer, 2).ends_with("128Ki\np | " + std::string(45, 'x') + "…\n"),
                 "what is too long is cut, what has no line is left out");
  strcpy(config.model, "m");
  // Fewer columns leave out more parts: 39 drops the permission and review modes, 52 has them but
  // not the web mode, and 0 sets no limit, so even the folder appears.
  static constexpr struct {
    int cols;
    const char *status, *context;
  } summaries[] = {
      {39, "state tool:mcp__server__a_tool_name · ctx 0% · p | m", "ctx 0% | 0/128Ki"},
      {52, "state tool:mcp__server__a_tool_name · perm plan! · review review:once · ctx 0% · p | m",
       "ctx 0% | 0/128Ki"},
      {0,
       "state tool:mcp__server__a_tool_name · perm plan! · review review:once · web web:off · ctx "
       "0% · p | m",
       "ctx 0% | 0/128Ki · model p | m · cwd /x"},
  };
  footer.state = DOVRIK_FOOTER_TOOL;
  strcpy(footer.state_detail, "mcp__server__a_tool_name");
  strcpy(footer.cwd, "/x");
  for (const auto& s : summaries) {
    footer.cols = s.cols;
    dovrik_test_ok(dovrik_text_filtered(dovrik_footer_status_text(footer), false) == s.status &&
                       dovrik_text_filtered(dovrik_footer_context_text(footer), false) == s.context,
                   "the summaries say as much as there is room for");
  }
  // Below 1024 a size is written out in full; 1 << 20 becomes 1.0Mi.
  dovrik_test_ok(dovrik_footer_format_ctx(7, 1023, 1 << 20, 2) == "ctx 7% | 1023/1.0Mi | cpt 2",
                 "sizes");
}

// Fills the screen, then lets the footer grow below an open line. Returns the footer's height.
int fill_screen() {
  dovrik_screen_init();
  dovrik_footer_install(nullptr, nullptr, nullptr);
  for (int i = 0; i < 20; i++) printf("line %d\n", i);
  // The line is left open while the footer grows, so the growth has to keep both its text and the
  // cursor's column for " line" to join it.
  printf("open");
  dovrik_footer_set_state(DOVRIK_FOOTER_TOOL, "a_tool_with_a_long_name");
  dovrik_footer_set_session_id("0123456789abcdef");
  dovrik_footer_set_subagents(3, 100);
  // Measured while the long tool name, the session and the subagents are shown. Going back to
  // ready needs less room, but the height must stay; 99 reports that it didn't.
  const int height = dovrik_footer_height();
  dovrik_footer_set_state(DOVRIK_FOOTER_READY, nullptr);
  printf(" line\n");
  // Callers may leave with _exit, which doesn't flush stdio.
  fflush(stdout);
  return dovrik_footer_height() == height ? height : 99;
}

// The footer's rule and what follows it; "?" unless all the text stands above it once.
std::string below_text(const dovrik_test_pty& pty, int rows, int cols) {
  std::string text;
  for (int i = 0; i < 20; i++) text += "line " + std::to_string(i) + "\n";
  text += "open line\n";
  // The replay covers what has scrolled off as well, since 21 lines are expected from screens as
  // low as 9 rows.
  const std::string screen = dovrik_test_screen(pty.output, rows, cols);
  return screen.starts_with(text) ? screen.substr(text.size()) : "?";
}

// Lines that fill no row of the widths that they are tried with.
std::string streamed_text() {
  // Lengths run from 41 to 127 and none is a multiple of 55, 60 or 75, so a wrapped line never
  // ends exactly at the edge. The changing number and letter show which line is lost or doubled.
  std::string text;
  for (int line = 0; line < 30; line++)
    text += std::to_string(line) +
            std::string(40 + line * 5 % 90, static_cast<char>('a' + line % 26)) + "\n";
  return text;
}

void test_screen() {
  // The exit status is the footer's height: 4 of 11 rows, which leaves 7 for text. _exit skips the
  // handlers that run at a normal exit, so the footer is still there to be looked at.
  dovrik_test_pty grown(11, 44, []() -> int { _exit(fill_screen()); });
  dovrik_test_ok(grown.finish() == 4 && below_text(grown, 11, 44).starts_with("\n────") &&
                     below_text(grown, 11, 44).find("● ready") != std::string::npos,
                 "it grows without touching the text, leaves 7 rows, and doesn't shrink");

  // 84 packs two heights: asking for 9 rows gives 8, and asking for 4 afterwards gives 4. Those
  // are the rule, two empty rows and the status.
  dovrik_test_pty tall(24, 80, []() -> int {
    dovrik_footer_install(nullptr, nullptr, nullptr);
    dovrik_footer_set_min_height(9);
    const int most = dovrik_footer_height();
    dovrik_footer_set_min_height(4);
    dovrik_footer_set_network_off(1);
    _exit(most * 10 + dovrik_footer_height());
  });
  dovrik_test_ok(
      tall.finish() == 84 && tall.screen().find("───\n\n\n● ready · net off") != std::string::npos,
      "it takes as many rows as it is told to");

  // Nine rows are too few and 40 columns too narrow, so both heights are 0.
  dovrik_test_pty low(9, 80, fill_screen), narrow(24, 40, fill_screen);
  dovrik_test_ok(low.finish() == 0 && narrow.finish() == 0 && below_text(low, 9, 80).empty(),
                 "a small terminal has none");

  dovrik_test_pty crashed(12, 60, [] {
    dovrik_signals_install();
    fill_screen();
    // Keeps anything written to stderr during the crash off the screen that is compared.
    close(STDERR_FILENO);
    return raise(SIGABRT);
  });
  crashed.finish();
  dovrik_test_ok(below_text(crashed, 12, 60).empty(), "a crash takes it away");

  dovrik_test_pty redrawn(12, 60, [] {
    dovrik_lr_t* lr = dovrik_lr_alloc();
    dovrik_lr_set_active(lr, 1);
    fill_screen();
    dovrik_lr_turn_begin(lr);
    // Writes one line fewer than there are rows above the footer, so that taking them back redraws
    // from the top row.
    for (int row = 1; row < 12 - dovrik_footer_height(); row++) dovrik_lr_info(lr, "taken back");
    dovrik_lr_truncate(lr, 0);
    _exit(0);
    return 0;
  });
  redrawn.finish();
  const std::string below = below_text(redrawn, 12, 60);
  dovrik_test_ok(
      below.find("● ready") != below.npos && below.find("● ready") == below.rfind("● ready"),
      "it stands once after the live region was redrawn from the first row on");

  dovrik_test_pty resized(9, 80, [] {
    fill_screen();
    // Ends only when the footer has appeared, so a clean exit proves that the resize was noticed.
    for (; dovrik_footer_height() == 0; usleep(5000)) {
      dovrik_term_drain_resize();
      dovrik_footer_tick();
    }
    return 0;
  });
  // Waits until the text is out, so that the new size arrives after the program has started with 9
  // rows.
  resized.expect("open line");
  resized.resize(20, 80);
  dovrik_test_ok(resized.expect("● ready") && resized.finish() == 0, "it comes with the room");

  // Terminals tell their new size late. What the program writes until then for 16 rows of 60
  // columns is shown by others.
  dovrik_test_pty late(16, 60, [] {
    dovrik_lr_t* lr = dovrik_lr_current = dovrik_lr_alloc();
    dovrik_lr_set_active(lr, 1);
    fill_screen();
    dovrik_lr_turn_begin(lr);
    // Feeding single characters makes the region handle each possible break within a line.
    for (const char c : streamed_text()) dovrik_lr_assistant_chunk(lr, std::string(1, c).c_str());
    dovrik_footer_set_state(DOVRIK_FOOTER_TOOL, "x");
    _exit(0);
    return 0;
  });
  late.finish();
  bool whole = true;
  // The same output is replayed at the size it was written for, then taller, lower, wider and
  // narrower.
  for (const auto& [rows, cols] : {std::pair(16, 60), {24, 60}, {12, 60}, {16, 75}, {14, 55}}) {
    std::string kept = dovrik_test_screen(late.output, rows, cols);
    // Wrapping breaks lines at other places for each width, so both sides are compared without
    // line breaks. The rule must follow the last character directly.
    std::erase(kept, '\n');
    std::string text = streamed_text();
    std::erase(text, '\n');
    const bool right = kept.find(text + "───") != kept.npos;
    if (!right) printf("# %dx%d\n%s", cols, rows, kept.c_str());
    whole &= right;
  }
  dovrik_test_ok(whole, "all text stands once above it, whatever size the terminal has by now");
}

}  // namespace

int test_tui_footer() {
  // Six checks in test_texts, three of them from the summaries, and seven in test_screen.
  dovrik_test_plan(13);
  test_texts();
  test_screen();
  return dovrik_test_done();
}
