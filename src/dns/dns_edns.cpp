/*
 * Writes the OPT record for outgoing queries and reads it back from parsed messages. Options are
 * collected first, since their total size is both limited and written ahead of them; the finished
 * record is then appended to a plain query. Reading takes the same fields apart again and walks
 * the options one by one.
 */
#include "dns/dns_edns.h"

#include <algorithm>

namespace {

enum { NSID = 3, CLIENT_SUBNET = 8, COOKIE = 10, PADDING = 12 };

// Counts the options with their 4-byte heads, but not the 11 bytes of the record before them.
constexpr size_t max_options = 512;
constexpr uint32_t do_flag = 0x8000;

void append_option(std::string* options, int code, std::string_view data) {
  dovrik_dns_append_number(options, code, 2);
  dovrik_dns_append_number(options, data.size(), 2);
  *options += data;
}

// Bits beyond the prefix would tell more than was meant, and servers refuse them.
std::string subnet_data(std::string_view address, size_t prefix) {
  // A prefix longer than the address is cut to its length, 32 or 128 bits.
  prefix = std::min(prefix, 8 * address.size());
  std::string data = {0, char(address.size() == 4 ? 1 : 2), char(prefix), 0};
  data += address.substr(0, (prefix + 7) / 8);
  // For a prefix of 20, three bytes are kept and the last is masked with 0xf0. A multiple of 8
  // must skip this, as the mask would come out as 0 and wipe a whole byte.
  if (prefix % 8) data.back() &= char(0xff00 >> prefix % 8);
  return data;
}

}  // namespace

std::string dovrik_dns_edns_build_opt(const dovrik_dns_edns_opts_t& opts) {
  std::string options;
  if (opts.nsid) append_option(&options, NSID, "");
  if (!opts.client_cookie.empty()) append_option(&options, COOKIE, opts.client_cookie);
  if (!opts.subnet.empty())
    append_option(&options, CLIENT_SUBNET, subnet_data(opts.subnet, opts.source_prefix));
  if (opts.padding) append_option(&options, PADDING, std::string(opts.padding, '\0'));
  if (options.size() > max_options) return "";
  std::string record(1, '\0');  // the root owns it; class and time to live have other meanings
  dovrik_dns_append_number(&record, DOVRIK_DNS_OPT, 2);
  dovrik_dns_append_number(&record, opts.udp_size ? opts.udp_size : 1232, 2);
  // From the top: a byte for the extended response code, left 0 in a query, a byte for the
  // version, and 16 bits of flags.
  dovrik_dns_append_number(&record, opts.version << 16 | (opts.do_bit ? do_flag : 0), 4);
  dovrik_dns_append_number(&record, options.size(), 2);
  return record + options;
}

std::string dovrik_dns_build_query_edns(uint16_t id, uint16_t flags,
                                        const dovrik_dns_question_t& question,
                                        const dovrik_dns_edns_opts_t& opts) {
  std::string query = dovrik_dns_build_query(id, flags, question);
  if (query.empty() || !opts.enabled) return query;
  const std::string record = dovrik_dns_edns_build_opt(opts);
  query[DOVRIK_DNS_HEADER_SIZE - 1] = 1;  // additional records
  // Options that are too long fail the whole query rather than being dropped silently.
  return record.empty() ? "" : query + record;
}

std::optional<dovrik_dns_edns_info_t> dovrik_dns_edns_parse_opt(const dovrik_dns_msg_t& msg) {
  const auto opt =
      std::find_if(msg.additional.begin(), msg.additional.end(),
                   [](const dovrik_dns_rr_t& rr) { return rr.type == DOVRIK_DNS_OPT; });
  if (opt == msg.additional.end()) return {};
  dovrik_dns_edns_info_t info = {opt->dns_class, uint8_t(opt->ttl >> 24), uint8_t(opt->ttl >> 16),
                                 (opt->ttl & do_flag) != 0};
  for (dovrik_dns_reader_t in(msg, *opt); in.left();) {
    const uint32_t code = in.number(2);
    const std::string_view data = in.bytes(in.number(2));
    // An option whose data is cut fails here, while those read before it stay. If a code is
    // repeated, the last one counts.
    if (in.ok() && code == NSID) info.nsid = data;
    if (in.ok() && code == COOKIE) info.cookie = data;
  }
  return info;
}
