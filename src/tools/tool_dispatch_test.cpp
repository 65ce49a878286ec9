#include "tools/tool_dispatch.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"
#include "tools/tool_testing.h"

namespace {

// Answers with the arguments that arrive, or with what "say" holds; "fail" makes it an error.
int echo(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, char** out,
         void*) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, args);
  *out = dovrik_json_buf_finish(w);
  if (const char* say = dovrik_json_str(dovrik_json_object_get(args, "say"), nullptr))
    *out = dovrik_arena_strdup(arena, say);
  if (dovrik_json_object_get(args, "cut"))
    dovrik_tools_note_truncation(ctx, "results", 3, 9, true, "raise max_results");
  if (ctx && ctx->diff_out) *ctx->diff_out = dovrik_arena_strdup(arena, "+diff");
  return dovrik_json_object_get(args, "fail") ? -1 : 0;
}

constexpr char any_args[] = R"({"type":"object"})";
constexpr char strict_args[] =
    R"({"type":"object","properties":{"say":{"type":"string"},"dry_run":{"type":"boolean"}},)"
    R"("additionalProperties":false})";

dovrik_tool_def_t make(const char* name, const char* schema, bool reads, bool is_mcp = false) {
  dovrik_tool_def_t def = {};
  def.name = name;
  def.parameters_schema = schema;
  def.handler = echo;
  def.is_read_only = reads;
  def.is_mcp = is_mcp;
  return def;
}

struct fixture_t {
  dovrik_tool_def_t reader = make("dsp_reader", any_args, true);
  dovrik_tool_def_t writer = make("dsp_writer", strict_args, false);
  dovrik_tool_def_t server = make("dsp:get.user", any_args, false, true);
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  dovrik_tool_result_t result = {};

  fixture_t() {
    for (const auto* def : {&reader, &writer, &server}) dovrik_tools_register(def);
    ctx.perm.mode = DOVRIK_PERMISSION_MODE_ALLOW;
  }
  ~fixture_t() {
    for (const auto* def : {&reader, &writer, &server}) dovrik_tools_unregister(def->name);
  }
  const char* call(const char* tool, const char* args) {
    return dovrik_test_tool_call(&result, tool, args, arena, &ctx)->content;
  }
};

void test_refusals(fixture_t& f) {
  static constexpr struct {
    const char *tool, *args, *error_code, *says;
  } cases[] = {
      {"no_such_tool_xyz", "{}", "TOOL_NOT_FOUND", "\"error\":\"tool_not_found\""},
      {"dsp_reder", "{}", "TOOL_NOT_FOUND", "\"hint\":\"did you mean: dsp_reader\""},
      {"\"\\", "{}", "TOOL_NOT_FOUND", "\"tool\":\"\\\"\\\\\""},
      {"dsp_reader", "not-json", "ARGS_INVALID", "\"error\":\"invalid_arguments_json\""},
      {"dsp_writer", R"({"x":1})", "ARGS_INVALID",
       "\"detail\":\"$: unexpected property 'x' (known: "},
      {"dsp_reader", "[1]", "ARGS_INVALID", "\"hint\":\"Correct the argument and retry"},
      {"dsp_reader", R"({"say":"went \"wrong\"","fail":1})", "TOOL_ERROR",
       R"("detail":"went \"wrong\"")"},
  };
  for (const auto& c : cases) {
    const char* content = f.call(c.tool, c.args);
    dovrik_json_t* parsed = nullptr;
    dovrik_test_ok(f.result.is_error && strcmp(f.result.error_code, c.error_code) == 0 &&
                       strstr(content, c.says) && dovrik_json_parse(content, f.arena, &parsed) == 0,
                   c.says);
  }
  f.ctx.perm.mode = DOVRIK_PERMISSION_MODE_ASK;
  const bool asks = strstr(f.call("dsp_writer", "{}"), "permission required");
  f.ctx.perm.mode = DOVRIK_PERMISSION_MODE_DENY;
  const bool denies = strstr(f.call("dsp_writer", "{}"), "permission denied");
  f.ctx.perm.mode = DOVRIK_PERMISSION_MODE_ALLOW;
  dovrik_test_ok(asks && denies, "nobody to ask, and a refusal");

  const char* allowed[] = {nullptr, "dsp:get.user"};
  f.ctx.whitelist = allowed;
  f.ctx.whitelist_count = 2;
  f.call("dsp__get_user", "{}");
  const bool listed = !f.result.is_error;
  f.call("dsp_reader", "{}");
  dovrik_test_ok(
      listed && f.result.is_error && strcmp(f.result.error_code, "TOOL_WHITELIST_DENY") == 0,
      "the whitelist holds for the tool, however it is called");
  f.ctx.whitelist = nullptr;
}

// What is shown and judged is what runs.
void test_disguises(fixture_t& f) {
  const char* content = f.call("dsp_reader", R"({"a":[{"b":1,"b":2}],"a":3,"c":{"d":1,"d":2}})");
  dovrik_test_ok(strcmp(content, R"({"a":[{"b":1}],"c":{"d":1}})") == 0,
                 "of repeated members the first one counts");
  f.server.parameters_schema = R"({"type":"object","properties":{"path":{"type":"string"}}})";
  f.call("dsp:get.user", R"({"command":"allowed","path":"/etc"})");
  const bool refused = f.result.is_error;
  f.call("dsp:get.user", R"({"path":"/etc","more":1})");
  dovrik_test_ok(refused && !f.result.is_error, "an unknown argument is no subject for rules");
  f.server.parameters_schema = any_args;
}

void test_dry_run(fixture_t& f) {
  f.ctx.dry_run = 1;
  const bool forced = !strcmp(f.call("dsp_writer", R"({"dry_run":false})"), R"({"dry_run":true})");
  const bool added =
      !strcmp(f.call("dsp_writer", R"({"say":"","dry_run":false,"dry_run":false})"), "");
  const bool reads = !strcmp(f.call("dsp_reader", "{}"), "{}");
  const bool refused = strstr(f.call("dsp:get.user", "{}"), "dry run") && f.result.is_error;
  f.ctx.dry_run = 0;
  dovrik_test_ok(forced && added && reads && refused, "nothing escapes a dry run");
}

void test_results(fixture_t& f) {
  f.call("dsp_reader", R"({"say":"partial","cut":1})");
  dovrik_test_ok(f.result.truncated && strcmp(f.result.truncation_kind, "results") == 0 &&
                     f.result.captured == 3 && f.result.total == 9 && f.result.total_known &&
                     strstr(f.result.content, "partial\n[dovrik-truncated: kind=results") &&
                     strcmp(f.result.display_preview, "+diff") == 0,
                 "what the handler reports reaches the result");
  static constexpr struct {
    const char* args;
    int exit_code;
  } codes[] = {
      {R"({"say":"x\n[exit code: 1]\n"})", 1},
      {R"({"say":"[exit code: -2]"})", -2},
      {R"({"say":"[exit code: 3 ; expected: 3]"})", 3},
      {R"({"say":"[exit code: 3"})", -1},
      {R"({"say":"[exit code: 9999999999]"})", 2147483647},
      {R"({"say":"[exit code: 1]\nx"})", -1},
  };
  for (const auto& c : codes) {
    f.call("dsp_reader", c.args);
    dovrik_test_ok(f.result.exit_code == c.exit_code, c.args);
  }
  const dovrik_tool_call_t call = {"id7", "dsp_reader", nullptr};
  dovrik_test_ok(dovrik_tools_dispatch(&call, f.arena, nullptr, &f.result) == 0 &&
                     strcmp(f.result.content, "{}") == 0 && strcmp(f.result.call_id, "id7") == 0,
                 "a call without arguments and context");
}

void test_spill(fixture_t& f) {
  std::string text;
  while (text.size() < 30000) text += "line " + std::to_string(text.size()) + "\n";
  text += "[exit code: 4]\n";
  f.result.content = text.data();
  dovrik_tools_spill_result(&f.result, f.arena);
  const std::string shown = f.result.content;
  size_t bytes;
  char id[17], path[4096] = "";
  struct stat info = {};
  const bool stored = dovrik_test_parse_spill_marker(shown.c_str(), id, &bytes) == shown &&
                      dovrik_tools_tool_result_path(id, path, sizeof path) == 0 &&
                      stat(path, &info) == 0 && (info.st_mode & 0777) == 0600;
  dovrik_test_ok(
      stored && bytes == text.size() && text == (dovrik_test_read_file(path, f.arena) ?: ""),
      "a long result is stored whole and privately");
  dovrik_test_ok(shown.size() < 2200 && strstr(shown.c_str(), "]\nline 0\n") &&
                     strstr(shown.c_str(), " bytes elided …]\nline ") &&
                     shown.ends_with("[exit code: 4]\n"),
                 "both ends stay in the conversation, in whole lines");
  dovrik_test_ok(dovrik_tools_results_prune(3600) == 0 && dovrik_tools_results_prune(-1) == 1,
                 "old results are removed");

  const std::string one_line(20000, 'x');
  const std::string store = std::string(path, strrchr(path, '/'));
  rmdir(store.c_str());
  symlink("/nonexistent", store.c_str());
  f.result.content = const_cast<char*>(one_line.c_str());
  dovrik_test_ok(
      dovrik_tools_spill_result(&f.result, f.arena) == -1 && f.result.content == one_line.c_str(),
      "what can't be stored stays in the result");
  const std::string huge = "first\n" + std::string(4 << 20, 'x') + "\nlast";
  f.result.content = const_cast<char*>(huge.c_str());
  dovrik_tools_spill_result(&f.result, f.arena);
  const std::string rest = f.result.content;
  dovrik_test_ok(rest.size() < 20000 && rest.starts_with("[dovrik-truncated: kind=output") &&
                     rest.find("]\nfirst\n") != rest.npos && rest.ends_with("\nlast"),
                 "unless no conversation can hold it");
  unlink(store.c_str());
}

}  // namespace

int test_tool_dispatch() {
  dovrik_test_plan(7 + 2 + 2 + 1 + 8 + 5);
  fixture_t f;
  test_refusals(f);
  test_disguises(f);
  test_dry_run(f);
  test_results(f);
  test_spill(f);
  return dovrik_test_done();
}
