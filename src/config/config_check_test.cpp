/*
 * Runs the configuration check on small files and compares its whole output. Each row gives a
 * file's text and the messages expected for it; the loop writes the text to "config", checks that
 * path, strips the path from the messages and joins them, one to a line. Since everything found is
 * compared, a row fails on a message too many as well as on a missing one. Faults in the project's
 * settings or the environment would end up in the same text, so the rows count on there being
 * none.
 */
#include "config/config_check.h"

#include <cstring>
#include <iterator>
#include <string>

#include "platform/fileio.h"
#include "selftest/tap.h"

// The file "config" is a relative path, so it lands in the working directory, and each row writes
// it anew.
int test_config_check() {
  static constexpr struct {
    // `found` holds the messages in the order they are returned, each ending in a newline; ""
    // expects silence. A message begins with ":" and the line number, because the path before it
    // is cut off. In the row about comments, "instructions = a # b" has no message, since only a
    // few names are doubted for a # in their value. Among the mistyped rules, "permision" with
    // deny is taken as a rule that holds, but with allow it is an unknown setting.
    const char *name, *text, *found;  // without the path
  } files[] = {
      {"what has a meaning where it stands",
       "sandbox = on\n[provider a]\nmodel = m\nsupports_tools = off\n# sandbox = on\n"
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
      {"a later line says something else",
       "sandbox = on\npermission_mode = ask\nmodel = m\n# === BEGIN auto-managed (dovrik)\n"
       "model = big-pickle\nsandbox = off\npermission_mode = ask\nmax_rounds = 100\n"
       "# === END auto-managed (dovrik)\nmax_rounds = 5\nmouse = yes\nmouse = no\n"
       "[provider a]\nmouse = yes\n",
       ":1: \"sandbox\" does nothing: a later line overrules it; move it between the managed block "
       "and the first section\n"
       ":11: \"mouse\" does nothing: a later line overrules it\n"
       ":14: \"mouse\" does nothing in [provider a]; move it between the managed block and the "
       "first section\n"},
      {"mistyped settings",
       "sandbox = yes\nmax_rounds = ten\nsanbox = on\napi_base http://x\nfolder = x\n"
       "OPENAI_BASE_URL = http://x\n",
       ":1: the value of \"sandbox\" does nothing: \"yes\"; it takes auto, on or off, and is off "
       "now\n"
       ":2: the value of \"max_rounds\" does nothing: \"ten\"; it takes a number from 0 to "
       "2147483647, and is 100 now\n"
       ":3: \"sanbox\" is no setting; did you mean \"sandbox\"?\n"
       ":4: \"api_base http://x\" lacks its \"=\" and does nothing\n"
       ":5: \"folder\" is no setting and does nothing\n"
       ":6: \"OPENAI_BASE_URL\" is no setting; the address of the model server is "
       "\"api_base\"\n"},
      {"other names for the address, and an address of something else",
       "https_proxy = http://x\n[provider a]\nurl = http://x\n",
       ":1: \"https_proxy\" is no setting and does nothing\n"
       ":3: \"url\" is no setting; the address of the model server is \"api_base\"\n"},
      {"a section that lacks its end", "[provider a\napi_base = http://x\n",
       ":1: \"[provider a\" lacks its \"]\" and does nothing\n"
       ":2: \"api_base\" does nothing in [provider a, which lacks its \"]\"\n"},
      {"comments behind a value",
       "max_rounds = 5\nmax_rounds = 7 # more\nmodel = m # small\ninstructions = a # b\n"
       "api_key = 'k'\n"
       "[provider a]\nmodel = m\t# small\napi_base = localhost:8080/v1\n",
       ":2: the value of \"max_rounds\" does nothing: \"7 # more\"; it takes a number from 0 to "
       "2147483647, and is 5 now\n"
       ":3: the value of \"model\" goes on to the end of its line; put the comment above it\n"
       ":5: the value of \"api_key\" is taken with its quotes; leave them out\n"
       ":7: the value of \"model\" goes on to the end of its line; put the comment above it\n"
       ":8: the value of \"api_base\" is no URL; it begins with http:// or https:// and holds no "
       "blanks\n"},
      {"mistyped sections",
       "[provder a]\nmodel = m\n[provider a]\nmodle = m\ninsecure = yes\napi_mode = x\n",
       ":1: [provder a] is no section that dovrik knows; there are [provider NAME] and "
       "[lsp.servers.NAME]\n"
       ":2: \"model\" does nothing in [provder a]\n"
       ":4: \"modle\" is no setting; did you mean \"model\"?\n"
       ":5: the value of \"insecure\" is not understood; it takes true or false\n"
       ":6: the value of \"api_mode\" is not understood; it takes chat or responses\n"},
      {"mistyped rules",
       "permission.bash.touch * = deny  # never\npermission.bash.rm *\n"
       "permision.bash.ls = deny\n#permission.bash.ls = deny\npermision.bash.ls = allow\n"
       "permission.bash.gate_timeout_ms = soon\n"
       "permission.bash.gate_timout_ms = 5\n",
       ":1: \"deny  # never\" is none of allow, ask, must_ask and deny: this rule asks each time, "
       "and refuses where nobody is asked\n"
       ":2: the \"=\" is missing: this rule asks each time, and refuses where nobody is asked\n"
       ":3: \"permision\" is taken for \"permission\": this rule holds\n"
       ":5: \"permision.bash.ls\" is no setting; did you mean \"permission.\"?\n"
       ":6: \"soon\" is no number of milliseconds\n"
       ":7: there is no such timer; this line does nothing\n"},
  };
  // One result is announced for each row, so the loop has to report exactly once a row.
  dovrik_test_plan(std::size(files));
  for (const auto& file : files) {
    // strlen leaves the ending null byte out of the file. Some rows also lack the last newline, as
    // the one with hook_stop does, which tests a final line without its end.
    dovrik_fileio_write_buf("config", file.text, strlen(file.text), false);
    std::string found;
    // Cuts by length, not by content: a message that doesn't begin with the path loses its first
    // six characters and then fails the comparison.
    for (const std::string& message : dovrik_config_check("config"))
      found += message.substr(strlen("config")) + "\n";
    // Text and order must both match exactly, so rewording a message in the check means changing
    // the rows that quote it.
    dovrik_test_ok(found == file.found, file.name);
  }
  return dovrik_test_done();
}
