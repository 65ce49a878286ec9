// dns/dns_message.h — DNS messages on the wire (RFC 1035), and the codes of the whole DNS library.
//
// A name is its labels with dots between them and none at the end; the root is ".". As in a zone
// file, a backslash stands before a dot or another mark inside a label, and before the three digits
// of a byte that does not print: no server can make a name pass for another or drive a terminal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum {
  DOVRIK_ERR_DNS_POLICY = -1128,     // the network, or a private address, is not allowed
  DOVRIK_ERR_DNS_IO = -1129,         // also: interrupted, or stopped by a callback
  DOVRIK_ERR_DNS_FORMAT = -1135,     // a name or message is malformed
  DOVRIK_ERR_DNS_NXDOMAIN = -1136,   // the name does not exist
  DOVRIK_ERR_DNS_TRUNCATED = -1137,  // a reply or transfer is incomplete
  DOVRIK_ERR_DNS_TIMEOUT = -1138,
  DOVRIK_ERR_DNS_SERVER = -1139,  // the server answered with another error
};

enum : uint16_t {
  DOVRIK_DNS_A = 1,
  DOVRIK_DNS_NS = 2,
  DOVRIK_DNS_SOA = 6,
  DOVRIK_DNS_PTR = 12,
  DOVRIK_DNS_AAAA = 28,
  DOVRIK_DNS_OPT = 41,
  DOVRIK_DNS_IXFR = 251,
  DOVRIK_DNS_AXFR = 252,
};
inline constexpr uint16_t DOVRIK_DNS_IN = 1;  // the class

enum : uint16_t {  // flags of the header
  DOVRIK_DNS_QR = 0x8000,
  DOVRIK_DNS_AA = 0x0400,
  DOVRIK_DNS_TC = 0x0200,
  DOVRIK_DNS_RD = 0x0100,
  DOVRIK_DNS_RA = 0x0080,
  DOVRIK_DNS_AD = 0x0020,
  DOVRIK_DNS_CD = 0x0010,
};

inline constexpr size_t DOVRIK_DNS_HEADER_SIZE = 12;

struct dovrik_dns_question_t {
  std::string name;
  uint16_t type = DOVRIK_DNS_A, dns_class = DOVRIK_DNS_IN;
};

struct dovrik_dns_rr_t : dovrik_dns_question_t {
  uint32_t ttl;
  size_t rdata;  // where in the message; names in it may point anywhere before
  uint16_t rdlength;
};

struct dovrik_dns_msg_t {
  std::string wire;
  uint16_t id = 0, flags = 0;
  std::vector<dovrik_dns_question_t> questions;
  std::vector<dovrik_dns_rr_t> answers, authority, additional;

  int rcode() const;  // with the upper bits that an OPT record carries
  std::string_view rdata(const dovrik_dns_rr_t& rr) const {
    return std::string_view(wire).substr(rr.rdata, rr.rdlength);
  }
};

// Takes the fields of a message, or of one record's data, in turn. Beyond the end, and from a
// malformed name on, all is zero or empty and ok() false.
class dovrik_dns_reader_t {
 public:
  explicit dovrik_dns_reader_t(std::string_view wire, size_t at = 0)
      : wire_(wire), at_(at), end_(wire.size()), ok_(at <= end_) {}
  dovrik_dns_reader_t(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr)
      : wire_(msg.wire), at_(rr.rdata), end_(rr.rdata + rr.rdlength) {}

  std::string_view bytes(size_t count);
  uint32_t number(size_t size);  // of 1, 2 or 4 bytes
  std::string name();

  size_t at() const { return at_; }
  size_t left() const { return ok_ ? end_ - at_ : 0; }
  bool ok() const { return ok_; }

 private:
  std::string_view wire_;
  size_t at_, end_;
  bool ok_ = true;
};

void dovrik_dns_append_number(std::string* wire, uint32_t value, size_t size);

// Appends `bytes` with a backslash before the `marks`, and as digits what does not print.
void dovrik_dns_append_escaped(std::string* text, std::string_view bytes, std::string_view marks);

// The name on the wire, with or without a final dot. "" for an empty or overlong label, a broken
// escape, or more than 255 bytes.
std::string dovrik_dns_name_encode(std::string_view name);

// 0 with the name at `at`, and in *next (may be null) the place behind it; or -1135. Follows at
// most 16 pointers.
int dovrik_dns_name_decode(std::string_view wire, size_t at, std::string* name, size_t* next);

// "" when the name can't be encoded.
std::string dovrik_dns_build_query(uint16_t id, uint16_t flags,
                                   const dovrik_dns_question_t& question);

// 0 or -1135. Neither the RCODE nor truncation is judged; bytes behind the last record are ignored.
int dovrik_dns_message_parse(std::string wire, bool allow_query, dovrik_dns_msg_t* out);
