/*
 * Chooses the tools that go with a request and how fully each is described. The context keeps two
 * lists of names: `offered`, in the order in which tools are sent, and `joined`, those that came
 * in or were described in full because the model called or asked for them. dovrik_tool_offer adds
 * to the first; dovrik_tool_offer_note_call adds to both between requests, which shows in the next
 * offer. Since names are only appended, tools sent before keep their order. Measuring makes the
 * same offer and then puts the lists back.
 */
#include "agent/tool_offer.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "api/api_capability.h"
#include "base/arena.h"
#include "base/json.h"
#include "state/context.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_advice.h"
#include "tools/tool_class.h"
#include "tools/tool_registry.h"

namespace {

using tools_t = std::vector<const dovrik_tool_def_t*>;
using names_t = std::vector<std::string>;

bool holds(const names_t& names, const char* name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

bool is_tool_info(const dovrik_tool_def_t* def) {
  return strcmp(def->name, "tool_info") == 0;
}

// All conditions must hold: being on the whitelist does not help a tool that uses the network when
// that is off, or one that does not serve a plan in plan mode.
bool is_allowed(const dovrik_harness_config_t* config, const dovrik_tool_def_t* def) {
  if (config->no_network && dovrik_tools_uses_network(def)) return false;
  if (config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN && !dovrik_tools_serves_plan(def))
    return false;
  return dovrik_tools_is_listed(def, config->whitelist, config->whitelist_count);
}

tools_t allowed_tools(const dovrik_harness_config_t* config) {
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
  // A member of a local object is not moved by a plain return, so std::move spares a copy.
  return std::move(selection.tools);
}

// --- Which tools ---

// Leaves no more than `room` of the tools. What is asked for least goes first, from the end.
void cut(tools_t* tools, size_t room) {
  // Common here means all but essential and served tools, so it covers more places than spare and
  // rare, which go first anyway.
  const auto is_common = [](const dovrik_tool_def_t* def) {
    return def->place != DOVRIK_PLACE_ESSENTIAL && def->place != DOVRIK_PLACE_SERVED;
  };
  // Walks from the end, so an erased entry does not shift those still to be looked at, and stops
  // as soon as the rest fits.
  const auto drop = [&](auto goes) {
    for (size_t i = tools->size(); i-- > 0 && tools->size() > room;)
      if (goes((*tools)[i])) tools->erase(tools->begin() + ptrdiff_t(i));
  };
  // Each pass runs only as far as the ones before it left too many. With room for 3 of an
  // essential, a spare, a rare, a served and a usual tool, the spare and the rare one go and the
  // later passes do nothing.
  drop([](auto* def) { return def->place == DOVRIK_PLACE_SPARE; });
  drop([](auto* def) { return def->place == DOVRIK_PLACE_RARE; });
  // Among common tools those without a brief text go before those that have one.
  drop([&](auto* def) { return is_common(def) && !def->brief.text; });
  drop([&](auto* def) { return is_common(def); });
  drop([](auto* def) { return def->place == DOVRIK_PLACE_SERVED; });
  // Reached with too many only when essential tools alone exceed the room; then the last of them
  // go.
  drop([](auto*) { return true; });
}

class offer_t {
 public:
  offer_t(const dovrik_harness_config_t* config, dovrik_context_t* context)
      : config_(config), state_(dovrik_context_tools(context)), allowed_(allowed_tools(config)) {
    // A context without tool state gets an empty one that lives as long as this object, so the
    // code below needs no null checks and what is noted there is lost afterwards.
    if (!state_) state_ = &none_;
    // Without tool_info the model could learn nothing of the others.
    is_brief_ = strcmp(config->tool_schema_mode ?: "", "compact") == 0 &&
                !config->offers_whitelist &&
                std::any_of(allowed_.begin(), allowed_.end(), is_tool_info);
  }
  // `state_` may point to `none_` in this same object; a copy would point into the original.
  offer_t(const offer_t&) = delete;
  offer_t& operator=(const offer_t&) = delete;

  tools_t select() {
    // The caller's list is offered as it stands: no limit, no question of use, and nothing is
    // noted in the state.
    if (config_->offers_whitelist) return allowed_;
    tools_t tools, fresh;
    // The outer loop goes over the names, which keeps the order of earlier requests. A tool that
    // is not allowed now is left out but stays in the state, so it returns to its place once it is
    // allowed again. Whether it is still of use is not asked.
    for (const std::string& name : state_->offered)
      for (const dovrik_tool_def_t* def : allowed_)
        if (name == def->name) tools.push_back(def);
    // In brief mode a tool without a brief text is not offered on its own; others() names it, and
    // it comes in when the model asks for it.
    for (const dovrik_tool_def_t* def : allowed_)
      if (is_of_use(def) && (!is_brief_ || def->brief.text) && !holds(state_->offered, def->name))
        fresh.push_back(def);
    // The last places are for what the model asks for.
    constexpr size_t places = DOVRIK_TOOL_OFFER_MAX - 8;
    // min keeps the subtraction from wrapping below zero once joined tools have used some of the
    // last 8 places. The room is then 0 and no fresh tool is added.
    cut(&fresh, places - std::min(state_->offered.size(), places));
    for (const dovrik_tool_def_t* def : fresh) state_->offered.emplace_back(def->name);
    tools.insert(tools.end(), fresh.begin(), fresh.end());
    return tools;
  }

  bool describes_briefly(const dovrik_tool_def_t* def) const {
    // Once a tool is in `joined`, it is described in full even in compact mode.
    return is_brief_ && def->brief.text && !holds(state_->joined, def->name);
  }

  // A line a family with the names of the tools that are not described from the start. Those that
  // have joined since stay in it: it is part of what must not change.
  std::string others() {
    // A vector rather than a map, so families stand in the order in which their first tool
    // appears.
    std::vector<std::pair<std::string, std::string>> families;
    for (const dovrik_tool_def_t* def : allowed_) {
      // A tool that joined later is in both lists and counts as not described here, which keeps
      // its name in the line. In brief mode the brief text alone decides.
      const bool is_described =
          is_brief_ ? def->brief.text != nullptr
                    : holds(state_->offered, def->name) && !holds(state_->joined, def->name);
      if (config_->offers_whitelist || is_described || def->hidden || !is_of_use(def)) continue;
      char name[DOVRIK_TOOL_API_NAME_CAP];
      dovrik_tools_api_name(def, name);
      const std::string family = family_of(def);
      auto place = std::find_if(families.begin(), families.end(),
                                [&family](const auto& entry) { return entry.first == family; });
      // insert may move the entries, so `place` is taken anew from its result.
      if (place == families.end()) place = families.insert(place, {family, ""});
      place->second.append(place->second.empty() ? "" : ", ").append(name);
    }
    std::string text;
    for (const auto& [family, names] : families)
      text.append("\n- ").append(family).append(": ").append(names);
    return text;
  }

 private:
  // To answer for a family may mean to look at many files.
  bool is_of_use(const dovrik_tool_def_t* def) {
    // A tool without such a function is of use. Tools that share one share its answer, which is
    // kept for the life of this object.
    if (!def->is_of_use) return true;
    for (const auto& [asked, answer] : answers_)
      if (asked == def->is_of_use) return answer;
    return answers_.emplace_back(def->is_of_use, def->is_of_use(config_->api)).second;
  }

  // The server's name, or that of the folder in which the record stands.
  static std::string family_of(const dovrik_tool_def_t* def) {
    std::string_view name = def->name;
    // "git:log" gives "server git"; a name without a colon is taken whole.
    if (def->is_mcp) return "server " + std::string(name.substr(0, name.find(':')));
    // "src/tools/git/log.cpp" is cut to "src/tools/git" and then to "git". Without a slash the
    // file name itself is the family.
    name = def->file;
    name = name.substr(0, name.rfind('/'));
    return std::string(name.substr(name.rfind('/') + 1));
  }

  const dovrik_harness_config_t* config_;
  dovrik_context_tools_t none_;
  // The context's own state or `none_`. select() writes to it, so choosing is not free of effects.
  dovrik_context_tools_t* state_;
  const tools_t allowed_;
  std::vector<std::pair<bool (*)(const dovrik_api_config_t*), bool>> answers_;
  bool is_brief_;
};

// --- How they are described ---

// Writes schemas without what the model can do without. Arguments are checked here anyway, and some
// servers make one grammar of all schemas and refuse one that counts far.
class schema_writer_t {
 public:
  // `arguments` names those that are shown, without descriptions; null: all of them, with theirs.
  schema_writer_t(dovrik_arena_t* arena, const char* arguments)
      : w_(dovrik_json_buf_new(arena)), arguments_(arguments) {}

  // For one schema a writer, as the buffer is finished here. May give null, which short_schema
  // answers with the original text.
  const char* write(const dovrik_json_t* schema) {
    write_schema(schema, true);
    return dovrik_json_buf_finish(w_);
  }

 private:
  static bool is_one_of(const char* key, std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(),
                       [key](const char* name) { return strcmp(key, name) == 0; });
  }

  // True when a key can be left out. The fallback values are picked so that a value of another
  // type keeps its key.
  bool is_idle(const char* key, const dovrik_json_t& value, const dovrik_json_t* schema) const {
    constexpr int64_t ordinary_length = 64, ordinary_number = 1000;
    if (arguments_ && is_one_of(key, {"description", "default", "examples", "pattern"}))
      return true;
    // Only a plain false is dropped; true or a schema in its place says something and stays.
    if (strcmp(key, "additionalProperties") == 0) return dovrik_json_bool(&value, 1) == 0;
    // Lower bounds of 1 or less go, so "minItems": 1 is dropped and 2 is kept.
    if (is_one_of(key, {"minItems", "minLength", "minimum"}))
      return dovrik_json_int(&value, 2) <= 1;
    // A "maxLength" of 64 is dropped and one of 63 kept; for "maximum" below, the border lies
    // between 1000 and 999.
    if (is_one_of(key, {"maxItems", "maxLength"}))
      return dovrik_json_int(&value, 0) >= ordinary_length;
    if (strcmp(key, "maximum") == 0) return dovrik_json_int(&value, 0) >= ordinary_number;
    if (strcmp(key, "default") != 0) return false;
    const char* description = dovrik_json_str(dovrik_json_object_get(schema, "description"), "");
    // A default of false goes, and so does one whose description already speaks of a default, in
    // upper or lower case.
    return dovrik_json_bool(&value, 1) == 0 || strcasestr(description, "default");
  }

  bool is_shown(const char* name, const dovrik_json_t* schema, bool top) const {
    if (!arguments_) return true;
    // The blanks on both sides make it match whole words: "path" is not found in "path_glob line".
    // An empty list shows no argument at the top.
    if (top)
      return (" " + std::string(arguments_) + " ").find(" " + std::string(name) + " ") !=
             std::string::npos;
    // Inside nested objects the list of names does not apply. The required arguments are shown
    // there, or all of them when nothing is said about what is required.
    const dovrik_json_t* required = dovrik_json_object_get(schema, "required");
    for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(required, i); i++)
      if (strcmp(dovrik_json_str(item, ""), name) == 0) return true;
    return !required;
  }

  void write_value(const char* key, const dovrik_json_t& value) {
    // What stands under these keys is data, not a schema, and is copied unchanged. Otherwise an
    // enum value with a member called "default" could lose it.
    const bool is_data = is_one_of(key, {"default", "enum", "examples", "const", "required"});
    if (value.type == DOVRIK_JSON_OBJECT && !is_data) return write_schema(&value, false);
    if (value.type != DOVRIK_JSON_ARRAY || is_data) return dovrik_json_buf_value(w_, &value);
    dovrik_json_buf_begin_array(w_);
    // Elements of arrays such as "anyOf" may be schemas themselves. They get an empty key, which
    // matches none of the data keys.
    for (size_t i = 0; i < value.array.count; i++) write_value("", value.array.items[i]);
    dovrik_json_buf_end_array(w_);
  }

  void write_schema(const dovrik_json_t* schema, bool top) {
    dovrik_json_buf_begin_object(w_);
    for (const auto& [key, value] : std::span(schema->object.members, schema->object.count)) {
      if (is_idle(key, value, schema)) continue;
      dovrik_json_buf_key(w_, key);
      // Below "properties" the keys are names of arguments. They bypass is_idle, so an argument
      // that is called "pattern" or "default" is not taken for a keyword.
      if (strcmp(key, "properties") != 0 || value.type != DOVRIK_JSON_OBJECT) {
        write_value(key, value);
        continue;
      }
      dovrik_json_buf_begin_object(w_);
      for (const auto& [name, argument] : std::span(value.object.members, value.object.count)) {
        if (!is_shown(name, schema, top)) continue;
        dovrik_json_buf_key(w_, name);
        write_value("", argument);
      }
      dovrik_json_buf_end_object(w_);
    }
    dovrik_json_buf_end_object(w_);
  }

  dovrik_json_buf_t* w_;
  const char* arguments_;
};

// Shortening is optional: a schema that is null, does not parse, is no object or cannot be written
// comes back as it was. The result may therefore be the record's own text and not one in the
// arena.
const char* short_schema(const char* schema, const char* arguments, dovrik_arena_t* arena) {
  dovrik_json_t* root;
  if (!schema || dovrik_json_parse(schema, arena, &root) != 0 || root->type != DOVRIK_JSON_OBJECT)
    return schema;
  return schema_writer_t(arena, arguments).write(root) ?: schema;
}

}  // namespace

std::span<const dovrik_api_tool_t> dovrik_tool_offer(const dovrik_harness_config_t* config,
                                                     const dovrik_api_caps_t* caps,
                                                     dovrik_context_t* context,
                                                     dovrik_arena_t* arena) {
  // Comes before the offer is made, so a request without tools leaves the state alone.
  if (config->no_tools || !caps->supports_tools) return {};
  offer_t offer(config, context);
  const tools_t tools = offer.select();
  auto* out = dovrik_arena_array<dovrik_api_tool_t>(arena, tools.size());
  if (!out) return {};
  dovrik_tool_ctx_t ctx = {};
  ctx.whitelist = config->whitelist;
  ctx.whitelist_count = config->whitelist_count;
  size_t count = 0;
  for (const dovrik_tool_def_t* def : tools) {
    char name[DOVRIK_TOOL_API_NAME_CAP];
    dovrik_tools_api_name(def, name);
    dovrik_api_tool_t& tool = out[count];
    tool.name = dovrik_arena_strdup(arena, name);
    // `count` does not move on, so the next tool takes this slot and the result has no gap.
    if (!tool.name) continue;
    const bool brief = offer.describes_briefly(def);
    tool.description = brief ? dovrik_tools_advice(&ctx, arena, def->brief.text)
                             : dovrik_tools_describe(&ctx, arena, def);
    // In brief mode a missing argument list becomes "", which hides all arguments at the top. Null
    // would mean the opposite and show them all with descriptions.
    tool.parameters =
        short_schema(def->parameters_schema, brief ? def->brief.arguments ?: "" : nullptr, arena);
    // Only tool_info carries the list of the other tools, since it is the one to ask about them.
    if (const std::string others = is_tool_info(def) ? offer.others() : ""; !others.empty())
      tool.description =
          dovrik_arena_sprintf(arena, "%s  Ask here about one of these before you call it:%s",
                               tool.description ?: "", others.c_str());
    count++;
  }
  return {out, count};
}

size_t dovrik_tool_offer_measure(const dovrik_harness_config_t* config,
                                 const dovrik_api_caps_t* caps, dovrik_context_t* context) {
  const dovrik_arena_scope_t arena;
  dovrik_context_tools_t* state = dovrik_context_tools(context);
  // Making an offer adds names to the state. The copy is put back below, so that measuring does
  // not count as having offered anything.
  const dovrik_context_tools_t present = state ? *state : dovrik_context_tools_t{};
  const size_t bytes = dovrik_tool_offer_bytes(dovrik_tool_offer(config, caps, context, arena));
  if (state) *state = present;
  return bytes;
}

void dovrik_tool_offer_note_call(const dovrik_harness_config_t* config, dovrik_context_t* context,
                                 const dovrik_tool_def_t* def, const char* arguments) {
  // Notes what the model called or asked about. This changes only the state; the tool appears when
  // the next offer is made.
  dovrik_context_tools_t* state = dovrik_context_tools(context);
  if (!def || !state || config->offers_whitelist) return;
  // Beyond the limit the tool is not noted, so neither list grows through it.
  const auto join = [state](const dovrik_tool_def_t* tool) {
    if (state->offered.size() >= DOVRIK_TOOL_OFFER_MAX) return;
    state->offered.emplace_back(tool->name);
    state->joined.emplace_back(tool->name);
  };
  // A tool may be called by a name the model saw only in the list of others; from then on it is
  // offered.
  if (!holds(state->offered, def->name)) join(def);
  char name[DOVRIK_TOOL_API_NAME_CAP] = "";
  // Only a call of tool_info that names a tool goes further. For the rest the work is done.
  if (!is_tool_info(def) || !dovrik_json_peek_str(arguments ?: "", "name", name, sizeof name))
    return;
  const dovrik_tool_def_t* asked = dovrik_tools_find(name);
  if (!asked || holds(state->joined, asked->name)) return;
  // A tool that was not offered joins in full. One that was offered briefly is only added to
  // `joined`, which makes describes_briefly() say no the next time. Outside compact mode it is
  // already described in full and nothing changes.
  if (!holds(state->offered, asked->name))
    join(asked);
  else if (asked->brief.text && strcmp(config->tool_schema_mode ?: "", "compact") == 0)
    state->joined.emplace_back(asked->name);  // now in full
}

// Counts the texts alone, without the JSON around them. Name needs no null check, as
// dovrik_tool_offer leaves out tools without one.
size_t dovrik_tool_offer_bytes(std::span<const dovrik_api_tool_t> tools) {
  size_t bytes = 0;
  for (const dovrik_api_tool_t& tool : tools)
    bytes += strlen(tool.name) + strlen(tool.description ?: "") + strlen(tool.parameters ?: "");
  return bytes;
}
