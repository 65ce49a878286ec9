// Nobody is asked about a call that can't succeed. The user here says no to everything.
#include <fcntl.h>

#include "packs/pack_testing.h"

namespace {

// Runs calls in ask mode with standard input at /dev/null, so that a question gets no consent. A
// call that is bound to fail must come back with its own cause, which shows that nobody was asked.
// The two that could succeed must end in "user denied", which shows that the question is still put
// when it makes sense.
constexpr struct {
  const char *tool, *arguments, *answer;
} calls[] = {
    {"edit_file", R"({"file_path":"f","old_string":"three","new_string":"x"})", "not found"},
    {"edit_file", R"({"file_path":"f","old_string":"o","new_string":"x"})", "2 times"},
    {"edit_file", R"({"file_path":"f","old_string":"one","new_string":"x"})", "user denied"},
    {"edit_file", R"({"file_path":"f.pem","old_string":"x","new_string":"y"})", "denied"},
    {"multi_edit", R"({"file_path":"f","edits":[{"old_string":"3","new_string":"x"}]})",
     "edits[0]"},
    {"edit_files", R"({"edits":[{"file_path":"f","old_string":"3","new_string":"x"}]})",
     "Nothing was written"},
    {"apply_unified_diff", R"({"patch":"--- a/f\n+++ b/f\n@@ -1 +1 @@\n-3\n+x\n"})", "hunk 1"},
    {"apply_context_patch",
     R"({"patch":"*** Begin Patch\n*** Update File: f\n@@\n-3\n+x\n*** End Patch"})", "f"},
    {"json_patch", R"({"path":"f","patch":[]})", "not valid JSON"},
    {"delete_file", R"({"file_path":"3"})", "stat failed"},
    {"delete_file", R"({"file_path":"f"})", "user denied"},
    {"move_file", R"({"source":"3","destination":"x"})", "source not found"},
    {"copy_file", R"({"source":"f","destination":"f.pem"})", "denied"},
    {"chmod", R"({"path":"3","mode":"600"})", "stat(3)"},
    {"symlink", R"({"target":"x","link_path":"f"})", "already exists"},
    {"build", "{}", "no build system"},
    {"run_tests", "{}", "no test framework"},
};

}  // namespace

int test_vain_question() {
  dovrik_test_plan(std::size(calls));
  // The cases depend on this content: "o" occurs once in each line, hence "2 times", and the text
  // is no JSON.
  dovrik_pack_project_t project("printf 'one\ntwo\n' >f; echo y >f.pem");
  project.ctx.perm.mode = DOVRIK_PERMISSION_MODE_ASK;
  project.ctx.interactive = 1;
  setenv("DOVRIK_NO_PICKER", "1", 1);
  const int input = dup(STDIN_FILENO), nobody = open("/dev/null", O_RDONLY);
  dup2(nobody, STDIN_FILENO);
  for (const auto& c : calls) {
    // The quiet scope ends with the lambda, so the message below is printed.
    const std::string answer = [&] {
      const dovrik_test_quiet_t quiet;
      return project.call(c.tool, c.arguments);
    }();
    // The last comparison keeps the expected "denied" for f.pem from being met by "user denied",
    // which would mean that a question was asked.
    const bool is_told = answer.starts_with('!') && answer.find(c.answer) != answer.npos &&
                         (answer.find("user denied") != answer.npos) ==
                             (std::string_view(c.answer) == "user denied");
    if (!is_told) fprintf(stderr, "%s\n", answer.c_str());
    dovrik_test_ok(is_told, (c.tool + std::string(" ") + c.arguments).c_str());
  }
  unsetenv("DOVRIK_NO_PICKER");
  // Later tests in this process get the real standard input back.
  dup2(input, STDIN_FILENO);
  close(input);
  close(nobody);
  return dovrik_test_done();
}
