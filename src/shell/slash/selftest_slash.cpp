// /selftest: the test suite, in a process of its own, for tests change HOME and the working folder.
#include <unistd.h>

#include <string>

#include "platform/process.h"
#include "shell/slash.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

int print_line(const char* line, size_t length, void*) {
  dovrik_out_printf(stdout, "%s\n", dovrik_text_filtered({line, length}, false).c_str());
  return 0;
}

int dovrik_slash_cmd_selftest(const char* args, void*) {
  std::string words[] = {"dovrik", "selftest", args};
  char* const argv[] = {words[0].data(), words[1].data(), *args ? words[2].data() : nullptr,
                        nullptr};
  const dovrik_proc_opts_t opts = {.stderr_mode = 1, .envp = nullptr, .cwd = nullptr};
  dovrik_proc_t* proc;
  if (dovrik_platform_proc_spawn_opts("/proc/self/exe", argv, false, &opts, &proc) != 0) {
    dovrik_out_puts(stderr, "selftest: unavailable\n");
    return -1;
  }
  const dovrik_proc_capture_opts_t capture = {0, 0, true, print_line, nullptr};
  size_t length;
  int code;
  dovrik_platform_proc_capture(proc, &capture, nullptr, &length, &code);
  return 0;
}

}  // namespace

DOVRIK_SLASH(selftest) = {.name = "selftest",
                          .synopsis = "[list|<name>]",
                          .description = "Run embedded test suite",
                          .handler = dovrik_slash_cmd_selftest};
