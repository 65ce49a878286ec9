#include "selftest/command_cases.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <string>

#include "platform/fileio.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

// Shows any bytes on one line of TAP.
std::string visible(std::string_view bytes) {
  std::string text;
  for (const unsigned char c : bytes.substr(0, 600)) {
    char code[8];
    snprintf(code, sizeof code, c == '\n' ? "\\n" : c < ' ' || c > '~' ? "\\x%02x" : "%c", c);
    text += code;
  }
  return text;
}

// A folder with our links in "ours", the program alone in "theirs", and a folder for each run.
class stage_t {
 public:
  stage_t(const std::string& names, const char* fixture)
      : command_(names.substr(0, names.find(' '))), fixture_(fixture ? fixture : "") {
    char folder[PATH_MAX], program[PATH_MAX], absolute[PATH_MAX];
    if (dovrik_test_mkdtemp(folder, sizeof folder, "command") != 0) return;
    root_ = folder;
    if (dovrik_test_bin_path(program, sizeof program) != 0 || !realpath(program, absolute)) return;
    succeeds("mkdir ours theirs && for n in dovrik " + names + "; do ln -s '" + absolute +
             "' ours/$n; done && cp -P ours/dovrik theirs");
  }
  ~stage_t() { dovrik_test_rm_rf(root_.c_str()); }

  const std::string& command() const { return command_; }

  bool has_peer() const {
    return succeeds("p=$(command -v " + command_ + ") && ! [ \"$p\" -ef ours/dovrik ]");
  }

  // Tells whether the case holds, and shows what happened when it doesn't.
  bool run(const command_case_t& c, bool ours) {
    if (root_.empty()) return false;
    const std::string work = "run" + std::to_string(runs_++);
    dovrik_test_write_file(root_ + '/' + work + "/.input", c.input);
    int code;
    const std::string output = dovrik_test_shell(
        "cd '" + root_ + "' && PATH=$PWD/" + (ours ? "ours" : "theirs") +
            ":$PATH && exec 2>error <" + work + "/.input && cd " + work +
            " && rm .input || exit 99\nexport LC_ALL=C TZ=UTC0; umask 022\n" + fixture_ + '\n' +
            (c.before ? c.before : "") + '\n' + command_ + ' ' + c.arguments,
        &code);
    std::string error;
    dovrik_fileio_read_text((root_ + "/error").c_str(), 1 << 20, &error);
    const bool error_fits = c.error ? error.find(c.error) != error.npos : error.empty();
    if (output == c.output && code == c.exit && (error_fits || !ours)) return true;
    printf("# %s %s %s\n#   expected exit %d, \"%s\"\n#   got exit %d, \"%s\", error \"%s\"\n",
           ours ? "our" : "the installed", command_.c_str(), visible(c.arguments).c_str(), c.exit,
           visible(c.output).c_str(), code, visible(output).c_str(), visible(error).c_str());
    return false;
  }

 private:
  bool succeeds(const std::string& line) const {
    int code = 1;
    if (!root_.empty()) dovrik_test_shell("cd '" + root_ + "' && " + line, &code);
    return code == 0;
  }

  std::string command_, fixture_, root_;
  int runs_ = 0;
};

}  // namespace

void dovrik_test_command_cases(const char* names, std::span<const command_case_t> cases,
                               const char* fixture) {
  stage_t stage(names, fixture);
  for (const command_case_t& c : cases)
    dovrik_test_ok(stage.run(c, true), (stage.command() + ' ' + visible(c.arguments)).c_str());

  const std::string agreement = "the installed " + stage.command() + " agrees";
  if (std::none_of(cases.begin(), cases.end(), [](const command_case_t& c) { return c.peer; }))
    return dovrik_test_skip(agreement.c_str(), "no case is meant for it");
  if (!stage.has_peer()) return dovrik_test_skip(agreement.c_str(), "it is not installed");
  bool agrees = true;
  for (const command_case_t& c : cases) agrees &= !c.peer || stage.run(c, false);
  dovrik_test_ok(agrees, agreement.c_str());
}

int dovrik_test_command(const char* names, std::span<const command_case_t> cases,
                        const char* fixture) {
  dovrik_test_plan(static_cast<int>(cases.size()) + 1);
  dovrik_test_command_cases(names, cases, fixture);
  return dovrik_test_done();
}
