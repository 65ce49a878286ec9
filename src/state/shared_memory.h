// state/shared_memory.h — what the agents of a run tell each other: a key/value store, and a queue
// of events with barriers. Both are safe from any thread.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_agentq_t;
struct dovrik_shm_t;

// Keeps at most `keys` values; the least recently used one makes room. NULL without memory.
dovrik_shm_t* dovrik_shm_alloc(size_t keys);
void dovrik_shm_free(dovrik_shm_t* store);  // NULL is fine

// Stores a copy. 0, -1 for a NULL argument, -12 without memory.
int dovrik_shm_set(dovrik_shm_t* store, const char* key, const char* value);

// A copy of the value to free(), or NULL. Counts as a use of the key.
char* dovrik_shm_get_dup(dovrik_shm_t* store, const char* key);

struct dovrik_agentq_event_t {
  const char* sender;
  const char* target;  // NULL: for everybody
  const char* payload;
  int64_t ms;  // wall clock; 0 in a push: now
};

// Holds at most `events`. NULL without memory.
dovrik_agentq_t* dovrik_agentq_alloc(size_t events);
void dovrik_agentq_free(dovrik_agentq_t* queue);  // nobody may be waiting any more

// An agent gets events from when it joins until it leaves. Joining gives it a number above 0.
int dovrik_agentq_join(dovrik_agentq_t* queue, const char* name);
void dovrik_agentq_leave(dovrik_agentq_t* queue, int agent);

// While an agent waits for its subagents it counts for no barrier, and what waits for it alone may
// be pushed out of a full queue.
void dovrik_agentq_set_idle(dovrik_agentq_t* queue, int agent, bool idle);

// Keeps a copy of the event until each agent that it is for has taken it or left: all but `from`,
// or those that are named like its target. 0, also when it is for nobody; -1 when the queue is full
// or memory runs out.
int dovrik_agentq_push(dovrik_agentq_t* queue, int from, const dovrik_agentq_event_t* event);

// Takes the oldest event for the agent, whose texts the caller frees with dovrik_agentq_event_free.
// 0, or -1 when there is none.
int dovrik_agentq_pop(dovrik_agentq_t* queue, int agent, dovrik_agentq_event_t* out);
void dovrik_agentq_event_free(dovrik_agentq_event_t* event);

// Waits until `count` callers have arrived at the barrier `id`, at most `timeout_ms` (0: forever).
// Then all of them get 0 and the id is free for the next use. -1 when time is up,
// the thread was interrupted (it then counts as not arrived), or 16 other barriers are in use; and
// in place of waiting forever for more agents than are running.
int dovrik_agentq_barrier_wait(dovrik_agentq_t* queue, const char* id, int count, int timeout_ms);
