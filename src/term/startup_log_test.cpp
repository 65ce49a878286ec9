/*
 * Checks the log by pointing descriptor 1 at a temporary file during a flush and comparing the
 * bytes that arrive there.
 */
#include "term/startup_log.h"

#include <unistd.h>

#include <cstdio>
#include <string>

#include "selftest/tap.h"

namespace {

// What a flush prints.
std::string flushed() {
  FILE* file = tmpfile();
  // Text still buffered for standard output would otherwise land in the temporary file.
  fflush(stdout);
  const int saved = dup(STDOUT_FILENO);
  dup2(fileno(file), STDOUT_FILENO);
  dovrik_startup_log_flush();
  dup2(saved, STDOUT_FILENO);
  close(saved);
  std::string text(4096, 0);
  rewind(file);
  text.resize(fread(text.data(), 1, text.size(), file));
  fclose(file);
  return text;
}

}  // namespace

int test_startup_log() {
  dovrik_test_plan(2);
  dovrik_startup_log_append("first line");
  dovrik_startup_log_append(nullptr);
  dovrik_startup_log_append("");
  dovrik_startup_log_append("second line");
  const std::string text = flushed();
  dovrik_test_ok(text == "first line\n\nsecond line\n" && flushed().empty(),
                 "a flush prints each line once");

  // With its newline a line takes 1000 bytes. Two make 2000; the third would need 2000 + 999 + 2 =
  // 3001, over the limit of 2047.
  const std::string line(999, 'x');
  for (int i = 0; i < 3; i++) dovrik_startup_log_append(line.c_str());
  dovrik_test_ok(
      flushed() == line + "\n" + line + "\n... (startup log truncated)\n" && flushed().empty(),
      "lines that do not fit are told about");
  return dovrik_test_done();
}
