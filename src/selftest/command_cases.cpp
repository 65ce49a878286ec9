/*
 * Runs each case of a table as a shell script in a new folder and compares output and exit code,
 * and for our own command standard error too. A scratch folder holds links that put our program in
 * front of PATH under the command's names. The cases meant for the namesake then run again without
 * those links, and whether all of them hold makes one further result. That result is skipped if
 * there are no such cases or the namesake isn't installed.
 */
#include "selftest/command_cases.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <string>
#include <vector>

#include "platform/fileio.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

constexpr size_t side_by_side = 4;

// Shows any bytes on one line of TAP.
std::string visible(std::string_view bytes) {
  std::string text;
  // Cut at 600 bytes to keep the report short. Unsigned, so that a byte such as 0xe9 becomes \xe9
  // and not a sign-extended number.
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
    // On failure root_ stays empty, which start() and succeeds() check before they run anything.
    if (dovrik_test_mkdtemp(folder, sizeof folder, "command") != 0) return;
    root_ = folder;
    if (dovrik_test_bin_path(program, sizeof program) != 0 || !realpath(program, absolute)) return;
    // cp -P copies the link itself, so "theirs" offers dovrik but none of the command's names.
    succeeds("mkdir ours theirs && for n in dovrik " + names + "; do ln -s '" + absolute +
             "' ours/$n; done && cp -P ours/dovrik theirs");
  }
  ~stage_t() { dovrik_test_rm_rf(root_.c_str()); }

  const std::string& command() const { return command_; }

  bool has_peer() const {
    // -ef follows links and compares the files, so a command that is our own program under another
    // name is no peer.
    return succeeds("p=$(command -v " + command_ + ") && ! [ \"$p\" -ef ours/dovrik ]");
  }

  // Tells for each case whether it holds, and shows what happened when it doesn't. A few are under
  // way at once, since a sanitized program takes half a second to start and end.
  std::vector<bool> run(std::span<const command_case_t> cases, bool ours) {
    std::vector<run_t> runs;
    std::vector<bool> verdicts;
    for (size_t i = 0; i < cases.size(); i++) {
      // With ten cases, the first round starts 0 to 3; once case 0 is judged, the next starts case
      // 4. So at most four are unfinished, and verdicts keep the order of the cases.
      while (runs.size() < std::min(i + side_by_side, cases.size()))
        runs.push_back(start(cases[runs.size()], ours));
      verdicts.push_back(judge(cases[i], runs[i], ours));
    }
    return verdicts;
  }

 private:
  struct run_t {
    std::string folder;
    FILE* shell = nullptr;
  };

  run_t start(const command_case_t& c, bool ours) {
    if (root_.empty()) return {};
    // The count goes on from our pass to the namesake's, so that no folder is used twice.
    const std::string work = "run" + std::to_string(runs_++);
    dovrik_test_write_file(root_ + '/' + work + "/.input", c.input);
    // The shell opens .input and then removes it: the open descriptor still reads it, while the
    // case sees a folder without it. Standard error goes beside the folder for the same reason.
    const std::string line =
        "cd '" + root_ + "' && PATH=$PWD/" + (ours ? "ours" : "theirs") + ":$PATH && exec 2>" +
        work + ".error <" + work + "/.input && cd " + work +
        " && rm .input || exit 99\nexport LC_ALL=C TZ=UTC0; umask 022\n" + fixture_ + '\n' +
        (c.before ? c.before : "") + '\n' + command_ + ' ' + c.arguments;
    // The "e" closes the pipe in programs started later, so that shells running side by side don't
    // inherit each other's.
    return {root_ + '/' + work, popen(line.c_str(), "re")};
  }

  bool judge(const command_case_t& c, const run_t& run, bool ours) const {
    int code;
    const std::string output = dovrik_test_shell_finish(run.shell, &code);
    std::string error;
    dovrik_fileio_read_text((run.folder + ".error").c_str(), 1 << 20, &error);
    const bool error_fits = c.error ? error.find(c.error) != error.npos : error.empty();
    if (output == c.output && code == c.exit && (error_fits || !ours)) return true;
    printf("# %s %s %s\n#   expected exit %d, \"%s\"\n#   got exit %d, \"%s\", error \"%s\"\n",
           ours ? "our" : "the installed", command_.c_str(), visible(c.arguments).c_str(), c.exit,
           visible(c.output).c_str(), code, visible(output).c_str(), visible(error).c_str());
    return false;
  }

  bool succeeds(const std::string& line) const {
    // Stays 1 when there is no folder, which makes that a failure.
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
  const std::vector<bool> holds = stage.run(cases, true);
  for (size_t i = 0; i < cases.size(); i++)
    dovrik_test_ok(holds[i], (stage.command() + ' ' + visible(cases[i].arguments)).c_str());

  const std::string agreement = "the installed " + stage.command() + " agrees";
  std::vector<command_case_t> shared;
  std::copy_if(cases.begin(), cases.end(), std::back_inserter(shared),
               [](const command_case_t& c) { return c.peer; });
  if (shared.empty()) return dovrik_test_skip(agreement.c_str(), "no case is meant for it");
  if (!stage.has_peer()) return dovrik_test_skip(agreement.c_str(), "it is not installed");
  const std::vector<bool> agrees = stage.run(shared, false);
  dovrik_test_ok(std::count(agrees.begin(), agrees.end(), false) == 0, agreement.c_str());
}

int dovrik_test_command(const char* names, std::span<const command_case_t> cases,
                        const char* fixture) {
  // One more than the cases, for the namesake's agreement or its skip.
  dovrik_test_plan(static_cast<int>(cases.size()) + 1);
  dovrik_test_command_cases(names, cases, fixture);
  return dovrik_test_done();
}
