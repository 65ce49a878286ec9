// The tools through which the agents of a run work together: shared values, messages, barriers, and
// a way to join their outputs.
#include <charconv>
#include <cstdlib>
#include <iterator>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/split.h"
#include "packs/pack_call.h"
#include "state/session.h"
#include "state/shared_memory.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

// For text that is put between quotes in a hand-written JSON answer; without it a quote in a key
// would end the string early. The result lives in the arena of the call and is not freed.
const char* json(const call_t& call, const char* value) {
  return dovrik_json_arena_escape(call.arena, value);
}

// Null, with the result text set, when it cannot be reached.
template <class Shared>
Shared* reach(const call_t& call, const char* tool,
              Shared* (*dovrik_harness_services_t::*slot)(void*), const char* missing) {
  // slot names an entry of the services table, which is itself a function: ->* picks the entry,
  // and it is then called with the user pointer of the session. The two messages tell a call
  // outside a session from a session that lacks the object.
  const dovrik_tool_ctx_t* ctx = call.ctx;
  const bool served = ctx && ctx->services && ctx->services_user;
  Shared* shared = served ? (ctx->services->*slot)(ctx->services_user) : nullptr;
  // Only the text matters here. The result of answer is dropped, and the tools return
  // DOVRIK_ERR_TOOL_SCHEMA themselves when they get null.
  if (!shared) call.answer(0, "%s: %s", tool, served ? missing : "no session context");
  return shared;
}
// Shared is deduced from the type of the entry, so these two helpers differ only in the entry and
// its message.
dovrik_shm_t* store_of(const call_t& call, const char* tool) {
  return reach(call, tool, &dovrik_harness_services_t::shared_memory,
               "shared memory not initialized");
}
dovrik_agentq_t* queue_of(const call_t& call, const char* tool) {
  return reach(call, tool, &dovrik_harness_services_t::event_queue, "event queue not initialized");
}

// The dry run is answered before the store is looked up, so it works without a session too. Its
// text is not JSON, which is why the key goes in unescaped.
int dovrik_tool_agent_shared_memory_set(const call_t& call) {
  const char* key = call.str("key");
  if (call.dry_run())
    return call.answer(0, "[dry_run] agent_shared_memory_set: would set key \"%s\"", key);
  dovrik_shm_t* store = store_of(call, "agent_shared_memory_set");
  if (!store) return DOVRIK_ERR_TOOL_SCHEMA;
  if (dovrik_shm_set(store, key, call.str("value")) != 0)
    return call.answer(-1, "agent_shared_memory_set: failed to set (OOM or key limit)");
  return call.answer(0, R"({"status":"success","key":"%s","action":"set"})", json(call, key));
}

// A missing key is an ordinary answer with the status "not_found" and not an error; only a store
// that can't be reached is one.
int dovrik_tool_agent_shared_memory_get(const call_t& call) {
  dovrik_shm_t* store = store_of(call, "agent_shared_memory_get");
  if (!store) return DOVRIK_ERR_TOOL_SCHEMA;
  const char* key = call.str("key");
  char* value = dovrik_shm_get_dup(store, key);
  if (!value) return call.answer(0, R"({"status":"not_found","key":"%s"})", json(call, key));
  // The result is kept in rc so that the copy made by dovrik_shm_get_dup can be freed after the
  // answer was written from it.
  const int rc = call.answer(0, R"({"status":"success","key":"%s","value":"%s"})", json(call, key),
                             json(call, value));
  free(value);
  return rc;
}

int dovrik_tool_agent_broadcast(const call_t& call) {
  // An empty target is treated like an omitted one: null, which addresses all agents. Below, ?:
  // without a middle operand gives the target itself unless it is null.
  const char* target = *call.str("target_agent") ? call.str("target_agent") : nullptr;
  if (call.dry_run())
    return call.answer(0, "[dry_run] agent_broadcast: would send message to %s", target ?: "all");
  dovrik_agentq_t* queue = queue_of(call, "agent_broadcast");
  if (!queue) return DOVRIK_ERR_TOOL_SCHEMA;
  const dovrik_agentq_event_t event = {"coordinator", target, call.str("payload"), 0};
  // ctx is not checked again because queue_of gives a queue only when there is a ctx. The session
  // may still be absent, and the sender is then agent 0.
  if (dovrik_agentq_push(queue, call.ctx->session ? call.ctx->session->agent : 0, &event) != 0)
    return call.answer(-1, "agent_broadcast: failed to push (queue full)");
  return call.answer(0, R"({"status":"broadcast_sent","target":"%s"})",
                     json(call, target ?: "all"));
}

// Blocks the calling agent until enough participants have come or the time is up. The count
// includes the caller, so a count of 1 needs nobody else.
int dovrik_tool_agent_barrier(const call_t& call) {
  const char* id = call.str("barrier_id");
  const int count = dovrik_tools_arg_int(call.args, "count", 1);
  if (call.dry_run())
    return call.answer(0, "[dry_run] agent_barrier: would wait at \"%s\" for %d participant(s)", id,
                       count);
  dovrik_agentq_t* queue = queue_of(call, "agent_barrier");
  if (!queue) return DOVRIK_ERR_TOOL_SCHEMA;
  const int rc = dovrik_agentq_barrier_wait(queue, id, count,
                                            dovrik_tools_arg_int(call.args, "timeout_ms", 30000));
  // The first %s takes whole JSON members, not a value, so they are passed unescaped. A release at
  // "a" with two agents gives {"status":"barrier_released","barrier_id":"a","wait_count":2}.
  return call.answer(rc, R"({%s,"barrier_id":"%s","wait_count":%d})",
                     rc == 0 ? R"("status":"barrier_released")"
                             : R"("error":"barrier_timeout","error_code":"BARRIER_TIMEOUT")",
                     json(call, id), count);
}

// Adds the integer that the text is, between blanks; anything else counts 0. False on overflow.
bool add_integer(std::string_view text, int64_t* sum) {
  text = dovrik_trimmed(text, DOVRIK_WHITE_SPACE);
  // from_chars takes a minus sign but no plus, so one plus is dropped: "+5" counts 5. "+-5" keeps
  // its plus and counts 0; without the second test it would count -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // Text left over means that this is no integer: "12 apples" and "1.5" add nothing, and that is
  // no failure. Empty text passes this test, but its value is still 0.
  if (end != text.data() + text.size()) return true;
  // A number too long for 64 bits is read to its end, so it gets here and fails, as does a sum
  // that leaves the range. The builtin stores even a wrapped sum, so the sum is of no use after
  // false.
  return error != std::errc::result_out_of_range && !__builtin_add_overflow(*sum, value, sum);
}

// Works on its arguments alone and needs no session. "concat" has no branch of its own: it is the
// text as the loop leaves it, with nothing between the inputs.
int dovrik_tool_agent_reduce(const call_t& call) {
  const std::string_view operation = call.str("operation");
  const dovrik_json_t* inputs = dovrik_json_object_get(call.args, "inputs");
  std::string text;
  int64_t sum = 0;
  size_t count = 0;
  // Ends at the first index without an item, so count is then the number of inputs. An item that
  // is not a string is taken as empty but still counted.
  for (; const dovrik_json_t* item = dovrik_json_array_get(inputs, count); count++) {
    const char* input = dovrik_json_str(item, "");
    if (operation == "sum" && !add_integer(input, &sum))
      return call.answer(-1, "agent_reduce: the sum overflows 64 bits");
    // The separator goes before each input, with a comma from the second on. The inputs "a":1 and
    // "b":2 become an object with one member on each line; no inputs give an empty object.
    if (operation == "merge") text += count > 0 ? ",\n  " : "\n  ";
    text += input;
  }
  // Replaces the text gathered in the loop, which only concat and merge use. Without inputs, sum
  // and count both give "0".
  if (operation == "sum") text = std::to_string(sum);
  if (operation == "count") text = std::to_string(count);
  if (operation == "merge") text = "{" + text + "\n}";
  // The text comes from the agents, so it is passed as an argument: a percent sign in it must not
  // be read as a format.
  return call.answer(0, "%s", text.c_str());
}

// The schemas state the limits that the handlers rely on, such as a count of at least 1, and admit
// no other arguments. Only the setter is not marked concurrency_safe; the barrier has to be, since
// its participants wait at the same time. The three tools with a dry_run are the ones with write
// risk, and they are exempt from approval.
constexpr dovrik_tool_def_t coord_tools[] = {
    {
        .name = "agent_shared_memory_set",
        .description = "Set a key-value pair in shared memory for inter-agent communication.",
        .parameters_schema = R"json({"type":"object","properties":{
"key":{"type":"string","minLength":1,"maxLength":256},
"value":{"type":"string","minLength":1},
"dry_run":{"type":"boolean"}
},"required":["key","value"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_agent_shared_memory_set>,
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
        .handler = dovrik_pack_handler<dovrik_tool_agent_shared_memory_get>,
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
        .handler = dovrik_pack_handler<dovrik_tool_agent_broadcast>,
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
        .handler = dovrik_pack_handler<dovrik_tool_agent_barrier>,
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
        .handler = dovrik_pack_handler<dovrik_tool_agent_reduce>,
        .state = SESSION,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .for_every_subagent = true,
    },
};

}  // namespace

// The size is taken from the table, so a tool added there is registered without a change here.
int dovrik_tools_register_agent_coord() {
  return dovrik_tools_register_all(coord_tools, std::size(coord_tools));
}
