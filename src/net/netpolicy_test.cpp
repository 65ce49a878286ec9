/*
 * Checks the policy with two tables, one of addresses and one of allowlists, followed by three
 * single checks. All of them work on the same process-wide policy, so each allowlist row sets it
 * anew and the last check leaves it open, without a cap and with local use off. The number of
 * checks is announced before the first one runs.
 */
#include "net/netpolicy.h"

#include <arpa/inet.h>

#include <iterator>
#include <string>

#include "selftest/tap.h"

int test_netpolicy() {
  static constexpr struct {
    const char* address;
    int is_private;
  } addresses[] = {
      {"0.0.0.0", 1},
      {"10.0.0.1", 1},
      {"127.0.0.1", 1},
      {"169.254.169.254", 1},
      {"172.16.0.1", 1},
      {"172.31.255.255", 1},
      {"172.32.0.1", 0},
      {"192.168.1.1", 1},
      {"192.169.0.1", 0},
      {"100.64.0.1", 1},
      {"100.128.0.1", 0},
      {"8.8.8.8", 0},
      {"::", 1},
      {"::1", 1},
      {"fd00::1", 1},
      {"fe80::1", 1},
      {"::ffff:127.0.0.1", 1},
      {"::ffff:8.8.8.8", 0},
      {"::10.0.0.1", 1},
      {"64:ff9b::169.254.169.254", 1},
      {"64:ff9b::8.8.8.8", 0},
      {"2002:7f00:1::808:808", 1},
      {"2002:808:808::7f00:1", 0},
      {"2001:4860:4860::8888", 0},
  };
  // The first pattern and its comma take 14 bytes; the second has 301 and is over the limit of 255
  // for one pattern. The rows below use the whole string, where the first pattern must survive,
  // and the string from byte 14 on, where nothing usable is left and every host must be refused.
  const std::string too_long = "*.example.org," + std::string(300, 'x') + "*";
  const struct {
    const char *allowlist, *host;
    int allowed;
  } lists[] = {
      {nullptr, "any.where", 1},
      {"", "any.where", 1},
      {"*.example.org, api.test", "a.b.example.org", 1},
      {"*.example.org, api.test", "api.test", 1},
      {"*.example.org, api.test", "example.org", 0},
      {"*.example.org, api.test", "api.test.evil.org", 0},
      {" , ", "any.where", 0},
      {too_long.c_str(), "a.example.org", 1},
      {too_long.c_str() + 14, "any.where", 0},
      {too_long.c_str(), "any.where", 0},
  };
  // The 3 stands for the single checks after the loops; it must change along with them.
  dovrik_test_plan(std::size(addresses) + std::size(lists) + 3);
  // Literals go through the resolver as names do. A failed lookup also counts as private, so it is
  // the rows expecting 0 that prove the address was really read.
  for (const auto& c : addresses)
    dovrik_test_ok(dovrik_netpolicy_host_is_private(c.address) == c.is_private, c.address);
  for (const auto& c : lists) {
    dovrik_netpolicy_set(false, c.allowlist, 0);
    dovrik_test_ok(dovrik_netpolicy_host_allowed(c.host) == c.allowed, c.host);
  }

  const std::string unresolvable(64, 'x');  // longer than a label may be: no server is asked
  dovrik_test_ok(dovrik_netpolicy_host_sounds_local("localhost") &&
                     dovrik_netpolicy_host_sounds_local("192.168.1.7") &&
                     dovrik_netpolicy_host_sounds_local("::1") &&
                     !dovrik_netpolicy_host_sounds_local("8.8.8.8") &&
                     !dovrik_netpolicy_host_sounds_local("api.example.org"),
                 "a name may say by itself that the host is near");
  dovrik_test_ok(dovrik_netpolicy_host_is_private("localhost") &&
                     dovrik_netpolicy_host_is_private(unresolvable.c_str()),
                 "names are private when their addresses are, or unknown");

  dovrik_netpolicy_set(true, nullptr, 42);
  dovrik_netpolicy_set_allow_local(true);
  // Read into a variable before the policy is reset, so that one check can cover both states.
  const bool set = dovrik_netpolicy_network_blocked() && dovrik_netpolicy_local_allowed() &&
                   dovrik_netpolicy_max_response_bytes() == 42;
  dovrik_netpolicy_set(false, nullptr, 0);
  dovrik_netpolicy_set_allow_local(false);
  dovrik_test_ok(set && !dovrik_netpolicy_network_blocked() && !dovrik_netpolicy_local_allowed() &&
                     dovrik_netpolicy_max_response_bytes() == 0,
                 "switches and limit");
  return dovrik_test_done();
}
