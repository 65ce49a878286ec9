#include "tools/tool_registry.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "base/fnv1a.h"
#include "base/json.h"
#include "base/split.h"
#include "term/foreign_text.h"
#include "term/presenter.h"
#include "tools/tool_advice.h"
#include "tools/tool_diag.h"
#include "tools/tool_output.h"

namespace {

constexpr int max_tools = 256;
const dovrik_tool_def_t* registry[max_tools];
int registry_count;
std::span<const dovrik_tool_optional_family_t> optional_families;

std::span<const dovrik_tool_def_t*> tools() {
  return {registry, size_t(registry_count)};
}

// Names that models bring along from other agents.
constexpr struct {
  std::string_view alias;
  const char* name;
} aliases[] = {
    {"Bash", "bash"},
    {"Read", "read_file"},
    {"Write", "write_file"},
    {"Edit", "edit_file"},
    {"MultiEdit", "multi_edit"},
    {"LS", "list_dir"},
    {"Grep", "search_files"},
    {"Glob", "glob"},
    {"TodoWrite", "todo_write"},
    {"AskUserQuestion", "ask_user_question"},
    {"WebFetch", "web_fetch"},
    {"WebSearch", "web_search"},
};

struct callback_t {
  void (*fn)(void* data);
  void* data;
  void operator()() const {
    if (fn) fn(data);
  }
};
callback_t terminal_suspend, terminal_resume, command_done;

const dovrik_tool_def_t* find_exact(std::string_view name) {
  for (const auto* def : tools())
    if (name == def->name) return def;
  return nullptr;
}

// A tool of a server, by the name under which the model is offered it.
const dovrik_tool_def_t* find_offered(std::string_view name) {
  char offered[DOVRIK_TOOL_API_NAME_CAP];
  for (const auto* def : tools()) {
    if (!def->is_mcp) continue;
    dovrik_tools_api_name(def, offered);
    if (name == offered) return def;
  }
  return nullptr;
}

int optional_report(bool registered, char* out, size_t len) {
  int total = 0;
  size_t used = 0;
  if (out && len) *out = '\0';
  for (const auto& family : optional_families) {
    if (!family.count || (find_exact(family.probe) != nullptr) != registered) continue;
    const int count = family.count();
    total += count;
    if (!out || used + 1 >= len) continue;
    const int n =
        snprintf(out + used, len - used, "%s%s (%d)", used ? ", " : "", family.label, count);
    used = std::min(used + n, len - 1);
  }
  return total;
}

}  // namespace

int dovrik_tools_register(const dovrik_tool_def_t* def) {
  if (!def || !def->name || !def->handler || !def->parameters_schema) return DOVRIK_ERR_TOOL_SCHEMA;
  if (!dovrik_json_is_valid(def->parameters_schema)) return DOVRIK_ERR_TOOL_SCHEMA;
  if (def->is_mcp && !strchr(def->name, ':')) return DOVRIK_ERR_TOOL_SCHEMA;
  if (registry_count == max_tools) return DOVRIK_ERR_TOOL_FULL;
  if (find_exact(def->name)) return DOVRIK_ERR_TOOL_DUPLICATE;
  if (def->is_mcp) {  // endpoints refuse requests that offer a name twice
    char offered[DOVRIK_TOOL_API_NAME_CAP];
    dovrik_tools_api_name(def, offered);
    if (find_offered(offered)) return DOVRIK_ERR_TOOL_DUPLICATE;
  }
  registry[registry_count++] = def;
  return 0;
}

int dovrik_tools_register_all(const dovrik_tool_def_t* defs, size_t count) {
  for (const auto& def : std::span(defs, count))
    if (const int rc = dovrik_tools_register(&def); rc < 0) return rc;
  return int(count);
}

int dovrik_tools_unregister(const char* name) {
  for (auto& def : tools()) {
    if (!name || strcmp(def->name, name) != 0) continue;
    std::copy(&def + 1, registry + registry_count--, &def);
    return 0;
  }
  return DOVRIK_ERR_TOOL_NOT_FOUND;
}

const char* dovrik_tools_alias_in_any_case(const char* name) {
  for (const auto& row : aliases)
    if (strcasecmp(row.alias.data(), name) == 0) return row.name;
  return nullptr;
}

const char* dovrik_tools_canonical_name(const char* name) {
  if (name)
    for (const auto& row : aliases)
      if (row.alias == name) return row.name;
  return name;
}

const dovrik_tool_def_t* dovrik_tools_find(const char* name) {
  if (!name) return nullptr;
  if (const auto* def = find_exact(name)) return def;
  if (const auto* def = find_exact(dovrik_tools_canonical_name(name))) return def;
  const std::string_view sent = name;
  if (const size_t colons = sent.find("::"); colons != sent.npos) {
    const std::string_view server = sent.substr(0, colons), tool = sent.substr(colons + 2);
    for (const auto* def : tools()) {
      const std::string_view full = def->name;
      if (full.size() == sent.size() - 1 && full[colons] == ':' && full.starts_with(server) &&
          full.ends_with(tool))
        return def;
    }
  }
  return find_offered(sent);
}

int dovrik_tools_count() {
  return registry_count;
}

void dovrik_tools_foreach(dovrik_tool_each_fn fn, void* user) {
  for (int i = 0; i < registry_count; i++) fn(registry[i], user);
}

void dovrik_tools_api_name(const dovrik_tool_def_t* def, char out[DOVRIK_TOOL_API_NAME_CAP]) {
  constexpr size_t max = DOVRIK_TOOL_API_NAME_CAP - 1, hash_len = 9;
  const std::string_view name = def->name;
  size_t n = 0;
  bool cut = false;
  auto put = [&](char c) { n < max ? void(out[n++] = c) : void(cut = true); };
  for (const char c : name) {
    const bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                       c == '_' || c == '-';
    if (plain || !def->is_mcp) {
      put(c);
    } else if (c == ':') {
      put('_');
      put('_');
    } else if (n == 0 || out[n - 1] != '_') {
      put('_');
    }
  }
  out[n] = '\0';
  if (cut)
    snprintf(out + max - hash_len, hash_len + 1, "_%08x",
             dovrik_fnv1a32(DOVRIK_FNV1A32_BASIS, name.data(), name.size()));
}

char* dovrik_tools_schema_array(dovrik_arena_t* arena) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  char name[DOVRIK_TOOL_API_NAME_CAP];
  dovrik_json_buf_begin_array(w);
  for (const auto* def : tools()) {
    dovrik_tools_api_name(def, name);
    dovrik_json_buf_begin_object(w);
    dovrik_json_buf_key(w, "type");
    dovrik_json_buf_string(w, "function");
    dovrik_json_buf_key(w, "function");
    dovrik_json_buf_begin_object(w);
    dovrik_json_buf_key(w, "name");
    dovrik_json_buf_string(w, name);
    if (const char* description = dovrik_tools_describe(nullptr, arena, def)) {
      dovrik_json_buf_key(w, "description");
      dovrik_json_buf_string(w, description);
    }
    dovrik_json_buf_key(w, "parameters");
    dovrik_json_buf_raw(w, def->parameters_schema);
    dovrik_json_buf_end_object(w);
    dovrik_json_buf_end_object(w);
  }
  dovrik_json_buf_end_array(w);
  return dovrik_json_buf_finish(w);
}

void dovrik_tools_set_optional_families(std::span<const dovrik_tool_optional_family_t> families) {
  optional_families = families;
}

int dovrik_tools_optional_missing(char* out, size_t len) {
  return optional_report(false, out, len);
}

int dovrik_tools_optional_present(char* out, size_t len) {
  return optional_report(true, out, len);
}

void dovrik_tools_foreach_unavailable(dovrik_tool_each_fn fn, void* user) {
  for (const auto& family : optional_families)
    if (family.foreach && !dovrik_tools_command_on_path(family.command)) family.foreach (fn, user);
}

const dovrik_tool_def_t* dovrik_tools_optional_family_of(const char* name,
                                                         const char** out_command) {
  if (!name || !*name) return nullptr;
  struct search_t {
    const char* name;
    const dovrik_tool_def_t* found;
  } search = {name, nullptr};
  for (const auto& family : optional_families) {
    if (!family.foreach || dovrik_tools_command_on_path(family.command)) continue;
    family.foreach (
        [](const dovrik_tool_def_t* def, void* user) {
          auto* s = static_cast<search_t*>(user);
          if (!s->found && strcmp(def->name, s->name) == 0) s->found = def;
        },
        &search);
    if (!search.found) continue;
    if (out_command) *out_command = family.command;
    return search.found;
  }
  return nullptr;
}

int dovrik_tools_name_distance(const char* a, const char* b) {
  return edit_distance(a, b);
}

bool dovrik_tools_no_picker() {
  const char* value = getenv("DOVRIK_NO_PICKER");
  return value && *value && *value != '0';
}

void dovrik_tools_set_terminal_handover(void (*suspend)(void* data), void (*resume)(void* data),
                                        void* data) {
  terminal_suspend = {suspend, data};
  terminal_resume = {resume, data};
}

void dovrik_tools_terminal_suspend() {
  terminal_suspend();
}

void dovrik_tools_terminal_resume() {
  terminal_resume();
}

void dovrik_tools_set_command_done_hook(void (*fn)(void* data), void* data) {
  command_done = {fn, data};
}

void dovrik_tools_command_done() {
  command_done();
}

void dovrik_tools_progress_printf(const dovrik_tool_ctx_t* ctx, const char* format, ...) {
  if (!ctx || !ctx->presenter || !ctx->presenter->tool_line) return;
  char line[512];
  va_list args;
  va_start(args, format);
  const int n = vsnprintf(line, sizeof line, format, args);
  va_end(args);
  if (n < 0) return;
  const std::string shown = dovrik_text_spelled_out({line, std::min(size_t(n), sizeof line - 1)});
  ctx->presenter->tool_line(shown.c_str(), shown.size(), 0, ctx->presenter->user);
}

bool dovrik_tools_glob_list_match(const char* list, const char* s) {
  for (const std::string_view entry : dovrik_split_trimmed(list ? list : "", ','))
    if (dovrik_fnmatch(std::string(entry).c_str(), s, 0) == 0) return true;
  return false;
}
