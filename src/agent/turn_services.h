// agent/turn_services.h — what tools may ask of the running turn. Internal to this folder.
#pragma once

#include "tools/tool.h"

// Serves every session.
extern const dovrik_harness_services_t dovrik_turn_services;
