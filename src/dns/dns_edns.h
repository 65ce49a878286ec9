// dns/dns_edns.h — EDNS(0): the OPT record, with which queries and replies say more than their
// header has room for (RFC 6891).
#pragma once

#include <optional>

#include "dns/dns_message.h"

struct dovrik_dns_edns_opts_t {
  bool enabled = false;
  uint16_t udp_size = 0;  // 0: 1232
  bool do_bit = false;    // DNSSEC records are welcome
  uint8_t version = 0;
  bool nsid = false;               // asks for the server's identity
  std::string client_cookie = {};  // 8 bytes, or none
  std::string subnet = {};         // the client's address: 4 or 16 bytes, or none
  uint8_t source_prefix = 0;       // how many of its bits are told
  uint16_t padding = 0;
};

struct dovrik_dns_edns_info_t {
  uint16_t udp_size;
  uint8_t ext_rcode, version;
  bool do_bit;
  std::optional<std::string> nsid = {}, cookie = {};
};

// "" when the options take more than 512 bytes.
std::string dovrik_dns_edns_build_opt(const dovrik_dns_edns_opts_t& opts);

// A query, with the record when it is enabled. "" when either can't be built.
std::string dovrik_dns_build_query_edns(uint16_t id, uint16_t flags,
                                        const dovrik_dns_question_t& question,
                                        const dovrik_dns_edns_opts_t& opts);

// The message's first OPT record, as far as it can be read.
std::optional<dovrik_dns_edns_info_t> dovrik_dns_edns_parse_opt(const dovrik_dns_msg_t& msg);
