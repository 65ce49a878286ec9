// servers/mcp/mcp_loader.h — starts the tool servers that the user has configured, in mcp.json and
// in the "mcp.server.…" lines of the configuration file, and notices when mcp.json changes.
//
// Main thread only, between turns.
#pragma once

#include <vector>

#include "servers/mcp/mcp_config.h"

// Gathers the servers, starts them behind a spinner and reports one line. Silent without servers.
void dovrik_mcp_loader_load_config();

// The servers of both files by name, in the order of first mention; the lines override mcp.json and
// add to its lists. What is left out is told on standard error.
std::vector<dovrik_mcp_server_config_t> dovrik_mcp_loader_gather(dovrik_arena_t* arena);

// Frees what the started servers point to: after dovrik_mcp_shutdown.
void dovrik_mcp_loader_cleanup();

// 1 when mcp.json was made, changed or deleted since it was loaded or this was last asked.
int dovrik_mcp_loader_mtime_changed();
// Makes the next answer 1.
void dovrik_mcp_loader_mark_dirty();

// For the start of a turn: after such a change, says so and starts all servers afresh. Does nothing
// in a run that has never loaded them.
void dovrik_mcp_loader_reload_if_changed();
