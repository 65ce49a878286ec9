/*
 * Holds one process-wide network policy and answers questions about it and about addresses. A host
 * is judged private by resolving it and passing each address down to the IPv4 or IPv6 test, where
 * an IPv6 address that carries an IPv4 one goes back to the IPv4 test. The allowlist is matched
 * against the host's text alone, without resolving. Nothing here locks, so the setters must be
 * done before other threads read.
 */
#include "net/netpolicy.h"

#include <netdb.h>
#include <netinet/in.h>

#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "base/fnmatch.h"
#include "base/split.h"
#include "platform/resolver.h"
#include "platform/socket_address.h"

namespace {

constexpr size_t max_allowlist = 1023 + 2;  // with a comma at either end
constexpr size_t max_pattern = 255;

// Static storage starts zeroed: until a setter runs, the network is open, every host is allowed,
// local use is off and there is no cap. A list in use starts and ends with a comma.
struct {
  bool no_network;
  bool allow_local;
  size_t max_response_bytes;
  std::string allowlist;
} policy;

}  // namespace

void dovrik_netpolicy_set(bool no_network, const char* allowlist, size_t max_response_bytes) {
  policy.no_network = no_network;
  policy.max_response_bytes = max_response_bytes;
  policy.allowlist.clear();
  if (!allowlist || !*allowlist) return;
  policy.allowlist = ",";  // a list without a usable pattern allows nothing
  // The size test counts the pattern and its closing comma: after the first ",", "*.example.org"
  // brings the size to 1 + 13 + 1 = 15. A pattern that fails is skipped, and a later, shorter one
  // may still fit.
  for (const std::string_view pattern : dovrik_split_trimmed(allowlist, ','))
    if (pattern.size() <= max_pattern &&
        policy.allowlist.size() + pattern.size() + 1 <= max_allowlist)
      policy.allowlist.append(pattern).append(",");
}

void dovrik_netpolicy_set_allow_local(bool allow) {
  policy.allow_local = allow;
}

int dovrik_netpolicy_network_blocked() {
  return policy.no_network;
}

int dovrik_netpolicy_local_allowed() {
  return policy.allow_local;
}

size_t dovrik_netpolicy_max_response_bytes() {
  return policy.max_response_bytes;
}

int dovrik_netpolicy_ipv4_is_private(uint32_t address) {
  static constexpr struct {
    uint32_t network;
    int bits;
  } ranges[] = {
      {0x00000000, 8},   // this host
      {0x0a000000, 8},   // private
      {0x64400000, 10},  // shared by carriers
      {0x7f000000, 8},   // loopback
      {0xa9fe0000, 16},  // link-local, with the metadata services of clouds
      {0xac100000, 12},  // private
      {0xc0a80000, 16},  // private
  };
  const uint32_t host = ntohl(address);
  for (const auto& range : ranges)
    if ((host ^ range.network) >> (32 - range.bits) == 0) return 1;
  return 0;
}

int dovrik_netpolicy_ipv6_is_private(const void* address) {
  in6_addr ip;
  memcpy(&ip, address, sizeof ip);
  static constexpr struct {
    uint8_t prefix[12];
    size_t size;
  } carriers[] = {
      {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff}, 12},  // mapped
      {{}, 12},                                          // compatible, with :: and ::1
      {{0, 0x64, 0xff, 0x9b}, 12},                       // NAT64
      {{0x20, 0x02}, 2},                                 // 6to4
  };
  for (const auto& carrier : carriers) {
    if (memcmp(ip.s6_addr, carrier.prefix, carrier.size) != 0) continue;
    uint32_t inside;
    memcpy(&inside, ip.s6_addr + carrier.size, sizeof inside);
    return dovrik_netpolicy_ipv4_is_private(inside);
  }
  return IN6_IS_ADDR_LINKLOCAL(&ip) || (ip.s6_addr[0] & 0xfe) == 0xfc;
}

int dovrik_netpolicy_address_is_private(const sockaddr* address) {
  if (address->sa_family == AF_INET)
    return dovrik_netpolicy_ipv4_is_private(
        reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
  return dovrik_netpolicy_ipv6_is_private(
      &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr);
}

int dovrik_netpolicy_host_is_private(const char* host) {
  if (!host || !*host) return 1;
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = AI_ADDRCONFIG;
  addrinfo* list = nullptr;
  if (dovrik_platform_resolve(host, nullptr, &hints, &list) != 0 || !list) return 1;
  // Keeps the head of the list for freeing, since the loop below advances `list` itself.
  const std::unique_ptr<addrinfo, decltype(&dovrik_platform_resolve_free)> owner(
      list, dovrik_platform_resolve_free);
  for (; list; list = list->ai_next)
    if (dovrik_netpolicy_address_is_private(list->ai_addr)) return 1;
  return 0;
}

bool dovrik_netpolicy_host_sounds_local(std::string_view host) {
  if (const auto address = dovrik_socket_address_t::parse(std::string(host).c_str(), 0))
    return dovrik_netpolicy_address_is_private(address->get());
  return host.find('.') == host.npos || host.ends_with(".localhost") || host.ends_with(".local") ||
         host.ends_with(".lan") || host.ends_with(".internal");
}

int dovrik_netpolicy_host_allowed(const char* host) {
  // Comes before the null check, so without a list even a null host is allowed.
  if (policy.allowlist.empty()) return 1;
  if (!host) return 0;
  for (const std::string_view pattern : dovrik_split_trimmed(policy.allowlist, ','))
    if (dovrik_fnmatch(std::string(pattern).c_str(), host, 0) == 0) return 1;
  return 0;
}
