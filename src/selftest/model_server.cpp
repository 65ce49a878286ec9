/*
 * Answers HTTP requests on the loopback interface as a model endpoint whose replies come from a
 * script. serve() takes the requests of one connection in turn and hands chat bodies to
 * answer_chat(), which parses them, lets refuse() turn them down, boils them down to a question
 * and asks the script. The reply goes out as one JSON body, as a chunked stream with pauses, or,
 * once a dialect is set, as the speaker's events in one go. The request log, the script and the
 * speaker are shared by connections and used under lock_.
 */
#include "selftest/model_server.h"

#include <poll.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "base/utf8.h"

namespace {

constexpr size_t piece_size = 7;  // bytes of text in one event

// Builds one JSON object; the members come from `write`.
template <class Write>
std::string json(Write write) {
  // The finished text is copied into the returned string before this scope ends and frees the
  // arena.
  const dovrik_arena_scope_t arena;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  write(w);
  dovrik_json_buf_end_object(w);
  const char* text = dovrik_json_buf_finish(w);
  // Callers paste the result into other JSON, so a failed buffer still has to give a valid object.
  return text ? text : "{}";
}

// Goes through c_str(), so a text ends at its first NUL byte.
void member(dovrik_json_buf_t* w, const char* key, const std::string& text) {
  dovrik_json_buf_key(w, key);
  dovrik_json_buf_string(w, text.c_str());
}

// `value` goes in unescaped and must be complete JSON by itself: a number such as "0", an object,
// a list or the output of quoted().
void raw_member(dovrik_json_buf_t* w, const char* key, const std::string& value) {
  dovrik_json_buf_key(w, key);
  dovrik_json_buf_raw(w, value.c_str());
}

// A call without an id of its own gets one from the request's number and its place: the second
// call in reply 3 is "call_3_1". As numbers aren't reused, such ids stay distinct over a whole
// conversation.
std::string calls_json(const dovrik_model_reply_t& reply, int number) {
  std::string list;
  for (size_t i = 0; i < reply.calls.size(); i++) {
    const dovrik_model_call_t& call = reply.calls[i];
    const std::string id = "call_" + std::to_string(number) + "_" + std::to_string(i);
    const std::string function = json([&call](dovrik_json_buf_t* w) {
      member(w, "name", call.name);
      member(w, "arguments", call.arguments);
    });
    list += (i ? "," : "") + json([&](dovrik_json_buf_t* w) {
              raw_member(w, "index", std::to_string(i));
              member(w, "id", call.id.empty() ? id : call.id);
              member(w, "type", "function");
              raw_member(w, "function", function);
            });
  }
  return "[" + list + "]";
}

// A reply or a piece of one; `message` is the JSON of its "message" or "delta".
std::string completion(const char* key, const std::string& message, const char* finish,
                       size_t prompt_tokens = 0) {
  const std::string choice = json([&](dovrik_json_buf_t* w) {
    raw_member(w, "index", "0");
    raw_member(w, key, message);
    dovrik_json_buf_key(w, "finish_reason");
    dovrik_json_buf_string(w, finish);
  });
  return json([&](dovrik_json_buf_t* w) {
    member(w, "id", "scripted");
    raw_member(w, "choices", "[" + choice + "]");
    // Only a piece with a finish reason reports usage, so in a stream it comes once, with the last
    // JSON event.
    if (finish)
      raw_member(
          w, "usage",
          R"({"completion_tokens":20,"prompt_tokens":)" + std::to_string(prompt_tokens) + "}");
  });
}

// The exact length tells the client where the body ends, so that the connection can stay open for
// another request.
void send_whole(int fd, int status, const std::string& body) {
  dovrik_loopback_send(fd, "HTTP/1.1 " + std::to_string(status) +
                               (status == 200 ? " OK" : " Failed") +
                               "\r\nContent-Type: application/json\r\nContent-Length: " +
                               std::to_string(body.size()) + "\r\n\r\n" + body);
}

// One event is one HTTP chunk. The size is in hex and leaves out the line break that closes the
// chunk: "[DONE]" makes an event of 14 bytes, sent as "e".
void send_event(int fd, const std::string& data) {
  const std::string event = "data: " + data + "\n\n";
  char size[20];
  snprintf(size, sizeof size, "%zx\r\n", event.size());
  dovrik_loopback_send(fd, size + event + "\r\n");
}

// A whole stream at once.
void send_pieces(int fd, const std::string& events) {
  dovrik_loopback_send(fd,
                       "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nContent-Length: " +
                           std::to_string(events.size()) + "\r\n\r\n" + events);
}

// False once the client is gone.
bool pause_reply(int fd, int ms) {
  // Waiting for the hang-up is also the pause: poll() gives 0 when the time ran out with the
  // client still there. Further bytes from the client don't cut it short, since only POLLRDHUP is
  // asked for. Without a pause nothing is checked.
  pollfd client = {fd, POLLRDHUP, 0};
  return ms <= 0 || poll(&client, 1, ms) == 0;
}

// Makes an object with a single member; nested, it also builds the bodies of errors.
std::string delta(const char* key, const std::string& value) {
  return json([&](dovrik_json_buf_t* w) { raw_member(w, key, value); });
}

std::string quoted(std::string_view text) {
  const dovrik_arena_scope_t arena;
  return '"' + std::string(dovrik_json_arena_escape_n(arena, text.data(), text.size())) + '"';
}

// False when the connection is to be closed.
bool send_stream(int fd, const dovrik_model_reply_t& reply, const char* finish, int number,
                 size_t prompt_tokens) {
  dovrik_loopback_send(fd,
                       "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n"
                       "Transfer-Encoding: chunked\r\n\r\n");
  size_t sent = 0;
  for (std::string_view rest = reply.text; !rest.empty();) {
    if (!pause_reply(fd, reply.pause_ms)) return false;
    // With 20 bytes of ASCII text, 14 get out: after 7 the doubled count is 14 and below 20, after
    // 14 it is 28. The stream then lacks its closing chunk, by which a client can tell a break
    // from an end. An empty text never gets here, so `drop` does nothing for it.
    if (reply.drop && sent * 2 >= reply.text.size()) return false;
    // Cuts between characters, so a piece may be shorter than piece_size. At least one byte has to
    // go, or the loop would never end on bytes that give a length of 0.
    const size_t size = std::max<size_t>(
        dovrik_utf8_safe_len_n(rest.data(), rest.size(), std::min(rest.size(), piece_size)), 1);
    send_event(fd, completion("delta", delta("content", quoted(rest.substr(0, size))), nullptr));
    rest.remove_prefix(size);
    sent += size;
  }
  if (!reply.calls.empty())
    send_event(fd, completion("delta", delta("tool_calls", calls_json(reply, number)), nullptr));
  if (!pause_reply(fd, reply.pause_ms)) return false;
  send_event(fd, completion("delta", "{}", finish, prompt_tokens));
  send_event(fd, "[DONE]");
  // The empty chunk ends the body; without it the client would go on waiting, and the connection
  // couldn't carry another reply.
  dovrik_loopback_send(fd, "0\r\n\r\n");
  return true;
}

// The text of a message, whose content may be a list of parts.
std::string text_of(const dovrik_json_t* message) {
  const dovrik_json_t* content = dovrik_json_object_get(message, "content");
  std::string text = dovrik_json_str(content, "");
  for (size_t i = 0; const dovrik_json_t* part = dovrik_json_array_get(content, i); i++)
    text += dovrik_json_str(dovrik_json_object_get(part, "text"), "");
  return text;
}

// Walks through all messages and lets later ones overwrite earlier ones. `question` thus keeps the
// newest user message, while `result` is reset by each message that is no result and survives only
// from the last. Items with an "output" member count as results too, whatever their role.
dovrik_model_question_t read_question(const dovrik_json_t* request) {
  dovrik_model_question_t question = {};
  const dovrik_json_t* messages =
      dovrik_json_object_get(request, "messages") ?: dovrik_json_object_get(request, "input");
  for (size_t i = 0; const dovrik_json_t* message = dovrik_json_array_get(messages, i); i++) {
    const std::string role = dovrik_json_str(dovrik_json_object_get(message, "role"), "");
    if (role == "user") question.question = text_of(message);
    const dovrik_json_t* output = dovrik_json_object_get(message, "output");
    question.result = role == "tool" ? text_of(message) : dovrik_json_str(output, "");
  }
  // What the agent appends depends on the programs that the machine has.
  std::string& text = question.question;
  // Without a reminder find() gives npos, and the minimum keeps the whole text.
  text.resize(std::min(text.find("\n\n[reminder]"), text.size()));
  // Drops leading blocks up to their blank line, in whichever order they come: "Repository map:",
  // a line "a.c", a blank line and "Hi" leave "Hi". A block without a blank line takes the whole
  // text with it, as size - 2 + 2 is its end.
  while (text.starts_with("About this session:") || text.starts_with("Repository map:"))
    text.erase(0, std::min(text.find("\n\n"), text.size() - 2) + 2);
  return question;
}

// `open` holds the ids of calls that still wait for a result. A result must close exactly one of
// them, so an unknown id (0 erased) and a doubled one (2 erased) both fail. Any other message may
// come only when none is open: after calls a and b, a user message that follows just a's result is
// refused.
bool calls_and_results_match(const dovrik_json_t* request) {
  const dovrik_json_t* messages = dovrik_json_object_get(request, "messages");
  std::vector<std::string> open;
  for (size_t i = 0; const dovrik_json_t* message = dovrik_json_array_get(messages, i); i++) {
    const char* answers = dovrik_json_str(dovrik_json_object_get(message, "tool_call_id"), nullptr);
    if (answers ? std::erase(open, answers) != 1 : !open.empty()) return false;
    const dovrik_json_t* calls = dovrik_json_object_get(message, "tool_calls");
    for (size_t k = 0; const dovrik_json_t* call = dovrik_json_array_get(calls, k); k++)
      open.push_back(dovrik_json_str(dovrik_json_object_get(call, "id"), ""));
  }
  return open.empty();
}

// Why a strict server would not take the request; null when it would.
const char* objection(const dovrik_json_t* request, size_t prompt_tokens, size_t window) {
  // Room for the reply counts as well: with a window of 1,000, a prompt of 800 and "max_tokens" of
  // 300 is refused, one of 200 just fits. A missing limit counts as 0.
  const auto reply_tokens =
      static_cast<size_t>(dovrik_json_int(dovrik_json_object_get(request, "max_tokens"), 0));
  if (prompt_tokens + reply_tokens > window) return "prompt is too long";
  return calls_and_results_match(request) ? nullptr : "calls and results do not match";
}

}  // namespace

dovrik_model_server_t::dovrik_model_server_t(script_t script)
    : script_(std::move(script)), server_([this](int fd) { serve(fd); }) {
  // The port is known only once server_ exists. Threads that serve requests don't read base_, so
  // it can be set this late.
  base_ = "http://127.0.0.1:" + std::to_string(server_.port()) + "/v1";
}

dovrik_model_server_t::dovrik_model_server_t(std::vector<dovrik_model_reply_t> replies)
    : dovrik_model_server_t([replies](const dovrik_model_question_t& question) {
        // Numbers start at 1: of two replies, requests 1, 2 and 3 get the first, the second and
        // the second again. The list must not be empty, or the index would wrap round.
        return replies[std::min(static_cast<size_t>(question.number), replies.size()) - 1];
      }) {}

std::string dovrik_model_server_t::complaint() const {
  const std::lock_guard lock(lock_);
  return speaker_ ? speaker_->complaint() : "";
}

std::vector<std::string> dovrik_model_server_t::requests() const {
  const std::lock_guard lock(lock_);
  return requests_;
}

void dovrik_model_server_t::serve(int fd) {
  for (std::string request; !(request = dovrik_loopback_request(fd)).empty();) {
    // Looks at the request line alone, so that a path quoted in a body can't match. The space
    // after each path marks its end.
    const std::string_view line(request.data(), request.find("\r\n"));
    if (line.find("/chat/completions ") != line.npos || line.find("/responses ") != line.npos) {
      if (!answer_chat(fd, request.substr(request.find("\r\n\r\n") + 4))) return;
    } else if (line.find("/models ") != line.npos) {
      send_whole(fd, 200,
                 R"({"object":"list","data":[{"id":"scripted","context_length":131072}]})");
    } else {
      send_whole(fd, 404, R"({"error":{"message":"no such path"}})");
    }
  }
}

// True means that the refusal has already been sent and the caller must not answer again.
bool dovrik_model_server_t::refuse(int fd, const dovrik_json_t* request, size_t tokens) {
  if (!speaker_) {
    const char* why = window_ > 0 ? objection(request, tokens, window_) : nullptr;
    if (why) send_whole(fd, 400, delta("error", delta("message", quoted(why))));
    return why;
  }
  const std::lock_guard lock(lock_);
  const auto [status, body] = speaker_->judge(request, tokens, window_);
  // Status 200 is a refusal inside a stream, 0 means that the request is taken, and others go out
  // as plain HTTP errors.
  if (status == 200)
    send_pieces(fd, "data: " + body + "\n\n");
  else if (status != 0)
    send_whole(fd, status, body);
  return status != 0;
}

bool dovrik_model_server_t::answer_chat(int fd, const std::string& body) {
  const dovrik_arena_scope_t arena;
  dovrik_json_t* request;
  if (dovrik_json_parse(body, arena, &request) != 0) {
    send_whole(fd, 400, R"({"error":{"message":"the request is no JSON"}})");
    return true;
  }
  // Two sevenths of the bytes are 3.5 bytes a token: a body of 3,500 bytes counts as 1,000.
  const size_t prompt_tokens = window_ > 0 ? body.size() * 2 / 7 : 100;
  // Refused requests are not logged below, so they don't use up a number or one of the scripted
  // replies.
  if (refuse(fd, request, prompt_tokens)) {
    refusals_++;
    return true;
  }
  dovrik_model_question_t question = read_question(request);
  question.body = body;
  dovrik_model_reply_t reply;
  {
    // Log, number and script belong together under one lock, or two connections could get the same
    // number. The script must not call requests() or complaint(), which take this lock too. It is
    // released before send_stream(), whose pauses would otherwise hold up other connections.
    const std::lock_guard lock(lock_);
    requests_.push_back(body);
    question.number = static_cast<int>(requests_.size());
    reply = script_(question);
    // A speaker streams even if the request didn't ask for it, and without pauses. Scripted errors
    // skip it and take the common path below.
    if (speaker_ && reply.status == 200) {
      send_pieces(fd, speaker_->events(reply, question.number, prompt_tokens));
      return true;
    }
  }
  const char* finish = reply.finish ? reply.finish : reply.calls.empty() ? "stop" : "tool_calls";
  if (reply.status != 200) {
    const std::string error = delta("message", quoted(reply.text));
    send_whole(fd, reply.status, delta("error", error));
    return true;
  }
  if (dovrik_json_bool(dovrik_json_object_get(request, "stream"), 0))
    return send_stream(fd, reply, finish, question.number, prompt_tokens);
  send_whole(fd, 200,
             completion("message", json([&](dovrik_json_buf_t* w) {
                          member(w, "role", "assistant");
                          member(w, "content", reply.text);
                          if (!reply.calls.empty())
                            raw_member(w, "tool_calls", calls_json(reply, question.number));
                        }),
                        finish, prompt_tokens));
  return true;
}
