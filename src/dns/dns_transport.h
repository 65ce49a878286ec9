// dns/dns_transport.h — one exchange with one server, over UDP, TCP or TLS.
//
// Results are 0 or a DOVRIK_ERR_DNS_ code. Waits see the thread's interrupt flag; a time-out of 0
// or less means 5 seconds. The network policy is the caller's business.
#pragma once

#include "dns/dns_message.h"
#include "platform/socket_address.h"

struct dovrik_io_t;

enum dovrik_dns_transport_t {
  DOVRIK_DNS_UDP_THEN_TCP,  // TCP when the reply is truncated or does not come
  DOVRIK_DNS_UDP_ONLY,
  DOVRIK_DNS_TCP,
  DOVRIK_DNS_TLS,  // SIGPIPE must be ignored
};

struct dovrik_dns_route_t {
  dovrik_dns_transport_t transport = DOVRIK_DNS_UDP_THEN_TCP;
  int timeout_ms = 0;
  bool ignore_tc = false;          // a truncated reply is good enough
  bool verify_tls = false;         // the certificate must be for the server's address
  const char* tls_name = nullptr;  // or for this name, where it is set
};

// Nobody who does not see a query can guess it. Negative when the system has no randomness.
int dovrik_dns_query_id();

// The reply has the query's id and question. Datagrams without them are ignored.
int dovrik_dns_exchange(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                        const std::string& query, dovrik_dns_msg_t* reply);

// The same over TLS, from a server whose certificate must have that name when `verify` is set.
int dovrik_dns_query_tls(const dovrik_socket_address_t& server, const char* server_name,
                         bool verify, const std::string& query, dovrik_dns_msg_t* reply,
                         int timeout_ms);

// A connection that carries messages behind their length.
class dovrik_dns_stream_t {
 public:
  dovrik_dns_stream_t() = default;
  dovrik_dns_stream_t(const dovrik_dns_stream_t&) = delete;
  ~dovrik_dns_stream_t();

  // Connects, with TLS when the route says so, and sends the query.
  int open(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
           const std::string& query);
  int receive(dovrik_dns_msg_t* msg);  // -1137 when the stream ends before a whole one

  // All receiving shares one time-out, which runs from the opening. This starts it anew.
  void renew_timeout();

 private:
  int read(std::string* bytes, size_t count);

  dovrik_io_t* io_ = nullptr;
  int timeout_ms_ = 0;
};
