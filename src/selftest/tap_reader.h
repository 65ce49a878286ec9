// selftest/tap_reader.h — reads what a test printed: which lines are TAP, whether the test was
// skipped, where it failed.
#pragma once

#include <string_view>

// Tells TAP from anything else that a test or its children print. The line comes without its
// newline.
bool is_tap_line(std::string_view line);

// A test counts as skipped when its plan says so, or when it skipped assertions and neither passed
// nor failed one. `reason` gets the first reason given, also for a test that is not skipped.
bool detect_skip(std::string_view output, std::string_view* reason);

// The first "not ok" line without its indentation, empty without one.
std::string_view extract_first_not_ok(std::string_view output);
