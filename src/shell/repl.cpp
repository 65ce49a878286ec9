/*
 * Runs an interactive conversation from opening the session to the closing messages.
 * dovrik_repl_run keeps the state on its stack and publishes it through dovrik_repl_current;
 * open_session prepares the session, screen_t then holds the terminal while converse reads lines,
 * and handle_line passes each to a command or a model turn. screen_t is gone before close_session
 * prints, so the farewell lands on an ordinary terminal. If the start hook refuses, neither the
 * screen nor close_session is reached.
 */
#include "shell/repl.h"

#include <unistd.h>

#include <cstdio>
#include <optional>
#include <string>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/shell_word.h"
#include "base/strutils.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "platform/data_dir.h"
#include "platform/shim.h"
#include "platform/signals.h"
#include "shell/banner.h"
#include "shell/footer.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_session.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/session_changes.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/hook_payload.h"
#include "state/rollout.h"
#include "state/session.h"
#include "term/editor/readline.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/tool_registry.h"

namespace {

// The end of the window is exclusive: after a Ctrl-C at 5000 ms, another at 6999 leaves, while one
// at 7000 opens a new window.
constexpr int exit_window_ms = 2000;

// All that the conversation has on the terminal.
class screen_t {
 public:
  explicit screen_t(dovrik_repl_state_t* state) : state_(state), lr_(dovrik_lr_alloc()) {
    // Both ends matter: the line editor must be in use and standard error, where the spinner is
    // drawn, must be a terminal.
    dovrik_lr_set_active(lr_, dovrik_readline_edits() && dovrik_term_is_tty(STDERR_FILENO));
    dovrik_lr_set_interactive(lr_, 1);
    dovrik_lr_set_compact(lr_, state->turn_config.verbosity == 0);
    dovrik_lr_current = state->turn_config.lr = lr_;
    const dovrik_view_options_t view = {1, DOVRIK_VIEW_DISPLAY, state->turn_config.verbosity, lr_,
                                        &dovrik_footer_view};
    dovrik_view_init(&view);
    dovrik_presenter_terminal_init(&presenter_, lr_);
    state->turn_config.presenter = state->presenter = &presenter_;
    prepare_editor();
    // Without line editing there is no footer, banner or hook, but the presenter and the editor
    // record exist all the same, since read_line and handle_line use them.
    if (dovrik_readline_edits()) take_terminal();
  }

  // Hooks go first, because they would call into the footer or this object while it is being taken
  // down. The presenter is reset while its region still exists, and the shared pointers are
  // cleared before the region is freed. The calls also run where take_terminal was skipped.
  ~screen_t() {
    dovrik_tools_set_command_done_hook(nullptr, nullptr);
    dovrik_tools_set_terminal_handover(nullptr, nullptr, nullptr);
    dovrik_term_set_poll_hook(nullptr, nullptr);
    dovrik_presenter_terminal_reset(&presenter_);
    dovrik_view_fini();
    dovrik_footer_uninstall();
    dovrik_term_bracketed_paste_off(stdout);
    dovrik_screen_fini();
    dovrik_lr_current = state_->turn_config.lr = nullptr;
    state_->turn_config.presenter = state_->presenter = nullptr;
    state_->editor = nullptr;
    dovrik_lr_free(lr_);
    dovrik_readline_history_save(&editor_.history);
  }

  // The presenter's `user`, the state's editor pointer and the handover hooks all hold addresses
  // inside this object, so a copy would leave them pointing at the old one.
  screen_t(const screen_t&) = delete;
  screen_t& operator=(const screen_t&) = delete;

 private:
  void prepare_editor() {
    // The path has to be set before loading, which gets nothing but the history record; the
    // destructor saves through the same record.
    editor_.history.path = dovrik_data_dir("history");
    dovrik_readline_history_load(&editor_.history);
    editor_.complete = dovrik_repl_complete;
    editor_.cycle_mode = dovrik_repl_cycle_at_prompt;
    editor_.redraw_hook = dovrik_footer_refresh;
    // The same flag that converse looks at when a read fails, which is how it tells Ctrl-C from
    // the end of input.
    editor_.interrupt_flag = &dovrik_interrupted;
    editor_.suggestion = "/help";
    state_->editor = &editor_;
  }

  void take_terminal() {
    dovrik_screen_init();
    dovrik_repl_watch_pickers();
    dovrik_term_set_poll_hook(dovrik_repl_poll_hook, nullptr);
    // `this` comes back as the void pointer of suspend and resume, which cast it to screen_t, so
    // no other type may be passed here.
    dovrik_tools_set_terminal_handover(suspend, resume, this);
    dovrik_tools_set_command_done_hook([](void*) { dovrik_footer_refresh(); }, nullptr);
    dovrik_term_bracketed_paste_on(stdout);
    dovrik_out_frame(dovrik_repl_banner(state_, dovrik_term_content_width()));
    dovrik_footer_install(state_->session->context, state_->config, state_->options);
  }

  // A tool hands the terminal to another program.
  static void suspend(void* screen) { static_cast<screen_t*>(screen)->pause_.emplace(); }
  // Ends the handover first, then marks the region as resized, because the window may have changed
  // while the other program had it.
  static void resume(void* screen) {
    static_cast<screen_t*>(screen)->pause_.reset();
    dovrik_lr_mark_resize(dovrik_lr_current);
  }

  dovrik_repl_state_t* state_;
  dovrik_lr_t* lr_;
  dovrik_presenter_terminal_t presenter_;
  dovrik_readline_t editor_;
  // Holds a value just while another program has the terminal; creating and destroying the
  // handover object does the work.
  std::optional<dovrik_repl_handover_t> pause_;
};

// "/config set api_key" is refused, but its key was typed; "/mcp env" mostly sets a token.
bool holds_secret(const std::string& line) {
  char words[3][16];
  if (sscanf(line.c_str(), "%15s %15s %15s", words[0], words[1], words[2]) != 3) return false;
  const std::string command = std::string(words[0]) + " " + words[1];
  return command == "/mcp env" ||
         (command == "/config set" && dovrik_startswith(words[2], "api_key"));
}

// False when the line ends the conversation.
bool handle_line(dovrik_repl_state_t* state, const std::string& line) {
  if (line.empty()) return true;
  if (!holds_secret(line)) dovrik_readline_history_add(&state->editor->history, line);
  if (line.starts_with('/')) {
    const int rc = dovrik_slash_dispatch(line.c_str(), nullptr);
    // Only the quit code ends the conversation; a command that fails leads to the next prompt.
    if (rc != DOVRIK_ERR_SLASH_UNKNOWN) return rc != DOVRIK_SLASH_QUIT;
    // A line that starts with a slash may still be meant for the model: on a nonzero answer
    // control leaves this branch and the line runs as a turn.
    if (!dovrik_slash_unknown_command(line.c_str())) return true;
  } else {
    dovrik_readline_highlight(state->editor);
  }
  dovrik_repl_run_turn(line.c_str(), nullptr);
  return true;
}

// False means that no line came, whether by Ctrl-C or by the end of input; the caller has to find
// out which.
bool read_line(dovrik_repl_state_t* state, std::string* line) {
  dovrik_lr_turn_begin(state->turn_config.lr);  // forgets the notices of a command
  dovrik_term_emit_prompt_mark(stdout, 'A');
  dovrik_footer_set_state(DOVRIK_FOOTER_READY, nullptr);
  dovrik_term_emit_prompt_mark(stdout, 'B');
  // Asked again for each prompt, not once when the editor is set up.
  state->editor->extra_fd = dovrik_repl_extra_fd();
  const std::string prompt = std::string(dovrik_style_bold()) + dovrik_style_fg(2).text +
                             dovrik_term_glyph(0) + dovrik_style_reset() + " ";
  return dovrik_readline_read(state->editor, prompt, line);
}

void converse(dovrik_repl_state_t* state) {
  int64_t window_ends_ms = 0;  // until then another Ctrl-C leaves
  for (std::string line;;) {
    // An interrupt that stopped the last turn must not count as one at this prompt. The
    // termination flag is looked at afterwards, so a turn cut short by it is not followed by
    // another prompt.
    dovrik_repl_clear_interrupts(state->session);
    if (dovrik_flag_get(&g_sigterm)) return;
    if (read_line(state, &line)) {
      // Any line that is read closes the window, so the two presses must follow each other with no
      // input between.
      window_ends_ms = 0;
      if (!handle_line(state, line)) return;
      continue;
    }
    if (!dovrik_flag_get(&dovrik_interrupted)) return;
    dovrik_out_putc(stdout, '\n');
    // The notice goes to standard error, so the newline is flushed first to keep the order on the
    // screen.
    dovrik_out_flush(stdout);
    const int64_t now = dovrik_platform_monotonic_ms();
    if (now < window_ends_ms || dovrik_flag_get(&g_sigterm)) return;
    window_ends_ms = now + exit_window_ms;
    dovrik_out_puts(stderr, "Press Ctrl-C once more to exit.\n");
  }
}

// False when the user's hook refuses the session.
bool open_session(dovrik_repl_state_t* state) {
  dovrik_session_t* session = state->session;
  dovrik_context_set_system(session->context, state->turn_config.system_prompt);
  dovrik_slash_endpoint_refresh();
  if (const char* id = state->options->session_id; dovrik_is_set(id)) {
    // A failed load is reported but does not end the program: if the session still has no id, a
    // new one is started below.
    if (const int rc = dovrik_repl_session_load(id))
      dovrik_out_puts(stderr, dovrik_repl_session_failure(id, rc).c_str());
    else if (session->resumed)
      dovrik_out_printf(stdout, "Resumed session '%s'. /last shows its last answer.\n", id);
  }
  if (!*session->id) dovrik_repl_session_new();
  dovrik_session_change_baseline(state->config->sandbox);
  const dovrik_arena_scope_t arena;
  const char* payload = dovrik_hook_payload_session_start(arena, session->id, state->config->model);
  // Only a result of 1 refuses; a hook that fails in another way lets the session go on. On
  // refusal the rollout is closed here because close_session will not run.
  if (dovrik_repl_session_hook(state->config->hook_session_start, payload) != 1) return true;
  dovrik_out_puts(stderr, "SessionStart hook rejected the session.\n");
  dovrik_rollout_close();
  return false;
}

// What a new terminal needs first. "" where the folder is gone, or its name can't be printed as is.
std::string way_back() {
  char here[4096];
  // If getcwd fails, also for a path that does not fit, the buffer is not read. A name that
  // dovrik_text_line would alter is left out, since the printed command would then lead elsewhere.
  const bool is_named = getcwd(here, sizeof here) && dovrik_text_line(stdout, here, false) == here;
  return is_named ? "cd " + dovrik_shell_quote(here) + " && " : "";
}

void close_session(dovrik_repl_state_t* state) {
  dovrik_session_t* session = state->session;
  // First: whoever asked us to end may not wait long.
  const bool is_saved = dovrik_repl_session_finish();
  dovrik_session_change_summary();
  // The hint appears only if the session was saved, as otherwise there would be nothing to resume.
  if (is_saved)
    dovrik_out_printf(stdout, "To go on: %sdovrik --session %s\n", way_back().c_str(), session->id);
  dovrik_repl_name_living_processes();
  dovrik_repl_clear_interrupts(session);  // they were not meant for the hook
  const dovrik_arena_scope_t arena;
  dovrik_repl_session_hook(
      state->config->hook_session_end,
      dovrik_hook_payload_session_end(arena, session->id, session->message_count));
}

}  // namespace

int dovrik_repl_run(dovrik_session_t* session, const dovrik_cli_options_t* options,
                    const char* system_prompt, dovrik_config_t* config, dovrik_http_pool_t* pool) {
  dovrik_repl_state_t state;
  dovrik_repl_state_init(&state, session, options, system_prompt, config, pool);
  // Set before open_session, whose calls such as dovrik_repl_session_new take no state, and
  // cleared at the end because it points into this stack frame.
  dovrik_repl_current = &state;
  if (open_session(&state)) {
    {
      const screen_t screen(&state);
      converse(&state);
      // Stopped inside the block, while the region and presenter still exist; the closing brace
      // then gives the terminal back.
      dovrik_slash_webmirror_stop();
    }
    close_session(&state);
  }
  dovrik_repl_current = nullptr;
  return 0;
}
