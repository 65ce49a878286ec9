// base/env.h — environment variables as strings, switches and numbers.
#pragma once

// NULL when the variable is unset (or `name` is NULL). Valid until the variable changes.
const char* dovrik_env_get(const char* name);

// 1 for "1", "true", "yes" and "on" in any case, 0 for other text, `fallback` when unset or empty.
int dovrik_env_get_bool(const char* name, int fallback);

// The decimal value, clamped to int; `fallback` when unset, empty or not wholly a number.
int dovrik_env_get_int(const char* name, int fallback);

// Set (a NULL value removes) and remove a variable. 0, -22 for a NULL name, else -1 with errno. Not
// for use while other threads run.
int dovrik_env_set(const char* name, const char* value);
int dovrik_env_unset(const char* name);
