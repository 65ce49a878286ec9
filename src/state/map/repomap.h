// state/map/repomap.h — the map of the tree below the working directory: which file defines what,
// in as many lines as a budget of tokens allows.
//
//   net/ipv4/tcp.c:
//     1476 function tcp_sendmsg
//
// With a query every source file is searched for its words, and a symbol of exactly that name comes
// first. Without one the map goes breadth first and names a few symbols of each file. Last lines in
// brackets tell what is left out. Files that git ignores or the model may not read are not in it.
#pragma once

#include "tools/tool.h"

struct dovrik_repomap_cache_t;

dovrik_repomap_cache_t* dovrik_repomap_cache_new();  // null when memory runs out
void dovrik_repomap_cache_free(dovrik_repomap_cache_t* cache);

// The map; "" when there is nothing to show, null without memory or after an interrupt. `tokens` 0
// means 4000. `lsp_rows` are what language servers know of the query, a line each: path, line,
// column, kind and name with tabs between them. `ctx` tells what may be read. All of these may be
// null. Any thread may call.
char* dovrik_repomap_generate_with_lsp(dovrik_arena_t* arena, const char* query, int tokens,
                                       const char* lsp_rows, const dovrik_tool_ctx_t* ctx);

// The same through the cache of the user's own session. Files that the agent has read rank a little
// higher.
char* dovrik_session_repomap(dovrik_session_t* session, dovrik_arena_t* arena, const char* query,
                             int tokens, const char* lsp_rows, const dovrik_tool_ctx_t* ctx);

// The short map for the system prompt: the same for the same tree, and quick in any. It scans at
// most 300 files and 4 MB and starts no program; "" outside of a git work tree.
char* dovrik_repomap_for_prompt(dovrik_arena_t* arena, const dovrik_tool_ctx_t* ctx);
