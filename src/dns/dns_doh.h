// dns/dns_doh.h — DNS over HTTPS (RFC 8484), and the code that signs a message with TSIG.
#pragma once

#include <string>
#include <string_view>

// Posts a query over HTTP/1.1, which servers that speak only HTTP/2 (BIND) refuse; a URL without a
// path means "/dns-query". 0 with the reply on the wire; -1128 when the network is off; -1 for any
// other failure, a status but 200, a reply above `cap` bytes, or after 5 seconds. SIGPIPE must be
// ignored.
int dovrik_doh_query(const char* url, std::string_view query, size_t cap, std::string* reply);

// HMAC-SHA256. What is signed, and the record that carries it (RFC 8945), are the caller's.
std::string dovrik_dns_tsig_sign(std::string_view key, std::string_view data);
int dovrik_dns_tsig_verify(std::string_view key, std::string_view data,
                           std::string_view mac);  // 0, -1
