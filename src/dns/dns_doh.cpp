/*
 * Sends a DNS query as the body of one HTTP POST, and computes and checks HMAC-SHA256 signatures.
 * A query passes the network policy, then URL parsing and connecting; the response is gathered
 * piece by piece in a body_t, which breaks off the stream once it is over the cap. The signing
 * half keeps no state: verifying signs the data again and compares.
 */
#include "dns/dns_doh.h"

#include <cstring>

#include "crypto/hmac.h"
#include "dns/dns_message.h"
#include "net/http.h"
#include "net/netpolicy.h"
#include "net/url.h"

namespace {

constexpr int timeout_ms = 5000;

struct body_t {
  std::string bytes;
  size_t cap;

  static int add(const void* data, size_t len, void* user) {
    auto* body = static_cast<body_t*>(user);
    body->bytes.append(static_cast<const char*>(data), len);
    // The piece is appended before the check, so the buffer can pass the cap by one piece, but
    // such a body ends in failure and is never handed out.
    return body->bytes.size() <= body->cap ? 0 : -1;
  }
};

}  // namespace

int dovrik_doh_query(const char* url, std::string_view query, size_t cap, std::string* reply) {
  if (dovrik_netpolicy_network_blocked()) return DOVRIK_ERR_DNS_POLICY;
  dovrik_url_t place;
  dovrik_http_conn_t* conn;
  if (dovrik_url_parse(url, &place) != 0 ||
      dovrik_http_connect(place.host, place.port, place.use_tls, false, timeout_ms, nullptr, &conn,
                          nullptr) != 0)
    return -1;
  const bool has_path = strcmp(place.path, "/") != 0 || std::string_view(url).ends_with('/');
  body_t body = {{}, cap};
  int status = 0;
  const int rc = dovrik_http_stream(conn,
                                    {.method = "POST",
                                     .path = has_path ? place.path : "/dns-query",
                                     .content_type = "application/dns-message",
                                     .body = query.data(),
                                     .len = query.size(),
                                     .extra_headers = "Accept: application/dns-message\r\n"},
                                    {.status = &status}, body_t::add, &body);
  dovrik_http_close(conn);
  // The caller's string is left as it was on failure.
  if (rc != 0 || status != 200) return -1;
  *reply = std::move(body.bytes);
  return 0;
}

std::string dovrik_dns_tsig_sign(std::string_view key, std::string_view data) {
  std::string mac(dovrik_hmac_digest_len(DOVRIK_HMAC_SHA256), '\0');
  dovrik_hmac_compute(DOVRIK_HMAC_SHA256, key.data(), key.size(), data.data(), data.size(),
                      reinterpret_cast<uint8_t*>(mac.data()));
  return mac;
}

int dovrik_dns_tsig_verify(std::string_view key, std::string_view data, std::string_view mac) {
  const std::string expected = dovrik_dns_tsig_sign(key, data);
  if (mac.size() != expected.size()) return -1;
  volatile char difference = 0;  // the time must not tell where they differ
  // Differing bits pile up over the full length, so one mismatch anywhere leaves a nonzero value.
  for (size_t i = 0; i < mac.size(); i++) difference = difference | (mac[i] ^ expected[i]);
  return difference ? -1 : 0;
}
