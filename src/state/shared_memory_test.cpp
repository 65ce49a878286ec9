/*
 * Drives the store and the queue through their limits in one sequence where each check builds on
 * the state the one before left behind. The store is filled to its 128 keys to see who is evicted;
 * the queue has room for just two events, so that refusal and making room show at once. Barriers
 * come last, with a second thread only where two callers must meet.
 */
#include "state/shared_memory.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/io_interrupt.h"
#include "base/time.h"
#include "platform/thread.h"
#include "selftest/tap.h"

namespace {

// Reading goes through dovrik_shm_get_dup, so each check also makes its key the most recently
// used.
std::string get(dovrik_shm_t* store, const char* key) {
  char* value = dovrik_shm_get_dup(store, key);
  const std::string text = value ? value : "(none)";
  free(value);
  return text;
}

struct meeting_t {
  dovrik_agentq_t* queue;
  int result;
};

void* attend(void* arg) {
  auto* meeting = static_cast<meeting_t*>(arg);
  meeting->result = dovrik_agentq_barrier_wait(meeting->queue, "start", 2, 5000);
  return nullptr;
}

// Two threads meet at the barrier: both results, -9 when there is no thread.
int meet(dovrik_agentq_t* queue) {
  meeting_t other = {queue, -1};
  dovrik_thread_t thread;
  if (dovrik_thread_create_helper(&thread, 0, attend, &other) != 0) return -9;
  const int mine = dovrik_agentq_barrier_wait(queue, "start", 2, 5000);
  dovrik_thread_join(thread, nullptr);
  // Each result is 0 or -1, so the sum is 0 only when both got through. The join comes first: it
  // ends the writes to `other`, which lives on this stack.
  return mine + other.result;
}

}  // namespace

int test_shared_memory() {
  dovrik_test_plan(10);

  dovrik_shm_t* store = dovrik_shm_alloc(128);
  for (int i = 0; i < 128; i++) {
    const std::string key = "k" + std::to_string(i);
    dovrik_shm_set(store, key.c_str(), key.c_str());
  }
  dovrik_test_ok(get(store, "k0") == "k0", "a value is found again");
  // k0 was just read, so k1 is now the oldest and has to go.
  dovrik_shm_set(store, "one too many", "x");
  dovrik_test_ok(
      get(store, "k0") == "k0" && get(store, "k1") == "(none)" && get(store, "one too many") == "x",
      "the least recently used key makes room");
  dovrik_shm_set(store, "k2", "new");
  dovrik_test_ok(get(store, "k2") == "new" && get(store, "k3") == "k3",
                 "a new value replaces the old one and evicts nobody");
  dovrik_shm_free(store);

  dovrik_agentq_t* queue = dovrik_agentq_alloc(2);
  const int lead = dovrik_agentq_join(queue, "lead"), one = dovrik_agentq_join(queue, "worker"),
            two = dovrik_agentq_join(queue, "worker");
  const auto send = [queue](int from, const char* target, const char* payload) {
    const dovrik_agentq_event_t event = {"a", target, payload, 0};
    return dovrik_agentq_push(queue, from, &event);
  };
  const auto take = [queue](int agent) {
    std::string text;
    for (dovrik_agentq_event_t got; dovrik_agentq_pop(queue, agent, &got) == 0;) {
      text += got.payload;
      dovrik_agentq_event_free(&got);
    }
    return text;
  };
  // "1" is for lead and two, "2" for one and two. Both places are then taken, and nobody is idle
  // who could give one up.
  send(one, nullptr, "1");
  send(lead, "worker", "2");
  dovrik_test_ok(send(one, nullptr, "3") == -1 && send(one, "nobody", "3") == 0,
                 "a full queue refuses events, and one for nobody takes no place");
  dovrik_test_ok(take(two) == "12" && take(two) == "" && take(one) == "2",
                 "an event reaches each of the others, or of that name, once");
  // "1" still waits for lead. With lead idle, "4" takes the free place and "5" pushes "1" out, so
  // lead gets "45" and not "145".
  dovrik_agentq_set_idle(queue, lead, true);
  dovrik_test_ok(send(one, "lead", "4") == 0 && send(one, "lead", "5") == 0 && take(lead) == "45",
                 "what waits for an idle agent fills no queue");

  // The second wait has no limit but ends at once: lead is idle, so two agents run and three are
  // asked for.
  const int64_t start = dovrik_time_now_ms();
  dovrik_test_ok(dovrik_agentq_barrier_wait(queue, "start", 2, 30) == -1 &&
                     dovrik_time_now_ms() - start >= 25 &&
                     dovrik_agentq_barrier_wait(queue, "start", 3, 0) == -1,
                 "a wait ends with its time, or when too few agents run");
  // The arrival that timed out must not count towards the next meetings.
  dovrik_test_ok(meet(queue) == 0 && meet(queue) == 0, "a barrier opens for two, again and again");
  // 20 ids are more than the 16 barriers, so this works only if each is given back when it opens.
  bool found_room = true;
  for (int i = 0; i < 20; i++)
    found_room &= dovrik_agentq_barrier_wait(queue, std::to_string(i).c_str(), 1, 0) == 0;
  dovrik_test_ok(found_room, "used barriers make room for others");

  // Two agents run and two are asked for, so nothing but the interrupt can end this wait.
  int interrupted = 1;
  {
    const dovrik_interrupt_scope_t bound(&interrupted);
    dovrik_test_ok(dovrik_agentq_barrier_wait(queue, "never", 2, 0) == -1,
                   "an interrupt ends a wait without limit");
  }
  dovrik_agentq_free(queue);
  return dovrik_test_done();
}
