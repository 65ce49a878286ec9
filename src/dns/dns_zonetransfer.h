// dns/dns_zonetransfer.h — pulls a whole zone (AXFR, RFC 5936), or its changes since a serial
// number (IXFR, RFC 1995), from one server. Memory does not grow with the zone.
#pragma once

#include <functional>

#include "dns/dns_transport.h"

// Gets each message as it arrives, the one that refuses too; a result other than 0 ends the
// transfer.
using dovrik_dns_xfr_fn = std::function<int(const dovrik_dns_msg_t& msg)>;

// 0 only once the closing record has been delivered; -1137 when the transfer broke off before,
// -1139 when the server refuses, or another DOVRIK_ERR_DNS_ code. UDP routes mean TCP.
int dovrik_dns_axfr(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                    const std::string& zone, const dovrik_dns_xfr_fn& deliver);
int dovrik_dns_ixfr(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                    const std::string& zone, uint32_t serial, const dovrik_dns_xfr_fn& deliver);
