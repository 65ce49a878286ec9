// api/api_fit.h — puts a request into the form that the present server takes: what other servers
// sent stays away from it, and so does what it is known to refuse. Internal to the model client.
#pragma once

#include <string>

#include "api/api.h"

// A copy whose messages live in the arena. Messages are in an order that all servers take: user and
// assistant take turns, and an answer stands between results and the next question.
dovrik_api_request_t dovrik_api_fit(const dovrik_api_config_t* config, const std::string& peer,
                                    const dovrik_api_request_t& request, dovrik_arena_t* arena);
