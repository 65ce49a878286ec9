// packs/web/web_connect.h — the one way in which the web tools reach a server: under the network
// policy (net/netpolicy.h), so that a place that it forbids gets no packet.
//
// `tool` begins the messages. Results are 0, or that of the call with its text set.
#pragma once

#include <memory>
#include <string>

#include "net/http.h"
#include "net/url.h"
#include "packs/pack_call.h"

// See dovrik_netpolicy_set.
void dovrik_web_set_policy(int no_network, const char* allowed_hosts, size_t max_response_bytes);

struct dovrik_web_closer_t {
  void operator()(dovrik_http_conn_t* conn) const { dovrik_http_close(conn); }
};

struct dovrik_web_link_t {
  dovrik_url_t url;
  std::unique_ptr<dovrik_http_conn_t, dovrik_web_closer_t> conn;
};

// Parses the URL and connects. The call's "timeout_ms", or else ten minutes, is for all of it up to
// the last byte of the answer, also where the server sends one now and then.
int dovrik_web_connect(const dovrik_pack_call_t& call, const char* tool, const std::string& url,
                       dovrik_web_link_t* link);

// For a dry run: the same checks without a connection.
int dovrik_web_check(const dovrik_pack_call_t& call, const char* tool, const std::string& url,
                     dovrik_url_t* parsed);

// "timeout_ms" of the call within its bounds; 0 when it has none.
int dovrik_web_timeout_ms(const dovrik_json_t* args);

// The bytes that a call may receive: the policy's cap or else `usual`, or its "max_bytes" if less.
size_t dovrik_web_cap(const dovrik_json_t* args, size_t usual);

// A code of net/http.h in words.
const char* dovrik_web_reason(int rc);

// Where a Location leads from `from`; "" when that is no place to go.
std::string dovrik_web_location(const dovrik_url_t& from, std::string location);

// The host as a URL writes it: an IPv6 address in brackets.
std::string dovrik_web_host(const dovrik_url_t& url);
