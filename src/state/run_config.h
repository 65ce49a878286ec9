// state/run_config.h — what runs beside a turn (HTTP workers and file watchers), and the settings
// of the model client made from configuration and command line.
#pragma once

#include <cstdint>

struct dovrik_api_config_t;
struct dovrik_config_key_t;
struct dovrik_config_t;
struct dovrik_fswatch_t;
struct dovrik_run_args_t;
struct dovrik_session_t;
struct dovrik_worker_t;

// One belongs to each session, and one to the process for requests without a session.
struct dovrik_run_config_t {
  dovrik_worker_t* worker;
  dovrik_fswatch_t* fswatch;       // what the file-change hook hears of
  dovrik_fswatch_t* notify_watch;  // what the model is told of
  uint64_t external_token;         // notify_watch was scanned up to here
  uint64_t hook_token;             // fswatch was scanned up to here
};

// Starts the process-wide worker pool when there is none.
void dovrik_run_config_worker_init(int min_threads, int max_threads, int64_t idle_ms);

// Shutdown, in this order; each is safe when there is nothing to free.
void dovrik_run_config_worker_cleanup();
void dovrik_run_config_notify_cleanup();
void dovrik_run_config_fswatch_cleanup();
void dovrik_run_config_external_token_clear();
void dovrik_run_config_hook_token_clear();
void dovrik_run_config_global_cleanup();

// Fills the model client's settings. Arguments win over the configuration; an empty endpoint means
// the built-in one. The strings point into `config` and `args`. `args` and `session` may be null;
// the caller sets http_pool.
void dovrik_build_api_config_sess(dovrik_api_config_t* out, const dovrik_config_t* config,
                                  const dovrik_run_args_t* args, dovrik_session_t* session);

// Turns such settings into those for another model at the same endpoint. `model` must outlive them.
void dovrik_api_config_set_model(dovrik_api_config_t* api, const dovrik_config_t* config,
                                 const char* model);

// The round limit of a turn: argument, configuration, else 100.
int dovrik_effective_max_rounds(const dovrik_config_t* config, const dovrik_run_args_t* args);

// Loads the configuration, defaults when there is no file. 0 or -1011.
int dovrik_run_config_load_settings(dovrik_config_t* out);

// Saves the value of one key and nothing else of `config`. 0 or a DOVRIK_ERR_CONFIG_ code.
int dovrik_run_config_save_key(const dovrik_config_key_t* key, const dovrik_config_t* config);
