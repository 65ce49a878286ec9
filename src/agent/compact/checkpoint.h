// agent/compact/checkpoint.h — a summary that is made ahead, on a thread of its own, so that nobody
// waits for it when the conversation is full. It belongs to the conversation, which cancels it when
// it no longer fits or is freed.
#pragma once

#include <cstddef>

class dovrik_compactor_t;
class dovrik_summary_call_t;
struct dovrik_context_t;

// Starts one for the messages before `end`, unless no thread is to be had.
void dovrik_checkpoint_start(const dovrik_compactor_t* compactor, size_t end);

// Keeps the compactor's summary, if any, for the next try: the messages that it replaced are back.
void dovrik_checkpoint_keep(const dovrik_compactor_t* compactor);

// The finished call, valid until the checkpoint is dropped. Null when there is none, or it still
// runs and the caller does not wait or is interrupted.
dovrik_summary_call_t* dovrik_checkpoint_result(dovrik_context_t* context, bool wait);
