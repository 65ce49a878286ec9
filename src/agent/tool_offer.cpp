#include "agent/tool_offer.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "api/api_capability.h"
#include "base/arena.h"
#include "base/json.h"
#include "platform/ui_hooks.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_advice.h"
#include "tools/tool_class.h"
#include "tools/tool_registry.h"

namespace {

bool is_allowed(const dovrik_harness_config_t* config, const dovrik_tool_def_t* def) {
  if (config->no_network && dovrik_tools_uses_network(def)) return false;
  if (config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN && !dovrik_tools_serves_plan(def))
    return false;
  return dovrik_tools_is_listed(def, config->whitelist, config->whitelist_count);
}

// Is there such an entry in the working folder or above it?
bool exists_above(const char* name) {
  char folder[4096];
  if (!getcwd(folder, sizeof folder)) return false;
  for (std::string at = folder;; at.resize(at.rfind('/'))) {
    if (access((at + "/" + name).c_str(), F_OK) == 0) return true;
    if (at.find('/') == at.npos) return false;
  }
}

using tools_t = std::vector<const dovrik_tool_def_t*>;

// Takes tools of these places out, from the end, while there are too many, and adds their names to
// `left_out`.
void cut(tools_t* tools, std::initializer_list<int> places, std::string* left_out) {
  for (size_t i = tools->size(); i-- > 0 && tools->size() > DOVRIK_TOOL_OFFER_MAX;) {
    if (std::count(places.begin(), places.end(), (*tools)[i]->place) == 0) continue;
    left_out->append(left_out->empty() ? "" : ", ").append((*tools)[i]->name);
    tools->erase(tools->begin() + ptrdiff_t(i));
  }
}

// The tools of a version control system that the project does not use go first, and nobody misses
// them. Those of servers go last: the user has asked for them.
void make_room(tools_t* tools) {
  static constexpr struct {
    int place;
    const char* folder;
  } systems[] = {{DOVRIK_PLACE_SVN, ".svn/wc.db"}, {DOVRIK_PLACE_GIT, ".git"}};
  for (const auto& system : systems) {
    if (tools->size() <= DOVRIK_TOOL_OFFER_MAX) return;
    if (exists_above(system.folder)) continue;
    std::erase_if(*tools, [&system](auto* def) { return def->place == system.place; });
  }
  std::string left_out;
  cut(tools, {DOVRIK_PLACE_RARE}, &left_out);
  cut(tools, {DOVRIK_PLACE_USUAL, DOVRIK_PLACE_GIT, DOVRIK_PLACE_SVN}, &left_out);
  cut(tools, {DOVRIK_PLACE_SERVED}, &left_out);
  static std::atomic<bool> told;
  if (!left_out.empty() && !told.exchange(true))
    dovrik_platform_notice(
        ("dovrik: a request offers at most 128 tools; left out: " + left_out + "\n").c_str());
}

// Some servers make one grammar of all schemas and refuse one that counts far. Such a bound helps
// no model, and arguments are checked here anyway.
constexpr const char* counts[] = {"maxItems", "minItems", "maxLength", "minLength"};
constexpr int64_t count_max = 1000;

bool counts_far(const char* key, const dovrik_json_t& value) {
  return dovrik_json_int(&value, 0) > count_max &&
         std::any_of(std::begin(counts), std::end(counts),
                     [key](const char* name) { return strcmp(key, name) == 0; });
}

// Does the description say from where the argument counts? Without that a model guesses wrong.
bool names_base(const dovrik_json_t& description) {
  const std::string_view text = dovrik_json_str(&description, "");
  return text.starts_with("0-") || text.starts_with("1-");
}

// Writes the value without bounds that count far and, when brief, without most descriptions.
// The members of "properties" are the tool's own names, "description" among them.
void write_schema(dovrik_json_buf_t* w, const dovrik_json_t* node, bool names, bool brief) {
  if (node->type == DOVRIK_JSON_ARRAY) {
    dovrik_json_buf_begin_array(w);
    for (size_t i = 0; i < node->array.count; i++)
      write_schema(w, &node->array.items[i], false, brief);
    return dovrik_json_buf_end_array(w);
  }
  if (node->type != DOVRIK_JSON_OBJECT) return dovrik_json_buf_value(w, node);
  dovrik_json_buf_begin_object(w);
  for (const auto& [key, value] : std::span(node->object.members, node->object.count)) {
    const bool drops = brief && strcmp(key, "description") == 0 && !names_base(value);
    if (!names && (drops || counts_far(key, value))) continue;
    dovrik_json_buf_key(w, key);
    write_schema(w, &value, !names && strcmp(key, "properties") == 0, brief);
  }
  dovrik_json_buf_end_object(w);
}

const char* rewritten(const char* schema, dovrik_arena_t* arena, bool brief) {
  dovrik_json_t* root;
  if (!schema || dovrik_json_parse(schema, arena, &root) != 0) return schema;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  write_schema(w, root, false, brief);
  const char* text = dovrik_json_buf_finish(w);
  return text ? text : schema;
}

const char* full_schema(const char* schema, dovrik_arena_t* arena) {
  const bool may_count = std::any_of(std::begin(counts), std::end(counts),
                                     [schema](auto* name) { return strstr(schema ?: "", name); });
  return may_count ? rewritten(schema, arena, false) : schema;
}

}  // namespace

const char* dovrik_tool_offer_short_schema(const char* schema, dovrik_arena_t* arena) {
  return rewritten(schema, arena, true);
}

const char* dovrik_tool_offer_first_sentence(const char* text, dovrik_arena_t* arena) {
  if (!text) return nullptr;
  const char* end = text;
  while (*end && *end != '\n' && !(*end == '.' && (end[1] == ' ' || end[1] == '\n'))) end++;
  if (!*end) return text;
  const char* copy =
      dovrik_arena_strndup(arena, text, static_cast<size_t>(end - text) + (*end == '.'));
  return copy ? copy : text;
}

std::span<const dovrik_api_tool_t> dovrik_tool_offer(const dovrik_harness_config_t* config,
                                                     const dovrik_api_caps_t* caps,
                                                     dovrik_arena_t* arena) {
  if (config->no_tools || !caps->supports_tools) return {};
  struct selection_t {
    const dovrik_harness_config_t* config;
    tools_t tools;
  } selection = {config, {}};
  dovrik_tools_foreach(
      [](const dovrik_tool_def_t* def, void* user) {
        auto* s = static_cast<selection_t*>(user);
        if (is_allowed(s->config, def)) s->tools.push_back(def);
      },
      &selection);
  make_room(&selection.tools);

  const bool compact = config->tool_schema_mode && !strcmp(config->tool_schema_mode, "compact");
  auto* offer = dovrik_arena_array<dovrik_api_tool_t>(arena, selection.tools.size());
  if (!offer) return {};
  dovrik_tool_ctx_t ctx = {};
  ctx.whitelist = config->whitelist;
  ctx.whitelist_count = config->whitelist_count;
  size_t count = 0;
  for (const dovrik_tool_def_t* def : selection.tools) {
    char name[DOVRIK_TOOL_API_NAME_CAP];
    dovrik_tools_api_name(def, name);
    dovrik_api_tool_t& tool = offer[count];
    tool.name = dovrik_arena_strdup(arena, name);
    if (!tool.name) continue;
    tool.description = dovrik_tools_describe(&ctx, arena, def);
    if (compact) tool.description = dovrik_tool_offer_first_sentence(tool.description, arena);
    tool.parameters = compact ? dovrik_tool_offer_short_schema(def->parameters_schema, arena)
                              : full_schema(def->parameters_schema, arena);
    count++;
  }
  return {offer, count};
}

size_t dovrik_tool_offer_bytes(std::span<const dovrik_api_tool_t> tools) {
  size_t bytes = 0;
  for (const dovrik_api_tool_t& tool : tools)
    bytes += strlen(tool.name) + strlen(tool.description ?: "") + strlen(tool.parameters ?: "");
  return bytes;
}
