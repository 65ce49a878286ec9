#include "tools/tool_registry.h"

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"

namespace {

int answer(const dovrik_json_t*, dovrik_arena_t*, dovrik_tool_ctx_t*, char**, void*) {
  return 0;
}

dovrik_tool_def_t tool(const char* name, bool is_mcp = false, const char* schema = "{}") {
  dovrik_tool_def_t def = {};
  def.name = name;
  def.parameters_schema = schema;
  def.handler = answer;
  def.is_mcp = is_mcp;
  return def;
}

void test_refusals() {
  const auto good = tool("reg_good"), no_schema = tool("reg_a", false, nullptr);
  const auto empty = tool("reg_b", false, ""), extra = tool("reg_c", false, "{}}");
  const auto no_colon = tool("reg_d", true);
  const int before = dovrik_tools_count();
  dovrik_test_ok(
      dovrik_tools_register(nullptr) == -1301 && dovrik_tools_register(&no_schema) == -1301 &&
          dovrik_tools_register(&empty) == -1301 && dovrik_tools_register(&extra) == -1301 &&
          dovrik_tools_register(&no_colon) == -1301 && dovrik_tools_count() == before,
      "invalid records are refused");
  dovrik_test_ok(dovrik_tools_register(&good) == 0 && dovrik_tools_register(&good) == -1302,
                 "a name is registered once");
  dovrik_test_ok(dovrik_tools_unregister("reg_good") == 0 &&
                     dovrik_tools_unregister("reg_good") == -1300 && !dovrik_tools_find("reg_good"),
                 "an unregistered tool is gone");

  std::vector<std::string> names;
  for (int i = 0; i < 260; i++) names.push_back("reg_fill" + std::to_string(i));
  std::vector<dovrik_tool_def_t> defs;
  for (const auto& name : names) defs.push_back(tool(name.c_str()));
  dovrik_test_ok(
      dovrik_tools_register_all(defs.data(), defs.size()) == -1303 && dovrik_tools_count() == 256,
      "the catalogue ends at 256 tools");
  for (const auto& name : names) dovrik_tools_unregister(name.c_str());
  dovrik_test_ok(dovrik_tools_count() == before, "the former tools are all that is left");
}

void test_names() {
  const std::string long_name = "srv:" + std::string(80, 'x');
  const dovrik_tool_def_t defs[] = {tool("read_file"), tool("srv:ping", true),
                                    tool("srv:get.user", true), tool(long_name.c_str(), true)};
  bool had_read = dovrik_tools_find("read_file") != nullptr;
  for (const auto& def : defs) dovrik_tools_register(&def);
  const dovrik_tool_def_t twin = tool("srv:get_user", true);
  dovrik_test_ok(dovrik_tools_register(&twin) == -1302, "nor may endpoints see a name twice");

  static constexpr struct {
    const char *sent, *found;
  } cases[] = {
      {"Read", "read_file"},
      {"srv:ping", "srv:ping"},
      {"srv__ping", "srv:ping"},
      {"srv::ping", "srv:ping"},
      {"srv__get_user", "srv:get.user"},
      {"srv__pin", nullptr},
      {"srv", nullptr},
      {"", nullptr},
  };
  for (const auto& c : cases) {
    const auto* def = dovrik_tools_find(c.sent);
    dovrik_test_ok(c.found ? def && strcmp(def->name, c.found) == 0 : !def, c.sent);
  }

  char offered[DOVRIK_TOOL_API_NAME_CAP];
  dovrik_tools_api_name(&defs[3], offered);
  dovrik_test_ok(strlen(offered) == 64 && dovrik_tools_find(offered) == &defs[3],
                 "a name too long for endpoints is cut and still found");

  dovrik_arena_scope_t arena;
  const char* list = dovrik_tools_schema_array(arena);
  dovrik_json_t* parsed = nullptr;
  dovrik_test_ok(list && dovrik_json_parse(list, arena, &parsed) == 0 &&
                     int(parsed->array.count) == dovrik_tools_count() &&
                     strstr(list, "\"srv__ping\"") && !strstr(list, "srv:"),
                 "the schema array offers every tool under an accepted name");
  for (const auto& def : defs)
    if (&def != defs || !had_read) dovrik_tools_unregister(def.name);
}

void test_services() {
  static constexpr struct {
    const char *list, *text;
    bool match;
  } cases[] = {
      {" /etc/* , /tmp/*", "/tmp/x", true},
      {" , ,", "", false},
      {"", "x", false},
      {"a b", "a b", true},
      {"/etc/*", "/et", false},
  };
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_tools_glob_list_match(c.list, c.text) == c.match, c.list);
  const std::string long_pattern = std::string(300, 'x') + "*";
  dovrik_test_ok(
      dovrik_tools_glob_list_match(long_pattern.c_str(), (std::string(300, 'x') + "y").c_str()),
      "long patterns count too");
  dovrik_test_ok(dovrik_tools_name_distance("write_fil", "write_file") == 1 &&
                     dovrik_tools_name_distance(std::string(40, 'a').c_str(),
                                                std::string(35, 'b').c_str()) == 5,
                 "distance of names");
}

}  // namespace

int test_tool_registry() {
  dovrik_test_plan(5 + 9 + 2 + 5 + 2);
  test_refusals();
  test_names();
  test_services();
  return dovrik_test_done();
}
