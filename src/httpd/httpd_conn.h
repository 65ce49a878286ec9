// httpd/httpd_conn.h — the bytes of one accepted connection, plain or TLS. For the server's own
// files.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <initializer_list>
#include <string_view>

struct dovrik_httpd_response_t;
struct dovrik_tls_srv_session_t;

// Owns its socket, which is non-blocking. Used by one thread at a time, with SIGPIPE blocked.
struct dovrik_httpd_conn_t {
  dovrik_httpd_conn_t(int socket, const int* stop) : socket(socket), stop(stop) {}
  ~dovrik_httpd_conn_t();
  dovrik_httpd_conn_t(const dovrik_httpd_conn_t&) = delete;
  dovrik_httpd_conn_t& operator=(const dovrik_httpd_conn_t&) = delete;

  // Never waits: the count, 0 at the end of the stream, -EAGAIN, or another negative code.
  ssize_t read(char* buf, size_t n);

  // Both wait for a slow client, for 60 s at a time and until the server stops. After one failure
  // all that follow fail.
  bool write(std::initializer_list<std::string_view> pieces);  // at most three
  bool write_file(int fd, uint64_t len);

  void end_writing();  // in good order
  void reset();        // so that the client sees an error

  const int socket;
  const int* const stop;
  dovrik_tls_srv_session_t* tls = nullptr;
  bool broken = false;
};

// Sends a response that was not streamed, or ends one that was. False when that failed.
bool dovrik_httpd_response_finish(dovrik_httpd_response_t* resp, bool keep_alive);
