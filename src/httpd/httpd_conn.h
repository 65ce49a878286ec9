// httpd/httpd_conn.h — the bytes of one accepted connection, plain or TLS. For the server's own
// files.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <deque>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "platform/shim.h"

struct dovrik_httpd_response_t;
struct dovrik_tls_srv_session_t;

constexpr int DOVRIK_HTTPD_STALL_MS = 60000;  // how long a client may take nothing

// Owns its socket, which is non-blocking. Used by one thread at a time, with SIGPIPE blocked.
//
// What is to be sent is queued first, so that a client that is slow to take it needs no thread.
class dovrik_httpd_conn_t {
 public:
  dovrik_httpd_conn_t(int socket, const int* stop) : socket(socket), stop_(stop) {}
  ~dovrik_httpd_conn_t();  // resets a connection that still has something to send
  dovrik_httpd_conn_t(const dovrik_httpd_conn_t&) = delete;
  dovrik_httpd_conn_t& operator=(const dovrik_httpd_conn_t&) = delete;

  // Never waits: the count, 0 at the end of the stream, -EAGAIN, or another negative code.
  ssize_t read(char* buf, size_t n);

  void queue(std::initializer_list<std::string_view> pieces);
  void queue_file(std::shared_ptr<dovrik_fd_t> file, uint64_t len);  // its next `len` bytes
  bool has_queued() const { return !queue_.empty(); }

  // Sends the next piece of the queue and never waits: 0, -EAGAIN when the client takes nothing
  // now, or another negative code, after which the connection is reset.
  int send_some();

  // Sends all of the queue. Waits for a slow client until it stalls or the server stops; false
  // then, and after any failure.
  bool send_all();

  void end_writing();  // in good order
  void reset();        // so that the client sees an error
  bool is_broken() const { return broken_; }

  const int socket;
  dovrik_tls_srv_session_t* tls = nullptr;

 private:
  struct parcel_t {
    std::string bytes;  // come first, and then hold the blocks of a file that has to be copied
    size_t sent = 0;
    std::shared_ptr<dovrik_fd_t> file;
    uint64_t file_left = 0;
  };

  int send_bytes(parcel_t* parcel);
  int send_file(parcel_t* parcel);

  const int* const stop_;
  std::deque<parcel_t> queue_;
  bool broken_ = false;
};

// Queues a response that was not streamed, or the end of one that was. False when its head is too
// long.
bool dovrik_httpd_response_finish(dovrik_httpd_response_t* resp, bool keep_alive);
