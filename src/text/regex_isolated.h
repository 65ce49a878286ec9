// text/regex_isolated.h — regular expressions from outside, run in a child process with limits on
// time and memory.
//
// A pattern can be built to run for years or to need more memory than there is. Here it only costs
// the child. Calls return a status of the list below; on ECOMPILE and EEXEC *out_msg tells why,
// when both out_msg and arena are given.
#pragma once

#include "text/regex.h"

enum {
  DOVRIK_REGEX_ISOLATED_OK = 0,
  DOVRIK_REGEX_ISOLATED_NOMATCH = 1,
  DOVRIK_REGEX_ISOLATED_ECOMPILE = 2,
  DOVRIK_REGEX_ISOLATED_EEXEC = 3,
  DOVRIK_REGEX_ISOLATED_TIMEOUT = 4,
  DOVRIK_REGEX_ISOLATED_INTERRUPTED = 5,
  DOVRIK_REGEX_ISOLATED_ERROR = 6,     // bad arguments, or the child did not start or crashed
  DOVRIK_REGEX_ISOLATED_TRUNCATED = 7  // replace only: the text did not fit
};

// Writes a report of the matches into out_buf: for each a line like "#1 offset=0 len=2", the match
// and its groups. With find_all up to max_matches (0: 1), and a last line that says so when there
// are more or the buffer is too small. *out_len (may be NULL) is the length of the report, which is
// NUL-terminated when there is room.
int dovrik_regex_isolated_find(const char* pattern, const dovrik_regex_options_t* options,
                               const char* text, size_t len, bool find_all, size_t max_matches,
                               int timeout_ms, char* out_buf, size_t out_cap, size_t* out_len,
                               const char** out_msg, dovrik_arena_t* arena);

// dovrik_regex_replace in a child: out_buf gets the new text, cut to fit.
int dovrik_regex_isolated_replace(const char* pattern, const dovrik_regex_options_t* options,
                                  const char* text, size_t len, const char* template_text,
                                  size_t template_len, int expand, bool replace_all,
                                  size_t max_replacements, int timeout_ms, char* out_buf,
                                  size_t out_cap, size_t* out_len, size_t* out_count,
                                  const char** out_msg, dovrik_arena_t* arena);
