// httpd/httpd_client.h — the requests of one connection, taken in as their bytes arrive and
// answered in turn. For the server's own files.
#pragma once

#include <memory>
#include <string>

#include "base/arena.h"
#include "httpd/httpd.h"
#include "httpd/httpd_conn.h"

// What all connections of a server share.
struct dovrik_httpd_site_t {
  dovrik_httpd_config_t config;  // no defaults left open; `port` is the bound one
  dovrik_httpd_handler_fn handler;
  void* user;
  int stop;
};

class dovrik_httpd_client_t {
 public:
  enum step_t {
    goes_on,  // there may be more to do at once
    waits,    // for more bytes, for room to send, or for its deadline
    done,
  };

  // Owns the socket. `address` may be empty.
  dovrik_httpd_client_t(const dovrik_httpd_site_t& site, int socket, std::string address);

  // Reads once, sends once or has one request answered; waits only inside the handler.
  step_t step();

  int64_t deadline_ms() const { return deadline_ms_; }  // on the monotonic clock

  dovrik_httpd_conn_t conn;

 private:
  using state_t = step_t (dovrik_httpd_client_t::*)();

  step_t read_head();
  step_t begin_body();
  step_t read_body();
  step_t answer();
  step_t refuse(int status);
  step_t send_then(state_t next);
  step_t send();
  step_t await_request();
  step_t await_body();
  step_t hang_up();
  step_t drain();

  void consume(size_t n);
  void allow(int ms);
  bool is_late() const;
  bool keeps_alive() const;
  dovrik_httpd_response_t fresh_response(int status);

  const dovrik_httpd_site_t& site_;
  const std::string address_;
  const dovrik_arena_scope_t arena_;
  const std::unique_ptr<char[]> buffer_;  // what has arrived of the next requests
  size_t buffered_ = 0;
  state_t state_ = &dovrik_httpd_client_t::read_head;
  state_t after_sending_ = nullptr;
  int64_t deadline_ms_ = 0;
  int64_t answered_ = 0;
  dovrik_httpd_head_t head_ = {};
  char* body_ = nullptr;
  size_t body_len_ = 0;
};
