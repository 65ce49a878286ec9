// dns/dns_format.h — DNS messages as text: the names of types and classes, records as in a zone
// file, and the listing of dig. All of it is printable ASCII, whatever the message holds.
#pragma once

#include "dns/dns_edns.h"
#include "dns/dns_message.h"

// What has no name is "TYPE999", "CLASS99", the bare number, or "UNKNOWN".
std::string dovrik_dns_type_name(uint16_t type);
std::string dovrik_dns_class_name(uint16_t dns_class);
std::string dovrik_dns_rcode_name(uint16_t rcode);
std::string dovrik_dns_opcode_name(uint16_t opcode);

// In any case, "TYPE999" too. 0 or -1.
int dovrik_dns_type_number(const char* text, uint16_t* out);
int dovrik_dns_class_number(const char* text, uint16_t* out);

// With `generic`, for types without a form of their own and for data that doesn't fit its form:
// "\# 2 0a ff" (RFC 3597).
std::string dovrik_dns_rdata_to_text(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr,
                                     bool generic);

// Owner, time to live, class, type and data, with a line end.
std::string dovrik_dns_rr_to_string(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr,
                                    bool generic, bool multiline);

struct dovrik_dns_display_t {
  bool comments = true, question = true, answer = true, authority = true, additional = true,
       stats = true;
  bool multiline = false, unknownformat = false, header_only = false;
  std::string server = {};  // "": not told
  int query_time_ms = -1;   // negative: not told
};

std::string dovrik_dns_format_dig(const dovrik_dns_msg_t& msg, const dovrik_dns_display_t& display);
std::string dovrik_dns_format_opt(const dovrik_dns_edns_info_t& info);

// The data of the answers alone, a line each.
std::string dovrik_dns_format_short(const dovrik_dns_msg_t& msg);
