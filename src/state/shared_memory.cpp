/*
 * Keeps two independent stores for agents in one process, each behind its own mutex: a fixed array
 * of key/value pairs with a use counter for eviction, and a queue that holds each event once with
 * the numbers of the agents still to take it. Push fills that list from the agents that have
 * joined; pop and leave shorten it, and an event goes when it is empty. Barriers share the queue's
 * mutex and its condition variable, and sleep in short slices so that interrupts and changes of
 * the idle state are noticed.
 */
#include "state/shared_memory.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/io_interrupt.h"
#include "platform/ui_hooks.h"

namespace {

constexpr int slice_ms = 100;  // between two looks at the interrupt flag
constexpr size_t max_barriers = 16;

struct free_t {
  void operator()(void* p) const { free(p); }
};
using text_t = std::unique_ptr<char, free_t>;

// Null stays null, so for a text that is not null a null result means that memory ran out.
text_t copy(const char* s) {
  return text_t(s ? strdup(s) : nullptr);
}

struct value_t {
  text_t key, value;
  uint64_t used;
};

struct event_t {
  text_t sender, target, payload;
  int64_t ms;
  std::vector<int> recipients;  // that have not taken it yet
};

struct agent_t {
  std::string name;
  bool idle;
};

struct barrier_t {
  text_t id;  // null: free
  int arrived;
  int waiting;  // callers that still have to notice the release
  // Goes up with each release. A waiter compares it with the value it saw on arrival, which still
  // works when the id has been cleared meanwhile.
  uint64_t round;
};

int64_t wall_ms() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

}  // namespace

struct dovrik_shm_t {
  std::mutex mutex;
  std::unique_ptr<value_t[]> values;
  size_t count, capacity;
  uint64_t clock;

  // Call with the mutex held. A hit also stamps the value as the most recently used, which makes
  // every lookup count as a use.
  value_t* find(const char* key) {
    for (value_t& v : std::span(values.get(), count))
      if (strcmp(v.key.get(), key) == 0) {
        v.used = ++clock;
        return &v;
      }
    return nullptr;
  }
};

dovrik_shm_t* dovrik_shm_alloc(size_t keys) {
  // The unique_ptr frees the store again when the array can't be had.
  std::unique_ptr<dovrik_shm_t> store(new (std::nothrow) dovrik_shm_t{});
  if (!store || keys == 0) return nullptr;
  store->values.reset(new (std::nothrow) value_t[keys]{});
  store->capacity = keys;
  return store->values ? store.release() : nullptr;
}

void dovrik_shm_free(dovrik_shm_t* store) {
  delete store;
}

int dovrik_shm_set(dovrik_shm_t* store, const char* key, const char* value) {
  if (!store || !key || !value) return -1;
  // Both copies are made before the lock and before a slot is chosen, so a failure here evicts
  // nothing and changes no value.
  text_t new_key = copy(key), new_value = copy(value);
  if (!new_key || !new_value) return -ENOMEM;

  const std::lock_guard hold(store->mutex);
  value_t* slot = store->find(key);
  if (!slot && store->count < store->capacity) slot = &store->values[store->count++];
  // All slots are taken: the smallest stamp loses. With two slots, set a (1), set b (2) and get a
  // (3), a new key c replaces b and is stamped 4.
  if (!slot)
    slot = std::min_element(store->values.get(), store->values.get() + store->count,
                            [](const value_t& a, const value_t& b) { return a.used < b.used; });
  *slot = {std::move(new_key), std::move(new_value), ++store->clock};
  return 0;
}

char* dovrik_shm_get_dup(dovrik_shm_t* store, const char* key) {
  if (!store || !key) return nullptr;
  const std::lock_guard hold(store->mutex);
  const value_t* found = store->find(key);
  return found ? copy(found->value.get()).release() : nullptr;
}

struct dovrik_agentq_t {
  std::mutex mutex;
  std::condition_variable changed;  // an agent left, a barrier opened
  size_t capacity;
  std::deque<event_t> events;
  barrier_t barriers[max_barriers];
  std::map<int, agent_t> agents;
  int last_agent;

  // Waits until ready() is true. False when the wait ended for another reason.
  template <class F>
  bool wait(std::unique_lock<std::mutex>* hold, int timeout_ms, F ready) {
    // The condition is tested before the time, so one that holds at the deadline still counts. A
    // negative timeout never reads the deadline.
    timespec deadline;
    dovrik_deadline_set(&deadline, std::max(timeout_ms, 0));
    while (!ready()) {
      const long left = timeout_ms < 0 ? slice_ms : dovrik_deadline_remaining_ms(&deadline);
      if (left == 0 || dovrik_is_interrupted()) return false;
      changed.wait_for(*hold, std::chrono::milliseconds(std::min<long>(left, slice_ms)));
      // The lock is given up while the keys are polled, so others can go on. A notification sent
      // meanwhile is not lost, because ready() is tested again under the lock before the next
      // sleep.
      hold->unlock();
      dovrik_platform_ui_poll();  // the interrupt keys
      hold->lock();
    }
    return true;
  }

  // Drops the oldest event that only idle agents still have to take. The recipients are all joined
  // agents, since leaving removes them, so agents[number] creates no entry.
  bool make_room() {
    if (events.size() < capacity) return true;
    const auto spare = std::find_if(events.begin(), events.end(), [this](const event_t& event) {
      return std::all_of(event.recipients.begin(), event.recipients.end(),
                         [this](int number) { return agents[number].idle; });
    });
    if (spare == events.end()) return false;
    events.erase(spare);
    return true;
  }

  int running() const {
    return static_cast<int>(std::count_if(agents.begin(), agents.end(),
                                          [](const auto& agent) { return !agent.second.idle; }));
  }

  // Finds the barrier in use under this id, else claims a free slot. A slot whose released callers
  // have not all returned is passed over. When the id can't be copied, it stays null and the slot
  // stays free.
  barrier_t* barrier(const char* id) {
    barrier_t* unused = nullptr;
    for (barrier_t& b : barriers) {
      if (b.id && strcmp(b.id.get(), id) == 0) return &b;
      if (!b.id && b.waiting == 0 && !unused) unused = &b;
    }
    if (unused) unused->id = copy(id);
    return unused && unused->id ? unused : nullptr;
  }
};

dovrik_agentq_t* dovrik_agentq_alloc(size_t events) {
  auto* queue = new (std::nothrow) dovrik_agentq_t{};
  if (queue) queue->capacity = events;
  return queue;
}

void dovrik_agentq_free(dovrik_agentq_t* queue) {
  delete queue;
}

int dovrik_agentq_join(dovrik_agentq_t* queue, const char* name) {
  if (!queue) return 0;
  const std::lock_guard hold(queue->mutex);
  // Numbers count up and are not given out again, so an event for one that left can't reach a
  // later agent.
  queue->agents[++queue->last_agent] = {name, false};
  return queue->last_agent;
}

void dovrik_agentq_leave(dovrik_agentq_t* queue, int agent) {
  if (!queue) return;
  const std::lock_guard hold(queue->mutex);
  queue->agents.erase(agent);
  for (event_t& event : queue->events) std::erase(event.recipients, agent);
  std::erase_if(queue->events, [](const event_t& event) { return event.recipients.empty(); });
  // With one agent less, a barrier without a time limit may have become impossible to fill; its
  // waiters have to look again.
  queue->changed.notify_all();
}

void dovrik_agentq_set_idle(dovrik_agentq_t* queue, int agent, bool idle) {
  if (!queue) return;
  // Nobody is notified here: a barrier sees the change when its present slice ends.
  const std::lock_guard hold(queue->mutex);
  if (const auto found = queue->agents.find(agent); found != queue->agents.end())
    found->second.idle = idle;
}

int dovrik_agentq_push(dovrik_agentq_t* queue, int from, const dovrik_agentq_event_t* event) {
  if (!queue || !event) return -1;
  event_t own = {copy(event->sender),
                 copy(event->target),
                 copy(event->payload),
                 event->ms ? event->ms : wall_ms(),
                 {}};
  // A copy that is null where the original is not means that strdup failed; a target that was null
  // to begin with is valid.
  if (!own.sender != !event->sender || !own.target != !event->target ||
      !own.payload != !event->payload)
    return -1;

  const std::lock_guard hold(queue->mutex);
  for (const auto& [number, agent] : queue->agents)
    if (number != from && (!event->target || agent.name == event->target))
      own.recipients.push_back(number);
  // This comes before make_room, so an event for nobody pushes no other out.
  if (own.recipients.empty()) return 0;
  if (!queue->make_room()) return -1;
  queue->events.push_back(std::move(own));
  return 0;
}

int dovrik_agentq_pop(dovrik_agentq_t* queue, int agent, dovrik_agentq_event_t* out) {
  if (!queue || !out) return -1;
  const std::lock_guard hold(queue->mutex);
  for (auto event = queue->events.begin(); event != queue->events.end(); ++event) {
    // Nothing erased means that the event is not for this agent or that it took it already.
    if (std::erase(event->recipients, agent) == 0) continue;
    *out = {copy(event->sender.get()).release(), copy(event->target.get()).release(),
            copy(event->payload.get()).release(), event->ms};
    if (event->recipients.empty()) queue->events.erase(event);
    return 0;
  }
  return -1;
}

void dovrik_agentq_event_free(dovrik_agentq_event_t* event) {
  if (!event) return;
  for (const char* text : {event->sender, event->target, event->payload})
    free(const_cast<char*>(text));
  *event = {};
}

int dovrik_agentq_barrier_wait(dovrik_agentq_t* queue, const char* id, int count, int timeout_ms) {
  if (!queue || !id || count < 1) return -1;
  std::unique_lock hold(queue->mutex);
  barrier_t* barrier = queue->barrier(id);
  if (!barrier) return -1;

  // The last to arrive frees the id at once, so a next meeting under the same id starts from zero
  // while the waiters of this one are still waking up.
  if (++barrier->arrived >= count) {
    barrier->id.reset();
    barrier->arrived = 0;
    barrier->round++;
    queue->changed.notify_all();
    return 0;
  }
  const uint64_t round = barrier->round;
  barrier->waiting++;
  // The result of wait is not needed: the round, read under the lock, tells whether the barrier
  // opened, even if time ran out in the same moment.
  queue->wait(&hold, timeout_ms > 0 ? timeout_ms : -1, [&] {
    return barrier->round != round || (timeout_ms <= 0 && queue->running() < count);
  });
  barrier->waiting--;
  if (barrier->round != round) return 0;
  // This caller takes back its arrival, so that it does not count for later ones; the last to give
  // up also frees the id.
  if (--barrier->arrived == 0) barrier->id.reset();
  return -1;
}
