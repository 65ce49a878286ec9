// term/editor/readline_path_complete.h — completes the name of a file behind "@".
#pragma once

#include <string>
#include <string_view>
#include <vector>

// All words that "@" and `typed` can become, folders with a "/" at their end. "~/" is the home
// folder. Products of builds are left out, hidden files unless `typed` holds a ".", and paths that
// `allowed` (may be null) refuses.
std::vector<std::string> dovrik_readline_complete_path(std::string_view typed,
                                                       bool (*allowed)(const char* path));
