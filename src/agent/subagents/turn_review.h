// agent/subagents/turn_review.h — has a second model read what a turn has changed.
#pragma once

#include "agent/turn.h"

// When the model has answered. Once a turn, where a review prompt is set and files were changed, a
// subagent that can only read gets their diffs. DOVRIK_TURN_GOES_ON with its findings as a user
// message, DOVRIK_TURN_ENDS, or -1216.
int dovrik_turn_review(dovrik_turn_t* turn);
