// needs: ca-certificates
#include "crypto/cert/x509_chain.h"

#include "crypto/cert/cert_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

// Each row builds the chain leaf, lower, upper, root and varies only the extensions or lifetime of
// `upper`, so the expected code must come from that certificate.
int test_x509_chain() {
  const struct {
    const char* what;
    peer_cert_t::extensions_t upper;  // of the intermediate below the root
    int code, days = 1;
  } cases[] = {
      {"two intermediates",
       {{"basicConstraints", "CA:true,pathlen:1"}, {"keyUsage", "critical,keyCertSign"}},
       0},
      {"one too many", {{"basicConstraints", "CA:true,pathlen:0"}}, DOVRIK_ERR_CHAIN_PATHLEN},
      {"no basicConstraints", {}, DOVRIK_ERR_CHAIN_NOT_CA},
      {"no keyCertSign", {is_ca, {"keyUsage", "cRLSign"}}, DOVRIK_ERR_CHAIN_NOT_CA},
      {"name constraints",
       {is_ca, {"nameConstraints", "critical,permitted;DNS:b.test"}},
       DOVRIK_ERR_CHAIN_CRITICAL},
      {"expired", {is_ca}, DOVRIK_ERR_CHAIN_EXPIRED, -1},
  };
  dovrik_test_plan(std::size(cases) + 6);
  const dovrik_arena_scope_t arena;
  // Same name, different keys: the name alone can't tell them apart, only the signature can.
  const peer_cert_t root("root", nullptr), namesake("root", nullptr);
  std::string bundle;
  for (int i = 0; i < 70; i++) bundle += namesake.pem(arena);
  // The 70 namesakes stand before the true root. A chain with two intermediates then needs 2 + 71
  // = 73 signatures, still below the limit of 100. The cut block before the root shows that a
  // missing END line doesn't swallow what follows.
  dovrik_test_write_file("bundle", bundle + "-----BEGIN CERTIFICATE-----\ncut\n" + root.pem(arena));
  dovrik_x509_store_t store;
  dovrik_x509_store_init(&store, arena);
  dovrik_test_ok(dovrik_x509_store_load_file(&store, "bundle") == 71 &&
                     dovrik_x509_store_load_file(&store, "none") == -1,
                 "a long bundle with a damaged block");

  dovrik_x509_chain_result_t result;
  const auto verify = [&](const peer_cert_t& issuer, std::vector<const dovrik_x509_cert_t*> offered,
                          const char* host = "a.test") {
    // Each call makes a new leaf signed by `issuer`, and `now` 0 takes the present time.
    return dovrik_x509_verify_chain(peer_cert_t("a.test", &issuer).parsed(arena), offered.data(),
                                    int(offered.size()), &store, host, 0, &result);
  };
  for (const auto& c : cases) {
    const peer_cert_t upper("upper", &root, c.upper, c.days), lower("lower", &upper, {is_ca});
    // The null entry has to be skipped. For a path length of 1, `upper` has one intermediate below
    // it and passes; for 0 it fails. Depth 3 counts the steps to lower, upper and root.
    dovrik_test_ok(verify(lower, {upper.parsed(arena), nullptr, lower.parsed(arena)}) == c.code &&
                       result.verified == !c.code && result.depth == (c.code ? 0 : 3),
                   c.what);
  }
  // The second leaf fails against all 71 roots, few enough that the signature is reported and not
  // the limit.
  dovrik_test_ok(verify(root, {}, "b.test") == DOVRIK_ERR_X509_HOSTNAME &&
                     verify(peer_cert_t("root", nullptr), {}) == DOVRIK_ERR_X509_SIGNATURE,
                 "another host, another key");
  peer_cert_t one("one", nullptr, {is_ca}), two("two", &one, {is_ca});
  // The climb from `one` meets the same pointer as its own issuer and ends there.
  dovrik_test_ok(verify(one, {one.parsed(arena)}) == DOVRIK_ERR_CHAIN_NO_ISSUER,
                 "a root of the peer's own");
  // Now each of the two is issued by the other. Neither is its own issuer, so only the limit on
  // steps ends the way.
  one.sign(two);
  std::vector offered = {one.parsed(arena), two.parsed(arena)};
  dovrik_test_ok(verify(one, offered) == DOVRIK_ERR_CHAIN_TOO_LONG, "a loop");
  // Grows the list from 2 to 42, which gives 21 candidates at each step. Seven steps alone make
  // 1.8 billion ways, so the signature limit has to stop the search.
  for (int i = 0; i < 40; i++) offered.push_back(offered[i]);
  dovrik_test_ok(verify(one, offered) == DOVRIK_ERR_CHAIN_TOO_LONG, "a loop with billions of ways");

  // This file is the first path that load_system tries, so both calls must add the same number.
  if (const int roots = dovrik_x509_store_load_file(&store, "/etc/ssl/certs/ca-certificates.crt");
      roots > 0)
    dovrik_test_ok(dovrik_x509_store_load_system(&store) == roots, "the system's bundle");
  else
    dovrik_test_skip("the system's bundle", "ca-certificates is missing");
  return dovrik_test_done();
}
