/*
 * Connects a running turn and the line editor to the terminal. The hook table passes what a turn
 * produces to the presenter, which travels as the hooks' user pointer; the other functions answer
 * the turn's questions, serve the editor or report on the run. Those without a context parameter
 * find the conversation through dovrik_repl_current. A change of permission mode, review mode or
 * verbosity ends by bringing the footer up to date, so that the screen follows the setting.
 */
#include "shell/repl_callbacks.h"

#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <iterator>
#include <string>

#include "base/io_interrupt.h"
#include "base/runtime.h"
#include "base/url_escape.h"
#include "config/config.h"
#include "net/http.h"
#include "packs/commands/bgproc.h"
#include "platform/signals.h"
#include "shell/agent_error.h"
#include "shell/footer.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_state.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/session.h"
#include "term/editor/readline.h"
#include "term/editor/readline_path_complete.h"
#include "term/foreign_text.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/permission/question.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using presenter_t = dovrik_presenter_terminal_t;

presenter_t* presenter_of(void* user) {
  return static_cast<presenter_t*>(user);
}

int dovrik_repl_on_tool_call(const dovrik_tool_call_t* call, void* user) {
  presenter_of(user)->tool_begin(call->name, call->id, call->arguments, 0, user);
  return 0;
}

void dovrik_repl_on_tool_result(const dovrik_tool_call_t* call, const dovrik_tool_result_t* result,
                                void* user) {
  // tool_end takes success where the result records failure, hence the negation. The preview goes
  // along with the content, so an edit can be shown as its diff.
  presenter_of(user)->tool_end(call->name, call->id, !result->is_error, -1, result->content,
                               result->display_preview, user);
  dovrik_footer_set_state(DOVRIK_FOOTER_RESPONDING, nullptr);
}

void dovrik_repl_on_error(int code, const char* message, void* user) {
  presenter_t* presenter = presenter_of(user);
  dovrik_presenter_terminal_note_api_error(code);
  // The message wins, then the text for the code. That text may be null as well, and then only
  // "Error" and the number are shown.
  if (!message || !*message) message = dovrik_agent_strerror(code);
  std::string text = "Error " + std::to_string(code);
  if (message) text.append(": ").append(message);
  dovrik_presenter_terminal_error(presenter, code, text.c_str());
}

// What the agent proposes to say next waits in the editor.
void dovrik_repl_on_suggestion(const char* text) {
  // A null text leaves the previous suggestion standing.
  if (dovrik_repl_current && dovrik_repl_current->editor && text)
    dovrik_repl_current->editor->suggestion = dovrik_text_filtered(text, false);
}

// The cycle is plan, ask, bypass, plan. A mode outside it, such as allow, enters at plan.
int next_mode(int mode) {
  return mode == DOVRIK_PERMISSION_MODE_ASK    ? DOVRIK_PERMISSION_MODE_BYPASS
         : mode == DOVRIK_PERMISSION_MODE_PLAN ? DOVRIK_PERMISSION_MODE_ASK
                                               : DOVRIK_PERMISSION_MODE_PLAN;
}

}  // namespace

dovrik_harness_hooks_t dovrik_repl_turn_hooks(dovrik_presenter_terminal_t* presenter) {
  // Zeroed first, so a hook that is not set below stays null.
  dovrik_harness_hooks_t hooks = {};
  hooks.on_content = presenter->content_chunk;
  hooks.on_reasoning = presenter->reasoning_chunk;
  hooks.on_tool_call = dovrik_repl_on_tool_call;
  hooks.on_tool_result = dovrik_repl_on_tool_result;
  hooks.on_tool_progress = presenter->api_upload_progress;
  hooks.on_error = dovrik_repl_on_error;
  hooks.on_round_limit = presenter->round_limit;
  hooks.on_doom_loop = presenter->doom_loop;
  hooks.on_suggestion = dovrik_repl_on_suggestion;
  // The callbacks above cast this pointer back to the presenter, so it must be the presenter and
  // must outlive the hooks.
  hooks.user = presenter;
  return hooks;
}

void dovrik_repl_poll_hook(void*) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  // Outside a turn the prompt is on the screen, and an open picker has it while the footer is
  // awaiting. The live region is reshaped only when neither is the case.
  if ((!state || state->turn_running) && !dovrik_footer_is_awaiting())
    dovrik_lr_handle_resize(dovrik_lr_current);
  dovrik_footer_tick();
  // The footer is asked first, so the change is taken even when there is no editor to tell. The
  // editor only gets a mark here and draws later.
  if (dovrik_footer_take_layout_changed() && state && state->editor)
    state->editor->redraw_pending = true;
}

void dovrik_repl_watch_pickers() {
  // The footer's awaiting state is the link: the picker reports to it, and the poll hook reads it
  // before touching the live region.
  dovrik_picker_set_notify(dovrik_footer_set_awaiting);
}

int dovrik_repl_review_approve(const char* tool, const char* arguments, void* user) {
  auto* state = static_cast<dovrik_repl_state_t*>(user);
  // Either a terminal on standard error or an extra input descriptor is enough to ask; -1 stands
  // for no such descriptor.
  if (!dovrik_term_is_tty(STDERR_FILENO) && dovrik_repl_extra_fd() < 0) return 0;
  // Held until the function returns, so it also covers the change of mode at the end. If it can't
  // be had, the tool is refused.
  const dovrik_tools_question_t question;
  if (!question) return 0;

  char summary[256];
  dovrik_tools_arg_summary(summary, sizeof summary, arguments ? arguments : "{}");
  const std::string what =
      std::string("REVIEW mode is active. `") + (tool ? tool : "(unknown)") + "` is not read-only.";
  const std::string ask = std::string("Disable REVIEW mode and run this tool? Args: ") + summary;
  const std::string shown = dovrik_text_spelled_out(ask);
  // These pointers borrow from the strings above, which must live until the picker has returned.
  const char* const header[] = {what.c_str(), shown.c_str()};
  const dovrik_picker_item_t items[] = {
      {"Yes - disable REVIEW and run tool", nullptr, nullptr, 'y', 0},
      {"No  - keep REVIEW and block tool", nullptr, nullptr, 'n', 0}};
  dovrik_picker_spec_t spec = {};
  spec.header = header;
  spec.header_count = std::size(header);
  spec.hint = "↑↓ · Enter · Esc · y/n";
  spec.items = items;
  spec.item_count = std::size(items);
  // The second item is preselected, so pressing Enter at once keeps review mode.
  spec.initial = 1;
  spec.extra_fd = dovrik_repl_extra_fd();
  dovrik_lr_assistant_end(dovrik_lr_current);  // the question starts on a line of its own
  // Raw mode is resumed before the answer is looked at, so a refusal can't leave it suspended.
  dovrik_term_raw_suspend();
  const int answer = dovrik_picker_run(&spec);
  dovrik_term_raw_resume();
  // The answer is an index into `items`: only 0, the yes, goes on. Anything else blocks the tool.
  if (answer != 0) return 0;

  // Cleared before the rebuild, because the new system prompt is built from this flag.
  state->session->review_mode = false;
  dovrik_repl_state_rebuild_prompt(state);
  dovrik_footer_set_review_mode(0);
  dovrik_lr_notice("Review mode disabled; continuing tool call.\n");
  return 1;
}

void dovrik_repl_perm_mode_cycle(void* record) {
  const auto* change = static_cast<dovrik_repl_perm_mode_t*>(record);
  if (!change || !change->mode) return;
  // The configuration gets the new mode first, then the turn's own copy, so that a turn under way
  // follows too.
  const int mode = *change->mode = next_mode(*change->mode);
  if (change->turn_config) change->turn_config->permission_mode = mode;
  dovrik_footer_redraw();
  // With no footer on the screen the mode would change unseen, so a line tells it.
  if (dovrik_footer_height() == 0)
    dovrik_lr_notice(
        (std::string("[permission mode: ") + dovrik_permission_mode_name(mode) + "]\n").c_str());
}

// The interrupt is recorded in three places. All are cleared together, since one left set could
// still stop later work.
void dovrik_repl_clear_interrupts(dovrik_session_t* session) {
  if (session) dovrik_flag_set(&session->interrupt, 0);
  dovrik_clear_interrupted();
  dovrik_flag_set(&dovrik_interrupted, 0);
}

void dovrik_repl_set_verbosity(int level) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  if (!state) return;
  // Out-of-range levels are pulled in: 5 becomes 2 and -1 becomes 0. The calls below get the
  // clamped value, and only level 0 makes the live region compact.
  level = state->turn_config.verbosity = std::clamp(level, 0, 2);
  dovrik_session_set_log_level(state->session, level);
  dovrik_runtime_set_verbose(level);
  dovrik_http_set_verbose(level);
  dovrik_lr_set_compact(state->turn_config.lr, level == 0);
  dovrik_footer_redraw();
}

void dovrik_repl_print_status() {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  if (!state) return;
  const dovrik_context_t* context = state->session->context;
  const dovrik_harness_config_t& turn = state->turn_config;
  const auto shown = [](const char* text) {
    return text && *text ? dovrik_text_line(stdout, text, false) : "(unset)";
  };
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  // The c_str() pointers belong to temporaries that last just until this call ends, so they can't
  // be stored beforehand.
  dovrik_out_printf(
      stdout,
      "Verbose:         %s\nModel:           %s\nAPI base:        %s\nPermission:      %s%s\n",
      dovrik_session_log_level_name(state->session), shown(state->api.model).c_str(),
      shown(dovrik_url_shown(state->api.api_base).c_str()).c_str(),
      dovrik_permission_mode_name(state->config->permission_mode),
      turn.auto_approve ? " (auto-approve)" : "");
  // Used and room are printed as they are, but the percentage stops at 100: a fill of 120 percent
  // reads as 100%.
  dovrik_out_printf(stdout,
                    "Messages:        %zu\nRounds:          %d\n"
                    "Context:         %zu / %zu est tokens (%d%%, binary units)\n",
                    dovrik_context_message_count(context), dovrik_context_round_count(context),
                    fill.used, fill.room, std::min(fill.percent, 100));
  dovrik_out_printf(
      stdout,
      "Tokens:          in %" PRId64 ", out %" PRId64 ", reasoning %" PRId64 ", cached %" PRId64
      "\n",
      dovrik_context_total_tokens_in(context), dovrik_context_total_tokens_out(context),
      dovrik_context_total_tokens_reasoning(context), dovrik_context_total_tokens_cached(context));
  dovrik_out_printf(
      stdout, "Tools:           %s (%d registered)\nStream:          %s\nVerify command:  %s\n",
      turn.no_tools ? "disabled" : "enabled", dovrik_tools_count(), turn.no_stream ? "off" : "on",
      *state->acting.verify_command ? "enabled" : "off");
}

// Gathers all candidates of one kind and filters them by prefix at the end. For "/tools re" the
// word is "re", so the second branch offers the tools that begin with it; an empty word keeps them
// all.
std::vector<std::string> dovrik_repl_complete(std::string_view line, std::string_view word) {
  std::vector<std::string> words;
  if (word.starts_with('/')) {
    for (const dovrik_slash_cmd_t* command : dovrik_slash_all())
      words.push_back(std::string("/") + command->name);
  } else if (line.starts_with("/tools ") || line.starts_with("/tools\t")) {
    dovrik_tools_foreach(
        [](const dovrik_tool_def_t* def, void* to) {
          if (!def->hidden) static_cast<std::vector<std::string>*>(to)->push_back(def->name);
        },
        &words);
  } else if (word.starts_with('@')) {
    // Paths skip the prefix filter below, since their words would lack the "@" that is cut off
    // here. The callback keeps only paths that pass the tools' own check.
    return dovrik_readline_complete_path(word.substr(1), [](const char* path) {
      const char* reason;
      return dovrik_tools_path_check_proc(path, &reason) == 0;
    });
  }
  std::erase_if(words, [word](const std::string& other) { return !other.starts_with(word); });
  return words;
}

// Needs a running conversation. The string returned is a literal, so the caller has nothing to
// free.
const char* dovrik_repl_cycle_at_prompt() {
  int& mode = dovrik_repl_current->config->permission_mode;
  mode = next_mode(mode);
  dovrik_footer_redraw();
  return mode == DOVRIK_PERMISSION_MODE_ASK    ? "ASK"
         : mode == DOVRIK_PERMISSION_MODE_PLAN ? "PLAN"
                                               : "BYPASS";
}

// The footer_ member is built before this body runs, so the footer is paused first. The flush
// sends the escape sequence out before the other program writes.
dovrik_repl_handover_t::dovrik_repl_handover_t() {
  dovrik_term_bracketed_paste_off(stdout);
  dovrik_out_flush(stdout);
}

// Runs before footer_ is destroyed, so bracketed paste is back on when the pause ends.
dovrik_repl_handover_t::~dovrik_repl_handover_t() {
  dovrik_term_bracketed_paste_on(stdout);
  dovrik_out_flush(stdout);
}

void dovrik_repl_name_living_processes() {
  int pids[16];
  const size_t count = dovrik_bgproc_live_count();
  if (count == 0) return;
  fprintf(stderr, "⚠  %zu background processes still alive at session exit:", count);
  // At most 16 ids fit, while the count above is the full one: with 20 processes the line says 20
  // and names no more than 16.
  const size_t named = dovrik_bgproc_live_pids(pids, std::size(pids));
  for (size_t i = 0; i < named; i++) fprintf(stderr, " %d", pids[i]);
  fputc('\n', stderr);
}
