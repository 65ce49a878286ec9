// servers/mcp/mcp.h — the client of tool servers (Model Context Protocol "2024-11-05"): starts
// them, registers their tools as "server:tool" and forwards the model's calls.
//
// Tools may be called from any thread; the calls take turns. Everything else belongs to the main
// thread, between turns. Whatever keeps a server or a tool out is told in one line on standard
// error.
#pragma once

#include <vector>

#include "servers/mcp/mcp_config.h"

struct dovrik_tool_def_t;

enum {
  DOVRIK_ERR_MCP_OPEN = -1350,      // the server could not be started
  DOVRIK_ERR_MCP_PROTOCOL = -1351,  // it has ended, or a message is garbled or too large
  DOVRIK_ERR_MCP_TIMEOUT = -1352,
  DOVRIK_ERR_MCP_SERVER = -1353,   // it answered with an error
  DOVRIK_ERR_MCP_REFUSED = -1354,  // over HTTP: network policy, connection or status
};

// Starts the servers side by side, up to 16 in all, and registers up to 64 tools of each in the
// order given. Returns their number. What the records point to must live until the shutdown.
int dovrik_mcp_start(const dovrik_mcp_server_config_t* configs, size_t count);

// Asks the running servers for their tools again; returns how many are registered.
int dovrik_mcp_refresh();

// Restarts the servers that don't answer within 5 s, then refreshes. Returns how many came back.
int dovrik_mcp_healthcheck();

// Stops all servers and unregisters their tools. Harmless when there are none.
void dovrik_mcp_shutdown();

int dovrik_mcp_server_count();
const char* dovrik_mcp_server_name(int index);  // NULL when there is no such server
// The registered tools of a server, valid until the next refresh.
std::vector<const dovrik_tool_def_t*> dovrik_mcp_server_tools(std::string_view name);

// 1 when the name matches one include pattern, or there are none, and no exclude pattern.
int dovrik_mcp_tool_filter(const char* name, dovrik_mcp_list_t include, size_t include_count,
                           dovrik_mcp_list_t exclude, size_t exclude_count);
