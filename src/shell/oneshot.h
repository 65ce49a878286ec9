// shell/oneshot.h — one prompt, one turn, no questions about what to do next: `dovrik -p "…"`.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_http_pool_t;
struct dovrik_session_t;

// Runs the prompt of the options, or all of standard input, on the session's conversation. Prints
// the answer as it arrives, or one line of JSON at the end:
//
//   {"content":"…","rc":0}   and with a code other than 0 its "error" text
//
// 0, also when the prompt is empty; 1 when it can't be read or the answer can't be written; else
// the code of the turn. `system_prompt` and `pool` may be null.
int dovrik_oneshot_run(dovrik_session_t* session, const dovrik_cli_options_t* options,
                       const char* system_prompt, dovrik_config_t* config,
                       dovrik_http_pool_t* pool);

// For a run that ends before the model was asked, for a reason that standard error has told:
// whoever wants JSON gets it here too. Returns rc.
int dovrik_oneshot_refuse(const dovrik_cli_options_t* options, int rc = 1);
