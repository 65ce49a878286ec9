// shell/agent_error.h — what the codes of a failed turn mean to the user.
#pragma once

// The text of a code of the agent loop, the model client or the transport; null for others.
const char* dovrik_agent_strerror(int code);

// One line on standard error: the message or, when that is null or empty, the code's own text.
void dovrik_repl_print_error_line(int code, const char* message);
