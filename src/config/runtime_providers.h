// config/runtime_providers.h — the process-wide snapshot of the configured providers.
#pragma once

#include <cstddef>

struct dovrik_provider_t;

// The first record, or null when there is none; `count` may be null. The records stay where they
// are, the next set overwrites them.
const dovrik_provider_t* dovrik_runtime_providers(size_t* count);

// Copies the first DOVRIK_CONFIG_MAX_PROVIDERS records; a null list empties the snapshot.
void dovrik_runtime_set_providers(const dovrik_provider_t* list, size_t n);
