#include "base/runtime.h"

#include <cstring>
#include <iterator>

#include "config/config_provider.h"
#include "config/runtime_providers.h"
#include "selftest/tap.h"

int test_runtime() {
  dovrik_test_plan(2);
  dovrik_runtime_set_verbose(2);
  dovrik_runtime_set_permission_mode(4);
  dovrik_test_ok(dovrik_runtime_set_dry_run(7) == 1 && dovrik_runtime_dry_run() == 1 &&
                     dovrik_runtime_permission_mode() == 4 &&
                     !strcmp(dovrik_runtime_verbose_name(dovrik_runtime_verbose()), "debug"),
                 "settings read back");

  static dovrik_provider_t list[DOVRIK_CONFIG_MAX_PROVIDERS + 1];
  strcpy(list[15].name, "last");
  dovrik_runtime_set_providers(list, std::size(list));
  size_t count;
  const dovrik_provider_t* stored = dovrik_runtime_providers(&count);
  const bool capped = stored && stored != list && count == 16 && !strcmp(stored[15].name, "last");
  dovrik_runtime_set_providers(nullptr, 3);
  dovrik_test_ok(capped && !dovrik_runtime_providers(&count) && count == 0,
                 "the snapshot holds copies, 16 at most");
  return dovrik_test_done();
}
