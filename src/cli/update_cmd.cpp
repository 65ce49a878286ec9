// dovrik update: asks, then lets cli/self_update.h replace the running executable.
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/version.h"
#include "cli/self_update.h"
#include "config/subcmd_row.h"
#include "platform/sysinfo.h"
#include "term/output.h"
#include "tools/tool_output.h"

namespace {

constexpr char help[] = R"(Usage: %s update [--ca-bundle FILE]
  Download and install the latest release.  Replaces the current
  binary in place (requires write permission on argv[0]).

  --ca-bundle FILE  Use FILE as the CA certificate bundle instead of
                    the system default.  Needed on systems whose CA
                    store is not at OpenSSL's default path.
)";

constexpr int unsupported = 2, internal = 70;

int fail(int code, const std::string& why) {
  dovrik_out_printf(stderr, "dovrik update: %s\n", why.c_str());
  return code;
}

// Where /proc is missing, as the shell would have found it.
std::string dovrik_cli_resolve_exe(const char* argv0) {
  char real[PATH_MAX];
  const bool found = realpath("/proc/self/exe", real) ||
                     realpath(dovrik_tools_find_program(argv0, getenv("PATH")).c_str(), real);
  return found ? real : "";
}

int update(const dovrik_subcmd_call_t& call) {
  if (!*DOVRIK_UPDATE_URL || !*DOVRIK_UPDATE_PUBLIC_KEY)
    return fail(internal,
                "this build knows no releases (CMake's DOVRIK_UPDATE_URL and "
                "DOVRIK_UPDATE_PUBLIC_KEY are not set)");
  char name[65];
  if (dovrik_platform_machine(name, sizeof name) < 0)
    return fail(internal, "cannot detect machine arch");
  const std::string machine = strcmp(name, "arm64") == 0 ? "aarch64" : name;
  if (machine != "x86_64" && machine != "aarch64")
    return fail(unsupported, "unsupported architecture: " + machine);
  const std::string path = dovrik_cli_resolve_exe(call.argv[0]);
  if (path.empty()) return fail(internal, "cannot resolve executable path");
  for (int i = 1; call.word(i + 1); i++)
    if (strcmp(call.word(i), "--ca-bundle") == 0) setenv("DOVRIK_CA_BUNDLE", call.word(++i), 1);

  const std::string url = DOVRIK_UPDATE_URL "-linux-" + machine;
  dovrik_out_printf(
      stdout, "Current version: " DOVRIK_VERSION "\nUpdate: %s\nInstall to: %s\nProceed? [y/N] ",
      url.c_str(), path.c_str());
  dovrik_out_flush(stdout);
  char answer[8];
  if (fgets(answer, sizeof answer, stdin) && (answer[0] == 'y' || answer[0] == 'Y'))
    return dovrik_cli_update_install(url, DOVRIK_UPDATE_PUBLIC_KEY, path);
  dovrik_out_puts(stdout, "Cancelled.\n");
  return 0;
}

}  // namespace

DOVRIK_SUBCMD(update) = {
    .name = "update", .help = help, .run = update, .takes_args = true, .own_options = true};
