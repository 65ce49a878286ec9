// config/config_check.h — finds the lines of the configuration file that don't do what they say.
#pragma once

#include <string>
#include <vector>

// One message a line, like "~/x:12: "sandbox" does nothing in [provider a]; …", in the order of the
// file. A null path means the configuration file; one that can't be read has none.
std::vector<std::string> dovrik_config_check(const char* path);
