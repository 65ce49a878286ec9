// servers/mcp/mcp_server.h — one tool server and the way to it. For the modules of this folder.
#pragma once

#include <list>
#include <memory>
#include <string>

#include "servers/mcp/mcp_config.h"
#include "servers/rpc_connection.h"
#include "tools/tool.h"

struct dovrik_mcp_server_t;

// Each returns 0, or a negative code with the cause in reply->error: one of servers/rpc_message.h,
// DOVRIK_ERR_MCP_OPEN, DOVRIK_ERR_MCP_REFUSED, or -ESTALE when the server has forgotten the
// session.
struct dovrik_mcp_transport_t {
  int (*open)(dovrik_mcp_server_t* server, dovrik_rpc_reply_t* reply);
  int (*request)(dovrik_mcp_server_t* server, const char* method, std::string_view params,
                 int64_t deadline, dovrik_rpc_reply_t* reply);
  int (*notify)(dovrik_mcp_server_t* server, const char* method, int64_t deadline,
                dovrik_rpc_reply_t* reply);
};

// A tool as the server lists it; the record points into the strings.
struct dovrik_mcp_tool_ctx_t {
  dovrik_mcp_server_t* server;
  std::string tool_name;  // the server's own
  std::string name, description, schema;
  dovrik_tool_def_t def = {};
  bool registered = false;
};

struct dovrik_mcp_server_t {
  dovrik_mcp_server_config_t config;
  const dovrik_mcp_transport_t* transport = nullptr;  // NULL: not running
  std::unique_ptr<dovrik_rpc_connection_t> child{};
  int64_t next_id = 1;  // over HTTP, as the next
  std::string session_id{};
  std::string permission_group{};
  std::list<dovrik_mcp_tool_ctx_t> tools{};
  std::string complaints{};  // lines for the user, kept until all servers are done
};

// Opens the transport and shakes hands. False, with a complaint and nothing left running.
bool dovrik_mcp_server_open(dovrik_mcp_server_t* server);
void dovrik_mcp_server_close(dovrik_mcp_server_t* server);

// One request, within `timeout_ms` or with 0 the server's own limit. Results as above.
int dovrik_mcp_server_request(dovrik_mcp_server_t* server, const char* method,
                              std::string_view params, int timeout_ms, dovrik_rpc_reply_t* reply);

// Fills server->tools with those that its filters admit, not yet registered.
void dovrik_mcp_discover(dovrik_mcp_server_t* server);

// Keeps the line "dovrik: MCP server 'NAME' <what>".
void dovrik_mcp_server_complain(dovrik_mcp_server_t* server, const std::string& what);
