#include "state/shared_memory.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/io_interrupt.h"
#include "base/time.h"
#include "platform/thread.h"
#include "selftest/tap.h"

namespace {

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
  dovrik_shm_set(store, "one too many", "x");
  dovrik_test_ok(
      get(store, "k0") == "k0" && get(store, "k1") == "(none)" && get(store, "one too many") == "x",
      "the least recently used key makes room");
  dovrik_shm_set(store, "k2", "new");
  dovrik_test_ok(get(store, "k2") == "new" && get(store, "k3") == "k3",
                 "a new value replaces the old one and evicts nobody");
  dovrik_shm_free(store);

  dovrik_agentq_t* queue = dovrik_agentq_alloc(2);
  dovrik_agentq_event_t event = {DOVRIK_AGENTQ_MESSAGE, "a", nullptr, "first", 0};
  dovrik_agentq_push(queue, &event);
  event.payload = "second";
  dovrik_agentq_push(queue, &event);
  dovrik_test_ok(dovrik_agentq_push(queue, &event) == -1, "a full queue refuses events");
  dovrik_agentq_event_t got = {};
  dovrik_test_ok(dovrik_agentq_pop(queue, 0, &got) == 0 && std::string(got.payload) == "first" &&
                     !got.target && got.ms > 0,
                 "the oldest event comes first, with its time");
  dovrik_agentq_event_free(&got);
  dovrik_agentq_pop(queue, 0, &got);
  dovrik_agentq_event_free(&got);

  const int64_t start = dovrik_time_now_ms();
  dovrik_test_ok(dovrik_agentq_pop(queue, 30, &got) == -1 && dovrik_time_now_ms() - start >= 25 &&
                     dovrik_agentq_barrier_wait(queue, "start", 2, 30) == -1,
                 "waits end with their time");
  // The arrival that timed out must not count towards the next meetings.
  dovrik_test_ok(meet(queue) == 0 && meet(queue) == 0, "a barrier opens for two, again and again");
  bool found_room = true;
  for (int i = 0; i < 20; i++)
    found_room &= dovrik_agentq_barrier_wait(queue, std::to_string(i).c_str(), 1, 0) == 0;
  dovrik_test_ok(found_room, "used barriers make room for others");

  int interrupted = 1;
  {
    const dovrik_interrupt_scope_t bound(&interrupted);
    dovrik_test_ok(dovrik_agentq_pop(queue, -1, &got) == -1 &&
                       dovrik_agentq_barrier_wait(queue, "never", 2, 0) == -1,
                   "an interrupt ends a wait without limit");
  }
  dovrik_agentq_close(queue);
  dovrik_test_ok(
      dovrik_agentq_pop(queue, -1, &got) == -1 && dovrik_agentq_push(queue, &event) == -1,
      "a closed queue keeps nobody waiting");
  dovrik_agentq_free(queue);
  return dovrik_test_done();
}
