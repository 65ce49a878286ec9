/*
 * Runs real shell commands through dovrik_program_run and checks both ways of treating background
 * jobs: left running, then ended and named. The first test talks to its job through the files "go"
 * and "late" in the current directory.
 */
#include "platform/program_run.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/shim.h"
#include "selftest/tap.h"

namespace {

dovrik_program_result_t run(const char* command, bool ends_jobs) {
  return dovrik_program_run(
      {.words = {"/bin/sh", "-c", command}, .cap = 1 << 20, .ends_jobs = ends_jobs});
}

// Polls every 10 ms, up to 500 times, so it gives up after about 5 seconds.
bool appears(const char* path) {
  for (int i = 0; i < 500 && access(path, F_OK) != 0; i++) usleep(10'000);
  return access(path, F_OK) == 0;
}

}  // namespace

int test_program_run() {
  dovrik_test_plan(4);
  const auto left =
      run("{ while [ ! -e go ]; do sleep 0.01; done; echo late && touch late; } & echo out; exit 3",
          false);
  dovrik_test_ok(left.exit_code == 3 && left.output == "out\n", "a job does not hold the call up");
  dovrik_fd_t(open("go", O_WRONLY | O_CREAT, 0600));
  dovrik_test_ok(appears("late"), "it lives on and can still write");

  const auto ended = run("sleep 60 >/dev/null 2>&1 & sleep 61 & seq 100000", true);
  // seq 100000 prints 18 + 270 + 3,600 + 45,000 + 540,000 + 7 bytes, newlines included, which
  // stays below the cap of 1,048,576.
  dovrik_test_ok(ended.exit_code == 0 && ended.output.size() == 588'895,
                 "what the program itself wrote is complete");
  dovrik_test_ok(ended.ended_jobs.find("sleep 60 (PID ") != std::string::npos &&
                     ended.ended_jobs.find("sleep 61 (PID ") != std::string::npos,
                 "jobs that were ended are named");
  return dovrik_test_done();
}
