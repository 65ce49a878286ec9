// agent/turn_request.h — one question to the model. Internal to this folder.
#pragma once

#include "agent/turn.h"
#include "api/api.h"

// Sends the conversation with the reminders and tools that belong to the present round, hands the
// answer to the hooks as it arrives, and counts what it took. Stores nothing in the conversation.
// 0 with the reply in the arena, or the code that ends the turn. A body of more than `body_limit`
// bytes is not sent, and gives DOVRIK_ERR_API_BODY_TOO_LARGE.
int dovrik_turn_ask(dovrik_turn_t* turn, size_t body_limit, dovrik_arena_t* arena,
                    dovrik_api_response_t* response);

// Sets sampling, limits and streaming as far as the model takes them.
void dovrik_turn_request_options(const dovrik_harness_config_t* config,
                                 const dovrik_api_caps_t& caps, dovrik_api_request_t* request);

// dovrik_api_chat, noted in the event log. From any thread.
int dovrik_turn_chat(const dovrik_api_config_t* api, const dovrik_api_request_t* request,
                     dovrik_arena_t* arena, dovrik_api_delta_fn on_content,
                     dovrik_api_delta_fn on_reasoning, void* user, dovrik_api_response_t* response);
