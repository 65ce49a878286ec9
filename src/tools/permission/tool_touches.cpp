#include "tools/permission/tool_touches.h"

#include <algorithm>
#include <set>
#include <span>
#include <utility>

#include "base/arena.h"
#include "base/json.h"
#include "base/split.h"
#include "tools/tool_class.h"

namespace {

using text_t = std::string_view;

// In the order of the kinds.
constexpr struct {
  const char* dovrik_tool_touches_t::*names;
  const char* verb;
} slots[] = {
    {&dovrik_tool_touches_t::reads, "reads"},     {&dovrik_tool_touches_t::reads_all, "reads"},
    {&dovrik_tool_touches_t::writes, "writes"},   {&dovrik_tool_touches_t::replaces, "writes"},
    {&dovrik_tool_touches_t::removes, "removes"}, {&dovrik_tool_touches_t::runs, "runs"},
    {&dovrik_tool_touches_t::fetches, "fetches"},
};

void collect(const dovrik_json_t* node, text_t name, dovrik_touch_kind_t kind,
             dovrik_touches_t* out) {
  if (!node) return;
  if (node->type == DOVRIK_JSON_ARRAY) {
    for (const auto& item : std::span(node->array.items, node->array.count))
      collect(&item, name, kind, out);
  } else if (name.empty()) {
    out->add(kind, dovrik_json_str(node, ""));
  } else {
    const std::string key(dovrik_take_until(&name, '.'));
    collect(dovrik_json_object_get(node, key.c_str()), name, kind, out);
  }
}

bool looks_touched(text_t key) {
  constexpr text_t words[] = {
      "path",   "paths",     "file",     "files", "filename", "dir",     "dirs",
      "folder", "directory", "workdir",  "cwd",   "source",   "sources", "destination",
      "dest",   "command",   "commands", "url",   "urls",     "joblog",  "patch"};
  const auto is_one = [&](text_t word) {
    return std::find(std::begin(words), std::end(words), word) != std::end(words);
  };
  // The last word says what a thing is: "file_pattern" is no file, "path_a" is a path.
  if (key.size() > 2 && key[key.size() - 2] == '_') key.remove_suffix(2);
  return is_one(key.substr(key.rfind('_') + 1));  // none: npos + 1 is 0
}

struct argument_t {
  std::string name;
  bool is_text;
};

void list_arguments(const dovrik_json_t* schema, const std::string& name,
                    std::vector<argument_t>* out) {
  if (!schema) return;
  const dovrik_json_t* type = dovrik_json_object_get(schema, "type");
  bool is_text = text_t(dovrik_json_str(type, "")) == "string";
  for (size_t i = 0; dovrik_json_array_get(type, i); i++)
    is_text |= text_t(dovrik_json_str(dovrik_json_array_get(type, i), "")) == "string";
  out->push_back({name, is_text && !dovrik_json_object_get(schema, "enum")});
  list_arguments(dovrik_json_object_get(schema, "items"), name, out);
  for (const char* key : {"oneOf", "anyOf", "allOf"})
    for (size_t i = 0; auto* one = dovrik_json_array_get(dovrik_json_object_get(schema, key), i);
         i++)
      list_arguments(one, name, out);
  const dovrik_json_t* members = dovrik_json_object_get(schema, "properties");
  if (!members || members->type != DOVRIK_JSON_OBJECT) return;
  for (const auto& member : std::span(members->object.members, members->object.count))
    list_arguments(&member.value, name.empty() ? member.key : name + "." + member.key, out);
}

std::set<text_t> declared_names(const dovrik_tool_touches_t& touches) {
  std::set<text_t> names;
  const auto add = [&](const char* list) {
    for (text_t rest = list ? list : ""; !rest.empty();) {
      text_t entry = dovrik_take_until(&rest, ' ');
      names.insert(dovrik_take_until(&entry, '='));
    }
  };
  for (const auto& slot : slots) add(touches.*slot.names);
  add(touches.others);
  return names;
}

}  // namespace

std::vector<dovrik_touch_t> dovrik_tools_touches(const dovrik_tool_def_t* def,
                                                 const dovrik_json_t* args) {
  if (!def) return {};
  dovrik_touches_t found;
  for (size_t i = 0; i < std::size(slots); i++) {
    const char* names = def->touches.*slots[i].names;
    for (text_t rest = names ? names : ""; !rest.empty();) {
      text_t fallback = dovrik_take_until(&rest, ' ');
      const size_t before = found.items.size();
      collect(args, dovrik_take_until(&fallback, '='), dovrik_touch_kind_t(i), &found);
      if (found.items.size() == before) found.add(dovrik_touch_kind_t(i), fallback);
    }
  }
  if (def->touches.list) def->touches.list(args, &found);
  std::set<std::pair<int, std::string>> seen;
  std::erase_if(found.items, [&](const dovrik_touch_t& touch) {
    return !seen.emplace(touch.kind, touch.what).second;
  });
  return std::move(found.items);
}

bool dovrik_tools_call_proves_reading(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  return def && (def->is_read_only || (def->only_reads && def->only_reads(args)));
}

bool dovrik_tools_call_only_reads(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  if (!dovrik_tools_call_proves_reading(def, args)) return false;
  for (const auto& touch : dovrik_tools_touches(def, args))
    if (dovrik_touch_needs_leave(touch.kind)) return false;
  return true;
}

bool dovrik_tools_call_uses_network(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  if (dovrik_tools_uses_network(def)) return true;
  for (const auto& touch : dovrik_tools_touches(def, args))
    if (touch.kind == DOVRIK_TOUCH_FETCH || touch.kind == DOVRIK_TOUCH_CONNECT) return true;
  return false;
}

bool dovrik_tools_serves_plan(const dovrik_tool_def_t* def) {
  return !def->hidden && !def->touches.fetches && (def->is_read_only || def->only_reads);
}

bool dovrik_tools_touches_declared(const dovrik_tool_def_t* def) {
  return def && (def->touches.list || !declared_names(def->touches).empty());
}

std::string dovrik_tools_touches_mismatch(const dovrik_tool_def_t* def) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* schema = nullptr;
  dovrik_json_parse(def->parameters_schema, scratch, &schema);
  std::vector<argument_t> arguments;
  list_arguments(schema, "", &arguments);
  const std::set<text_t> declared = declared_names(def->touches);
  for (const auto& [name, is_text] : arguments)
    if (is_text && looks_touched(text_t(name).substr(name.rfind('.') + 1)) && !declared.count(name))
      return name;
  for (const text_t name : declared)
    if (std::none_of(arguments.begin(), arguments.end(),
                     [&](const argument_t& argument) { return argument.name == name; }))
      return std::string(name);
  return "";
}

const char* dovrik_touch_verb(dovrik_touch_kind_t kind) {
  if (kind == DOVRIK_TOUCH_CONNECT) return "connects to";
  return slots[kind == DOVRIK_TOUCH_START ? DOVRIK_TOUCH_RUN : kind].verb;
}
