/*
 * Carries out the tool calls of one round and puts one result for each into the context.
 * dovrik_turn_run_calls first looks for a model going in circles, then hands the round to the
 * batch or runs the calls one by one. Both ways meet in dovrik_turn_dispatch, which runs and times
 * a tool, and dovrik_turn_finish_call, which notes its effects and answers. The turn carries what
 * outlasts a call: the repeat count, the last result, and whether files may have changed.
 */
#include "agent/turn_calls.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "agent/compact/file_snapshots.h"
#include "agent/turn_batch.h"
#include "agent/turn_output.h"
#include "agent/turn_services.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/time.h"
#include "state/context.h"
#include "state/rollout.h"
#include "state/session.h"
#include "state/transcript.h"
#include "term/foreign_text.h"
#include "tools/error_echo.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_class.h"
#include "tools/tool_dispatch.h"
#include "tools/tool_output.h"

namespace {

// The tenth equal call in a row is the one that raises the question.
constexpr int repeats_max = 10;

bool is_named(const dovrik_turn_call_t& call, const char* name) {
  return call.def && strcmp(call.def->name, name) == 0;
}

// A model that makes the same call over and over and learns nothing new is stuck. 0 or
// DOVRIK_ERR_HARNESS_REPEATED.
int check_repeats(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls) {
  // Runs over the whole round before any call does, so ten equal calls in a single round are
  // enough. The first sets the count to 1, the tenth to 10. dovrik_turn_finish_call lowers it
  // again when a result differs from the one before.
  for (const dovrik_turn_call_t& call : calls) {
    std::string text = std::string(call.call.name) + '\n' + call.call.arguments;
    turn->repeats = text == turn->last_call ? turn->repeats + 1 : 1;
    turn->last_call = std::move(text);
    if (turn->repeats < repeats_max) continue;
    const auto ask = turn->hooks.on_doom_loop;
    // Without a hook, or with any answer but 1, the round fails before a tool has run.
    if (!ask || ask(call.call.name, turn->repeats, turn->hooks.user) != 1)
      return DOVRIK_ERR_HARNESS_REPEATED;
    // After a yes the next equal call counts as 1, so it takes ten more to ask again.
    turn->repeats = 0;
  }
  return 0;
}

// --- Refusals: the turn's own rules, before those of the tools ---

bool review_allows(const dovrik_turn_t* turn, const dovrik_turn_call_t& call) {
  const dovrik_harness_config_t* config = turn->config;
  // A call without a definition passes here too; review mode stops only known tools that may do
  // more than read. For those the escape callback decides, and without one they are refused.
  if (!turn->session->review_mode || !call.def ||
      dovrik_tools_call_only_reads(call.def, dovrik_turn_args_t(call)))
    return true;
  return config->review_escape && config->review_escape(call.call.name, call.call.arguments,
                                                        config->review_escape_user) != 0;
}

struct refusal_t {
  const char *code, *hint, *detail;
};

// Null means that the call may go on. The refusals are static, so the pointer stays valid after
// the return. The order matters: with tools off nothing else is worth saying, and arguments that
// were cut must not reach the rules that parse them.
const refusal_t* refusal_of(const dovrik_turn_t* turn, const dovrik_turn_call_t& call) {
  static constexpr refusal_t no_tools = {"TOOLS_OFF", "Answer in words.", "tools are off"};
  static constexpr refusal_t cut = {
      "ARGS_CUT",
      "Make the call again with shorter arguments, for instance in several smaller steps.",
      "the output limit cut the arguments off, nothing was done"};
  static constexpr refusal_t no_network = {"NETWORK_OFF", "Go on without the network.",
                                           "network tools are off"};
  static constexpr refusal_t review = {
      "REVIEW_MODE", "Describe the change as a finding; only read-only tools run in a review.",
      "blocked by review mode"};
  if (turn->config->no_tools) return &no_tools;
  if (call.cut) return &cut;  // the rules below look at the arguments
  if (turn->config->no_network &&
      dovrik_tools_call_uses_network(call.def, dovrik_turn_args_t(call)))
    return &no_network;
  return review_allows(turn, call) ? nullptr : &review;
}

// --- After a call ---

// Calls that only preview change nothing.
bool is_preview(const dovrik_turn_t* turn, const dovrik_json_t* args) {
  return turn->config->dry_run || dovrik_tools_arg_dry_run(args);
}

// Called only for calls without an error. Files that were read or listed go to the context,
// changed ones to the turn's work unless it was a preview. A touch that is no file, or whose path
// can't be normalized, is passed over.
void note_files(dovrik_turn_t* turn, const dovrik_turn_call_t& call, const dovrik_json_t* args) {
  for (const dovrik_touch_t& touch : dovrik_tools_touches(call.def, args)) {
    char path[DOVRIK_PATH_CAP];
    if (!dovrik_touch_is_file(touch.kind) ||
        dovrik_tools_path_normalize(touch.what.c_str(), path) != 0)
      continue;
    if (!dovrik_touch_changes_file(touch.kind))
      dovrik_context_note_file(turn->context, path,
                               call.def->shows_file ? DOVRIK_NOTED_READ : DOVRIK_NOTED_LISTED);
    else if (!is_preview(turn, args))
      dovrik_turn_note_change(turn, path);
  }
}

// Leans towards yes: what is not proven to read counts as a change, except for tools whose state
// is SESSION and bash commands recognized as simple reads.
bool may_change_files(const dovrik_turn_call_t& call, const dovrik_json_t* args) {
  if (!call.def || dovrik_tools_call_proves_reading(call.def, args) || call.def->state == SESSION)
    return false;
  return !is_named(call, "bash") || !dovrik_tools_bash_is_simple_read(call.call.arguments);
}

void note_effects(dovrik_turn_t* turn, const dovrik_turn_call_t& call,
                  const dovrik_tool_result_t& result) {
  const dovrik_turn_args_t args(call);
  const bool changes = may_change_files(call, args);
  if (changes && !is_preview(turn, args)) {
    // Every state but FS_WRITE counts as a command here. A failed FS_WRITE tool thus sets the
    // flags only if it lists changed files, while a failed bash call sets them regardless.
    const bool by_command = call.def->state != FS_WRITE;
    // A command that fails may have changed files all the same.
    if (!result.is_error || by_command || result.changed)
      turn->changed_files = turn->work->changed = true;
    // Done after failures too, since a failed command may have left changes behind.
    dovrik_read_paths_look(turn->config->read_paths,
                           by_command ? DOVRIK_LOOK_COMMAND : DOVRIK_LOOK_TOOL);
  }
  if (result.is_error) return;
  note_files(turn, call, args);
  // Diffs are kept only for calls that may change files; a preview shown by a reading tool is left
  // out.
  if (!result.display_preview || !changes) return;
  const std::string diff = dovrik_text_filtered(result.display_preview, false);
  turn->work->add_diff(diff);
  dovrik_snapshots_note_diff(turn->context, diff);
}

// --- Suggestions: shown to the user, answered without a tool ---

int show_suggestion(dovrik_turn_t* turn, const dovrik_turn_call_t& call) {
  const dovrik_turn_args_t args(call);
  const char* text = dovrik_json_str(dovrik_json_object_get(args, "text"), "");
  const char* type = dovrik_json_str(dovrik_json_object_get(args, "type"), "");
  if (!*text) return dovrik_turn_answer(turn, call, "[no text]");
  // Any type but "prompt" is shown as information, with "caution" setting the flag. A prompt goes
  // to the hook and uses up the one suggestion of the turn.
  if (strcmp(type, "prompt") != 0) {
    dovrik_turn_info(turn, strcmp(type, "caution") == 0, text);
  } else if (turn->hooks.on_suggestion && !turn->suggested) {
    turn->suggested = true;
    turn->hooks.on_suggestion(text);
  }
  return dovrik_turn_answer(turn, call, "[shown to the user]");
}

// --- One call ---

int run_call(dovrik_turn_t* turn, const dovrik_turn_call_t& call, std::vector<std::string>* notes) {
  // Handled before hooks and refusals, and without dispatch. With tools off it falls through and
  // gets the TOOLS_OFF refusal like other calls.
  if (is_named(call, "suggestion") && !turn->config->no_tools) return show_suggestion(turn, call);
  // Holds the parsed and produced data of this call until dovrik_turn_finish_call has returned.
  const dovrik_arena_scope_t arena;
  if (!arena) return DOVRIK_ERR_CONTEXT_NOMEM;
  // Worked out first but applied after the hook, so the hook hears of refused calls as well, and
  // its skip wins over the refusal.
  const refusal_t* refusal = refusal_of(turn, call);
  if (turn->hooks.on_tool_call && turn->hooks.on_tool_call(&call.call, turn->hooks.user) < 0)
    return dovrik_turn_answer(turn, call, "[skipped]");

  char note[DOVRIK_TURN_NOTE_CAP];
  dovrik_tool_ctx_t ctx = dovrik_turn_tool_ctx(turn, note);
  dovrik_tool_result_t result = {};
  // Stays -1 for a refused call, which tells dovrik_turn_finish_call that no tool ran and no
  // effects need noting.
  int64_t elapsed_ms = -1;
  if (refusal) {
    static char nothing[] = "";
    result.call_id = call.call.id;
    result.content = nothing;
    result.exit_code = -1;
    dovrik_tools_result_set_error(&result, arena, &ctx, refusal->code, refusal->hint,
                                  refusal->detail);
  } else {
    turn->call_id = call.call.id;
    dovrik_read_paths_look(turn->config->read_paths);
    elapsed_ms = dovrik_turn_dispatch(&call.call, &ctx, arena, &result);
    // Kept for the end of the round instead of being added now: a user message between the results
    // would separate some of them from their calls.
    if (*note) notes->emplace_back(note);
  }
  return dovrik_turn_finish_call(turn, call, result, elapsed_ms);
}

}  // namespace

// Builds a context for a single call. The caller's note buffer must have DOVRIK_TURN_NOTE_CAP
// bytes and live as long as the context, which keeps a pointer to it; it is emptied here so that a
// note found afterwards comes from the call.
dovrik_tool_ctx_t dovrik_turn_tool_ctx(dovrik_turn_t* turn, char note[DOVRIK_TURN_NOTE_CAP]) {
  const dovrik_harness_config_t* config = turn->config;
  const dovrik_context_t* context = turn->context;
  *note = '\0';
  dovrik_tool_ctx_t ctx = {};
  ctx.perm = dovrik_harness_permissions(config);
  ctx.gates = config->gates;
  ctx.interactive = config->interactive;
  ctx.presenter = config->presenter;
  ctx.verbosity = config->verbosity;
  ctx.hook_pre = config->hook_pre;
  ctx.hook_post = config->hook_post;
  static const char* nothing[] = {""};  // a list without any tool
  ctx.whitelist = config->no_tools ? nothing : config->whitelist;
  ctx.whitelist_count = config->no_tools ? 1 : config->whitelist_count;
  ctx.dry_run = config->dry_run;
  ctx.sandbox = config->sandbox;
  ctx.read_paths = config->read_paths;
  ctx.file_locks = turn->session->file_locks;
  ctx.fswatch = config->fswatch;
  ctx.user_note = note;
  ctx.user_note_cap = DOVRIK_TURN_NOTE_CAP;
  ctx.extra_fd = config->extra_fd;
  ctx.session = turn->session;
  ctx.services = &dovrik_turn_services;
  ctx.services_user = turn->session;
  ctx.attach_queue = turn->attachments;
  ctx.api = config->api;
  ctx.map_tokens = config->map_tokens;
  // A snapshot of the moment. In one-by-one runs each call gets figures that include the results
  // before it, because the context is built anew each time.
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  ctx.stats = {.budget = fill.room,
               .token_estimate = fill.used,
               .bytes_per_token = dovrik_context_bytes_per_token(context),
               .rounds = dovrik_context_round_count(context),
               .tokens_in = dovrik_context_total_tokens_in(context),
               .tokens_out = dovrik_context_total_tokens_out(context),
               .tokens_reasoning = dovrik_context_total_tokens_reasoning(context),
               .tokens_cached = dovrik_context_total_tokens_cached(context),
               .last_prompt_tokens = dovrik_context_last_prompt_tokens(context),
               .window = dovrik_context_window(context)};
  return ctx;
}

// Also runs on the batch's threads, each with its own arena. How the tool fared is in the result;
// the return value is only the time in milliseconds.
int64_t dovrik_turn_dispatch(const dovrik_tool_call_t* call, dovrik_tool_ctx_t* ctx,
                             dovrik_arena_t* arena, dovrik_tool_result_t* result) {
  // Both come from the model and are placed inside JSON strings below, where a bare quote would
  // break the event.
  const char* id = dovrik_json_arena_escape(arena, call->id);
  const char* name = dovrik_json_arena_escape(arena, call->name);
  dovrik_rollout_event("tool_begin",
                       dovrik_arena_sprintf(arena, "\"id\":\"%s\",\"name\":\"%s\"", id, name));
  const int64_t start = dovrik_time_now_ms();
  dovrik_tools_dispatch(call, arena, ctx, result);
  const int64_t elapsed_ms = dovrik_time_now_ms() - start;
  dovrik_rollout_event(
      "tool_end", dovrik_arena_sprintf(arena, "\"id\":\"%s\",\"name\":\"%s\",\"ok\":%s,\"ms\":%lld",
                                       id, name, result->is_error ? "false" : "true",
                                       static_cast<long long>(elapsed_ms)));
  return elapsed_ms;
}

// The common end of a call, whether it ran here, ran on a thread or was refused. The result must
// still be alive, so its arena may be freed only afterwards.
int dovrik_turn_finish_call(dovrik_turn_t* turn, const dovrik_turn_call_t& call,
                            const dovrik_tool_result_t& result, int64_t elapsed_ms) {
  turn->elapsed_ms = elapsed_ms;
  // Who waits for a long build asks the same again and again, and gets other answers.
  const char* content = result.content ?: "";
  // If the count is 4 and the result is new, it falls to 1; if the result is the same, it stays 4
  // and the next equal call makes 5. Taking the minimum keeps a 0 that the on_doom_loop hook has
  // granted.
  if (turn->last_result != content) turn->repeats = std::min(turn->repeats, 1);
  turn->last_result = content;
  if (turn->hooks.on_tool_result) turn->hooks.on_tool_result(&call.call, &result, turn->hooks.user);
  // Other errors mean that the tool was never reached.
  const bool ran =
      elapsed_ms >= 0 && (!result.is_error || strcmp(result.error_code ?: "", "TOOL_ERROR") == 0);
  // When the result brings arguments of its own, effects are judged by those. The copy leaves the
  // original call as it was for the answer.
  dovrik_turn_call_t made = call;
  if (result.arguments) made.call.arguments = result.arguments;
  if (ran) note_effects(turn, made, result);
  // Independent of ran and of errors: a tool that failed halfway can still list the files it had
  // changed.
  for (const dovrik_tool_changed_t* file = result.changed; file; file = file->next)
    dovrik_turn_note_change(turn, file->path);
  if (result.truncated && turn->cut_results.find(call.call.name) == std::string::npos)
    turn->cut_results += (turn->cut_results.empty() ? "" : ", ") + std::string(call.call.name);
  // Each further request holds the result, too, and needs no traceback twice.
  if (is_named(call, "bash"))
    return dovrik_turn_answer(turn, call, dovrik_error_echo_spare(content).c_str());
  return dovrik_turn_answer(turn, call, content);
}

int dovrik_turn_answer(dovrik_turn_t* turn, const dovrik_turn_call_t& call, const char* text) {
  // Some servers refuse a result without any text.
  const bool blank = !text || !text[strspn(text, " \t\r\n")];
  // Whitespace alone counts as blank, so the output "\n\n" is replaced by the tool's empty_result,
  // or by "[no output]" when the tool is unknown.
  const dovrik_api_message_t message = {
      .role = DOVRIK_API_ROLE_TOOL,
      .content = blank ? call.def ? call.def->empty_result : "[no output]" : text,
      .tool_call_id = call.call.id};
  // The return code tells of this step alone; the session is appended to whatever it was.
  const int rc = dovrik_context_add(turn->context, &message);
  dovrik_session_append(turn->context);
  return rc;
}

// Returns DOVRIK_TURN_GOES_ON, or a negative code after an error or an interrupt. Either way the
// calls that were not reached get an answer, so the context can be sent again later.
int dovrik_turn_run_calls(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls) {
  // Cleared here because the list is to name the tools of the latest round only.
  turn->cut_results.clear();
  std::vector<std::string> notes;
  size_t answered = 0;
  int rc = check_repeats(turn, calls);
  // The batch may finish fewer calls than it was given; the rest are not tried one by one but
  // answered below as not run.
  if (rc == 0 && dovrik_turn_batch_fits(turn, calls))
    answered = dovrik_turn_run_batch(turn, calls);
  else
    while (rc == 0 && answered < calls.size() && !dovrik_turn_interrupted(turn))
      rc = run_call(turn, calls[answered++], &notes);

  // Servers refuse a call without a result.
  for (; answered < calls.size(); answered++)
    dovrik_turn_answer(turn, calls[answered], "[not run]");
  // All results are in place by now, so the notes follow them as user messages, in the order of
  // the calls.
  for (const std::string& note : notes) dovrik_context_add_user(turn->context, note.c_str());
  if (rc != 0) return rc;
  // The plus signs turn values of two different enums into int, giving both branches one type. An
  // earlier error takes precedence over the interrupt.
  return dovrik_turn_interrupted(turn) ? +DOVRIK_ERR_API_INTERRUPTED : +DOVRIK_TURN_GOES_ON;
}
