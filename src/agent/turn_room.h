// agent/turn_room.h — when a turn compacts its conversation, and what it tells of that. Internal to
// this folder.
#pragma once

#include <string>

#include "agent/turn.h"

struct dovrik_api_response_t;

// Makes room, then does as dovrik_turn_ask, again with less when the request is too large for us or
// for the server. What was cut comes back where the model has answered nothing.
// DOVRIK_TURN_GOES_ON with the reply, DOVRIK_TURN_ENDS where the user wants a pause after a
// summary, or the code that ends the turn.
int dovrik_turn_ask_fitting(dovrik_turn_t* turn, dovrik_arena_t* arena,
                            dovrik_api_response_t* response);

// After the answer: whatever takes no time.
void dovrik_turn_tidy_up(dovrik_turn_t* turn);

// For a turn that ends with DOVRIK_ERR_API_CONTEXT_OVERFLOW.
std::string dovrik_turn_overflow_text(const dovrik_turn_t* turn);
