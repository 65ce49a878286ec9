/*
 * Makes a summary ahead of need on a helper thread, and keeps it with the conversation until it is
 * used or dropped. A checkpoint either runs its own call or wraps a summary that the compactor
 * already has. Both ways drop the former checkpoint first, then hand the new one to the
 * conversation together with the function that frees it. `done` is the gate between the threads:
 * the call's results are read only after it is set.
 */
#include "agent/compact/checkpoint.h"

#include <atomic>
#include <memory>

#include "agent/compact/compaction.h"
#include "agent/compact/summary_call.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"
#include "state/context.h"

struct dovrik_checkpoint_t {
  dovrik_checkpoint_t(const dovrik_compactor_t* compactor, size_t end)
      : context(compactor->context), call(compactor, end) {}

  dovrik_context_t* context;   // not for the thread
  dovrik_summary_call_t call;  // the thread's until it is done
  int cancel = 0;
  std::atomic<bool> done = false;
  dovrik_thread_t thread = {};
  // False for a kept summary, which has no thread to join.
  bool has_thread = false;
};

namespace {

void* run(void* arg) {
  auto* checkpoint = static_cast<dovrik_checkpoint_t*>(arg);
  checkpoint->call.run(&checkpoint->cancel);
  // Must stay the last step: from here on the other thread may read the call.
  checkpoint->done = true;
  return nullptr;
}

void cancel_and_free(dovrik_checkpoint_t* checkpoint) {
  // Cancelling comes before the join, which would otherwise last as long as the call; the join
  // comes before the delete, as the thread works on this object.
  dovrik_flag_set(&checkpoint->cancel, 1);
  if (checkpoint->has_thread) dovrik_thread_join(checkpoint->thread, nullptr);
  dovrik_context_add_tokens(checkpoint->context, &checkpoint->call.usage);  // paid all the same
  delete checkpoint;
}

void hand_over(std::unique_ptr<dovrik_checkpoint_t> checkpoint, size_t end) {
  dovrik_context_upkeep_t* upkeep = dovrik_context_upkeep(checkpoint->context);
  upkeep->checkpoint = checkpoint.release();
  upkeep->checkpoint_end = end;
  upkeep->free_checkpoint = cancel_and_free;
}

}  // namespace

void dovrik_checkpoint_start(const dovrik_compactor_t* compactor, size_t end) {
  dovrik_context_drop_checkpoint(compactor->context);
  auto checkpoint = std::make_unique<dovrik_checkpoint_t>(compactor, end);
  // Without a thread the pointer frees the checkpoint here, and the conversation is left with
  // none.
  if (dovrik_thread_create_helper(&checkpoint->thread, 0, run, checkpoint.get()) != 0) return;
  // Set before the handover, since freeing relies on it to join.
  checkpoint->has_thread = true;
  hand_over(std::move(checkpoint), end);
}

void dovrik_checkpoint_keep(const dovrik_compactor_t* compactor) {
  if (compactor->summary.empty()) return;
  dovrik_context_drop_checkpoint(compactor->context);
  auto checkpoint = std::make_unique<dovrik_checkpoint_t>(compactor, compactor->replaced);
  checkpoint->call.summary = compactor->summary;
  checkpoint->done = true;
  hand_over(std::move(checkpoint), compactor->replaced);
}

dovrik_summary_call_t* dovrik_checkpoint_result(dovrik_context_t* context, bool wait) {
  dovrik_checkpoint_t* checkpoint = dovrik_context_upkeep(context)->checkpoint;
  if (!checkpoint) return nullptr;
  // An interrupt ends the wait but not the call, so a later request can still get the result.
  while (wait && !checkpoint->done && !dovrik_is_interrupted()) {
    dovrik_time_sleep_ms(5);
    dovrik_platform_ui_poll();
  }
  return checkpoint->done ? &checkpoint->call : nullptr;
}
