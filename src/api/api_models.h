// api/api_models.h — which models an endpoint offers. What the answers tell about each model goes
// into its capability record.
#pragma once

#include <cstddef>
#include <cstdint>

#include "api/api.h"

// Members that the server did not send are "" and 0.
struct dovrik_api_model_info_t {
  const char* id;
  const char* owned_by;
  const char* object;
  int64_t created;  // seconds
};

struct dovrik_api_model_list_t {
  char** ids;  // in the server's order
  size_t count;
  dovrik_api_model_info_t* models;  // parallel to `ids`
};

// Asks for the list. 0 or a negative code of api.h; *out is cleared first.
int dovrik_api_list_models(const dovrik_api_config_t* config, dovrik_arena_t* arena,
                           dovrik_api_model_list_t* out);

// Asks for one model, once and without a word to the user. 0; -22 for a missing argument;
// DOVRIK_ERR_API_MODEL_UNAVAIL when the server does not know it; or another code. `out` may be
// NULL.
int dovrik_api_get_model(const dovrik_api_config_t* config, const char* id, dovrik_arena_t* arena,
                         dovrik_api_model_info_t* out);

// Whether the list holds the model, under this name or one that spells out more.
bool dovrik_api_list_has(const dovrik_api_model_list_t& list, const char* id);

// Asks silently whether the endpoint's list holds the model. Only a list that lacks it says no.
bool dovrik_api_offers_model(const dovrik_api_config_t* config, const char* id);

// Learns the capabilities of the endpoint's models for the requests to come: silently, without
// retries, on a thread of its own that gives the server 2 seconds for each of its two answers. The
// caller goes on at once; `config` may die.
void dovrik_api_prefetch_models(const dovrik_api_config_t* config);

// For who needs what a prefetch learns: waits for it, and repeats one that had no answer.
void dovrik_api_prefetch_finish(const dovrik_api_config_t* config);

// Returns once no prefetch is running, after `ms`, or when interrupted.
void dovrik_api_prefetch_wait(int ms);
