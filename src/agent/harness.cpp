/*
 * Runs one turn of the agent, from the user's prompt through rounds of request, reply and tool
 * calls until a round says anything but to go on. A round looks at the model and delivers
 * attachments before it asks, and puts the reply into the context before it runs the calls in it;
 * a reply without calls is continued, reviewed or ends the turn. The turn object lives on the
 * stack of dovrik_turn_run() and carries counters, hooks and compactor from round to round, while
 * the session points to it only for that time. The settings functions at the top prepare the
 * configuration and the model capabilities that the rounds work with.
 */
#include "agent/harness.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "agent/compact/compact_front.h"
#include "agent/compact/compaction.h"
#include "agent/subagents/turn_review.h"
#include "agent/tool_offer.h"
#include "agent/turn.h"
#include "agent/turn_calls.h"
#include "agent/turn_commands.h"
#include "agent/turn_output.h"
#include "agent/turn_room.h"
#include "agent/turn_state.h"
#include "api/api.h"
#include "api/api_exchange.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "state/context.h"
#include "state/session.h"
#include "state/session_memory.h"
#include "state/shared_memory.h"
#include "state/transcript.h"
#include "tools/files/read_paths.h"
#include "tools/tool_registry.h"

// --- Settings ---

void dovrik_harness_config_init(dovrik_harness_config_t* config) {
  *config = {};
  dovrik_config_t defaults;  // without texts, so nothing points into it afterwards
  dovrik_config_defaults(&defaults);
  // The config must be zeroed before this, because applying settings reads the old `locked` value.
  dovrik_harness_config_apply(config, &defaults);
  config->max_rounds = 100;
  // Zero would be a real temperature and a real descriptor, so "not set" needs NaN here and -1
  // below.
  config->temperature = NAN;
  config->extra_fd = -1;
}

void dovrik_harness_config_apply(dovrik_harness_config_t* config, const dovrik_config_t* settings) {
  // Turns an empty setting into null, and otherwise returns the pointer itself. The config thus
  // borrows its texts, and the settings must outlive it or be applied again.
  const auto text = [](const char* value) { return *value ? value : nullptr; };
  const dovrik_config_t& s = *settings;
  // Anything but "compact" means "full". Both are literals, so this field does not depend on the
  // settings' lifetime.
  config->tool_schema_mode = strcmp(s.tool_schema_mode, "compact") == 0 ? "compact" : "full";
  config->permission_mode = s.permission_mode;
  config->gates = s.gates;
  config->sandbox = s.sandbox;
  config->review_prompt = text(s.review_prompt);
  config->review_inherit_safety = s.review_inherit_safety;
  config->parallel = s.parallel;
  config->hook_pre = text(s.hook_pre_tool_use);
  config->hook_post = text(s.hook_post_tool_use);
  config->hook_file_change = text(s.hook_file_change);
  config->verify_command = text(s.verify_command);
  config->map_tokens = s.map_tokens;
  // Replaces the whole struct. `locked` is no setting, so it is carried over from the old value,
  // which is read before the assignment.
  config->compact = {.enabled = s.compact_enabled,
                     .threshold = s.compact_threshold,
                     .keep_tokens = s.compact_keep_tokens,
                     .essence_verify = s.compact_essence_verify,
                     .preemptive = s.compact_preemptive,
                     .double_buffer = s.compact_double_buffer,
                     .chose_double_buffer = s.chose_double_buffer,
                     .checkpoint_at = s.compact_checkpoint_at,
                     .swap_at = s.compact_swap_at,
                     .tier1_pct = s.compact_tier1_pct,
                     .tier2_pct = s.compact_tier2_pct,
                     .tier3_pct = s.compact_tier3_pct,
                     .tier4_pct = s.compact_tier4_pct,
                     .tier4_essence = s.compact_tier4_essence,
                     .summary_token_limit = s.compact_summary_token_limit,
                     .restore_file_count = s.compact_restore_file_count,
                     .circuit_breaker = s.compact_circuit_breaker,
                     .recent_zone_turns = s.compact_recent_zone_turns,
                     .middle_zone_turns = s.compact_middle_zone_turns,
                     .medium_compression = s.compact_medium_compression,
                     .high_compression = s.compact_high_compression,
                     .locked = config->compact.locked};
  config->compact_auto_continue = s.compact_auto_continue;
  config->max_tokens_auto_continue = s.max_tokens_auto_continue;
  config->stop_auto_continue = s.stop_auto_continue;
  config->stop_auto_continue_max = s.stop_auto_continue_max;
}

dovrik_perm_ctx_t dovrik_harness_permissions(const dovrik_harness_config_t* config) {
  // Filled by position, so the order here must follow the members of the struct. The rules are
  // borrowed, not copied.
  return {config->auto_approve, config->permission_mode, config->rules, config->rule_count,
          config->session_rules};
}

void dovrik_harness_model_caps(const dovrik_api_config_t* api, dovrik_api_caps_t* out) {
  *out = dovrik_api_caps_now(api->model);
  // Each configured value has three states: 0 keeps what is known of the model, a positive one
  // switches the capability on, a negative one off.
  const struct {
    int configured;
    int* capability;
  } overrides[] = {
      {api->supports_stream_usage, &out->supports_stream_usage},
      {api->supports_tools, &out->supports_tools},
      {api->supports_tool_choice, &out->supports_tool_choice},
      {api->supports_json_mode, &out->supports_json_mode},
      {api->supports_json_schema, &out->supports_json_schema},
      {api->supports_parallel_tool_calls, &out->supports_parallel_tool_calls},
      {api->supports_temperature, &out->supports_temperature},
      {api->supports_reasoning_effort, &out->supports_reasoning_effort},
      {api->uses_developer_role, &out->uses_developer_role},
      {api->uses_max_completion_tokens, &out->uses_max_completion_tokens},
  };
  for (const auto& [configured, capability] : overrides)
    if (configured != 0) *capability = configured > 0;
  // A configured window beats the known one; zero or less leaves that in place.
  if (api->context_tokens > 0) out->context_limit = api->context_tokens;
}

bool dovrik_turn_interrupted(const dovrik_turn_t* turn) {
  return dovrik_flag_get(turn->interrupt) != 0;
}

namespace {

// --- The model's reply ---

struct reply_t {
  // The two lists below grow together: entry n of both is the same call with the same id, but
  // names and arguments can differ. The texts live in the arena of the round.
  dovrik_api_response_t response;
  std::vector<dovrik_api_tool_call_t> stored;  // as later requests repeat them
  std::vector<dovrik_turn_call_t> calls;       // as they run
};

// Looks at the first character only, so it means something just for text that is known to parse.
bool is_object(const char* json) {
  return json[strspn(json, " \t\r\n")] == '{';
}

// Some models number their calls anew in every reply, or not at all; servers want every id once,
// and some of them nine letters and digits.
char* unique_id(const dovrik_turn_t* turn, const reply_t& reply, char* id, dovrik_arena_t* arena) {
  // An id is taken if the context has it or an earlier call of this same reply does, which is why
  // read_calls() must store each call before it looks at the next.
  const auto is_taken = [&](const char* wanted) {
    return dovrik_context_has_call(turn->context, wanted) ||
           std::any_of(reply.stored.begin(), reply.stored.end(),
                       [wanted](const auto& call) { return strcmp(call.id, wanted) == 0; });
  };
  const size_t message = dovrik_context_message_count(turn->context);
  // Tries numbers until one is free, and stops with null when the arena is full. The first call
  // after 12 messages becomes c00120000; the remainders keep each half at four digits and the id
  // at nine characters.
  for (size_t n = reply.stored.size(); id && (!*id || is_taken(id)); n++)
    id = dovrik_arena_sprintf(arena, "c%04zu%04zu", message % 10000, n % 10000);
  return id;
}

// A model may call anything; servers take letters, digits, "_" and "-" alone, and no more than they
// allow a tool's name.
char* plain_name(const char* name, dovrik_arena_t* arena) {
  // One less than the cap leaves room for the terminating zero. Every other character becomes "_",
  // so "files.read" is sent as "files_read". Null when the arena is full.
  char* plain = dovrik_arena_strndup(arena, name, DOVRIK_TOOL_API_NAME_CAP - 1);
  for (char* c = plain; c && *c; c++)
    if (!isalnum(static_cast<unsigned char>(*c)) && *c != '-') *c = '_';
  return plain;
}

// Servers parse the arguments that they get back. What is none stays readable for the model, which
// then mends its mistake; but a cut text would tempt it to go on in the middle.
char* sendable_arguments(const dovrik_turn_call_t& call, const char* text, dovrik_arena_t* arena) {
  // Static, since the caller keeps the pointer, and not const, since a call's arguments are not.
  static char empty_object[] = "{}";
  // Null means that the text can be sent as it is. A bare word such as ls is wrapped as
  // {"not_a_json_object":"ls"}, while cut text, or a full arena, gives the empty object.
  if (call.valid && is_object(text)) return nullptr;
  if (call.cut) return empty_object;
  return dovrik_arena_sprintf(arena, R"({"not_a_json_object":"%s"})",
                              dovrik_json_arena_escape(arena, text))
             ?: empty_object;
}

void read_calls(const dovrik_turn_t* turn, dovrik_arena_t* arena, reply_t* reply) {
  static char no_id[] = "";
  const dovrik_api_response_t& response = reply->response;
  // Arguments count as cut only if the reply ran into the limit and they do not parse. A call that
  // was complete before the limit stays valid.
  const bool full = response.finish_reason && strcmp(response.finish_reason, "length") == 0;
  // Works on a copy of each call, so the response keeps the names and arguments that the model
  // sent.
  for (dovrik_api_tool_call_t call : std::span(response.tool_calls, response.tool_call_count)) {
    // A call without a name can be neither run nor answered, so it goes into neither list.
    if (!call.name || !*call.name) continue;
    call.id = unique_id(turn, *reply, call.id ?: no_id, arena);
    char* name = plain_name(call.name, arena);
    if (!call.id || !name) continue;
    // Must come before the name is replaced: the call runs, and its tool is looked up, under the
    // name that the model used, while later requests repeat the plain one.
    reply->calls.push_back({.call = {call.id, call.name, call.arguments},
                            .def = dovrik_tools_find(call.name),
                            .valid = !call.invalid_json,
                            .cut = call.invalid_json && full});
    call.name = name;
    if (char* arguments = sendable_arguments(reply->calls.back(), call.arguments, arena)) {
      call.arguments = arguments;
      // The length has to follow the replaced text, or the old one would reach beyond its end or
      // cut it short.
      call.arguments_len = strlen(arguments);
    }
    reply->stored.push_back(call);
  }
}

int store(const dovrik_turn_t* turn, const reply_t& reply) {
  // An empty reply adds no message, so continue_or_end() can ask again with the same context.
  if (reply.response.content_len == 0 && reply.stored.empty()) return 0;
  // `echo` and `origin` are kept only for a reply with calls.
  const bool calls = !reply.stored.empty();
  const dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_ASSISTANT,
                                        .content = reply.response.content,
                                        .tool_calls = reply.stored.data(),
                                        .tool_call_count = reply.stored.size(),
                                        .echo = calls ? reply.response.echo : nullptr,
                                        .origin = calls ? reply.response.origin : nullptr};
  const int rc = dovrik_context_add(turn->context, &message);
  dovrik_session_append(turn->context);  // before its calls run; the turn's end tells of failures
  return rc;
}

// The user has read the beginning of a reply that they stopped, and the next prompt may speak of
// it.
void store_stopped(const dovrik_turn_t* turn, std::string text) {
  // For text of nothing but white space the search finds no position, and adding 1 to that gives
  // 0, so everything is erased.
  text.erase(text.find_last_not_of(" \t\r\n") + 1);
  if (text.empty()) return;
  text += "\n\n[stopped by the user]";
  const dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_ASSISTANT, .content = text.c_str()};
  dovrik_context_add(turn->context, &message);
}

// --- A reply without calls: does the turn end? ---

constexpr int length_continues_max = 3;

// The items that the model has not finished, "" when it may stop.
std::string open_items(const dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  // Without tools the model could not work on its items, and the maximum keeps a model that never
  // finishes them from going on for ever.
  const bool may_stop = !config->stop_auto_continue || config->no_tools ||
                        turn->todo_continues >= config->stop_auto_continue_max;
  return may_stop ? "" : dovrik_session_todo_open(turn->session);
}

// An answer that was cut off goes on before anything is made of it, and a turn that has work left
// needs no review.
int continue_or_end(dovrik_turn_t* turn, const dovrik_api_response_t& response) {
  const bool full = response.finish_reason && strcmp(response.finish_reason, "length") == 0;
  // Without any text there is nothing to carry on from, so a reply that spent its limit otherwise
  // falls through to the checks below.
  if (full && response.content_len > 0 && turn->config->max_tokens_auto_continue &&
      turn->length_continues < length_continues_max) {
    turn->length_continues++;
    dovrik_context_add_user(turn->context, DOVRIK_NUDGE_LENGTH);
    return DOVRIK_TURN_GOES_ON;
  }
  turn->stands_apart = response.content_len > 0;
  // Comes before the review, and each nudge counts towards the maximum that open_items() checks.
  if (const std::string items = open_items(turn); !items.empty()) {
    turn->todo_continues++;
    dovrik_context_add_user(turn->context, (DOVRIK_NUDGE_TODO + items).c_str());
    return DOVRIK_TURN_GOES_ON;
  }
  // The first empty reply is asked for again without a word added, the next one is accepted as no
  // answer. The exchange runs only for an empty reply, so one with text does not use up the second
  // chance.
  if (response.content_len == 0 && !std::exchange(turn->asked_again, true))
    return DOVRIK_TURN_GOES_ON;
  turn->work->answer_cut = full;
  if (full) dovrik_turn_info(turn, 1, "The output limit cut the answer off (--max-tokens).");
  // The review decides whether the turn ends, so even a complete answer can lead to another round.
  if (response.content_len > 0) return dovrik_turn_review(turn);
  turn->work->no_answer = true;
  dovrik_turn_info(turn, 0, "The model sent an empty reply.");
  return DOVRIK_TURN_ENDS;
}

// --- Rounds ---

int check_limit(dovrik_turn_t* turn) {
  if (turn->requests < turn->request_limit) return 0;
  // Only a hook that answers exactly 1 prolongs the turn; without a hook the limit is final.
  const auto ask = turn->hooks.on_round_limit;
  if (!ask || ask(turn->requests, turn->hooks.user) != 1) return DOVRIK_ERR_HARNESS_ROUNDS;
  // A limit of 100 grows to 200. The minimum of 1 matters when no positive number is configured:
  // such a turn starts with 100 and then gains one at a time.
  turn->request_limit += std::max(turn->config->max_rounds, 1);
  return 0;
}

// Said once for a window: nothing else shows why files don't fit and every round compacts.
void tell_of_tools(const dovrik_turn_t* turn, size_t bytes) {
  const size_t window = dovrik_context_window(turn->context);
  const auto tokens = static_cast<size_t>(static_cast<double>(bytes) /
                                          dovrik_context_fill(turn->context).bytes_per_token);
  // Shared by all sessions of the process, hence atomic. It holds the last window that was told
  // of, so a change to another window can bring the message again.
  static std::atomic<size_t> told;
  // The exchange must stay last: a small offer or a subagent would otherwise use up the message.
  // With a window of 8000 tokens, 20000 bytes at 4 per token make 5000, which is over half and
  // gets told.
  if (tokens <= window / 2 || turn->session->parent || told.exchange(window) == window) return;
  std::string text = "The descriptions of the tools take " + std::to_string(tokens) +
                     " of the model's " + std::to_string(window) +
                     " tokens, which leaves little room for files and results.";
  if (strcmp(turn->config->tool_schema_mode ?: "", "compact") != 0)
    text +=
        " `dovrik config set tool_schema_mode compact` makes them small from the next start on.";
  dovrik_turn_info(turn, 1, text.c_str());
}

// The model may have changed since the last round, and so may what is known about it.
void look_at_model(dovrik_turn_t* turn, dovrik_arena_t* arena) {
  dovrik_harness_model_caps(turn->config->api, &turn->caps);
  // The offer depends on the capabilities and the measuring on the size of the offer, so the order
  // is fixed. The tools live in the round's arena and are made anew each time.
  turn->tools = dovrik_tool_offer(turn->config, &turn->caps, turn->context, arena);
  const size_t bytes = dovrik_tool_offer_bytes(turn->tools);
  dovrik_compact_measure(turn->context, turn->config, &turn->caps, bytes);
  tell_of_tools(turn, bytes);
}

bool only_suggests(const reply_t& reply) {
  // Needs text as well, since suggestions alone are no answer. It is asked only about replies with
  // calls; for none at all the second condition would hold.
  return reply.response.content_len > 0 &&
         std::all_of(reply.calls.begin(), reply.calls.end(), [](const dovrik_turn_call_t& call) {
           return call.def && strcmp(call.def->name, "suggestion") == 0;
         });
}

int run_calls(dovrik_turn_t* turn, const reply_t& reply) {
  // Others may have worked while the model was thinking: see that before our own changes.
  dovrik_read_paths_look(turn->config->read_paths);
  for (const dovrik_turn_call_t& call : reply.calls)
    dovrik_tool_offer_note_call(turn->config, turn->context, call.def, call.call.arguments);
  // When the calls end the turn or fail, the steps below are left out and the code goes up
  // unchanged.
  if (const int rc = dovrik_turn_run_calls(turn, reply.calls); rc != DOVRIK_TURN_GOES_ON) return rc;
  dovrik_turn_verify(turn);
  dovrik_turn_note_progress(turn);
  dovrik_session_memory_save(turn->config->memory_path, turn->session, turn->config->read_paths);
  // Suggestions beside a text close the turn like an answer without calls, so they go to the
  // review. The plus makes a plain int of the constant, as the other branch is one.
  return only_suggests(reply) ? dovrik_turn_review(turn) : +DOVRIK_TURN_GOES_ON;
}

int run_round(dovrik_turn_t* turn) {
  // Checked first, so that a stop during the last round's calls costs no further request.
  if (dovrik_turn_interrupted(turn)) return DOVRIK_ERR_API_INTERRUPTED;
  if (const int rc = check_limit(turn)) return rc;
  // Everything that a reply points to is released when the round returns. What has to last must be
  // in the context by then.
  const dovrik_arena_scope_t arena;
  if (!arena) return DOVRIK_ERR_CONTEXT_NOMEM;
  look_at_model(turn, arena);
  dovrik_turn_run_change_hook(turn);
  if (const int rc = dovrik_attachments_deliver(turn->attachments, turn->context, &turn->caps))
    return rc;
  dovrik_read_paths_look(turn->config->read_paths);

  // Not before the attachments are in: they need room too.
  reply_t reply = {};
  // An interrupted request may have brought part of an answer, which is kept for the next prompt.
  // Other failures store nothing.
  if (const int rc = dovrik_turn_ask_fitting(turn, arena, &reply.response);
      rc != DOVRIK_TURN_GOES_ON) {
    if (rc == DOVRIK_ERR_API_INTERRUPTED) store_stopped(turn, reply.response.content ?: "");
    return rc;
  }
  // Reached only when a request got through; after a failure the files' changes are not marked as
  // told.
  dovrik_read_paths_note_told(turn->config->read_paths);
  if (turn->hooks.on_response) turn->hooks.on_response();
  read_calls(turn, arena, &reply);
  // If the reply cannot be stored, none of its calls run, as their results would answer calls that
  // the context does not have.
  if (const int rc = store(turn, reply)) return rc;
  return reply.calls.empty() ? continue_or_end(turn, reply.response) : run_calls(turn, reply);
}

void begin(dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  // A context that already has a system prompt keeps it, even if the configured one differs.
  if (!dovrik_context_system(turn->context))
    dovrik_context_set_system(turn->context, config->system_prompt);
  const size_t last = dovrik_context_message_count(turn->context) - 1;
  const dovrik_api_message_t* question = dovrik_context_message(turn->context, last);
  // Remembered only if the turn starts with a user message. The summary of old messages quotes
  // this one as the request being worked on, so the index must be set before anything is
  // compacted.
  if (question && question->role == DOVRIK_API_ROLE_USER) turn->compactor->prompt = last;
  dovrik_turn_note_objective(turn);
  turn->request_limit = config->max_rounds > 0 ? config->max_rounds : 100;
}

// Interrupts and aborts are the user's own doing and need no report.
void report_error(const dovrik_turn_t* turn, int rc) {
  // Codes above -1000 are left out too: success, and small negative ones such as -EINVAL.
  if (rc > -1000 || rc == DOVRIK_ERR_API_INTERRUPTED || rc == DOVRIK_ERR_HARNESS_ABORTED) return;
  std::string text;
  if (rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW) text = dovrik_turn_overflow_text(turn);
  // Only the server knows whether a limit ends within the minute or the day.
  if (rc == DOVRIK_ERR_API_RATELIMIT || rc == DOVRIK_ERR_API_QUOTA_EXHAUSTED)
    text = dovrik_api_last_words();
  // The hook gets null when there is nothing to add to the code itself.
  if (turn->hooks.on_error)
    turn->hooks.on_error(rc, text.empty() ? nullptr : text.c_str(), turn->hooks.user);
}

}  // namespace

int dovrik_harness_run(dovrik_session_t* session, dovrik_harness_config_t* config,
                       const dovrik_harness_hooks_t* hooks) {
  // Checked before joining the queue, so that this early return has nothing to leave.
  if (!session || !session->context || !config || !config->api) return -EINVAL;
  dovrik_turn_work_t work;
  session->agent = dovrik_agentq_join(session->events, "coordinator");
  const int rc = dovrik_turn_run(session, config, hooks, &work);
  // Takes the number out and sets the field to 0 in one step, so the session does not keep an
  // agent that has left.
  dovrik_agentq_leave(session->events, std::exchange(session->agent, 0));
  return rc;
}

int dovrik_turn_run(dovrik_session_t* session, dovrik_harness_config_t* config,
                    const dovrik_harness_hooks_t* hooks, dovrik_turn_work_t* work) {
  // Lasts for the whole turn and holds the attachment queue, which has to outlive the arenas of
  // the single rounds.
  const dovrik_arena_scope_t arena;
  if (!arena) return DOVRIK_ERR_CONTEXT_NOMEM;
  dovrik_compactor_t compactor(session, config);
  // The interrupt flag is that of the topmost session, so one stop reaches a subagent's turn as
  // well.
  dovrik_turn_t turn = {.session = session,
                        .config = config,
                        .context = session->context,
                        .hooks = {},
                        .interrupt = &dovrik_session_top(session)->interrupt,
                        .work = work,
                        .compactor = &compactor};
  // Points to a local variable. Every return below this line must come after the pointer is
  // cleared again.
  session->turn = &turn;
  // Without hooks from the caller, the presenter's are used. They are copied, so the caller's
  // struct need not last.
  turn.hooks = hooks ? *hooks : dovrik_turn_presenter_hooks(&turn);
  turn.attachments = dovrik_harness_attach_queue_new(arena);
  const dovrik_interrupt_scope_t bound(turn.interrupt);
  // Sets the request limit, which is zero until then and would stop the first round.
  begin(&turn);

  int rc;
  do rc = run_round(&turn);
  while (rc == DOVRIK_TURN_GOES_ON);

  // Only a turn that ended well is tidied up, and while the session still points to it.
  if (rc == 0) dovrik_turn_tidy_up(&turn);
  session->turn = nullptr;
  // Counts the requests that were made, which need not equal the passes through the loop.
  work->rounds = turn.requests;
  // What was attached before the user stopped the turn goes along with the next prompt.
  dovrik_attachments_deliver(turn.attachments, turn.context, &turn.caps);
  // Only after the delivery above, which still needs the queue; its result is ignored because the
  // turn already has its code.
  dovrik_harness_attach_queue_clear(turn.attachments);
  report_error(&turn, rc);
  // The last hook to be called, after any error report, and with the same code that is returned,
  // whether the turn succeeded or not.
  if (turn.hooks.on_turn_end) turn.hooks.on_turn_end(rc, turn.hooks.user);
  return rc;
}
