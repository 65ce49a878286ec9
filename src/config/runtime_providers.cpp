/*
 * Keeps the provider list in one fixed array that is overwritten in place, so a pointer handed out
 * earlier shows the new records.
 */
#include "config/runtime_providers.h"

#include <algorithm>

#include "config/config_provider.h"

namespace {

dovrik_provider_t g_providers[DOVRIK_CONFIG_MAX_PROVIDERS];
size_t g_count;

}  // namespace

const dovrik_provider_t* dovrik_runtime_providers(size_t* count) {
  if (count) *count = g_count;
  return g_count > 0 ? g_providers : nullptr;
}

void dovrik_runtime_set_providers(const dovrik_provider_t* list, size_t n) {
  g_count = list ? std::min(n, DOVRIK_CONFIG_MAX_PROVIDERS) : 0;
  // With a null list the count is 0, so nothing is read.
  std::copy_n(list, g_count, g_providers);
}
