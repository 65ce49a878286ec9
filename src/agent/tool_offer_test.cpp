#include "agent/tool_offer.h"

#include <deque>
#include <set>
#include <string>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "api/api_capability.h"
#include "base/arena.h"
#include "selftest/tap.h"
#include "tools/tool_registry.h"

namespace {

// What is offered of 3 named and 100 further built-in tools, and so many of a server.
std::set<std::string> offered(int server_tools) {
  std::vector<std::string> names = {"rare"};
  for (int i = 0; i < 100; i++) names.push_back("offer" + std::to_string(i));
  names.insert(names.end(), {"essential", "offer_last"});
  for (int i = 0; i < server_tools; i++) names.push_back("offer:t" + std::to_string(i));
  std::deque<dovrik_tool_def_t> defs;
  std::vector<const char*> listed, ours;
  for (const std::string& name : names) {
    defs.push_back({.name = name.c_str(),
                    .description = "",
                    .parameters_schema = "{}",
                    .handler = [](auto*, auto*, auto*, auto*, auto*) { return 0; },
                    .place = name == "rare"                ? DOVRIK_PLACE_RARE
                             : name == "essential"         ? DOVRIK_PLACE_ESSENTIAL
                             : name.find(':') != name.npos ? DOVRIK_PLACE_SERVED
                                                           : DOVRIK_PLACE_USUAL,
                    .is_mcp = name.find(':') != name.npos});
    if (dovrik_tools_register(&defs.back()) == 0) ours.push_back(name.c_str());
    listed.push_back(name.c_str());
  }
  dovrik_harness_config_t config = {};
  config.whitelist = listed.data();
  config.whitelist_count = int(listed.size());
  dovrik_api_caps_t caps = {};
  caps.supports_tools = 1;
  const dovrik_arena_scope_t arena;
  const dovrik_test_quiet_t quiet;
  std::set<std::string> result;
  for (const dovrik_api_tool_t& tool : dovrik_tool_offer(&config, &caps, arena))
    result.insert(tool.name);
  for (const char* name : ours) dovrik_tools_unregister(name);
  return result;
}

}  // namespace

int test_tool_offer() {
  dovrik_test_plan(3);
  auto names = offered(26);
  dovrik_test_ok(names.size() == 128 && !names.count("rare") && names.count("offer_last") &&
                     names.count("offer__t25"),
                 "tools that are rarely needed make room first");
  names = offered(28);
  dovrik_test_ok(names.size() == 128 && !names.count("offer_last") && !names.count("offer99") &&
                     names.count("offer98") && names.count("offer__t27"),
                 "then other built-in ones, from the end");
  names = offered(130);
  dovrik_test_ok(names.size() == 128 && names.count("essential") && !names.count("offer__t129"),
                 "servers never push out the tools that all work needs");
  return dovrik_test_done();
}
