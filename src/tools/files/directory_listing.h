// tools/files/directory_listing.h — the text in which tools show what a directory holds.
#pragma once

class dovrik_buffer_t;

// Appends one line for each visible entry, indented below its directory down to `levels` levels
// under `path`, at most 1000 lines. Links are shown with their target and not followed. Nothing for
// a directory that can't be read; "[interrupted]" at the end of a list that is cut short.
void dovrik_tools_list_directory(const char* path, int levels, dovrik_buffer_t* out);
