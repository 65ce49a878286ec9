// The tool that keeps the agent's task list. Open items make a turn go on, and survive compaction.
#include <string>

#include "base/json.h"
#include "packs/pack_call.h"
#include "state/session.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// An item without content leaves its place empty, so that the others keep their numbers.
void store(const dovrik_json_t* todos, const dovrik_harness_services_t* services, void* session) {
  // Each call brings the whole list, so whatever is not in it again must go.
  services->todo_clear(session);
  // Runs over all places of the session, not over the length of the array. Behind the end of a
  // shorter array the content reads as empty and nothing is set; items beyond the limit are
  // ignored.
  for (int i = 0; i < DOVRIK_SESSION_TODO_MAX; i++) {
    const dovrik_json_t* item = dovrik_json_array_get(todos, static_cast<size_t>(i));
    const char* content = dovrik_tools_arg_str(item, "content");
    if (*content) services->todo_set(session, content, dovrik_tools_arg_str(item, "status"), i);
  }
}

// Stores the list first and then reads it back from the session, so the answer shows what was kept
// and not what was sent. Without services nothing is stored and the answer reports zero items.
int dovrik_tool_todo_write(const dovrik_pack_call_t& call) {
  const dovrik_harness_services_t* services = call.ctx ? call.ctx->services : nullptr;
  if (services)
    store(dovrik_json_object_get(call.args, "todos"), services, call.ctx->services_user);
  const int count = services ? services->todo_count(call.ctx->services_user) : 0;
  int pending = 0, in_progress = 0, done = 0;
  std::string lines;
  for (int i = 0; i < count; i++) {
    // A status other than the three counts in the total only and is shown as "[ ]". With
    // "completed", "in_progress" and "later" the answer says 3 total (0 pending, 1 in_progress, 1
    // done).
    const std::string status = services->todo_status(call.ctx->services_user, i);
    pending += status == "pending";
    in_progress += status == "in_progress";
    done += status == "completed";
    lines += status == "completed" ? "[x] " : status == "in_progress" ? "[>] " : "[ ] ";
    lines.append(services->todo_content(call.ctx->services_user, i)).append("\n");
  }
  return call.answer(0, "Todos updated: %d total (%d pending, %d in_progress, %d done)\n\n%s",
                     count, pending, in_progress, done, lines.c_str());
}

// Read-only here means that no file is touched: the call changes nothing but the list in the
// session.
constexpr dovrik_tool_def_t todo_tool = {
    .name = "todo_write",
    .description = "Replace the agent task list. Use to plan and track multi-step work.",
    .parameters_schema = R"json({"type":"object","properties":{
"todos":{"type":"array","items":{"type":"object","properties":{
"id":{"type":"string"},
"content":{"type":"string"},
"status":{"type":"string","enum":["pending","in_progress","completed"],"description":"pending=not started, in_progress=being worked on, completed=done"}
},"required":["content","status"]}}
},"required":["todos"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_todo_write>,
    .state = SESSION,
    .brief = {"Keep the list of steps. Each call gives the whole list.", "todos"},
    .is_read_only = true,
    .permission_group = "read",
    .shows_whole_result = true,
};

}  // namespace

int dovrik_tools_register_todo() {
  return dovrik_tools_register_all(&todo_tool, 1);
}
