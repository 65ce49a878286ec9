// agent/turn_error.h — what the codes of a failed turn mean.
#pragma once

// The text of a code of the agent loop, the model client or the transport; null for others.
const char* dovrik_agent_strerror(int code);
