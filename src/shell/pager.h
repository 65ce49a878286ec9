// shell/pager.h — shows a long text in the user's pager.
#pragma once

#include <string_view>

// Hands the text, without what could drive a terminal, to $PAGER, else "less -R", else "more", and
// waits for its end. Prints it when none of them starts, or when the mirror asked for it.
void dovrik_pager_show(std::string_view text);
