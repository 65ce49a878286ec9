#include "state/session.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"
#include "state/context.h"
#include "state/hook_payload.h"
#include "state/rollout.h"

namespace {

// Reads at most 4096 bytes, more than the three log lines need. A file that can't be opened gives
// an empty text, so a missing log fails the comparison.
std::string content_of(const char* path) {
  std::string text(4096, '\0');
  FILE* file = fopen(path, "r");
  if (!file) return "";
  text.resize(fread(text.data(), 1, text.size(), file));
  fclose(file);
  return text;
}

// Puts "…" in place of the times.
std::string without_times(std::string text) {
  const std::string key = "\"ts\":\"";
  // The search goes on behind the key just found, so the loop moves forward and ends at npos.
  for (size_t at = 0; (at = text.find(key, at)) != text.npos;) {
    at += key.size();
    text.replace(at, text.find('"', at) - at, "…");
  }
  return text;
}

}  // namespace

int test_session() {
  const dovrik_arena_scope_t arena;
  dovrik_test_plan(6);

  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  dovrik_session_run_config_init(session, 1, 2, 1000);
  dovrik_session_set_log_level(session, 7);
  dovrik_test_ok(session && session->context && dovrik_session_fswatch(session) &&
                     session->run.worker &&
                     !strcmp(dovrik_session_log_level_name(session), "debug"),
                 "a session brings what turns need");

  // Setting item 2 of an empty list makes the count 3, with items 0 and 1 empty. 300 bytes are cut
  // to 255 and the status to 15; index 64 is out of range and changes nothing.
  dovrik_session_todo_set(session, 2, std::string(300, 'x').c_str(), "a status that is too long");
  dovrik_session_todo_set(session, 64, "outside", "pending");
  dovrik_test_ok(dovrik_session_todo_count(session) == 3 &&
                     strlen(dovrik_session_todo_content(session, 2)) == 255 &&
                     !strcmp(dovrik_session_todo_status(session, 2), "a status that i") &&
                     !strcmp(dovrik_session_todo_content(session, 0), "") &&
                     !dovrik_session_todo_content(session, 3),
                 "the todo list grows to the highest item and cuts texts");
  dovrik_session_todo_clear(session);
  dovrik_test_ok(dovrik_session_todo_count(session) == 0 && !session->todo[2].content[0],
                 "and can be emptied");
  dovrik_session_free(session);

  // No log is open yet, so this event is dropped; the exact comparison below would show it.
  dovrik_rollout_event("lost", nullptr);
  dovrik_rollout_open("0123456789abcdef");
  dovrik_rollout_event("tool_end", "\"id\":\"1\",\"ok\":true");
  // Opening the second log closes the first, which is how the first gets its session_close line.
  dovrik_rollout_open("fedcba9876543210");
  dovrik_rollout_close();
  char path[640];
  const int rc = dovrik_rollout_path("0123456789abcdef", path, sizeof path);
  dovrik_test_ok(rc == 0 && without_times(content_of(path)) ==
                                "{\"ev\":\"session_open\",\"ts\":\"…\"}\n"
                                "{\"ev\":\"tool_end\",\"ts\":\"…\",\"id\":\"1\",\"ok\":true}\n"
                                "{\"ev\":\"session_close\",\"ts\":\"…\"}\n",
                 "each session has its own event log");
  dovrik_test_ok(dovrik_rollout_path("../x", path, sizeof path) == -1 &&
                     dovrik_rollout_path("0123456789abcdef", path, 20) == -1 &&
                     dovrik_rollout_cleanup_old() == 0,
                 "ids that are none have no log; fresh logs stay");

  // A null model or id becomes an empty string. The start is compared only up to the "/" of cwd,
  // as the folder varies.
  const char* start = dovrik_hook_payload_session_start(arena, "id", nullptr);
  const char* prompt = dovrik_hook_payload_user_prompt(arena, "a \"b\"\n");
  const char* end = dovrik_hook_payload_session_end(arena, nullptr, 3);
  dovrik_test_ok(std::string(start).starts_with(
                     R"({"event":"SessionStart","sessionId":"id","model":"","cwd":"/)") &&
                     !strcmp(prompt, R"({"event":"UserPromptSubmit","prompt":"a \"b\"\n"})") &&
                     !strcmp(end, R"({"event":"SessionEnd","sessionId":"","messages":3})"),
                 "hook commands get their objects");
  return dovrik_test_done();
}
