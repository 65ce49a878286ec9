// tools/files/file_search.h — searches the contents of files and writes what it finds the way grep
// does: matching lines with their context, a count for each file, or only the files' names.
#pragma once

#include "text/line_search.h"
#include "tools/tool.h"

class dovrik_buffer_t;

enum {
  DOVRIK_SEARCH_LINES = 0,
  DOVRIK_SEARCH_COUNT = 1,  // "path:count"
  DOVRIK_SEARCH_NAMES = 2,
};

inline constexpr size_t DOVRIK_SEARCH_MAX_LINE = 4095;  // bytes of a line that are shown

struct dovrik_file_search_opts_t {
  const char* file_pattern;  // NULL: all files; with "/" for the path below the root, else the name
  bool recursive;
  bool multiline;
  int before, after;  // lines of context
  int mode;           // DOVRIK_SEARCH_…
  int max_results;
};

enum { DOVRIK_SEARCH_DONE, DOVRIK_SEARCH_CAPPED, DOVRIK_SEARCH_INTERRUPTED };

// May the model see what is in this file, when the call names `root`? Paths are normalised ones.
// `ctx` may be NULL.
bool dovrik_file_search_may_show(const char* path, const char* root, const dovrik_tool_ctx_t* ctx);

// Searches one file, or the visible files of a directory that git does not ignore, newest first.
// Files that can't be or may not be read, binary files and those that hold secrets count as empty.
// Returns how it ended.
int dovrik_file_search_run(const char* path, const dovrik_file_search_opts_t& opts,
                           dovrik_line_search_t* pattern, const dovrik_tool_ctx_t* ctx,
                           dovrik_buffer_t* out, int* matches);

// Appends a line without its line end, cut to the length that is shown.
void dovrik_file_search_append_line(dovrik_buffer_t* out, std::string_view line);
