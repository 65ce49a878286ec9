#include "crypto/cert/asn1.h"

#include <cstring>
#include <string>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// The code of the getter for the element's type, or the value once the writer gave the same bytes.
std::string read_and_write(const bytes_t& der) {
  dovrik_asn1_reader_t r;
  dovrik_asn1_init(&r, der.data(), der.size());
  uint8_t out[64];
  char text[40] = "";
  size_t len = 0;
  int rc;
  if (int64_t number; der[0] == DOVRIK_ASN1_INTEGER) {
    if (!(rc = dovrik_asn1_get_integer(&r, &number))) {
      snprintf(text, sizeof text, "=%ld", number);
      len = dovrik_asn1_encode_integer(number, out, der.size());
    }
  } else if (der[0] == DOVRIK_ASN1_OID) {
    if (!(rc = dovrik_asn1_get_oid(&r, text, 24)))
      len = dovrik_asn1_encode_oid(text, out, der.size());
  } else if (tm t; !(rc = dovrik_asn1_get_time(&r, &t))) {
    strftime(text, sizeof text, "%F %T", &t);
    len = dovrik_asn1_encode_utc_time(&t, out, sizeof out)
              ?: dovrik_asn1_encode_generalized_time(&t, out, sizeof out);
  }
  return rc ? std::to_string(rc) : bytes_t(out, out + len) == der ? text : "written otherwise";
}

constexpr struct {
  const char *hex, *result, *text = "";
} cases[] = {
    {"02 01 00", "=0"},
    {"02 02 0080", "=128"},
    {"02 01 80", "=-128"},
    {"02 02 ff7f", "=-129"},
    {"02 08 8000000000000000", "=-9223372036854775808"},
    {"02 00", "-1065"},
    {"02 09 008000000000000000", "-1065"},
    {"02", "-1061"},
    {"02 02 00", "-1061"},
    {"02 84 ffffffff", "-1061"},
    {"02 80", "-1063"},
    {"02 81 01 00", "-1063"},
    {"02 82 00ff", "-1063"},
    {"02 82 01", "-1063"},
    {"1f 01 00", "-1063"},
    {"22 01 00", "-1062"},
    {"06 09 2a864886f70d01010b", "1.2.840.113549.1.1.11"},
    {"06 07 8837 8fffffff7f", "2.999.4294967295"},
    {"06 07 551d 9080808013", "-1063"},
    {"06 04 551d 8013", "-1063"},
    {"06 02 559d", "-1063"},
    {"06 0b 2a 8fffffff7f 8fffffff7f", "-1066"},
    {"17 0d", "2049-12-31 23:59:59", "491231235959Z"},
    {"17 0d", "1950-01-01 00:00:00", "500101000000Z"},
    {"18 0f", "2400-02-29 12:00:00", "24000229120000Z"},
    {"18 0f", "-1067", "21000229120000Z"},
    {"17 11", "-1067", "240101000000+0100"},
    {"17 0d", "-1067", "24010100000xZ"},
    {"17 0d", "-1067", "24x101000000Z"},
};

}  // namespace

int test_asn1() {
  dovrik_test_plan(std::size(cases) + 3);
  for (const auto& c : cases)
    dovrik_test_ok(
        read_and_write(unhex(c.hex) + bytes_t(c.text, c.text + strlen(c.text))) == c.result,
        *c.text ? c.text : c.hex);

  uint8_t inner[400], outer[400];
  const bytes_t noise = noise_t().bytes(300);
  size_t len = dovrik_asn1_encode_boolean(7, inner, 3);
  len += dovrik_asn1_encode_null(inner + len, 2);
  len += dovrik_asn1_encode_bit_string(noise.data(), 9, 7, inner + len, 5);
  len += dovrik_asn1_encode_tlv(DOVRIK_ASN1_IA5_STRING, "abc", 3, inner + len, 5);
  len += dovrik_asn1_encode_tlv(DOVRIK_ASN1_INTEGER, "\xFF\x00", 2, inner + len, 4);
  len += dovrik_asn1_encode_octet_string(noise.data(), 300, inner + len, 304);
  dovrik_test_ok(!dovrik_asn1_encode_sequence(inner, len, outer, len + 3) &&
                     dovrik_asn1_encode_sequence(inner, len, outer, len + 4) == 327 &&
                     equals(outer, unhex("30820143 0101ff 0500 030307")),
                 "writers need the room that they use, and no more");

  dovrik_asn1_reader_t r;
  dovrik_asn1_header_t h;
  dovrik_bn_t number;
  const uint8_t* bits;
  char text[4];
  int flag, unused;
  const auto passed = [&](int rc) { return rc == 0 && dovrik_asn1_skip(&r) == 0; };
  dovrik_test_ok(!dovrik_asn1_init(&r, outer, 327) && !dovrik_asn1_next(&r, &h) &&
                     !strcmp(dovrik_asn1_tag_name(h.tag), "SEQUENCE") && !dovrik_asn1_enter(&r) &&
                     dovrik_asn1_get_null(&r) == DOVRIK_ERR_ASN1_TAG &&
                     passed(dovrik_asn1_get_boolean(&r, &flag)) && flag == 1 &&
                     passed(dovrik_asn1_get_null(&r)) &&
                     passed(dovrik_asn1_get_bit_string(&r, &bits, &len, &unused)) && len == 2 &&
                     unused == 7 && passed(dovrik_asn1_get_ia5_string(&r, text, 4, &len)) &&
                     !strcmp(text, "abc") && passed(dovrik_asn1_get_integer_bignum(&r, &number)) &&
                     number.neg && number.limbs[0] == 256 &&
                     dovrik_asn1_get_octet_string(&r, inner, 299, &len) == DOVRIK_ERR_ASN1_LENGTH &&
                     len == 300 && passed(0) && dovrik_asn1_next(&r, &h) == 1 &&
                     !dovrik_asn1_leave(&r) && dovrik_asn1_pos(&r) == 327,
                 "the cursor walks what they wrote");

  bytes_t nested;
  for (int left = 32; left >= 0; left -= 2) nested = nested + bytes_t{0x30, uint8_t(left)};
  dovrik_asn1_init(&r, nested.data(), nested.size());
  int rc = 0;
  while (!rc) rc = dovrik_asn1_next(&r, &h) ?: dovrik_asn1_enter(&r);
  dovrik_test_ok(rc == DOVRIK_ERR_ASN1_DEPTH && r.depth == 16, "nesting has an end");
  return dovrik_test_done();
}
