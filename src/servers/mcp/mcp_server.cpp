/*
 * Runs the client side of one tool server: start, handshake, requests and the listing of its
 * tools. Opening picks one of two function tables, by whether the config has a url, and later
 * requests go through server->transport, where null means not running. Time limits become one
 * absolute deadline that is handed down to the transport. Discovery needs an opened server; it
 * pages through the listing, fills server->tools and gathers trouble in server->complaints instead
 * of returning it.
 */
#include "servers/mcp/mcp_server.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

#include "base/version.h"
#include "servers/mcp/mcp.h"
#include "servers/mcp/transport_http.h"
#include "term/foreign_text.h"

namespace {

constexpr int default_timeout_ms = 10000;
constexpr int default_start_ms = 30000;  // "npx -y" downloads the server first
constexpr int max_timeout_ms = 600000;
constexpr size_t max_tools = 64;
constexpr size_t max_pages = 100;
constexpr size_t max_name = 319;

// start() reports a negated errno value, hence the sign flip for strerror. A command that does not
// exist can still pass here and fail in the handshake, as "bad" does in mcp_test.cpp with exit
// status 127.
int dovrik_mcp_stdio_open(dovrik_mcp_server_t* server, dovrik_rpc_reply_t* reply) {
  const dovrik_mcp_server_config_t& c = server->config;
  server->child = std::make_unique<dovrik_rpc_connection_t>(DOVRIK_RPC_LINES);
  const int rc = server->child->start(c.command, c.env_names, c.env_values, c.env_count);
  return rc ? reply->fail(DOVRIK_ERR_MCP_OPEN, strerror(-rc)) : 0;
}

int dovrik_mcp_stdio_request(dovrik_mcp_server_t* server, const char* method,
                             std::string_view params, int64_t deadline, dovrik_rpc_reply_t* reply) {
  return server->child->call(method, params, deadline, reply);
}

int dovrik_mcp_stdio_notify(dovrik_mcp_server_t* server, const char* method, int64_t deadline,
                            dovrik_rpc_reply_t* reply) {
  return server->child->notify(method, "", deadline, reply);
}

constexpr dovrik_mcp_transport_t stdio_transport = {dovrik_mcp_stdio_open, dovrik_mcp_stdio_request,
                                                    dovrik_mcp_stdio_notify};
constexpr dovrik_mcp_transport_t http_transport = {dovrik_mcp_http_open, dovrik_mcp_http_request,
                                                   dovrik_mcp_http_notify};

// A positive configured limit wins, capped at ten minutes: 900000 becomes 600000. Zero or less
// gives `otherwise`, which is 30000 for a start and 10000 for a request.
int timeout_of(const dovrik_mcp_server_t* server, int otherwise) {
  const int ms = server->config.timeout_ms;
  return ms > 0 ? std::min(ms, max_timeout_ms) : otherwise;
}

// Supplies words for a refusal that came without any, so that complaints and tool errors have
// something to show. The code passes through unchanged.
int worded(int rc, dovrik_rpc_reply_t* reply) {
  if (rc == DOVRIK_RPC_REFUSED && reply->error.empty())
    reply->error = "MCP server returned an error response";
  return rc;
}

// No capabilities: whatever is declared, servers go on to ask for.
int dovrik_mcp_initialize(dovrik_mcp_server_t* server, int64_t deadline,
                          dovrik_rpc_reply_t* reply) {
  constexpr const char* params =
      R"({"protocolVersion":"2024-11-05","capabilities":{},)"
      R"("clientInfo":{"name":"dovrik","version":")" DOVRIK_VERSION "\"}}";
  if (const int rc = server->transport->request(server, "initialize", params, deadline, reply))
    return worded(rc, reply);
  // The result is dropped: once initialize has been answered, the handshake counts as done even if
  // this message fails.
  server->transport->notify(server, "notifications/initialized", deadline, reply);
  return 0;
}

// What discovery has met so far.
struct listing_t {
  dovrik_mcp_server_t* server;
  // Counts entries that have a name, those of them that pass the include list alone, and those
  // that pass both filters but find the list full.
  size_t offered = 0, included = 0, beyond_limit = 0;

  void take(const dovrik_json_t* entry) {
    const dovrik_mcp_server_config_t& c = server->config;
    const char* name = dovrik_json_str(dovrik_rpc_get(entry, "name"), "");
    if (!*name) return;
    offered++;
    // Asked without the exclude list, so that the warning about an include list that admits
    // nothing stays away when it was the exclude list that removed the tools.
    included += dovrik_mcp_tool_filter(name, c.include, c.include_count, nullptr, 0);
    if (!dovrik_mcp_tool_filter(name, c.include, c.include_count, c.exclude, c.exclude_count))
      return;
    // Comes after the filters, so that rejected tools use up no room. Entries already in
    // server->tools count too, as this method just appends.
    if (server->tools.size() == max_tools) return void(beyond_limit++);
    const dovrik_json_t* schema = dovrik_rpc_get(entry, "inputSchema");
    // A std::list leaves its elements where they are, so the record may point into these strings.
    // tool_name keeps the server's own spelling, while name is cleaned and bounded; holding the
    // server's part to 200 leaves room for the tool's part within 319.
    server->tools.push_back({
        .server = server,
        .tool_name = name,
        .name = dovrik_rpc_line(dovrik_rpc_line(c.name, 200) + ":" + name, max_name),
        .description = dovrik_text_filtered(dovrik_rpc_string(entry, "description"), false),
        .schema = dovrik_rpc_is(schema, DOVRIK_JSON_OBJECT)
                      ? dovrik_rpc_json(schema)
                      : R"({"type":"object","properties":{}})",
    });
  }
};

}  // namespace

bool dovrik_mcp_server_open(dovrik_mcp_server_t* server) {
  dovrik_rpc_reply_t reply;
  server->transport = server->config.url ? &http_transport : &stdio_transport;
  // Taken before the transport opens, so time spent there comes off the handshake's share.
  const int64_t deadline = dovrik_platform_monotonic_ms() + timeout_of(server, default_start_ms);
  const bool opened = server->transport->open(server, &reply) == 0;
  const int rc = opened ? dovrik_mcp_initialize(server, deadline, &reply) : -1;
  if (rc == 0) return true;
  std::string why = std::string("failed to start (") + (opened ? "initialize" : "transport open") +
                    "): " + reply.error;
  if (rc == DOVRIK_RPC_GONE && server->child)
    why += "; run its command in a terminal to see what it says";
  dovrik_mcp_server_complain(server, why);
  // Without a transport, later requests fail at once with DOVRIK_RPC_GONE.
  server->child.reset();
  server->transport = nullptr;
  return false;
}

// A second close finds no child and changes nothing. The tools and the session id stay in the
// server.
void dovrik_mcp_server_close(dovrik_mcp_server_t* server) {
  if (server->child) server->child->stop(1000, 500);
  server->child.reset();
  server->transport = nullptr;
}

int dovrik_mcp_server_request(dovrik_mcp_server_t* server, const char* method,
                              std::string_view params, int timeout_ms, dovrik_rpc_reply_t* reply) {
  if (!server->transport) return reply->fail(DOVRIK_RPC_GONE, "the server is not running");
  // One deadline covers the first try, a new handshake and the repeat, so a lost session does not
  // lengthen the wait. A positive timeout_ms is taken as it is, without the cap of timeout_of.
  const int64_t deadline = dovrik_platform_monotonic_ms() +
                           (timeout_ms > 0 ? timeout_ms : timeout_of(server, default_timeout_ms));
  int rc = server->transport->request(server, method, params, deadline, reply);
  if (rc == -ESTALE) {
    // The old id stays for as long as there is no new session, so that the next call tries again.
    const std::string forgotten = std::exchange(server->session_id, "");
    // The session id must be empty by now: the HTTP transport then sends no session header, and it
    // reports a 404 as a refusal instead of another -ESTALE.
    rc = dovrik_mcp_initialize(server, deadline, reply);
    if (rc == 0)
      rc = server->transport->request(server, method, params, deadline, reply);
    else
      server->session_id = forgotten;
  }
  // There is one repeat at most. If the new session is forgotten as well, the caller gets an
  // ordinary refusal, so -ESTALE does not leave this function.
  return worded(rc == -ESTALE ? DOVRIK_ERR_MCP_REFUSED : rc, reply);
}

void dovrik_mcp_discover(dovrik_mcp_server_t* server) {
  listing_t listing = {server};
  std::set<std::string> cursors;
  for (std::string params;;) {
    dovrik_rpc_reply_t reply;
    // Tools from earlier pages stay in the list when a later page fails, but the summaries below
    // are skipped.
    if (dovrik_mcp_server_request(server, "tools/list", params, 0, &reply) != 0)
      return dovrik_mcp_server_complain(server, "did not list its tools: " + reply.error);
    for (const dovrik_json_t& entry : dovrik_rpc_items(dovrik_rpc_get(reply.result, "tools")))
      listing.take(&entry);
    const std::string cursor(dovrik_rpc_string(reply.result, "nextCursor"));
    // A missing cursor ends the list, and so does a repeated one, which would go round forever:
    // cursors 1, 2, 1 end it after three pages.
    if (cursor.empty() || !cursors.insert(cursor).second) break;
    // Each page that gets here has added one new cursor, so the set's size is the number of pages
    // read.
    if (cursors.size() == max_pages) {
      dovrik_mcp_server_complain(server,
                                 "lists more than 100 pages of tools; the rest is left out");
      break;
    }
    params = R"({"cursor":)" + dovrik_rpc_quote(cursor) + "}";
  }
  if (listing.offered && !listing.included)
    dovrik_mcp_server_complain(server, "has an include list that admits none of its " +
                                           std::to_string(listing.offered) + " tool(s)");
  if (listing.beyond_limit)
    dovrik_mcp_server_complain(
        server, "has more than 64 tools; " + std::to_string(listing.beyond_limit) + " left out");
}

// `what` may quote the server, so it is flattened to keep one complaint on one line: "go\naway"
// comes out as "go away".
void dovrik_mcp_server_complain(dovrik_mcp_server_t* server, const std::string& what) {
  const std::string name = dovrik_rpc_line(server->config.name ? server->config.name : "");
  server->complaints +=
      "dovrik: MCP server '" + (name.empty() ? "(?)" : name) + "' " + dovrik_rpc_line(what) + "\n";
}
