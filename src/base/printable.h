// base/printable.h — shows a name that comes from a file or an archive.
#pragma once

#include <string>
#include <string_view>

// Control characters become escapes as in C, "\n" and "\033": a name must neither pass for two
// lines nor drive the terminal. All other bytes stay.
std::string dovrik_printable(std::string_view text);
