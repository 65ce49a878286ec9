/*
 * Sends one chat request in the dialect that the configuration selects and fills a response from a
 * streamed or a whole reply. dovrik_api_chat checks the message parts, gathers its state in a
 * round_t and gives dovrik_api_exchange callbacks that get it back as their user pointer.
 * begin_attempt clears what an earlier attempt left. Streamed bytes pass through on_chunk, the
 * parser and on_event to take_event, which hands out new text, and end_stream judges the result;
 * end_whole reads a reply that isn't streamed. After a refusal on_refusal may supply a changed
 * body.
 */
#include "api/api.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "api/api_capability.h"
#include "api/api_dialect.h"
#include "api/api_exchange.h"
#include "api/api_fit.h"
#include "api/api_mend.h"
#include "api/api_peer.h"
#include "api/stream.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/strutils.h"
#include "net/http.h"
#include "term/output.h"

namespace {

const dovrik_api_dialect_t* dialect_of(const dovrik_api_config_t* config) {
  return config->api_mode == 1 ? &dovrik_api_responses_dialect : &dovrik_api_completions_dialect;
}

// --- Checks before anything is sent ---

bool starts_with_any(const char* url, std::initializer_list<const char*> schemes) {
  for (const char* scheme : schemes)
    if (url && dovrik_startswith(url, scheme)) return true;
  return false;
}

// Looks at the form alone. Empty text passes but null doesn't, audio has to come inline as a data
// URL, and a kind not named here is refused.
bool can_send(const dovrik_api_part_t& part) {
  switch (part.kind) {
    case DOVRIK_API_PART_TEXT:
      return part.text != nullptr;
    case DOVRIK_API_PART_FILE_ID:
      return part.file_id && *part.file_id;
    case DOVRIK_API_PART_INPUT_AUDIO:
      return starts_with_any(part.url, {"data:"});
    case DOVRIK_API_PART_IMAGE_URL:
    case DOVRIK_API_PART_FILE_DATA:
      return starts_with_any(part.url, {"data:", "https://", "http://"});
    default:
      return false;
  }
}

// Stops at the first part that fails. Messages without parts are passed over, so a request of
// plain text gives true.
template <class Check>
bool all_parts(const dovrik_api_request_t* request, Check check) {
  for (size_t i = 0; i < request->message_count; i++) {
    const dovrik_api_message_t& message = request->messages[i];
    for (size_t k = 0; message.parts && k < message.part_count; k++)
      if (!check(message, message.parts[k])) return false;
  }
  return true;
}

int dovrik_api_check_parts(const dovrik_api_request_t* request) {
  // Parts belong to user messages and take the place of content, so a message with both is
  // refused.
  const bool ok = all_parts(request, [](const auto& message, const auto& part) {
    return message.role == DOVRIK_API_ROLE_USER && !message.content && can_send(part);
  });
  return ok ? 0 : DOVRIK_ERR_API_MULTIPART;
}

int dovrik_api_check_modality(const dovrik_api_config_t* config,
                              const dovrik_api_request_t* request) {
  const dovrik_api_caps_t caps = dovrik_api_caps_now(config->model);
  const bool ok = all_parts(request, [&caps](const auto&, const auto& part) {
    return dovrik_api_caps_take_part(&caps, part.kind);
  });
  return ok ? 0 : DOVRIK_ERR_API_MODALITY;
}

// --- One round ---

// An event that outlives the parser's callback.
struct kept_event_t {
  std::string name, data;

  explicit kept_event_t(const dovrik_stream_event_t& event)
      : name(event.name ?: ""), data(event.data, event.length) {}
  // Points into this object's strings, so it must not outlive them or be used after they change.
  dovrik_stream_event_t view() const {
    return {name.empty() ? nullptr : name.c_str(), data.c_str(), data.size()};
  }
};

// The state of one dovrik_api_chat call. request, peer, widened and added_tools carry over from
// one attempt to the next, while the fields from parser on are renewed by begin_attempt. request
// may point at widened in the same object, so a round_t must not be copied or moved.
struct round_t {
  const dovrik_api_config_t* config;
  const dovrik_api_dialect_t* dialect;
  const dovrik_api_request_t* request;
  std::string peer;
  dovrik_arena_t* arena;
  dovrik_api_delta_fn on_content, on_reasoning;
  void* user;
  dovrik_api_response_t* response;
  dovrik_api_request_t widened{};  // the request with tools that the model called unasked
  int added_tools{};

  dovrik_arena_t* scratch;  // of one attempt
  dovrik_stream_t* parser{};
  bool readable{};                       // anything that came was part of a reply
  bool done{};                           // the reply said that it is complete
  bool gaps{};                           // an event could not be read
  dovrik_api_reply_t failure{};          // reported inside the stream
  std::optional<kept_event_t> halved{};  // waits for the rest of its last character
};

int deliver(const round_t* round, dovrik_api_delta_fn callback, const char* text, size_t from,
            size_t len) {
  // With 5 bytes handed out before and 8 there now, the callback gets the last 3. No callback or
  // nothing new counts as success; otherwise the callback's own result is returned.
  if (!callback || len <= from) return 0;
  return callback(text + from, round->response, round->user);
}

int keep_failure(round_t* round, const dovrik_stream_event_t* event) {
  // The event is a report with an error in it, or the bare error.
  const std::string text = dovrik_api_mend_json({event->data, event->length});
  // The mended text is tried as it stands and then wrapped, so {"message":"busy"} is tried again
  // as {"error":{"message":"busy"}}.
  for (const std::string& report : {text, "{\"error\":" + text + "}"}) {
    dovrik_json_t* root;
    if (dovrik_json_parse(report, round->scratch, &root) == 0 &&
        dovrik_api_reply_error(root, round->scratch, &round->failure) != 0)
      return DOVRIK_ERR_HTTP_STATUS;
  }
  // Neither form gave an error, so the raw event becomes the body of a status 500. It is copied
  // because the event ends with the callback.
  const char* copy = dovrik_arena_strdup(round->scratch, event->data);
  round->failure = {500, 0, "", copy ? copy : "", copy ? event->length : 0};
  return DOVRIK_ERR_HTTP_STATUS;
}

// As the dialect's add_event, for one that it could not parse.
int add_mended(round_t* round, const dovrik_stream_event_t* event) {
  const std::string text = dovrik_api_mend_json({event->data, event->length});
  const dovrik_stream_event_t mended = {event->name, text.c_str(), text.size()};
  // What stays invalid after mending is marked as a gap but still goes to the dialect. A gap later
  // makes end_stream reject a reply with tool calls, while plain text gets through with a warning.
  round->gaps |= !dovrik_json_is_valid({mended.data, mended.length});
  return round->dialect->add_event(&mended, round->arena, round->response);
}

// Has the reply asked for again, as after an error of the server.
int blame_server(round_t* round, dovrik_api_reply_t* reply, const char* what, const char* detail) {
  const char* body =
      dovrik_arena_sprintf(round->scratch, R"({"error":{"message":"%s%s"}})", what, detail);
  *reply = {500, 0, "application/json", body ? body : "", body ? strlen(body) : 0};
  return DOVRIK_ERR_HTTP_STATUS;
}

// A reply that ends in good order may still say that it was broken off.
int judge_finish(round_t* round, dovrik_api_reply_t* reply) {
  char*& reason = round->response->finish_reason;
  const auto is_any = [&reason](std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(),
                       [&reason](const char* name) { return strcasecmp(reason, name) == 0; });
  };
  if (!reason) return 0;
  if (is_any({"error", "insufficient_system_resource", "abort", "cancelled", "network_error"}))
    return blame_server(round, reply, "the reply was broken off, finish reason: ", reason);
  // A reply cut at its token limit gets one name, so MAX_TOKENS too reaches the caller as length.
  if (is_any({"model_length", "max_tokens"})) reason = dovrik_arena_strdup(round->arena, "length");
  return is_any({"content_filter", "sensitive"}) ? int(DOVRIK_ERR_API_FILTERED) : 0;
}

// Some models never end.
bool is_too_long(const dovrik_api_response_t& reply) {
  // Measures all that has been gathered, not the latest event, so many small events reach the
  // limit as surely as a large one.
  size_t bytes = reply.content_len + reply.reasoning_len + reply.refusal_len + reply.sent_along_len;
  for (const auto& call : std::span(reply.tool_calls, reply.tool_call_count))
    bytes += call.arguments_len;
  return bytes > DOVRIK_API_MOST_REPLY;
}

// Adds an event to the reply and hands out what is new. Negative ends the stream.
int take_event(round_t* round, const dovrik_stream_event_t* event, bool may_wait) {
  dovrik_api_response_t* response = round->response;
  const size_t content = response->content_len, reasoning = response->reasoning_len;
  int rc = round->dialect->add_event(event, round->arena, response);
  // Only data that begins like a JSON object is mended. Other unreadable data is passed over, but
  // a stream with nothing else in it ends as DOVRIK_ERR_API_PARSE.
  if (rc == DOVRIK_ERR_API_PARSE && *event->data == '{') {
    // The next event may bring the other half, so this one is put aside before it counts as
    // readable. With may_wait false it is mended at once.
    if (may_wait && dovrik_api_ends_in_half({event->data, event->length})) {
      round->halved.emplace(*event);
      return 0;
    }
    rc = add_mended(round, event);
  }
  if (rc == DOVRIK_ERR_HTTP_STATUS) return keep_failure(round, event);
  if (is_too_long(*response)) return DOVRIK_ERR_HTTP_TOO_LARGE;
  // A parse error doesn't end the stream: its code is dropped here and the next event gets its
  // turn.
  round->readable |= rc != DOVRIK_ERR_API_PARSE;
  round->done |= rc == 1;
  if (deliver(round, round->on_reasoning, response->reasoning, reasoning, response->reasoning_len) <
      0)
    return DOVRIK_ERR_STREAM_ABORTED;
  return deliver(round, round->on_content, response->content, content, response->content_len);
}

int take_halved(round_t* round) {
  // The slot is emptied before the event is handled, and false keeps the event from being put
  // aside again.
  const std::optional<kept_event_t> kept = std::exchange(round->halved, {});
  if (!kept) return 0;
  const dovrik_stream_event_t event = kept->view();
  return take_event(round, &event, false);
}

int on_event(const dovrik_stream_event_t* event, void* user) {
  round_t* round = static_cast<round_t*>(user);
  if (!round->halved) return take_event(round, event, true);
  kept_event_t next(*event);
  // Has to come before next.view and take_halved, which read the strings it changes. The events
  // are then taken in the order they came, and the second may wait in its turn.
  dovrik_api_join_halves(&round->halved->data, &next.data);
  const dovrik_stream_event_t joined = next.view();
  const int rc = take_halved(round);
  return rc < 0 ? rc : take_event(round, &joined, true);
}

int begin_attempt(void* user) {
  round_t* round = static_cast<round_t*>(user);
  dovrik_api_response_t* response = round->response;
  // Told before the response is cleared, so the listener can still see the text that is being
  // withdrawn.
  if (round->request->on_restart && (response->content_len || response->reasoning_len))
    round->request->on_restart(response, round->user);
  *response = {};
  round->readable = round->done = round->gaps = false;
  round->failure = {};
  round->halved.reset();
  // The old parser and the text of an old failure lie in scratch, so the failure is cleared before
  // this and the new parser made after it. The caller's arena isn't reset between attempts.
  dovrik_arena_reset(round->scratch);
  round->parser = dovrik_stream_new(round->scratch, on_event, round, round->config->stream_line_max,
                                    round->config->stream_event_max);
  return round->parser ? 0 : DOVRIK_ERR_API_REQUEST;
}

int on_chunk(const void* data, size_t len, void* user) {
  const round_t* round = static_cast<round_t*>(user);
  const int rc = dovrik_stream_feed(round->parser, static_cast<const char*>(data), len);
  // 1 once the reply has said that it is complete, 0 while more may come. Errors other than an
  // abort become an interruption here, and end_stream works out the cause from the round.
  if (rc == 0) return round->done;
  return rc == DOVRIK_ERR_STREAM_ABORTED ? rc : DOVRIK_ERR_HTTP_INTERRUPTED;
}

// A call with a piece missing may well be valid, and do something else. An end mark alone says
// little: servers also send it behind a reply that broke off.
bool may_lack_arguments(const round_t* round) {
  const dovrik_api_tool_call_t* calls = round->response->tool_calls;
  const size_t count = round->response->tool_call_count;
  if (count > 0 && (round->gaps || dovrik_stream_oversize_dropped(round->parser))) return true;
  // A finish reason is enough, but an end mark counts only where the dialect has open_finish.
  // Without either, a named call with null arguments is taken as broken off.
  const bool ended = round->response->finish_reason || (round->done && round->dialect->open_finish);
  return !ended && std::any_of(calls, calls + count,
                               [](const auto& call) { return call.name && !call.arguments; });
}

int end_stream(int rc, dovrik_api_reply_t* reply, void* user) {
  round_t* round = static_cast<round_t*>(user);
  // on_chunk doesn't pass on DOVRIK_ERR_HTTP_TOO_LARGE, so the size is measured again to return
  // the right code.
  if (is_too_long(*round->response)) return DOVRIK_ERR_HTTP_TOO_LARGE;
  // The last event may lack the line that completes it.
  if (rc == 0) rc = on_chunk("\n\n", 2, user);
  // No event will follow to complete one put aside, so it is taken as it is. A positive code for
  // done becomes 0.
  if (rc >= 0) rc = take_halved(round) < 0 ? DOVRIK_ERR_STREAM_ABORTED : 0;
  if (dovrik_stream_oversize_dropped(round->parser))
    dovrik_out_printf(stderr, "%s", round->dialect->truncated);
  if (round->failure.status != 0) {
    *reply = round->failure;
    return DOVRIK_ERR_HTTP_STATUS;
  }
  dovrik_api_response_t* response = round->response;
  const bool complete = round->done || response->finish_reason;
  // What breaks after the end doesn't matter: the reply is there and paid for.
  if (rc != 0 && (!complete || rc == DOVRIK_ERR_STREAM_ABORTED)) return rc;
  // Status 204 means no content, so there an empty response is a success and not a parse error.
  if (!round->readable) return reply->status == 204 ? 0 : DOVRIK_ERR_API_PARSE;

  if (const int verdict = judge_finish(round, reply)) return verdict;
  if (may_lack_arguments(round))
    return blame_server(round, reply, "a part of the reply could not be read", "");
  if (round->gaps)
    dovrik_out_puts(stderr,
                    "dovrik: a part of the reply could not be read; it may be incomplete\n");
  // Where the server closes to end its answer, a broken one looks the same but for this.
  if (!complete)
    dovrik_out_puts(stderr,
                    "dovrik: the reply ended without its end marker and may be incomplete\n");
  if (!response->finish_reason && round->dialect->open_finish)
    response->finish_reason =
        dovrik_arena_strdup(round->arena, round->dialect->open_finish(response));
  return 0;
}

int end_whole(int rc, dovrik_api_reply_t* reply, void* user) {
  round_t* round = static_cast<round_t*>(user);
  if (rc != 0) return rc;
  if (reply->status == 204) return 0;
  dovrik_json_t* root;
  if (dovrik_json_parse({reply->body, reply->body_len}, round->scratch, &root) != 0) {
    const std::string text = dovrik_api_mend_json({reply->body, reply->body_len});
    if (dovrik_json_parse(text, round->scratch, &root) != 0) return DOVRIK_ERR_API_PARSE;
  }
  // An error can come in a body that parses well, so it is looked for before the dialect reads an
  // answer.
  if (const int rc = dovrik_api_reply_error(root, round->scratch, reply)) return rc;
  if (const int rc = round->dialect->read_reply(root, round->arena, round->response)) return rc;
  return judge_finish(round, reply);
}

char* make_body(const round_t& round, dovrik_arena_t* arena) {
  // Runs again after a refusal, and so takes up an added tool or what was learned about the peer.
  const dovrik_api_request_t request =
      dovrik_api_fit(round.config, round.peer, *round.request, arena);
  return dovrik_api_build_body(arena, round.dialect, round.config, &request);
}

// The tool that the model called although the request doesn't offer it, when that was refused.
std::string uninvited_tool(const dovrik_api_reply_t& reply) {
  constexpr std::string_view lead = "attempted to call tool '", rest = "' which was not in request";
  const std::string_view text(reply.body, reply.body_len);
  // Finds the closing phrase, then the nearest lead before it. In "attempted to call tool 'grep'
  // which was not in request" the lead fills bytes 0 to 23 and the closing phrase begins at 28,
  // which leaves the 4 bytes of grep.
  const size_t end = text.find(rest), begin = text.rfind(lead, end);
  if (end == text.npos || begin == text.npos) return "";
  const std::string name(text.substr(begin + lead.size(), end - begin - lead.size()));
  // The name is taken from prose and goes into the next request, so one with other characters or
  // over 64 bytes gives an empty string, which invite_tool declines.
  const bool is_name = std::all_of(
      name.begin(), name.end(), [](unsigned char c) { return isalnum(c) || c == '_' || c == '-'; });
  return is_name && name.size() <= 64 ? name : "";
}

// With its name in the request the call gets through, and the caller can run it or say what is
// wrong with it. Elsewhere such calls come unhindered.
bool invite_tool(round_t* round, const std::string& name, dovrik_arena_t* arena) {
  const std::span tools(round->request->tools, round->request->tool_count);
  constexpr int most_added = 3;
  if (name.empty() || tools.empty() || round->added_tools++ == most_added ||
      std::any_of(tools.begin(), tools.end(), [&](const auto& tool) { return name == tool.name; }))
    return false;
  auto* wider = dovrik_arena_array<dovrik_api_tool_t>(arena, tools.size() + 1);
  const char* copy = dovrik_arena_strdup(arena, name.c_str());
  if (!wider || !copy) return false;
  std::copy(tools.begin(), tools.end(), wider);
  // Nothing but the name is known, so there is no description and the schema lets any object
  // through.
  wider[tools.size()] = {copy, nullptr, R"({"type":"object","properties":{}})"};
  round->widened = *round->request;
  round->widened.tools = wider;
  round->widened.tool_count++;
  round->request = &round->widened;
  return true;
}

// Another form of the same request, when the server's refusal asks for one.
char* on_refusal(const dovrik_api_reply_t* reply, const char* sent, dovrik_arena_t* arena,
                 void* user) {
  auto* round = static_cast<round_t*>(user);
  // The peer's rules are consulted only when no tool was added. Null says that there is no other
  // form to send.
  if (!invite_tool(round, uninvited_tool(*reply), arena) &&
      !dovrik_api_peer_learn(round->peer, {reply->body, reply->body_len}, sent))
    return nullptr;
  return make_body(*round, arena);
}

}  // namespace

int dovrik_api_chat(const dovrik_api_config_t* config, const dovrik_api_request_t* request,
                    dovrik_arena_t* arena, dovrik_api_delta_fn on_content,
                    dovrik_api_delta_fn on_reasoning, void* user, dovrik_api_response_t* response) {
  // Callbacks are handed the response, so without one they are not called and the result goes into
  // a local.
  dovrik_api_response_t dropped;
  if (!response) on_content = on_reasoning = nullptr;
  if (!response) response = &dropped;
  *response = {};
  if (const int rc = dovrik_api_check_parts(request)) return rc;
  if (const int rc = dovrik_api_check_modality(config, request)) return rc;

  const dovrik_api_dialect_t* dialect = dialect_of(config);
  // sent holds the request body and has to last through all attempts, while scratch is wiped
  // before each. The response is built in the caller's arena and so outlives both.
  const dovrik_arena_scope_t sent, scratch;
  if (!sent || !scratch) return DOVRIK_ERR_API_REQUEST;
  round_t round = {.config = config,
                   .dialect = dialect,
                   .request = request,
                   .peer = dovrik_api_peer_name(config),
                   .arena = arena,
                   .on_content = on_content,
                   .on_reasoning = on_reasoning,
                   .user = user,
                   .response = response,
                   .scratch = scratch};
  const bool streamed = !request->no_stream;
  const dovrik_api_exchange_t exchange = {.path = dialect->path,
                                          .body = make_body(round, sent),
                                          .direct = !streamed,
                                          .keep_alive = dialect->keep_alive,
                                          .client_header = true,
                                          .request_id = dialect->request_id,
                                          .essential = true,
                                          .progress = request->progress,
                                          .progress_user = request->progress_user,
                                          .on_refusal = on_refusal,
                                          .on_begin = begin_attempt,
                                          .on_chunk = streamed ? on_chunk : nullptr,
                                          .on_end = streamed ? end_stream : end_whole,
                                          .user = &round};
  if (!exchange.body) return DOVRIK_ERR_API_REQUEST;
  const int rc = dovrik_api_exchange(config, &exchange, sent, nullptr);
  // Done whatever rc says, since a failed call can leave part of a response behind, tool calls
  // included.
  dovrik_api_tool_calls_finish(arena, response);
  if (rc == 0) dovrik_api_peer_answered(round.peer, response->prompt_tokens);
  if (response->tool_call_count > 0) dialect->make_echo(arena, response);
  response->origin = dovrik_arena_strdup(arena, round.peer.c_str());
  // Nothing went out on the way, so both texts are handed over whole, and only after success. The
  // callbacks' results are ignored, as no stream is left to stop.
  if (rc == 0 && !streamed && dialect->hands_out_whole) {
    deliver(&round, on_content, response->content, 0, response->content_len);
    deliver(&round, on_reasoning, response->reasoning, 0, response->reasoning_len);
  }
  return rc;
}

// Builds the body as dovrik_api_chat would for its first attempt, but without its checks of the
// parts, and sends nothing. The ending null isn't counted, and the size stays 0 when no body could
// be built.
int dovrik_api_request_body_size(const dovrik_api_config_t* config,
                                 const dovrik_api_request_t* request, dovrik_arena_t* arena,
                                 size_t* out) {
  if (!config || !request || !arena || !out) return DOVRIK_ERR_API_REQUEST;
  *out = 0;
  const dovrik_arena_scope_t scratch;
  const dovrik_api_request_t fitted =
      dovrik_api_fit(config, dovrik_api_peer_name(config), *request, scratch);
  const char* body = dovrik_api_build_body(scratch, dialect_of(config), config, &fitted);
  if (!body) return DOVRIK_ERR_API_REQUEST;
  *out = strlen(body);
  return 0;
}
