#include "shell/footer.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "config/cli_options.h"
#include "platform/shim.h"
#include "shell/footer_text.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/term_state.h"
#include "term/terminal.h"

namespace {

constexpr int least_rows = 10, least_columns = 40;
constexpr int rows_left_free = 7;  // a question needs them
constexpr int most_lines = 8;
constexpr int blink_ms = 500, compaction_ms = 5000;
constexpr int quiet_ms = 400;  // after which a window is no longer being dragged

const std::string save = "\0337", restore = "\0338";         // the cursor, with the style in force
const std::string whole_screen = save + "\033[r" + restore;  // scrolls again

dovrik_footer_state_t g_footer;
std::mutex g_indicators_lock;  // for what other threads set

struct {
  bool active;
  bool layout_changed;
  bool overdue;        // a change could not be drawn yet
  int64_t resized_ms;  // 0: the footer was laid out since
  std::string drawn;   // what stands on the screen
  int64_t blinked_ms;
  int title_frame;
} g_screen;

void set_detail(char (&to)[40], const char* detail) {
  dovrik_utf8_copy(to, sizeof to, detail ? detail : "");
}

std::string csi(int n, const char* rest) {
  return "\033[" + std::to_string(n) + rest;
}

bool has_room() {
  return g_footer.rows >= least_rows && g_footer.cols >= least_columns;
}

std::vector<std::string> status_lines() {
  const std::lock_guard lock(g_indicators_lock);
  const int most = std::min(most_lines, g_footer.rows - rows_left_free - 1);
  return dovrik_footer_build_lines(g_footer, static_cast<size_t>(most));
}

// Erases all behind the cursor.
std::string lift() {
  return whole_screen + "\033[0m" + dovrik_term_erase_rest + restore;
}

// Makes the footer's rows free below the cursor, and keeps them out of the scrolling from now on.
// The text moves up as far as that needs, and the cursor stays with it.
std::string make_room() {
  if (g_footer.height == 0) return "";
  std::string bytes;
  for (int i = 0; i < g_footer.height; i++) bytes += "\033D";
  return bytes + csi(g_footer.height, "A") + save + "\033[1;" +
         std::to_string(g_footer.rows - g_footer.height) + "r" + restore;
}

// Where no footer stood, another's rows may follow the cursor: a question's.
std::string set_height(int height) {
  const std::string before = g_footer.height > 0 ? lift() : whole_screen;
  g_footer.height = height;
  g_screen.layout_changed = true;
  g_screen.drawn.clear();
  dovrik_term_set_reserved_rows(height);
  dovrik_term_state_set(DOVRIK_TERM_STATE_SCROLL, height > 0);
  dovrik_term_state_set(DOVRIK_TERM_STATE_FOOTER, height > 0);
  dovrik_lr_set_min_rows(dovrik_lr_current, height + 1);
  return before + make_room();
}

// The lines from the last row upwards and the rule above them. The terminal may have another size
// by now: the last row is where the cursor stops, and nothing wraps.
std::string picture(std::vector<std::string> lines) {
  lines.resize(static_cast<size_t>(g_footer.height - 1));
  lines.push_back(dovrik_style_dim() + dovrik_footer_rule_text(g_footer));
  std::string bytes = save + "\033[?7l\033[999;1H";
  for (const std::string& line : lines)
    bytes += (&line == &lines[0] ? "" : "\r\033[A") + ("\033[0m\033[K" + line);
  return bytes + "\033[?7h" + restore;
}

bool may_draw() {
  return gettid() == getpid() && g_screen.active && !dovrik_term_state_given_back();
}

// Only a new layout lets the footer shrink: else the text would jump with every longer label.
void draw(bool anew) {
  std::string bytes;
  if (has_room()) {
    const std::vector<std::string> lines = status_lines();
    const int height = std::max(static_cast<int>(lines.size()) + 1,
                                std::min(g_footer.min_height, g_footer.rows - rows_left_free));
    if (anew || height > g_footer.height) bytes = set_height(height);
    if (std::string now = picture(lines); now != g_screen.drawn) {
      if (bytes.empty()) bytes = whole_screen + make_room();
      bytes += now;
      g_screen.drawn = std::move(now);
    }
  } else if (g_footer.height > 0) {
    bytes = set_height(0);
  }
  g_screen.overdue = false;
  dovrik_out_frame(bytes);
}

void lay_out() {
  if (!may_draw()) return;
  g_footer.rows = dovrik_term_height();
  g_footer.cols = dovrik_term_content_width();
  draw(true);
}

// While a window is dragged, its size is always known too late: the footer stays away until then.
void on_resize(void*) {
  if (g_screen.resized_ms == 0 && g_footer.rows == dovrik_term_height() &&
      g_footer.cols == dovrik_term_content_width())
    return lay_out();  // back from a stop
  g_screen.resized_ms = dovrik_platform_monotonic_ms();
  g_screen.overdue = true;
  if (may_draw() && g_footer.height > 0) dovrik_out_frame(set_height(0));
}
constexpr dovrik_screen_widget_ops_t widget = {on_resize};

bool is_resizing() {
  return dovrik_flag_get(&dovrik_term_resize_pending) ||
         dovrik_platform_monotonic_ms() - g_screen.resized_ms < quiet_ms;
}

// Text doesn't rely on the scroll region: some terminals end a line for good where it wraps at the
// region's end, and below it, where a resize may have put the cursor, they scroll nothing.
std::string carry(std::string_view text) {
  if (!may_draw() || g_footer.height == 0) return std::string(text);
  return lift().append(text) + make_room() + g_screen.drawn;
}
constexpr dovrik_screen_bottom_t bottom = {dovrik_footer_refresh, carry};

void set_title() {
  if (!may_draw()) return;
  std::string title = "dovrik";
  if (g_footer.state != DOVRIK_FOOTER_READY) {
    const bool ascii = !dovrik_term_caps()->title_utf8_safe ||
                       strcmp(getenv("DOVRIK_ASCII_TITLE") ?: "", "1") == 0;
    const int frame = g_screen.title_frame;
    title = (ascii ? std::string(1, "-\\|/"[frame % 4]) : dovrik_term_spinner_frame(frame % 10)) +
            " " + title;
  }
  dovrik_term_set_title(stdout, title.c_str());
  dovrik_out_flush(stdout);
}

}  // namespace

const dovrik_view_footer_t dovrik_footer_view = {
    .set_state =
        [](int state, const char* detail) {
          constexpr int states[] = {DOVRIK_FOOTER_READY, DOVRIK_FOOTER_RESPONDING,
                                    DOVRIK_FOOTER_TOOL, DOVRIK_FOOTER_AWAITING};
          dovrik_footer_set_state(states[state >= 0 && state <= 3 ? state : 0], detail);
        },
    .set_subagents = dovrik_footer_set_subagents,
    .note_compaction = dovrik_footer_session_note_compaction,
};

const dovrik_footer_state_t* dovrik_footer_state() {
  return &g_footer;
}

void dovrik_footer_install(const dovrik_context_t* context, const dovrik_config_t* config,
                           const dovrik_cli_options_t* options) {
  if (g_screen.active || (options && options->no_footer) || !dovrik_term_stream_is_tty(stdout) ||
      dovrik_term_is_dumb())
    return;
  g_footer.context = context;
  g_footer.config = config;
  dovrik_utf8_copy(g_footer.cwd, sizeof g_footer.cwd, dovrik_footer_cwd());
  if (options) {
    dovrik_footer_set_network_off(options->no_network);
    g_footer.output_limit = options->max_tokens;
    g_footer.auto_approve = options->auto_approve;
    g_footer.review_mode = options->review;
  }
  g_screen.active = true;
  dovrik_screen_register(&widget, nullptr);
  dovrik_screen_set_bottom(&bottom);
  dovrik_term_refresh_size();  // a program that had the terminal got the signals
  lay_out();
  set_title();
}

void dovrik_footer_uninstall() {
  if (!g_screen.active) return;
  const std::string bytes = g_footer.height > 0 ? set_height(0) : "";
  if (may_draw()) dovrik_out_frame(bytes);
  g_screen.active = false;
  g_footer.context = nullptr;
  g_footer.config = nullptr;
  dovrik_screen_set_bottom(nullptr);
  dovrik_screen_unregister(&widget, nullptr);
}

int dovrik_footer_height() {
  return g_footer.height;
}

dovrik_footer_pause_t::dovrik_footer_pause_t() : before_(g_footer), was_active_(g_screen.active) {
  dovrik_footer_uninstall();
}

dovrik_footer_pause_t::~dovrik_footer_pause_t() {
  if (was_active_) dovrik_footer_install(before_.context, before_.config, nullptr);
}

void dovrik_footer_redraw() {
  if (!may_draw()) return;
  if (is_resizing() || dovrik_lr_row_is_full(dovrik_lr_current))
    g_screen.overdue = true;
  else if (std::exchange(g_screen.resized_ms, 0))
    lay_out();
  else
    draw(false);
}

void dovrik_footer_refresh() {
  if (!may_draw()) return;
  g_screen.drawn.clear();
  dovrik_footer_redraw();
}

void dovrik_footer_tick() {
  const int64_t now = dovrik_platform_monotonic_ms();
  if (now - g_screen.blinked_ms < blink_ms) {
    if (g_screen.overdue) dovrik_footer_redraw();
    return;
  }
  g_screen.blinked_ms = now;
  if (g_footer.state != DOVRIK_FOOTER_READY) {
    g_footer.blink_phase = !g_footer.blink_phase;
    g_screen.title_frame = (g_screen.title_frame + 1) % 20;
    set_title();
  }
  dovrik_footer_redraw();
}

void dovrik_footer_set_min_height(int rows) {
  rows = std::clamp(rows, 2, most_lines);
  if (std::exchange(g_footer.min_height, rows) != rows) lay_out();
}

int dovrik_footer_take_layout_changed() {
  return std::exchange(g_screen.layout_changed, false);
}

void dovrik_footer_set_state(int state, const char* detail) {
  set_detail(g_footer.state_detail,
             state == DOVRIK_FOOTER_SENDING || state == DOVRIK_FOOTER_TOOL ? detail : nullptr);
  if (std::exchange(g_footer.state, state) != state) {
    g_footer.blink_phase = 1;
    g_screen.blinked_ms = dovrik_platform_monotonic_ms();
    g_screen.title_frame = 0;
    set_title();
  }
  dovrik_footer_redraw();
}

void dovrik_footer_set_awaiting(int on) {
  if (!!on == g_footer.awaiting) return;
  g_footer.awaiting = !!on;
  const int64_t now = dovrik_platform_monotonic_ms();
  if (on) {
    g_footer.awaiting_ms = now;
    g_footer.saved_state = g_footer.state;
    set_detail(g_footer.saved_detail, g_footer.state_detail);
    dovrik_footer_set_state(DOVRIK_FOOTER_AWAITING, nullptr);
  } else {
    g_footer.awaited_ms += now - g_footer.awaiting_ms;
    dovrik_footer_set_state(g_footer.saved_state, g_footer.saved_detail);
  }
}

int dovrik_footer_is_awaiting() {
  return g_footer.awaiting;
}

void dovrik_footer_set_context(const dovrik_context_t* context) {
  if (g_screen.active) g_footer.context = context;
  dovrik_footer_redraw();
}

void dovrik_footer_set_session_id(const char* id) {
  snprintf(g_footer.session_id, sizeof g_footer.session_id, "%.16s", id ? id : "");
  dovrik_footer_redraw();
}

void dovrik_footer_set_network_off(int off) {
  g_footer.network_off = off;
  dovrik_footer_redraw();
}

void dovrik_footer_set_review_mode(int mode) {
  g_footer.review_mode = mode > 2 ? 0 : mode;
  dovrik_footer_redraw();
}

void dovrik_footer_set_webmirror(const dovrik_footer_web_t* web) {
  g_footer.web = web ? *web : dovrik_footer_web_t{};
  dovrik_footer_redraw();
}

void dovrik_footer_set_api_status(int status) {
  g_footer.api_status = status;
  dovrik_footer_redraw();
}

void dovrik_footer_set_subagents(int depth, int count) {
  {
    const std::lock_guard lock(g_indicators_lock);
    g_footer.subagent_depth = depth;
    g_footer.subagent_count = count;
  }
  dovrik_footer_redraw();
}

void dovrik_footer_session_note_compaction(dovrik_session_t* session, int kind) {
  if (!session) return;
  {
    const std::lock_guard lock(g_indicators_lock);
    g_footer.compaction_kind = kind;
    g_footer.compaction_until_ms = dovrik_platform_monotonic_ms() + compaction_ms;
  }
  dovrik_footer_redraw();
}
