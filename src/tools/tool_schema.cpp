#include "tools/tool_schema.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "text/regex.h"

namespace {

std::string_view text_of(const dovrik_json_t& node) {
  return {node.string.bytes, node.string.length};
}

std::span<const dovrik_json_t> items_of(const dovrik_json_t* array) {
  return {array->array.items, array->array.count};
}

bool is(const dovrik_json_t* node, dovrik_json_type_t type) {
  return node && node->type == type;
}

bool is_number(const dovrik_json_t* node) {
  return is(node, DOVRIK_JSON_INT) || is(node, DOVRIK_JSON_DOUBLE);
}

const char* kind_of(const dovrik_json_t* value) {
  if (!value) return "null";
  switch (value->type) {
    case DOVRIK_JSON_NULL:
      return "null";
    case DOVRIK_JSON_BOOL:
      return "boolean";
    case DOVRIK_JSON_INT:
    case DOVRIK_JSON_DOUBLE:
      return "number";
    case DOVRIK_JSON_STRING:
      return "string";
    case DOVRIK_JSON_ARRAY:
      return "array";
    case DOVRIK_JSON_OBJECT:
      return "object";
  }
  return "unknown";
}

bool equal(const dovrik_json_t& a, const dovrik_json_t& b) {
  if (a.type != b.type) return false;
  switch (a.type) {
    case DOVRIK_JSON_NULL:
      return true;
    case DOVRIK_JSON_BOOL:
      return a.boolean == b.boolean;
    case DOVRIK_JSON_INT:
      return a.integer == b.integer;
    case DOVRIK_JSON_DOUBLE:
      return a.real == b.real;
    case DOVRIK_JSON_STRING:
      return text_of(a) == text_of(b);
    default:
      return false;
  }
}

// Where the checked value sits in the arguments, from the inside out; spelled out only for
// messages.
struct place_t {
  const place_t* outer;
  const char* name;  // a member, the whole label at the outermost place, NULL for an element
  size_t index;

  std::string label() const {
    if (!outer) return name;
    return outer->label() + (name ? "." + std::string(name) : "[" + std::to_string(index) + "]");
  }
};

// " (known: a, b)", or "" without any.
std::string known_names(const dovrik_json_t* properties) {
  std::string names;
  if (is(properties, DOVRIK_JSON_OBJECT))
    for (const auto& [name, _] : std::span(properties->object.members, properties->object.count))
      names += (names.empty() ? " (known: " : ", ") + std::string(name);
  return names.empty() ? " (it takes no arguments)" : names + ")";
}

int64_t limit(const dovrik_json_t* schema, const char* key, int64_t fallback) {
  return dovrik_json_int(dovrik_json_object_get(schema, key), fallback);
}

std::string allowed_values(const dovrik_json_t* list) {
  std::string values;
  for (const auto& item : items_of(list))
    if (item.type == DOVRIK_JSON_STRING)
      values += (values.empty() ? " (" : ", ") + std::string(text_of(item));
  return values.empty() ? "" : values + ")";
}

// Runs one check. Messages go to the arena, or nowhere during the trials of oneOf.
struct checker_t {
  dovrik_arena_t* arena;
  const char** out_msg;
  bool foreign = false;  // refuse only what is wrong in any dialect; the server checks the rest

  template <class... Args>
  int fail(const place_t& at, const char* format, Args... args) const {
    if (!out_msg) return DOVRIK_ERR_TOOL_SCHEMA;
    char text[512];
    snprintf(text, sizeof text, format, args...);
    *out_msg = dovrik_arena_sprintf(arena, "%.255s%s", at.label().c_str(), text);
    return DOVRIK_ERR_TOOL_SCHEMA;
  }

  bool has_type(const dovrik_json_t* value, const dovrik_json_t& name) const {
    return dovrik_tools_schema_type_is(value, name.string.bytes) ||
           (foreign && text_of(name) == "integer" && is(value, DOVRIK_JSON_DOUBLE) &&
            value->real == std::trunc(value->real));
  }

  int check(const dovrik_json_t* schema, const dovrik_json_t* value, const place_t& at) const;
  int check_type(const dovrik_json_t* type, const dovrik_json_t* value, const place_t& at) const;
  int check_one_of(const dovrik_json_t* list, const dovrik_json_t* value, const place_t& at) const;
  int check_string(const dovrik_json_t* schema, const dovrik_json_t* value,
                   const place_t& at) const;
  int check_object(const dovrik_json_t* schema, const dovrik_json_t* value,
                   const place_t& at) const;
  int check_array(const dovrik_json_t* schema, const dovrik_json_t* value, const place_t& at) const;
};

int checker_t::check_type(const dovrik_json_t* type, const dovrik_json_t* value,
                          const place_t& at) const {
  std::string expected;
  if (is(type, DOVRIK_JSON_STRING)) {
    if (has_type(value, *type)) return 0;
    expected = type->string.bytes;
  } else if (is(type, DOVRIK_JSON_ARRAY)) {
    for (const auto& name : items_of(type)) {
      if (name.type != DOVRIK_JSON_STRING) continue;
      if (has_type(value, name)) return 0;
      expected += (expected.empty() ? "" : " or ") + std::string(name.string.bytes);
    }
  } else {
    return 0;
  }
  return fail(at, ": expected %s, got %s", expected.empty() ? "value" : expected.c_str(),
              kind_of(value));
}

int checker_t::check_one_of(const dovrik_json_t* list, const dovrik_json_t* value,
                            const place_t& at) const {
  int matches = 0;
  for (const auto& schema : items_of(list))
    if (schema.type == DOVRIK_JSON_OBJECT &&
        checker_t{arena, nullptr, foreign}.check(&schema, value, at) == 0)
      matches++;
  // Keywords that have no effect here ("const", "$ref") may be all that tells two apart.
  if (matches == 1 || (matches && foreign)) return 0;
  return fail(at, ": value matches %s allowed schemas", matches ? "multiple" : "no");
}

int checker_t::check_string(const dovrik_json_t* schema, const dovrik_json_t* value,
                            const place_t& at) const {
  const auto length = int64_t(value->string.length);
  if (length < limit(schema, "minLength", length))
    return fail(at, ": string shorter than minLength (%ld)", limit(schema, "minLength", 0));
  if (foreign) return 0;  // it counts characters, and its patterns are JavaScript's
  if (length > limit(schema, "maxLength", length))
    return fail(at, ": string longer than maxLength (%ld)", limit(schema, "maxLength", 0));
  const char* pattern = dovrik_json_str(dovrik_json_object_get(schema, "pattern"), nullptr);
  if (!pattern) return 0;
  const dovrik_regex_options_t options = {
      .extended = true, .icase = false, .newline = false, .nosub = true};
  dovrik_regex_t* regex = nullptr;
  const char* error = nullptr;
  if (dovrik_regex_compile(&regex, arena, pattern, &options, &error) != 0) return 0;
  const bool matches = dovrik_regex_match(regex, value->string.bytes, value->string.length);
  dovrik_regex_free(regex);
  return matches ? 0 : fail(at, ": string does not match required pattern %.200s", pattern);
}

int checker_t::check_array(const dovrik_json_t* schema, const dovrik_json_t* value,
                           const place_t& at) const {
  const auto count = int64_t(value->array.count);
  if (count < limit(schema, "minItems", count))
    return fail(at, ": array shorter than minItems (%ld)", limit(schema, "minItems", 0));
  if (count > limit(schema, "maxItems", count))
    return fail(at, ": array longer than maxItems (%ld)", limit(schema, "maxItems", 0));
  const dovrik_json_t* items = dovrik_json_object_get(schema, "items");
  if (!is(items, DOVRIK_JSON_OBJECT)) return 0;
  for (size_t i = 0; i < value->array.count; i++)
    if (const int rc = check(items, &value->array.items[i], {&at, nullptr, i})) return rc;
  return 0;
}

int checker_t::check_object(const dovrik_json_t* schema, const dovrik_json_t* value,
                            const place_t& at) const {
  const dovrik_json_t* properties = dovrik_json_object_get(schema, "properties");
  const std::span members(value->object.members, value->object.count);
  if (!dovrik_json_bool(dovrik_json_object_get(schema, "additionalProperties"), 1) &&
      !dovrik_json_object_get(schema, "patternProperties"))
    for (const auto& [name, _] : members)
      if (!dovrik_json_object_get(properties, name))
        return fail(at, ": unexpected property '%.100s'%.350s", name,
                    known_names(properties).c_str());
  // A wrong name comes first: who reads that another is missing may fill that in and lose his own.
  if (const auto* required = dovrik_json_object_get(schema, "required");
      is(required, DOVRIK_JSON_ARRAY))
    for (const auto& name : items_of(required))
      if (name.type == DOVRIK_JSON_STRING && !dovrik_json_object_get(value, name.string.bytes))
        return fail(at, ": missing '%.200s'", name.string.bytes);

  for (const auto& [name, member] : members) {
    const dovrik_json_t* property = dovrik_json_object_get(properties, name);
    if (!is(property, DOVRIK_JSON_OBJECT)) continue;
    if (const int rc = check(property, &member, {&at, name, 0})) return rc;
  }
  return 0;
}

int checker_t::check(const dovrik_json_t* schema, const dovrik_json_t* value,
                     const place_t& at) const {
  auto keyword = [&](const char* name) { return dovrik_json_object_get(schema, name); };
  if (const int rc = check_type(keyword("type"), value, at)) return rc;
  if (const auto* list = keyword("oneOf"); is(list, DOVRIK_JSON_ARRAY))
    if (const int rc = check_one_of(list, value, at)) return rc;
  if (!value) return 0;
  if (const auto* list = keyword("enum"); is(list, DOVRIK_JSON_ARRAY)) {
    bool found = false;
    for (const auto& item : items_of(list)) found |= equal(item, *value);
    if (!found) return fail(at, ": value is not in enum%.400s", allowed_values(list).c_str());
  }
  if (is_number(value)) {
    if (const auto* low = keyword("minimum"); is_number(low) && dovrik_json_compare(value, low) < 0)
      return fail(at, ": number below minimum (%g)", dovrik_json_num(low, 0));
    if (const auto* high = keyword("maximum");
        is_number(high) && dovrik_json_compare(value, high) > 0)
      return fail(at, ": number above maximum (%g)", dovrik_json_num(high, 0));
  }
  if (value->type == DOVRIK_JSON_STRING) return check_string(schema, value, at);
  if (value->type == DOVRIK_JSON_ARRAY) return check_array(schema, value, at);
  if (value->type == DOVRIK_JSON_OBJECT) return check_object(schema, value, at);
  return 0;
}

}  // namespace

bool dovrik_tools_schema_type_is(const dovrik_json_t* value, const char* type_name) {
  if (!value || !type_name) return false;
  const std::string_view name = type_name;
  if (name == "object") return value->type == DOVRIK_JSON_OBJECT;
  if (name == "array") return value->type == DOVRIK_JSON_ARRAY;
  if (name == "string") return value->type == DOVRIK_JSON_STRING;
  if (name == "number") return is_number(value);
  if (name == "integer") return value->type == DOVRIK_JSON_INT;
  if (name == "boolean") return value->type == DOVRIK_JSON_BOOL;
  return true;
}

int dovrik_tools_validate_args(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                               dovrik_arena_t* arena, const char** out_msg) {
  if (!def || !def->parameters_schema || !*def->parameters_schema) return 0;
  dovrik_json_t* schema = nullptr;
  if (dovrik_json_parse(def->parameters_schema, arena, &schema) != 0) {
    *out_msg = dovrik_arena_sprintf(arena, "%s: internal tool schema is invalid", def->name);
    return DOVRIK_ERR_TOOL_SCHEMA;
  }
  if (schema->type != DOVRIK_JSON_OBJECT) return 0;
  return checker_t{arena, out_msg, def->is_mcp}.check(schema, args, {nullptr, "$", 0});
}
