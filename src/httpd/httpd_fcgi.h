// httpd/httpd_fcgi.h — a handler that lets a FastCGI application answer.
#pragma once

#include "httpd/httpd.h"

struct dovrik_fcgi_backend_t {
  const char* address;    // "host:port" (no host: 127.0.0.1), or the absolute path of a socket
  const char* docroot;    // the request's path behind it names the script
  size_t max_head_bytes;  // of the application's response; 0 means 1 MiB
  int timeout_ms;         // of each wait for the application; 0 means 30000
};

// `backend` is a dovrik_fcgi_backend_t, which is only read. Each request has a connection of its
// own, and the body is passed on as it comes. A failure before the head went out is answered with
// 502 or 500 and a line of text; after it the result is -1.
int dovrik_httpd_fastcgi_handler(const dovrik_httpd_request_t* req, dovrik_httpd_response_t* resp,
                                 void* backend);
