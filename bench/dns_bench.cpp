// dig beside its namesake, both against BIND on loopback: one query, and a zone of 500,000 records.
// needs: bind9 bind9-dnsutils
#include "bench.h"

DOVRIK_BENCH(dig) {
  // BIND runs in the background, and the script returns once its log says that it is running. If
  // that takes over 60 seconds, the last timeout fails and ends the program. The measurements have
  // to fit into the 120 seconds that the server is given.
  dovrik_bench_shell(R"(
    { echo '$TTL 60'; echo '@ SOA ns admin 1 1 1 1 1'; echo '@ NS ns'; echo 'ns A 127.0.0.1'
      seq -f 'host%.0f A 192.0.2.1' 500000; } > zone
    echo 'options { directory "."; pid-file none; session-keyfile none; recursion no; notify no;
            dnssec-validation no; listen-on port 18053 { 127.0.0.1; }; listen-on-v6 { none; }; };
          controls {}; zone "test" { type primary; file "zone"; };' > conf
    timeout 120 /usr/sbin/named -g -n1 -c "$PWD/conf" 2> log & echo $! > pid
    timeout 60 sh -c 'until grep -q " running$" log; do sleep 0.2; done')");
  const auto compare = [](const char* work, const std::string& words, int runs) {
    const std::string dig = "dig @127.0.0.1 -p 18053 " + words;
    // The clock's time is taken, so waiting for the server counts.
    dovrik_bench_commands(work, "BIND's dig", "dovrik " + dig, dig, {.runs = runs});
  };
  compare("dig, one query", "ns.test", 21);
  compare("dig, AXFR of 500,000 records", "test axfr", 3);
  // The pid is that of timeout, which passes the signal on to named.
  dovrik_bench_shell("kill $(cat pid)");
}
