// serve beside nginx with four workers: small files on four kept connections, and one large file.
// needs: nginx-light wrk curl
#include <cstdio>
#include <fstream>

#include "bench.h"

namespace {

double number_from(const std::string& command) {
  dovrik_bench_shell("{ " + command + "; } > number");
  double number = 0;
  std::ifstream("number") >> number;
  return number;
}

double seconds_a_request(const std::string& url) {
  return 1 / number_from("wrk -t4 -c4 -d3 " + url + "/small | awk '/^Requests/ { print $2 }'");
}

// Of the server's processes, for four downloads.
double processor_seconds(const std::string& url, const std::string& pids) {
  const std::string ticks =
      "for p in " + pids +
      "; do cat /proc/$p/stat; done | awk '{ n += $14 + $15 } END { print n }'";
  const double before = number_from(ticks);
  dovrik_bench_shell("for i in 1 2 3 4; do curl -sf -o /dev/null " + url + "/large || exit; done");
  return (number_from(ticks) - before) / 100 / 4;
}

}  // namespace

DOVRIK_BENCH(serve) {
  dovrik_bench_shell(R"(
    head -c 1024 /dev/zero > small; truncate -s 1G large; cat large > /dev/null
    echo "user $(id -un); worker_processes 4; pid theirs; error_log log; events {} http { access_log off;
          sendfile on; keepalive_requests 1000000000; client_body_temp_path t; proxy_temp_path t;
          fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t;
          server { listen 127.0.0.1:18083; root .; } }" > conf
    /usr/sbin/nginx -p "$PWD" -c conf -e log
    dovrik serve --port 18082 > /dev/null & echo $! > ours; sleep 1)");
  const std::string ours = "http://127.0.0.1:18082", theirs = "http://127.0.0.1:18083";
  dovrik_bench_row("serve, a request for 1 KB", "nginx", seconds_a_request(ours),
                   seconds_a_request(theirs));
  dovrik_bench_row("serve, 1 GB", "nginx", processor_seconds(ours, "$(cat ours)"),
                   processor_seconds(theirs, "$(pgrep -P $(cat theirs))"));
  dovrik_bench_shell("kill $(cat ours theirs)");
}
