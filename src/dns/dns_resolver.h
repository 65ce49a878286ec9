// dns/dns_resolver.h — finds the reply to a question: from the configured servers, or step by step
// from the root. Results are 0 or a DOVRIK_ERR_DNS_ code; nothing is sent while the network policy
// forbids it.
#pragma once

#include <functional>
#include <optional>

#include "dns/dns_edns.h"
#include "dns/dns_transport.h"
#include "platform/resolv_conf.h"

struct dovrik_dns_resolve_opts_t {
  dovrik_dns_resolv_conf_t conf = dovrik_dns_resolvconf_load(nullptr);
  std::optional<dovrik_socket_address_t> server = {};  // in place of the configured or root servers
  bool refuse_private = false;    // such a server, unless the policy allows local ones
  dovrik_dns_route_t route = {};  // a time-out of 0 or less is the configured one
  int attempts = 0;               // likewise
  uint16_t port = 0;              // of every server; 0: as it is
  uint16_t flags = DOVRIK_DNS_RD;
  bool use_search = false;
  dovrik_dns_edns_opts_t edns = {};
  int max_depth = 16;  // steps from the root

  // The server that is asked first.
  dovrik_socket_address_t first_server() const;
};

struct dovrik_dns_reply_t {
  dovrik_dns_msg_t msg;
  std::optional<dovrik_socket_address_t> server;  // that gave it
  int query_time_ms;
};

// Asks server after server, for name after name of the search list, until one replies without an
// error; its answer may be empty. With DOVRIK_ERR_DNS_SERVER, *reply holds the RCODE.
int dovrik_dns_resolve(const dovrik_dns_resolve_opts_t& opts, const dovrik_dns_question_t& question,
                       dovrik_dns_reply_t* reply);

// Follows referrals until a reply is none, or leads nowhere; its RCODE is not judged. Each reply
// goes to `trace` (may be empty), which ends the walk with a result other than 0. Flags, EDNS and
// search list don't apply.
using dovrik_dns_trace_fn = std::function<int(const dovrik_dns_reply_t& step)>;
int dovrik_dns_resolve_iterative(const dovrik_dns_resolve_opts_t& opts,
                                 const dovrik_dns_question_t& question, dovrik_dns_reply_t* reply,
                                 const dovrik_dns_trace_fn& trace);

// The IPv4 addresses of the thirteen root servers.
std::vector<dovrik_socket_address_t> dovrik_dns_root_hints();

// "4.3.2.1.in-addr.arpa" for "1.2.3.4", likewise under "ip6.arpa"; "" for what is no address.
std::string dovrik_dns_reverse_name(const char* address);

// What an A or AAAA record holds, with port 53.
std::optional<dovrik_socket_address_t> dovrik_dns_address_of(const dovrik_dns_msg_t& msg,
                                                             const dovrik_dns_rr_t& rr);
