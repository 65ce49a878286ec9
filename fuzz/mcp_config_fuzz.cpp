// Any mcp.json reads within the limits, and what a rewrite makes of it reads the same again.
#include "fuzz.h"
#include "servers/mcp/mcp_config.h"
#include "servers/rpc_message.h"

// Masking and splitting take any input, valid or not, and only have to return. A config that
// parses has its named servers read, then is written out and parsed again, and must keep its
// number of servers.
DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  dovrik_mcp_config_masked(input);
  dovrik_mcp_config_split(arena, input);
  dovrik_json_t *root, *again;
  if (dovrik_mcp_config_parse(input, arena, &root) != 0) return;
  // One struct takes the entries in turn, so each meets what the earlier ones left.
  dovrik_mcp_server_config_t all;
  const auto servers = dovrik_rpc_items(dovrik_rpc_get(root, "servers"));
  for (const dovrik_json_t& entry : servers)
    if (dovrik_mcp_config_name_of(&entry)) dovrik_mcp_config_take(arena, &entry, &all);
  for (const size_t count : {all.include_count, all.exclude_count, all.env_count, all.header_count})
    dovrik_fuzz_require(count <= DOVRIK_MCP_LIST_MAX);
  dovrik_fuzz_require(dovrik_mcp_config_parse(dovrik_rpc_json(root), arena, &again) == 0 &&
                      dovrik_rpc_items(dovrik_rpc_get(again, "servers")).size() == servers.size());
}
