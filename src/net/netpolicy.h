// net/netpolicy.h — where the agent's own network tools may connect to.
//
// Set once at start-up, read from any thread. The policy only answers; its callers refuse. To be
// safe against names that change their address, let the connection ask (dovrik_http_guard_t).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

struct sockaddr;

// `allowlist` holds host patterns ("*.example.org, example.org"), separated by commas; NULL or
// empty allows every host. At most 1023 bytes are kept; a pattern that does not fit is dropped
// whole. max_response_bytes 0 means no cap.
void dovrik_netpolicy_set(bool no_network, const char* allowlist, size_t max_response_bytes);
void dovrik_netpolicy_set_allow_local(bool allow);

int dovrik_netpolicy_network_blocked();
int dovrik_netpolicy_local_allowed();
size_t dovrik_netpolicy_max_response_bytes();

// 1 for loopback, private, link-local and unspecified addresses. IPv4 in network byte order, IPv6
// as 16 bytes; an IPv4 address inside an IPv6 one (mapped, compatible, NAT64, 6to4) is judged by
// itself.
int dovrik_netpolicy_ipv4_is_private(uint32_t address);
int dovrik_netpolicy_ipv6_is_private(const void* address);
int dovrik_netpolicy_address_is_private(const sockaddr* address);  // of either family

// 1 when the literal or any address of the name is private, or when the name does not resolve.
int dovrik_netpolicy_host_is_private(const char* host);

// Does the name alone say that the host stands here or beside this one? Asks no name server.
bool dovrik_netpolicy_host_sounds_local(std::string_view host);

// 1 when the allowlist is empty or one of its patterns matches the whole host.
int dovrik_netpolicy_host_allowed(const char* host);
