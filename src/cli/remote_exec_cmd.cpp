// The subcommand remote-exec: runs one tool for a program at the other end of a pipe.
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <span>
#include <string>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/runtime.h"
#include "base/utf8.h"
#include "cli/options.h"
#include "cli/startup.h"
#include "cli/subcmd.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "tools/tool_dispatch.h"
#include "tools/tool_output.h"

namespace {

constexpr int bad_request = 2, internal = 70, interrupted = 130;
constexpr size_t request_max = 1048574;

int fail(int code, const char* message) {
  fprintf(stderr, "dovrik remote-exec: %s\n", message);
  return code;
}

int read_request(std::string* text) {
  char block[65536];
  for (;;) {
    const ssize_t got = read(STDIN_FILENO, block, sizeof block);
    if (dovrik_is_interrupted()) return fail(interrupted, "interrupted");
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return fail(internal, strerror(errno));
    if (got == 0) return text->empty() ? fail(bad_request, "empty request") : 0;
    text->append(block, static_cast<size_t>(got));
    if (text->size() > request_max)
      return fail(bad_request,
                  ("request too large (>" + std::to_string(request_max + 1) + " bytes)").c_str());
  }
}

// Of members that occur more than once the last one counts.
int parse_request(const std::string& text, dovrik_arena_t* arena, dovrik_tool_call_t* call) {
  dovrik_json_t* root;
  if (dovrik_json_parse(text, arena, &root) != 0)
    return fail(bad_request, "invalid JSON in request");
  *call = {nullptr, nullptr, "{}"};
  if (root->type == DOVRIK_JSON_OBJECT) {
    for (const auto& [key, value] : std::span(root->object.members, root->object.count)) {
      if (strcmp(key, "name") == 0) call->name = dovrik_json_str(&value, call->name);
      if (strcmp(key, "id") == 0) call->id = dovrik_json_str(&value, call->id);
      if (strcmp(key, "arguments") != 0) continue;
      dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
      dovrik_json_buf_value(w, &value);
      call->arguments = dovrik_json_buf_finish(w) ?: "{}";
    }
  }
  return call->name ? 0 : fail(bad_request, "missing 'name' field in request");
}

// Nobody can answer, so what the mode would ask about is approved. Rules, sandbox and the stricter
// modes hold as in a session.
dovrik_tool_ctx_t context_for(const dovrik_subcmd_call_t& call) {
  const int mode = call.config->permission_mode;
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.mode = mode;
  ctx.perm.auto_approve =
      mode != DOVRIK_PERMISSION_MODE_DENY && mode != DOVRIK_PERMISSION_MODE_PLAN;
  ctx.perm.rules = dovrik_startup_permissions(&ctx.perm.rule_count);
  ctx.sandbox = call.config->sandbox;
  ctx.no_person = 1;
  ctx.dry_run = dovrik_runtime_dry_run();
  ctx.verbosity = call.options->verbose;
  return ctx;
}

const char* answer_line(const dovrik_tool_result_t& result, dovrik_arena_t* arena) {
  const char* content = result.content ? result.content : "";
  const char* kind = result.truncation_kind ? result.truncation_kind : "output";
  if (result.truncated)
    content = dovrik_arena_sprintf(
        arena, "%s\n%s", content,
        dovrik_tools_truncation_marker(arena, kind, 0, 0, "remote-exec") ?: "");
  if (!content) return nullptr;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  const auto text = [w](const char* key, const char* value) {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_string(w, value);
  };
  dovrik_json_buf_begin_object(w);
  dovrik_json_buf_key(w, "error");
  dovrik_json_buf_bool(w, result.is_error);
  if (result.is_error) text("error_code", result.error_code ? result.error_code : "TOOL_ERROR");
  text("content", content);
  if (result.truncated) {
    dovrik_json_buf_key(w, "truncated");
    dovrik_json_buf_bool(w, true);
    text("truncated_kind", kind);
  }
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}

int dovrik_cli_remote_exec_main(const dovrik_subcmd_call_t& call) {
  std::string request;
  if (const int code = read_request(&request)) return code;
  const dovrik_arena_scope_t arena;
  if (!arena) return fail(internal, "out of memory");
  dovrik_tool_call_t tool;
  if (const int code = parse_request(request, arena, &tool)) return code;

  if (!dovrik_startup_confirm_project(call.options, call.config)) return internal;
  dovrik_startup_report_config(*call.config);
  dovrik_startup_load_tools(call.options);
  dovrik_startup_report_rules();
  dovrik_tool_ctx_t ctx = context_for(call);
  dovrik_tool_result_t result = {};
  dovrik_tools_dispatch(&tool, arena, &ctx, &result);
  // JSON is UTF-8, whatever a tool has read.
  char* line = dovrik_utf8_fix_alloc(answer_line(result, arena));
  if (!line) return fail(internal, "out of memory (result)");
  puts(line);
  free(line);
  return 0;
}

}  // namespace

DOVRIK_SUBCMD(remote_exec) = {.name = "remote-exec",
                              .help = R"(Usage: %s remote-exec
  Runs one tool for another program: reads a JSON request from
  standard input and answers with one line of JSON.

  Request: {"name":"read_file","arguments":{"file_path":"a.c"}}
  Answer:  {"error":false,"content":"..."}
  A failure has "error":true and an "error_code".

  Nobody is asked: what the configured permission mode would ask
  about is approved.  Rules that deny, and the modes deny and plan,
  hold as in a session.
)",
                              .run = dovrik_cli_remote_exec_main};
