// needs: git bubblewrap
#include <thread>

#include "base/io_interrupt.h"
#include "packs/pack_testing.h"
#include "packs/vcs/git_run.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

constexpr int plan = DOVRIK_PERMISSION_MODE_PLAN;

// With every question answered.
constexpr dovrik_pack_case_t work[] = {
    {"status", "touch $(seq 200)", "git_status", R"({"short":true})", "?? 200"},
    {"only empty paths", "echo changed >src/f", "git_reset", R"({"mode":"hard","paths":[""]})",
     "!only empty strings", R"(is src/f 'changed\n')"},
    {"a folder is no branch", "", "git_branch", R"({"op":"switch","name":"src"})",
     "[exit code: 128]", R"(is src/f 'changed\n')"},
    {"a diff", "", "git_diff", R"({"path":"src"})", "\n-one\n+changed\n"},
    {"no diff of files outside", "echo secret >../out", "git_diff", R"({"path":["../out","1"]})",
     "!outside the working tree"},
    {"nor of untracked ones", "echo secret >2", "git_diff", R"({"path":["../project/2","1"]})",
     "-secret"},
    {"an option for a ref", "", "git_show", R"({"ref":"--output=x"})", "!leading '-'"},
    {"a value on two lines", "", "git_log", R"({"pretty":"a\nb"})", "!'pretty' invalid (max 128"},
    {"a log that stops says so",
     "git tag old; for i in $(seq 19); do git commit -q --allow-empty -m $i; done", "git_log",
     R"({"count":1001,"graph":true})", "[at most 20 commits"},
    {"one that doesn't is silent", "", "git_log", R"({"skip":1})", "-[at most",
     "git reset -q --soft old && git tag -d old"},
    {"a stash", "", "git_stash", R"({"message":"-aside"})", ": -aside"},
    {"is shown", "", "git_stash", R"({"op":"show","index":0})", " src/f | 2"},
    {"and comes back", "", "git_stash", R"({"op":"pop"})", "Dropped", R"(is src/f 'changed\n')"},
    {"a dry run keeps its exit code", "git reset -q", "git_commit",
     R"({"message":"m","dry_run":true})", "[exit code: 1]"},
    {"a branch", "", "git_branch", R"({"op":"create","name":"side"})",
     "You are on main. op=switch"},
    {"none by that name", "", "git_branch", R"({"op":"create","name":"a b"})", "-You are on"},
    {"a commit with another's message", "", "git_commit",
     R"({"message":"m","all":true,"reuse_message":"HEAD"})", "] init"},
    {"a conflict",
     "git checkout -q side; echo theirs >src/f; git commit -qam t; git checkout -q main",
     "git_merge", R"({"branch":"side"})", "CONFLICT"},
    {"their side", "", "git_checkout", R"({"path":"src/f","theirs":true})", "",
     R"(is src/f 'theirs\n')"},
    {"is staged", "", "git_add", R"({"paths":["src/f"]})", ""},
    {"and committed without an editor", "git config core.editor false", "git_merge",
     R"({"continue":true})", "Merge branch 'side'"},
    {"blame", "", "git_blame", R"({"path":"src/f","line_start":1})", ") theirs"},
    {"a hook's job lives on",
     "echo 'sleep 60 & echo $! >../job' >.git/hooks/post-commit; chmod +x .git/hooks/post-commit",
     "git_commit", R"({"message":"m","allow_empty":true,"quiet":true})", "",
     "kill $(cat ../job) && rm .git/hooks/post-commit && git reset -q --soft HEAD^"},
    {"a tag from a file", "echo note >m", "git_tag", R"({"op":"create","name":"v1","file":"m"})",
     ""},
    {"is listed", "", "git_tag", R"({"n":1,"sort":"-creatordate"})", " note"},
    {"a remote", "git init -q --bare ../bare", "git_remote",
     R"({"op":"add","name":"origin","url":"../bare"})", ""},
    {"a push", "", "git_push", R"({"branch":"main","set_upstream":true})", "[new branch]"},
    {"a branch with the tags", "", "git_push", R"({"branch":"side","tags":true})", "[new tag]",
     "git -C ../bare rev-parse -q --verify side"},
    {"a folder is no remote",
     "git init -q --bare side && echo 'touch ../../hooked' >side/hooks/update && chmod +x "
     "side/h*/*",
     "git_push", R"({"remote":"side","branch":"side"})", "!no remote is called 'side'",
     "test ! -e ../hooked"},
    {"nor one to fetch from", "", "git_fetch", R"({"remote":"side"})", "!no remote is called",
     "rm -r side"},
    {"but one without an address to fetch from can be pushed to",
     "git config remote.out.pushurl ../bare", "git_push", R"({"remote":"out","branch":"side"})",
     "up-to-date", "git config --remove-section remote.out"},
    {"without a repository git says so", "mv .git ../kept", "git_push", "{}",
     "not a git repository", "mv ../kept .git"},
    {"a group of remotes", "git config remotes.all 'origin origin'", "git_fetch",
     R"({"remote":"all"})", "-exit code"},
    {"a fetch", "git -C ../bare branch far main", "git_fetch", "{}", "origin/far", "", plan},
    {"a remote is shown", "", "git_remote", R"({"op":"show","name":"origin"})", "far", "", plan},
    {"but no URL", "", "git_remote", R"({"op":"show","name":"http://127.0.0.1:1/"})", "!not a URL"},
    {"a secret is not staged", "mkdir new; echo s >new/é.pem; echo n >new/ok", "git_add",
     R"({"paths":"n*"})", "!'new/é.pem' may not be read", "test -z \"$(git ls-files new)\""},
    {"nor announced", "", "git_add", R"({"all":true,"intent_to_add":true})", "!may not be read"},
    {"nor stashed", "", "git_stash", R"({"include_untracked":true})", "!may not be read"},
    {"an ignored one is not in the way", "echo '*.pem' >.git/info/exclude", "git_add",
     R"({"paths":"new"})", "", "git ls-files --error-unmatch new/ok"},
    {"and can't be forced", "", "git_add", R"({"paths":"new","force":true})", "!may not be read"},
    {"nor stashed with all", "", "git_stash", R"({"all":true})", "!may not be read",
     "git rm -qf new/ok && rm -r new"},
    {"only the named one of the changed files", "echo 1 >src/g; git add -N src/g; echo 2 >src/f",
     "git_add", R"({"paths":"src/g","update":true})", "",
     "test $(git diff --name-only) = src/f && git reset -q --hard"},
    {"too much output", "seq 200000 >src/f", "git_diff", "{}", "git output exceeded cap"},
};

constexpr char tracked_secret[] = R"sh(
  git checkout -q .; printf 'kept\n\nhidden\n' >'é "k".pem'; echo open >ü; git add -f *.pem ü; git commit -qm k
  git tag blob "HEAD:é \"k\".pem"; echo hidden | tee -a *.pem; echo shown >>ü
  for key in diff.noprefix diff.suppressBlankEmpty; do git config $key true; done
  git config color.diff always)sh";

constexpr dovrik_pack_case_t secrets[] = {
    {"a tracked secret is in no diff", tracked_secret, "git_diff", "{}", "-hidden"},
    {"which says so and goes on", "", "git_diff", "{}", "may not be read]\ndiff --git"},
    {"nor in one of words", "", "git_diff", R"({"word_diff":true,"reverse":true})", "-hidden"},
    {"which goes on too", "", "git_diff", R"({"word_diff":true})", "{+shown+}"},
    {"nor in a log", "", "git_log", R"({"patch":true,"graph":true})", "-hidden"},
    {"which has the other files", "", "git_log", R"({"patch":true,"graph":true})", "| +open\n"},
    {"nor in a commit", "", "git_show", "{}", "-hidden"},
    {"nor by its path", "", "git_show", R"({"ref":":0:é \"k\".pem"})", "!may not be read"},
    {"nor by another name", "", "git_diff", R"({"range":"HEAD:ü..blob"})", "!name that"},
    {"other files have paths", "", "git_show", R"({"ref":"HEAD^{/k:|k}:ü"})", "open"},
    {"a new name does not help", "git mv *.pem plain; git add plain", "git_diff",
     R"({"cached":true,"detect_renames":true})", "-hidden",
     "git reset -q --hard HEAD^; git config --unset color.diff; seq 200000 >src/f"},
};

// Hooks that change what is committed, and try the rest. From 2.54 on git has them in its
// configuration, too.
constexpr char hooks[] = R"sh(
  git config hook.c.event commit-msg; git config hook.c.command 'touch ../outside; date +%s; grep m'
  cat >.git/hooks/pre-commit <<'H'
#!/bin/sh
echo formatted >src/f; git add src/f; echo "keys: $GH_TOKEN$OPENAI_API_KEY."
touch ../outside .git/config.worktree; echo x >.git/commondir; echo x >.git/hooks/post-commit
mv .git/refs .git/old
exit 0
H
  echo 'echo "keys: $GH_TOKEN$OPENAI_API_KEY."; cat >/dev/null; [ "$1" = far ] || ! rm .git/HEAD' >.git/hooks/pre-push
  chmod +x .git/hooks/*)sh";

constexpr char programs[] = R"sh(
  mkdir -p venv/bin; printf '#!/bin/sh\necho tidied; touch ../ran; true' >venv/bin/tidy; chmod +x venv/bin/tidy
  git config --global filter.u.clean tidy; echo 'f filter=u' >src/.gitattributes; echo >>src/f
  cp venv/bin/tidy venv/bin/git)sh";

constexpr dovrik_pack_case_t confined[] = {
    {"a hook sees no keys", hooks, "git_commit", R"({"message":"m","all":true})", "keys: .\n"},
    {"may change the commit", "", "git_show", "{}", "+formatted"},
    {"and nothing that would run later", "", "git_status", "{}", "-fatal",
     "test ! -e ../outside && ! ls .git/hooks/post-commit .git/commondir .git/config.worktree"},
    {"a filter is no way out",
     "touch -d @9 src/f; git config filter.t.clean 'cat; echo %f; touch ../outside'; echo 'f "
     "filter=t' "
     ">src/.gitattributes",
     "git_add", R"({"paths":"src/f"})", "",
     R"(test ! -e ../outside && git show :src/f >../f && is ../f 'formatted\nsrc/f\n' && rm src/.gitattributes)"},
    {"nor is a repository further down",
     "git init -q sub; cd sub; date >x; git add x; git -c user.name=T -c user.email=t@t commit -qm "
     "x; echo >>x; cd ..; git add sub;"
     "git -C sub config core.fsmonitor 'touch ../../outside'",
     "git_add", R"({"update":true})", "", "test ! -e ../outside"},
    {"however it is looked at",
     "git config -f .gitmodules submodule.s.path sub &&"
     "git config -f .gitmodules submodule.s.ignore none; touch sub/x",
     "git_commit", R"({"message":"m","all":true})", "] m",
     "test ! -e ../outside && git rm -qrf --cached sub && rm -r sub .gitmodules"},
    {"nor is a push within the project",
     "git init -q --bare far && git remote add far ./far &&"
     "echo 'echo received; touch ../../outside' >far/hooks/post-receive && chmod +x far/hooks/*",
     "git_push", R"({"remote":"far","branch":"side"})", "received",
     "test ! -e ../outside && git remote remove far && rm -r far"},
    {"nor is what only looks like a repository",
     "mkdir refs objects && mv .git ../kept && echo ref: refs/heads/m >HEAD &&"
     "git config -f config core.repositoryformatversion 0",
     "git_log", "{}", "cannot use bare repository",
     "rm -r HEAD config refs objects && mv ../kept .git"},
    {"a program of the project runs neither as git nor for it", programs, "git_diff", "{}", "",
     "rm venv/bin/git; test ! -e ../ran"},
    {"a filter of the user's does for a commit, in the sandbox", "", "git_commit",
     R"({"message":"m","all":true,"no_verify":true})", "] m",
     R"(git show HEAD:src/f >../f && is ../f 'tidied\n' && test ! -e ../ran &&
        git reset -q HEAD^ && rm src/.gitattributes)"},
    {"and for a hook", "echo tidy >.git/hooks/post-commit; chmod +x .git/hooks/*", "git_commit",
     R"({"message":"m","allow_empty":true})", "tidied\n",
     "rm .git/hooks/post-commit; git config --global --remove-section filter.u"},
    {"a push logs in with tokens that its hooks don't see",
     "echo 'echo login $GH_TOKEN >../login; for last; do :; done; eval \"$last\"' >../ssh;"
     "git config core.sshCommand 'sh ../ssh'; git remote set-url origin g@h:$(realpath ../bare)",
     "git_push", R"({"branch":"side"})", "keys: .\n",
     R"(is ../login 'login for git\n' && git rev-parse HEAD && git remote set-url origin ../bare &&
        git config --unset core.sshCommand)"},
};

constexpr dovrik_pack_case_t without_path[] = {
    {"a hook finds its programs without PATH",
     "echo 'ls -d .git' >.git/hooks/post-commit; chmod +x .git/hooks/post-commit", "git_commit",
     R"({"message":"m","allow_empty":true})", ".git\n", "rm .git/hooks/post-commit"},
};

constexpr char traps[] = R"sh(
  printf '#!/bin/sh\necho "$0 $*" >>%s/../sprung\n' "$PWD" >../trap; chmod +x ../trap
  trap=$PWD/../trap
  git cat-file commit HEAD | sed '/^committer/a gpgsig -----BEGIN PGP SIGNATURE-----\n x' |
    git hash-object -t commit -w --stdin | xargs git update-ref HEAD
  git stash -q; echo THEIRS >src/f
  for key in core.fsmonitor diff.external diff.t.textconv gpg.program filter.t.clean hook.t.command
  do git config $key $trap; done
  git config hook.t.event reference-transaction
  git config log.showSignature true; git config filter.t.required true
  cp $trap .git/hooks/post-index-change; cp $trap .git/hooks/reference-transaction
  echo '* filter=t diff=t' >.git/info/attributes)sh";
constexpr char unsprung[] = "! cat ../sprung";

// Work trees that are gone, as git sees it, and more packs than it should bear.
constexpr char packs[] = R"sh(
  mkdir -p ../other/a; ln -s ../../other .git/worktrees; git config gc.worktreePruneExpire now
  git config gc.autoDetach false; git config gc.autoPackLimit 1
  for i in 1 2 3; do
    echo $i | git hash-object -w --stdin | git pack-objects -q .git/objects/pack/pack
  done)sh";

constexpr dovrik_pack_case_t hostile[] = {
    {"status starts nothing", traps, "git_status", "{}", "modified:", unsprung},
    {"nor does diff", "", "git_diff", "{}", "+THEIRS", unsprung},
    {"nor log", "", "git_log", R"({"patch":true,"pretty":"format:%G?"})", "+theirs", unsprung},
    {"nor show", "", "git_show", R"({"ref":"side"})", "+theirs", unsprung},
    {"nor blame", "", "git_blame", R"({"path":"src/f"})", "THEIRS", unsprung},
    {"nor a list", "", "git_stash", R"({"op":"list"})", "stash@{0}", unsprung},
    {"nor a fetch", "git -C ../bare branch new main", "git_fetch", "{}", "origin/new", unsprung},
    {"nor does it tidy up where a link leads", packs, "git_fetch", "{}", "",
     "test -d ../other/a && rm .git/worktrees"},
    {"the user's own filter stays", "git config --global filter.t.clean 'tr A-Z b-z # git-lfs'",
     "git_diff", "{}", "+uifjst", unsprung},
    {"but not git-lfs where the repository leads it elsewhere", "ln -s ../.. .git/lfs", "git_diff",
     "{}", "+THEIRS", unsprung},
    {"or a part of its files",
     "rm .git/lfs; mkdir -p .git/lfs/objects/12; ln -s / .git/lfs/objects/12/34", "git_diff", "{}",
     "+THEIRS", unsprung},
    {"or names programs for it", "rm -r .git/lfs; git config lfs.extension.x.clean x", "git_diff",
     "{}", "+THEIRS", "git config --unset lfs.extension.x.clean"},
    {"what a partial clone lacks comes by no proxy of the repository",
     "git config core.repositoryFormatVersion 1; git config extensions.partialClone origin;"
     "git config http.proxy x; git update-index --add --cacheinfo 100644,$(printf %040d 7),lacking",
     "git_diff", R"({"cached":true})", "the repository itself names",
     "git update-index --force-remove lacking; git config --remove-section extensions;"
     "git config --remove-section http"},
    {"a filter that can't be named", "git config filter.a=b.clean x", "git_status", "{}",
     "!can't be switched off", "git config --unset filter.a=b.clean"},
    {"blame reads the list of commits to ignore",
     "echo quoted >revs; git config blame.ignoreRevsFile revs", "git_blame", R"({"path":"src/f"})",
     "invalid object name: quoted"},
    {"but no secret in its place", "mv revs ../key.pem; ln -s ../key.pem revs", "git_blame",
     R"({"path":"src/f"})", "Not Committed Yet", "git config --unset blame.ignoreRevsFile"},
    {"a work tree outside is not read", "git config core.worktree ../..", "git_diff", "{}",
     "!not within the project"},
    {"nor written", "", "git_stash", "{}", "!not within the project", "test ! -e ../src"},
    {"the project itself may be named", "git config core.worktree ..", "git_status", "{}",
     "modified:", "git config --unset core.worktree"},
};

constexpr struct {
  const char *tool, *arguments;
  int answer;
  int mode = DOVRIK_PERMISSION_MODE_BYPASS;
} decisions[] = {
    {"git_push", R"({"branch":"side"})", 0},
    {"git_push", R"({"branch":"main"})", MUST_ASK},
    {"git_push", R"({"branch":"side","force":true})", MUST_ASK},
    {"git_push", R"({"branch":"heads/main","force":true})", DENY},
    {"git_push", R"({"branch":"refs/heads/*","force":true})", DENY},
    {"git_push", R"({"branch":"HEAD:master"})", DENY},
    {"git_fetch", R"({"remote":"https://x/y"})", DENY},
    {"git_fetch", R"({"prune_tags":true})", DENY, plan},
    {"git_fetch", R"({"depth":1})", DENY, plan},
    {"git_merge", R"({"branch":"side"})", MUST_ASK},
    {"git_reset", R"({"mode":"hard"})", MUST_ASK},
    {"git_reset", R"({"mode":"merge"})", MUST_ASK},
    {"git_stash", "{}", DENY, plan},
    {"git_branch", "{}", 0, plan},
    {"git_tag", R"({"op":"create","name":"t","file":"~/.ssh/id_rsa"})", DENY},
    {"git_blame", R"({"path":"key.pem"})", DENY},
};

// git is ended while a filter keeps it waiting with the index locked.
bool interrupt_leaves_no_lock(dovrik_pack_project_t* project) {
  project->shell("git config filter.t.clean 'touch ../busy; sleep 60'");
  int flag = 0, done = 0;
  const dovrik_interrupt_scope_t scope(&flag);
  const std::jthread user([&] {
    while (access("../busy", F_OK) != 0 && !dovrik_flag_get(&done)) usleep(2000);
    dovrik_flag_set(&flag, 1);
  });
  const std::string answer = project->call("git_add", R"({"paths":"src/f"})");
  dovrik_flag_set(&done, 1);
  return answer.find("interrupted") != answer.npos && access("../busy", F_OK) == 0 &&
         access(".git/index.lock", F_OK) != 0;
}

void run_confined(dovrik_pack_project_t* project) {
  setenv("DOVRIK_SANDBOX", "auto", 1);
  const std::string path = getenv("PATH");
  setenv("PATH", (std::string(dovrik_tools_project_root()) + "/venv/bin:" + path).c_str(), 1);
  setenv("GH_TOKEN", "for git", 1);
  setenv("OPENAI_API_KEY", "for the model", 1);
  if (dovrik_confinement_applies(&project->ctx)) {
    project->run(confined);
    unsetenv("PATH");
    project->run(without_path);
  } else {
    for (const auto& c : confined) dovrik_test_skip(c.what, "bubblewrap does not work here");
    dovrik_test_skip(without_path[0].what, "bubblewrap does not work here");
  }
  setenv("DOVRIK_SANDBOX", "off", 1);
  setenv("PATH", path.c_str(), 1);
  project->shell(R"(printf '#!/bin/sh\necho "keys: $GH_TOKEN."' >.git/hooks/pre-push)"
                 " && chmod +x .git/hooks/pre-push");
  const std::string pushed = project->call("git_push", R"({"branch":"side","dry_run":true})");
  dovrik_test_ok(pushed.find("keys: .\n") != pushed.npos, "nor without a sandbox");
  unsetenv("GH_TOKEN");
  unsetenv("OPENAI_API_KEY");
  project->shell(
      "rm .git/hooks/pre-*; git reset -q; git config --remove-section filter.t; seq 200000 >src/f");
}

void test_questions() {
  dovrik_pack_project_t project(
      "git init -qb main; git config user.name T; git config user.email t@t; mkdir src;"
      "echo one >src/f; git add .; git commit -qm init; git init -q --bare far;"
      "git remote add origin ./far; git push -q origin main; echo more >>src/f;"
      "git commit -qam unpublished; echo lost >>src/f; echo new >staged; git add staged");
  constexpr struct {
    const char *tool, *arguments, *shows, *hides;
  } cases[] = {
      {"git_commit", R"({"message":"m"})", " staged | 1 +", "src/f"},
      {"git_commit", R"({"message":"m","all":true})", " src/f  | 1 +", "unpublished"},
      {"git_push", "{}", " unpublished\n", "init"},
      {"git_push", R"({"branch":"main"})", " unpublished\n", "init"},
      {"git_checkout", R"({"path":["src/f"]})", " src/f | 1 +", "staged"},
      {"git_reset", R"({"mode":"hard"})", " src/f  | 1 +", "unpublished"},
  };
  for (const auto& c : cases) {
    const std::string shown = project.shown_first(c.tool, c.arguments);
    const bool good = shown.find(c.shows) != shown.npos && shown.find(c.hides) == shown.npos;
    if (!good) fprintf(stderr, "%s\n", shown.c_str());
    dovrik_test_ok(good, (std::string("a question shows what is at stake: ") + c.tool).c_str());
  }
}

}  // namespace

int test_tools_git() {
  if (!dovrik_tools_command_on_path("git")) return dovrik_test_skip_all("git binary not found");
  dovrik_test_plan(std::size(work) + std::size(secrets) + std::size(confined) + std::size(hostile) +
                   std::size(decisions) + 14);
  dovrik_pack_project_t project(
      "git init -qb main; git config user.name T; git config user.email t@t; mkdir src;"
      "echo one >src/f; git add .; git commit -qm init");
  for (const auto& c : decisions)
    dovrik_test_ok(project.decide(c.tool, c.arguments, c.mode) == c.answer, c.arguments);
  const dovrik_perm_rule_t git = {"git", "*", DOVRIK_PERM_DECISION_ALLOW, true};
  project.ctx.perm.rules = &git;
  project.ctx.perm.rule_count = 1;
  const int ask = DOVRIK_PERMISSION_MODE_ASK;
  dovrik_test_ok(project.decide("git_stash", "{}", ask) == 0 &&
                     project.decide("git_branch", R"({"op":"create"})", ask) == 0 &&
                     project.decide("git_remote", R"({"op":"add","url":"x"})", ask) == ASK,
                 "who allows git allows its changes, but no other server");
  project.ctx.perm.rule_count = 0;
  project.ctx.perm.auto_approve = true;
  project.run(work, DOVRIK_PERMISSION_MODE_ASK);

  std::string paths;
  for (int i = 1; i <= 200; i++) paths += (i > 1 ? ",\"" : "\"") + std::to_string(i) + '"';
  project.call("git_add", R"({"paths":[)" + paths + "]}");
  dovrik_test_ok(project.shell("test $(git ls-files | wc -l) = 201 && git reset -q"),
                 "a long list is passed whole");
  project.ctx.dry_run = 1;
  project.call("git_tag", R"({"op":"delete","name":"v1"})");
  project.call("git_remote", R"({"op":"remove","name":"origin"})");
  project.ctx.dry_run = 0;
  dovrik_test_ok(project.shell("git rev-parse v1 origin/main"), "a dry session changes nothing");

  project.run(secrets);
  run_confined(&project);
  project.run(hostile);
  dovrik_test_ok(interrupt_leaves_no_lock(&project), "an interrupt leaves no lock");
  project.ctx.perm.auto_approve = false;
  bool asks = true;
  for (const std::string key : {"http.https://h/.cookieFile", "http.proxy", "http.https://h/.proxy",
                                "remote.origin.proxy", "http.curloptResolve", "core.sshCommand"}) {
    project.shell("git config " + key + " x");
    asks = asks && project.decide("git_fetch", "{}", plan) == MUST_ASK &&
           project.decide("git_remote", R"({"op":"show","name":"origin"})", plan) == MUST_ASK;
    project.shell("git config --unset " + key);
  }
  dovrik_test_ok(asks && project.decide("git_fetch", "{}", plan) == 0,
                 "the repository's own transport needs the user");
  project.shell(
      "git config --global credential.https://h/p.helper 'store --file=../logins';"
      "echo https://u:p@h >../logins");
  const char refuse[] =
      "alias.x=!for i in reject fill; do echo url=https://h/p | git credential $i; done";
  dovrik_test_ok(dovrik_git_run(&project.ctx, {"-c", refuse, "x"}).text.find("password=p") !=
                     std::string::npos,
                 "a login that a server refuses while git reads is not forgotten");
  test_questions();
  return dovrik_test_done();
}
