// /selftest: the test suite, in a process of its own, for tests change HOME and the working folder.
#include <unistd.h>

#include <string>

#include "platform/program_run.h"
#include "shell/slash.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

int print_line(const char* line, size_t length, void*) {
  dovrik_out_printf(stdout, "%s\n", dovrik_text_filtered({line, length}, false).c_str());
  return 0;
}

int dovrik_slash_cmd_selftest(const char* args, void*) {
  dovrik_program_t selftest = {.words = {"/proc/self/exe", "selftest"}, .line_fn = print_line};
  if (*args) selftest.words.push_back(args);
  if (dovrik_program_run(selftest).started) return 0;
  dovrik_out_puts(stderr, "selftest: unavailable\n");
  return -1;
}

}  // namespace

DOVRIK_SLASH(selftest) = {.name = "selftest",
                          .synopsis = "[list|<name>]",
                          .description = "Run embedded test suite",
                          .handler = dovrik_slash_cmd_selftest};
