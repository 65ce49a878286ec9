/*
 * Tests the HTTP transport of tool servers against a small server on the loopback address. The
 * endpoint checks the key, hands out numbered sessions and answers a call in the way its "how"
 * argument asks for. The cases share one endpoint and one client: first come the refusals before a
 * session exists, then calls within a session, and last the loss of sessions. Their order matters,
 * because later cases count on the session and policy that earlier ones left.
 */
#include <atomic>
#include <cstring>

#include "net/loopback.h"
#include "net/netpolicy.h"
#include "servers/mcp/mcp.h"
#include "servers/mcp/mcp_testing.h"
#include "servers/rpc_message.h"
#include "tools/tool_testing.h"

namespace {

// Lists its tool in a JSON body and answers calls in an event stream, as the call's "how" says.
struct endpoint_t {
  // The number of the newest session. Raising it from a test makes the client's id outdated, as if
  // the server had started anew.
  std::atomic<int> session = 0;
  // `forgetful` refuses even the current session, though "initialize" still works. `pinged` tells
  // that the client has answered the ping.
  std::atomic<bool> forgetful = false, pinged = false;
  std::atomic<const char*> unknown = "404 Gone";  // what it says to a session of another life
  // Members are set up in this order: the handler needs the fields above, and the url below needs
  // the port.
  dovrik_loopback_t loopback{[this](int fd) { serve(fd); }};
  std::string url = "http://127.0.0.1:" + std::to_string(loopback.port()) + "/mcp";

  // No length is sent, so the body ends when the connection closes.
  static void respond(int fd, const std::string& head, const std::string& body = "") {
    dovrik_loopback_send(fd, "HTTP/1.1 " + head + "\r\nConnection: close\r\n\r\n" + body);
  }

  void serve(int fd) {
    const std::string text = dovrik_loopback_request(fd);
    if (text.find("Authorization: key\r\n") == text.npos)
      return respond(fd, "401 No", R"({"error":{"message":"who?"}})");
    dovrik_rpc_reply_t request;
    const auto kind = dovrik_rpc_parse(text.substr(text.find("\r\n\r\n") + 4), 1, &request);
    const std::string_view method = dovrik_rpc_string(request.message, "method");
    // Left open on purpose: the cases below add the result and the closing brace.
    const std::string reply =
        R"({"id":)" + dovrik_rpc_json(dovrik_rpc_get(request.message, "id")) + R"(,"result":)";
    if (method == "initialize" && text.find("Mcp-Session-Id") == text.npos)
      return respond(fd, "200 OK\r\nMcp-Session-Id: s" + std::to_string(++session), reply + "{}}");
    // Comes after "initialize", so a client that is refused here can still get a new session.
    if (forgetful || text.find("Mcp-Session-Id: s" + std::to_string(session)) == text.npos)
      return respond(fd, unknown.load(), R"({"error":{"message":"No valid session ID"}})");
    // The client sends a result only in answer to a request, which here is the ping.
    if (kind == DOVRIK_RPC_RESULT) pinged = true;
    if (kind != DOVRIK_RPC_REQUEST) return respond(fd, "202 Accepted");
    if (method == "tools/list")
      return respond(fd, "200 OK", reply + R"({"tools":[{"name":"t"}]}})");
    const std::string_view how = dovrik_rpc_string(request.message, "params", "arguments", "how");
    respond(fd, "200 OK\r\nContent-Type: text/event-stream");
    if (how == "ping") dovrik_loopback_send(fd, "data: {\"id\":1,\"method\":\"ping\"}\n\n");
    if (how == "empty") return;
    // The first event has empty data and must be passed over. The spaces are valid between JSON
    // tokens and make the second event more than 600000 bytes long.
    dovrik_loopback_send(fd, "id: 1\ndata: \n\ndata: " + reply + std::string(600000, ' ') +
                                 R"({"content":[{"text":"done"}]}})");
    // Leaves out the empty line that ends an event, so the client has to take the end of the
    // stream for it.
    if (how == "unfinished") return;
    dovrik_loopback_send(fd, "\n\n");
    // Keeps the connection open after the reply, so a client that waited for its end would hang.
    dovrik_loopback_linger(fd);
  }
};

int start(const char* url, bool with_key = true) {
  // Static, because the config holds pointers to these and not the strings. Without the key,
  // header_count is 0 and the endpoint answers 401.
  static const char *name = "Authorization", *value = "key";
  const dovrik_mcp_server_config_t config = {.name = "web",
                                             .timeout_ms = 60000,
                                             .url = url,
                                             .header_names = &name,
                                             .header_values = &value,
                                             .header_count = with_key};
  return dovrik_mcp_start(&config, 1);
}

bool answers(const char* how, const char* words) {
  const dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = dovrik_mcp_test_context();
  dovrik_tool_result_t result;
  dovrik_test_tool_call(&result, "web:t", dovrik_arena_sprintf(arena, R"({"how":"%s"})", how),
                        arena, &ctx);
  // Words other than "done" are expected in an error, so the flag is checked against them too.
  return strstr(result.content, words) && result.is_error == (strcmp(words, "done") != 0);
}

}  // namespace

int test_mcp_http() {
  dovrik_test_plan(11);
  const dovrik_mcp_test_complaints_t complaints;
  endpoint_t endpoint;
  const char* url = endpoint.url.c_str();
  dovrik_netpolicy_set_allow_local(false);
  dovrik_test_ok(start(url) == 0 && complaints.has("--allow-local"),
                 "a private address is refused");
  dovrik_netpolicy_set_allow_local(true);
  dovrik_netpolicy_set(true, nullptr, 0);
  // The count covers the refused start above as well: neither may have reached the endpoint.
  dovrik_test_ok(start(url) == 0 && endpoint.loopback.accepted() == 0,
                 "nothing connects while the network is off");
  dovrik_netpolicy_set(false, nullptr, 0);
  dovrik_test_ok(start("http://127.0.0.1:1/mcp") == 0 && complaints.has("connect failed") &&
                     start(url, false) == 0 && complaints.has("HTTP 401: who?"),
                 "a failed connection and a status are told");
  dovrik_test_ok(start(url) == 1, "tools are listed within a session");
  dovrik_test_ok(answers("open", "done"), "a long reply ends the call while its stream stays open");
  dovrik_test_ok(answers("unfinished", "done"), "the last event needs no empty line");
  dovrik_test_ok(answers("ping", "done") && endpoint.pinged, "a request in the stream is answered");
  dovrik_test_ok(answers("empty", "MCP response timeout"), "a stream without the reply fails");
  // The client's id no longer matches s5, so the call is refused, a new session makes the number 6
  // and the call is sent again.
  endpoint.session = 5;
  dovrik_test_ok(answers("open", "done") && endpoint.session == 6, "a lost session is renewed");
  endpoint.unknown = "400 Bad Request";
  endpoint.session = 10;
  dovrik_test_ok(answers("open", "done") && endpoint.session == 11, "whichever way it is told");
  // The renewed session s12 is refused too. A number of 12 shows that the client renewed once and
  // then reported the error.
  endpoint.forgetful = true;
  dovrik_test_ok(answers("open", "HTTP 400") && endpoint.session == 12, "but only once a call");
  dovrik_mcp_shutdown();
  dovrik_netpolicy_set_allow_local(false);
  return dovrik_test_done();
}
