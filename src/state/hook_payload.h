// state/hook_payload.h — what the user's hook commands get to read about a session: one JSON object
// each, in the arena. A null text is written as ""; null when memory runs out.
#pragma once

#include <cstddef>

struct dovrik_arena_t;

char* dovrik_hook_payload_session_start(dovrik_arena_t* arena, const char* id, const char* model);
char* dovrik_hook_payload_user_prompt(dovrik_arena_t* arena, const char* prompt);
char* dovrik_hook_payload_stop(dovrik_arena_t* arena, const char* id);
char* dovrik_hook_payload_session_end(dovrik_arena_t* arena, const char* id, size_t messages);
