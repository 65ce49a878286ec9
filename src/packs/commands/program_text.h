// packs/commands/program_text.h — what a program printed, as a tool's result carries it.
#pragma once

#include <string>

#include "platform/program_run.h"

struct dovrik_arena_t;

// Without NUL bytes, and when it was capped with a line that says so and gives the hint.
std::string dovrik_program_text(const dovrik_program_result_t& result, const char* hint,
                                dovrik_arena_t* arena);
