// api/api_mend.h — puts right what servers get wrong inside the strings of their JSON. Internal to
// the model client.
#pragma once

#include <string>
#include <string_view>

// Control characters and stray backslashes are escaped, half a surrogate pair becomes U+FFFD.
std::string dovrik_api_mend_json(std::string_view text);

// Only escapes the control characters, and none behind a backslash, which may mean two things.
std::string dovrik_api_escape_controls(std::string_view text);

// Does a string of the text end with the first half of a surrogate pair? Servers that cut a stream
// by UTF-16 units send the second half with the next event.
bool dovrik_api_ends_in_half(std::string_view text);

// Moves such a half from `first` to the string of `second` that begins with the other, if any does.
void dovrik_api_join_halves(std::string* first, std::string* second);
