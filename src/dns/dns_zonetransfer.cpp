#include "dns/dns_zonetransfer.h"

#include <optional>

#include "base/io_interrupt.h"
#include "net/netpolicy.h"

namespace {

using serial_t = std::optional<uint32_t>;

serial_t serial_of(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr) {
  if (rr.type != DOVRIK_DNS_SOA) return {};
  dovrik_dns_reader_t in(msg, rr);
  in.name();
  in.name();
  const uint32_t serial = in.number(4);
  return in.ok() ? serial_t(serial) : serial_t();
}

// An incremental request tells the version that we have by an SOA record.
std::string build_request(uint16_t id, const std::string& zone, serial_t ours) {
  std::string query =
      dovrik_dns_build_query(id, 0, {zone, ours ? DOVRIK_DNS_IXFR : DOVRIK_DNS_AXFR});
  if (query.empty() || !ours) return query;
  query[9] = 1;  // authority records
  constexpr int to_the_question = 0xc000 | DOVRIK_DNS_HEADER_SIZE, two_root_names = 0;
  for (const int word :
       {to_the_question, int(DOVRIK_DNS_SOA), int(DOVRIK_DNS_IN), 0, 0, 22, two_root_names})
    dovrik_dns_append_number(&query, word, 2);
  for (const uint32_t word : {*ours, 0u, 0u, 0u, 0u}) dovrik_dns_append_number(&query, word, 4);
  return query;
}

// A transfer opens and closes with the zone's newest SOA record. A list of changes, which an older
// SOA in second place announces, has it once more: before the last additions.
class progress_t {
 public:
  explicit progress_t(serial_t ours) : ours_(ours) {}

  // False when the transfer does not open as one.
  bool add(serial_t serial) {
    if (++records_ == 1 && !serial) return false;
    if (records_ == 1) newest_ = *serial;
    if (records_ == 2 && ours_ && serial && serial != newest_) needed_ = 3;
    seen_ += serial == newest_;
    return true;
  }

  bool complete() const {
    const bool up_to_date = records_ == 1 && ours_ && int32_t(newest_ - *ours_) <= 0;
    return up_to_date || seen_ >= needed_;
  }

 private:
  const serial_t ours_;
  uint32_t newest_ = 0;
  size_t records_ = 0, seen_ = 0, needed_ = 2;
};

int dovrik_dns_zone_transfer(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                             const std::string& zone, serial_t ours,
                             const dovrik_dns_xfr_fn& deliver) {
  if (dovrik_netpolicy_network_blocked()) return DOVRIK_ERR_DNS_POLICY;
  const int id = dovrik_dns_query_id();
  if (id < 0) return id;
  const std::string request = build_request(id, zone, ours);
  if (request.empty()) return DOVRIK_ERR_DNS_FORMAT;
  dovrik_dns_stream_t stream;
  if (const int rc = stream.open(server, route, request)) return rc;
  for (progress_t progress(ours); !progress.complete();) {
    dovrik_dns_msg_t msg;
    if (dovrik_is_interrupted()) return DOVRIK_ERR_DNS_IO;
    if (const int rc = stream.receive(&msg))
      return rc == DOVRIK_ERR_DNS_TIMEOUT ? DOVRIK_ERR_DNS_TRUNCATED : rc;
    if (msg.id != id) continue;
    if (msg.rcode() != 0) return deliver(msg), DOVRIK_ERR_DNS_SERVER;
    for (const dovrik_dns_rr_t& rr : msg.answers)
      if (!progress.add(serial_of(msg, rr))) return DOVRIK_ERR_DNS_FORMAT;
    if (deliver(msg) != 0) return DOVRIK_ERR_DNS_IO;
    // Empty and foreign messages buy no time, or a server could hold us for ever.
    if (!msg.answers.empty()) stream.renew_timeout();
  }
  return 0;
}

}  // namespace

int dovrik_dns_axfr(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                    const std::string& zone, const dovrik_dns_xfr_fn& deliver) {
  return dovrik_dns_zone_transfer(server, route, zone, {}, deliver);
}

int dovrik_dns_ixfr(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                    const std::string& zone, uint32_t serial, const dovrik_dns_xfr_fn& deliver) {
  return dovrik_dns_zone_transfer(server, route, zone, serial, deliver);
}
