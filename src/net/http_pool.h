// net/http_pool.h — keeps idle HTTP connections, so that the next request to the same server skips
// the handshakes. All calls are safe from any thread.
#pragma once

#include <cstdint>

#include "net/http.h"

struct dovrik_http_pool_t;

struct dovrik_http_pool_config_t {
  int pool_size;       // 1 to 8 connections are tracked for each server
  int idle_timeout_s;  // an older idle connection is not used again; 0 or less: no limit
  uint8_t use_tls;     // carried along; each checkout names its own
  uint8_t insecure;
  int connect_timeout_ms;  // for a checkout without a timeout of its own
};

// NULL for a pool_size out of range or without memory.
dovrik_http_pool_t* dovrik_http_pool_alloc(const dovrik_http_pool_config_t* config);

// A live connection, kept or new, with the full timeout ahead of it; NULL when none can be made.
// *error becomes 0 or the code of dovrik_http_connect. Hand the connection to
// dovrik_http_pool_return whatever became of the request.
dovrik_http_conn_t* dovrik_http_pool_checkout(dovrik_http_pool_t* pool, const char* host,
                                              uint16_t port, bool use_tls, bool insecure,
                                              int timeout_ms, dovrik_tick_fn tick,
                                              int* error = nullptr);
void dovrik_http_pool_return(dovrik_http_pool_t* pool, dovrik_http_conn_t* conn);

// Closes every connection that is not checked out; NULL does nothing.
void dovrik_http_pool_close_idle(dovrik_http_pool_t* pool);

// Closes the idle connections too; those still checked out are closed by their holders.
void dovrik_http_pool_free(dovrik_http_pool_t* pool);
