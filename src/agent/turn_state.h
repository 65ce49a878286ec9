// agent/turn_state.h — keeps the conversation's task state up to date: what it is about, for
// summaries and after a crash. A locked turn leaves it alone. Internal to this folder.
#pragma once

#include "agent/turn.h"

// At the beginning of a turn.
void dovrik_turn_note_objective(dovrik_turn_t* turn);

// After the calls of a round.
void dovrik_turn_note_progress(dovrik_turn_t* turn);
