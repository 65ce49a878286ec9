/*
 * Compares the OPT record with exact bytes in both directions: a built query, the size limit of
 * the options, and a parsed reply with its listing.
 */
#include "dns/dns_edns.h"

#include "dns/dns_format.h"
#include "dns/dns_testing.h"
#include "selftest/tap.h"

using namespace std::literals;

int test_dns_edns() {
  dovrik_test_plan(4);
  const dovrik_dns_edns_opts_t opts = {.enabled = true,
                                       .do_bit = true,
                                       .nsid = true,
                                       .subnet = "\xc0\xa8\xff\xff",
                                       .source_prefix = 20};
  // The options take 0x0f bytes: 4 for the empty NSID and 11 for the subnet, whose 20-bit prefix
  // turns the third address byte from ff into f0.
  dovrik_test_ok(dovrik_dns_build_query_edns(0x1234, 0x0100, {"a"}, opts) ==
                     "\x12\x34\1\0\0\1\0\0\0\0\0\1\1a\0\0\1\0\1"
                     "\0\0\x29\4\xd0\0\0\x80\0\0\x0f\0\3\0\0\0\10\0\7\0\1\24\0\xc0\xa8\xf0"s,
                 "a query tells no bit of the address beyond the prefix");
  // Padding of 508 with its 4-byte head fills the 512 exactly, and the fixed 11 bytes make 523;
  // one more byte is too many.
  dovrik_test_ok(
      dovrik_dns_edns_build_opt({.padding = 508}).size() == 523 &&
          dovrik_dns_build_query_edns(1, 0, {"a"}, {.enabled = true, .padding = 509}).empty(),
      "options end at 512 bytes");

  const dovrik_dns_msg_t query = {{}, 1, 0, {{"a"}}, {}, {}, {}};
  dovrik_dns_msg_t msg;
  // The cookie claims 8 bytes but only one follows, though the record's own length of 11 is right.
  dovrik_dns_message_parse(
      dovrik_test_reply(query, 0, {}, {}, {"\0\0\x29\x10\0\0\0\x80\0\0\13\0\3\0\2ns\0\12\0\10x"s}),
      false, &msg);
  const auto info = dovrik_dns_edns_parse_opt(msg);
  dovrik_test_ok(info && info->nsid == "ns" && !info->cookie, "an option that is cut is left out");
  dovrik_test_ok(dovrik_dns_format_dig(msg, {.question = false, .stats = false})
                     .ends_with(";; OPT PSEUDOSECTION:\n;; EDNS: version: 0, flags: do; udp: 4096\n"
                                ";; NSID: 6e73\n;; QUESTION SECTION:\n"),
                 "the listing explains the record, and does not show it as one");
  return dovrik_test_done();
}
