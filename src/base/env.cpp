#include "base/env.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "base/strutils.h"

const char* dovrik_env_get(const char* name) {
  return name ? getenv(name) : nullptr;
}

int dovrik_env_get_bool(const char* name, int fallback) {
  const char* value = dovrik_env_get(name);
  return value && *value ? dovrik_parse_bool(value) == 1 : fallback;
}

int dovrik_env_get_int(const char* name, int fallback) {
  const char* value = dovrik_env_get(name);
  if (!value || !*value) return fallback;
  char* end;
  const long number = strtol(value, &end, 10);
  return *end ? fallback : static_cast<int>(std::clamp<long>(number, INT_MIN, INT_MAX));
}

int dovrik_env_set(const char* name, const char* value) {
  if (!name) return -EINVAL;
  return value ? setenv(name, value, 1) : unsetenv(name);
}

int dovrik_env_unset(const char* name) {
  return name ? unsetenv(name) : -EINVAL;
}
