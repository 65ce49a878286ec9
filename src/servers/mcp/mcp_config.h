// servers/mcp/mcp_config.h — the user's list of tool servers, ~/.config/dovrik/mcp.json.
//
// A change holds a lock from reading to writing, replaces the file in one step with mode 0600, and
// keeps whatever it doesn't understand. Unless said otherwise: 0, or -1 with errno.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

struct dovrik_arena_t;
struct dovrik_json_t;

inline constexpr size_t DOVRIK_MCP_CONFIG_MAX = 32;  // servers
inline constexpr size_t DOVRIK_MCP_LIST_MAX = 16;    // entries of one list

using dovrik_mcp_list_t = const char* const*;

// One server. Strings and arrays belong to whoever filled the record.
struct dovrik_mcp_server_config_t {
  const char* name = nullptr;
  const char* command = nullptr;  // for the shell; a usable server has this or a url, not both
  int timeout_ms = 0;             // of one request; 0 or less: the default
  const char* url = nullptr;
  dovrik_mcp_list_t header_names = nullptr, header_values = nullptr;
  size_t header_count = 0;
  dovrik_mcp_list_t include = nullptr;  // patterns of tool names; none admits all
  size_t include_count = 0;
  dovrik_mcp_list_t exclude = nullptr;
  size_t exclude_count = 0;
  dovrik_mcp_list_t env_names = nullptr, env_values = nullptr;
  size_t env_count = 0;
};

// "" without a HOME.
std::string dovrik_mcp_config_path();

// ---- Reading. A missing or empty file holds no servers. EINVAL without a HOME; EFBIG above 1 MiB;
// EIO when it can't be read, is no JSON or has no "servers" array.

int dovrik_mcp_config_load_all(dovrik_arena_t* arena, dovrik_mcp_server_config_t* records,
                               size_t capacity, size_t* count);
// The first server of that name; ENOENT when there is none.
int dovrik_mcp_config_find_loaded(dovrik_arena_t* arena, const char* name,
                                  dovrik_mcp_server_config_t* out);

// The tree of the file, or of its text.
int dovrik_mcp_config_read(dovrik_arena_t* arena, dovrik_json_t** root);
int dovrik_mcp_config_parse(std::string_view text, dovrik_arena_t* arena, dovrik_json_t** root);

// The name of an element of "servers"; NULL when it has none, or neither command nor url.
const char* dovrik_mcp_config_name_of(const dovrik_json_t* entry);
// Lays the element over the record and adds to its lists, which then point into the tree. False
// when a list had no room for everything.
bool dovrik_mcp_config_take(dovrik_arena_t* arena, const dovrik_json_t* entry,
                            dovrik_mcp_server_config_t* record);

// ---- Changing. EINVAL for a missing name, line breaks in values, or not exactly one of command
// and url; E2BIG for a list of more than 16; ENOENT for an unknown server; EIO when the file can't
// be read or written.

// EEXIST when the name is taken, ENOMEM when there are 32 servers.
int dovrik_mcp_config_add(const dovrik_mcp_server_config_t* record);
int dovrik_mcp_config_remove(const char* name);

// Changes the first server of that name. A command or url that is set replaces the stored one (""
// removes it); so do a timeout above 0 and each list that has entries.
int dovrik_mcp_config_edit(const char* name, const dovrik_mcp_server_config_t* changes);
// The same, but patterns and variables are merged into the stored ones. *merged (may be NULL)
// receives the server as it is now.
int dovrik_mcp_config_extend(dovrik_arena_t* arena, const char* name,
                             const dovrik_mcp_server_config_t* changes,
                             dovrik_mcp_server_config_t* merged);
// The same for the include list or else the exclude list; *count is its new length.
int dovrik_mcp_config_extend_filter(const char* name, bool include,
                                    std::span<const char* const> patterns, size_t* count);

// What to tell the user of such an errno.
const char* dovrik_mcp_config_strerror(int error);

// ---- Lists: new ones in the arena, which share their strings with the old. -1 without memory.

// The variable replaces its namesake or comes last. Without `values` all are "".
int dovrik_mcp_config_merge_env(dovrik_arena_t* arena, dovrik_mcp_list_t names,
                                dovrik_mcp_list_t values, size_t count, const char* key,
                                const char* value, dovrik_mcp_list_t* out_names,
                                dovrik_mcp_list_t* out_values, size_t* out_count);
// Each pattern once, in the order of first mention.
int dovrik_mcp_config_merge_patterns(dovrik_arena_t* arena, dovrik_mcp_list_t existing,
                                     size_t existing_count, dovrik_mcp_list_t additions,
                                     size_t addition_count, dovrik_mcp_list_t* out,
                                     size_t* out_count);

// Add to a list of a record. False, with the list as it was, when it is full.
bool dovrik_mcp_config_add_pattern(dovrik_arena_t* arena, const char* pattern,
                                   dovrik_mcp_list_t* list, size_t* count);
bool dovrik_mcp_config_add_pair(dovrik_arena_t* arena, const char* name, const char* value,
                                dovrik_mcp_list_t* names, dovrik_mcp_list_t* values, size_t* count);
// The same for a variable written as "KEY=VALUE"; false also for other text.
bool dovrik_mcp_config_add_assignment(dovrik_arena_t* arena, const char* text,
                                      dovrik_mcp_server_config_t* record);

// The patterns that a user typed, without empty ones; none when memory runs out.
std::span<const char* const> dovrik_mcp_config_split(dovrik_arena_t* arena, std::string_view text,
                                                     std::string_view separators = ", \t");

// A command or address as it may be shown: the passwords of its URLs are "***".
std::string dovrik_mcp_config_masked(std::string_view text);
