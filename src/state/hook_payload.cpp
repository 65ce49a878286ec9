/*
 * Builds the JSON objects that tell hook commands about session events, each with its event name
 * first. Payloads made of texts alone go through one helper; the one for the session's end writes
 * its object itself because it also carries a number.
 */
#include "state/hook_payload.h"

#include <unistd.h>

#include <climits>
#include <initializer_list>

#include "base/json.h"

namespace {

struct member_t {
  const char* key;
  const char* value;
};

// Expects an object to be open in `w` and leaves it open, so that a caller can add members of
// other kinds. Keys come out in the order of the list.
void write_members(dovrik_json_buf_t* w, std::initializer_list<member_t> members) {
  for (const member_t& m : members) {
    dovrik_json_buf_key(w, m.key);
    dovrik_json_buf_string(w, m.value ? m.value : "");
  }
}

char* object_of(dovrik_arena_t* arena, std::initializer_list<member_t> members) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  write_members(w, members);
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}

}  // namespace

char* dovrik_hook_payload_session_start(dovrik_arena_t* arena, const char* id, const char* model) {
  char cwd[PATH_MAX];
  // When the working directory can't be told, for example because it was removed, the payload says
  // ".".
  if (!getcwd(cwd, sizeof cwd)) cwd[0] = '.', cwd[1] = 0;
  return object_of(arena,
                   {{"event", "SessionStart"}, {"sessionId", id}, {"model", model}, {"cwd", cwd}});
}

char* dovrik_hook_payload_user_prompt(dovrik_arena_t* arena, const char* prompt) {
  return object_of(arena, {{"event", "UserPromptSubmit"}, {"prompt", prompt}});
}

char* dovrik_hook_payload_stop(dovrik_arena_t* arena, const char* id) {
  return object_of(arena, {{"event", "Stop"}, {"sessionId", id}});
}

char* dovrik_hook_payload_session_end(dovrik_arena_t* arena, const char* id, size_t messages) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  write_members(w, {{"event", "SessionEnd"}, {"sessionId", id}});
  // Written as a JSON number, without quotes, which write_members can't do.
  dovrik_json_buf_key(w, "messages");
  dovrik_json_buf_int(w, static_cast<int64_t>(messages));
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}
