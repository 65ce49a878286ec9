/*
 * Runs the wizards in pseudo-terminals, types the answers as a user would, and looks for the
 * result in mcp.json and on the screen. The three parts share that file: the last one edits the
 * github server that the second one adds, so their order matters.
 */
#include "shell/setup/mcp_wizard.h"

#include "platform/fileio.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "servers/mcp/mcp_config.h"

namespace {

// Waits for the question and then until the program reads keys, so that nothing is typed too
// early.
bool answer(dovrik_test_pty& terminal, const char* question, const std::string& keys) {
  if (!terminal.expect(question) || !terminal.reads_keys()) return false;
  terminal.type(keys.c_str());
  return true;
}

bool is_stored(const std::string& piece) {
  std::string text;
  dovrik_fileio_read_text(dovrik_mcp_config_path().c_str(), 1 << 20, &text);
  return text.find(piece) != text.npos;
}

// Turns the wizard's 0 or -1 into 0 or 1, which finish() gives back.
int add() {
  return -dovrik_setup_mcp_add(1, -1);
}

}  // namespace

int test_mcp_wizard() {
  dovrik_test_plan(3);
  dovrik_test_pty files(40, 100, add);
  // Two steps down pick the third preset. The empty parts of ",a,,b," must vanish, leaving "a" and
  // "b".
  dovrik_test_ok(answer(files, "Pick an MCP", "jj\r") && answer(files, "[filesystem]: ", "fs\r") &&
                     answer(files, "Root directory", "~/my $(files)\r") &&
                     answer(files, "[read_*,write_*,list_*]: ", ",a,,b,\r") &&
                     files.finish() == 0 &&
                     is_stored(R"(server-filesystem ~/'my $(files)'","include":["a","b"]})"),
                 "the typed argument is one word for the shell");
  dovrik_test_pty hub(40, 100, add);
  dovrik_test_ok(answer(hub, "Pick an MCP", "j\r") && answer(hub, "[github]: ", "\r") &&
                     answer(hub, "TOKEN: ", "s3cret\r") && answer(hub, "filter", "\r") &&
                     hub.finish() == 0 && hub.output.find("s3cret") == std::string::npos &&
                     is_stored(R"("get_*"],"env":{"GITHUB_PERSONAL_ACCESS_TOKEN":"s3cret"})"),
                 "a token is stored and never shown");
  // Long enough to show that a value is stored uncut. "zz" is looked for on the screen, since even
  // a small piece of it must not appear.
  const std::string value(900, 'z');
  dovrik_test_pty edit(40, 100, [] { return -dovrik_setup_mcp_edit("github", -1); });
  dovrik_test_ok(answer(edit, "server-github]: ", "\r") &&
                     answer(edit, "keep existing): ", "K=" + value + "\r") && edit.finish() == 0 &&
                     edit.output.find("zz") == std::string::npos &&
                     is_stored(R"("s3cret","K":")" + value + "\"}"),
                 "a further variable joins it, whole and unseen");
  return dovrik_test_done();
}
