/*
 * Drives a pool against servers on the loopback address and judges it by how many connections the
 * main one has accepted: reuse leaves the count alone, a new connect adds one. Pool and main
 * server are shared from start to end, so each expected count builds on the checks before it.
 */
#include "net/http_pool.h"

#include <initializer_list>
#include <list>

#include "base/io_interrupt.h"
#include "net/loopback.h"
#include "selftest/tap.h"

namespace {

int refuse(const void*, size_t, void*) {
  return -1;
}

}  // namespace

int test_http_pool() {
  dovrik_test_plan(8);
  dovrik_http_pool_config_t config{2, 60, 0, 0, 60'000};
  dovrik_http_pool_t* pool = dovrik_http_pool_alloc(&config);
  config.pool_size = 9;
  dovrik_test_ok(pool && !dovrik_http_pool_alloc(&config), "a pool has a sensible size");

  // The path tells when the server closes.
  int closed = 0;
  dovrik_loopback_t server([&closed](int fd) {
    for (std::string request; !(request = dovrik_loopback_request(fd)).empty();) {
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
      if (!request.starts_with("GET /last")) continue;
      shutdown(fd, SHUT_RDWR);
      // The flag follows the shutdown, so a test that has seen it can rely on the connection being
      // closed.
      dovrik_flag_set(&closed, 1);
    }
  });
  const auto checkout = [&](int timeout_ms = 0) {
    return dovrik_http_pool_checkout(pool, "127.0.0.1", server.port(), false, false, timeout_ms,
                                     nullptr);
  };
  const auto get = [](dovrik_http_conn_t* conn, const char* path = "/") {
    return dovrik_http_request(conn, {.path = path}, nullptr, nullptr);
  };

  // Each request may use its whole timeout, however old the connection is.
  dovrik_http_pool_return(pool, checkout(250));
  // Outlasts the 250 ms of the first checkout, so the requests below succeed only when checkout
  // sets a new deadline.
  usleep(260'000);
  bool ok = true;
  for (int i = 0; i < 2; i++) {
    dovrik_http_conn_t* conn = checkout();
    ok = ok && conn && get(conn) == 0;
    dovrik_http_pool_return(pool, conn);
  }
  dovrik_test_ok(ok && server.accepted() == 1, "a kept connection serves again");

  dovrik_http_conn_t* conn = checkout();
  get(conn, "/last");
  dovrik_http_pool_return(pool, conn);
  while (!dovrik_flag_get(&closed)) usleep(1000);
  conn = checkout();
  dovrik_test_ok(get(conn) == 0 && server.accepted() == 2, "a closed one is replaced");

  // Stops at the first piece and leaves the answer unfinished, so the return has to close the
  // connection.
  dovrik_http_stream(conn, {}, {}, refuse, nullptr);
  dovrik_http_pool_return(pool, conn);
  conn = checkout();
  dovrik_test_ok(get(conn) == 0 && server.accepted() == 3, "so is one left in mid-response");
  dovrik_http_pool_return(pool, conn);

  // Three at a time, twice: the pool keeps two of them.
  for (const int accepted : {5, 6}) {
    // One connection is idle at a count of 3. The first round opens two more, which makes 5, but
    // only two fit the pool; the second reuses those and opens one, which makes 6.
    dovrik_http_conn_t* several[3] = {checkout(), checkout(), checkout()};
    ok = true;
    for (dovrik_http_conn_t* one : several) {
      ok = ok && get(one) == 0;
      dovrik_http_pool_return(pool, one);
    }
    dovrik_test_ok(ok && server.accepted() == accepted, "no more than asked for are kept");
  }

  std::list<dovrik_loopback_t> others;
  dovrik_http_conn_t* busy[17];
  ok = true;
  // The main server holds one of the 16 records, so two of these 17 connections find no room and
  // are closed on their return.
  for (dovrik_http_conn_t*& one : busy) {
    const uint16_t port = others.emplace_back(dovrik_loopback_linger).port();
    one = dovrik_http_pool_checkout(pool, "127.0.0.1", port, false, false, 0, nullptr);
    ok = ok && one;
  }
  for (dovrik_http_conn_t* one : busy) dovrik_http_pool_return(pool, one);
  dovrik_test_ok(ok, "any number of servers can be spoken to");

  dovrik_http_pool_close_idle(pool);
  conn = checkout();
  dovrik_test_ok(get(conn) == 0 && server.accepted() == 7, "idle connections can be closed");
  dovrik_http_pool_return(pool, conn);
  dovrik_http_pool_free(pool);
  return dovrik_test_done();
}
