// A template, then the columns of a job, with NUL between them. Whatever the values hold, the
// command ends at the depth of quotes at which it ends with harmless ones.
#include "fuzz.h"
#include "parallel/parallel_template.h"
#include "parallel/shell_writer.h"

static size_t depth_of(const std::string& command) {
  dovrik_shell_writer_t shell;
  shell.text(command);
  return shell.depth();
}

DOVRIK_FUZZ(input) {
  if (input.size() > 512) return;
  std::vector<std::string> parts(1);
  for (const char c : input) c ? parts.back().push_back(c) : void(parts.emplace_back());
  const std::string names[] = {"a", "b."};
  const auto pattern = dovrik_parallel_parse(parts[0], names);
  dovrik_parallel_job_t job = {1, 1, {parts.begin() + 1, parts.end()}, input.size() % 2 == 0};
  dovrik_parallel_job_t harmless = job;
  for (std::string& column : job.columns) column += " ";
  for (std::string& column : harmless.columns) column = "x ";
  std::string command, other;
  if (dovrik_parallel_expand(pattern, job, true, &command) != 0) return;
  // The changes may leave nothing of a value, and then the text around it joins.
  if (parts[0].find_first_of("./") == std::string::npos &&
      dovrik_parallel_expand(pattern, harmless, true, &other) == 0)
    dovrik_fuzz_require(depth_of(command) == depth_of(other));
}
