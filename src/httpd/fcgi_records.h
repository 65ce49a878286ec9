// httpd/fcgi_records.h — FastCGI on the wire, in the responder role: one request out, the CGI
// response back. Knows no sockets.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

enum {
  DOVRIK_FCGI_BEGIN_REQUEST = 1,
  DOVRIK_FCGI_END_REQUEST = 3,
  DOVRIK_FCGI_PARAMS = 4,
  DOVRIK_FCGI_STDIN = 5,
  DOVRIK_FCGI_STDOUT = 6,
};

// Appends a variable. 0, or -1 and nothing when all together would pass 16384 bytes.
int dovrik_fcgi_param_add(std::string* params, std::string_view name, std::string_view value);

// Appends a record of at most 65535 bytes.
void dovrik_fcgi_write_record(std::string* out, int type, std::string_view content);

// All the records of a request.
std::string dovrik_fcgi_request(std::string_view params, std::string_view body);

// Takes the back end's bytes in pieces of any size.
class dovrik_fcgi_reader_t {
 public:
  enum result_t {
    more,
    ended,
    head_too_large,
    head_missing,  // the request ended before the empty line
    refused,       // by `on_head` or `on_body`
  };

  size_t max_head_bytes = 1 << 20;
  // In this order: each field but Status, the end of the head, the pieces of the body.
  std::function<void(const char* name, const char* value)> on_field;
  std::function<bool(int status)> on_head;
  std::function<bool(std::string_view bytes)> on_body;

  result_t feed(std::string_view bytes);  // not again after any result but `more`

 private:
  result_t take_output(std::string_view bytes);
  int report_fields(std::string_view head) const;

  std::string header_;  // of the current record; whole while its content comes
  size_t content_left_ = 0, padding_left_ = 0;
  std::string head_;
  bool in_body_ = false;
};
