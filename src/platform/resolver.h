// platform/resolver.h — host names to addresses, without the C library's name service (which a
// static executable cannot load).
//
// Answers come from numeric addresses, the hosts file ($DOVRIK_DNS_HOSTS) and the name servers of
// resolv.conf ($DOVRIK_DNS_RESOLV_CONF, port $DOVRIK_DNS_PORT). Nothing is cached. Safe from any
// thread; waits end within 100 ms when the thread's interrupt flag is set.
#pragma once

struct addrinfo;

// getaddrinfo: the same arguments, results and EAI_ codes. `service` must be a port number; of the
// hints' flags only AI_PASSIVE counts. EAI_AGAIN also means interrupted. `*res` is null on failure,
// else a list for dovrik_platform_resolve_free.
int dovrik_platform_resolve(const char* node, const char* service, const addrinfo* hints,
                            addrinfo** res);
void dovrik_platform_resolve_free(addrinfo* list);
