/*
 * Merges the tool servers named in a JSON file and in the configuration's lines into one list of
 * records, starts them, and starts them again once the JSON file has changed. A load notes the
 * file's stamp, gathers, starts and reports, in that order. Gathering reads the JSON first and the
 * lines second, which is what lets a line replace a value. The static state holds the arena with
 * the records' strings, the last stamp and a flag; a reload shuts the servers down before it frees
 * that arena.
 */
#include "servers/mcp/mcp_loader.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "config/config_file.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "platform/ui_hooks.h"
#include "servers/mcp/mcp.h"
#include "servers/rpc_message.h"
#include "term/output.h"
#include "term/spinner.h"

namespace {

using config_t = dovrik_mcp_server_config_t;
using stamp_t = std::array<int64_t, 4>;  // all zero: there is no file

struct {
  // Also the sign that a load was begun: while it is null, a reload check returns at once.
  dovrik_arena_t* arena;
  stamp_t stamp;
  std::atomic<bool> dirty;  // the store may be used from any thread
} loader;

// Inode and size stand beside the time, so a file swapped for another one can be told apart even
// if the times agree. Any failure of stat counts as no file.
stamp_t stamp_now() {
  struct stat s;
  if (stat(dovrik_mcp_config_path().c_str(), &s) != 0) return {};
  return {int64_t(s.st_ino), s.st_size, s.st_mtim.tv_sec, s.st_mtim.tv_nsec};
}

void warn(const std::string& text) {
  dovrik_platform_notice(("dovrik: " + dovrik_rpc_line(text, 1000) + "\n").c_str());
}

// Items between commas and blanks, or in quotes; "#" in place of one ends the list.
std::vector<std::string_view> dovrik_mcp_loader_split_list(std::string_view rest) {
  std::vector<std::string_view> items;
  // A "#" ends the list only where an item would begin, so a#b stays one item.
  for (size_t at; (at = rest.find_first_not_of(", \t")) != rest.npos && rest[at] != '#';) {
    const bool quoted = rest[at] == '"' || rest[at] == '\'';
    // A quoted item ends only at the kind of quote that opened it; commas, blanks and the other
    // quote stay inside.
    const std::string_view enders = quoted ? rest.substr(at, 1) : ", \t";
    rest.remove_prefix(at + quoted);
    const std::string_view item = rest.substr(0, rest.find_first_of(enders));
    if (!item.empty()) items.push_back(item);
    // The + 1 drops the ender as well. An item that runs to the end of the text, such as one with
    // an unclosed quote, has none, and the min keeps remove_prefix within the text.
    rest.remove_prefix(std::min(rest.size(), item.size() + 1));
  }
  return items;
}

struct gathering_t {
  dovrik_arena_t* arena;
  std::vector<config_t> records{};

  // The views end with the text being read and needn't be NUL-terminated, so records get arena
  // copies.
  const char* keep(std::string_view text) const {
    return dovrik_arena_sprintf(arena, "%s", std::string(text).c_str());
  }

  static void warn_full(const config_t& record) {
    warn("MCP server '" + std::string(record.name) +
         "' has a list of more than 16 entries; the rest is ignored");
  }

  // The pointer holds until the next new name, as growth can move the records. Both readers
  // therefore ask again for each entry or line.
  config_t* dovrik_mcp_loader_find_or_add(std::string_view name) {
    for (config_t& record : records)
      if (record.name == name) return &record;
    // Known names were found above, so a full table still accepts further settings for them.
    const char* copy = records.size() < DOVRIK_MCP_CONFIG_MAX ? keep(name) : nullptr;
    if (copy) return &records.emplace_back(config_t{.name = copy});
    warn("MCP server '" + std::string(name) + "' is ignored: 32 can be configured");
    return nullptr;
  }

  void read_json() {
    const std::string path = dovrik_mcp_config_path();
    dovrik_json_t* root;
    if (path.empty()) return;
    if (dovrik_mcp_config_read(arena, &root) != 0)
      return warn(path + (errno == EFBIG
                              ? " is ignored: it is larger than 1 MiB"
                              : " is ignored: no readable JSON with a \"servers\" array"));
    // Counts unusable entries too, so that a warning gives the entry's place in the array, from 1.
    int number = 0;
    for (const dovrik_json_t& entry : dovrik_rpc_items(dovrik_rpc_get(root, "servers"))) {
      const char* name = dovrik_mcp_config_name_of(&entry);
      number++;
      if (!name)
        warn(path + ": server " + std::to_string(number) +
             " is ignored: it needs a name, and a command or a url");
      else if (config_t* record = dovrik_mcp_loader_find_or_add(name))
        if (!dovrik_mcp_config_take(arena, &entry, record)) warn_full(*record);
    }
  }

  // Stops at the first item that is refused; those before it stay in the list.
  bool add_patterns(std::string_view value, dovrik_mcp_list_t* list, size_t* count) const {
    for (const std::string_view item : dovrik_mcp_loader_split_list(value))
      if (!dovrik_mcp_config_add_pattern(arena, keep(item), list, count)) return false;
    return true;
  }

  // The empty field is the plain line that sets the command. A bare ".header." or ".env." is
  // refused because no name follows it.
  static bool is_field(std::string_view field) {
    constexpr std::string_view whole[] = {"", ".url", ".timeout_ms", ".include", ".exclude"};
    return std::find(std::begin(whole), std::end(whole), field) != std::end(whole) ||
           (field.starts_with(".header.") && field != ".header.") ||
           (field.starts_with(".env.") && field != ".env.");
  }

  // False when a list is full.
  bool set_field(config_t* r, std::string_view field, std::string_view value) const {
    constexpr std::string_view header = ".header.", env = ".env.";
    // An empty value leaves an earlier command or url in place.
    if (field.empty() && !value.empty()) r->command = keep(value);
    if (field == ".url" && !value.empty()) r->url = keep(value);
    // Only plain digits count: "5s" or an empty value keeps the earlier timeout. A number too big
    // for long comes back from strtol as LONG_MAX and ends at 600000 like every larger value.
    if (field == ".timeout_ms" && value.find_first_not_of("0123456789") == value.npos)
      if (const long ms = strtol(std::string(value).c_str(), nullptr, 10); ms > 0)
        r->timeout_ms = int(std::min(ms, 600000L));
    if (field == ".include") return add_patterns(value, &r->include, &r->include_count);
    if (field == ".exclude") return add_patterns(value, &r->exclude, &r->exclude_count);
    if (field.starts_with(header) && field != header)
      return dovrik_mcp_config_add_pair(arena, keep(field.substr(header.size())), keep(value),
                                        &r->header_names, &r->header_values, &r->header_count);
    if (field.starts_with(env) && field != env)
      return dovrik_mcp_config_add_pair(arena, keep(field.substr(env.size())), keep(value),
                                        &r->env_names, &r->env_values, &r->env_count);
    return true;
  }

  void read_lines() {
    constexpr std::string_view prefix = "mcp.server.";
    std::string text;
    if (dovrik_config_read_text(dovrik_config_path(), &text) != 0) return;
    for (std::string_view rest = text, key, value; !rest.empty();) {
      if (!dovrik_config_split(dovrik_config_next_line(&rest), &key, &value) ||
          !key.starts_with(prefix))
        continue;
      key.remove_prefix(prefix.size());
      // "w.header.X-Key" splits at its first dot into "w" and ".header.X-Key". Without a dot the
      // whole key is the name and the field is empty.
      const std::string_view name = key.substr(0, key.find('.'));
      const std::string_view field = key.substr(name.size());
      // Checked before the lookup, so that a mistyped line adds no record.
      if (name.empty() || !is_field(field)) {
        warn("\"" + std::string(prefix) + std::string(key) +
             "\" does nothing: the lines are mcp.server.NAME = COMMAND, and behind NAME .url, "
             ".timeout_ms, .include, .exclude, .header.X or .env.X");
        continue;
      }
      config_t* record = dovrik_mcp_loader_find_or_add(name);
      if (record && !set_field(record, field, value)) warn_full(*record);
    }
  }
};

std::string started_names() {
  constexpr size_t max = 92;
  std::string names;
  for (int i = 0; i < dovrik_mcp_server_count(); i++) {
    const std::string next = (i ? ", " : "") + dovrik_rpc_line(dovrik_mcp_server_name(i));
    // Only whole names are added. If the next would pass 92 bytes, an ellipsis replaces it and all
    // after it, unless the names already fill the 92 exactly.
    if (names.size() + next.size() > max) return names.size() < max ? names + "…" : names;
    names += next;
  }
  return names.empty() ? "?" : names;
}

}  // namespace

std::vector<config_t> dovrik_mcp_loader_gather(dovrik_arena_t* arena) {
  gathering_t gathering = {arena};
  gathering.read_json();
  gathering.read_lines();
  // Dropped only now, because a later line may still bring the command or url for a name that
  // began with, say, an .env line.
  std::erase_if(gathering.records, [](const config_t& r) { return !r.command && !r.url; });
  return gathering.records;
}

void dovrik_mcp_loader_load_config() {
  if (!loader.arena && !(loader.arena = dovrik_arena_alloc(4096))) return;
  // Called for its side effect: it stores the stamp and clears the flag before the file is read,
  // so a change during the reading still shows at the next check.
  dovrik_mcp_loader_mtime_changed();
  const std::vector<config_t> records = dovrik_mcp_loader_gather(loader.arena);
  // The arena stays, so servers added to the JSON file later are still picked up by a reload.
  if (records.empty()) return;
  char line[256];
  snprintf(line, sizeof line, "Connecting MCP servers… (%zu)", records.size());
  dovrik_spinner_t* spinner = dovrik_spinner_alloc(stderr, line);
  const int64_t start = dovrik_platform_monotonic_ms();
  const int tools = dovrik_mcp_start(records.data(), records.size());
  snprintf(line, sizeof line, "✓ MCP: %s — %d tool%s, %ldms", started_names().c_str(), tools,
           tools == 1 ? "" : "s", long(dovrik_platform_monotonic_ms() - start));
  dovrik_spinner_finish(spinner, line);
  dovrik_spinner_free(spinner);
}

void dovrik_mcp_loader_cleanup() {
  dovrik_arena_free(std::exchange(loader.arena, nullptr));
}

int dovrik_mcp_loader_mtime_changed() {
  const stamp_t now = stamp_now();
  // Stores the new stamp and compares the old one. The first call compares with zeros, so an
  // existing file counts as a change.
  const bool differs = std::exchange(loader.stamp, now) != now;
  // The exchange stands first so that it runs even when the stamp differs; otherwise the flag
  // would survive and report the same change again.
  return loader.dirty.exchange(false) || differs;
}

void dovrik_mcp_loader_mark_dirty() {
  loader.dirty = true;
}

void dovrik_mcp_loader_reload_if_changed() {
  if (!loader.arena || !dovrik_mcp_loader_mtime_changed()) return;
  dovrik_out_puts(stdout, "[mcp.json change detected — reloading MCP servers]\n");
  dovrik_out_flush(stdout);
  dovrik_mcp_shutdown();
  dovrik_mcp_loader_cleanup();
  dovrik_mcp_loader_load_config();
}
