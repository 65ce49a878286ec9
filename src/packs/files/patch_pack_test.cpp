#include <sys/resource.h>

#include <csignal>
#include <memory>

#include "packs/pack_testing.h"

namespace {

#define CONTEXT(text) \
  "apply_context_patch", R"({"patch":"*** Begin Patch\n)" text R"(\n*** End Patch"})"
// Adds no frame, as a unified diff has none; a quote or backslash in text must be escaped for
// JSON, so \\303 reaches the tool as \303.
#define UNIFIED(text) "apply_unified_diff", R"({"patch":")" text R"("})"

// The order of rows matters. The first makes f and the directory d, the second writes 1 to a and 2
// to b, and "a new file" makes the n that the next rows refuse to overwrite or rename to. A row
// that changes a, b, f or n can break checks further down, including the one after the table.
constexpr dovrik_pack_case_t cases[] = {
    {"operations build on each other", "printf 'a\nb\n' >f; chmod 750 f; echo old >gone",
     CONTEXT(R"(*** Update File: f\n@@\n-a\n+A\n*** Update File: ./f\n*** Move to: d/g\n-b\n+B\n)"
             R"(*** Delete File: gone\n*** Add File: f\n+1\n\n+2\n)"),
     "applied 4 file(s)",
     R"(is d/g 'A\nB\n' && test -x d/g && is f '1\n\n2\n' && ! test -x f && ! test -e gone)"},
    {"two moves to one name", "echo 1 >a; echo 2 >b",
     CONTEXT(R"(*** Update File: a\n*** Move to: c\n*** Update File: b\n*** Move to: c)"),
     "!move target exists: c", "test -e a && test -e b && ! test -e c"},
    {"a line without a mark", "", CONTEXT(R"(*** Add File: n\n+1\n2)"), "!line 4 is malformed",
     "! test -e n"},
    {"a wrong header", "", CONTEXT(R"(*** Create File: n\n+1\n*** Update File: a\n-1\n+x)"),
     "!line 2 is malformed: operations begin with '*** Add File: '", R"(is a '1\n')"},
    {"an operation behind the end", "",
     CONTEXT(R"(\n*** Delete File: b\n*** End Patch\n*** Delete File: a)"), "!line 5 is malformed",
     "test -e a && test -e b"},
    {"a deletion that moves", "", CONTEXT(R"(*** Delete File: a\n*** Move to: n)"),
     "!'*** Move to: ' belongs to an update", R"(is a '1\n')"},
    {"a failing hunk", "", CONTEXT(R"(*** Delete File: b\n*** Update File: a\n-1\n+x\n@@\n-1)"),
     "!hunk 2: 'context' not found", R"(is a '1\n' && test -e b)"},
    {"a file that can't be staged", "",
     CONTEXT(R"(*** Update File: a\n-1\n+x\n*** Add File: n\n+1\n*** Add File: n/m\n+2)"),
     "!can't both be files", R"(is a '1\n' && ! test -e n)"},
    {"a link goes, its target stays", "echo s >../out; ln -s ../out link",
     CONTEXT("*** Delete File: link"), "applied 1", "test -e ../out && ! test -L link"},
    {"the judged path is the one used", "", CONTEXT(R"(*** Add File: .env \n+1)"),
     "!permission denied"},
    {"a rule holds for where a file moves", "",
     CONTEXT(R"(*** Update File: a\n*** Move to: priv/a \r)"), "!permission denied"},
    {"but not for what a file says", "", CONTEXT(R"(*** Add File: t\n+*** Add File: priv/a)"),
     "applied 1"},
    {"no footer", "", "apply_context_patch", R"({"patch":"*** Begin Patch\n*** Delete File: a"})",
     "!footer", "test -e a"},

    {"a quoted name and a mode", "echo 1 >ä",
     UNIFIED(R"(diff --git x y\nold mode 100644\nnew mode 100755\n--- \"a/\\303\\244\"\n)"
             R"(+++ \"b/\\303\\244\"\n@@ -1 +1 @@\n-1\n+2\n)"),
     "mode line was not applied", R"(is ä '2\n')"},
    {"a deletion is stripped once", "echo 1 >x; echo 1 >d/x",
     UNIFIED(R"(--- a/d/x\n+++ /dev/null\n@@ -1 +0,0 @@\n-1\n)"), "deleted",
     "test -e x && ! test -e d/x"},
    {"a deletion is judged", "echo 1 >.env",
     UNIFIED(R"(--- a/.env\n+++ /dev/null\n@@ -1 +0,0 @@\n-1\n)"), "!permission denied"},
    {"so is a lone header", "", UNIFIED(R"(+++ b/.env\n@@ -1 +1 @@\n-1\n+2\n)"),
     "!permission denied"},
    {"a new file", "", UNIFIED(R"(--- /dev/null\n+++ b/n\n@@ -0,0 +1 @@\n+1\n)"), "successfully",
     R"(is n '1\n')"},
    {"but not over another", "", UNIFIED(R"(--- /dev/null\n+++ b/n\n@@ -0,0 +1 @@\n+2\n)"),
     "!target exists"},
    {"no hunks", "", UNIFIED(R"(--- a/n\n+++ b/n\n)"), "!no hunks"},
    {"a rename", "",
     UNIFIED(
         R"(diff --git a/x b/n\nrename from x\nrename to n\n--- a/x\n+++ b/n\n@@ -1 +1 @@\n-1\n+2\n)"),
     "!rename", R"(is n '1\n')"},
    {"a second section", "",
     UNIFIED(R"(diff --git a/e b/e\nnew file mode 100644\ndiff --git a/n b/n\n--- a/n\n+++ b/n\n)"
             R"(@@ -1 +1 @@\n-1\n+2\n)"),
     "!error -1023): it changes several files"},
    {"a hunk with two meanings", R"(printf '1\n2\n1\n' >two)",
     UNIFIED(R"(+++ b/two\n@@ -1 +1,2 @@\n 1\n+x\n)"),
     "!fits at line 1 and at the end of the file (line 3)", R"(is two '1\n2\n1\n')"},
    {"the second hunk fails", "", UNIFIED(R"(+++ b/f\n@@ -1 +1 @@\n-1\n+x\n@@ -3 +3 @@\n-9\n+y\n)"),
     "!hunk 2 failed", R"(is f '1\n\n2\n')"},
};

}  // namespace

int test_patch_pack() {
  // One result for each row and one for the full disk below.
  dovrik_test_plan(std::size(cases) + 1);
  dovrik_pack_project_t project;
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  // The project gets a bare pointer, so rules has to live until the last call.
  project.ctx.perm.session_rules = rules.get();
  dovrik_tools_perm_rule_add(rules.get(), "apply_context_patch", "priv/*",
                             DOVRIK_PERM_DECISION_DENY);
  project.run(cases);

  // The disk is full once a file has four bytes.
  rlimit limit, tight;
  getrlimit(RLIMIT_FSIZE, &limit);
  // Just the soft limit drops to 4 bytes. The hard limit stays, because a process without
  // privileges could not raise it again.
  tight = {4, limit.rlim_max};
  // By default this signal ends the process; ignored, it lets the write fail with EFBIG, which the
  // tool can report.
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &tight);
  // The new a takes 2 bytes and fits, while long needs 6 and fails. The failure thus comes in the
  // last operation, when a deletion and an update are already under way.
  const std::string answer = project.call(
      CONTEXT(R"(*** Delete File: b\n*** Update File: a\n-1\n+2\n*** Add File: long\n+12345)"));
  // Lifted before the shell and the test report run, as both may write more than 4 bytes and a
  // child process inherits the limit.
  setrlimit(RLIMIT_FSIZE, &limit);
  signal(SIGXFSZ, handler);
  // The grep also looks for leftovers with dovrik_ in their names, so a failed call has to remove
  // its temporary files too.
  dovrik_test_ok(
      answer.find("prepare failed") != answer.npos &&
          project.shell(R"(is a '1\n' && test -e b && ! ls -A | grep -e dovrik_ -e long)"),
      "a full disk leaves every file as it was");
  return dovrik_test_done();
}
