/*
 * Checks which commands a fixed set of rules allows, leaves undecided or denies. They go one by
 * one to decide, which builds the same rules anew and asks a dovrik_rule_book_t. The answers also
 * depend on the disk: test_command_reach first writes aliases and folders, then moves into
 * project, since relative paths and `cd` targets are judged from there.
 */
#include "tools/permission/command_reach.h"

#include <unistd.h>

#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include "platform/fileio.h"
#include "selftest/tap.h"
#include "tools/permission/rule_book.h"
#include "tools/permission/tool_paths.h"

namespace {

// Who has allowed these patterns is not asked about the first kind.
constexpr const char* allowed[] = {"git *",   "git clone *", "git log --output=../x *",
                                   "find *",  "tar *",       "sort *",
                                   "rsync *", "xargs *",     "grep *",
                                   "rg *",    "cd *",        "env *",
                                   "sed *"};

// A longer pattern may be what lets a command through: in `git log --output=../x HEAD` the word to
// spell out ends after 21 characters, past the 4 that `git *` covers, but the pattern with
// --output covers it. `git last` goes through two aliases, last to `lg -1` and lg to log. In the
// row with `1i\`, judge_sed joins both -e parts with a newline, so `e x` is text to insert, not a
// command.
constexpr const char* runs[] = {
    "git status",
    "git add -A .",
    "git add *.c \"$f\"",
    "git commit -am \"$message\"",
    "git log --oneline -20 main..HEAD",
    "git log -p -- $f",
    "git diff HEAD~1 -- \"$f\"",
    "git diff \"HEAD~$n\" src/*.c src/{a,b}.c",
    "git diff @{u}..HEAD",
    "git stash; git stash pop",
    "git push -u origin HEAD; git push ../elsewhere main",
    "git remote add up ../elsewhere",
    "git checkout -b next",
    "git rebase main",
    "git rebase -s ours main",
    "git grep -nw foo",
    "git -C src --no-pager -c color.ui=never -c core.pager=cat -c user.name='A B' show",
    "cd src && git commit -m x; cd .. && git add .",
    "(cd ../elsewhere; git log) && git commit -m x",
    "git -C ../elsewhere status",
    "git config user.name; git config --global --get user.name",
    "git config user.name me; git config --local merge.conflictStyle diff3",
    "git config --unset user.name",
    "git config core.pager --get; git config -f .gitmodules --get-regexp path; git config -l",
    "git init -b main",
    "git submodule update --init",
    "git worktree list",
    "git clone https://host/x ../x",
    "git clone -q --depth 1 -b main git@host:me/x.git lib/x",
    "git mv src/*.c \"$f\" lib",
    "git log --output=../x HEAD",
    // The user's aliases.
    "git st",
    "git lg -5",
    "git last",
    // Others.
    "find src -name '*.c' -newer \"$f\"",
    "tar czf a.tgz *",
    "tar -I 'zstd -T0' -xf \"$f\"",
    "tar cfI out zstd a",
    "sort -k2 -t, \"$f\"",
    "sort -o a a; git archive -o x.tar HEAD; git diff --output=p main",
    "rsync -avze 'ssh -p 2222 -i ~/.ssh/key' a host:b",
    "sed -n \"$N,${M}p\" a; sed -i.bak -e \"s/$x/e/g\" -e '/x/Id' a; sed -E 's/(a|b)+/\\1/' a",
    "sed -e '1i\\' -e 'e x' a; sed 's/a/b/w out' a; sed -n '/a/w /dev/stdout' a",
    "git ls-files | xargs grep -l foo",
    "git ls-files -m | xargs git add",
};

// No rule may decide these, even where `git *` matches. A `cd` to a folder that does not exist
// keeps the old folder beside the new: after `cd nowhere` both . and ./nowhere are possible, so
// `cd poser` can still land in ./poser. With n1 to n3 the set grows from 1 to 2, 4 and 8; at that
// limit `cd n4` turns each entry into "", meaning anywhere, which no pattern can cover. In `git
// log -S -- --output=../R` the `--` is the value of -S, so options go on after it.
constexpr const char* asks[] = {
    "git ${Z:--c} 'alias.x=!touch X' x",
    "git {-c,alias.x=!touch\\ X} x",
    "git $verb",
    "git grep ${Z:--Osh} a",
    "git grep a *",
    "git log ${Z:---output=R}",
    "git log -S -- --output=../R",
    "git log --author -- \"$x\"",
    "git log --outp ../x",
    "git --shallow-file status -c 'alias.x=!touch X' x",
    "git --git-dir=ev status",
    "git --work-tree=.. clean -fd",
    "git --exec-path=. status",
    "git -c rebase.instructionFormat='%s%nexec touch X' rebase -f HEAD~1",
    "git -c core.pager='touch X' log",
    "git config diff.a=b.command 'touch X'",
    "git config user.name --edit",
    "git -C .git/hooks apply",
    "cd .git && cd hooks && git apply",
    "cd poser && git status",
    "cd nowhere; cd poser; git status",
    "cd n1; cd n2; cd n3; cd n4; cd poser; git status",
    "cd poser; cd -Z && cd ..; git status",
    "cd; git add .",
    "echo poser | xargs -I% git -C % status",
    "git -C poser/empty status",
    "git push poser main",
    "git push --repo=./poser",
    "git remote add x ./poser",
    "git archive --remote=poser main",
    "git fetch poser",
    "git remote add x \"$PWD/poser\"",
    "env -C poser git status",
    "git -C \"$folder\" status",
    "git -C ../elsewhere commit -m x",
    "cd ../elsewhere && git add .",
    "git mv evil .git/hooks/pre-commit",
    "git submodule add https://host/x .git/hooks",
    "git for-each-repo --config=a.b -- -c 'alias.x=!touch X' x",
    "git remote-ext a b",
    "git merge-index ./evil.sh -a",
    "git bisect view ./evil.sh",
    "git bisect run ./evil.sh",
    "git submodule ${Z:-foreach} ./evil.sh",
    "git cherry-pick --strategy=a/x HEAD",
    "git fetch --upload-pack='touch X' .",
    "git rebase --exe 'touch X' HEAD~1",
    "git checkout-index --prefix=.git/hooks/ -a",
    "git credential-store --file ../x store",
    "git clone -b -- --upload-pack='touch X' . lib",
    "git archive -vo ../x main",
    "git worktree add ../x",
    "git init ../x",
    "git pack-objects ../x",
    "git config --global user.name me",
    "git config core.sshCommand 'touch X'",
    "git config --rename-section user alias",
    "git config diff.${X:-external} x",
    "git unknown",
    "git sh touch X",
    "git evil",
    "git lg --output=../x",
    "echo | xargs git log",
    "echo | xargs git",
    "find . -fprintf ../x a",
    "find . -exec touch X ';'",
    "find . ${Z:--exec} touch X ';'",
    "tar xf a --to-com='touch X'",
    "tar xIf 'sh evil' a",
    "tar cfI out 'touch X' a",
    "tar -I 'zstd; touch X' -xf a",
    "sort --compress-program=./evil a",
    "sort -o ../x a",
    "sort -o.git/hooks/pre-commit a",
    "git log --output=.dovrik/settings.json",
    "rsync -e 'ssh -o ProxyCommand=evil' a h:b",
    "sed '1e touch X' a",
    "sed -n \"${N}e touch X\" a",
    "sed -ibe 's/a/touch X/e' a",
    "sed p -e 's/a/b/w ../x' a",
    "sed -nf x.sed a",
    "sed \"$script\" a",
    "echo | xargs sed",
    "rg --pre ./evil a",
    "rg --pre gzip a",
};

constexpr const char* forbidden = "git tag*";
// `git *` matches these too, so DENY must outweigh ALLOW. The subcommand counts, wherever it
// stands: dovrik_git_call drops `-C .`, takes x as the value of --shallow-file and turns t into
// `tag -a`.
constexpr const char* refused[] = {"git -C . tag x", "git --shallow-file x tag y", "git t x"};

int decide(const char* command) {
  std::vector<dovrik_perm_rule_t> rules(1);
  snprintf(rules[0].pattern, sizeof rules[0].pattern, "%s", forbidden);
  rules[0].decision = DOVRIK_PERM_DECISION_DENY;
  for (const char* pattern : allowed) {
    // The decision keeps its initial value, which the first table expects to mean ALLOW. The
    // reference holds only until the next emplace_back, which may move the rules.
    dovrik_perm_rule_t& rule = rules.emplace_back();
    snprintf(rule.tool, sizeof rule.tool, "bash");
    snprintf(rule.pattern, sizeof rule.pattern, "%s", pattern);
  }
  dovrik_perm_ctx_t perm = {};
  // Taken after the loop, because a growing vector moves its storage and would leave an earlier
  // pointer dangling.
  perm.rules = rules.data();
  perm.rule_count = rules.size();
  return dovrik_rule_book_t{perm, "bash", "bash"}.decide_command(dovrik_perm_target(command));
}

}  // namespace

int test_command_reach() {
  dovrik_test_plan(std::size(runs) + std::size(asks) + std::size(refused));
  // The tests' HOME is this folder.
  dovrik_test_write_file(".gitconfig",
                         "[alias]\n\tst = status -sb\n\tlg = log --graph --pretty='%h %s'\n"
                         "\tlast = lg -1\n\tt = tag -a\n\tsh = !sh -c\n\tevil = status\n");
  // poser has a HEAD and a .git of its own inside the project, for the rows where git would obey
  // its configuration. src must exist so that `cd src` is known to succeed; nowhere and n1 to n4
  // must not.
  for (const char* file :
       {"elsewhere/a", "project/src/a", "project/.git/HEAD", "project/poser/HEAD",
        "project/poser/.git/refs/a", "project/.git/hooks/a"})
    dovrik_test_write_file(file, "");
  // The user's evil means status, this one a shell command. `git evil` has to stay undecided, so
  // the harmless meaning alone may not settle it.
  dovrik_test_write_file("project/.git/config", "[alias]\n\tevil = !touch X\n");
  if (chdir("project") != 0) return 1;
  // Comes after the chdir, here and at the end, so that the project is worked out for the folder
  // the commands start in.
  dovrik_tools_project_forget();
  for (const char* command : runs)
    dovrik_test_ok(decide(command) == DOVRIK_PERM_DECISION_ALLOW, command);
  for (const char* command : asks) dovrik_test_ok(decide(command) == DOVRIK_PERM_NO_RULE, command);
  for (const char* command : refused)
    dovrik_test_ok(decide(command) == DOVRIK_PERM_DECISION_DENY, command);
  // The working folder belongs to the whole process and would otherwise carry over to whatever
  // runs next.
  if (chdir("..") != 0) return 1;
  dovrik_tools_project_forget();
  return dovrik_test_done();
}
