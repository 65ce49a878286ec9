/*
 * Turns the user's JSON list of tool servers into records, and holds the list helpers with which
 * such records are built and merged. A read goes from the path to the file's text to a tree, whose
 * "servers" elements are filtered by name and reachability and then laid over empty records. Trees
 * and lists live in the caller's arena. A list grows by being copied into a longer array, so a
 * record that shares the old array doesn't see the change. The changing code reads through the
 * same functions, so both agree on which entries count as servers.
 */
#include "servers/mcp/mcp_config.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "base/strutils.h"
#include "platform/fileio.h"
#include "servers/rpc_message.h"

namespace {

constexpr size_t file_max = 1 << 20;

int fail(int error) {
  errno = error;
  return -1;
}

// A copy of the list with room for `more`.
const char** copy_of(dovrik_arena_t* arena, dovrik_mcp_list_t list, size_t count, size_t more) {
  // A null list is read as `count` empty strings, which is how missing values become "". The slots
  // past `count` are left for the caller to fill. Null means that the arena had no memory.
  auto* copy = dovrik_arena_array<const char*>(arena, count + more);
  for (size_t i = 0; copy && i < count; i++) copy[i] = list ? list[i] : "";
  return copy;
}

bool take_patterns(dovrik_arena_t* arena, const dovrik_json_t* stored, dovrik_mcp_list_t* list,
                   size_t* count) {
  // Stops at the first pattern that finds no room: of 20 stored patterns the first 16 are kept and
  // the result is false. Items that yield no text are skipped and take up no room.
  for (const dovrik_json_t& item : dovrik_rpc_items(stored))
    if (const char* pattern = dovrik_json_str(&item, ""); *pattern)
      if (!dovrik_mcp_config_add_pattern(arena, pattern, list, count)) return false;
  return true;
}

bool take_pairs(dovrik_arena_t* arena, const dovrik_json_t* stored, dovrik_mcp_list_t* names,
                dovrik_mcp_list_t* values, size_t* count) {
  // The null default tells a value that is no string, which is skipped, from an empty one, which
  // is kept: "PORT":80 is left out of the record, "PORT":"" goes in.
  for (const dovrik_json_member_t& member : dovrik_rpc_members(stored))
    if (const char* value = dovrik_json_str(&member.value, nullptr); value && *member.key)
      if (!dovrik_mcp_config_add_pair(arena, member.key, value, names, values, count)) return false;
  return true;
}

}  // namespace

std::string dovrik_mcp_config_path() {
  const char* home = getenv("HOME");
  return dovrik_is_set(home) ? home + std::string("/.config/dovrik/mcp.json") : "";
}

int dovrik_mcp_config_parse(std::string_view text, dovrik_arena_t* arena, dovrik_json_t** root) {
  // Blank text stands for a list without servers, so a first change can start from a missing or
  // empty file.
  if (text.find_first_not_of(" \t\r\n") == text.npos) text = R"({"servers":[]})";
  dovrik_json_t* tree;
  const int rc = dovrik_json_parse(text, arena, &tree);
  if (rc != 0) return fail(rc == DOVRIK_ERR_JSON_NOMEM ? ENOMEM : EIO);
  // Callers use the array of "servers" without testing its type again, so a tree without one has
  // to stop here. *root is set on success only.
  if (!dovrik_rpc_is(dovrik_rpc_get(tree, "servers"), DOVRIK_JSON_ARRAY)) return fail(EIO);
  *root = tree;
  return 0;
}

int dovrik_mcp_config_read(dovrik_arena_t* arena, dovrik_json_t** root) {
  const std::string path = dovrik_mcp_config_path();
  if (!arena || path.empty() || path.size() >= PATH_MAX) return fail(EINVAL);
  struct stat status;
  // Something other than a regular file is refused before it is opened, since reading a FIFO could
  // wait for a writer. If stat itself fails, the read below decides.
  if (stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode)) return fail(EIO);
  std::string text;
  const int rc = dovrik_fileio_read_text(path.c_str(), file_max, &text);
  // ENOTDIR means that a part of the path is no directory, which counts as a missing file. Both
  // cases go on to the parser, which takes empty text as no servers.
  if (rc != 0 && rc != -ENOENT && rc != -ENOTDIR) return fail(rc == -EFBIG ? EFBIG : EIO);
  return dovrik_mcp_config_parse(text, arena, root);
}

const char* dovrik_mcp_config_name_of(const dovrik_json_t* entry) {
  // Loading, finding and the limit on servers go by this one test. {"name":"half"} fails it, so it
  // is passed over but stays in the tree.
  const char* name = dovrik_json_str(dovrik_rpc_get(entry, "name"), "");
  const bool reachable =
      !dovrik_rpc_string(entry, "command").empty() || !dovrik_rpc_string(entry, "url").empty();
  return *name && reachable ? name : nullptr;
}

bool dovrik_mcp_config_take(dovrik_arena_t* arena, const dovrik_json_t* entry,
                            dovrik_mcp_server_config_t* r) {
  const auto member = [entry](const char* key) { return dovrik_rpc_get(entry, key); };
  // A missing name keeps the record's own. For command and url an empty string counts as missing
  // too.
  r->name = dovrik_json_str(member("name"), r->name);
  if (const char* command = dovrik_json_str(member("command"), ""); *command) r->command = command;
  if (const char* url = dovrik_json_str(member("url"), ""); *url) r->url = url;
  // A value below 1, such as 0.5, would be cut to 0 and mean the default, so it is ignored. A
  // large one is capped before the cast, because converting a double beyond the range of int is
  // undefined: 1e12 becomes INT_MAX.
  if (const double ms = dovrik_json_num(member("timeout_ms"), 0); ms >= 1)
    r->timeout_ms = int(std::min<double>(ms, INT_MAX));
  // The results are joined with &= and not &&, so a full include list doesn't keep the later lists
  // from being read.
  bool whole = take_patterns(arena, member("include"), &r->include, &r->include_count);
  whole &= take_patterns(arena, member("exclude"), &r->exclude, &r->exclude_count);
  whole &= take_pairs(arena, member("env"), &r->env_names, &r->env_values, &r->env_count);
  whole &=
      take_pairs(arena, member("headers"), &r->header_names, &r->header_values, &r->header_count);
  return whole;
}

int dovrik_mcp_config_load_all(dovrik_arena_t* arena, dovrik_mcp_server_config_t* records,
                               size_t capacity, size_t* count) {
  if (!records || !count) return fail(EINVAL);
  dovrik_json_t* root;
  if (dovrik_mcp_config_read(arena, &root) != 0) return -1;
  *count = 0;
  // The slot is reset with {} first, because taking an entry adds to the lists already there. An
  // entry with too many patterns is still loaded, with those that fit.
  for (const dovrik_json_t& entry : dovrik_rpc_items(dovrik_rpc_get(root, "servers")))
    if (*count < capacity && dovrik_mcp_config_name_of(&entry))
      dovrik_mcp_config_take(arena, &entry, &(records[(*count)++] = {}));
  return 0;
}

int dovrik_mcp_config_find_loaded(dovrik_arena_t* arena, const char* name,
                                  dovrik_mcp_server_config_t* out) {
  dovrik_mcp_server_config_t records[DOVRIK_MCP_CONFIG_MAX];
  size_t count;
  if (!name || !out) return fail(EINVAL);
  if (dovrik_mcp_config_load_all(arena, records, std::size(records), &count) != 0) return -1;
  // The names need no null check, since loading admits only entries that have one. The copy in
  // *out still points into the arena and lasts as long as it does.
  for (const auto& record : std::span(records, count))
    if (strcmp(record.name, name) == 0) return *out = record, 0;
  return fail(ENOENT);
}

const char* dovrik_mcp_config_strerror(int error) {
  // The number in this text has to follow DOVRIK_MCP_LIST_MAX.
  return error == E2BIG ? "a list holds at most 16 entries" : strerror(error);
}

int dovrik_mcp_config_merge_env(dovrik_arena_t* arena, dovrik_mcp_list_t names,
                                dovrik_mcp_list_t values, size_t count, const char* key,
                                const char* value, dovrik_mcp_list_t* out_names,
                                dovrik_mcp_list_t* out_values, size_t* out_count) {
  const char **new_names = copy_of(arena, names, count, 1),
             **new_values = copy_of(arena, values, count, 1);
  if (!new_names || !new_values) return fail(ENOMEM);
  bool known = false;
  for (size_t i = 0; i < count; i++)
    if (names[i] && strcmp(names[i], key) == 0) new_values[i] = value, known = true;
  // The spare slot is filled in either case but counted only for a new name. With A and B stored,
  // setting B leaves the count at 2 and setting C makes it 3.
  new_names[count] = key;
  new_values[count] = value;
  *out_names = new_names;
  *out_values = new_values;
  *out_count = count + !known;
  return 0;
}

int dovrik_mcp_config_merge_patterns(dovrik_arena_t* arena, dovrik_mcp_list_t existing,
                                     size_t existing_count, dovrik_mcp_list_t additions,
                                     size_t addition_count, dovrik_mcp_list_t* out,
                                     size_t* out_count) {
  // The extra slot keeps the request above zero when both lists are empty, as null is taken for a
  // lack of memory.
  const char** list = copy_of(arena, nullptr, 0, existing_count + addition_count + 1);
  if (!list) return fail(ENOMEM);
  size_t count = 0;
  for (size_t i = 0; i < existing_count + addition_count; i++) {
    const char* pattern = i < existing_count ? existing[i] : additions[i - existing_count];
    // The string_view makes std::count compare the text and not the pointers. {a, b} with {b, c}
    // gives a, b, c.
    if (pattern && !std::count(list, list + count, std::string_view(pattern)))
      list[count++] = pattern;
  }
  *out = list;
  *out_count = count;
  return 0;
}

bool dovrik_mcp_config_add_pattern(dovrik_arena_t* arena, const char* pattern,
                                   dovrik_mcp_list_t* list, size_t* count) {
  // A full list and a lack of memory look the same to the caller. *list and *count change only
  // after both tests have passed.
  const char** longer = *count < DOVRIK_MCP_LIST_MAX ? copy_of(arena, *list, *count, 1) : nullptr;
  if (!longer || !pattern) return false;
  longer[(*count)++] = pattern;
  *list = longer;
  return true;
}

bool dovrik_mcp_config_add_pair(dovrik_arena_t* arena, const char* name, const char* value,
                                dovrik_mcp_list_t* names, dovrik_mcp_list_t* values,
                                size_t* count) {
  // The value is added under a private count, and the shared one moves only once the name is in as
  // well. If the name fails, the extra value lies beyond *count and the pairs still match.
  size_t value_count = *count;
  return dovrik_mcp_config_add_pattern(arena, value, values, &value_count) &&
         dovrik_mcp_config_add_pattern(arena, name, names, count);
}

bool dovrik_mcp_config_add_assignment(dovrik_arena_t* arena, const char* text,
                                      dovrik_mcp_server_config_t* record) {
  // The first "=" divides the text, so "A=x=y" sets A to "x=y", while "=x" has no name and is
  // refused. The name is copied, but the value points into `text`, which must outlive the record.
  const char* equals = strchr(text, '=');
  return equals && equals != text &&
         dovrik_mcp_config_add_pair(arena, dovrik_arena_strndup(arena, text, size_t(equals - text)),
                                    equals + 1, &record->env_names, &record->env_values,
                                    &record->env_count);
}

std::span<const char* const> dovrik_mcp_config_split(dovrik_arena_t* arena, std::string_view text,
                                                     std::string_view separators) {
  // Pieces have at least one character and a separator between them, so this is the largest number
  // possible: "a,b,c" has 5 characters and 5 / 2 + 1 = 3 pieces.
  const char** list = copy_of(arena, nullptr, 0, text.size() / 2 + 1);
  size_t count = 0;
  for (size_t at = 0; list && (at = text.find_first_not_of(separators, at)) != text.npos;) {
    const size_t end = std::min(text.find_first_of(separators, at), text.size());
    if (!(list[count++] = dovrik_arena_strndup(arena, text.data() + at, end - at))) return {};
    at = end;
  }
  return {list, count};
}

std::string dovrik_mcp_config_masked(std::string_view text) {
  std::string shown(text);
  for (size_t at = 0; (at = shown.find("://", at)) != shown.npos;) {
    at += 3;
    // People leave "/" and "@" in passwords as they are, so the last "@" of the word ends it.
    const std::string_view word =
        std::string_view(shown).substr(at, shown.find_first_of(" \t", at) - at);
    // The colon must come before the first "/" as well as the last "@". In "host/a:b@c" it belongs
    // to the path and nothing is masked, and "u@h" has no colon at all.
    const size_t colon = word.find(':'), end = word.rfind('@');
    if (end != word.npos && colon < std::min(end, word.find('/')))
      shown.replace(at + colon + 1, end - colon - 1, "***");
  }
  // The value ends at "&", a quote or a blank, so that the rest of a quoted command stays
  // readable. Without such an end, the value runs to the end of the text.
  for (const std::string_view key : {"?password=", "&password="})
    for (size_t at = 0; (at = shown.find(key, at)) != shown.npos;) {
      at += key.size();
      shown.replace(at, shown.find_first_of("&'\" \t", at) - at, "***");
    }
  return shown;
}
