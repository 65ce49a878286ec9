#include "tools/permission/git_places.h"

#include <unistd.h>

#include <cstdlib>
#include <iterator>

#include "selftest/shell.h"
#include "selftest/tap.h"
#include "tools/permission/tool_paths.h"

namespace {

// A linked working tree "tree" of the repository "main".
constexpr const char* setup = R"sh(mkdir -p main/.git/hooks main/.git/worktrees/t tree &&
echo 'gitdir: ../main/.git/worktrees/t' > tree/.git &&
echo ../.. > main/.git/worktrees/t/commondir &&
ln -s ../../../tree/linked main/.git/hooks/pre-push &&
printf '[core]\n\thooksPath = . \n[Core] HOOKSPATH = "a #b" c ; comment\n' > .gitconfig &&
cat > main/.git/config <<'E'
# [core] hooksPath = commented
[user]
  name = "[core]"
  hooksPath = other
[includeIf "gitdir:x]y"]
  path = ../../tree/inc\
luded
E
printf '[include]\npath = included\n[core]\nhookspath=deep' > tree/included)sh";

constexpr struct {
  const char* path;
  bool runs;
} cases[] = {{"/linked", true},          {"/a #b c/pre-commit", true}, {"/included", true},
             {"/deep/pre-commit", true}, {"/commented/x", false},      {"/other/x", false},
             {"/main.c", false}};

}  // namespace

int test_git_places() {
  dovrik_test_plan(std::size(cases));
  int code;
  dovrik_test_shell(setup, &code);
  const bool ready = code == 0 && chdir("tree") == 0;
  dovrik_tools_project_forget();
  const std::string root = dovrik_tools_project_root();
  for (const auto& c : cases)
    dovrik_test_ok(ready && dovrik_tools_path_leads_to_running((root + c.path).c_str()) == c.runs,
                   c.path);
  dovrik_tools_project_forget();
  return dovrik_test_done();
}
