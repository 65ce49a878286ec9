#include <unistd.h>

#include <cstdlib>
#include <iterator>
#include <string>

#include "base/arena.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_testing.h"

namespace {

constexpr struct {
  const char *what, *arguments, *says;
  bool fails = false;
} calls[] = {
    {"output in order", R"({"command":"echo {}","inputs":["a","b; c","'"],"keep_order":true})",
     "a\nb; c\n'\n"},
    {"failures are counted", R"({"command":"echo {} >&2; false","inputs":["a","b"],"jobs":1})",
     "\n[stderr]\na\nb\n\n[2 job(s) failed]"},
    {"a dry run", R"({"command":"touch {}","inputs":["a b"],"dry_run":true})", "touch 'a b'\n"},
    {"the key is withheld", R"({"command":"echo \"<$OPENAI_API_KEY>\"","inputs":["x"]})", "<> x"},
    {"no inputs", R"({"command":"cat"})", "'inputs' must hold", true},
    {"a replacement string of another program", R"({"command":"mv {} {=s:x:y:=}","inputs":["a"]})",
     "not supported", true},
    {"no standard input", R"({"command":"cat","inputs":["a"],"pipe":true})", "'pipe'", true},
    {"an item that is a denied command", R"({"command":"{}","inputs":["true","touch x"]})",
     "denied", true},
    {"a denied command made of columns",
     R"({"command":"{1} {2}","inputs":["touch,x"],"colsep":","})", "denied", true},
    {"a denied command made of the slot", R"({"command":"mkdir d{%}","inputs":["a","b"],"jobs":2})",
     "denied", true},
    {"a slow job does not change the slots of others, nor share its own",
     R"({"command":"mkdir s{%} && sleep {} && rmdir s{%} && echo {#}:{%}",
         "inputs":["0.2","0","0","0"],"jobs":2,"keep_order":true})",
     "1:1\n2:2\n3:1\n4:2\n"},
    {"a log in a denied place", R"({"command":"true","inputs":["a"],"joblog":"x"})", "denied",
     true},
};

}  // namespace

int test_parallel_pack() {
  dovrik_test_plan(std::size(calls) + 1);
  dovrik_tools_register_builtins();
  setenv("OPENAI_API_KEY", "secret", 1);
  dovrik_perm_table_t rules = {};
  dovrik_tools_perm_rule_add(&rules, "bash", "touch*", DOVRIK_PERM_DECISION_DENY);
  dovrik_tools_perm_rule_add(&rules, "bash", "mkdir d2", DOVRIK_PERM_DECISION_DENY);
  dovrik_tools_perm_rule_add(&rules, "write_file", "*/x", DOVRIK_PERM_DECISION_DENY);
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  ctx.perm.session_rules = &rules;
  for (const auto& call : calls) {
    const dovrik_arena_scope_t arena;
    dovrik_tool_result_t result;
    dovrik_test_tool_call(&result, "parallel", call.arguments, arena, &ctx);
    const bool good = result.is_error == call.fails &&
                      std::string(result.content).find(call.says) != std::string::npos;
    if (!good) printf("# %s\n", result.content);
    dovrik_test_ok(good, call.what);
  }
  dovrik_test_ok(access("x", F_OK) != 0 && access("a b", F_OK) != 0, "none of those has run");
  return dovrik_test_done();
}
