// shell/repl.h — the conversation at the terminal: reads lines, hands those with a "/" to their
// command and the others to the agent, until the user leaves.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_http_pool_t;
struct dovrik_session_t;

// Talks in the session's conversation, or in the saved one that the options name. The options'
// endpoint is in `config` already (shell/repl_endpoint.h). `system_prompt` and `pool` may be null.
// Returns 0.
int dovrik_repl_run(dovrik_session_t* session, const dovrik_cli_options_t* options,
                    const char* system_prompt, dovrik_config_t* config, dovrik_http_pool_t* pool);
