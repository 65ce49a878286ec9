// term/line_input.h — reads one line of the user's, with editing on a terminal.
#pragma once

#include <cstddef>

// Hand it in empty and free() data afterwards. `data` may stay NULL for an empty line.
struct dovrik_line_buf_t {
  char* data;  // NUL-terminated once there is any
  size_t len;
  size_t cap;
};

enum {
  DOVRIK_LINE_FAILED = -1,  // end of input or an error
  DOVRIK_LINE_TIMEOUT = -2,
  DOVRIK_LINE_CANCELLED = -3,  // by the user, or the thread is interrupted
};

// 0 with the line, without its end, or one of the codes above; `buf` then holds what was typed so
// far. A timeout of 0 or less waits for ever. `fallback` (may be NULL) stands in for an empty line
// and when the time is up. `extra_fd` is a second source of keys, 0 or less for none. The caller
// prints the question.
int dovrik_tools_read_line_stdin_ex(dovrik_line_buf_t* buf, int timeout_ms, const char* fallback,
                                    int extra_fd);

// The same without showing what is typed, and without a time limit.
int dovrik_tools_read_secret_line(dovrik_line_buf_t* buf, int extra_fd);

// The same without editing: takes the line as a pipe or the terminal itself delivers it, and
// nothing behind it. The time limit ends with the first byte.
int dovrik_tools_read_plain_line(dovrik_line_buf_t* buf, int timeout_ms);
