/*
 * Runs chat requests against local servers with canned answers and compares what was sent, what
 * came back, what the callbacks saw and what was written to standard error. test_api puts
 * note_delay in place of the sleep for the whole run, so retries cost no time and leave their
 * delays in the shared vector `delays`, which a test clears before it counts them. Tables of cases
 * drive much of this: a row holds the server's answers and the outcome they must lead to. The plan
 * announced in test_api has to match the number of results reported, so it changes together with
 * the tables.
 */
#include "api/api.h"

#include <fcntl.h>
#include <unistd.h>

#include <cmath>
#include <csignal>
#include <cstring>
#include <string>
#include <vector>

#include "api/api_capability.h"
#include "api/api_dialect.h"
#include "api/api_error.h"
#include "api/api_retry.h"
#include "api/api_testing.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/runtime.h"
#include "net/http.h"
#include "net/http_pool.h"
#include "net/tls_server.h"
#include "net/tls_testing.h"
#include "net/worker.h"
#include "platform/shim.h"
#include "selftest/tap.h"
#include "term/output.h"

namespace {

std::vector<int> delays;
// dovrik_api_sleep_ms hands over the whole delay in one call and not in slices, so one entry
// stands for one sleep.
void note_delay(int ms) {
  delays.push_back(ms);
}

// Runs `action` and returns what it wrote to standard error.
template <class Action>
std::string errors_of(Action action) {
  char path[512];
  const int file = dovrik_test_mkstemp(path, sizeof path, "api_stderr");
  // The copy is numbered 3 or higher, so it can't take the place of a standard stream that happens
  // to be closed.
  const int saved = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3);
  // Text still buffered from before must leave now, or it would land in the file and count as
  // output of `action`.
  fflush(stderr);
  dup2(file, STDERR_FILENO);
  action();
  // Both buffers are emptied while the descriptor still points to the file. After the next dup2
  // the rest would go to the real standard error and be missing from the result.
  dovrik_out_flush(stderr);
  fflush(stderr);
  dup2(saved, STDERR_FILENO);
  std::string text(1 << 16, '\0');
  // pread reads from offset 0 although the writes have moved the file's position to its end. A
  // failed read gives -1, which becomes an empty string, and output beyond 64 KiB is cut off.
  text.resize(std::max<ssize_t>(pread(file, text.data(), text.size(), 0), 0));
  close(saved);
  close(file);
  unlink(path);
  return text;
}

// --- What is sent ---

dovrik_api_request_t plain_request() {
  // Static, because the request keeps only a pointer to the message and is used after this
  // function has returned.
  static constexpr dovrik_api_message_t hello_message = {.role = DOVRIK_API_ROLE_USER,
                                                         .content = "hello"};
  dovrik_api_request_t request = {};
  request.messages = &hello_message;
  request.message_count = 1;
  // NAN and -1 stand for "not set". Zero would not do: full_request leaves both members at 0, and
  // the bodies expected from it contain "temperature":0 and "seed":0.
  request.temperature = NAN;
  request.seed = -1;
  return request;
}

// The signature is a JSON object whose members are merged into the tool call. In the chat
// completions body below, extra_content stands beside id, type and function, without the outer
// braces. The responses body leaves it out.
char sample_call_id[] = "call_1", sample_call_name[] = "noop", sample_arguments[] = R"({"a":1})",
     sample_signature[] = R"({"extra_content":{"google":{"thought_signature":"sig"}}})";
const dovrik_api_tool_call_t sample_call = {
    sample_call_id, sample_call_name, sample_arguments, 7, 0, sample_signature, 0};
// One part of each kind, in the order in which the expected bodies list them. rejected_requests
// borrows the first as a plain text and the second as an image, so these two must keep their
// places.
const dovrik_api_part_t sample_parts[] = {
    {.kind = DOVRIK_API_PART_TEXT, .text = "look"},
    {.kind = DOVRIK_API_PART_IMAGE_URL, .url = "https://x/i.png", .detail = "low"},
    {.kind = DOVRIK_API_PART_FILE_DATA, .url = "data:application/pdf;base64,QQ=="},
    {.kind = DOVRIK_API_PART_FILE_ID, .file_id = "file-1"},
    {.kind = DOVRIK_API_PART_INPUT_AUDIO, .url = "data:audio/mpeg;base64,QUJD"},
};
// Covers the five roles. The assistant's message has a call but no content, which chat completions
// must write as an empty string, and its echo must appear there as a member of the message. The
// tool's answer refers to the id of sample_call, so the two have to agree.
const dovrik_api_message_t sample_conversation[] = {
    {.role = DOVRIK_API_ROLE_SYSTEM, .content = "be brief"},
    {.role = DOVRIK_API_ROLE_DEVELOPER, .content = "be kind"},
    {.role = DOVRIK_API_ROLE_USER, .parts = sample_parts, .part_count = 5},
    {.role = DOVRIK_API_ROLE_ASSISTANT,
     .tool_calls = &sample_call,
     .tool_call_count = 1,
     .echo = R"({"reasoning_content":"hm"})"},
    {.role = DOVRIK_API_ROLE_TOOL, .content = "done", .tool_call_id = "call_1"},
};
// The missing description becomes an empty string in chat completions and is left out of
// responses.
const dovrik_api_tool_t sample_tool = {"noop", nullptr, R"({"type":"object"})"};

// Sets nearly all options at once, so that the two expected bodies show which of them a dialect
// sends and under what name. Chat completions leaves out previous_response_id and builtin_tools,
// for instance, and responses leaves out stop, top_p and user.
dovrik_api_request_t full_request() {
  dovrik_api_request_t request = {};
  request.messages = sample_conversation;
  request.message_count = std::size(sample_conversation);
  request.tools = &sample_tool;
  request.tool_count = 1;
  // Loses against max_completion_tokens: both expected bodies contain 1024 and neither contains
  // 999.
  request.max_tokens = 999;
  request.max_completion_tokens = 1024;
  request.response_format = "json_schema";
  request.json_schema_name = "answer";
  request.json_schema = R"({"type":"object"})";
  request.json_schema_strict = true;
  request.reasoning_effort = "high";
  request.parallel_tool_calls = 1;
  request.store = true;
  request.metadata = R"({"session":"abc"})";
  request.frequency_penalty = 0.5;
  // Unlike a penalty of 0, NAN keeps the member out of the body, while frequency_penalty beside it
  // is sent.
  request.presence_penalty = NAN;
  request.logit_bias = R"({"50256":-100})";
  request.logprobs = true;
  request.top_logprobs = 5;
  request.n = 1;
  request.stop = "END";
  request.top_p = 0.25;
  request.user = "user-123";
  request.service_tier = "auto";
  request.previous_response_id = "resp_0";
  request.builtin_tools = R"([{"type":"web_search"}])";
  return request;
}

// Compares whole bodies as text, so the order of members counts as well as their values. The
// responses dialect gathers the system and developer messages into "instructions" with a blank
// line between them. It also asks for encrypted reasoning when nothing is stored, as the plain
// request shows; the full one sets store and gets no "include".
void bodies() {
  dovrik_api_request_t bare = plain_request();
  bare.no_stream = true;
  const dovrik_api_request_t plain = plain_request(), full = full_request();
  const struct {
    const char* what;
    const dovrik_api_dialect_t* dialect;
    const dovrik_api_request_t* request;
    const char* body;
  } cases[] = {
      {"chat completions, bare", &dovrik_api_completions_dialect, &bare,
       R"({"model":"m","messages":[{"role":"user","content":"hello"}],"stream":false})"},
      {"chat completions, streamed", &dovrik_api_completions_dialect, &plain,
       R"({"model":"m","messages":[{"role":"user","content":"hello"}],"stream":true,)"
       R"("stream_options":{"include_usage":true}})"},
      {"chat completions, everything", &dovrik_api_completions_dialect, &full,
       R"({"model":"m","messages":[{"role":"system","content":"be brief"},)"
       R"({"role":"developer","content":"be kind"},{"role":"user","content":[)"
       R"({"type":"text","text":"look"},)"
       R"({"type":"image_url","image_url":{"url":"https://x/i.png","detail":"low"}},)"
       R"({"type":"file","file":{"filename":"attachment.pdf","file_data":"data:application/pdf;base64,QQ=="}},)"
       R"({"type":"file","file":{"file_id":"file-1"}},)"
       R"({"type":"input_audio","input_audio":{"data":"QUJD","format":"mp3"}}]},)"
       R"({"role":"assistant","content":"","reasoning_content":"hm","tool_calls":[{"id":"call_1",)"
       R"("type":"function","function":{"name":"noop","arguments":"{\"a\":1}"},)"
       R"("extra_content":{"google":{"thought_signature":"sig"}}}]},)"
       R"({"role":"tool","content":"done","tool_call_id":"call_1"}],)"
       R"("tools":[{"type":"function","function":{"name":"noop","description":"",)"
       R"("parameters":{"type":"object"}}}],"tool_choice":"auto","parallel_tool_calls":true,)"
       R"("stream":true,"stream_options":{"include_usage":true},"temperature":0,)"
       R"("max_completion_tokens":1024,"seed":0,"reasoning_effort":"high",)"
       R"("response_format":{"type":"json_schema","json_schema":{"name":"answer",)"
       R"("schema":{"type":"object"},"strict":true}},"store":true,"metadata":{"session":"abc"},)"
       R"("frequency_penalty":0.5,"logit_bias":{"50256":-100},"logprobs":true,"top_logprobs":5,)"
       R"("n":1,"stop":"END","top_p":0.25,"user":"user-123","service_tier":"auto"})"},
      {"responses, streamed", &dovrik_api_responses_dialect, &plain,
       R"({"model":"m","input":[{"role":"user","content":"hello"}],"stream":true,"store":false,)"
       R"("include":["reasoning.encrypted_content"]})"},
      {"responses, everything", &dovrik_api_responses_dialect, &full,
       R"({"model":"m","instructions":"be brief\n\nbe kind","input":[{"role":"user","content":[)"
       R"({"type":"input_text","text":"look"},)"
       R"({"type":"input_image","image_url":"https://x/i.png","detail":"low"},)"
       R"({"type":"input_file","filename":"attachment.pdf","file_data":"data:application/pdf;base64,QQ=="},)"
       R"({"type":"input_file","file_id":"file-1"},)"
       R"({"type":"input_audio","audio":"data:audio/mpeg;base64,QUJD"}]},)"
       R"({"type":"function_call","call_id":"call_1","name":"noop","arguments":"{\"a\":1}"},)"
       R"({"type":"function_call_output","call_id":"call_1","output":"done"}],)"
       R"("tools":[{"type":"function","name":"noop","parameters":{"type":"object"},)"
       R"("strict":false},)"
       R"({"type":"web_search"}],"tool_choice":"auto","parallel_tool_calls":true,"stream":true,)"
       R"("store":true,"previous_response_id":"resp_0","temperature":0,"max_output_tokens":1024,)"
       R"("reasoning":{"effort":"high"},)"
       R"("text":{"format":{"type":"json_schema","name":"answer","schema":{"type":"object"},)"
       R"("strict":true}}})"},
  };
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_api_config_t config = {};
    config.model = "m";
    // The body size below is computed from the config and not from c.dialect, so both must name
    // the same dialect: 1 is responses, 0 chat completions.
    config.api_mode = c.dialect == &dovrik_api_responses_dialect;
    const char* body = dovrik_api_build_body(arena, c.dialect, &config, c.request);
    size_t size = 0;
    const int rc = dovrik_api_request_body_size(&config, c.request, arena, &size);
    const bool as_it_is = c.request != &full;  // of other messages only a part is sent
    // For the two plain requests the size worked out in advance must equal the length of the body
    // to the byte. For the full one it is enough that the function succeeds.
    dovrik_test_ok(strcmp(body, c.body) == 0 && rc == 0 && (!as_it_is || size == strlen(body)),
                   c.what);
    // Prints the body that was built, so that a mismatch can be compared with the table.
    if (strcmp(body, c.body) != 0) printf("# %s\n", body);
  }
}

// Nothing listens where these requests would go.
void rejected_requests() {
  // 33 MiB of payload, enough to exceed the body limit. The table keeps a pointer into this
  // string, so it has to be declared before the table and outlive it.
  const std::string huge = "data:image/png;base64," + std::string(33 << 20, 'A');
  // A row gives a message and one part separately; the loop joins them, because the message can
  // only point to the part once the row has its final address. Key and base have defaults, so just
  // the rows about them name them.
  const struct {
    const char* what;
    dovrik_api_message_t message;
    dovrik_api_part_t part;
    int rc;
    const char* key = nullptr;
    const char* base = "http://127.0.0.1:1";
  } cases[] = {
      {"parts beside content",
       {.role = 1, .content = ""},
       sample_parts[0],
       DOVRIK_ERR_API_MULTIPART},
      {"parts of the assistant", {.role = 2}, sample_parts[0], DOVRIK_ERR_API_MULTIPART},
      {"a local file",
       {.role = 1},
       {.kind = 1, .url = "file:///etc/passwd"},
       DOVRIK_ERR_API_MULTIPART},
      {"a text part without text", {.role = 1}, {.kind = 0}, DOVRIK_ERR_API_MULTIPART},
      {"audio that is no data",
       {.role = 1},
       {.kind = 4, .url = "https://x/a.mp3"},
       DOVRIK_ERR_API_MULTIPART},
      {"an unknown part",
       {.role = 1},
       {.kind = 5, .text = "x", .url = "data:,"},
       DOVRIK_ERR_API_MULTIPART},
      {"an image for a model without eyes", {.role = 1}, sample_parts[1], DOVRIK_ERR_API_MODALITY},
      {"a body beyond the limit",
       {.role = 1},
       {.kind = 0, .text = huge.c_str()},
       DOVRIK_ERR_API_BODY_TOO_LARGE},
      {"a key that would add a header",
       {.role = 1},
       sample_parts[0],
       DOVRIK_ERR_API_AUTH,
       "key\r\nX-Evil: 1"},
      {"no base URL", {.role = 1}, sample_parts[0], DOVRIK_ERR_API_REQUEST, nullptr, "example.org"},
      {"a base URL with a blank",
       {.role = 1},
       sample_parts[0],
       DOVRIK_ERR_API_REQUEST,
       nullptr,
       "http://127.0.0.1:1/v 1"},
  };
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_api_config_t config = {};
    config.api_base = c.base;
    config.api_key = c.key;
    // The row with the image depends on this name: the client must know it as a model that takes
    // no images. The other rows would work with another model.
    config.model = "gpt-3.5-turbo";
    // A copy, since the rows are const and the pointer to the part still has to be set.
    dovrik_api_message_t message = c.message;
    message.parts = &c.part;
    message.part_count = 1;
    dovrik_api_request_t request = plain_request();
    request.messages = &message;
    int rc = 0;
    delays.clear();
    errors_of([&] {
      rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
    });
    // The address is a closed port, and a request that got as far as connecting would end in
    // DOVRIK_ERR_HTTP_CONNECT, as out_of_reach shows. So the expected code proves that the request
    // was turned down before it was sent, and the empty list that it wasn't tried again.
    dovrik_test_ok(rc == c.rc && delays.empty(), c.what);
  }
}

void headers() {
  const dovrik_api_endpoint_t server({dovrik_api_answer(R"({"choices":[]})")});
  // Slashes at the end, a query and a fragment all have to be sorted out: the path goes before the
  // query, the surplus slashes vanish, and "#top" isn't sent. The result is
  // /v1/chat/completions?version=2. The string must outlive the config, which points into it.
  const std::string base = std::string(server.base()) + "//?version=2#top";
  dovrik_api_config_t config = server.config();
  config.api_base = base.c_str();
  config.api_key = "secret";
  config.client_header_name = "x-client";
  config.client_header_value = "dovrik";
  config.request_id_header_name = "x-request";
  dovrik_api_request_t request = plain_request();
  request.no_stream = true;
  const dovrik_arena_scope_t arena;
  const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
  const std::string sent = server.request();
  const auto has = [&sent](const char* text) { return sent.find(text) != sent.npos; };
  // Authorization and User-Agent are looked for as one piece, so their order and the line break
  // between them are tested too. Of x-request only the name is checked, as the value is chosen by
  // the client.
  dovrik_test_ok(rc == 0 && has("POST /v1/chat/completions?version=2 HTTP/1.1\r\n") &&
                     has("Authorization: Bearer secret\r\nUser-Agent: dovrik/0.1\r\n") &&
                     has("x-client: dovrik\r\n") && has("x-request: "),
                 "path and headers");
  // A line break in this value costs only the header, whereas rejected_requests shows that one in
  // the key fails the whole request.
  config.client_header_value = "a\r\nX-Evil: 1";
  errors_of([&] { dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr); });
  // Two requests must have arrived. Without that condition the search could pass on the first
  // request, which never had the header, even if the second had not been sent.
  dovrik_test_ok(server.requests() == 2 && server.request().find("Evil") == std::string::npos,
                 "a header with a line break is left out");
}

// Hangs up on whoever doesn't speak TLS.
class tls_server_t {
 public:
  uint16_t port() const { return server_.port(); }

 private:
  // Declared before server_, so it is built first and destroyed last. The server's handler uses
  // ctx and must not run without it.
  struct context_t {
    dovrik_tls_srv_ctx_t* ctx = nullptr;
    context_t() {
      signal(SIGPIPE, SIG_IGN);  // as start-up does; OpenSSL writes without MSG_NOSIGNAL
      // The files have to exist before the next line loads them. They are written to the current
      // directory.
      dovrik_test_make_certificate("cert.pem", "key.pem");
      ctx = dovrik_tls_srv_ctx_new("cert.pem", "key.pem", nullptr, 0);
    }
    ~context_t() { dovrik_tls_srv_ctx_free(ctx); }
  } context_;
  dovrik_loopback_t server_{[this](int fd) {
    // MSG_PEEK leaves the byte in the socket, so the handshake that follows still finds its first
    // record whole.
    char first = 0, data[64];
    // A TLS connection opens with a record of type 22, handshake. An HTTP request starts with a
    // letter, such as the P of POST, and is dropped without an answer.
    constexpr char handshake = 0x16;
    if (recv(fd, &first, 1, MSG_PEEK) != 1 || first != handshake) return;
    // The session gets a duplicate, so that closing it doesn't take away the descriptor that
    // belongs to the loopback server.
    dovrik_tls_srv_session_t* session =
        dovrik_tls_srv_open(context_.ctx, fcntl(fd, F_DUPFD_CLOEXEC, 0));
    dovrik_tls_srv_read(session, data, sizeof data);
    dovrik_tls_srv_close(session);
  }};
};

// Sets up one server for each way in which a base URL can be wrong, then checks that the message
// names the cause. Servers that answer have to be told apart by what they say: a 404 that is empty
// or says just "Not Found" means a wrong path.
void wrong_addresses() {
  const dovrik_api_endpoint_t server({"HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n"});
  const dovrik_api_endpoint_t gateway({dovrik_api_refusal("404 No", R"({"detail":"Not Found"})")});
  const dovrik_api_endpoint_t portal({dovrik_api_answer("<html></html>", "text/html")});
  // Also a 404, but with a reason in words. The words must reach the user and not be replaced by
  // the message about a wrong path.
  const dovrik_api_endpoint_t router({dovrik_api_refusal(
      "404 No", R"({"error":{"message":"No endpoints found that support tool use."}})")});
  // Speaks plain HTTP and is addressed with https below. The text expected for it comes from the
  // TLS library, which takes the letters of the answer for a record header.
  const dovrik_loopback_t plain(
      [](int fd) { dovrik_loopback_send(fd, "HTTP/1.1 400 Bad Request\r\n\r\n"); });
  const dovrik_api_endpoint_t moved(
      {"HTTP/1.1 301 Moved\r\nLocation: https://new/v1/chat/completions\r\n"
       "Content-Length: 0\r\n\r\n"});
  const dovrik_api_endpoint_t polite({dovrik_api_answer(
      R"({"error":"Unexpected endpoint or method. (POST /chat/completions). Returning 200 anyway"})")});
  const tls_server_t secret;
  // Each pair is a base URL and a text that must appear on standard error. Two rows carry a secret
  // in the URL: the query has to be shown as "?..." and the user name and password must be gone
  // from the quoted address.
  const std::string cases[][2] = {
      {polite.base(), "something else than a model at " + std::string(polite.base())},
      {"http://127.0.0.1:" + std::to_string(secret.port()), "was asked without TLS"},
      {server.base(), "nothing at " + std::string(server.base()) + "/chat/completions"},
      {gateway.base(), "nothing at " + std::string(gateway.base()) + "/chat/completions"},
      {portal.base(), "something else than a model at " + std::string(portal.base())},
      {router.base(), "No endpoints found that support tool use."},
      {"http://127.0.0.1:1/v1?key=secret",
       "Cannot reach http://127.0.0.1:1/v1?...: the connection"},
      {"127.0.0.1:8080/v1", "\"127.0.0.1:8080/v1\" is no URL"},
      {"http://me:secret@h/v1", "\"http://h/v1\" has a user name or password"},
      {"https://127.0.0.1:" + std::to_string(plain.port()), "wrong version number"},
      {moved.base(),
       "has moved to https://new/v1.\n  hint: dovrik config set api_base https://new/v1"},
  };
  // All rows share one result, so a single message without its text fails the test.
  bool named = true;
  delays.clear();
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_api_config_t config = server.config();
    config.api_base = c[0].c_str();
    const dovrik_api_request_t request = plain_request();
    named &= errors_of([&] {
               dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
             }).find(c[1]) != std::string::npos;
  }
  // Only the closed port is tried again.
  dovrik_test_ok(named && delays.size() == 1, "a wrong address is named at once, with the cause");
}

// --- What comes back ---

std::string events(std::initializer_list<const char*> data) {
  std::string out;
  // An item that starts with a brace is taken for JSON and gets "data: " in front and a blank line
  // behind. Anything else is copied as it is, so done_event and the "error:" lines bring their own
  // prefix and blank line.
  for (const char* item : data)
    out += item[0] == '{' ? std::string("data: ") + item + "\n\n" : item;
  return out;
}

std::string stream_answer(const std::string& body) {
  return dovrik_api_answer(body, "text/event-stream");
}

// A stream that breaks off before its announced end.
std::string broken(const std::string& body) {
  // The length of 100000 is far more than the bodies passed in, so the connection closes while the
  // client still waits for the rest.
  return "HTTP/1.1 200 OK\r\nContent-Length: 100000\r\n\r\n" + body;
}

struct transcript_t {
  std::string text{};  // content and reasoning as they arrive, the latter in brackets
  // How many pieces of content to accept before the one that stops the stream. -1 stops none, as
  // it only moves further away from 0.
  int stop_after = -1;
};

int on_content(const char* delta, const dovrik_api_response_t*, void* user) {
  transcript_t* seen = static_cast<transcript_t*>(user);
  seen->text += std::string(delta) + ",";
  // The value is compared before it is lowered. With 1, the first piece sees 1 and goes on, the
  // second sees 0 and returns -1. The text is noted first, so the piece that stops is in the
  // transcript too: "Hi,Hi,".
  return seen->stop_after-- == 0 ? -1 : 0;
}

int on_reasoning(const char* delta, const dovrik_api_response_t*, void* user) {
  static_cast<transcript_t*>(user)->text += std::string("[") + delta + "]";
  return 0;
}

// Marks the point at which text already handed out is withdrawn, with its length as the client
// counted it. "Let me,<void 6>" means that the six characters of "Let me" no longer hold.
void on_restart(const dovrik_api_response_t* partial, void* user) {
  static_cast<transcript_t*>(user)->text += "<void " + std::to_string(partial->content_len) + ">";
}

// Does nothing. It is there so that request.progress isn't null, which makes replies run over a
// direct connection.
void on_progress(size_t, size_t, void*) {}

// The fields that are set.
std::string describe(const dovrik_api_response_t& r) {
  std::string out;
  // Null is skipped but an empty string isn't: it would show up as "content= ". So the expected
  // strings tell a member that was never set from one that is empty. The blank after each value is
  // why they end in one.
  const auto add = [&out](const char* name, const char* value) {
    if (value) out += std::string(name) + "=" + value + " ";
  };
  add("content", r.content);
  // The name under which the server sent its reasoning is part of the result, because it is needed
  // to send the reasoning back. "?" would reveal reasoning without a name.
  add(r.reasoning_key ? r.reasoning_key : "?", r.reasoning);
  add("refusal", r.refusal);
  add("print", r.system_fingerprint);
  for (size_t i = 0; i < r.tool_call_count; i++) {
    const dovrik_api_tool_call_t& call = r.tool_calls[i];
    add("call", call.id);
    add("name", call.name);
    // Arguments that are no valid JSON are kept but listed under another name, as in "invalid={"
    // in the row of whole responses.
    add(call.invalid_json ? "invalid" : "args", call.arguments);
    add("sig", call.echo);
  }
  add("finish", r.finish_reason);
  add("id", r.response_id);
  add("echo", r.echo);
  for (size_t i = 0; i < r.artifact_count; i++)
    add(r.artifacts[i].kind == DOVRIK_API_ARTIFACT_IMAGE ? "image" : "audio",
        r.artifacts[i].b64_data);
  // Prompt, completion, cached and reasoning tokens, in this order. "11/3/5/2" has 5 of the 11
  // from the cache and 2 of the 3 spent on reasoning. Without usage the group is missing
  // altogether.
  if (r.prompt_tokens || r.completion_tokens)
    out += std::to_string(r.prompt_tokens) + "/" + std::to_string(r.completion_tokens) + "/" +
           std::to_string(r.cached_tokens) + "/" + std::to_string(r.reasoning_tokens) + " ";
  return out;
}

// One exchange: what the server sends, and what the caller must end up with. The response is the
// final state in the form of describe, the transcript what the callbacks saw on the way, and the
// two differ when an attempt was voided.
struct round_case_t {
  const char* what;
  int api_mode;
  bool streamed;
  // One for each request in turn, so more than one usually means that a retry is expected. In the
  // row where the connection breaks after the reply, the empty second answer would spoil the
  // result if it were asked for.
  std::vector<std::string> answers;
  int rc;
  const char* response;
  const char* transcript;
  int stop_after = -1;
  bool doubtful = false;  // the user learns that something may be missing
};

// Its text is two characters long, hence the "<void 2>" after an attempt that ended with it.
const char* const hi_event = R"({"choices":[{"delta":{"content":"Hi"}}]})";
const char* const finish_event = R"({"choices":[{"delta":{},"finish_reason":"stop"}]})";
const char* const done_event = "data: [DONE]\n\n";
// The arguments stop at {"a": and become {"a":1} with rest_of_call. On its own this is a call that
// can't be carried out, so a stream that ends here has to be asked for again.
const char* const half_call =
    R"({"choices":[{"delta":{"content":"Let me","tool_calls":[{"index":0,"id":"a","function":{"name":"f","arguments":"{\"a\":"}}]}}]})";
const char* const rest_of_call =
    R"({"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"arguments":"1}"}}]},"finish_reason":"tool_calls"}]})";

// Rows differ in what a broken reply may cost. If a finish reason arrived, a lost connection
// changes nothing. Plain text without one is kept, and the user is told that it may be incomplete.
// A call with a missing piece is never kept: the attempt is voided and the request repeated. An
// attempt that handed out no text leaves no mark in the transcript, so the row with two failed
// attempts shows a single "<void 6>".
std::vector<round_case_t> rounds() {
  return {
      {"a streamed chat",
       0,
       true,
       {stream_answer(events(
           {R"({"system_fingerprint":"fp","choices":[{"delta":{"reasoning":"hm","content":"Hi"}}]})",
            R"({"choices":[{"delta":{"content":" you","refusal":"No"}}]})",
            R"({"choices":[{"delta":{},"finish_reason":"stop"}],"usage":{"prompt_tokens":11,"completion_tokens":3,"prompt_tokens_details":{"cached_tokens":5},"completion_tokens_details":{"reasoning_tokens":2}}})",
            done_event}))},
       0,
       "content=Hi you reasoning=hm refusal=No print=fp finish=stop 11/3/5/2 ",
       "[hm]Hi, you,"},
      {"a last event without its end",
       0,
       true,
       {stream_answer(std::string("data: ") + hi_event)},
       0,
       "content=Hi ",
       "Hi,",
       -1,
       true},
      {"a whole chat",
       0,
       false,
       {dovrik_api_answer(
           R"({"system_fingerprint":"fp","choices":[{"finish_reason":"tool_calls","message":{"content":null,"refusal":"No","reasoning_content":"hm","tool_calls":[{"id":"a","function":{"name":"f","arguments":"{\"x\":1}"},"extra_content":{"google":{"thought_signature":"sig"}}},{"id":"b","function":{"name":"g"}}]}}],"usage":{}})")},
       0,
       "reasoning_content=hm refusal=No print=fp call=a name=f args={\"x\":1} "
       "sig={\"extra_content\":{\"google\":{\"thought_signature\":\"sig\"}}} call=b name=g "
       "args={} finish=tool_calls echo={\"reasoning_content\":\"hm\"} ",
       ""},
      {"an empty answer",
       0,
       true,
       {"HTTP/1.1 204 No Content\r\nContent-Length: 0\r\n\r\n"},
       0,
       "",
       ""},
      {"a stream cut inside a call, then whole",
       0,
       true,
       {broken(events({half_call})), stream_answer(events({half_call, rest_of_call, done_event}))},
       0,
       "content=Let me call=a name=f args={\"a\":1} finish=tool_calls ",
       "Let me,<void 6>Let me,"},
      {"a connection that breaks after the reply",
       0,
       true,
       {broken(events({hi_event, finish_event})), ""},
       0,
       "content=Hi finish=stop ",
       "Hi,"},
      {"a stream that fails half-way, then whole",
       0,
       true,
       {stream_answer(events({hi_event, R"({"error":{"message":"overloaded","code":503}})"})),
        stream_answer(events({hi_event, finish_event, done_event}))},
       0,
       "content=Hi finish=stop ",
       "Hi,<void 2>Hi,"},
      {"half answers that the server owns up to, then a whole one",
       0,
       true,
       {stream_answer(events(
            {hi_event, R"({"choices":[{"delta":{},"finish_reason":"error"}]})", done_event})),
        stream_answer(events(
            {hi_event, R"({"choices":[{"finish_reason":"insufficient_system_resource"}]})"})),
        stream_answer(
            events({hi_event, "error: {\"code\":500,\"message\":\"slot\"}\n\n", done_event})),
        stream_answer(events({hi_event, finish_event, done_event}))},
       0,
       "content=Hi finish=stop ",
       "Hi,<void 2>Hi,<void 2>Hi,<void 2>Hi,"},
      {"an error line that is not the server's fault",
       0,
       true,
       {stream_answer(
           events({hi_event, "error: {\"code\":400,\"message\":\"no\"}\n\n", done_event}))},
       DOVRIK_ERR_API_INVALID_REQUEST,
       "content=Hi ",
       "Hi,"},
      {"a filtered answer",
       0,
       false,
       {dovrik_api_answer(
           R"({"choices":[{"message":{"content":"Hi"},"finish_reason":"content_filter"}]})")},
       DOVRIK_ERR_API_FILTERED,
       "content=Hi finish=content_filter ",
       ""},
      {"filtered responses",
       1,
       true,
       {stream_answer("event: response.incomplete\ndata: {\"response\":{\"incomplete_details\":"
                      "{\"reason\":\"content_filter\"}}}\n\n")},
       DOVRIK_ERR_API_FILTERED,
       "finish=content_filter ",
       ""},
      {"events that are nearly JSON",
       0,
       true,
       {stream_answer(
           events({R"({"choices":[{"delta":{"content":"a\ud83d\ud83d\ude00\q"}}]})",
                   "{\"choices\":[{\"delta\":{\"content\":\"\t\\\"b\"}}]}", finish_event}))},
       0,
       "content=a\uFFFD😀\\q\t\"b finish=stop ",
       "a\uFFFD😀\\q,\t\"b,"},
      {"characters in two halves, and halves that find no other",
       0,
       true,
       {stream_answer(
           events({R"({"choices":[{"delta":{"content":"a\ud83d"}}]})",
                   R"({"choices":[{"delta":{"content":"\uDE00\uD83D"}}]})",
                   R"({"choices":[{"delta":{"content":"\ude01\\ud83d\ud83d"}}]})", hi_event,
                   R"({"choices":[{"delta":{"content":"\ud83d"},"finish_reason":"stop"}]})"}))},
       0,
       "content=a😀😁\\ud83d\uFFFDHi\uFFFD finish=stop ",
       "a,😀,😁\\ud83d\uFFFD,Hi,\uFFFD,"},
      {"calls that lost a long line or all their arguments are asked for again",
       0,
       true,
       {stream_answer(events({half_call}) + "data: " + std::string(500000, 'x') + "\n\n" +
                      events({rest_of_call})),
        stream_answer(events(
            {R"({"choices":[{"delta":{"tool_calls":[{"id":"a","function":{"name":"f"}}]}}]})"})),
        stream_answer(events({hi_event, finish_event}))},
       0,
       "content=Hi finish=stop ",
       "Let me,<void 6>Hi,"},
      {"arguments that come only with the end of their call",
       1,
       true,
       {stream_answer(
           "event: response.output_item.added\ndata: {\"item\":{\"type\":\"function_call\"}}\n\n"
           "event: response.output_item.done\ndata: {\"item\":{\"type\":\"function_call\","
           "\"call_id\":\"a\",\"name\":\"f\",\"arguments\":\"[1]\"}}\n\n"
           "event: response.completed\ndata: {}\n\n")},
       0,
       "call=a name=f args=[1] finish=tool_calls ",
       ""},
      {"an event that is lost",
       0,
       true,
       {stream_answer(events({hi_event, "{\"choices\":[", finish_event}))},
       0,
       "content=Hi finish=stop ",
       "Hi,",
       -1,
       true},
      {"a call with a lost piece is asked for again",
       0,
       true,
       {stream_answer(events({half_call, "{\"choices\":[", rest_of_call})),
        stream_answer(events({hi_event, finish_event}))},
       0,
       "content=Hi finish=stop ",
       "Let me,<void 6>Hi,"},
      {"parts of text, arguments as an object, calls without id and index",
       0,
       true,
       {stream_answer(events(
           {R"({"choices":[{"delta":{"content":[{"type":"text","text":"a"},{"type":"text","text":"b"}]}}]})",
            R"({"choices":[{"delta":{"tool_calls":[{"function":{"name":"f","arguments":{"x":1}}},{"function":{"name":"f","arguments":"{\"x\":"}}]}}]})",
            R"({"choices":[{"delta":{"tool_calls":[{"function":{"name":"f","arguments":"{}}"}},{"function":{"name":"g"}}]}}]})",
            finish_event}))},
       0,
       "content=ab name=f args={\"x\":1} name=f args={\"x\":{}} name=g args={} finish=stop ",
       "ab,"},
      {"a refusal inside a stream",
       0,
       true,
       {stream_answer(events({R"({"error":{"message":"no such model","code":404}})"}))},
       DOVRIK_ERR_API_MODEL_UNAVAIL,
       "",
       ""},
      {"a refusal inside a choice",
       0,
       true,
       {stream_answer(events(
           {R"({"choices":[{"error":{"message":"no such model","code":404}}]})", done_event}))},
       DOVRIK_ERR_API_MODEL_UNAVAIL,
       "",
       ""},
      {"a refusal with status 200",
       0,
       false,
       {dovrik_api_answer(R"({"error":{"code":"insufficient_quota"}})")},
       DOVRIK_ERR_API_QUOTA_EXHAUSTED,
       "",
       ""},
      {"a web page for a stream",
       0,
       true,
       {dovrik_api_answer("<html>\n\nHello\n\n</html>", "text/html")},
       DOVRIK_ERR_API_PARSE,
       "",
       ""},
      {"a web page for a reply",
       0,
       false,
       {dovrik_api_answer("<html></html>", "text/html")},
       DOVRIK_ERR_API_PARSE,
       "",
       ""},
      {"a callback that stops",
       0,
       true,
       {stream_answer(events({hi_event, hi_event, hi_event, finish_event, done_event}))},
       DOVRIK_ERR_STREAM_ABORTED,
       "content=HiHi ",
       "Hi,Hi,",
       1},
      {"an event beyond the limit",
       0,
       true,
       {stream_answer(events({hi_event}) + "data: " + std::string(300000, 'x') +
                      "\ndata: " + std::string(300000, 'x') + "\n\n")},
       DOVRIK_ERR_STREAM_ABORTED,
       "content=Hi ",
       "Hi,"},
      {"streamed responses",
       1,
       true,
       {stream_answer(
           "event: response.created\ndata: {\"response\":{\"id\":\"r1\",\"error\":null}}\n\n"
           "event: response.reasoning_summary_text.delta\ndata: {\"delta\":\"hm…\"}\n\n"
           "event: response.output_item.done\ndata: {\"output_index\":0,\"item\":{\"type\":"
           "\"reasoning\",\"encrypted_content\":\"e\"}}\n\n"
           "event: response.output_item.added\ndata: {\"output_index\":1,\"item\":{\"type\":"
           "\"function_call\",\"call_id\":\"a\",\"name\":\"f\",\"arguments\":\"\"}}\n\n"
           "event: response.function_call_arguments.delta\ndata: "
           "{\"output_index\":1,\"delta\":\"{\\\"q\\\":\"}\n\n"
           "event: response.function_call_arguments.delta\ndata: "
           "{\"output_index\":1,\"delta\":\"1}\"}\n\n"
           "event: response.output_item.done\ndata: {\"output_index\":1,\"item\":{\"type\":"
           "\"function_call\",\"arguments\":\"{\\\"q\\\":1}\"}}\n\n"
           "event: response.output_text.delta\ndata: {\"delta\":\"Hello \"}\n\n"
           "event: response.output_text.delta\ndata: {\"delta\":\"you\"}\n\n"
           "event: response.completed\ndata: "
           "{\"response\":{\"id\":\"r1\",\"usage\":{\"input_tokens\":11,\"output_"
           "tokens\":5,\"output_tokens_details\":{\"reasoning_tokens\":3}}}}\n\n")},
       0,
       "content=Hello you reasoning=hm… call=a name=f args={\"q\":1} finish=tool_calls id=r1 "
       "echo=[{\"type\":\"reasoning\",\"encrypted_content\":\"e\"},\"call\"] "
       "11/5/0/3 ",
       "[hm…]Hello ,you,"},
      {"responses that end early",
       1,
       true,
       {stream_answer("event: response.output_text.delta\ndata: {\"delta\":\"cut\"}\n\n")},
       0,
       "content=cut finish=stop ",
       "cut,",
       -1,
       true},
      {"responses that fail",
       1,
       true,
       {stream_answer("event: response.failed\ndata: {\"response\":{\"error\":{\"code\":"
                      "\"context_length_exceeded\"}}}\n\n")},
       DOVRIK_ERR_API_CONTEXT_OVERFLOW,
       "",
       ""},
      {"whole responses",
       1,
       false,
       {dovrik_api_answer(
           R"({"id":"r2","error":null,"status":"completed","output":[{"type":"reasoning","summary":[{"text":"one"},{"text":"two"}],"encrypted_content":"e"},{"type":"message","content":[{"type":"output_text","text":"Hello "}]},{"type":"function_call","call_id":"a","name":"f","arguments":"{"},{"type":"image","image":{"url":"data:image/png,x"}},{"type":"image_generation_call","result":"SU1H"},{"type":"output_audio","data":"QVVE"},{"type":"code_interpreter","results":[{"text":"42"}]}],"usage":{"input_tokens":42,"output_tokens":17,"input_tokens_details":{"cached_tokens":10}}})")},
       0,
       "content=Hello data:image/png,x[image generated][audio generated]42 reasoning=one\ntwo "
       "call=a name=f invalid={ finish=tool_calls id=r2 "
       "echo=[{\"type\":\"reasoning\",\"summary\":[{\"text\":\"one\"},{\"text\":\"two\"}],"
       "\"encrypted_content\":\"e\"},\"text\",\"call\"] image=SU1H audio=QVVE 42/17/10/0 ",
       "Hello data:image/png,x[image generated][audio generated]42,[one\ntwo]"},
  };
}

// Streams take the worker pool, or a connection of this thread when the upload is followed.
void replies(dovrik_worker_t* pool) {
  // A row is run up to twice, and both ways must give the same response, transcript and warnings.
  for (const round_case_t& c : rounds()) {
    bool pass = true;
    for (const bool direct : {false, true}) {
      // Replies that aren't streamed don't use the worker pool, so a first round would only repeat
      // the second.
      if (!direct && !c.streamed) continue;
      // A new server for each round, so that it begins with the first answer again.
      const dovrik_api_endpoint_t server(c.answers);
      const dovrik_arena_scope_t arena;
      dovrik_api_config_t config = server.config();
      config.api_mode = c.api_mode;
      config.worker_pool = pool;
      // Lies between the sizes used in rounds. A line of 500000 exceeds it and is dropped, after
      // which the damaged call is asked for again. Two lines of 300000 each pass alone but belong
      // to one event, which grows too large and ends the stream with DOVRIK_ERR_STREAM_ABORTED.
      config.stream_line_max = 400000;
      dovrik_api_request_t request = plain_request();
      request.no_stream = !c.streamed;
      // Switches the transport: with a progress callback the request leaves the pool and takes a
      // connection of this thread.
      request.progress = direct ? on_progress : nullptr;
      request.on_restart = on_restart;
      transcript_t seen = {.text = "", .stop_after = c.stop_after};
      dovrik_api_response_t response;
      int rc = 0;
      const std::string errors = errors_of([&] {
        rc = dovrik_api_chat(&config, &request, arena, on_content, on_reasoning, &seen, &response);
      });
      // Turned into a string of its own here, while the arena that was given to the call still
      // exists.
      const std::string got = describe(response);
      // The warning is compared in both directions: it must appear in doubtful rows and must not
      // appear in the others.
      const bool ok = rc == c.rc && got == c.response && seen.text == c.transcript &&
                      (errors.find("may be incomplete\n") != errors.npos) == c.doubtful;
      if (!ok) printf("# direct %d: %d, %s, %s\n", direct, rc, got.c_str(), seen.text.c_str());
      pass &= ok;
    }
    dovrik_test_ok(pass, c.what);
  }
}

void kept_connections() {
  const std::string whole = dovrik_api_answer(R"({"choices":[{"message":{"content":"Hi"}}]})");
  const std::string stream = stream_answer(events({hi_event, hi_event, finish_event, done_event}));
  // Stays on one connection for as long as requests come. An empty request means that the client
  // has closed it. The type of answer is read off the request, so whole and streamed replies can
  // be mixed on the same connection.
  const dovrik_loopback_t server([&](int fd) {
    for (std::string sent; !(sent = dovrik_loopback_request(fd)).empty();)
      dovrik_loopback_send(fd, sent.find("\"stream\":true") == sent.npos ? whole : stream);
  });
  const std::string base = "http://127.0.0.1:" + std::to_string(server.port());
  const dovrik_http_pool_config_t pooling = {.pool_size = 2,
                                             .idle_timeout_s = 60,
                                             .use_tls = 0,
                                             .insecure = 0,
                                             .connect_timeout_ms = 1000};
  dovrik_http_pool_t* pool = dovrik_http_pool_alloc(&pooling);
  dovrik_api_config_t config = {.api_base = base.c_str(), .model = "m", .http_pool = pool};
  dovrik_api_request_t request = plain_request();
  const dovrik_arena_scope_t arena;
  // The pool belongs to the config and is shared by the calls below, while the transcript is new
  // each time, since on_content counts down in it.
  const auto ask = [&](bool streamed, int stop_after) {
    request.no_stream = !streamed;
    transcript_t seen = {.text = "", .stop_after = stop_after};
    dovrik_api_response_t response;
    return dovrik_api_chat(&config, &request, arena, on_content, nullptr, &seen, &response);
  };
  // A whole reply and a stream follow each other, and the server must have seen a single
  // connection. The && keeps the order: the count is read after both requests.
  const bool kept = ask(false, -1) == 0 && ask(true, -1) == 0 && server.accepted() == 1;
  // Stopping at the first piece leaves the rest of the stream unread on the connection. A later
  // request would take these bytes for its own answer, so the connection has to be given up, and
  // the next request opens the second.
  const bool renewed =
      ask(true, 0) == DOVRIK_ERR_STREAM_ABORTED && ask(false, -1) == 0 && server.accepted() == 2;
  dovrik_test_ok(kept && renewed, "rounds share a connection until one of them was cut short");
  dovrik_http_pool_free(pool);
}

// Tests that the end of a reply is taken from its content. The server neither announces a length
// nor closes, so a client that waited for the end of the connection would go on until its timeout.
void left_open(dovrik_worker_t* pool) {
  const dovrik_loopback_t server([](int fd) {
    dovrik_loopback_request(fd);
    dovrik_loopback_send(fd,
                         "HTTP/1.1 200 OK\r\n\r\n" + events({hi_event, finish_event, done_event}));
    // poll returns 0 when 100 ms pass without news from the client. Then a comment line is sent,
    // which keeps the stream alive without adding to the reply. Once the client hangs up, poll
    // reports it and the loop ends.
    pollfd client{fd, POLLRDHUP, 0};
    while (poll(&client, 1, 100) == 0) dovrik_loopback_send(fd, ": still here\n\n");
  });
  const std::string base = "http://127.0.0.1:" + std::to_string(server.port());
  const dovrik_api_request_t request = plain_request();
  // A null pool makes the request run on this thread, so both ways of reading a stream are tested.
  for (dovrik_worker_t* worker : {pool, static_cast<dovrik_worker_t*>(nullptr)}) {
    const dovrik_api_config_t config = {
        .api_base = base.c_str(), .model = "m", .timeout_ms = 20000, .worker_pool = worker};
    const dovrik_arena_scope_t arena;
    dovrik_api_response_t response;
    const int64_t start = dovrik_platform_monotonic_ms();
    const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, &response);
    // The bound of 10 s is half the timeout of 20 s. A reply that was ended by the timeout would
    // exceed it even if its text were right.
    dovrik_test_ok(rc == 0 && strcmp(response.content, "Hi") == 0 &&
                       dovrik_platform_monotonic_ms() - start < 10000,
                   "a reply is over once it says so, though the server goes on");
  }
}

// --- Failures ---

void classification() {
  // Many rows share a status and differ in the body, because the words outrank the status. "Too
  // many tokens" alone shows it: with "per minute" it is a rate limit even under status 400, with
  // "per day" a quota that is used up, and with "9000 > 8000" a context that overflows. "please
  // wait" must not turn the daily quota back into a rate limit. A body may be null, empty, or no
  // JSON at all.
  constexpr struct {
    int status;
    const char* body;
    int code;
  } cases[] = {
      {401, nullptr, DOVRIK_ERR_API_AUTH},
      {403, "", DOVRIK_ERR_API_AUTH},
      {404, nullptr, DOVRIK_ERR_API_MODEL_UNAVAIL},
      {413, nullptr, DOVRIK_ERR_API_CONTEXT_OVERFLOW},
      {418, "", DOVRIK_ERR_API_REQUEST},
      {429, nullptr, DOVRIK_ERR_API_RATELIMIT},
      {502, "<html>", DOVRIK_ERR_API_SERVER},
      {400, R"({"error":{"message":"prompt is too long"}})", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
      {400, R"({"error":{"message":"input exceeds maximum"}})", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
      {400, R"({"error":{"message":"The 'model' parameter is required."}})",
       DOVRIK_ERR_API_INVALID_REQUEST},
      {400, R"({"error":{"code":"unknown_parameter","param":null}})",
       DOVRIK_ERR_API_INVALID_REQUEST},
      {400, R"({"error":{"message":"image input is not enabled"}})", DOVRIK_ERR_API_MODALITY},
      {500, "image input is not supported - hint: provide the mmproj", DOVRIK_ERR_API_MODALITY},
      {404, "No endpoints found that support image input", DOVRIK_ERR_API_MODALITY},
      {500, "error while processing image input", DOVRIK_ERR_API_SERVER},
      {401, R"({"error":{"code":"token_expired"}})", DOVRIK_ERR_API_AUTH_EXPIRED},
      {401, R"({"error":{"message":"ModelError: model not found"}})", DOVRIK_ERR_API_MODEL_UNAVAIL},
      {429, R"({"error":{"code":"insufficient_quota"}})", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
      {429, R"({"error":{"message":"Limit of tokens per day (TPD) reached"}})",
       DOVRIK_ERR_API_QUOTA_EXHAUSTED},
      {429, "Too many tokens, please wait before trying again.", DOVRIK_ERR_API_RATELIMIT},
      {400, "Too many tokens per minute", DOVRIK_ERR_API_RATELIMIT},
      {429, "Too many tokens per day, please wait before trying again.",
       DOVRIK_ERR_API_QUOTA_EXHAUSTED},
      {400, "too many tokens: 9000 > 8000", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
      {500, R"({"error":"Unterminated string … Received Model Group=x"})", DOVRIK_ERR_API_SERVER},
  };
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_api_classify_error(c.status, c.body) == c.code,
                   c.body && *c.body ? c.body : std::to_string(c.status).c_str());
}

// Allows for the jitter of dovrik_api_backoff_ms, which moves a delay by a tenth at most: for
// 3000, anything from 2700 to 3300 passes. Delays without jitter are held to the same bounds.
bool near(int ms, int wanted) {
  return abs(ms - wanted) <= wanted / 10;
}

// Follows the retry rules through a complete chat call, once over the pool and once on this
// thread. At the end it calls the decision function directly, as the delays of requests that wait
// at the same time can't be produced by a single call.
void retries(dovrik_worker_t* pool) {
  const std::string fine = stream_answer(events({hi_event, finish_event, done_event}));
  const std::string limited = dovrik_api_refusal("429 Too Many Requests", "{}");
  const std::string denied = dovrik_api_refusal("401 Unauthorized", "");
  const std::string failing = dovrik_api_refusal("503 Service Unavailable", "down");
  // `delays` has one entry for each expected retry, so an empty list means that the first refusal
  // is final. The last answer in a row is repeated when there are more requests than answers: the
  // limit that stays has one answer and five delays, which makes six requests. The notice is a
  // text that must be found somewhere in what the user sees.
  const struct {
    const char* what;
    std::vector<std::string> answers;
    int rc;
    std::vector<int> delays;
    const char* notice;
  } cases[] = {
      {"a limit that names its end",
       {dovrik_api_refusal("429 Slow Down", "{}", "Retry-After: 1\r\n"), fine},
       0,
       {1000},
       "[retry 1/5 after 1.0s (HTTP 429)]\n"},
      {"a limit that stays",
       {limited},
       DOVRIK_ERR_API_RATELIMIT,
       {3000, 6000, 12000, 24000, 32000},
       "[retry 5/5 after "},
      {"a quota that is used up",
       {dovrik_api_refusal("429 Too Many Requests",
                           R"({"error":{"code":"insufficient_quota","type":"x"}})")},
       DOVRIK_ERR_API_QUOTA_EXHAUSTED,
       {},
       "[api] HTTP 429 quota exhausted.\n  hint: "},
      {"a status without a meaning of its own",
       {dovrik_api_refusal("418 Teapot", "no coffee")},
       DOVRIK_ERR_API_REQUEST,
       {},
       "[api] HTTP 418 the server refused the request.\n  server response (9 bytes):\n  no "
       "coffee\n"},
      {"a key that is missing",
       {denied},
       DOVRIK_ERR_API_AUTH,
       {500},
       "wants a key, and none was sent.\n  hint: "},
      {"a server that fails",
       {failing},
       DOVRIK_ERR_API_SERVER,
       {3000, 4000, 5000},
       "  server response (4 bytes):\n  down\n"},
      {"a server that fails once", {failing, fine}, 0, {3000}, "[retry 1/3 after "},
      {"a call that the model got wrong",
       {dovrik_api_refusal("400 Bad Request", R"({"error":{"failed_generation":"<f("}})"), fine},
       0,
       {500},
       "[retry 1/1 after "},
      {"a call that the model gets wrong each time",
       {dovrik_api_refusal("400 Bad Request", R"({"error":{"failed_generation":"<f("}})")},
       DOVRIK_ERR_API_INVALID_REQUEST,
       {500},
       "another model"},
      {"a server that takes no tools as it runs",
       {dovrik_api_refusal("500 Error",
                           R"({"error":{"message":"tools param requires --jinja flag"}})")},
       DOVRIK_ERR_API_INVALID_REQUEST,
       {},
       "  hint: Start the server again"},
      {"a suspended account",
       {dovrik_api_refusal("412 No", R"({"error":{"message":"Account is suspended"}})")},
       DOVRIK_ERR_API_QUOTA_EXHAUSTED,
       {},
       "billing"},
      {"a server without capacity for once",
       {dovrik_api_refusal("498 No", R"({"error":{"code":"capacity_exceeded"}})"), fine},
       0,
       {3000},
       "(HTTP 498)"},
      {"a question that the provider's filter blocks",
       {dovrik_api_refusal("400 No", R"({"error":{"code":"content_filter","message":"No."}})")},
       DOVRIK_ERR_API_FILTERED,
       {},
       "content filter"},
  };
  for (const auto& c : cases) {
    bool pass = true;
    for (const bool direct : {false, true}) {
      const dovrik_api_endpoint_t server(c.answers);
      const dovrik_arena_scope_t arena;
      dovrik_api_config_t config = server.config();
      config.worker_pool = direct ? nullptr : pool;
      const dovrik_api_request_t request = plain_request();
      delays.clear();
      int rc = 0;
      const std::string errors = errors_of([&] {
        rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
      });
      // Each retry must have slept exactly once, so the server has to count one request more than
      // there are delays.
      bool ok = rc == c.rc && delays.size() == c.delays.size() &&
                errors.find(c.notice) != errors.npos &&
                server.requests() == static_cast<int>(delays.size()) + 1;
      // Runs only if the numbers of delays agree, which keeps the index within both lists.
      for (size_t i = 0; ok && i < delays.size(); i++) ok = near(delays[i], c.delays[i]);
      if (!ok)
        printf("# direct %d: %d, %zu delays: %s\n", direct, rc, delays.size(), errors.c_str());
      pass &= ok;
    }
    dovrik_test_ok(pass, c.what);
  }
  // The three are decided before the first is applied, as if three requests had been refused at
  // the same moment. `waiting` is 0, 1 and 2 in turn, so a Retry-After of 1 becomes 1000, 2000 and
  // 3000 ms.
  dovrik_api_retry_decision_t side_by_side[3];
  int auth_retries = 1;
  for (auto& decision : side_by_side)
    dovrik_api_retry_decide(DOVRIK_ERR_HTTP_STATUS, 429, 1, "{}", 0, 0, &auth_retries, &decision);
  // Takes the three off the count of waiting requests again. If they stayed on it, later refusals
  // that name a delay would wait up to four times as long.
  for (const auto& decision : side_by_side) dovrik_api_retry_apply(&decision, 429, "{}", nullptr);
  dovrik_test_ok(side_by_side[0].delay_ms == 1000 && side_by_side[2].delay_ms == 3000,
                 "those who share a limit come back one after another");
}

void endless_answers() {
  // 100000 characters stay below the line limit of 400000, so no single event is too large and
  // only the sum can end the stream.
  const std::string piece(100000, 'x');
  // One stream for each thing that grows while a reply comes in: the content, the reasoning and
  // the arguments of a call. A limit on just one of them would leave the other two unbounded.
  const std::string endless[] = {
      events({(R"({"choices":[{"delta":{"content":")" + piece + R"("}}]})").c_str()}),
      events({(R"({"choices":[{"delta":{"reasoning":")" + piece + R"("}}]})").c_str()}),
      events({(R"({"choices":[{"delta":{"tool_calls":[{"function":{"arguments":")" + piece +
               R"("}}]}}]})")
                  .c_str()})};
  bool ended = true;
  for (const std::string& event : endless) {
    const dovrik_loopback_t server([&](int fd) {
      dovrik_loopback_request(fd);
      // No length is announced. The loop after this sends the same event until the client closes
      // the connection and send fails.
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\n\r\n");
      while (send(fd, event.data(), event.size(), MSG_NOSIGNAL) > 0) continue;
    });
    const std::string base = "http://127.0.0.1:" + std::to_string(server.port());
    const dovrik_api_config_t config = {
        .api_base = base.c_str(), .model = "m", .stream_line_max = 400000};
    const dovrik_api_request_t request = plain_request();
    const dovrik_arena_scope_t arena;
    dovrik_api_response_t response;
    const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, &response);
    // The code is one that the retry rules pass on without another attempt, hence the single
    // connection. The arena has to stay below 300 MiB, which shows that the reply was stopped and
    // did not just fail for want of memory.
    ended &= rc == DOVRIK_ERR_HTTP_TOO_LARGE && server.accepted() == 1 &&
             dovrik_arena_used(arena) < (size_t{300} << 20);
    if (!ended) printf("# %d, %zu bytes\n", rc, dovrik_arena_used(arena));
  }
  dovrik_test_ok(ended, "an answer without end is given up before it fills the memory");
}

void refused_members() {
  const std::string fine = stream_answer(events({hi_event, finish_event, done_event}));
  // The refusal names the member in a list of locations and not in a sentence, so it has to be
  // found there. Both calls below use this server.
  const dovrik_api_endpoint_t server(
      {dovrik_api_refusal("422 No", R"({"detail":[{"loc":["body","stream_options"]}]})"), fine});
  const dovrik_arena_scope_t arena;
  const dovrik_api_config_t config = server.config();
  const dovrik_api_request_t request = plain_request();
  int first = -1;
  const std::string told = errors_of([&] {
    first = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
  });
  const int second = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
  // Three requests in all: the first call is refused and repeated without the member, and the
  // second leaves it out from the start. server.request() is the latest of them. The user is told
  // the setting that makes the first attempt unnecessary.
  dovrik_test_ok(first == 0 && second == 0 && server.requests() == 3 &&
                     server.request().find("stream_options") == std::string::npos &&
                     told.find("\"supports_stream_usage = false\"") != told.npos,
                 "a member that the server refuses is left out from then on, and it is said how to "
                 "spare the first attempt");
}

void uninvited_calls() {
  const std::string fine = stream_answer(events({hi_event, finish_event, done_event}));
  // The model called "peek", while the request offers only "look", and the server rejected the
  // call. Sending the same request again could fail in the same way, so the second must differ.
  const dovrik_api_endpoint_t server(
      {dovrik_api_refusal(
           "400 Bad Request",
           R"({"error":{"message":"tool call validation failed: attempted to call )"
           R"(tool 'peek' which was not in request.tools","failed_generation":""}})"),
       fine});
  const dovrik_arena_scope_t arena;
  const dovrik_api_config_t config = server.config();
  const dovrik_api_tool_t tool = {"look", "Looks.", "{}"};
  dovrik_api_request_t request = plain_request();
  request.tools = &tool;
  request.tool_count = 1;
  const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
  // The second request offers both tools: "look" as before, and "peek" added so that the server
  // lets the call through.
  dovrik_test_ok(rc == 0 && server.requests() == 2 &&
                     server.request().find(R"("name":"look")") != std::string::npos &&
                     server.request().find(R"("name":"peek")") != std::string::npos,
                 "a call of a tool that was not offered gets through at the second attempt");
}

// The limit is taken from the text of the refusal, where it is written with a comma: "12,345" has
// to become 12345.
void learned_window() {
  const dovrik_api_endpoint_t server({dovrik_api_refusal(
      "400 Bad Request",
      R"({"error":{"code":"context_length_exceeded","message":"maximum context length is 12,345"}})")});
  const dovrik_arena_scope_t arena;
  // A name of its own, so that the limit learned here doesn't affect requests of other tests. The
  // lookup below has to use the same name.
  const dovrik_api_config_t config = server.config("learns");
  const dovrik_api_request_t request = plain_request();
  const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
  // The overflow is still reported to the caller; what was learned is of use to later requests.
  dovrik_test_ok(rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW &&
                     dovrik_api_capabilities("learns")->context_limit == 12345,
                 "a refusal teaches the context window");
}

void out_of_reach(dovrik_worker_t* pool) {
  const dovrik_arena_scope_t arena;
  const dovrik_api_request_t request = plain_request();
  for (dovrik_worker_t* worker : {pool, static_cast<dovrik_worker_t*>(nullptr)}) {
    // Takes the request and sends nothing back, so that only the timeout can end the wait.
    const dovrik_api_endpoint_t silent({""});
    dovrik_api_config_t config = silent.config();
    config.worker_pool = worker;
    config.timeout_ms = 200;
    delays.clear();
    const int waited =
        dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
    // Set before the call, so the round has to end before anything is sent.
    int stop = 1;
    config.cancel_flag = &stop;
    const int stopped =
        dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
    // `stop` ends with this turn of the loop, so no pointer to it may stay registered.
    dovrik_interrupt_register(nullptr);
    // One request for two calls: the stopped one never reached the server, and the one that timed
    // out wasn't repeated. A server that is slow would most likely let the client wait as long
    // again.
    dovrik_test_ok(waited == DOVRIK_ERR_API_TIMEOUT && stopped == DOVRIK_ERR_API_INTERRUPTED &&
                       delays.empty() && silent.requests() == 1,
                   "a silent server; a round that was stopped before it began");

    // Starts from an empty config, which also drops the cancel flag. With the flag still set, the
    // next call would end as interrupted and not try the port.
    config = {};
    config.api_base = "http://127.0.0.1:1";
    config.worker_pool = worker;
    const int rc = dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr);
    // The number of delays depends on the transport: none with a worker, one without. `delays`
    // needs no clearing here, because the check before has found it empty.
    dovrik_test_ok(rc == DOVRIK_ERR_HTTP_CONNECT && delays.size() == (worker ? 0 : 1),
                   "a closed port");
  }
}

// The server repeats the key in its refusal, as some do to show what they received. The body is
// shown to the user, so the key has to be replaced in it first.
void quoted_key() {
  const dovrik_api_endpoint_t endpoint({dovrik_api_refusal("400 No", "sk-secret1 is no key")});
  dovrik_api_config_t config = endpoint.config();
  config.api_key = "sk-secret1";
  const dovrik_api_request_t request = plain_request();
  const dovrik_arena_scope_t arena;
  // The whole line is compared, including the indentation and its end, so nothing of the key may
  // be left before or after "[key]".
  const std::string text = errors_of(
      [&] { dovrik_api_chat(&config, &request, arena, nullptr, nullptr, nullptr, nullptr); });
  dovrik_test_ok(text.find("  [key] is no key\n") != text.npos,
                 "a key that comes back is not shown");
}

// Calls the report directly, without a server, so a row can combine a code, a status and a body
// freely.
void reports() {
  // A request with two calls. The arguments of the first are JSON inside a JSON string, so the
  // report must undo the escapes to show {"x":{}}. Those of the second are 90 characters long, and
  // only their start is checked. The model's name is there for the row about a missing model.
  const std::string calls =
      R"({"model":"m-1","messages":[{"tool_calls":[{"id":"a","function":{"name":"f","arguments":"{\"x\":{}}"}},{"id":"b","function":{"name":"g","arguments":")" +
      std::string(90, 'z') + R"("}}]}]})";
  // `has` must be in the report and `lacks` must not. The second matters where too much would be
  // shown: a refused key must not bring out the request, even in verbose mode, and a missing model
  // brings out its name but no messages. In the last row the escape sequence and the control
  // character are removed whole, so "a" and "b" end up side by side.
  const struct {
    const char* what;
    int code, status;
    const char* body;
    const char* request;
    int verbose;
    const char* has;
    const char* lacks;
  } cases[] = {
      {"the request, when asked to be verbose", DOVRIK_ERR_API_INVALID_REQUEST, 400,
       R"({"error":"bad schema"})", "SENT", 1, "  sent request (4 bytes):\n  SENT\n",
       "error detail"},
      {"the tool calls of a rejected request", DOVRIK_ERR_API_INVALID_REQUEST, 400, "",
       calls.c_str(), 0, "    [0] id=a name=f args={\"x\":{}}\n    [1] id=b name=g args=zzz",
       "sent request"},
      {"details, but no request, for a refused key", DOVRIK_ERR_API_AUTH, 401,
       R"({"error":{"code":"c","param":null}})", "SENT", 1, "  error detail: code=c\n", "SENT"},
      {"the name of a missing model", DOVRIK_ERR_API_MODEL_UNAVAIL, 404, "x", calls.c_str(), 1,
       "  requested model: m-1\n", "messages"},
      {"the setting for a server that takes no tools, and names no parameter",
       DOVRIK_ERR_API_INVALID_REQUEST, 400,
       R"({"error":{"message":"gemma does not support tools","param":null}})", nullptr, 0,
       "supports_tools = false", "--minimal"},
      {"the setting for a model that takes responses alone", DOVRIK_ERR_API_MODEL_UNAVAIL, 404,
       R"({"error":{"message":"This model is only supported in v1/responses","param":"model"}})",
       nullptr, 0, "api_mode = responses", "--model"},
      {"an answer that would steer the terminal", DOVRIK_ERR_API_RATELIMIT, 429,
       "a\033[2Jb\xc2\x9b", nullptr, 0, "  ab\n", "server error"},
  };
  for (const auto& c : cases) {
    dovrik_runtime_set_verbose(c.verbose);
    const std::string text =
        errors_of([&] { dovrik_api_show_error_body(c.code, c.status, c.body, c.request); });
    // The setting is shared by the whole process, so it is put back before the result is reported
    // and before other tests run.
    dovrik_runtime_set_verbose(0);
    const bool ok = text.find(c.has) != text.npos && text.find(c.lacks) == text.npos;
    dovrik_test_ok(ok, c.what);
    if (!ok) printf("# %s\n", text.c_str());
  }
  // Room for seven characters and the terminator: "tool_choice" is cut to "tool_ch", and the
  // function still reports success. A parameter that is null counts as none.
  char param[8];
  dovrik_test_ok(
      dovrik_api_error_param(R"({"error":{"param" : "tool_choice"}})", param, sizeof param) &&
          strcmp(param, "tool_ch") == 0 &&
          !dovrik_api_error_param(R"({"error":{"param":null}})", param, sizeof param),
      "the rejected parameter");
}

}  // namespace

int test_api() {
  // One pool serves all tests that take one, so it is freed after the last of them.
  dovrik_worker_t* pool = dovrik_worker_alloc(1, 1, 1000);
  // One term for each group of results, mostly the number of rows in a table. rounds() counts once
  // for each row, although replies runs most of them twice; wrong_addresses reports one result for
  // all its rows. left_open and out_of_reach run with and without the pool, which makes 2 and 4. A
  // new row has to raise its term, unless it is one of rounds().
  dovrik_test_plan(5 + 11 + 3 + rounds().size() + 1 + 2 + 24 + 14 + 1 + 1 + 1 + 4 + 1 + 8 + 1);
  // Has to come before the first request. With real sleeps the limit that stays would take 3 + 6 +
  // 12 + 24 + 32 = 77 seconds, and that twice.
  dovrik_api_set_sleep(note_delay);
  bodies();
  rejected_requests();
  headers();
  wrong_addresses();
  replies(pool);
  kept_connections();
  left_open(pool);
  classification();
  retries(pool);
  endless_answers();
  refused_members();
  uninvited_calls();
  learned_window();
  out_of_reach(pool);
  quoted_key();
  reports();
  // Gives back the real sleep, so that whatever runs later in this process waits as it should.
  dovrik_api_set_sleep(nullptr);
  dovrik_worker_free(pool);
  return dovrik_test_done();
}
