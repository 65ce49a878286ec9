/*
 * Tests parsing, host matching and validity on certificates that are built at run time. A table
 * pairs names with a host and the expected answer. After that a single certificate, `root`, is
 * parsed and its fields checked, and altered copies of it must be refused. Those parses all write
 * to the same `cert`, so each result has to be looked at before the next one.
 */
#include "crypto/cert/x509.h"

#include "crypto/cert/cert_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;
using namespace std::literals;

namespace {

// A null alt_names builds a certificate without the extension, and the host then serves as the
// test's title.
constexpr struct {
  std::string_view common_name;
  const char *alt_names, *host;
  bool matches;
} hosts[] = {
    {"a.test", nullptr, "A.Test", true},
    {"a.test\0.evil.test"sv, nullptr, "a.test", false},
    {"a.test", "IP:10.0.0.1", "a.test", true},
    {"a.test", "DNS:b.test", "a.test", false},
    {"a.test", "DER:300a8208612e746573740078", "a.test", false},  // with a NUL and more
    {"a.test", "DER:30028200", "", false},
    {"x", "DNS:b.test,DNS:*.a.test", "www.a.test", true},
    {"x", "DNS:*.a.test", ".a.test", false},
    {"x", "DNS:*.a.test", "x.y.a.test", false},
    {"x", "DNS:*.0.0.1", "10.0.0.1", false},
};

}  // namespace

int test_x509() {
  dovrik_test_plan(std::size(hosts) + 7);
  const dovrik_arena_scope_t arena;
  for (const auto& c : hosts) {
    peer_cert_t::extensions_t extensions;
    if (c.alt_names) extensions.emplace_back("subjectAltName", c.alt_names);
    const dovrik_x509_cert_t* cert = peer_cert_t(c.common_name, nullptr, extensions).parsed(arena);
    dovrik_test_ok(
        dovrik_x509_check_hostname(cert, c.host) == (c.matches ? 0 : DOVRIK_ERR_X509_HOSTNAME),
        c.alt_names ?: c.host);
  }

  // 40000 days are over 109 years. That puts notAfter beyond 2049, where GeneralizedTime takes
  // over, while notBefore is still a UTCTime.
  const peer_cert_t root("root", nullptr, {{"basicConstraints", "CA:true,pathlen:3"}}, 40000);
  dovrik_x509_cert_t cert;
  dovrik_test_ok(
      !dovrik_x509_parse_pem(root.pem(arena), arena, &cert) && cert.version == 2 &&
          cert.issuer_cn == "root"s && cert.bc_ca && cert.pathlen == 3 && cert.sig_hash == 1 &&
          !dovrik_x509_verify_self_signed(&cert) &&
          !dovrik_x509_check_validity(&cert, time(nullptr) + 39999 * 86400L) &&
          dovrik_x509_check_validity(&cert, time(nullptr) - 3 * 86400) == DOVRIK_ERR_X509_EXPIRED,
      "fields, signature, and times in both forms");

  const auto parse = [&](const bytes_t& der) {
    return dovrik_x509_parse_der(der.data(), der.size(), arena, &cert);
  };
  // Changes the byte at `offset` from the first place where the pattern occurs. The pattern has to
  // occur, or there is no byte to change.
  const auto changed = [&](const char* hex, int offset, uint8_t byte) {
    bytes_t der = root.der();
    std::ranges::search(der, unhex(hex)).begin()[offset] = byte;
    return parse(der);
  };
  // The validity holds 2 + 13 bytes of UTCTime and 2 + 15 of GeneralizedTime, together 32 or 0x20.
  // Offset 6 is the third digit, the first of the month.
  dovrik_test_ok(changed("3020 170d", 6, 'x') == DOVRIK_ERR_X509_PARSE, "an unreadable notBefore");
  // Only the first occurrence changes, the one among the signed bytes; the outer algorithm keeps
  // its 12 and the two differ.
  dovrik_test_ok(changed("f70d01010c", 4, 11) == DOVRIK_ERR_X509_PARSE, "two signature algorithms");
  dovrik_test_ok(parse(root.der() + bytes_t{0}) == DOVRIK_ERR_X509_PARSE, "a byte behind it");
  dovrik_test_ok(!peer_cert_t("x", nullptr, {is_ca, is_ca}).parsed(arena), "an extension twice");
  dovrik_test_ok(
      !peer_cert_t("x", nullptr, {{"basicConstraints", "DER:30060101ff0201ff"}}).parsed(arena),
      "a negative path length");
  bool holds = true;
  const bytes_t whole = root.der();
  for (size_t i = 0; i < whole.size(); i++) {
    bytes_t der = whole;
    // Flipping this bit changes the case of a letter, so many altered names still parse and only
    // the signature can give them away.
    der[i] ^= 0x20;
    // The signature is checked only after a successful parse, since a failed one leaves `cert`
    // half filled.
    holds &= parse(der) || dovrik_x509_verify_self_signed(&cert);
  }
  dovrik_test_ok(holds, "no byte can change unnoticed");
  return dovrik_test_done();
}
