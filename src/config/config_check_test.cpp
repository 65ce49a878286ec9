#include "config/config_check.h"

#include <cstring>
#include <iterator>
#include <string>

#include "platform/fileio.h"
#include "selftest/tap.h"

int test_config_check() {
  static constexpr struct {
    const char *name, *text, *found;  // without the path
  } files[] = {
      {"what has a meaning where it stands",
       "sandbox = on\n[provider a]\nmodel = m\nsupports_tools = off\nmy_note = x\n# sandbox = on\n"
       "permission.bash = ask\nmcp.server.x = y\n",
       ""},
      {"a plain key among those of a provider", "[provider a]\nmodel = m\n\n sandbox = on\n",
       ":4: \"sandbox\" does nothing in [provider a]; move it above the first section\n"},
      {"in a section of another kind", "[lsp.servers.x]\ncmd = x\nhook_stop = y",
       ":3: \"hook_stop\" does nothing in [lsp.servers.x]; move it above the first section\n"},
      {"the managed block belongs to no section",
       "[provider a]\n# === BEGIN auto-managed (dovrik)\nsandbox = on\n"
       "# === END auto-managed (dovrik)\nmouse = true\n",
       ":5: \"mouse\" does nothing in [provider a]; move it above the first section\n"},
  };
  dovrik_test_plan(std::size(files));
  for (const auto& file : files) {
    dovrik_fileio_write_buf("config", file.text, strlen(file.text), false);
    std::string found;
    for (const std::string& message : dovrik_config_check("config"))
      found += message.substr(strlen("config")) + "\n";
    dovrik_test_ok(found == file.found, file.name);
  }
  return dovrik_test_done();
}
