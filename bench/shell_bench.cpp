// The conversation through a pseudo-terminal, beside bash; and `usage` beside jq.
// needs: jq
#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <string>
#include <vector>

#include "bench.h"
#include "net/loopback.h"

namespace {

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double median(std::vector<double> times) {
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

class terminal_t {
 public:
  explicit terminal_t(const std::string& command) {
    const winsize size = {50, 200, 0, 0};
    const std::string line = "export HOME=$PWD TERM=xterm LANG=C.UTF-8 PS1='❯ '; exec " + command;
    if ((child_ = forkpty(&fd_, nullptr, nullptr, &size)) == 0)
      _exit(execl("/bin/sh", "sh", "-c", line.c_str(), nullptr));
    fcntl(fd_, F_SETFL, O_NONBLOCK);
  }
  ~terminal_t() {
    kill(child_, SIGKILL);
    waitpid(child_, nullptr, 0);
    close(fd_);
  }

  // Seconds from the first key until `answer` is on the screen.
  double exchange(std::string_view keys, std::string_view answer) {
    const double start = now();
    for (std::string seen; seen.find(answer) == seen.npos;) {
      seen.erase(0, seen.size() - std::min(seen.size(), answer.size()));
      pollfd both = {fd_, static_cast<short>(keys.empty() ? POLLIN : POLLIN | POLLOUT), 0};
      if (poll(&both, 1, 60000) <= 0 || (both.revents & POLLHUP)) abort();
      if (both.revents & POLLOUT)
        keys.remove_prefix(std::max(0L, write(fd_, keys.data(), keys.size())));
      char block[65536];
      if (both.revents & POLLIN) seen.append(block, std::max(0L, read(fd_, block, sizeof block)));
    }
    return now() - start;
  }

 private:
  int fd_ = -1;
  pid_t child_;
};

struct times_t {
  std::vector<double> start, key, paste;
};

void measure(const std::string& command, const std::string& paste, times_t* times) {
  const double before = now();
  terminal_t terminal(command);
  terminal.exchange("", "❯");
  times->start.push_back(now() - before);
  terminal.exchange("%", "%");
  for (int i = 0; i < 100; i++) times->key.push_back(terminal.exchange("x", "x"));
  times->paste.push_back(terminal.exchange(paste, "END"));
}

}  // namespace

DOVRIK_BENCH(shell) {
  dovrik_bench_shell(R"(mkdir -p .local/share/dovrik/sessions
    seq -f 'a line that was typed before, number %g' 1000 | tee .bash_history >.local/share/dovrik/history
    for i in $(seq -f %016g 500); do echo '{"version":1}' >.local/share/dovrik/sessions/$i.jsonl; done)");
  const dovrik_loopback_t silent([](int fd) {
    for (char byte; read(fd, &byte, 1) > 0;) {
    }
  });
  std::string paste = "\33[200~";
  while (paste.size() < 1 << 20) paste += "a line of a long log that somebody wants explained\r";
  paste += "END\33[201~";
  times_t ours, theirs;
  for (int run = 0; run < 7; run++) {
    measure("dovrik --api-base http://127.0.0.1:" + std::to_string(silent.port()), paste, &ours);
    measure("bash --norc", paste, &theirs);
  }
  dovrik_bench_row("first prompt", "bash", median(ours.start), median(theirs.start));
  dovrik_bench_row("key to echo", "bash", median(ours.key), median(theirs.key));
  dovrik_bench_row("paste, 1 MB", "bash", median(ours.paste), median(theirs.paste));
}

DOVRIK_BENCH(shell_usage) {
  dovrik_bench_shell(R"(mkdir -p .local/share/dovrik/rollout
    ts=$(date -u +%FT%TZ)
    yes '{"ev":"api_request","ts":"'$ts'","model":"some-model","messages":12,"tools":40}
{"ev":"api_response","ts":"'$ts'","rc":0}
{"ev":"api_round","ts":"'$ts'","model":"some-model","in":12345,"out":678,"reasoning":0,"cached":9000}' |
      head -n 1140000 >.local/share/dovrik/rollout/0123456789abcdef.jsonl)");
  dovrik_bench_commands(
      "usage, 100 MB of logs", "jq", "HOME=$PWD dovrik usage",
      R"(jq -n 'reduce (inputs | select(.ev == "api_round")) as $e ({}; .[$e.model] += $e.in)' )"
      ".local/share/dovrik/rollout/*",
      {.runs = 3, .processor_time = true});
}
