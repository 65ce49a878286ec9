// config/config_check.h — finds the lines of the configuration file that don't do what they say.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// One message a line, like `FILE:12: "sandbox" does nothing in [provider a]; …`, then the same for
// the project's settings file and for variables of the environment. A null path means the
// configuration file; of one that can't be read nothing is said.
std::vector<std::string> dovrik_config_check(const char* path);

// Why a name, an address or a key was hardly meant so: quotes around it, a comment behind it, an
// address that is no URL. "" for any other value.
std::string dovrik_config_doubt(std::string_view key, std::string_view value);

// Whether a name that is no key may be meant to name the model server: prompts must not go
// elsewhere meanwhile.
bool dovrik_config_may_be_address(std::string_view name, std::string_view value);

// What to do about a name that is no key, like " (did you mean model?)"; "" when nothing is known.
// `value`: what it was to be set to.
std::string dovrik_config_key_hint(std::string_view name, std::string_view value);
