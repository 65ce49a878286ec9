// net/loopback.h — for self-tests: a server on 127.0.0.1 whose every byte the test decides.
#pragma once

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <list>
#include <string>
#include <string_view>

#include "platform/thread.h"

// Runs a TCP server inside the test process, so that a test can give a client the exact bytes,
// pauses and cuts it wants. One thread accepts connections and starts another for each, which
// hands the socket to the test's function. Sockets stay open until the destructor, which stops the
// accepting first and then ends the connections one by one. The free functions below help the
// test's function to read, answer or hold a connection.
class dovrik_loopback_t {
 public:
  // `serve` runs once for each connection, on a thread of its own; the connection ends with it.
  explicit dovrik_loopback_t(std::function<void(int fd)> serve) : serve_(std::move(serve)) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t len = sizeof address;
    auto* plain = reinterpret_cast<sockaddr*>(&address);
    // The port left at 0 lets the kernel pick a free one, which getsockname reads back. The list
    // and the counter are initialised before this body runs, so the acceptor may use them at once.
    if (bind(listener_, plain, len) != 0 || listen(listener_, 64) != 0 ||
        getsockname(listener_, plain, &len) != 0 ||
        dovrik_thread_create_helper(&acceptor_, 0, accept_all, this) != 0)
      abort();
    port_ = ntohs(address.sin_port);
  }

  // Cuts the connections that are still served.
  ~dovrik_loopback_t() {
    // Makes the blocked accept4 fail, which ends the acceptor's loop; once that thread is joined,
    // the list cannot grow while it is walked below.
    shutdown(listener_, SHUT_RDWR);
    dovrik_thread_join(acceptor_, nullptr);
    for (connection_t& connection : connections_) {
      shutdown(connection.fd, SHUT_RDWR);
      dovrik_thread_join(connection.thread, nullptr);
      close(connection.fd);
    }
    close(listener_);
  }
  dovrik_loopback_t(const dovrik_loopback_t&) = delete;
  dovrik_loopback_t& operator=(const dovrik_loopback_t&) = delete;

  uint16_t port() const { return port_; }
  int accepted() const { return __atomic_load_n(&accepted_, __ATOMIC_RELAXED); }

 private:
  struct connection_t {
    dovrik_loopback_t* server;
    int fd;
    dovrik_thread_t thread;
  };

  static void* accept_all(void* arg) {
    auto* server = static_cast<dovrik_loopback_t*>(arg);
    for (int fd; (fd = accept4(server->listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
      __atomic_fetch_add(&server->accepted_, 1, __ATOMIC_RELAXED);
      // A std::list does not move its elements, so the pointer given to the thread stays valid as
      // more are added.
      connection_t& connection = server->connections_.emplace_back(server, fd, 0);
      if (dovrik_thread_create_helper(&connection.thread, 0, serve_one, &connection) != 0) abort();
    }
    return nullptr;
  }

  static void* serve_one(void* arg) {
    const auto* connection = static_cast<connection_t*>(arg);
    connection->server->serve_(connection->fd);
    // Ends the connection but keeps the descriptor, so that its number cannot be reused before the
    // destructor shuts it down and closes it.
    shutdown(connection->fd, SHUT_RDWR);
    return nullptr;
  }

  std::function<void(int)> serve_;
  int listener_;
  uint16_t port_;
  int accepted_ = 0;
  dovrik_thread_t acceptor_;
  std::list<connection_t> connections_;
};

// The next request, head and body; "" once the client is gone.
inline std::string dovrik_loopback_request(int fd) {
  std::string text;
  for (size_t need = std::string::npos; text.size() < need;) {
    char data[4096];
    const ssize_t got = recv(fd, data, sizeof data, 0);
    if (got <= 0) return "";
    text.append(data, static_cast<size_t>(got));
    const size_t end = text.find("\r\n\r\n");
    if (need != std::string::npos || end == std::string::npos) continue;
    const size_t length = text.find("Content-Length: ");
    // With the blank line at 40 and a Content-Length of 5, 40 + 4 + 5 = 49 bytes are needed. A
    // match beyond `end` lies in the body, and npos is beyond it too: both add 0.
    need = end + 4 + (length < end ? strtoul(text.c_str() + length + 16, nullptr, 10) : 0);
  }
  return text;
}

inline void dovrik_loopback_send(int fd, std::string_view data) {
  while (!data.empty()) {
    const ssize_t sent = send(fd, data.data(), data.size(), MSG_NOSIGNAL);
    if (sent <= 0) return;
    data.remove_prefix(static_cast<size_t>(sent));
  }
}

// Waits until the client is gone.
inline void dovrik_loopback_linger(int fd) {
  char data[4096];
  while (recv(fd, data, sizeof data, 0) > 0) {
  }
}

// The same without reading what the client sends.
inline void dovrik_loopback_ignore(int fd) {
  // POLLIN is not asked for, so unread data does not end the wait.
  pollfd gone{fd, POLLRDHUP, 0};
  poll(&gone, 1, -1);
}
