#include "tools/tools_hooks.h"

#include <unistd.h>

#include <cstring>
#include <ctime>
#include <string>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

int echo(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t*, char** out, void*) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, args);
  *out = dovrik_json_buf_finish(w);
  return 0;
}

int refuse_deny(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  return strcmp(dovrik_json_str(dovrik_json_object_get(args, "path"), ""), "deny") ? 0 : int(DENY);
}

constexpr struct {
  const char *hook, *says;  // `says` is in the result; an error unless it begins with "{"
} pre_hooks[] = {
    {"exit 0", R"({"path":"ok"})"},
    {"echo reject_reason >&2; exit 1", "hook_pre denied: reject_reason"},
    {R"(echo '{"reason":"because"}'; exit 1)", "hook_pre denied: because"},
    {R"(echo '{"decision":"deny","reason":"no"}')", "hook_pre denied: no"},
    {R"(echo '{"decision":"ask"}')", "awaiting user approval"},
    {R"(echo '{"args":{"path":"new"}}'; exit 2)", R"({"path":"new"})"},
    {R"(echo '{"path":"whole"}'; exit 2)", R"({"path":"whole"})"},
    {R"(echo '{"args":{"path":"deny"}}'; exit 2)", "replacement args denied permission"},
    {R"(echo '{"args":{"other":1}}'; exit 2)", "unexpected property 'other'"},
    {R"(echo '{"decision":"x"}'; exit 2)", "replacement args are missing"},
    {"printf '{'; exit 2", "invalid JSON"},
    {"kill -9 $$", "hook timed out or was killed"},
    {"/missing/guard", "/missing/guard"},
    {"yes ERR | head -c 100000 >&2", R"({"path":"ok"})"},
    {"echo diagnostic >&2; yes | head -c 5000",
     "diagnostic\\n [dovrik-truncated: kind=hook-stdout]"},
    {"grep -q '\"tool\":\"hk_tool\"' || exit 1", R"({"path":"ok"})"},
};

double seconds_since(const timespec& start) {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return double(now.tv_sec - start.tv_sec) + double(now.tv_nsec - start.tv_nsec) / 1e9;
}

}  // namespace

int test_tools_hooks() {
  dovrik_test_plan(std::size(pre_hooks) + 4);
  dovrik_tool_def_t def = {};
  def.name = "hk_tool";
  def.parameters_schema =
      R"({"type":"object","properties":{"path":{"type":"string"}},"additionalProperties":false})";
  def.handler = echo;
  def.check_permission = refuse_deny;
  dovrik_tools_register(&def);
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.mode = DOVRIK_PERMISSION_MODE_ALLOW;
  dovrik_tool_result_t result;

  for (const auto& c : pre_hooks) {
    ctx.hook_pre = c.hook;
    dovrik_test_tool_call(&result, "hk_tool", R"({"path":"ok"})", arena, &ctx);
    dovrik_test_ok(strstr(result.content, c.says) && result.is_error == (*c.says != '{'), c.hook);
  }

  // More than a pipe holds, to a hook that never reads: only the time limit helps.
  const std::string big = R"({"path":")" + std::string(160'000, 'x') + "\"}";
  timespec start;
  clock_gettime(CLOCK_MONOTONIC, &start);
  ctx.hook_pre = "sleep 30";
  dovrik_test_tool_call(&result, "hk_tool", big.c_str(), arena, &ctx);
  dovrik_test_ok(result.is_error && strstr(result.content, "timed out") && seconds_since(start) < 9,
                 "a hook that hangs is ended and refuses the call");

  const std::string too_long = std::string(200'000, ' ') + "exit 0";
  ctx.hook_pre = too_long.c_str();
  dovrik_test_tool_call(&result, "hk_tool", "{}", arena, &ctx);
  dovrik_test_ok(result.is_error && strstr(result.content, "could not be started"),
                 "a hook that can't start refuses the call");

  ctx.hook_pre = R"(echo '{"args":{"path":"replaced"}}'; exit 2)";
  ctx.hook_post = "cat > payload; exit 1";
  dovrik_test_tool_call(&result, "hk_tool", R"({"path":"ok"})", arena, &ctx);
  const char* payload = dovrik_test_read_file("payload", arena);
  dovrik_test_ok(
      !result.is_error && payload &&
          !strcmp(payload, R"({"tool":"hk_tool","args":{"path":"replaced"},"is_error":false})"),
      "the hook behind the call sees what ran and changes nothing");
  ctx.hook_pre = nullptr;
  dovrik_test_tool_call(&result, "hk_tool", big.c_str(), arena, &ctx);
  payload = dovrik_test_read_file("payload", arena);
  dovrik_test_ok(payload && strlen(payload) > big.size(), "large payloads arrive whole");
  unlink("payload");
  dovrik_tools_unregister("hk_tool");
  return dovrik_test_done();
}
