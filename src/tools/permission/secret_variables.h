// tools/permission/secret_variables.h — which variables of the environment are kept from programs
// that may run what the model has written.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Has the user handed them all variables?
bool dovrik_bash_env_passthrough();

// The variables that no such program gets, or none that `logs_in` to other repositories: that one
// gets the tokens for it, but never a model's key.
std::vector<std::string> dovrik_withheld_variables(bool logs_in = false);

// Those that only a program gets which logs in. What it starts itself has no use for them.
std::vector<std::string> dovrik_login_variables();

// Must these programs never see a variable of this name?
bool dovrik_bash_env_name_blocked(std::string_view name);

// Because it holds a secret?
bool dovrik_bash_env_name_is_secret(std::string_view name);
