/*
 * Lends out connections and takes them back, so that a later request to the same server can do
 * without a new connect. A checkout looks for an idle one under the mutex and renews it; failing
 * that, it connects with the mutex released and files the new connection in an empty slot, if
 * there is one. A return finds the slot by the pointer and marks it idle, or closes a connection
 * that can't serve again.
 */
#include "net/http_pool.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <new>
#include <span>
#include <string>
#include <string_view>

#include "platform/thread.h"

namespace {

constexpr int max_servers = 16;
constexpr int max_per_server = 8;

// A clock that nobody sets, and that goes on while the machine sleeps.
time_t now() {
  timespec time{};
  clock_gettime(CLOCK_BOOTTIME, &time);
  return time.tv_sec;
}

// A slot is empty without conn, lent out with in_use set, and idle otherwise. The stamp is renewed
// at each return, which starts the idle time.
struct entry_t {
  dovrik_http_conn_t* conn = nullptr;
  time_t stamp = 0;
  bool in_use = false;
};

struct server_t {
  std::string host;
  uint16_t port = 0;
  bool use_tls = false, insecure = false;
  entry_t entries[max_per_server];

  // A lent connection counts as well, so a record changes hands only when its slots are empty.
  bool is_free() const {
    return std::none_of(std::begin(entries), std::end(entries),
                        [](const entry_t& entry) { return entry.conn; });
  }
};

void drop(entry_t& entry) {
  dovrik_http_close(entry.conn);
  entry = {};
}

}  // namespace

// The mutex is never held while connecting.
struct dovrik_http_pool_t {
  dovrik_http_pool_config_t config;
  dovrik_mutex_t* mutex;
  server_t servers[max_servers];

  // The server's record, or one that nobody uses; NULL when all are taken.
  server_t* find(std::string_view host, uint16_t port, bool use_tls, bool insecure) {
    // Needs the mutex. The loop runs on past an unused record, since the server's own may follow.
    // TLS and insecure belong to the key: a connection made without the certificate check must not
    // go to a caller who wants it.
    server_t* unused = nullptr;
    for (server_t& server : servers) {
      if (server.host == host && server.port == port && server.use_tls == use_tls &&
          server.insecure == insecure)
        return &server;
      if (!unused && server.is_free()) unused = &server;
    }
    if (unused) {
      unused->host = host;
      unused->port = port;
      unused->use_tls = use_tls;
      unused->insecure = insecure;
    }
    return unused;
  }

  bool is_fresh(const entry_t& entry) const {
    return (config.idle_timeout_s <= 0 || now() - entry.stamp <= config.idle_timeout_s) &&
           dovrik_http_is_alive(entry.conn);
  }
};

dovrik_http_pool_t* dovrik_http_pool_alloc(const dovrik_http_pool_config_t* config) {
  if (!config || config->pool_size < 1 || config->pool_size > max_per_server) return nullptr;
  dovrik_http_pool_t* pool = new (std::nothrow) dovrik_http_pool_t{*config, nullptr, {}};
  if (!pool) return nullptr;
  pool->mutex = dovrik_mutex_new(0);
  if (pool->mutex) return pool;
  delete pool;
  return nullptr;
}

dovrik_http_conn_t* dovrik_http_pool_checkout(dovrik_http_pool_t* pool, const char* host,
                                              uint16_t port, bool use_tls, bool insecure,
                                              int timeout_ms, dovrik_tick_fn tick, int* error) {
  int ignored;
  if (!error) error = &ignored;
  *error = pool && host ? 0 : -EINVAL;
  if (*error) return nullptr;
  if (timeout_ms <= 0) timeout_ms = pool->config.connect_timeout_ms;
  {
    const dovrik_mutex_scope_t lock(pool->mutex);
    server_t* server = pool->find(host, port, use_tls, insecure);
    for (entry_t& entry : server ? std::span(server->entries) : std::span<entry_t>()) {
      if (!entry.conn || entry.in_use) continue;
      if (!pool->is_fresh(entry)) {
        drop(entry);
        continue;
      }
      // Set before the mutex is released, so that no other thread is given the same connection.
      entry.in_use = true;
      dovrik_http_renew(entry.conn, timeout_ms, tick);
      return entry.conn;
    }
  }
  dovrik_http_conn_t* conn = nullptr;
  *error = dovrik_http_connect(host, port, use_tls, insecure, timeout_ms, tick, &conn, nullptr);
  if (*error) return nullptr;
  const dovrik_mutex_scope_t lock(pool->mutex);
  // Looked up again, because the record may have gone to another server or filled up during the
  // connect.
  if (server_t* server = pool->find(host, port, use_tls, insecure))
    for (int i = 0; i < pool->config.pool_size; i++)
      if (!server->entries[i].conn) {
        server->entries[i] = {conn, now(), true};
        break;
      }
  return conn;  // untracked when there was no room; its return then closes it
}

void dovrik_http_pool_return(dovrik_http_pool_t* pool, dovrik_http_conn_t* conn) {
  if (!pool || !conn) return;
  // Flag and tick belong to the borrower.
  dovrik_http_set_cancel_flag(conn, nullptr);
  dovrik_http_set_tick(conn, nullptr);
  const dovrik_mutex_scope_t lock(pool->mutex);
  for (server_t& server : pool->servers)
    for (entry_t& entry : server.entries) {
      if (entry.conn != conn) continue;
      entry.in_use = false;
      entry.stamp = now();
      // Also ends a connection whose last answer was not read to its end.
      if (!dovrik_http_is_alive(conn)) drop(entry);
      return;
    }
  dovrik_http_close(conn);
}

void dovrik_http_pool_close_idle(dovrik_http_pool_t* pool) {
  if (!pool) return;
  const dovrik_mutex_scope_t lock(pool->mutex);
  for (server_t& server : pool->servers)
    for (entry_t& entry : server.entries)
      if (entry.conn && !entry.in_use) drop(entry);
}

void dovrik_http_pool_free(dovrik_http_pool_t* pool) {
  if (!pool) return;
  dovrik_http_pool_close_idle(pool);
  // close_idle takes the mutex, so this comes after it. A connection still lent out must from now
  // on be closed by dovrik_http_close, as a return would use the freed pool.
  dovrik_mutex_free(pool->mutex);
  delete pool;
}
