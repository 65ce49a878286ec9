// agent/turn_output.h — how a turn reports to whoever watches it. Internal to this folder.
#pragma once

#include "agent/turn.h"

// Hooks that draw through the presenter of the turn's configuration, for turns without hooks.
dovrik_harness_hooks_t dovrik_turn_presenter_hooks(dovrik_turn_t* turn);

// A message to the user: to the presenter, else to standard error. Levels: 0 info, 1 warning, 2
// error. That of a subagent is a line in its caller's box, or is dropped.
void dovrik_turn_info(const dovrik_turn_t* turn, int level, const char* text);

// Before a request, and when it starts over: everything shown of its answer is void.
void dovrik_turn_mark_output(dovrik_turn_t* turn);
void dovrik_turn_rewind_output(dovrik_turn_t* turn);
