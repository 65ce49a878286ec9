// The thread that runs the server accepts connections and watches their deadlines. Each connection
// is entered into one epoll set, once and edge-triggered, on which all workers wait. The worker
// that is woken for a connection keeps it until it can neither read nor send; a wake-up that comes
// meanwhile is left for that worker as a note.
#include "httpd/httpd.h"

#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/io_interrupt.h"
#include "httpd/httpd_client.h"
#include "net/tls_server.h"
#include "platform/shim.h"
#include "platform/thread.h"

namespace {

using client_t = dovrik_httpd_client_t;

// The time between two looks at the deadlines, and the longest that the door sleeps.
constexpr int pause_ms = 100;
// How far past its deadline a connection may get before its socket is shut down.
constexpr int overdue_ms = 60000;
constexpr size_t max_connections = 4096;
// After so many steps in a row a busy connection goes to the back of the queue, so it cannot keep
// a worker for itself.
constexpr int steps_per_turn = 64;

// Both flags change only under the server's lock. The client itself is used outside it, by the
// worker that has set `taken`.
struct seat_t {
  std::unique_ptr<client_t> client;
  bool taken = false;  // by a worker, who alone may touch the client then
  bool woken = false;  // while it was taken
};

}  // namespace

struct dovrik_httpd_t {
  dovrik_httpd_site_t site;
  // Copies of the caller's strings. The pointers in site.config lead into them, so they must stay
  // unchanged as long as the server lives.
  std::string bind_address, cert_file, key_file;
  dovrik_fd_t listener, epoll, stop_event;
  bool listening = false;
  dovrik_tls_srv_ctx_t* tls = nullptr;
  char error[256] = "";
  // Held for the whole of a run, so that dovrik_httpd_free can wait for its end.
  std::mutex running;
  std::mutex lock;                        // of the seats
  // Elements of an unordered_map stay in place when others come and go, so a worker may keep its
  // seat_t pointer without the lock.
  std::unordered_map<int, seat_t> seats;  // by socket
};

namespace {

bool watch(dovrik_httpd_t* server, int operation, int fd, uint32_t events) {
  epoll_event event = {.events = events, .data = {.fd = fd}};
  return epoll_ctl(server->epoll.get(), operation, fd, &event) == 0;
}

// Puts a connection at the end of the workers' queue, as soon as it can be written to.
void enqueue(dovrik_httpd_t* server, int socket) {
  // Modifying an entry makes epoll look at the socket afresh. One that is ready is reported again,
  // even though edge-triggered mode has already told of it.
  watch(server, EPOLL_CTL_MOD, socket, EPOLLIN | EPOLLOUT | EPOLLET);
}

// --- Workers ---

seat_t* take_seat(dovrik_httpd_t* server, int socket) {
  const std::lock_guard guard(server->lock);
  const auto found = server->seats.find(socket);
  // No seat belongs to the stop event, nor to a connection that was closed after its wake-up.
  if (found == server->seats.end()) return nullptr;
  seat_t* seat = &found->second;
  // The first worker finds `taken` false, which clears `woken`, and gets the seat. One that comes
  // meanwhile finds it true, leaves that as the note and goes away.
  seat->woken = std::exchange(seat->taken, true);
  return seat->woken ? nullptr : seat;
}

void attend(dovrik_httpd_t* server, seat_t* seat) {
  // Kept apart, because the client is already moved out when the seat is erased.
  const int socket = seat->client->conn.socket;
  for (int steps = 1;; steps++) {
    const client_t::step_t step = seat->client->step();
    if (step == client_t::goes_on && steps < steps_per_turn) continue;
    // Declared before the guard, so it is destroyed after the unlocking. The seat is gone by then,
    // and a new connection that gets the same socket number cannot meet the old entry.
    std::unique_ptr<client_t> leaving;  // closed outside the lock
    const std::lock_guard guard(server->lock);
    if (step == client_t::done) {
      leaving = std::move(seat->client);
      server->seats.erase(socket);
      return;
    }
    // A wake-up came during the step, perhaps after the step had looked at the socket.
    // Edge-triggered epoll will not repeat it, so the worker must try again or the connection
    // could hang.
    if (step == client_t::waits && std::exchange(seat->woken, false)) continue;
    if (step == client_t::goes_on) enqueue(server, socket);  // the others come first
    // Still under the lock: a worker that the enqueueing wakes waits in take_seat until this is
    // false, so it gets the seat.
    seat->taken = false;
    return;
  }
}

void* work(void* arg) {
  auto* server = static_cast<dovrik_httpd_t*>(arg);
  while (!dovrik_flag_get(&server->site.stop)) {
    epoll_event event;
    // One event at a time, which leaves other ready connections to other workers. After a stop the
    // wait returns at once, and the loop sees the flag.
    if (epoll_wait(server->epoll.get(), &event, 1, -1) != 1) continue;
    if (seat_t* seat = take_seat(server, event.data.fd)) attend(server, seat);
  }
  return nullptr;
}

// --- The door ---

std::string address_text(const sockaddr_storage& address) {
  const auto* v4 = reinterpret_cast<const sockaddr_in*>(&address);
  const auto* v6 = reinterpret_cast<const sockaddr_in6*>(&address);
  char text[INET6_ADDRSTRLEN] = "";
  if (address.ss_family == AF_INET) inet_ntop(AF_INET, &v4->sin_addr, text, sizeof text);
  if (address.ss_family == AF_INET6) inet_ntop(AF_INET6, &v6->sin6_addr, text, sizeof text);
  return text;
}

// False when there is no room for another connection now.
bool accept_one(dovrik_httpd_t* server) {
  sockaddr_storage peer = {};
  socklen_t size = sizeof peer;
  const int socket = accept4(server->listener.get(), reinterpret_cast<sockaddr*>(&peer), &size,
                             SOCK_NONBLOCK | SOCK_CLOEXEC);
  // These errors concern one attempt only. Others, such as having no descriptors left, close the
  // door until the next round, as poll would otherwise report the same connection again without a
  // pause.
  if (socket < 0) return errno == EAGAIN || errno == EINTR || errno == ECONNABORTED;
  const int on = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  auto client = std::make_unique<client_t>(server->site, socket, address_text(peer));
  if (server->tls && !(client->conn.tls = dovrik_tls_srv_open(server->tls, socket))) return false;
  // Covers both the watching and the seating. A worker may be woken as soon as the socket is
  // added, and would find no seat and lose the wake-up if it could look before the seat is there.
  const std::lock_guard guard(server->lock);
  if (!watch(server, EPOLL_CTL_ADD, socket, EPOLLIN | EPOLLOUT | EPOLLET)) return false;
  server->seats[socket].client = std::move(client);
  return server->seats.size() < max_connections;
}

// Hands connections whose time is up to the workers, who know what to tell them. Returns whether
// there is room for more.
bool wake_late(dovrik_httpd_t* server, int64_t now) {
  const std::lock_guard guard(server->lock);
  for (const auto& [socket, seat] : server->seats) {
    // `taken` is tested first, since a taken client, its deadline included, belongs to its worker.
    // A later round looks at it again.
    if (seat.taken || now < seat.client->deadline_ms()) continue;
    // One that takes nothing more would never come up in the queue.
    if (seat.client->conn.has_queued()) seat.client->conn.reset();
    // With a deadline at 15000 the connection is queued in each round from then on, and after
    // 75000 its socket is shut down as well.
    if (now - seat.client->deadline_ms() > overdue_ms) shutdown(socket, SHUT_RDWR);
    enqueue(server, socket);
  }
  return server->seats.size() < max_connections;
}

void keep_door(dovrik_httpd_t* server) {
  bool room = true;
  for (int64_t next_round = 0; !dovrik_flag_get(&server->site.stop);) {
    if (const int64_t now = dovrik_platform_monotonic_ms(); now >= next_round) {
      // Room is worked out afresh in each round, which opens the door again after accept_one has
      // closed it.
      room = wake_late(server, now);
      next_round = now + pause_ms;
    }
    // The listener comes second so that a count of 1 leaves it out. Its revents then stays 0, and
    // nothing is accepted.
    pollfd events[] = {{server->stop_event.get(), POLLIN, 0}, {server->listener.get(), POLLIN, 0}};
    if (poll(events, room ? 2 : 1, pause_ms) > 0 && events[1].revents) room = accept_one(server);
  }
}

// A socket, or the negated errno.
int listen_on(const addrinfo* address, int backlog) {
  dovrik_fd_t fd(socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const int on = 1;
  // SO_REUSEADDR lets a restarted server bind while old connections on the port still linger.
  if (!fd || setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
      bind(fd.get(), address->ai_addr, address->ai_addrlen) != 0 || listen(fd.get(), backlog) != 0)
    return -errno;
  return fd.release();
}

int open_listener(dovrik_httpd_t* server) {
  dovrik_httpd_config_t& config = server->site.config;
  addrinfo hints = {}, *list;
  hints.ai_flags = AI_PASSIVE | AI_NUMERICSERV;
  hints.ai_socktype = SOCK_STREAM;
  if (dovrik_platform_getaddrinfo(config.bind_address, std::to_string(config.port).c_str(), &hints,
                                  &list) != 0)
    return -EADDRNOTAVAIL;
  // Counts as a failure, so the loop starts. It tries the addresses in turn until one listens, and
  // otherwise keeps the last error.
  int fd = -EADDRINUSE;
  for (const addrinfo* address = list; address && fd < 0; address = address->ai_next)
    fd = listen_on(address, config.backlog);
  dovrik_platform_freeaddrinfo(list);
  if (fd < 0) return fd;
  server->listener.reset(fd);
  sockaddr_in6 bound;  // the port lies alike in both families
  socklen_t size = sizeof bound;
  if (getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &size) != 0) return -errno;
  // With a configured port of 0 the system chooses one, and dovrik_httpd_port reports that number.
  config.port = ntohs(bound.sin6_port);
  return 0;
}

}  // namespace

void dovrik_httpd_config_default(dovrik_httpd_config_t* config) {
  *config = {};
  config->bind_address = "127.0.0.1";
  config->threads = 4;
  config->backlog = 128;
  config->timeout_ms = 15000;
  config->max_body_bytes = 1 << 20;
  dovrik_httpd_limits_default(&config->limits);
}

dovrik_httpd_t* dovrik_httpd_alloc(const dovrik_httpd_config_t* config,
                                   dovrik_httpd_handler_fn handler, void* user) {
  dovrik_httpd_t* server = handler ? new (std::nothrow) dovrik_httpd_t : nullptr;
  if (!server) return nullptr;
  dovrik_httpd_config_t usual;
  dovrik_httpd_config_default(&usual);
  server->site = {config ? *config : usual, handler, user, 0};
  dovrik_httpd_config_t& own = server->site.config;
  // Zero in these fields means the usual value, so a caller may set only those that matter to it.
  if (own.threads < 1) own.threads = usual.threads;
  if (own.backlog < 1) own.backlog = usual.backlog;
  if (own.timeout_ms < 1) own.timeout_ms = usual.timeout_ms;
  if (!own.max_body_bytes) own.max_body_bytes = usual.max_body_bytes;
  if (!own.limits.max_head_bytes) own.limits.max_head_bytes = usual.limits.max_head_bytes;
  // The pointer is moved to the server's own copy, and the caller's string may go away after this
  // call.
  own.bind_address = server->bind_address.assign(own.bind_address ?: usual.bind_address).c_str();
  // TLS needs both files; one alone counts as none.
  const bool tls = own.tls_cert_file && own.tls_key_file;
  own.tls_cert_file = tls ? server->cert_file.assign(own.tls_cert_file).c_str() : nullptr;
  own.tls_key_file = tls ? server->key_file.assign(own.tls_key_file).c_str() : nullptr;
  return server;
}

int dovrik_httpd_listen(dovrik_httpd_t* server) {
  const dovrik_httpd_config_t& config = server->site.config;
  server->error[0] = 0;
  // The context is made once and kept if listening fails and is tried again.
  if (config.tls_cert_file && !server->tls) {
    server->tls = dovrik_tls_srv_ctx_new(config.tls_cert_file, config.tls_key_file, server->error,
                                         sizeof server->error);
    if (!server->tls) return -EINVAL;
  }
  server->epoll.reset(epoll_create1(EPOLL_CLOEXEC));
  server->stop_event.reset(eventfd(0, EFD_CLOEXEC));
  // Watched without EPOLLET, unlike the connections, so it is reported for as long as it stays
  // readable and reaches every worker.
  if (!server->epoll || !server->stop_event ||
      !watch(server, EPOLL_CTL_ADD, server->stop_event.get(), EPOLLIN))
    return -errno;
  const int rc = open_listener(server);
  server->listening = rc == 0;
  return rc;
}

int dovrik_httpd_run(dovrik_httpd_t* server) {
  const std::lock_guard running(server->running);
  if (!server->listening) return -EINVAL;
  // Neither OpenSSL's writes nor sendfile can be told to do without the signal.
  sigset_t pipe_signal, before;
  sigemptyset(&pipe_signal);
  sigaddset(&pipe_signal, SIGPIPE);
  // Must come before the workers start, because new threads inherit the mask.
  dovrik_thread_sigmask(SIG_BLOCK, &pipe_signal, &before);

  std::vector<dovrik_thread_t> workers;
  // Stops at the first thread that cannot be made. The server runs with those it has, and gives up
  // only when there are none.
  for (dovrik_thread_t thread; std::ssize(workers) < server->site.config.threads &&
                               dovrik_thread_create_helper(&thread, 0, work, server) == 0;)
    workers.push_back(thread);
  if (!workers.empty()) keep_door(server);
  // The seats may be cleared only after this, as workers hold pointers to them.
  for (const dovrik_thread_t thread : workers) dovrik_thread_join(thread, nullptr);
  server->seats.clear();

  const timespec at_once = {};
  // Takes a SIGPIPE that this thread may have pending. Once unblocked below, it could end the
  // process.
  sigtimedwait(&pipe_signal, nullptr, &at_once);
  dovrik_thread_sigmask(SIG_SETMASK, &before, nullptr);
  return workers.empty() ? -EAGAIN : 0;
}

void dovrik_httpd_stop(dovrik_httpd_t* server) {
  if (!server) return;
  // Set before the event, so that whoever the event wakes finds the flag.
  dovrik_flag_set(&server->site.stop, 1);
  if (server->stop_event) eventfd_write(server->stop_event.get(), 1);  // never read: wakes all
}

int dovrik_httpd_port(const dovrik_httpd_t* server) {
  return server && server->listening ? server->site.config.port : 0;
}

const char* dovrik_httpd_last_error(const dovrik_httpd_t* server) {
  return server && server->error[0] ? server->error : nullptr;
}

void dovrik_httpd_free(dovrik_httpd_t* server) {
  if (!server) return;
  dovrik_httpd_stop(server);
  // Waits until a run in progress has returned. A worker thread must not call this: the run would
  // wait for the worker, and the worker for the run.
  server->running.lock();
  server->running.unlock();
  dovrik_tls_srv_ctx_free(server->tls);
  delete server;
}
