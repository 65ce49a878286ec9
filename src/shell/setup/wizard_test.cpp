/*
 * Runs the program against scripted dialogues, each step naming a prompt to wait for and the keys
 * to send, and then reads the config file below HOME. The steps are chained with &&, so the first
 * one that fails skips the rest. The tests share that file and their order counts: test_second_run
 * starts from the key and the limit of 99000 that test_first_run stored.
 */
#include <csignal>

#include "config/config.h"
#include "platform/fileio.h"
#include "selftest/model_server.h"
#include "selftest/program.h"
#include "shell/setup/setup_presets.h"

namespace {

// The result of the read is not looked at. The text starts empty, and test_first_run takes empty
// text as the sign that nothing was saved.
std::string config_text() {
  std::string text;
  dovrik_fileio_read_text((std::string(getenv("HOME")) + "/.config/dovrik/config").c_str(), 1 << 20,
                          &text);
  return text;
}

bool has(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

bool decline_tool_server(dovrik_test_program_t& run) {
  return run.answer("MCP server now?", "n\r");
}

void test_first_run(const std::string& base) {
  dovrik_test_program_t refused("hello");
  dovrik_test_ok(refused.answer("Pick a provider", "\r") && refused.answer("Profile name", "\33") &&
                     refused.finish() == 1 && config_text().empty(),
                 "Esc cancels, and the prompt stays unanswered");

  dovrik_test_program_t run("hello");
  // The name "a b" must be refused, as the same prompt is expected again; the empty answer then
  // takes the default, "local". The 5 at the permission modes picks "plan".
  bool went = run.answer("Pick a provider", "7") && run.answer("Profile name [local]", "a b\r") &&
              run.answer("Profile name [local]", "\r") && run.answer("API base URL", base + "\r") &&
              run.answer("Credential source", "1") && run.answer("API key: ", "sesame\r") &&
              run.answer("Select a model", "\r") && run.answer("Max tokens", "99000\r") &&
              run.expect("Active provider") && decline_tool_server(run) &&
              run.answer("Select permission mode", "5") && run.answer("behavior (", "\r");
  // Read while the program may still be running, for what the provider step saved. The permission
  // mode is written after the last question, so the check below reads the file again once the
  // program has ended.
  const std::string stored = config_text();
  // The key has to reach the file but must not show up in the output.
  went = went && run.finish() == 0 && has(run.output, "the answer") && !has(run.output, "sesame");
  dovrik_test_ok(went && has(config_text(), "permission_mode = plan") &&
                     has(stored, "provider = local") &&
                     has(stored, "api_key = sesame\nmodel = scripted\n") &&
                     has(stored, "context_limit = 99000"),
                 "from an empty home to an answer");
}

void test_second_run() {
  // Takes in what is sent and never replies, which keeps the query waiting until SIGINT arrives.
  const dovrik_loopback_t silent([](int fd) {
    for (char byte; read(fd, &byte, 1) > 0;) {
    }
  });
  const std::string address = "http://127.0.0.1:" + std::to_string(silent.port());
  dovrik_test_program_t run("setup");
  const bool went = run.answer("Which provider?", "\r") &&
                    run.answer("API base URL", address + "\r") && run.answer("Credentials", "4") &&
                    run.expect("Querying") && kill(run.child, SIGINT) == 0 &&
                    run.expect("Cancelled.") && run.finish() == 0;
  dovrik_test_ok(went && has(config_text(), "sesame"), "Ctrl-C ends a query with nothing written");

  // The variables put a key and an approval into the environment. Neither may turn up in the file,
  // since the user did not enter them.
  dovrik_test_program_t edit("setup", "OPENAI_API_KEY=from-outside DOVRIK_YES=1");
  // The list opens on the row last edited, so "jjj" and "j" count from there: rows 0, 3 and 4.
  // Reordering the config keys means changing these keystrokes.
  const bool edited =
      edit.answer("Which provider?", "\r") && edit.answer("API base URL", "\r") &&
      edit.answer("Credentials", "4") && edit.answer("Select a model", "\r") &&
      edit.answer("Max tokens [99000]", "\r") && edit.expect("Updated") &&
      decline_tool_server(edit) && edit.answer("behavior (", "y\r") &&
      edit.answer("Done to save", "\r") && edit.answer("timeout_ms [", "1234\r") &&
      edit.answer("Done to save", "jjj\r") && edit.answer("context_bytes_per_token [", "5\r") &&
      edit.answer("Done to save", "j\r") && edit.answer("context_limit [99000]", "88000\r") &&
      edit.answer("Done to save", "q") && edit.finish() == 0;
  const std::string stored = config_text();
  dovrik_test_ok(edited && has(stored, "timeout_ms = 1234") && has(stored, "\napi_key =\n") &&
                     has(stored, "context_limit = 88000\n") &&
                     has(stored, "context_bytes_per_token = 5\n") && !has(stored, "99000") &&
                     !has(stored, "from-outside") && !has(stored, "\nauto_approve = true"),
                 "only what the user changed is saved");
}

}  // namespace

int test_wizard() {
  // One check here and two in each of the two tests.
  dovrik_test_plan(5);
  dovrik_provider_t p;
  dovrik_test_ok(dovrik_setup_provider_preset_apply("custom", &p) == -1 &&
                     dovrik_setup_provider_preset_apply("openai", &p) == 0 && !p.no_tls &&
                     p.caps.supports_json_mode == 1 && p.api_mode == -1 &&
                     dovrik_setup_provider_preset_apply("litellm", &p) == 0 && p.no_tls &&
                     !p.api_mode,
                 "presets");
  // Lives through both tests, as the second accepts the stored address with Enter and picks a
  // model from it again.
  const dovrik_model_server_t server(std::vector<dovrik_model_reply_t>{{.text = "the answer"}});
  test_first_run(server.base());
  test_second_run();
  return dovrik_test_done();
}
