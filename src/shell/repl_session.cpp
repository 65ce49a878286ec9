/*
 * Keeps the running conversation in step with its files: the transcript, the notes beside it and
 * the rollout log. To switch, the present conversation is saved, the other is loaded, the log is
 * closed and the context is swapped; go_on_as then takes over the id and opens the log under it. A
 * fork saves first and changes the id afterwards. Every function but the prefix search of
 * dovrik_repl_session_failure reads or changes the session behind dovrik_repl_current, which must
 * be set.
 */
#include "shell/repl_session.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/time.h"
#include "base/utf8.h"
#include "config/cli_options.h"
#include "platform/data_dir.h"
#include "platform/fileio.h"
#include "shell/footer.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_state.h"
#include "state/context.h"
#include "state/rollout.h"
#include "state/session.h"
#include "state/session_memory.h"
#include "state/transcript.h"
#include "term/output.h"
#include "term/text_layout.h"
#include "tools/files/read_paths.h"

namespace {

dovrik_session_t* session() {
  return dovrik_repl_current->session;
}

bool is_empty() {
  return dovrik_context_message_count(session()->context) == 0;
}

// What the model was paid for must stay countable, even when the conversation is gone.
void remove_idle_log(const char* id) {
  constexpr size_t idle_log_max = 1 << 20;
  char path[4096];
  std::string log;
  // The log goes only when it could be read and holds no api_round event; one that can't be read
  // stays.
  if (dovrik_rollout_path(id, path, sizeof path) == 0 &&
      dovrik_fileio_read_text(path, idle_log_max, &log) == 0 &&
      log.find("\"ev\":\"api_round\"") == log.npos)
    unlink(path);
}

void go_on_as(const char* id, int64_t created, bool resumed) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_session_t* s = state->session;
  dovrik_utf8_copy(s->id, sizeof s->id, id);
  dovrik_utf8_copy(s->resume_id, sizeof s->resume_id, resumed ? id : "");
  s->resumed = resumed;
  s->created = std::max<int64_t>(0, created);
  const bool has_notes =
      dovrik_session_memory_path(id, state->memory_path, sizeof state->memory_path) == 0;
  // Points into the state's own buffer, or is null when no path could be made. save_notes passes
  // it on, so it must be set before notes are saved under this id.
  state->turn_config.memory_path = has_notes ? state->memory_path : nullptr;
  dovrik_footer_set_session_id(id);
  dovrik_rollout_open(id);
  // Written after the log is opened under this id, so that the event belongs to it.
  if (resumed)
    dovrik_rollout_event("session_resume", ("\"resumeId\":\"" + std::string(id) + "\"").c_str());
}

void forget_empty_session() {
  // A resumed session was there before this run, so it is kept even when it is empty.
  if (!*session()->id || !is_empty() || session()->resumed) return;
  dovrik_session_delete(session()->id, nullptr);
  remove_idle_log(session()->id);
}

// Beside the transcript: the todo list, and which files the model knows.
int save_notes() {
  const dovrik_harness_config_t& config = dovrik_repl_current->turn_config;
  return dovrik_session_memory_save(config.memory_path, session(), config.read_paths);
}

void replace_conversation(dovrik_context_t* loaded, const char* id) {
  // The footer gets the new context before the old one is freed, so it never points at freed
  // memory.
  dovrik_footer_set_context(loaded);
  dovrik_context_free(session()->context);
  session()->context = loaded;
  dovrik_session_todo_clear(session());
  dovrik_read_paths_t* read = dovrik_repl_current->turn_config.read_paths;
  dovrik_read_paths_clear(read);
  char notes[4096];
  if (dovrik_session_memory_path(id, notes, sizeof notes) == 0)
    dovrik_session_memory_resume(notes, session(), read);
  // Must follow the swap: the prompt is put into the session's present context, and the limits are
  // then measured on it.
  dovrik_repl_rebuild_system_prompt("session");
  dovrik_slash_refresh_model_limits();
}

}  // namespace

void dovrik_repl_session_new() {
  // 16 characters and the terminator.
  char id[17];
  dovrik_session_gen_id(id);
  go_on_as(id, dovrik_time_now(), false);
}

int dovrik_repl_save() {
  dovrik_session_t* s = session();
  dovrik_session_meta_t header = {};
  memcpy(header.id, s->id, sizeof header.id);
  header.created = s->created;
  dovrik_utf8_copy(header.schema_mode, sizeof header.schema_mode,
                   dovrik_repl_current->acting.tool_schema_mode);
  // The notes are saved only if the transcript was: `?:` keeps the first result when it is not 0.
  const int rc = dovrik_session_save(s->context, &header, nullptr) ?: save_notes();
  if (rc == DOVRIK_ERR_SESSION_LOCKED)
    dovrik_out_printf(
        stdout, "Session save skipped: another dovrik instance is using session '%s'.\n", s->id);
  else if (rc != 0)
    dovrik_out_printf(stderr,
                      "Session save failed (%d): %s. Until %s can be written, this conversation "
                      "lasts only as long as dovrik runs.\n",
                      rc, dovrik_session_strerror(rc), dovrik_data_dir("sessions").c_str());
  return rc;
}

int dovrik_repl_session_load(const char* id) {
  // What can't be saved must not be thrown away.
  if (const int rc = is_empty() ? 0 : dovrik_repl_save()) return rc;
  // Only this one code counts as taken; with any other result it is left to the load to succeed or
  // fail.
  const bool taken = dovrik_session_lock(id, nullptr) == DOVRIK_ERR_SESSION_LOCKED;
  const dovrik_arena_scope_t arena;
  dovrik_context_t* loaded;
  dovrik_session_meta_t header;
  if (const int rc = dovrik_session_load(id, nullptr, arena, &loaded, &header)) {
    // The lock on `id` was tried above, so the present session's is asked for again. Nothing has
    // been replaced yet.
    dovrik_session_lock(session()->id, nullptr);
    return rc;
  }
  dovrik_rollout_close();
  // Loading the session that is already running must not delete its own files.
  if (strcmp(id, session()->id) != 0) forget_empty_session();
  // The conversation may not fit beside longer descriptions of the tools.
  dovrik_repl_state_t* state = dovrik_repl_current;
  // The command line decides if it names a mode. Otherwise a conversation saved as "compact" stays
  // so, and any other takes the configured mode.
  if (!state->options->tool_schema_mode)
    strcpy(state->acting.tool_schema_mode, strcmp(header.schema_mode, "compact") == 0
                                               ? "compact"
                                               : state->config->tool_schema_mode);
  state->turn_config.tool_schema_mode = state->acting.tool_schema_mode;
  // Tools saved under another mode don't match the descriptions now in use, so they are dropped
  // from the loaded context.
  if (strcmp(state->acting.tool_schema_mode, header.schema_mode) != 0)
    *dovrik_context_tools(loaded) = {};
  replace_conversation(loaded, id);
  if (!taken) {
    go_on_as(id, header.created, true);
    return 0;
  }
  memcpy(session()->id, header.id, sizeof header.id);  // the fork's parent
  // If the fork can't be saved, the loaded conversation still goes on under a new id, and the load
  // counts as done.
  if (dovrik_repl_session_fork("") != 0) dovrik_repl_session_new();
  dovrik_out_printf(stdout,
                    "Another dovrik instance is using session '%s'; going on as its fork '%s'.\n",
                    id, session()->id);
  return 0;
}

std::string dovrik_repl_session_failure(const char* id, int code) {
  const dovrik_arena_scope_t arena;
  dovrik_session_meta_t* sessions;
  size_t count = 0;
  dovrik_session_list(nullptr, arena, 0, &sessions, &count);
  std::string advice = "An id has 16 characters; /sessions lists them.";
  for (size_t i = 0; i < count; i++)  // the banner shows how an id begins
    if (strncasecmp(sessions[i].id, id, strlen(id)) == 0 && strlen(id) < strlen(sessions[i].id)) {
      advice = std::string("/session ") + sessions[i].id + " goes on with the one that begins so.";
      break;
    }
  return "Failed to load session '" + dovrik_text_line(stdout, id, false) + "' (" +
         std::to_string(code) + "): " + dovrik_session_strerror(code) + ". " + advice + "\n";
}

int dovrik_repl_session_fork(const char* name) {
  dovrik_session_meta_t header = {};
  dovrik_session_gen_id(header.id);
  memcpy(header.parent, session()->id, sizeof header.parent);
  dovrik_utf8_copy(header.name, sizeof header.name, name);
  header.created = dovrik_time_now();
  // Saved before the identity changes: on failure the conversation keeps its id and asks for its
  // lock again.
  if (const int rc = dovrik_session_save(session()->context, &header, nullptr)) {
    dovrik_session_lock(session()->id, nullptr);
    return rc;
  }
  go_on_as(header.id, header.created, false);
  // Comes after go_on_as, which has pointed memory_path at the new id. The result does not affect
  // the fork's.
  save_notes();
  return 0;
}

bool dovrik_repl_session_finish() {
  // Closed first, because the log of an empty session may be deleted below.
  dovrik_rollout_close();
  session()->message_count = dovrik_context_message_count(session()->context);
  if (!is_empty()) return dovrik_repl_save() == 0;
  forget_empty_session();
  return false;
}
