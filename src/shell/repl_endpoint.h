// shell/repl_endpoint.h — to whom the running conversation talks. Its configuration record alone
// says so: what the command line names is folded into it once, and later changes replace only what
// they name.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;

// Puts endpoint, key, model and TLS switches of the options into the record. False, with a
// message, when one doesn't fit.
bool dovrik_repl_fold_options(const dovrik_cli_options_t* options, dovrik_config_t* config);

// After every change of the record that concerns the endpoint: builds the API settings again, asks
// for the model's capabilities in the background and brings limits and footer up to date.
void dovrik_slash_endpoint_refresh();

// Gives the conversation the window of the model and the configured size of a token.
void dovrik_slash_refresh_model_limits();
