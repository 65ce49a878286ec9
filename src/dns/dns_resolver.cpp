/*
 * Resolves a question in one of two ways, both built on one loop that sends a query to a list of
 * servers until one replies. The plain way asks the configured servers for each name of the search
 * list and judges the RCODE. The iterative way starts at the root and replaces its server list
 * with what each referral names, turning to the plain way for name servers whose addresses did not
 * come along. Both check the network policy before anything is sent.
 */
#include "dns/dns_resolver.h"

#include <strings.h>

#include <cstdio>

#include "base/io_interrupt.h"
#include "net/netpolicy.h"
#include "platform/shim.h"

namespace {

using servers_t = std::vector<dovrik_socket_address_t>;

constexpr uint16_t dns_port = 53;
constexpr size_t max_servers = 8;
constexpr int no_such_name = 3;

bool is_refused(const dovrik_dns_resolve_opts_t& opts) {
  if (dovrik_netpolicy_network_blocked()) return true;
  // Only an explicit server is measured here; configured ones are not looked at.
  return opts.server && opts.refuse_private && !dovrik_netpolicy_local_allowed() &&
         dovrik_netpolicy_host_is_private(opts.server->text().c_str());
}

// Round after round through the servers, until one replies. With `judge`, an RCODE is a failure
// that ends the round, and a name that does not exist ends all; *out is then the last such reply.
int ask(const dovrik_dns_resolve_opts_t& opts, const servers_t& servers,
        const dovrik_dns_question_t& question, bool judge, dovrik_dns_reply_t* out) {
  const int id = dovrik_dns_query_id();
  if (id < 0) return id;
  // One query, with one id, serves all servers and rounds.
  const std::string query = dovrik_dns_build_query_edns(id, opts.flags, question, opts.edns);
  if (query.empty()) return DOVRIK_ERR_DNS_FORMAT;
  dovrik_dns_route_t route = opts.route;
  if (route.timeout_ms <= 0) route.timeout_ms = opts.conf.timeout_ms;
  // This stays the result when there is no server to ask.
  int rc = DOVRIK_ERR_DNS_IO;
  for (int left = opts.attempts > 0 ? opts.attempts : opts.conf.attempts; left > 0; left--) {
    // A copy, since the port may be changed for this call without touching the caller's list.
    for (dovrik_socket_address_t server : servers) {
      if (dovrik_is_interrupted()) return DOVRIK_ERR_DNS_IO;
      if (opts.port) server.set_port(opts.port);
      dovrik_dns_msg_t msg;
      const int64_t start = dovrik_platform_monotonic_ms();
      // Any failed exchange leads to the next server; rc keeps the latest failure in case none
      // replies.
      if ((rc = dovrik_dns_exchange(server, route, query, &msg)) != 0) continue;
      // Must be read before the message is moved into *out.
      const int rcode = msg.rcode();
      *out = {std::move(msg), server, int(dovrik_platform_monotonic_ms() - start)};
      if (!judge || rcode == 0) return 0;
      if (rcode == no_such_name) return DOVRIK_ERR_DNS_NXDOMAIN;
      rc = DOVRIK_ERR_DNS_SERVER;
      // The next round starts at the first server again: if that one replies with RCODE 5 each
      // time, two attempts ask it twice and never reach the second.
      break;
    }
  }
  return rc;
}

// `owner` null takes all: an alias may stand between the question and its addresses.
void add_addresses(const dovrik_dns_msg_t& msg, const std::vector<dovrik_dns_rr_t>& records,
                   const char* owner, servers_t* servers) {
  // Names compare without regard to case, as DNS requires; records other than well-formed A and
  // AAAA are skipped.
  for (const dovrik_dns_rr_t& rr : records)
    if (servers->size() < max_servers && (!owner || strcasecmp(rr.name.c_str(), owner) == 0))
      if (const auto address = dovrik_dns_address_of(msg, rr)) servers->push_back(*address);
}

// Where a referral leads: the addresses that come with it, else those that the configured servers
// know of its name servers.
servers_t referred_servers(const dovrik_dns_resolve_opts_t& opts,
                           const dovrik_dns_msg_t& referral) {
  // The defaults matter: RD is set, so the configured servers do the recursion, and an explicit
  // server, its port and the search list are left out. The lookup is a plain one, so it can't
  // start another walk.
  const dovrik_dns_resolve_opts_t stub = {
      .conf = opts.conf, .route = {.timeout_ms = opts.route.timeout_ms}, .attempts = opts.attempts};
  servers_t servers;
  size_t looked_up = 0;  // a hostile referral can name thousands
  for (const dovrik_dns_rr_t& rr : referral.authority) {
    // Malformed NS data reads as an empty name and is skipped.
    const std::string host =
        rr.type == DOVRIK_DNS_NS ? dovrik_dns_reader_t(referral, rr).name() : "";
    if (host.empty()) continue;
    const size_t before = servers.size();
    add_addresses(referral, referral.additional, host.c_str(), &servers);
    // The counter rises only for hosts without an address in the referral. After eight such hosts,
    // at two types each, no more than 16 lookups have been made.
    if (servers.size() > before || looked_up++ >= max_servers) continue;
    for (const uint16_t type : {DOVRIK_DNS_A, DOVRIK_DNS_AAAA}) {
      dovrik_dns_reply_t reply;
      // An alias may own the addresses in this reply, so the owner is not compared.
      if (servers.size() < max_servers && dovrik_dns_resolve(stub, {host, type}, &reply) == 0)
        add_addresses(reply.msg, reply.msg.answers, nullptr, &servers);
    }
  }
  return servers;
}

}  // namespace

dovrik_socket_address_t dovrik_dns_resolve_opts_t::first_server() const {
  // Without an explicit server, the configuration must hold at least one.
  dovrik_socket_address_t first = server ? *server : conf.servers[0];
  if (port) first.set_port(port);
  return first;
}

int dovrik_dns_resolve(const dovrik_dns_resolve_opts_t& opts, const dovrik_dns_question_t& question,
                       dovrik_dns_reply_t* reply) {
  if (is_refused(opts)) return DOVRIK_ERR_DNS_POLICY;
  const servers_t servers = opts.server ? servers_t{*opts.server} : opts.conf.servers;
  int rc = DOVRIK_ERR_DNS_IO;
  // Any failure, not just a missing name, moves on to the next name; the result is then that of
  // the last one tried.
  for (const std::string& name : opts.use_search ? dovrik_dns_search_names(opts.conf, question.name)
                                                 : std::vector{question.name})
    if ((rc = ask(opts, servers, {name, question.type, question.dns_class}, true, reply)) == 0)
      break;
  return rc;
}

int dovrik_dns_resolve_iterative(const dovrik_dns_resolve_opts_t& opts,
                                 const dovrik_dns_question_t& question, dovrik_dns_reply_t* reply,
                                 const dovrik_dns_trace_fn& trace) {
  if (is_refused(opts)) return DOVRIK_ERR_DNS_POLICY;
  dovrik_dns_resolve_opts_t walk = opts;
  // Without RD, servers are asked for what they know themselves, which is a referral or an answer.
  walk.flags = 0;
  walk.edns = {};
  servers_t servers = opts.server ? servers_t{*opts.server} : dovrik_dns_root_hints();
  while (servers.size() > max_servers) servers.pop_back();
  for (int depth = 0; depth < opts.max_depth; depth++) {
    dovrik_dns_reply_t step;
    // The RCODE is not judged, so a reply that the name does not exist comes back as a step like
    // any other.
    if (const int rc = ask(walk, servers, question, false, &step)) return rc;
    if (trace && trace(step) != 0) break;
    // An authoritative reply is final even without answers, as for a name that lacks the type
    // asked.
    const bool is_final = step.msg.flags & DOVRIK_DNS_AA || !step.msg.answers.empty();
    servers = is_final ? servers_t{} : referred_servers(opts, step.msg);
    // Comes before the test for an empty list: interrupted lookups also leave it empty, and the
    // walk would pass for finished.
    if (dovrik_is_interrupted()) break;
    // The one place that fills *reply; a stopped walk or one that runs out of depth leaves it
    // alone.
    if (servers.empty()) return *reply = std::move(step), 0;
  }
  return DOVRIK_ERR_DNS_IO;
}

std::vector<dovrik_socket_address_t> dovrik_dns_root_hints() {
  servers_t roots;
  for (const char* address :
       {"198.41.0.4", "170.247.170.2", "192.33.4.12", "199.7.91.13", "192.203.230.10",
        "192.5.5.241", "192.112.36.4", "198.97.190.53", "192.36.148.17", "192.58.128.30",
        "193.0.14.129", "199.7.83.42", "202.12.27.33"})
    roots.push_back(*dovrik_socket_address_t::parse(address, dns_port));
  return roots;
}

std::string dovrik_dns_reverse_name(const char* text) {
  const auto address = dovrik_socket_address_t::parse(text, 0);
  if (!address) return "";
  const bool is_v4 = address->family() == AF_INET;
  std::string name = is_v4 ? "in-addr.arpa" : "ip6.arpa";
  for (const uint8_t byte : address->bytes()) {
    char labels[8];
    is_v4 ? snprintf(labels, sizeof labels, "%u.", byte)
          : snprintf(labels, sizeof labels, "%x.%x.", byte & 15, byte >> 4);
    name.insert(0, labels);
  }
  return name;
}

std::optional<dovrik_socket_address_t> dovrik_dns_address_of(const dovrik_dns_msg_t& msg,
                                                             const dovrik_dns_rr_t& rr) {
  // The length must fit the type, so the address is never made from too few or too many bytes.
  if ((rr.type == DOVRIK_DNS_A && rr.rdlength == 4) ||
      (rr.type == DOVRIK_DNS_AAAA && rr.rdlength == 16))
    return {{msg.rdata(rr), dns_port}};
  return {};
}
