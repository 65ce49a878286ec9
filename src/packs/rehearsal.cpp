/*
 * Copies a call's arguments into its arena behind a leading "dry_run": true, unless the call
 * touches a file that may not be read.
 */
#include "packs/rehearsal.h"

#include <algorithm>

#include "base/arena.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/tool_touches.h"

const dovrik_json_t* dovrik_pack_rehearsal(const dovrik_pack_call_t& call) {
  for (const dovrik_touch_t& touch : dovrik_tools_touches(call.ctx->tool, call.args))
    if (dovrik_touch_is_file(touch.kind) &&
        !dovrik_tools_perm_may_read(call.ctx, touch.what.c_str(), nullptr))
      return nullptr;
  const auto& given = call.args->object;
  auto* args = dovrik_arena_array<dovrik_json_t>(call.arena, 1);
  auto* members = dovrik_arena_array<dovrik_json_member_t>(call.arena, given.count + 1);
  char* key = dovrik_arena_strdup(call.arena, "dry_run");
  if (!args || !members || !key) return nullptr;
  // The first of two equal keys counts.
  members[0].key = key;
  members[0].value.type = DOVRIK_JSON_BOOL;
  members[0].value.boolean = true;
  // The copy is shallow, and call.args stays as it was. A "dry_run": false given by the model
  // lands behind ours and has no effect.
  std::copy_n(given.members, given.count, members + 1);
  args->object = {DOVRIK_JSON_OBJECT, given.count + 1, members};
  return args;
}
