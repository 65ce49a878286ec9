/*
 * Checks the DNS library against wire bytes written by hand. A table of record data is put into
 * replies, parsed and turned into text; names are encoded and decoded, bad ones included; and one
 * whole reply is cut at every length, then printed as a listing. The test functions share the
 * query at the top of a.test, whose place in the message the pointers in the table rely on.
 */
#include <iterator>

#include "dns/dns_format.h"
#include "dns/dns_testing.h"
#include "selftest/tap.h"

using namespace std::literals;

namespace {

const struct {
  uint16_t type;
  // Pointers count from the start of the message. The question's a.test lies behind the 12-byte
  // header, so \xc0\14, octal for 12, means a.test, and \xc0\16 skips the label "a" and means
  // test. Data that does not fit its type is expected in the \# form.
  std::string data, text;
  // Asks for the \# form even where the type has its own. Pointers are written out there: the MX
  // data grows from 4 bytes to 8.
  bool generic = false;
} records[] = {
    {1, "\1\2\3\4", "1.2.3.4"},
    {1, "\1\2\3\4\xff", "\\# 5 01 02 03 04 ff"},
    {28, std::string(15, '\0') + "\1", "::1"},
    {15, "\0\12\4mail\xc0\14"s, "10 mail.a.test."},
    {15, "\0\12\xc0\16"s, "\\# 8 00 0a 04 74 65 73 74 00", true},
    {2, "\0"s, "."},
    {5, "\5a.\33 b\0"s, "a\\.\\027\\032b."},
    {5, "\3abc", "\\# 4 03 61 62 63"},  // would end in the record after it
    {16, "\3a\"\\\0\2\n "s, "\"a\\\"\\\\\" \"\" \"\\010 \""},
    {16, "\2a", "\\# 2 02 61"},
    {35, "\0\1\0\2\1u\0\0\1x\0"s, "1 2 \"u\" \"\" \"\" x."},
    {43, "\1\0\10\2\xab\xcd"s, "256 8 2 AB CD"},
    {46, "\0\1\15\2\0\0\1\54\x6b\x57\xf8\xc7\xff\xff\xff\xff\xfb\x15\1a\0\1\2\3\4"s,
     "A 13 2 300 20270126013711 21060207062815 64277 a. AQIDBA=="},
    {47, "\1b\0\0\6\x40\1\0\0\0\3\1\1\x40"s, "b. A MX RRSIG NSEC CAA"},
    {47, "\1b\0\0\2\x40\0"s, "\\# 7 01 62 00 00 02 40 00"},  // a zero more than it needs
    {48, "\1\1\3\10"s, "\\# 4 01 01 03 08"},
    {48, "\1\1\3\10\1\2\3", "257 3 8 AQID"},
    {50, "\1\0\0\5\2\xaa\xbb\6foobar\0\1\x40"s, "1 0 5 AABB CPNMUOJ1E8 A"},
    {51, "\1\0\0\0\0"s, "1 0 0 -"},
    {257, "\0\5issueca"s, "0 issue \"ca\""},
    {65432, "", "\\# 0"},
    {16, "\xff" + std::string(255, '\1'),
     [] {
       // The longest string one length byte allows: 255 bytes, each shown as four characters.
       std::string text;
       for (int i = 0; i < 255; i++) text += "\\001";
       return '"' + text + '"';
     }()},
};

const dovrik_dns_msg_t query = {{}, 4660, 0, {{"a.test"}}, {}, {}, {}};

void test_records() {
  for (const auto& c : records) {
    dovrik_dns_msg_t msg;
    // A second record follows, so a decoder that overruns the data finds bytes there and has to
    // stop by the stated length.
    const std::string wire = dovrik_test_reply(
        query, 0, {dovrik_test_rr("a", c.type, c.data), dovrik_test_rr(".", 1, "")});
    dovrik_test_ok(dovrik_dns_message_parse(wire, false, &msg) == 0 &&
                       dovrik_dns_rdata_to_text(msg, msg.answers[0], c.generic) == c.text,
                   ("data of type " + dovrik_dns_type_name(c.type)).c_str());
  }
}

void test_names() {
  const std::string label(63, 'x');
  // An escaped dot stays inside its label and \000 becomes one zero byte, which makes a label of
  // three. The 63-byte label takes 65 with its length and the closing zero.
  dovrik_test_ok(dovrik_dns_name_encode("a\\.\\000.b.") == "\3a.\0\1b\0"s &&
                     dovrik_dns_name_encode(label).size() == 65,
                 "names are encoded, with their escapes");
  bool refused = true;
  // Four labels of 63 need 4 * 64 + 1 = 257 bytes, above the limit of 255 for a name.
  for (const std::string& name : {"a..b"s, ".a"s, "a\\"s, "\\256"s, "\\12"s, label + "x",
                                  label + "." + label + "." + label + "." + label})
    refused &= dovrik_dns_name_encode(name).empty();
  dovrik_test_ok(refused, "what is no name is not");
  std::string name;
  size_t next = 0;
  // Decoding starts at the pointer in bytes 5 and 6. `next` must be 7, just behind the pointer and
  // not behind the name it leads to.
  dovrik_test_ok(
      dovrik_dns_name_decode("\1a\1b\0\xc0\0"s, 5, &name, &next) == 0 && name == "a.b" && next == 7,
      "a pointer is followed");
  // `refused` is carried over from above, so a failure there fails this check too.
  for (const std::string& wire : {"\xc0\0"s, "\1a\xc0\0"s, "\xc0\2"s, "\xc0"s, "\x40"s, "\2a"s})
    refused &= dovrik_dns_name_decode(wire, 0, &name, nullptr) == DOVRIK_ERR_DNS_FORMAT;
  dovrik_test_ok(refused, "loops, and names that leave the message, are errors");
}

void test_messages() {
  const std::string wire =
      dovrik_test_reply(query, DOVRIK_DNS_RD | DOVRIK_DNS_RA,
                        {dovrik_test_rr("a.test", 1, "\1\2\3\4")}, {dovrik_test_soa(7)});
  dovrik_dns_msg_t msg;
  bool refused = dovrik_dns_message_parse(dovrik_dns_build_query(1, 0, {"a"}), false, &msg) != 0;
  for (size_t size = 0; size < wire.size(); size++)
    refused &= dovrik_dns_message_parse(wire.substr(0, size), false, &msg) != 0;
  dovrik_test_ok(refused, "neither a query nor any part of a reply is a reply");
  dovrik_dns_message_parse(wire, false, &msg);
  // The size adds up without compressed names: 12 for the header, 12 for the question, 22 for the
  // A record and 57 for the SOA make 103.
  dovrik_test_ok(
      dovrik_dns_format_dig(msg, {.server = "::1#53", .query_time_ms = 2}) ==
          ";; <<>> a.test. IN A\n;; global options: +cmd\n"
          ";; ->>HEADER<<- opcode: QUERY, status: NOERROR, id: 4660\n"
          ";; flags: qr rd ra; QUERY: 1, ANSWER: 1, AUTHORITY: 1, ADDITIONAL: 0\n"
          ";; QUESTION SECTION:\n;a.test.\t\tIN\tA\n\n"
          ";; ANSWER SECTION:\na.test.\t300\tIN\tA\t1.2.3.4\n\n"
          ";; AUTHORITY SECTION:\ntest.\t300\tIN\tSOA\tns.test. admin.test. 7 1 2 3 4\n\n"
          ";; Query time: 2 msec\n;; SERVER: ::1#53\n;; MSG SIZE  rcvd: 103\n",
      "the listing");
}

}  // namespace

int test_dnslib() {
  // One check for each row, four in test_names and two in test_messages. Change the number along
  // with them.
  dovrik_test_plan(std::size(records) + 6);
  test_records();
  test_names();
  test_messages();
  return dovrik_test_done();
}
