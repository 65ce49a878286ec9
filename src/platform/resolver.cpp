/*
 * Turns a host name and a port number into an addrinfo list. dovrik_platform_resolve settles
 * socket type and port, then find tries a numeric address, the hosts file and DNS, in that order.
 * For DNS, look_up puts the A and AAAA questions for one candidate name to the servers in turn,
 * over UDP and, for truncated replies, TCP. Its lookup_t records carry query, outcome and
 * addresses from one server to the next, so only open questions are asked again.
 */
#include "platform/resolver.h"

#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/env.h"
#include "base/io_interrupt.h"
#include "base/random.h"
#include "platform/resolv_conf.h"
#include "platform/shim.h"

namespace {

using address_t = dovrik_socket_address_t;
using settings_t = dovrik_dns_resolv_conf_t;

constexpr size_t max_servers = 3, max_names = 6;

// A decimal number with nothing around it, or -1.
int parse_port(std::string_view text) {
  // from_chars reports numbers above 65535 as out of range, so "65536" gives -1, as do "80 " and
  // an empty text. `port` is read only after success, since it is unset otherwise.
  uint16_t port;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  return error == std::errc() && end == text.data() + text.size() ? port : -1;
}

bool fits(int family, const address_t& address) {
  return family == AF_UNSPEC || family == address.family();
}

// ---- The two files

std::vector<address_t> find_in_hosts(const char* node, int family) {
  std::vector<address_t> found = dovrik_dns_hosts_find(node);
  std::erase_if(found, [&](const address_t& address) { return !fits(family, address); });
  return found;
}

settings_t read_settings() {
  settings_t s = dovrik_dns_resolvconf_load(nullptr);
  while (s.servers.size() > max_servers) s.servers.pop_back();
  const char* port_text = dovrik_env_get("DOVRIK_DNS_PORT");
  // An unreadable port or 0 leaves the servers on the port they were loaded with.
  if (const int port = port_text ? parse_port(port_text) : -1; port > 0)
    for (address_t& server : s.servers) server.set_port(uint16_t(port));
  return s;
}

std::vector<std::string> candidates(const std::string& node, const settings_t& s) {
  std::vector<std::string> names = dovrik_dns_search_names(s, node);
  // Six search domains and the name itself make seven. The last completed name is dropped only if
  // the plain name comes first; when it comes last, cutting would lose the name that was asked
  // for.
  if (names.size() > max_names && names[0] == node) names.resize(max_names);
  return names;
}

// ---- DNS

enum outcome_t {
  ANSWERED,  // perhaps with no address
  NO_SUCH_NAME,
  NO_REPLY,  // or one that says that the server cannot tell
  MALFORMED,
  TRUNCATED,
};

struct lookup_t {
  uint16_t type;  // 1 A, 28 AAAA
  std::vector<uint8_t> query = {};
  outcome_t outcome = NO_REPLY;
  std::vector<address_t> found = {};

  // These two outcomes are final; a lookup with any other one is put to the next server again.
  bool settled() const { return outcome == ANSWERED || outcome == NO_SUCH_NAME; }
};

uint16_t read16(const uint8_t* p) {
  return uint16_t(p[0] << 8 | p[1]);
}

// A question for the addresses of `name`, with room for the id; empty when the name is impossible.
std::vector<uint8_t> encode_query(std::string_view name, uint16_t type) {
  // The 12-byte header: the id in bytes 0 and 1 is filled in before each sending, and the 1 in
  // byte 5 says that one question follows.
  std::vector<uint8_t> query = {0, 0, 1 /* recursion desired */, 0, 0, 1, 0, 0, 0, 0, 0, 0};
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > 253) return {};
  // Each label is written behind its length, so "example.org" becomes 7 "example" 3 "org". An
  // empty label, as in "a..b", makes the name impossible. The min covers the last label, which has
  // no dot to remove.
  while (!name.empty()) {
    const std::string_view label = name.substr(0, name.find('.'));
    if (label.empty() || label.size() > 63) return {};
    query.push_back(uint8_t(label.size()));
    query.insert(query.end(), label.begin(), label.end());
    name.remove_prefix(std::min(name.size(), label.size() + 1));
  }
  // The zero ends the name; then come the type and class 1 (internet), two bytes each.
  query.insert(query.end(), {0, 0, uint8_t(type), 0, 1});
  return query;
}

// The offset behind the name at `at`, or a value beyond the message.
size_t skip_name(std::span<const uint8_t> message, size_t at) {
  while (at < message.size()) {
    const uint8_t len = message[at];
    if (len == 0) return at + 1;
    if (len >= 0xc0) return at + 2;  // the rest stands elsewhere
    if (len >= 0x40) break;
    at += 1 + len;
  }
  // Half of the range, so that callers can add 4 or 10 without wrapping around to a valid offset.
  return SIZE_MAX / 2;
}

// Judges a reply of at least 12 bytes and takes the addresses out of it.
outcome_t read_reply(std::span<const uint8_t> message, lookup_t* lookup) {
  const int code = message[3] & 15;
  if (code != 0) return code == 3 ? NO_SUCH_NAME : NO_REPLY;
  const bool cut = message[2] & 2;
  const size_t address_len = lookup->type == 1 ? 4 : 16;

  std::vector<address_t> found;
  size_t at = 12;
  // A question is a name followed by 4 bytes of type and class.
  for (int n = read16(&message[4]); n > 0 && at < message.size(); n--)
    at = skip_name(message, at) + 4;
  int answers = read16(&message[6]);
  for (; answers > 0; answers--) {
    at = skip_name(message, at);
    // Type, class, lifetime and length take 10 bytes. Leaving the loop here or below keeps
    // `answers` above 0, which marks the message as incomplete.
    if (at + 10 > message.size()) break;
    const uint16_t type = read16(&message[at]), rclass = read16(&message[at + 2]);
    const size_t len = read16(&message[at + 8]);
    at += 10;
    if (at + len > message.size()) break;
    if (type == lookup->type && rclass == 1 && len == address_len)
      found.push_back({{reinterpret_cast<const char*>(&message[at]), len}, 0});
    at += len;
  }
  // A truncated reply that still holds an address is good enough and counts as answered; only one
  // without any is worth a TCP connection. Missing records without the truncation flag mean a
  // broken message, and its addresses are not handed over.
  if (cut && found.empty()) return TRUNCATED;
  if (answers > 0 && !cut) return MALFORMED;
  lookup->found = std::move(found);
  return ANSWERED;
}

// False when time is up or the thread is interrupted.
bool wait_for(int fd, short events, const timespec& deadline) {
  for (;;) {
    const long left = dovrik_deadline_remaining_ms(&deadline);
    if (left == 0 || dovrik_is_interrupted()) return false;
    pollfd p = {fd, events, 0};
    // Sleeps at most 100 ms at a time so that the interrupt flag is seen soon. An error on the
    // socket also counts as ready and shows up in the caller's next send or recv.
    if (poll(&p, 1, int(std::min(left, 100l))) > 0) return true;
  }
}

dovrik_fd_t open_socket(const address_t& server, int type) {
  dovrik_fd_t fd(socket(server.family(), type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  // A TCP connect on a non-blocking socket normally reports EINPROGRESS, and the caller waits for
  // POLLOUT. For UDP, connect makes the kernel pass on datagrams from this server only and lets
  // recv report a refused port.
  if (fd && connect(fd.get(), server.get(), server.size()) != 0 && errno != EINPROGRESS) fd.reset();
  return fd;
}

// For replies that don't fit a datagram.
outcome_t ask_over_tcp(const address_t& server, int timeout_ms, lookup_t* lookup) {
  timespec deadline;
  dovrik_deadline_set(&deadline, timeout_ms);
  const dovrik_fd_t fd = open_socket(server, SOCK_STREAM);
  if (!fd || !wait_for(fd.get(), POLLOUT, deadline)) return NO_REPLY;
  std::vector<uint8_t> request = lookup->query;
  // Over TCP each message follows its length in two bytes, high byte first: a query of 29 bytes is
  // sent behind 0, 29.
  request.insert(request.begin(), {uint8_t(request.size() >> 8), uint8_t(request.size())});
  if (send(fd.get(), request.data(), request.size(), MSG_NOSIGNAL) != ssize_t(request.size()))
    return NO_REPLY;

  std::vector<uint8_t> reply(2 + 65535);
  size_t len = 0;
  // The length is read only once both of its bytes are there; until then the first test keeps the
  // loop going. The buffer holds the largest possible message, so recv always has room.
  while (len < 2 || len < 2u + read16(reply.data())) {
    if (!wait_for(fd.get(), POLLIN, deadline)) return NO_REPLY;
    const ssize_t n = recv(fd.get(), reply.data() + len, reply.size() - len, 0);
    if (n < 0 && (errno == EAGAIN || errno == EINTR)) continue;
    if (n <= 0) return NO_REPLY;
    len += size_t(n);
  }
  const std::span message(reply.data() + 2, read16(reply.data()));
  // The id stands at request[2], behind the two length bytes.
  if (message.size() < 12 || !std::equal(message.begin(), message.begin() + 2, &request[2]))
    return MALFORMED;
  return read_reply(message, lookup);
}

// Asks one server everything that is not settled yet, all at once.
void ask_server(const address_t& server, int timeout_ms, std::span<lookup_t> lookups) {
  timespec deadline;
  dovrik_deadline_set(&deadline, timeout_ms);
  const dovrik_fd_t fd = open_socket(server, SOCK_DGRAM);
  if (!fd) return;
  std::vector<lookup_t*> waiting;
  for (lookup_t& lookup : lookups) {
    if (lookup.settled()) continue;
    // Random, so that nobody can answer in the server's place, and different from each other.
    if (dovrik_random_strong(lookup.query.data(), 2) != 0) return;
    // The lowest bit is the position in `lookups`, 0 or 1. This keeps the ids apart for two
    // lookups at most.
    lookup.query[1] = uint8_t((lookup.query[1] & ~1) | (&lookup - lookups.data()));
    lookup.outcome = NO_REPLY;
    // A question that could not be sent stays at NO_REPLY and is not waited for.
    if (send(fd.get(), lookup.query.data(), lookup.query.size(), 0) > 0) waiting.push_back(&lookup);
  }
  while (!waiting.empty() && wait_for(fd.get(), POLLIN, deadline)) {
    uint8_t reply[4096];
    const ssize_t len = recv(fd.get(), reply, sizeof reply, 0);
    if (len < 0 && (errno == EAGAIN || errno == EINTR)) continue;
    if (len < 0) return;  // nobody listens there
    // A match needs a whole header, the bit that marks a reply, and the id of a question still
    // waiting. Answered ones leave the list, so a duplicate reply is ignored.
    const auto asked = std::find_if(waiting.begin(), waiting.end(), [&](const lookup_t* lookup) {
      return len >= 12 && reply[2] & 0x80 && memcmp(reply, lookup->query.data(), 2) == 0;
    });
    if (asked == waiting.end()) continue;  // late, or forged
    lookup_t* lookup = *asked;
    waiting.erase(asked);
    lookup->outcome = read_reply({reply, size_t(len)}, lookup);
    if (lookup->outcome == TRUNCATED) lookup->outcome = ask_over_tcp(server, timeout_ms, lookup);
    // Some servers never answer about IPv6; an address in hand is not worth a long wait.
    if (!lookup->found.empty() && dovrik_deadline_remaining_ms(&deadline) > 1000)
      dovrik_deadline_set(&deadline, 1000);
  }
}

// Finds the addresses of one name, IPv4 before IPv6. The outcome is that of the last question.
outcome_t look_up(const std::string& name, int family, const settings_t& s,
                  std::vector<address_t>* found) {
  std::vector<lookup_t> lookups;
  if (family != AF_INET6) lookups.push_back({1});
  if (family != AF_INET) lookups.push_back({28});
  for (lookup_t& lookup : lookups) {
    lookup.query = encode_query(name, lookup.type);
    if (lookup.query.empty()) return MALFORMED;
  }
  auto has_addresses = [](const lookup_t& lookup) { return !lookup.found.empty(); };
  auto is_settled = [](const lookup_t& lookup) { return lookup.settled(); };
  // The break leaves only the loop over servers; in further attempts the same test ends that loop
  // at once.
  for (int attempt = 0; attempt < s.attempts; attempt++) {
    for (const address_t& server : s.servers) {
      // A server that keeps silent about one kind of address must not hold up the other kind.
      if (dovrik_is_interrupted() || std::any_of(lookups.begin(), lookups.end(), has_addresses) ||
          std::all_of(lookups.begin(), lookups.end(), is_settled))
        break;
      ask_server(server, s.timeout_ms, lookups);
    }
  }
  for (const lookup_t& lookup : lookups)
    found->insert(found->end(), lookup.found.begin(), lookup.found.end());
  return lookups.back().outcome;
}

int find_in_dns(const char* node, int family, std::vector<address_t>* found) {
  const settings_t settings = read_settings();
  outcome_t outcome = NO_REPLY;
  // The first name with addresses wins. If none has any, the last name tried decides the error: no
  // reply is the temporary EAI_AGAIN, while a missing name or an empty answer is EAI_NONAME.
  for (const std::string& name : candidates(node, settings)) {
    if (dovrik_is_interrupted()) return EAI_AGAIN;
    outcome = look_up(name, family, settings, found);
    if (!found->empty()) return 0;
  }
  if (outcome == NO_REPLY) return EAI_AGAIN;
  return outcome == MALFORMED ? EAI_FAIL : EAI_NONAME;
}

// ---- Results

struct entry_t {  // one allocation: the list's record and the address that it points to
  // Must stay the first member: the list holds pointers to it, and freeing one has to free the
  // whole entry.
  addrinfo info;
  sockaddr_storage address;
};

// calloc leaves ai_next null, so the list is properly ended after each step and can be freed from
// its head when memory runs out halfway.
int make_list(std::span<const address_t> addresses, const addrinfo& kind, addrinfo** res) {
  for (addrinfo** tail = res; const address_t& address : addresses) {
    auto* entry = static_cast<entry_t*>(calloc(1, sizeof(entry_t)));
    if (!entry) {
      dovrik_platform_resolve_free(*res);
      *res = nullptr;
      return EAI_MEMORY;
    }
    entry->info.ai_family = address.family();
    entry->info.ai_socktype = kind.ai_socktype;
    entry->info.ai_protocol = kind.ai_protocol;
    entry->info.ai_addr =
        static_cast<sockaddr*>(memcpy(&entry->address, address.get(), address.size()));
    entry->info.ai_addrlen = address.size();
    *tail = &entry->info;
    tail = &entry->info.ai_next;
  }
  return 0;
}

int find(const char* node, const addrinfo& hints, std::vector<address_t>* found) {
  const int family = hints.ai_family;
  if (family != AF_UNSPEC && family != AF_INET && family != AF_INET6) return EAI_FAMILY;
  // Without a node the result is the wildcard address for AI_PASSIVE, else loopback; AF_UNSPEC
  // gets both families, IPv4 first.
  if (!node) {
    const bool any = hints.ai_flags & AI_PASSIVE;
    for (const char* text : {any ? "0.0.0.0" : "127.0.0.1", any ? "::" : "::1"})
      if (const auto address = address_t::parse(text, 0); fits(family, *address))
        found->push_back(*address);
    return 0;
  }
  if (const auto address = address_t::parse(node, 0)) {
    // A numeric address of the wrong family, such as "::1" for AF_INET, fails here and is never
    // looked up as a name.
    if (!fits(family, *address)) return EAI_NONAME;
    found->push_back(*address);
    return 0;
  }
  *found = find_in_hosts(node, family);
  // The family filter has already run, so a name that the hosts file lists only with IPv4 still
  // goes to DNS when IPv6 is wanted.
  return found->empty() ? find_in_dns(node, family, found) : 0;
}

}  // namespace

int dovrik_platform_resolve(const char* node, const char* service, const addrinfo* hints,
                            addrinfo** res) {
  *res = nullptr;
  addrinfo kind = {};
  if (hints) kind = *hints;
  // Without a type or protocol the caller gets TCP entries only, one for each address. Types other
  // than stream and datagram keep their protocol.
  if (kind.ai_socktype == SOCK_STREAM || (kind.ai_socktype == 0 && kind.ai_protocol == 0)) {
    kind.ai_socktype = SOCK_STREAM;
    kind.ai_protocol = IPPROTO_TCP;
  } else if (kind.ai_socktype == SOCK_DGRAM) {
    kind.ai_protocol = IPPROTO_UDP;
  }
  // A null or empty service means port 0; a service name such as "http" is not a number and fails
  // with EAI_NONAME.
  const int port = service && *service ? parse_port(service) : 0;
  if (port < 0) return EAI_NONAME;

  std::vector<address_t> found;
  if (const int error = find(node, kind, &found)) return error;
  for (address_t& address : found) address.set_port(uint16_t(port));
  return make_list(found, kind, res);
}

void dovrik_platform_resolve_free(addrinfo* list) {
  while (list) {
    // Must be read before the entry that holds it is freed.
    addrinfo* next = list->ai_next;
    free(list);  // the start of its entry_t
    list = next;
  }
}
