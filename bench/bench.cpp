/*
 * Measurements reach the table in two ways. Google Benchmark's functions are run by main with a
 * reporter that pairs their times by name, while the registered ones run one after another, each
 * in a new temporary folder that main enters and later removes. A whole command is timed in a
 * child shell with its output drained through a pipe. Both ways end in the same row printer, and a
 * step that fails ends the program with its command or path on standard error.
 */
#include "bench.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <vector>

namespace {

// Registration happens while the static objects of other files are initialised, in no fixed order
// between files. A local static is built at the first call, so the list exists whoever comes
// first.
std::vector<std::pair<const char*, void (*)()>>& registered() {
  static std::vector<std::pair<const char*, void (*)()>> all;
  return all;
}

[[noreturn]] void fail(const std::string& what) {
  fprintf(stderr, "failed: %s\n", what.c_str());
  exit(1);
}

double seconds_of(const std::string& command, const dovrik_bench_options_t& options) {
  if (!options.before.empty()) dovrik_bench_shell(options.before);
  int ends[2];
  // dup2 gives the child a standard output without the close-on-exec flag, so the shell keeps that
  // copy and loses both original ends.
  if (pipe2(ends, O_CLOEXEC) != 0) fail("pipe");
  const auto start = std::chrono::steady_clock::now();
  const pid_t pid = fork();
  if (pid == 0) {
    dup2(ends[1], STDOUT_FILENO);
    execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    // Reached if execl fails. _exit leaves the stdio buffers copied from the parent unwritten.
    _exit(127);
  }
  // While the parent held a writing end itself, read would never report the end of the output. The
  // loop also has to come before wait4: a command that fills the pipe would otherwise block for
  // good.
  close(ends[1]);
  static char block[1 << 16];
  while (read(ends[0], block, sizeof block) > 0) continue;
  close(ends[0]);
  int status;
  rusage usage;
  if (pid < 0 || wait4(pid, &status, 0, &usage) != pid || !WIFEXITED(status) ||
      WEXITSTATUS(status) != options.exit_code)
    fail(command);
  // 1.25 s of user and 0.5 s of system time give 1 + 0 + 750000 / 1e6 = 1.75.
  if (options.processor_time)
    return usage.ru_utime.tv_sec + usage.ru_stime.tv_sec +
           (usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Sorts its own copy. Five times give index 2, the middle one; four give index 2 as well, the
// upper of the two middle ones. An empty list is not allowed.
double median(std::vector<double> times) {
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

std::string in_words(double seconds) {
  const auto [scale, unit] = seconds >= 1      ? std::pair(1.0, "s")
                             : seconds >= 1e-3 ? std::pair(1e3, "ms")
                             : seconds >= 1e-6 ? std::pair(1e6, "us")
                                               : std::pair(1e9, "ns");
  char text[32];
  // 0.0123 becomes "12.3 ms". The cap is for values such as 0.9996, whose 999.6 ms "%.3g" would
  // print as 1e+03.
  snprintf(text, sizeof text, "%.3g %s", std::min(seconds * scale, 999.0), unit);
  return text;
}

// Shows Google Benchmark's results as usual, and pairs them for the table.
class pairing_reporter_t : public benchmark::ConsoleReporter {
 public:
  pairing_reporter_t() : ConsoleReporter(OO_None) {}

  void ReportRuns(const std::vector<Run>& runs) override {
    ConsoleReporter::ReportRuns(runs);
    for (const Run& run : runs) {
      const std::string& name = run.run_name.function_name;
      const size_t slash = name.rfind('/');
      // Aggregates such as means are left out, as are failed runs and names without a peer part.
      if (slash == name.npos || run.error_occurred || run.run_type != Run::RT_Iteration) continue;
      std::string work = name.substr(0, slash);
      if (!run.run_name.args.empty()) work += ", " + run.run_name.args;
      // The time type is empty unless a benchmark asked for another clock, as UseRealTime does.
      const bool by_clock = !run.run_name.time_type.empty();
      times_[work][name.substr(slash + 1)] =
          (by_clock ? run.real_accumulated_time : run.cpu_accumulated_time) / run.iterations;
    }
  }

  void Finalize() override {
    for (auto& [work, times] : times_)
      if (const auto ours = times.extract("dovrik"))
        for (const auto& [peer, theirs] : times)
          dovrik_bench_row(work, peer, ours.mapped(), theirs);
  }

 private:
  std::map<std::string, std::map<std::string, double>> times_;
};

}  // namespace

// The result exists so that DOVRIK_BENCH can call this from an initialiser.
int dovrik_bench_register(const char* name, void (*run)()) {
  registered().emplace_back(name, run);
  return 0;
}

void dovrik_bench_shell(const std::string& command) {
  if (system(command.c_str()) != 0) fail(command);
}

void dovrik_bench_commands(const std::string& work, const std::string& peer,
                           const std::string& ours, const std::string& theirs,
                           const dovrik_bench_options_t& options) {
  std::vector<double> our_times, their_times;
  for (int run = 0; run < options.runs; run++) {
    our_times.push_back(seconds_of(ours, options));
    their_times.push_back(seconds_of(theirs, options));
  }
  dovrik_bench_row(work, peer, median(our_times), median(their_times));
}

void dovrik_bench_row(const std::string& work, const std::string& peer, double our_seconds,
                      double their_seconds) {
  char row[256];
  snprintf(row, sizeof row, "| %-44s | %-20s | %9s | %9s | %5.2f |\n", work.c_str(), peer.c_str(),
           in_words(our_seconds).c_str(), in_words(their_seconds).c_str(),
           our_seconds / their_seconds);
  fputs(row, stdout);
  fflush(stdout);
  const char* path = getenv("DOVRIK_BENCH_TABLE");
  if (!path) return;
  FILE* table = fopen(path, "ae");
  if (!table || fputs(row, table) < 0 || fclose(table) != 0) fail(path);
}

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  // What is left of the words names the DOVRIK_BENCH measurements that are wanted.
  const std::vector<std::string> wanted(argv + 1, argv + argc);
  pairing_reporter_t reporter;
  if (wanted.empty()) benchmark::RunSpecifiedBenchmarks(&reporter);
  for (const auto& [name, run] : registered()) {
    if (!wanted.empty() && std::find(wanted.begin(), wanted.end(), name) == wanted.end()) continue;
    // mkdtemp writes the final name over the X's, hence data().
    std::string folder = std::filesystem::temp_directory_path() / "dovrik-bench-XXXXXX";
    if (!mkdtemp(folder.data()) || chdir(folder.c_str()) != 0) fail(folder);
    run();
    // The folder has to be left before it is removed, or the next command would start in a
    // directory that is gone.
    if (chdir("/") != 0) fail("/");
    std::filesystem::remove_all(folder);
  }
}
