#include "httpd/httpd_conn.h"

#include <sys/sendfile.h>
#include <sys/uio.h>

#include <algorithm>
#include <utility>

#include "base/io_interrupt.h"
#include "net/tls_server.h"
#include "platform/shim.h"

namespace {

constexpr int stall_ms = 60000, slice_ms = 200;
constexpr size_t tls_record = 16384;

// The wait for a client that takes nothing.
struct patience_t {
  const int* stop;
  int64_t until_ms = dovrik_platform_monotonic_ms() + stall_ms;

  bool is_over() const {
    return dovrik_flag_get(stop) || dovrik_platform_monotonic_ms() >= until_ms;
  }
};

// After a failed write: whether there is a reason to try again.
bool may_retry(const dovrik_httpd_conn_t* conn) {
  if (errno != EAGAIN) return errno == EINTR;
  for (const patience_t patience{conn->stop}; !patience.is_over();) {
    pollfd entry{conn->socket, POLLOUT, 0};
    const int ready = poll(&entry, 1, slice_ms);
    if (ready > 0 || (ready < 0 && errno != EINTR)) return ready > 0;
  }
  return false;
}

bool write_plain(const dovrik_httpd_conn_t* conn, std::initializer_list<std::string_view> pieces) {
  iovec parts[3];
  msghdr message = {};
  message.msg_iov = parts;
  for (const std::string_view piece : pieces)
    if (!piece.empty())
      parts[message.msg_iovlen++] = {const_cast<char*>(piece.data()), piece.size()};
  while (message.msg_iovlen) {
    const ssize_t sent = sendmsg(conn->socket, &message, MSG_NOSIGNAL);
    if (sent < 0 && !may_retry(conn)) return false;
    for (size_t left = std::max<ssize_t>(sent, 0); left;) {
      iovec& part = *message.msg_iov;
      const size_t n = std::min(left, part.iov_len);
      part = {static_cast<char*>(part.iov_base) + n, part.iov_len - n};
      left -= n;
      if (part.iov_len == 0) message.msg_iov++, message.msg_iovlen--;
    }
  }
  return true;
}

// Small pieces share a record, and with it a packet.
bool write_tls(const dovrik_httpd_conn_t* conn, std::initializer_list<std::string_view> pieces) {
  char record[tls_record];
  size_t used = 0;
  const auto flush = [&] {
    patience_t patience{conn->stop};
    const auto cancel = [](void* user) -> int { return static_cast<patience_t*>(user)->is_over(); };
    return dovrik_tls_srv_write(conn->tls, record, std::exchange(used, 0), cancel, &patience) >= 0;
  };
  for (std::string_view piece : pieces) {
    while (!piece.empty()) {
      const size_t n = piece.copy(record + used, sizeof record - used);
      piece.remove_prefix(n);
      if ((used += n) == sizeof record && !flush()) return false;
    }
  }
  return flush();
}

bool copy_file(dovrik_httpd_conn_t* conn, int fd, uint64_t len) {
  while (len) {
    char block[4 * tls_record];
    const ssize_t got = read(fd, block, std::min<uint64_t>(len, sizeof block));
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0 || dovrik_flag_get(conn->stop) || !conn->write({{block, size_t(got)}}))
      return false;
    len -= got;
  }
  return true;
}

bool send_file(dovrik_httpd_conn_t* conn, int fd, uint64_t len) {
  while (len) {
    const ssize_t sent = sendfile(conn->socket, fd, nullptr, std::min<uint64_t>(len, 1 << 30));
    if (sent < 0 && errno == EINVAL) return copy_file(conn, fd, len);  // some file systems can't
    if (sent == 0 || dovrik_flag_get(conn->stop) || (sent < 0 && !may_retry(conn))) return false;
    if (sent > 0) len -= sent;
  }
  return true;
}

}  // namespace

dovrik_httpd_conn_t::~dovrik_httpd_conn_t() {
  if (tls)
    dovrik_tls_srv_close(tls);
  else
    close(socket);
}

ssize_t dovrik_httpd_conn_t::read(char* buf, size_t n) {
  if (tls) {
    const ssize_t got = dovrik_tls_srv_read(tls, buf, n, 0, nullptr, nullptr);
    return got == -ETIMEDOUT ? -EAGAIN : got;
  }
  const ssize_t got = recv(socket, buf, n, 0);
  return got < 0 ? -errno : got;
}

bool dovrik_httpd_conn_t::write(std::initializer_list<std::string_view> pieces) {
  broken = broken || !(tls ? write_tls : write_plain)(this, pieces);
  return !broken;
}

bool dovrik_httpd_conn_t::write_file(int fd, uint64_t len) {
  broken = broken || !(tls ? copy_file : send_file)(this, fd, len);
  return !broken;
}

void dovrik_httpd_conn_t::end_writing() {
  if (tls) dovrik_tls_srv_shutdown(tls);
  shutdown(socket, SHUT_WR);
}

// Unlike a close without lingering, this leaves TLS no chance to say goodbye.
void dovrik_httpd_conn_t::reset() {
  const sockaddr nowhere = {AF_UNSPEC, {}};
  [[maybe_unused]] const int rc = connect(socket, &nowhere, sizeof nowhere);
  broken = true;
}
