// tools/line_input.h - reads one line of the user's, with editing on a terminal.
#pragma once

#include <stddef.h>

// Hand it in empty and free() data afterwards. `data` may stay NULL for an empty line.
struct dovrik_line_buf_t {
  char* data;  // NUL-terminated once there is any
  size_t len;
  size_t cap;
};

// 0 with the line, without its end; -1 at the end of input and on errors; -2 when the time was up
// and there is no default; -3 when the user cancelled or the thread is interrupted. A timeout of 0
// or less waits for ever. `fallback` (may be NULL) stands in for an empty line and when the time is
// up. `extra_fd` is a second source of keys, 0 or less for none. The caller prints the question.
int dovrik_tools_read_line_stdin_ex(dovrik_line_buf_t* buf, int timeout_ms, const char* fallback,
                                    int extra_fd);
int dovrik_tools_read_line_stdin(dovrik_line_buf_t* buf, int timeout_ms, const char* fallback);
