// Comparing two files beside GNU diff: 100 changes in 100,000 lines, and 10,000 lines in another
// order. GNU diff's time includes the start of its process.
// needs: diffutils
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "base/arena.h"
#include "text/diff_format.h"

namespace {

class files_t {
 public:
  files_t(int lines, bool shuffled) {
    // The fixed seed gives both sides of a row the same files.
    std::mt19937 random(1);
    std::vector<std::string> all;
    // The numbers wrap around at 100003, a prime above the number of lines, so no two lines are
    // alike: i = 13 gives 102947 % 100003 = 2944.
    for (int i = 0; i < lines; i++)
      all.push_back("  value_" + std::to_string(i * 7919 % 100003) + " = compute(" +
                    std::string(random() % 30, 'x') + ");\n");
    write(old_path, all);
    if (shuffled) std::shuffle(all.begin(), all.end(), random);
    // Draws may hit the same line twice, so 100 is the upper limit of changed lines.
    for (int i = 0; !shuffled && i < 100; i++) all[random() % all.size()] = "changed\n";
    write(new_path, all);
  }
  ~files_t() {
    unlink(old_path);
    unlink(new_path);
  }

  char old_path[24] = "/tmp/diff-old-XXXXXX";
  char new_path[24] = "/tmp/diff-new-XXXXXX";

 private:
  static void write(char* path, const std::vector<std::string>& lines) {
    // mkstemp puts the final name into the member array, where the benchmark and the destructor
    // find it.
    FILE* file = fdopen(mkstemp(path), "w");
    for (const std::string& line : lines) fputs(line.c_str(), file);
    fclose(file);
  }
};

void gnu(benchmark::State& state, int lines, bool shuffled) {
  const files_t files(lines, shuffled);
  const std::string command =
      std::string("diff -u ") + files.old_path + " " + files.new_path + " >/dev/null";
  for (auto _ : state)
    if (system(command.c_str()) == 0) state.SkipWithError("diff found no change");
}

void dovrik(benchmark::State& state, int lines, bool shuffled) {
  const files_t files(lines, shuffled);
  for (auto _ : state) {
    const dovrik_arena_scope_t arena;
    // Three lines of context, as `diff -u` has by default.
    if (!dovrik_diff_files_unified(files.old_path, files.new_path, 3, arena))
      state.SkipWithError("no difference");
  }
}

// Real time is needed because GNU diff works in another process, whose processor time Google
// Benchmark would not count for this one. The reporter then takes the clock's time for both sides.
#define COMPARE(work, lines, shuffled)                                              \
  BENCHMARK_CAPTURE(gnu, , lines, shuffled)->Name(work "/GNU diff")->UseRealTime(); \
  BENCHMARK_CAPTURE(dovrik, , lines, shuffled)->Name(work "/dovrik")->UseRealTime()
COMPARE("diff, few changes", 100000, false);
COMPARE("diff, another order", 10000, true);

}  // namespace
