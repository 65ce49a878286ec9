#include "state/session.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/runtime.h"
#include "base/time.h"
#include "base/utf8.h"
#include "net/worker.h"
#include "platform/file_lock.h"
#include "platform/fswatch.h"
#include "state/context.h"
#include "state/map/repomap.h"
#include "state/shared_memory.h"

namespace {

constexpr size_t store_keys = 128;
constexpr size_t queue_events = 256;

// Few watchers are to be had from the kernel; without one the files are compared at each scan.
dovrik_fswatch_t* new_watcher() {
  dovrik_fswatch_t* watcher = dovrik_fswatch_new(DOVRIK_FSWATCH_AUTO);
  return watcher ? watcher : dovrik_fswatch_new(DOVRIK_FSWATCH_POLLING);
}

// The one bounds check for reading items. A null session counts as empty, so every index gives
// null, which also ends the loop over open items.
const dovrik_todo_t* todo_at(const dovrik_session_t* session, int index) {
  return index >= 0 && index < dovrik_session_todo_count(session) ? &session->todo[index] : nullptr;
}

dovrik_session_t* new_session(dovrik_arena_t* arena) {
  // Stays null when the caller brings an arena, so a failure below frees just what was made here.
  dovrik_arena_t* own = arena ? nullptr : dovrik_arena_alloc(65536);
  auto* session = dovrik_arena_array<dovrik_session_t>(arena ? arena : own, 1);
  if (!session) {
    dovrik_arena_free(own);
    return nullptr;
  }
  session->arena = arena ? arena : own;
  session->owns_arena = own;
  session->created = dovrik_time_now();
  session->context = dovrik_context_new();
  if (session->context) return session;
  // Pool, watcher and the shared parts are not set yet; freeing relies on the record having
  // started out zeroed.
  dovrik_session_free(session);
  return nullptr;
}

}  // namespace

dovrik_session_t* dovrik_session_alloc(dovrik_arena_t* arena) {
  dovrik_session_t* session = new_session(arena);
  if (!session) return nullptr;
  session->repomap = dovrik_repomap_cache_new();  // the map can do without
  session->file_locks = dovrik_file_lock_manager_alloc();
  session->shared_memory = dovrik_shm_alloc(store_keys);
  session->events = dovrik_agentq_alloc(queue_events);
  if (!session->file_locks || !session->shared_memory || !session->events) {
    dovrik_session_free(session);
    return nullptr;
  }
  return session;
}

dovrik_session_t* dovrik_session_alloc_child(dovrik_session_t* parent) {
  // With its own arena a child can be freed while the parent goes on. Pool and watcher are not
  // handed down either: a child has none until they are started for it.
  dovrik_session_t* child = new_session(nullptr);
  if (!child) return nullptr;
  child->config = parent->config;
  child->parent = parent;
  child->depth = parent->depth + 1;
  child->review_mode = parent->review_mode;
  child->log_level = parent->log_level;
  // Without this, freeing the child would take locks, memory and queue away from the parent.
  child->borrows = true;
  child->file_locks = parent->file_locks;
  child->shared_memory = parent->shared_memory;
  child->events = parent->events;
  return child;
}

void dovrik_session_free(dovrik_session_t* session) {
  if (!session) return;
  // The flag lies inside this record, so it must not stay registered once the memory is gone. A
  // flag of another session is left alone.
  if (dovrik_interrupt_current() == &session->interrupt) dovrik_interrupt_register(nullptr);
  dovrik_worker_free(session->run.worker);
  dovrik_fswatch_free(session->run.fswatch);
  dovrik_context_free(session->context);
  if (!session->borrows) {
    dovrik_agentq_free(session->events);
    dovrik_shm_free(session->shared_memory);
    dovrik_file_lock_manager_free(session->file_locks);
  }
  dovrik_repomap_cache_free(session->repomap);
  // Comes last because the record itself lies in the arena. In a caller's arena its memory stays
  // until that arena goes.
  if (session->owns_arena) dovrik_arena_free(session->arena);
}

// The session must not be null.
dovrik_session_t* dovrik_session_top(dovrik_session_t* session) {
  while (session->parent) session = session->parent;
  return session;
}

void dovrik_session_run_config_init(dovrik_session_t* session, int min_workers, int max_workers,
                                    int64_t idle_ms) {
  if (!session) return;
  dovrik_run_config_t& run = session->run;
  // A second call keeps a running pool, with its old sizes, and tries again whatever failed to
  // start before.
  if (!run.worker) run.worker = dovrik_worker_alloc(min_workers, max_workers, idle_ms);
  if (!run.fswatch) run.fswatch = new_watcher();
}

dovrik_fswatch_t* dovrik_session_fswatch(dovrik_session_t* session) {
  return session ? session->run.fswatch : nullptr;
}

// Hands out the place itself, so that the caller can move the token on; it is valid as long as the
// session.
uint64_t* dovrik_session_hook_token(dovrik_session_t* session) {
  return session ? &session->run.hook_token : nullptr;
}

void dovrik_session_set_log_level(dovrik_session_t* session, int level) {
  if (session) session->log_level = std::clamp(level, 0, 2);
}

const char* dovrik_session_log_level_name(const dovrik_session_t* session) {
  return dovrik_runtime_verbose_name(session ? session->log_level : 0);
}

void dovrik_session_todo_clear(dovrik_session_t* session) {
  if (!session) return;
  // All slots are emptied, not just the count: setting a later index can bring skipped ones back
  // into the list, and they must not show old texts.
  std::fill(std::begin(session->todo), std::end(session->todo), dovrik_todo_t{});
  session->todo_count = 0;
}

void dovrik_session_todo_set(dovrik_session_t* session, int index, const char* content,
                             const char* status) {
  if (!session || index < 0 || index >= DOVRIK_SESSION_TODO_MAX || !content || !status) return;
  dovrik_todo_t& todo = session->todo[index];
  dovrik_utf8_copy(todo.content, sizeof todo.content, content);
  dovrik_utf8_copy(todo.status, sizeof todo.status, status);
  // Setting index 5 of an empty list makes the count 6, with five blank items before it. Setting
  // index 2 afterwards leaves it at 6.
  session->todo_count = std::max(session->todo_count, index + 1);
}

int dovrik_session_todo_count(const dovrik_session_t* session) {
  return session ? session->todo_count : 0;
}

// Points into the session: setting or clearing the item changes the text under the caller.
const char* dovrik_session_todo_status(const dovrik_session_t* session, int index) {
  const dovrik_todo_t* todo = todo_at(session, index);
  return todo ? todo->status : nullptr;
}

const char* dovrik_session_todo_content(const dovrik_session_t* session, int index) {
  const dovrik_todo_t* todo = todo_at(session, index);
  return todo ? todo->content : nullptr;
}

std::string dovrik_session_todo_open(const dovrik_session_t* session) {
  std::string items;
  // Blank items from skipped indexes have neither status and are left out, like completed ones.
  for (int i = 0; const dovrik_todo_t* todo = todo_at(session, i); i++)
    if (strcmp(todo->status, "pending") == 0 || strcmp(todo->status, "in_progress") == 0)
      items.append("\n- ").append(todo->content);
  return items;
}
