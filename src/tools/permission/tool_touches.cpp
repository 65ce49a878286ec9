/*
 * Works out what a call would touch from the argument names that its tool declares.
 * dovrik_tools_touches() looks those names up in the arguments, lets the tool's own callback add
 * more and drops repetitions. The questions whether a call only reads or uses the network combine
 * that list with what is known of the tool as a whole.
 */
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
  // The index is the touch kind, so a new kind must take the same place here.
  const char* dovrik_tool_touches_t::*names;
  const char* verb;
} slots[] = {
    {&dovrik_tool_touches_t::reads, "reads"},     {&dovrik_tool_touches_t::reads_all, "reads"},
    {&dovrik_tool_touches_t::writes, "writes"},   {&dovrik_tool_touches_t::replaces, "writes"},
    {&dovrik_tool_touches_t::removes, "removes"}, {&dovrik_tool_touches_t::runs, "runs"},
    {&dovrik_tool_touches_t::fetches, "fetches"},
};

// Arrays are walked without using up a part of the name: "edits.path" finds both paths in
// {"edits":[{"path":"a"},{"path":"b"}]}.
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

}  // namespace

std::vector<dovrik_touch_t> dovrik_tools_touches(const dovrik_tool_def_t* def,
                                                 const dovrik_json_t* args) {
  if (!def) return {};
  dovrik_touches_t found;
  for (size_t i = 0; i < std::size(slots); i++) {
    const char* names = def->touches.*slots[i].names;
    for (text_t rest = names ? names : ""; !rest.empty();) {
      text_t fallback = dovrik_take_until(&rest, ' ');
      // An entry may carry a default: "path=." touches "." only when the arguments yielded nothing
      // for path.
      const size_t before = found.items.size();
      collect(args, dovrik_take_until(&fallback, '='), dovrik_touch_kind_t(i), &found);
      if (found.items.size() == before) found.add(dovrik_touch_kind_t(i), fallback);
    }
  }
  if (def->touches.list) def->touches.list(args, &found);
  // Kind and text count together, so reading and writing the same file remain two touches.
  std::set<std::pair<int, std::string>> seen;
  std::erase_if(found.items, [&](const dovrik_touch_t& touch) {
    return !seen.emplace(touch.kind, touch.what).second;
  });
  // A member isn't moved out of a local object by itself; without this the list would be copied.
  return std::move(found.items);
}

bool dovrik_tools_call_proves_reading(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  return def && (def->is_read_only || (def->only_reads && def->only_reads(args)));
}

// Even a tool marked read-only fails here if one of its touches needs leave.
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

// Judges the tool, not a call, so having an only_reads test is enough. `def` must not be NULL.
bool dovrik_tools_serves_plan(const dovrik_tool_def_t* def) {
  return !def->hidden && !def->touches.fetches && (def->is_read_only || def->only_reads);
}

// The names point into the strings of `touches` and must not outlive them.
std::set<text_t> dovrik_tools_touch_names(const dovrik_tool_touches_t& touches) {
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

const char* dovrik_touch_verb(dovrik_touch_kind_t kind) {
  // These two kinds have no slot, so they must not be used as an index.
  if (kind == DOVRIK_TOUCH_CONNECT) return "connects to";
  return slots[kind == DOVRIK_TOUCH_START ? DOVRIK_TOUCH_RUN : kind].verb;
}
