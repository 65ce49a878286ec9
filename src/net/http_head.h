// net/http_head.h — what the HTTP client keeps of a response head, taken in line by line.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct dovrik_http_head_t {
  int status = 0;
  bool closes = false;  // the server ends the connection after this response
  bool chunked = false;
  int64_t content_length = -1;  // -1: unknown, also for chunked bodies
  int retry_after = 0;          // seconds
  std::string content_type, etag, last_modified;
  std::vector<std::pair<std::string, std::string>> fields;  // the others, at most 32
};

// Starts the head afresh from its status line; false when the line is none.
bool dovrik_http_head_status(dovrik_http_head_t* head, const char* line);

// Takes in a header line. What is malformed, too long or too much is left out.
void dovrik_http_head_field(dovrik_http_head_t* head, std::string_view line);

// Seconds to wait by a Retry-After value, which is a number or a date; 0 for anything that is no
// wait of less than a day.
int dovrik_http_retry_after(std::string_view value, time_t now);

// The text of header fields, for the server too. Case does not count in words.
bool dovrik_http_same_word(std::string_view a, std::string_view b);
bool dovrik_http_lists(std::string_view value, std::string_view word);  // "a, b" lists "B"

// Whether a method, path or host has neither blanks nor control bytes, which would end it early.
bool dovrik_http_is_word(std::string_view text);
