// state/run_config.h — what runs beside a turn (HTTP workers and the file watcher), and the
// settings of the model client made from configuration and command line.
#pragma once

#include <cstdint>

struct dovrik_api_config_t;
struct dovrik_config_t;
struct dovrik_fswatch_t;
struct dovrik_run_args_t;
struct dovrik_session_t;
struct dovrik_worker_t;

// Part of a session.
struct dovrik_run_config_t {
  dovrik_worker_t* worker;
  dovrik_fswatch_t* fswatch;  // for the file-change hook and watch_files
  uint64_t hook_token;        // the hook has heard of the changes up to here
};

// Fills the model client's settings. The strings point into `config`. `session` may be null; the
// caller sets http_pool.
void dovrik_build_api_config_sess(dovrik_api_config_t* out, const dovrik_config_t* config,
                                  dovrik_session_t* session);

// Where the server doesn't know the model that the project asks for, puts the provider's into the
// record and says so: a clone must not stop a user whose server has other models.
void dovrik_settle_project_model(dovrik_config_t* config);

// Turns such settings into those for another model at the same endpoint. `model` must outlive them.
void dovrik_api_config_set_model(dovrik_api_config_t* api, const dovrik_config_t* config,
                                 const char* model);

// The round limit of a turn: argument, configuration, else 100.
int dovrik_effective_max_rounds(const dovrik_config_t* config, const dovrik_run_args_t* args);
