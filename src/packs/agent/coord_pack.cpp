// The tools through which the agents of a run work together: shared values, messages, barriers, and
// a way to join their outputs.
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <iterator>
#include <string>
#include <string_view>

#include "base/json.h"
#include "state/session.h"
#include "state/shared_memory.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// One call of one of these tools.
struct call_t {
  const char* tool;
  const dovrik_json_t* args;
  dovrik_arena_t* arena;
  dovrik_tool_ctx_t* ctx;
  char** out_text;

  const char* text(const char* key) const { return dovrik_tools_arg_str(args, key); }
  const char* json(const char* value) const { return dovrik_json_arena_escape(arena, value); }

  int fail(int rc, const char* why) const {
    return dovrik_tools_answer(arena, out_text, rc, "%s: %s", tool, why);
  }

  // Null, with the result text set, when it cannot be reached.
  template <class Shared>
  Shared* reach(Shared* (*dovrik_harness_services_t::*slot)(void*), const char* missing) const {
    const bool served = ctx && ctx->services && ctx->services_user;
    Shared* shared = served ? (ctx->services->*slot)(ctx->services_user) : nullptr;
    if (!shared) fail(0, served ? missing : "no session context");
    return shared;
  }
  dovrik_shm_t* store() const {
    return reach(&dovrik_harness_services_t::shared_memory, "shared memory not initialized");
  }
  dovrik_agentq_t* queue() const {
    return reach(&dovrik_harness_services_t::event_queue, "event queue not initialized");
  }
};

int dovrik_tool_agent_shared_memory_set(const dovrik_json_t* args, dovrik_arena_t* arena,
                                        dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  const call_t call = {"agent_shared_memory_set", args, arena, ctx, out_text};
  const char* key = call.text("key");
  if (dovrik_tools_arg_dry_run(args))
    return dovrik_tools_answer(arena, out_text, 0,
                               "[dry_run] agent_shared_memory_set: would set key \"%s\"", key);
  dovrik_shm_t* store = call.store();
  if (!store) return DOVRIK_ERR_TOOL_SCHEMA;
  if (dovrik_shm_set(store, key, call.text("value")) != 0)
    return call.fail(-1, "failed to set (OOM or key limit)");
  return dovrik_tools_answer(arena, out_text, 0,
                             R"({"status":"success","key":"%s","action":"set"})", call.json(key));
}

int dovrik_tool_agent_shared_memory_get(const dovrik_json_t* args, dovrik_arena_t* arena,
                                        dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  const call_t call = {"agent_shared_memory_get", args, arena, ctx, out_text};
  dovrik_shm_t* store = call.store();
  if (!store) return DOVRIK_ERR_TOOL_SCHEMA;
  const char* key = call.text("key");
  char* value = dovrik_shm_get_dup(store, key);
  if (!value)
    return dovrik_tools_answer(arena, out_text, 0, R"({"status":"not_found","key":"%s"})",
                               call.json(key));
  const int rc =
      dovrik_tools_answer(arena, out_text, 0, R"({"status":"success","key":"%s","value":"%s"})",
                          call.json(key), call.json(value));
  free(value);
  return rc;
}

int dovrik_tool_agent_broadcast(const dovrik_json_t* args, dovrik_arena_t* arena,
                                dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  const call_t call = {"agent_broadcast", args, arena, ctx, out_text};
  const char* target = *call.text("target_agent") ? call.text("target_agent") : nullptr;
  if (dovrik_tools_arg_dry_run(args))
    return dovrik_tools_answer(
        arena, out_text, 0, "[dry_run] agent_broadcast: would send message to %s", target ?: "all");
  dovrik_agentq_t* queue = call.queue();
  if (!queue) return DOVRIK_ERR_TOOL_SCHEMA;
  const dovrik_agentq_event_t event = {"coordinator", target, call.text("payload"), 0};
  if (dovrik_agentq_push(queue, ctx->session ? ctx->session->agent : 0, &event) != 0)
    return call.fail(-1, "failed to push (queue full)");
  return dovrik_tools_answer(arena, out_text, 0, R"({"status":"broadcast_sent","target":"%s"})",
                             call.json(target ?: "all"));
}

int dovrik_tool_agent_barrier(const dovrik_json_t* args, dovrik_arena_t* arena,
                              dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  const call_t call = {"agent_barrier", args, arena, ctx, out_text};
  const char* id = call.text("barrier_id");
  const int count = dovrik_tools_arg_int(args, "count", 1);
  if (dovrik_tools_arg_dry_run(args))
    return dovrik_tools_answer(
        arena, out_text, 0, "[dry_run] agent_barrier: would wait at \"%s\" for %d participant(s)",
        id, count);
  dovrik_agentq_t* queue = call.queue();
  if (!queue) return DOVRIK_ERR_TOOL_SCHEMA;
  const int rc =
      dovrik_agentq_barrier_wait(queue, id, count, dovrik_tools_arg_int(args, "timeout_ms", 30000));
  return dovrik_tools_answer(arena, out_text, rc, R"({%s,"barrier_id":"%s","wait_count":%d})",
                             rc == 0
                                 ? R"("status":"barrier_released")"
                                 : R"("error":"barrier_timeout","error_code":"BARRIER_TIMEOUT")",
                             call.json(id), count);
}

// Adds the integer that the text is, between blanks; anything else counts 0. False on overflow.
bool add_integer(std::string_view text, int64_t* sum) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  text = text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (end != text.data() + text.size()) return true;
  return error != std::errc::result_out_of_range && !__builtin_add_overflow(*sum, value, sum);
}

int dovrik_tool_agent_reduce(const dovrik_json_t* args, dovrik_arena_t* arena,
                             dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  const call_t call = {"agent_reduce", args, arena, ctx, out_text};
  const std::string_view operation = call.text("operation");
  const dovrik_json_t* inputs = dovrik_json_object_get(args, "inputs");
  std::string text;
  int64_t sum = 0;
  size_t count = 0;
  for (; const dovrik_json_t* item = dovrik_json_array_get(inputs, count); count++) {
    const char* input = dovrik_json_str(item, "");
    if (operation == "sum" && !add_integer(input, &sum))
      return call.fail(-1, "the sum overflows 64 bits");
    if (operation == "merge") text += count > 0 ? ",\n  " : "\n  ";
    text += input;
  }
  if (operation == "sum") text = std::to_string(sum);
  if (operation == "count") text = std::to_string(count);
  if (operation == "merge") text = "{" + text + "\n}";
  return dovrik_tools_answer(arena, out_text, 0, "%s", text.c_str());
}

constexpr dovrik_tool_def_t coord_tools[] = {
    {
        .name = "agent_shared_memory_set",
        .description = "Set a key-value pair in shared memory for inter-agent communication.",
        .parameters_schema = R"json({"type":"object","properties":{
"key":{"type":"string","minLength":1,"maxLength":256},
"value":{"type":"string","minLength":1},
"dry_run":{"type":"boolean"}
},"required":["key","value"],"additionalProperties":false})json",
        .handler = dovrik_tool_agent_shared_memory_set,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "write",
        .needs_no_approval = true,
        .for_every_subagent = true,
    },
    {
        .name = "agent_shared_memory_get",
        .description = "Get a value by key from shared memory for inter-agent communication.",
        .parameters_schema = R"json({"type":"object","properties":{
"key":{"type":"string","minLength":1,"maxLength":256}
},"required":["key"],"additionalProperties":false})json",
        .handler = dovrik_tool_agent_shared_memory_get,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .for_every_subagent = true,
    },
    {
        .name = "agent_broadcast",
        .description = "Broadcast a message to all agents or a specific target agent.",
        .parameters_schema = R"json({"type":"object","properties":{
"payload":{"type":"string","minLength":1,"description":"Running agents see it once, before their next reply"},
"target_agent":{"type":"string","minLength":1,"maxLength":128,"description":"An agent_name, or \"coordinator\" for the main agent; all when omitted"},
"dry_run":{"type":"boolean"}
},"required":["payload"],"additionalProperties":false})json",
        .handler = dovrik_tool_agent_broadcast,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "write",
        .needs_no_approval = true,
        .for_every_subagent = true,
    },
    {
        .name = "agent_barrier",
        .description = "Register a barrier synchronization point for multi-agent coordination.",
        .parameters_schema = R"json({"type":"object","properties":{
"barrier_id":{"type":"string","minLength":1,"maxLength":128},
"count":{"type":"integer","minimum":1,"description":"Agents to wait for, you included; they must run side by side"},
"timeout_ms":{"type":"integer","minimum":0,"default":30000,"description":"0 waits as long as enough agents run"},
"dry_run":{"type":"boolean"}
},"required":["barrier_id","count"],"additionalProperties":false})json",
        .handler = dovrik_tool_agent_barrier,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "write",
        .needs_no_approval = true,
        .for_every_subagent = true,
    },
    {
        .name = "agent_reduce",
        .description =
            "Reduce multiple agent outputs into a single result (concat/sum/count/merge).",
        .parameters_schema = R"json({"type":"object","properties":{
"operation":{"type":"string","enum":["concat","sum","count","merge"],"description":"merge joins JSON members into one object"},
"inputs":{"type":"array","items":{"type":"string"}}
},"required":["operation","inputs"],"additionalProperties":false})json",
        .handler = dovrik_tool_agent_reduce,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .for_every_subagent = true,
    },
};

}  // namespace

int dovrik_tools_register_agent_coord() {
  return dovrik_tools_register_all(coord_tools, std::size(coord_tools));
}
