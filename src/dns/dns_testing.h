// dns/dns_testing.h — for self-tests: replies made by hand, and a server on 127.0.0.1 that sends
// them.
#pragma once

#include <memory>
#include <thread>
#include <vector>

#include "dns/dns_resolver.h"
#include "net/loopback.h"
#include "platform/shim.h"

using dovrik_test_records_t = std::vector<std::string>;

// Builds one record in wire form. Its names are written out in full, so it can stand anywhere in a
// message.
inline std::string dovrik_test_rr(std::string_view owner, uint16_t type, std::string_view data) {
  std::string rr = dovrik_dns_name_encode(owner);
  // All fields go out as 16-bit words: type, class IN, the ttl as two halves (0 and 300 make 300
  // seconds), and the data's length.
  for (const size_t word : {size_t(type), 1ul, 0ul, 300ul, data.size()})
    dovrik_dns_append_number(&rr, word, 2);
  return rr.append(data);
}

inline std::string dovrik_test_soa(uint32_t serial) {
  std::string data = dovrik_dns_name_encode("ns.test") + dovrik_dns_name_encode("admin.test");
  // The serial is followed by refresh, retry, expire and minimum, each of 32 bits.
  for (const uint32_t word : {serial, 1u, 2u, 3u, 4u}) dovrik_dns_append_number(&data, word, 4);
  return dovrik_test_rr("test", DOVRIK_DNS_SOA, data);
}

// The low four bits of flags are the RCODE, so 3 stands for a name that does not exist. The query
// must have a question, which the reply repeats.
inline std::string dovrik_test_reply(const dovrik_dns_msg_t& query, uint16_t flags,
                                     const dovrik_test_records_t& answers = {},
                                     const dovrik_test_records_t& authority = {},
                                     const dovrik_test_records_t& additional = {}) {
  std::string wire = dovrik_dns_build_query(query.id, flags | DOVRIK_DNS_QR, query.questions[0]);
  // dovrik_dns_build_query clears the RCODE, so it is put into the last flag byte here.
  wire[3] |= flags & 15;
  // Bytes 7, 9 and 11 are the low bytes of the three record counts; a section can thus hold up to
  // 255 records.
  for (size_t count = 7; const auto* records : {&answers, &authority, &additional}) {
    wire[count] = char(records->size());
    count += 2;
    for (const std::string& record : *records) wire += record;
  }
  return wire;
}

// Serves one script over UDP and TCP on the same port. Datagrams are answered on thread_, so
// whatever the script shares with the test must bear use from another thread.
class dovrik_test_dns_server_t {
 public:
  // The messages to send for a query. Over TCP one that is "cut" is announced, but never comes.
  using script_t = std::function<std::vector<std::string>(const dovrik_dns_msg_t& query, bool tcp)>;

  explicit dovrik_test_dns_server_t(script_t script) : script_(std::move(script)) {
    // The TCP listener brings the port and UDP must then get the same one; if it is taken, both
    // start over with a new listener.
    do {
      tcp_ = std::make_unique<dovrik_loopback_t>([this](int fd) { serve_stream(fd); });
      udp_.reset(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    } while (bind(udp_.get(), address().get(), address().size()) != 0);
    // Started last, since the thread uses the bound socket at once.
    thread_ = std::thread([this] { serve_datagrams(); });
  }
  ~dovrik_test_dns_server_t() {
    // Wakes the thread from recvfrom, which then returns nothing and ends the loop; without this,
    // join would wait forever.
    shutdown(udp_.get(), SHUT_RDWR);
    thread_.join();
  }

  dovrik_socket_address_t address() const {
    return *dovrik_socket_address_t::parse("127.0.0.1", tcp_->port());
  }

 private:
  std::vector<std::string> replies(std::string_view wire, bool tcp) const {
    dovrik_dns_msg_t query;
    // What can't be parsed gets no reply, so the script sees well-formed messages alone.
    if (dovrik_dns_message_parse(std::string(wire), true, &query) != 0) return {};
    return script_(query, tcp);
  }

  void serve_stream(int fd) const {
    char bytes[1024];
    // The whole query is expected in one read; its two length bytes are skipped.
    const ssize_t n = recv(fd, bytes, sizeof bytes, 0);
    if (n < 2) return;
    for (const std::string& reply : replies({bytes + 2, size_t(n) - 2}, true)) {
      std::string length;
      // Announces 100 bytes for "cut" but sends three, so the client sees the stream end too
      // early.
      dovrik_dns_append_number(&length, reply == "cut" ? 100 : reply.size(), 2);
      dovrik_loopback_send(fd, length + reply);
    }
  }

  void serve_datagrams() const {
    for (char bytes[1024];;) {
      sockaddr_in peer;
      socklen_t size = sizeof peer;
      auto* from = reinterpret_cast<sockaddr*>(&peer);
      const ssize_t n = recvfrom(udp_.get(), bytes, sizeof bytes, 0, from, &size);
      if (n <= 0) return;
      for (const std::string& reply : replies({bytes, size_t(n)}, false))
        sendto(udp_.get(), reply.data(), reply.size(), 0, from, size);
    }
  }

  // Declared first and so destroyed last: the TCP handler may call it until tcp_ is gone.
  const script_t script_;
  std::unique_ptr<dovrik_loopback_t> tcp_;
  dovrik_fd_t udp_;
  std::thread thread_;
};
