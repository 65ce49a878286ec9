// agent/turn_request.h — one question to the model. Internal to this folder.
#pragma once

#include "agent/turn.h"

struct dovrik_api_response_t;

// Sends the conversation with the reminders and tools that belong to the present round, hands the
// answer to the hooks as it arrives, and counts what it took. Stores nothing in the conversation.
// 0 with the reply in the arena, or the code that ends the turn.
int dovrik_turn_ask(dovrik_turn_t* turn, dovrik_arena_t* arena, dovrik_api_response_t* response);
