/*
 * Keeps what is to be sent in a queue of parcels, each some bytes and then perhaps part of a file,
 * and sends them strictly in order. send_some moves the front parcel on by one piece without
 * waiting; send_all repeats it and waits where the client is slow. Failures to send end in reset,
 * which empties the queue and sets broken_: from then on queueing does nothing and send_some
 * returns -EPIPE, so loops over the queue come to an end.
 */
#include "httpd/httpd_conn.h"

#include <sys/sendfile.h>

#include <algorithm>
#include <utility>

#include "base/io_interrupt.h"
#include "net/tls_server.h"

namespace {

// About the longest that a waiting send_all overlooks a stop.
constexpr int slice_ms = 200;
constexpr size_t copy_block = 64 << 10;
constexpr size_t sendfile_block = 2 << 20;  // then other connections get their turn

bool becomes_writable(int socket, const int* stop) {
  const int64_t until_ms = dovrik_platform_monotonic_ms() + DOVRIK_HTTPD_STALL_MS;
  while (!dovrik_flag_get(stop) && dovrik_platform_monotonic_ms() < until_ms) {
    pollfd entry{socket, POLLOUT, 0};
    const int ready = poll(&entry, 1, slice_ms);
    if (ready > 0 || (ready < 0 && errno != EINTR)) return ready > 0;
  }
  return false;
}

}  // namespace

dovrik_httpd_conn_t::~dovrik_httpd_conn_t() {
  if (has_queued()) reset();
  if (tls)
    dovrik_tls_srv_close(tls);
  else
    close(socket);
}

ssize_t dovrik_httpd_conn_t::read(char* buf, size_t n) {
  if (tls) return dovrik_tls_srv_read(tls, buf, n);
  const ssize_t got = recv(socket, buf, n, 0);
  return got < 0 ? -errno : got;
}

// Small pieces share a parcel, and with it a packet.
void dovrik_httpd_conn_t::queue(std::initializer_list<std::string_view> pieces) {
  if (broken_) return;
  // Bytes go out ahead of the file in their parcel, so what follows a file needs a new one.
  if (queue_.empty() || queue_.back().file) queue_.emplace_back();
  for (const std::string_view piece : pieces) queue_.back().bytes += piece;
}

void dovrik_httpd_conn_t::queue_file(std::shared_ptr<dovrik_fd_t> file, uint64_t len) {
  if (broken_ || len == 0) return;
  queue({});
  queue_.back().file = std::move(file);
  queue_.back().file_left = len;
}

int dovrik_httpd_conn_t::send_some() {
  if (broken_) return -EPIPE;
  if (queue_.empty()) return 0;
  parcel_t& parcel = queue_.front();
  const int rc = parcel.sent < parcel.bytes.size() ? send_bytes(&parcel) : send_file(&parcel);
  if (rc == 0 && parcel.sent == parcel.bytes.size() && parcel.file_left == 0) queue_.pop_front();
  if (rc == -EINTR) return 0;
  if (rc != 0 && rc != -EAGAIN) reset();
  return rc;
}

int dovrik_httpd_conn_t::send_bytes(parcel_t* parcel) {
  const std::string_view rest = std::string_view(parcel->bytes).substr(parcel->sent);
  const ssize_t sent = tls ? dovrik_tls_srv_write(tls, rest.data(), rest.size())
                           : send(socket, rest.data(), rest.size(), MSG_NOSIGNAL);
  if (sent < 0) return tls ? static_cast<int>(sent) : -errno;
  parcel->sent += sent;
  return 0;
}

int dovrik_httpd_conn_t::send_file(parcel_t* parcel) {
  const int fd = parcel->file->get();
  const uint64_t left = parcel->file_left;
  ssize_t n = tls ? -1 : sendfile(socket, fd, nullptr, std::min<uint64_t>(left, sendfile_block));
  if (tls || (n < 0 && errno == EINVAL)) {  // some file systems know no sendfile
    // Without an offset, sendfile moves the file's own position, so ::read carries on from it. The
    // block is sent by later calls: of 100 KiB over TLS, 64 are read and sent first, then 36.
    parcel->bytes.resize(std::min<uint64_t>(left, copy_block));
    n = ::read(fd, parcel->bytes.data(), parcel->bytes.size());
    parcel->bytes.resize(std::max<ssize_t>(n, 0));
    parcel->sent = 0;
  }
  if (n <= 0) return n < 0 ? -errno : -EIO;  // the file has shrunk
  parcel->file_left -= n;
  return 0;
}

bool dovrik_httpd_conn_t::send_all() {
  while (has_queued())
    if (send_some() == -EAGAIN && !becomes_writable(socket, stop_)) reset();
  return !broken_;
}

void dovrik_httpd_conn_t::end_writing() {
  if (tls) dovrik_tls_srv_shutdown(tls);
  shutdown(socket, SHUT_WR);
}

// Unlike a close without lingering, this leaves TLS no chance to say goodbye.
void dovrik_httpd_conn_t::reset() {
  // On Linux, connecting a TCP socket to AF_UNSPEC drops the connection with a reset and leaves
  // the descriptor open for the destructor.
  const sockaddr nowhere = {AF_UNSPEC, {}};
  [[maybe_unused]] const int rc = connect(socket, &nowhere, sizeof nowhere);
  broken_ = true;
  queue_.clear();
}
