/*
 * Runs a program from a list of words, captures its output up to a cap and returns how it ended in
 * one struct. When the spawn fails, the result goes back with its defaults: status
 * DOVRIK_PROC_ERROR, exit_code -1 and no output.
 */
#include "platform/program_run.h"

#include <memory>

dovrik_program_result_t dovrik_program_run(const dovrik_program_t& program) {
  std::vector<char*> argv;
  // These pointers lead into program.words, so the strings must stay unchanged until the call is
  // over.
  for (const std::string& word : program.words) argv.push_back(const_cast<char*>(word.c_str()));
  argv.push_back(nullptr);
  // Left uninitialised on purpose; only the first `length` bytes are read below.
  const auto buffer = std::make_unique_for_overwrite<char[]>(program.cap);
  const dovrik_proc_opts_t spawn = {.stderr_mode = program.drops_errors ? 0 : 1,
                                    .envp = program.environment,
                                    .cwd = nullptr,
                                    .kept = program.kept};
  dovrik_program_result_t result;
  dovrik_proc_t* child = nullptr;
  result.started = dovrik_platform_proc_spawn_opts(argv[0], argv.data(), true, &spawn, &child) == 0;
  if (!result.started) return result;
  const dovrik_proc_capture_opts_t capture = {
      .cap = program.cap,
      .timeout_ms = program.timeout_ms,
      .check_interrupt = true,
      .line_fn = program.line_fn,
      .user = program.user,
      .grace_ms = 1000,
      .jobs = program.ends_jobs ? DOVRIK_PROC_JOBS_END : DOVRIK_PROC_JOBS_LIVE_ON,
      .ended_jobs = &result.ended_jobs};
  size_t length = 0;
  result.status =
      dovrik_platform_proc_capture(child, &capture, buffer.get(), &length, &result.exit_code);
  // A capped run still ended by itself, so its exit code counts.
  if (result.status != DOVRIK_PROC_OK && result.status != DOVRIK_PROC_CAPPED) result.exit_code = -1;
  result.output.assign(buffer.get(), length);
  return result;
}
