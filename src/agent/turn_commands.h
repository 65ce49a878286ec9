// agent/turn_commands.h — the user's own commands around a round. Internal to this folder.
#pragma once

#include "agent/turn.h"

// Before a request: tells the file-change hook what changed since it last ran.
void dovrik_turn_run_change_hook(dovrik_turn_t* turn);

// After calls that may have changed files: runs the verify command. When it fails with other output
// than the last time, that becomes a user message.
void dovrik_turn_verify(dovrik_turn_t* turn);
