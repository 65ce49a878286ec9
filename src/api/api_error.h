// api/api_error.h — what went wrong with a request, told to the program and to the user.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "api/api.h"

// The code that fits an HTTP error status and the body that came with it (may be NULL).
int dovrik_api_classify_error(int status, const char* body);

// An error object as servers send it. Missing members are "".
struct dovrik_api_error_detail_t {
  const char* code;
  const char* type;
  const char* param;
  const char* message;
};

// 0; -22 for a NULL argument; DOVRIK_ERR_API_PARSE when the body holds no error object.
int dovrik_api_parse_error_detail(const char* body, dovrik_arena_t* arena,
                                  dovrik_api_error_detail_t* out);

// What the body says to people, for the terminal; "" when it says nothing.
std::string dovrik_api_error_sentence(const char* body);

// Copies the name of the parameter that the server rejected. Returns `out`, or NULL when the body
// names none.
char* dovrik_api_error_param(const char* body, char* out, size_t cap);

// Reports a failed request on standard error: what happened, what to do about it, what the server
// said and, where it helps, what was sent. Both texts may be NULL.
void dovrik_api_show_error_body(int code, int status, const char* body, const char* request_body);

// What may cure an error, as a sentence without its end; NULL when nothing is known. `about` is the
// parameter that was refused, the check that failed or the path that is missing.
const char* dovrik_api_hint(int code, std::string_view about);

// Prints that on standard output for a check of this name (may be NULL).
void dovrik_api_print_fix_hints(const char* label, int code);

// All advice of this module, for the test that tries it.
std::vector<const char*> dovrik_api_hints();
