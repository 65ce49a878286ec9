// tools/tools_hooks.h — runs the operator's hook commands.
//
// A hook reads one JSON object on standard input and answers with its exit code, JSON on standard
// output and a reason on standard error.
#pragma once

#include "tools/tool.h"

// Runs the command through /bin/sh for at most 5 s and captures its output as text into `out` and
// `err` (each may be NULL with capacity 0); what does not fit is read and dropped. 0 when it
// started: *status is then its exit code, or -1 when it did not end by itself or `out` was too
// small, which a marker in `err` tells. -1 when it could not start. `ctx` may be NULL.
int dovrik_tools_run_hook(const char* command, const char* payload, char* out, size_t out_cap,
                          char* err, size_t err_cap, int* status, const dovrik_tool_ctx_t* ctx);
