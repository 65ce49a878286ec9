/*
 * Keeps the table of tool servers and connects their tools to the tool registry. Servers are
 * opened and asked for their tools side by side, but the registering happens afterwards on the
 * calling thread, in table order. The registry calls back into dovrik_mcp_tool_call with the
 * tool's own record, which forwards the call and turns the reply or failure into a code and a
 * text. Only these calls take the table's lock; whatever starts, refreshes or stops servers
 * changes the table without it, so it must not run during a tool call.
 */
#include "servers/mcp/mcp.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/fnmatch.h"
#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "platform/teamwork.h"
#include "platform/ui_hooks.h"
#include "servers/mcp/mcp_risk.h"
#include "servers/mcp/mcp_server.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// The message in dovrik_mcp_start spells this number out, so change both together.
constexpr size_t max_servers = 16;
// revive() writes this as "5s" in its message.
constexpr int health_timeout_ms = 5000;

using servers_t = std::vector<std::unique_ptr<dovrik_mcp_server_t>>;

struct dovrik_mcp_table_t {
  std::timed_mutex lock;  // of tool calls
  servers_t servers;
} table;

// "[image image/png]"
std::string item_line(const dovrik_json_t* item) {
  // An embedded resource has its details one level down, other items have them on the item itself.
  const dovrik_json_t* about = dovrik_rpc_get(item, "resource") ?: item;
  std::string_view detail = dovrik_rpc_string(about, "uri");
  if (detail.empty()) detail = dovrik_rpc_string(about, "mimeType");
  std::string line(dovrik_rpc_string(item, "type"));
  if (!detail.empty()) line.append(" ").append(detail);
  return "[" + dovrik_rpc_line(line) + "]";
}

// The texts of a result, and beside them a line for each other item. Without any text, the model
// may make more of the whole reply.
std::string result_text(const dovrik_rpc_reply_t& reply) {
  // A text "hi" and an image give "hi" and "[image image/png]" on two lines. An image alone leaves
  // has_text false, and the whole reply is returned as JSON.
  std::string joined;
  bool has_text = false;
  for (const dovrik_json_t& item : dovrik_rpc_items(dovrik_rpc_get(reply.result, "content"))) {
    std::string_view text = dovrik_rpc_string(&item, "text");
    if (text.empty()) text = dovrik_rpc_string(&item, "resource", "text");
    // An empty text item adds neither a line of its own nor a separator.
    if (text.empty() && dovrik_rpc_string(&item, "type") == "text") continue;
    has_text |= !text.empty();
    if (!joined.empty()) joined += '\n';
    if (text.empty()) joined += item_line(&item);
    // Results are C strings.
    for (size_t nul; (nul = text.find('\0')) != text.npos; text.remove_prefix(nul + 1))
      joined.append(text.substr(0, nul)).append("\uFFFD");
    // What follows the last NUL, or the whole text when there was none.
    joined += text;
  }
  return has_text ? joined : dovrik_rpc_json(reply.message);
}

int dovrik_mcp_tool_call(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t*,
                         char** out_text, void* user) {
  const auto answer = [&](int rc, const std::string& text) {
    // The text goes through "%s" because a server's text may hold percent signs, which must not be
    // read as a format.
    return dovrik_tools_answer(arena, out_text, rc, "%s", text.c_str());
  };
  // This is the pointer that register_tools put into the definition's user field.
  const auto* tool = static_cast<const dovrik_mcp_tool_ctx_t*>(user);
  const std::string arguments = dovrik_rpc_json(args);
  // Any JSON value takes at least one character, so an empty string can only mean failure.
  if (arguments.empty())
    return answer(DOVRIK_ERR_MCP_PROTOCOL, "MCP request serialisation failed (out of memory)");
  const std::string params =
      R"({"name":)" + dovrik_rpc_quote(tool->tool_name) + R"(,"arguments":)" + arguments + "}";
  // Held until the function returns, so request and answer form one turn. Without the turn nothing
  // is sent, and the call ends as interrupted.
  const dovrik_turn_lock_t turn(table.lock);
  dovrik_rpc_reply_t reply;
  switch (turn ? dovrik_mcp_server_request(tool->server, "tools/call", params, 0, &reply)
               : -EINTR) {
    case 0: {
      // Here the exchange worked but the tool itself reports failure. The model still gets the
      // result's text, under an error code; a refusal of the request arrives as DOVRIK_RPC_REFUSED
      // instead.
      const bool failed = dovrik_json_bool(dovrik_rpc_get(reply.result, "isError"), 0);
      return answer(failed ? DOVRIK_ERR_MCP_SERVER : 0, result_text(reply));
    }
    case DOVRIK_RPC_REFUSED:
      return answer(DOVRIK_ERR_MCP_SERVER, reply.error);
    case -EINTR:
      return answer(-EINTR, "MCP call interrupted");
    case -ETIMEDOUT:
      return answer(DOVRIK_ERR_MCP_TIMEOUT,
                    "MCP response timeout: no answer came in time, though the server may still be "
                    "at work. For slow tools the user can write mcp.server." +
                        std::string(tool->server->config.name) +
                        ".timeout_ms = 60000 into ~/.config/dovrik/config");
    case DOVRIK_ERR_MCP_REFUSED:
      return answer(DOVRIK_ERR_MCP_REFUSED, "MCP HTTP request failed: " + reply.error);
    case DOVRIK_RPC_GONE:
      // Adds the hint, then shares the protocol error's code and wording.
      reply.error += "; the user can restart it with /mcp healthcheck";
      [[fallthrough]];
    default:
      return answer(DOVRIK_ERR_MCP_PROTOCOL, "MCP protocol error: " + reply.error);
  }
}

// Work done side by side only collects complaints; this prints them afterwards from the calling
// thread and clears them, so that each is told once.
void tell(dovrik_mcp_server_t* server) {
  if (!server->complaints.empty()) dovrik_platform_notice(server->complaints.c_str());
  server->complaints.clear();
}

int register_tools(dovrik_mcp_server_t* server) {
  // Any failure but a full registry is counted as a taken name.
  int count = 0, no_room = 0, taken = 0;
  server->permission_group = "mcp:" + std::string(server->config.name);
  for (dovrik_mcp_tool_ctx_t& tool : server->tools) {
    // The definition only points to strings of the tool and its server. Neither these strings nor
    // the tools' places in memory may change while the tool is registered.
    tool.def = {.name = tool.name.c_str(),
                .description = tool.description.c_str(),
                .parameters_schema = tool.schema.c_str(),
                .handler = dovrik_mcp_tool_call,
                .state = PURE,  // or --no-network would take them all away
                .place = DOVRIK_PLACE_SERVED,
                .user = &tool,
                .is_mcp = true,
                .unstable_primary_arg = true,
                .permission_group = server->permission_group.c_str()};
    // Comes after the assignment above, which would otherwise reset the risk level and
    // is_destructive.
    tool.def.risk_level = dovrik_mcp_classify_risk(server->config.name, tool.tool_name.c_str(),
                                                   tool.def.description, &tool.def.is_destructive);
    const int rc = dovrik_tools_register(&tool.def);
    // Tells unregister_tools() which names are ours; a taken name belongs to another tool and must
    // stay in the registry.
    tool.registered = rc == 0;
    (rc == 0 ? count : rc == DOVRIK_ERR_TOOL_FULL ? no_room : taken)++;
  }
  if (no_room)
    dovrik_mcp_server_complain(
        server, "has " + std::to_string(no_room) + " tool(s) left out: 256 in all is the limit");
  if (taken)
    dovrik_mcp_server_complain(
        server, "has " + std::to_string(taken) + " tool(s) left out: their names are taken");
  tell(server);
  return count;
}

void unregister_tools() {
  for (const auto& server : table.servers) {
    for (const dovrik_mcp_tool_ctx_t& tool : server->tools)
      if (tool.registered) dovrik_tools_unregister(tool.def.name);
    // Only after the loop, as the registry is given names that live in these records.
    server->tools.clear();
  }
}

// The work runs side by side, so it may touch its own server only, or something atomic.
void for_all(const servers_t& servers, const std::function<void(dovrik_mcp_server_t*)>& work) {
  dovrik_side_by_side(servers.size(), [&](size_t i) { work(servers[i].get()); });
}

void start_server(dovrik_mcp_server_t* server) {
  // Equal when both are set or both are missing: each pointer is reduced to whether it is null.
  if (!server->config.command == !server->config.url)
    dovrik_mcp_server_complain(server, "is not started: it needs either a command or a url");
  else if (dovrik_mcp_server_open(server))
    dovrik_mcp_discover(server);
}

// True when the server had to be restarted and has come back.
bool revive(dovrik_mcp_server_t* server) {
  dovrik_rpc_reply_t reply;
  // Serves as a mere sign of life; the list is thrown away, and dovrik_mcp_healthcheck refreshes
  // the tools later.
  const int rc = dovrik_mcp_server_request(server, "tools/list", "", health_timeout_ms, &reply);
  // An interruption says nothing about the server, so it is left running. Any other code, a
  // refusal too, leads to a restart.
  if (rc == 0 || rc == -EINTR) return false;
  server->complaints +=
      "dovrik: MCP healthcheck — restarting server '" + dovrik_rpc_line(server->config.name) +
      "' (" + (rc == -ETIMEDOUT ? "no response within 5s" : dovrik_rpc_line(reply.error)) + ")\n";
  dovrik_mcp_server_close(server);
  return dovrik_mcp_server_open(server);
}

}  // namespace

int dovrik_mcp_start(const dovrik_mcp_server_config_t* configs, size_t count) {
  int tools = 0;
  std::span waiting(configs, count);
  // Those that fail leave their places to the next.
  while (!waiting.empty() && table.servers.size() < max_servers) {
    servers_t batch;
    // Fills the free places, and each round uses up at least one record, so the outer loop ends.
    // With 18 records and 2 failures among the first 16, a second batch takes the last two. A
    // record without a name is passed over and takes no place.
    for (; !waiting.empty() && table.servers.size() + batch.size() < max_servers;
         waiting = waiting.subspan(1))
      if (waiting[0].name) batch.emplace_back(new dovrik_mcp_server_t{waiting[0]});
    for_all(batch, start_server);
    for (auto& server : batch) {
      // Runs for servers that failed as well, since it also tells their complaints. Going in the
      // given order lets the earlier server keep a name that two of them claim.
      tools += register_tools(server.get());
      // Moving the pointer leaves the server where it is in memory, so the registered definitions
      // stay valid.
      if (server->transport) table.servers.push_back(std::move(server));
    }
  }
  for (const dovrik_mcp_server_config_t& config : waiting) {
    // A short-lived record, never opened, that only carries the complaint.
    dovrik_mcp_server_t server = {config};
    dovrik_mcp_server_complain(&server, "is not started: 16 servers are the limit");
    tell(&server);
  }
  return tools;
}

int dovrik_mcp_refresh() {
  // Must come before the discovery, which fills the tool lists anew while the registry would still
  // point into the old ones.
  unregister_tools();
  for_all(table.servers, [](dovrik_mcp_server_t* server) {
    // A server whose restart failed stays in the table without tools, and a later healthcheck can
    // try it again.
    if (server->transport) dovrik_mcp_discover(server);
  });
  int tools = 0;
  for (const auto& server : table.servers) tools += register_tools(server.get());
  return tools;
}

int dovrik_mcp_healthcheck() {
  // Atomic because the servers are revived side by side; each adds 0 or 1.
  std::atomic<int> restarted = 0;
  for_all(table.servers, [&](dovrik_mcp_server_t* server) { restarted += revive(server); });
  for (const auto& server : table.servers) tell(server.get());
  // After an interruption the tools stay registered as they were.
  if (!dovrik_is_interrupted()) dovrik_mcp_refresh();
  return restarted;
}

void dovrik_mcp_shutdown() {
  // Goes first, so that no registered tool leads to a closed or freed server.
  unregister_tools();
  for_all(table.servers, dovrik_mcp_server_close);
  table.servers.clear();
}

int dovrik_mcp_server_count() {
  return int(table.servers.size());
}

const char* dovrik_mcp_server_name(int index) {
  if (index < 0 || index >= dovrik_mcp_server_count()) return nullptr;
  return table.servers[size_t(index)]->config.name;
}

std::vector<const dovrik_tool_def_t*> dovrik_mcp_server_tools(std::string_view name) {
  std::vector<const dovrik_tool_def_t*> defs;
  // An unknown name gives an empty list; tools that found no room or whose name was taken are left
  // out.
  for (const auto& server : table.servers)
    for (const dovrik_mcp_tool_ctx_t& tool : server->tools)
      if (tool.registered && name == server->config.name) defs.push_back(&tool.def);
  return defs;
}

int dovrik_mcp_tool_filter(const char* name, dovrik_mcp_list_t include, size_t include_count,
                           dovrik_mcp_list_t exclude, size_t exclude_count) {
  const auto matches = [name](const char* glob) { return dovrik_fnmatch(glob, name, 0) == 0; };
  // An exclude pattern beats an include pattern: with "git*" included and "*push" excluded,
  // "git_log" passes and "git_push" does not.
  return dovrik_is_set(name) &&
         (include_count == 0 || std::any_of(include, include + include_count, matches)) &&
         std::none_of(exclude, exclude + exclude_count, matches);
}
