/*
 * Sends one request of a turn and brings the answer back. dovrik_turn_ask first updates the inbox
 * and the stored conversation, then exports the messages into the round's arena, where notes,
 * replaced attachments and reminders change only the copy. While the reply streams in, the
 * callbacks pass it to the turn's hooks and record the first token's time, the bytes shown and
 * whether a hook aborted. Afterwards usage is counted for failures too, but the inbox is emptied
 * and the context's upkeep brought up to date only after a success.
 */
#include "agent/turn_request.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <span>
#include <string>

#include "agent/tool_offer.h"
#include "agent/turn_output.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/time.h"
#include "net/http.h"
#include "state/context.h"
#include "state/rollout.h"
#include "state/session.h"
#include "state/shared_memory.h"
#include "text/excerpt.h"
#include "tools/files/read_paths.h"
#include "tools/tool_registry.h"

namespace {

using messages_t = std::span<dovrik_api_message_t>;

// --- Reminders: what the model should know now, never stored with the conversation ---

// What does not fit a small share of the room waits for the next round.
void fetch_messages(dovrik_turn_t* turn) {
  // With a room of 80,000 the limit is 10,000. It is checked before each message is taken, so the
  // last one may carry the inbox past it; the excerpt bounds by how much.
  const size_t max = dovrik_context_fill(turn->context).room / 8;  // bytes
  dovrik_agentq_event_t event;
  while (turn->inbox.size() < max &&
         dovrik_agentq_pop(turn->session->events, turn->session->agent, &event) == 0) {
    std::string text = dovrik_excerpt(event.payload ?: "", max);
    // Each message has to stay one line, since the reminders form a list with one entry per line.
    std::replace(text.begin(), text.end(), '\n', ' ');
    turn->inbox += "\n- Message from another agent: " + text;
    dovrik_agentq_event_free(&event);
  }
}

std::string reminders(const dovrik_turn_t* turn) {
  // Every entry begins with a line break, those in the inbox included, so they can follow the
  // "[reminder]" heading directly, and an empty string means that there is nothing to say.
  std::string text = turn->inbox;
  const auto remind = [&text](const std::string& line) { text += "\n- " + line; };
  if (turn->config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN)
    remind("Plan mode is on: only read-only tools run. Change nothing.");
  const dovrik_read_paths_t* read = turn->config->read_paths;
  if (const std::string names = dovrik_read_paths_changed(read, false); !names.empty())
    remind("Changed since you saw them, read them again before you rely on them: " + names);
  if (const std::string names = dovrik_read_paths_changed(read, true); !names.empty())
    remind("Changed while a command ran, by it or by somebody else: " + names);
  if (!turn->cut_results.empty())
    remind("The last results of these tools were cut: " + turn->cut_results);
  return text;
}

// Reminders go to the end of the last message: the beginning of the request stays as it was, which
// servers cache, and some refuse a further message after a tool's result.
void add_reminders(const dovrik_turn_t* turn, dovrik_api_message_t* last, dovrik_arena_t* arena) {
  const std::string lines = reminders(turn);
  // Text added to an assistant message would read as the model's own words.
  if (lines.empty() || last->role == DOVRIK_API_ROLE_ASSISTANT) return;
  // The content "hi" with one reminder becomes "hi", a blank line, "[reminder]" and the entry on a
  // line of its own. Without memory the request goes out with no reminder.
  const char* text = dovrik_arena_sprintf(arena, "%s%s[reminder]%s", last->content ?: "",
                                          last->content ? "\n\n" : "", lines.c_str());
  if (!text) return;
  if (last->part_count == 0) {
    last->content = text;
    return;
  }
  // The present array has no room for one more part, so a larger one takes its place in the
  // exported message.
  auto* parts = dovrik_arena_array<dovrik_api_part_t>(arena, last->part_count + 1);
  if (!parts) return;
  std::copy_n(last->parts, last->part_count, parts);
  parts[last->part_count++] = {.kind = DOVRIK_API_PART_TEXT, .text = text};
  last->parts = parts;
}

// A note is a message of its own, so that the user's is what they wrote; the API client joins what
// follows each other in one voice. Without memory the messages stay as they are.
messages_t write_out_notes(messages_t messages, dovrik_arena_t* arena) {
  const auto notes = std::count_if(messages.begin(), messages.end(),
                                   [](const auto& message) { return message.note != nullptr; });
  // Three messages, one of them with a note, need four places. Null covers both cases that leave
  // the messages alone: no notes, and no memory.
  auto* all = notes == 0 ? nullptr
                         : dovrik_arena_array<dovrik_api_message_t>(
                               arena, messages.size() + static_cast<size_t>(notes));
  if (!all) return messages;
  size_t count = 0;
  for (const dovrik_api_message_t& message : messages) {
    // The note goes right before the message that carries it.
    if (message.note) all[count++] = {.role = DOVRIK_API_ROLE_USER, .content = message.note};
    all[count++] = message;
  }
  return {all, count};
}

// --- The request ---

// Images and documents that the present model cannot take would make every request fail.
void omit_foreign_parts(const dovrik_turn_t* turn, messages_t messages) {
  // Walking backwards, this stays true only until the last assistant message, so "new" means
  // whatever came after it. With image A, an answer, then image B, omits_new_media replaces B,
  // while A stays if the model takes images.
  bool omits_all = turn->omits_new_media;
  for (size_t at = messages.size(); at-- > 0;) {
    const dovrik_api_message_t& message = messages[at];
    omits_all &= message.role != DOVRIK_API_ROLE_ASSISTANT;
    for (size_t i = 0; i < message.part_count; i++) {
      auto& part = const_cast<dovrik_api_part_t&>(message.parts[i]);  // in the arena of the round
      if (part.kind != DOVRIK_API_PART_TEXT &&
          (omits_all || !dovrik_api_caps_take_part(&turn->caps, part.kind)))
        part = {.kind = DOVRIK_API_PART_TEXT, .text = "[attachment omitted]"};
    }
  }
}

void fit_to_model(const dovrik_turn_t* turn, messages_t messages) {
  omit_foreign_parts(turn, messages);
  // Only the exported copy gets the other role, so the stored conversation still suits a model
  // without it.
  if (turn->caps.uses_developer_role)
    for (dovrik_api_message_t& message : messages)
      if (message.role == DOVRIK_API_ROLE_SYSTEM) message.role = DOVRIK_API_ROLE_DEVELOPER;
}

// Kept apart because only the text's size can be set against a count of tokens; callers pass 0 for
// the text once there is media.
struct request_size_t {
  size_t text = 0, media = 0;
};

size_t length(const char* text) {
  return text ? strlen(text) : 0;
}

// Adds up the raw strings. JSON syntax and escaping are not in it, so the real body is larger,
// which is why dovrik_turn_ask measures exactly well before the limit.
request_size_t measure(const dovrik_api_request_t& request) {
  request_size_t size;
  for (const auto& message : std::span(request.messages, request.message_count)) {
    size.text += length(message.content) + length(message.echo);
    for (const auto& call : std::span(message.tool_calls, message.tool_call_count))
      size.text += length(call.name) + call.arguments_len + length(call.echo);
    for (const auto& part : std::span(message.parts, message.part_count))
      (part.kind == DOVRIK_API_PART_TEXT ? size.text : size.media) +=
          length(part.text) + length(part.url) + length(part.file_id);
  }
  size.text += dovrik_tool_offer_bytes({request.tools, request.tool_count});
  return size;
}

// --- The answer ---

void note_first_token(dovrik_turn_t* turn) {
  // A negative value means that nothing has arrived yet; only the first delta, of reasoning or
  // content, sets the time.
  if (turn->first_token_ms < 0) turn->first_token_ms = dovrik_time_now_ms() - turn->started_ms;
}

int hand_out(dovrik_turn_t* turn, int (*hook)(const char*, void*), const char* text) {
  if (!hook || !text || !*text) return 0;
  const int rc = hook(text, turn->hooks.user);
  // The flag stays set, so turn_code reports the abort whatever code the client makes of the
  // stopped stream. Positive results of a hook count as 0.
  turn->aborted |= rc < 0;
  return rc < 0 ? rc : 0;
}

int on_content(const char* delta, const dovrik_api_response_t*, void* user) {
  auto* turn = static_cast<dovrik_turn_t*>(user);
  note_first_token(turn);
  // Separates this answer from text before it. The two bytes are counted first, so the gap comes
  // once per attempt, and a rewind takes it back along with the rest.
  if (turn->stands_apart && turn->content_shown == 0) {
    constexpr char gap[] = "\n\n";
    turn->content_shown += strlen(gap);
    if (const int rc = hand_out(turn, turn->hooks.on_content, gap)) return rc;
  }
  turn->content_shown += strlen(delta);
  return hand_out(turn, turn->hooks.on_content, delta);
}

int on_reasoning(const char* delta, const dovrik_api_response_t*, void* user) {
  auto* turn = static_cast<dovrik_turn_t*>(user);
  note_first_token(turn);
  return hand_out(turn, turn->hooks.on_reasoning, delta);
}

void on_restart(const dovrik_api_response_t*, void* user) {
  dovrik_turn_rewind_output(static_cast<dovrik_turn_t*>(user));
}

// What the client does not hand out by itself: some whole replies, and refusals.
void hand_out_rest(dovrik_turn_t* turn, dovrik_api_response_t* response) {
  // No first token means that no delta came, so the whole reply is handed out here, reasoning
  // first. The usage is already counted by then, so the time that this sets does not pass for a
  // streamed one.
  if (turn->first_token_ms < 0) {
    on_reasoning(response->reasoning ?: "", response, turn);
    on_content(response->content ?: "", response, turn);
  }
  // A refusal takes the place of the content only when there is none, and from here on it counts
  // as the answer.
  if (response->content_len > 0 || response->refusal_len == 0) return;
  response->content = response->refusal;
  response->content_len = response->refusal_len;
  on_content(response->content, response, turn);
}

// Blank lines, which some models write before their calls, are no answer, and servers refuse
// messages of nothing else.
void drop_blank_text(dovrik_api_response_t* response) {
  // strspn gives the position of the first character that is not blank. For two line breaks that
  // is 2, the terminator, and the text goes; for a line break and "Hi" it is 1, and the text stays
  // whole, line break included.
  if (response->content && response->content[strspn(response->content, " \t\r\n")]) return;
  response->content = nullptr;
  response->content_len = 0;
}

void count_usage(dovrik_turn_t* turn, const dovrik_api_response_t& reply, int rc, bool streamed,
                 size_t request_bytes) {
  const dovrik_context_usage_t usage = {
      .tokens_in = reply.prompt_tokens,
      .tokens_out = reply.completion_tokens,
      .tokens_reasoning = reply.reasoning_tokens,
      .tokens_cached = reply.cached_tokens,
      .reported = rc == 0 && (reply.prompt_tokens > 0 || reply.completion_tokens > 0),
      .request_bytes = request_bytes,
      .streamed = streamed,
      .failed = rc != 0,
      .first_token_ms = streamed ? turn->first_token_ms : -1,
      .total_ms = dovrik_time_now_ms() - turn->started_ms};
  dovrik_context_add_usage(turn->context, &usage);
}

// Some servers drop the beginning of what their window can't hold, and answer as if nothing were.
void tell_of_dropped_text(const dovrik_turn_t* turn, const dovrik_api_response_t& reply,
                          size_t request_bytes) {
  constexpr int measurable_tokens = 1000;
  const size_t read = static_cast<size_t>(reply.prompt_tokens) + reply.cached_tokens;
  static std::atomic<bool> told;
  // The order matters. The first test also keeps the division from a zero divisor, and told is set
  // last, so only a real case uses up the one warning per process. A request of 400,000 bytes read
  // as 4,000 tokens makes 100 bytes per token; a size of 0, given for requests with media, never
  // warns.
  if (reply.prompt_tokens < measurable_tokens || request_bytes / read < DOVRIK_CONTEXT_MOST_BYTES ||
      told.exchange(true))
    return;
  dovrik_turn_info(turn, 1,
                   ("The server read only " + std::to_string(read) + " tokens of a request of " +
                    std::to_string(request_bytes) +
                    " bytes: its window is small, and it drops the beginning without a word. Give "
                    "the model a larger context there (Ollama: OLLAMA_CONTEXT_LENGTH).")
                       .c_str());
}

void log_reply(const char* model, const dovrik_api_response_t& reply, int rc,
               dovrik_arena_t* arena) {
  // The finish reason comes from the server and is escaped here to keep the event valid JSON; the
  // model's name arrives escaped from dovrik_turn_chat.
  const char* finish = dovrik_json_arena_escape(arena, reply.finish_reason);
  dovrik_rollout_event("api_response",
                       dovrik_arena_sprintf(arena, "\"rc\":%d,\"finish\":\"%s\"", rc, finish));
  if (rc != 0) return;
  dovrik_rollout_event(
      "api_round",
      dovrik_arena_sprintf(arena,
                           "\"model\":\"%s\",\"in\":%d,\"out\":%d,\"reasoning\":%d,\"cached\":%d",
                           model, reply.prompt_tokens, reply.completion_tokens,
                           reply.reasoning_tokens, reply.cached_tokens));
}

// Fills the request from the conversation and the turn's settings. False without memory.
bool prepare(const dovrik_turn_t* turn, dovrik_arena_t* arena, dovrik_api_request_t* request) {
  size_t count;
  dovrik_api_message_t* stored = dovrik_context_export_messages(turn->context, arena, &count);
  if (!stored) return false;
  // Notes are written out first, as that may move the messages to a new array; the later steps
  // must work on the one that is sent. The conversation must hold at least one message, since
  // back() needs one.
  const messages_t messages = write_out_notes({stored, count}, arena);
  fit_to_model(turn, messages);
  add_reminders(turn, &messages.back(), arena);
  request->messages = messages.data();
  request->message_count = messages.size();
  request->tools = turn->tools.data();
  request->tool_count = turn->tools.size();
  request->on_restart = on_restart;
  dovrik_turn_request_options(turn->config, turn->caps, request);
  return true;
}

// What changes from run to run stays out of the system prompt, and what was told stays where it was
// told: so requests begin as the last ones did.
void tell_facts(const dovrik_turn_t* turn) {
  const char* facts = turn->config->run_facts;
  if (!facts || !*facts || dovrik_context_has_note(turn->context, facts)) return;
  // Searches from the end, so the facts go with the latest user message and everything before it
  // remains as it was sent.
  for (size_t i = dovrik_context_message_count(turn->context); i-- > 0;) {
    const dovrik_api_message_t* message = dovrik_context_message(turn->context, i);
    if (message->role != DOVRIK_API_ROLE_USER) continue;
    dovrik_api_message_t with_facts = *message;
    with_facts.note = facts;
    dovrik_context_replace(turn->context, i, &with_facts);
    return;
  }
}

int turn_code(const dovrik_turn_t* turn, int rc) {
  // An abort by a hook comes first, then an interruption, which may show in the client's code or
  // only in the turn's flag. Only then does the client's own code count.
  if (turn->aborted) return DOVRIK_ERR_HARNESS_ABORTED;
  const bool stopped = rc == -EINTR || rc == DOVRIK_ERR_HTTP_INTERRUPTED;
  return stopped || dovrik_turn_interrupted(turn) ? DOVRIK_ERR_API_INTERRUPTED : rc;
}

}  // namespace

void dovrik_turn_request_options(const dovrik_harness_config_t* config,
                                 const dovrik_api_caps_t& caps, dovrik_api_request_t* request) {
  // NAN marks the temperature as not set, for models that do not accept one.
  request->temperature = caps.supports_temperature ? config->temperature : NAN;
  request->seed = -1;
  (caps.uses_max_completion_tokens ? request->max_completion_tokens : request->max_tokens) =
      config->max_tokens;
  if (caps.supports_reasoning_effort) request->reasoning_effort = config->reasoning_effort;
  request->omit_tool_choice = !caps.supports_tool_choice;
  request->no_stream = config->no_stream;
  request->no_stream_options = !caps.supports_stream_usage;
}

// Needs no turn, only a configuration and callbacks. The reply is logged even after a failure, so
// response must be readable then too.
int dovrik_turn_chat(const dovrik_api_config_t* api, const dovrik_api_request_t* request,
                     dovrik_arena_t* arena, dovrik_api_delta_fn on_content,
                     dovrik_api_delta_fn on_reasoning, void* user,
                     dovrik_api_response_t* response) {
  const char* model = dovrik_json_arena_escape(arena, api->model);
  dovrik_rollout_event("api_request",
                       dovrik_arena_sprintf(arena, "\"model\":\"%s\",\"messages\":%zu", model,
                                            request->message_count));
  const int rc = dovrik_api_chat(api, request, arena, on_content, on_reasoning, user, response);
  log_reply(model, *response, rc, arena);
  return rc;
}

int dovrik_turn_ask(dovrik_turn_t* turn, size_t body_limit, dovrik_arena_t* arena,
                    dovrik_api_response_t* response) {
  dovrik_api_request_t request = {};
  // Both steps come before prepare: it builds the reminders from the inbox and exports the
  // conversation with the facts in it.
  fetch_messages(turn);
  tell_facts(turn);
  if (!prepare(turn, arena, &request)) return DOVRIK_ERR_CONTEXT_NOMEM;
  const request_size_t size = measure(request);
  constexpr size_t slow_upload = 256 << 10;
  if (const auto progress = turn->hooks.on_tool_progress) {
    const size_t total = size.text + size.media;
    // Up to 262,144 bytes, progress is reported once, as complete.
    if (total > slow_upload) {
      request.progress = progress;
      request.progress_user = turn->hooks.user;
    } else {  // sent in no time; following it would only keep it from the worker pool
      progress(total, total, turn->hooks.user);
    }
  }

  // The owner's settings may change between rounds, for instance to another model.
  dovrik_api_config_t api = *turn->config->api;
  api.cancel_flag = turn->interrupt;
  size_t body;  // to measure it is to build it
  // With a limit of 32 MiB, a raw size up to 16 MiB skips the costly exact measurement. If
  // measuring fails, the request is sent all the same.
  if (size.text + size.media > body_limit / 2 &&
      dovrik_api_request_body_size(&api, &request, arena, &body) == 0 && body > body_limit)
    return DOVRIK_ERR_API_BODY_TOO_LARGE;
  turn->has_media = size.media > 0;
  dovrik_turn_mark_output(turn);
  // Has to be reset before the call, as the callbacks and hand_out_rest tell by it whether
  // anything has arrived.
  turn->first_token_ms = -1;
  turn->started_ms = dovrik_time_now_ms();
  const int rc = dovrik_turn_chat(&api, &request, arena, on_content, on_reasoning, turn, response);
  count_usage(turn, *response, rc, !request.no_stream, size.media > 0 ? 0 : size.text);
  if (rc != 0) return turn_code(turn, rc);
  tell_of_dropped_text(turn, *response, size.media > 0 ? 0 : size.text);
  turn->requests++;
  dovrik_context_upkeep(turn->context)->answered_fixed = dovrik_context_fill(turn->context).fixed;
  dovrik_context_upkeep(turn->context)->answered_here = true;
  // Only an answered request has delivered these messages; after a failure they stay for the next
  // attempt.
  turn->inbox.clear();
  dovrik_context_set_model(turn->context, api.model);
  hand_out_rest(turn, response);
  // Cleared only after hand_out_rest, whose on_content may still have to write the gap.
  turn->stands_apart = false;
  drop_blank_text(response);
  // A hook can also abort while hand_out_rest runs, after the client has reported success.
  return turn->aborted ? DOVRIK_ERR_HARNESS_ABORTED : 0;
}
