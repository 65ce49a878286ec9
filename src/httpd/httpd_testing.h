// httpd/httpd_testing.h — for self-tests: a client whose every byte the test decides, and a server
// that runs as long as it lives.
#pragma once

#include <string>
#include <thread>

#include "httpd/httpd.h"
#include "net/loopback.h"
#include "platform/shim.h"
#include "platform/socket_address.h"

class dovrik_test_client_t {
 public:
  dovrik_test_client_t(int port, std::string_view bytes)
      : fd_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const auto address = dovrik_socket_address_t::parse("127.0.0.1", port);
    // Makes a server that never answers end in a short reply and a failed test, not in a hang.
    const timeval patience = {30, 0};
    setsockopt(fd_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (connect(fd_.get(), address->get(), address->size()) == 0)
      dovrik_loopback_send(fd_.get(), bytes);
  }

  // All that has come, once it holds `part` or the server has closed the connection.
  const std::string& until(std::string_view part = {}) {
    char piece[16384];
    // Searches everything received so far, so a part split over two reads is found, and one that
    // came earlier returns without reading. An empty part reads until the connection closes, fails
    // or times out.
    for (ssize_t n; (part.empty() || got_.find(part) == got_.npos) &&
                    (n = recv(fd_.get(), piece, sizeof piece, 0)) > 0;)
      got_.append(piece, n);
    return got_;
  }
  void say(std::string_view bytes) { dovrik_loopback_send(fd_.get(), bytes); }
  // Closes only the sending side; the reply can still be read.
  void say_no_more() { shutdown(fd_.get(), SHUT_WR); }
  bool gets(std::string_view part) { return until(part).find(part) != got_.npos; }

 private:
  dovrik_fd_t fd_;
  std::string got_;
};

class dovrik_test_httpd_t {
 public:
  dovrik_test_httpd_t(const dovrik_httpd_config_t* config, dovrik_httpd_handler_fn handler,
                      void* user)
      : server_(dovrik_httpd_alloc(config, handler, user)) {
    // Listening comes before the thread starts, so a client can connect as soon as the constructor
    // returns.
    if (dovrik_httpd_listen(server_) != 0) abort();
    thread_ = std::thread(dovrik_httpd_run, server_);
  }
  ~dovrik_test_httpd_t() {
    dovrik_httpd_stop(server_);
    // The thread works on the server until dovrik_httpd_run returns, so it must be joined before
    // the server is freed.
    thread_.join();
    dovrik_httpd_free(server_);
  }

  int port() const { return dovrik_httpd_port(server_); }
  std::string ask(std::string_view request) const {
    dovrik_test_client_t client(port(), request);
    client.say_no_more();
    return client.until();
  }

 private:
  dovrik_httpd_t* server_;
  std::thread thread_;
};
