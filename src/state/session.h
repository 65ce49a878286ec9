// state/session.h — the runtime session: one record per run that owns what outlives a turn.
//
// Subagents get a session of their own whose `parent` points up. A session belongs to the thread
// that runs its turns, except where a member has a lock of its own (file locks, shared memory,
// event queue).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "config/config.h"
#include "state/run_config.h"

struct dovrik_agentq_t;
struct dovrik_arena_t;
struct dovrik_context_t;
struct dovrik_file_lock_manager_t;
struct dovrik_repomap_cache_t;
struct dovrik_shm_t;
struct dovrik_turn_t;

inline constexpr int DOVRIK_SESSION_TODO_MAX = 64;

struct dovrik_todo_t {
  char content[256];
  char status[16];  // "pending", "in_progress", "completed"
};

struct dovrik_session_t {
  dovrik_arena_t* arena;
  bool owns_arena;
  dovrik_config_t config;  // a copy

  // The conversation that the next turn continues. Owned: freed with the session.
  dovrik_context_t* context;
  int depth;  // 0 for the user's own turns, 1 and more for subagents
  dovrik_session_t* parent;
  bool borrows;         // file locks, shared memory and event queue are the parent's
  dovrik_turn_t* turn;  // the running one, else null
  int agent;            // its number at the event queue while it runs, else 0
  int interrupt;        // set by Ctrl-C and the interrupt keys; relaxed atomic access only

  int64_t created;  // seconds
  bool resumed;
  char id[17];           // 16 hexadecimal digits, "" outside of a conversation
  char resume_id[17];    // the same where it was resumed, else ""
  size_t message_count;  // set at its end, for the user's hook

  bool review_mode;  // only read-only tools run
  int log_level;     // 0 off, 1 info, 2 debug

  dovrik_run_config_t run;
  dovrik_file_lock_manager_t* file_locks;
  dovrik_shm_t* shared_memory;
  dovrik_agentq_t* events;
  dovrik_todo_t todo[DOVRIK_SESSION_TODO_MAX];
  int todo_count;
  dovrik_repomap_cache_t* repomap;
};

// A session with an empty conversation, store and event queue; null when memory runs out. Without
// an arena it makes one of its own.
dovrik_session_t* dovrik_session_alloc(dovrik_arena_t* arena);
// The session of a subagent, which must end before its parent.
dovrik_session_t* dovrik_session_alloc_child(dovrik_session_t* parent);
void dovrik_session_free(dovrik_session_t* session);  // null is fine
// The user's own session, above that of any subagent.
dovrik_session_t* dovrik_session_top(dovrik_session_t* session);

// Starts the worker pool and the watcher where they are missing.
void dovrik_session_run_config_init(dovrik_session_t* session, int min_workers, int max_workers,
                                    int64_t idle_ms);

// Null without a session.
dovrik_fswatch_t* dovrik_session_fswatch(dovrik_session_t* session);
uint64_t* dovrik_session_hook_token(dovrik_session_t* session);

void dovrik_session_set_log_level(dovrik_session_t* session, int level);
// "off", "info" or "debug".
const char* dovrik_session_log_level_name(const dovrik_session_t* session);

// The todo list: at most 64 items, texts cut to fit. Setting an item raises the count to index + 1.
void dovrik_session_todo_clear(dovrik_session_t* session);
void dovrik_session_todo_set(dovrik_session_t* session, int index, const char* content,
                             const char* status);
int dovrik_session_todo_count(const dovrik_session_t* session);
const char* dovrik_session_todo_status(const dovrik_session_t* session, int index);
const char* dovrik_session_todo_content(const dovrik_session_t* session, int index);
// The items that are pending or in progress, each as "\n- content".
std::string dovrik_session_todo_open(const dovrik_session_t* session);
