// agent/turn_batch.h — runs calls that only read side by side on threads. Internal to this folder.
#pragma once

#include "agent/turn_calls.h"

// May these calls run side by side? Never when one of them could ask the user something.
bool dovrik_turn_batch_fits(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls);

// Runs them and finishes them in order on this thread. How many were finished: fewer than all when
// memory ran out or the turn was interrupted.
size_t dovrik_turn_run_batch(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls);
