// text/regex_cost.h — keeps from the C library the patterns that would bring it down.
#pragma once

#include <string_view>

// False for a pattern that nests or repeats so much that compiling it exhausts the stack or the
// memory, or whose references lead the matcher round in a circle. Other mistakes are left to the
// compiler.
bool dovrik_regex_is_affordable(std::string_view pattern, bool extended);
