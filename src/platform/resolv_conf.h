// platform/resolv_conf.h — what the system's files say about host names: resolv.conf and hosts.
#pragma once

#include <string>
#include <vector>

#include "platform/socket_address.h"

struct dovrik_dns_resolv_conf_t {
  std::vector<dovrik_socket_address_t> servers;  // 1 to 8, with port 53
  std::vector<std::string> search;               // at most 6 domains
  int ndots = 1, timeout_ms = 5000, attempts = 1;
};

// Null means $DOVRIK_DNS_RESOLV_CONF, else /etc/resolv.conf. A file that can't be read is an empty
// one; without a server it is 127.0.0.1.
dovrik_dns_resolv_conf_t dovrik_dns_resolvconf_load(const char* path);

// The names to ask for, in order. A short name is meant to be completed, a final dot forbids it.
std::vector<std::string> dovrik_dns_search_names(const dovrik_dns_resolv_conf_t& conf,
                                                 const std::string& name);

// The addresses of a name in $DOVRIK_DNS_HOSTS, else /etc/hosts; their port is 0.
std::vector<dovrik_socket_address_t> dovrik_dns_hosts_find(const char* name);
