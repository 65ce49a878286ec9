// shell/banner.h — the box that opens a conversation: with whom, where, and under which rules.
#pragma once

#include <string>

struct dovrik_repl_state_t;

// The lines of the box, for a terminal of that content width.
std::string dovrik_repl_banner(const dovrik_repl_state_t* state, int width);
