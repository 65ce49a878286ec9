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
};

namespace {

void* run(void* arg) {
  auto* checkpoint = static_cast<dovrik_checkpoint_t*>(arg);
  checkpoint->call.run(&checkpoint->cancel);
  checkpoint->done = true;
  return nullptr;
}

void cancel_and_free(dovrik_checkpoint_t* checkpoint) {
  dovrik_flag_set(&checkpoint->cancel, 1);
  dovrik_thread_join(checkpoint->thread, nullptr);
  dovrik_context_add_tokens(checkpoint->context, &checkpoint->call.usage);  // paid all the same
  delete checkpoint;
}

}  // namespace

void dovrik_checkpoint_start(const dovrik_compactor_t* compactor, size_t end) {
  dovrik_context_drop_checkpoint(compactor->context);
  auto checkpoint = std::make_unique<dovrik_checkpoint_t>(compactor, end);
  if (dovrik_thread_create_helper(&checkpoint->thread, 0, run, checkpoint.get()) != 0) return;
  dovrik_context_upkeep_t* upkeep = dovrik_context_upkeep(compactor->context);
  upkeep->checkpoint = checkpoint.release();
  upkeep->checkpoint_end = end;
  upkeep->free_checkpoint = cancel_and_free;
}

dovrik_summary_call_t* dovrik_checkpoint_result(dovrik_context_t* context, bool wait) {
  dovrik_checkpoint_t* checkpoint = dovrik_context_upkeep(context)->checkpoint;
  if (!checkpoint) return nullptr;
  while (wait && !checkpoint->done && !dovrik_is_interrupted()) {
    dovrik_time_sleep_ms(5);
    dovrik_platform_ui_poll();
  }
  return checkpoint->done ? &checkpoint->call : nullptr;
}
