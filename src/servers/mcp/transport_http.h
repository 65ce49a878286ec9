// servers/mcp/transport_http.h — reaches a tool server at a URL: every message is one POST on a
// connection of its own, answered by a JSON object or an event stream. The network policy is asked
// before connecting and again about the peer. These fill a dovrik_mcp_transport_t.
#pragma once

#include "servers/mcp/mcp_server.h"

int dovrik_mcp_http_open(dovrik_mcp_server_t* server, dovrik_rpc_reply_t* reply);
int dovrik_mcp_http_request(dovrik_mcp_server_t* server, const char* method,
                            std::string_view params, int64_t deadline, dovrik_rpc_reply_t* reply);
int dovrik_mcp_http_notify(dovrik_mcp_server_t* server, const char* method, int64_t deadline,
                           dovrik_rpc_reply_t* reply);
