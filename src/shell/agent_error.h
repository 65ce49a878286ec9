// shell/agent_error.h — tells the user why a turn has failed.
#pragma once

#include "agent/turn_error.h"

// One line on standard error: the message or, when that is null or empty, the code's own text.
void dovrik_repl_print_error_line(int code, const char* message);
