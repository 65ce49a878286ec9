// text/excerpt.h — shortens a text to its two ends, where most texts say what matters.
#pragma once

#include <string>
#include <string_view>

// The text itself when it has at most `max` bytes. Else its beginning and end around a line that
// says how much is missing, `max` bytes at most and cut between characters. Where not even that
// line fits, the beginning alone.
std::string dovrik_excerpt(std::string_view text, size_t max);
