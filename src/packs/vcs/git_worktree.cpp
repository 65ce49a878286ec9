// The git tools that change files, the index or the current branch: add, commit, checkout, reset
// and merge.
#include <cstring>

#include "packs/vcs/git_run.h"
#include "packs/vcs/git_tools.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_pack_call_t;
using command_t = dovrik_vcs_command_t;

// Collects the words for git and any refusal in one command, and leaves it to dovrik_git_answer to
// start git or not. A dry run starts git as well, with --dry-run, so the listing is git's own; the
// lead line merely marks it as a rehearsal.
int dovrik_tool_git_add(const call_t& call) {
  command_t git(call, "git_add", {"add"});
  git.flags({{"verbose", "--verbose"},
             {"dry_run", "--dry-run"},
             {"force", "--force"},
             {"intent_to_add", "--intent-to-add"},
             {"renormalize", "--renormalize"}});
  // Git lets --renormalize imply -u, so both flags mean tracked files only. Two things follow
  // below: paths may be missing, and no untracked file can get into the index, so the screening is
  // skipped.
  const bool only_tracked = call.flag("renormalize") || call.flag("update");
  const dovrik_vcs_words_t paths = dovrik_vcs_paths(call.args, "paths");
  // The order decides when a call sets several: update goes before all, and all before bare paths.
  // With update and all both true git gets just --update, since it refuses the two together. A
  // call with none of these and no paths is refused, as it doesn't say what to stage.
  if (only_tracked)
    git.add("--update");
  else if (call.flag("all"))
    git.add("--all");
  else if (paths.empty())
    git.refuse("'paths' is required when 'update'/'all' is false");
  // Paths are passed on beside --update and --all too, where they narrow what git looks at.
  git.paths("paths");
  // Staging copies a file's content into the index, so this has to come before git runs. With
  // "force" git takes ignored files as well, hence the last argument. When "all" comes without
  // paths the empty list means the whole work tree.
  if (!only_tracked) dovrik_git_screen_untracked(&git, paths, call.flag("force"));
  return dovrik_git_answer(
      git, DOVRIK_GIT_ENCLOSED,
      call.dry_run() ? "[dry_run] git_add: --dry-run output below; no files staged.\n" : "");
}

// How much differs, by file. Git must not look into submodules, whose configuration it would obey.
std::string differences(const call_t& call, dovrik_vcs_words_t words) {
  // The fixed words go in front, because callers hand over what must follow the options: {"HEAD"}
  // becomes `diff --stat --ignore-submodules=dirty HEAD`. A submodule that stands at another
  // commit still shows.
  words.insert(words.begin(), {"diff", "--stat", "--ignore-submodules=dirty"});
  const auto git = dovrik_git_run(call.ctx, words, 10000);
  // Empty means either that nothing differs or that git failed, for instance because HEAD names no
  // commit yet. Callers can't tell these apart and must do without the summary in both cases.
  return git.code == 0 ? git.text : "";
}

// Says by file what a commit would record; it serves as the preview in the tool's record and as
// the summary that the handler leaves.
std::string committed(const call_t& call) {
  // With "all" the commit takes staged and unstaged changes of tracked files, which is the
  // difference from HEAD. Before the first commit there is no HEAD and this comes out empty; then
  // the next line shows the index, which git can compare with nothing at all.
  const std::string tracked = call.flag("all") ? differences(call, {"HEAD"}) : "";
  return tracked.empty() ? differences(call, {"--cached"}) : tracked;
}

// Builds `git commit` from the staged state, or from every tracked change with "all". The message
// is required even where reuse_message takes its place, as the schema has it.
int dovrik_tool_git_commit(const call_t& call) {
  command_t git(call, "git_commit", {"commit"});
  git.require("message")
      .flags({{"dry_run", "--dry-run"},
              {"amend", "--amend"},
              {"all", "--all"},
              {"signoff", "--signoff"},
              {"no_verify", "--no-verify"},
              {"allow_empty", "--allow-empty"},
              {"quiet", "--quiet"}})
      .separate("reuse_message", "-C", {256, "", true})
      .joined("author", "--author=", {256})
      .joined("date", "--date=", {64})
      .joined("cleanup", "--cleanup=", {64});
  // Git refuses -m together with -C, so the message is dropped when another commit's message is
  // reused. With message "x" and reuse_message "HEAD~1" the words hold -C HEAD~1 and no -m.
  if (!*call.str("reuse_message")) git.separate("message", "-m");
  // This has to stand before the run: once the commit is made, the index equals HEAD and the same
  // diff would show nothing.
  dovrik_vcs_leave_summary(git, committed);
  // A commit may start hooks and be signed. At this level git runs them as the repository says,
  // and what signs is left out of the confinement, unlike under the enclosed level that git_add
  // uses.
  return dovrik_git_answer(
      git, DOVRIK_GIT_TRUSTED,
      call.dry_run() ? "[dry_run] git_commit: --dry-run output below; no commit recorded.\n" : "");
}

// What the files hold now and the restored ones won't.
std::string overwritten(const call_t& call) {
  // These words don't pass through command_t, so a ref with a leading '-' has to be caught here,
  // or git would read it as an option of diff. Such a ref, like a missing one, is replaced by
  // HEAD: "--output=x" with path "a.c" gives `diff ... HEAD -- a.c`.
  const char* ref = call.str("ref");
  dovrik_vcs_words_t words = {*ref && *ref != '-' ? ref : "HEAD", "--"};
  // The "--" already stands before the paths, so a file named like a branch or an option is still
  // taken for a file.
  for (std::string& path : dovrik_vcs_paths(call.args, "path")) words.push_back(std::move(path));
  return differences(call, std::move(words));
}

// Restores files and never switches branches, since a path is required. Restoring from a commit
// puts its version into both the index and the work tree, so staged changes to these files go as
// well.
int dovrik_tool_git_checkout(const call_t& call) {
  command_t git(call, "git_checkout", {"checkout"});
  // The sides of a conflict are in the index: with a ref git would take that in their place.
  const bool takes_side = call.flag("ours") || call.flag("theirs");
  // Refused instead of dropping one of the two, because the caller would otherwise get file
  // contents that it didn't ask for.
  if (takes_side && *call.str("ref")) git.refuse("'ref' can't be combined with 'ours' or 'theirs'");
  // Without a side the ref defaults to HEAD; bare `git checkout` with a path would take the file
  // from the index and keep what was staged. With a side the default is empty, so no ref reaches
  // git and the conflict's versions are used.
  git.require("path")
      .flags({{"force", "-f"}, {"quiet", "--quiet"}, {"ours", "--ours"}, {"theirs", "--theirs"}})
      .operand("ref", {}, takes_side ? "" : "HEAD")
      .paths("path");
  return dovrik_git_answer(git, DOVRIK_GIT_TRUSTED);
}

// Asks whatever the arguments are: even without "force" git overwrites local changes in files that
// are named by path, and what was never committed can't be fetched back.
int dovrik_tool_git_checkout_check(const dovrik_json_t*, const dovrik_tool_ctx_t*) {
  return MUST_ASK;
}

// What a reset throws away, as `git diff` takes it, or NULL.
const char* loss_of(const char* mode) {
  // Hard drops staged and unstaged changes, so the loss is the difference from HEAD. Merge drops
  // what is staged and keeps unstaged edits, hence --cached. Soft and mixed leave the files alone,
  // and keep stops when a changed file is in the way, so these give NULL, as does an empty or
  // unknown mode.
  if (strcmp(mode, "hard") == 0) return "HEAD";
  return strcmp(mode, "merge") == 0 ? "--cached" : nullptr;
}

// The preview for the modes that lose something. It is measured from the present HEAD, also when
// the reset goes to another ref.
std::string discarded(const call_t& call) {
  const char* loss = loss_of(call.str("mode"));
  return loss ? differences(call, {loss}) : "";
}

// Moves HEAD, or with paths just takes these files out of the index. The mode is picked first,
// because it has to stand before the ref and the paths.
int dovrik_tool_git_reset(const call_t& call) {
  std::string mode = "mixed";
  // The option is built from this list and not from the argument's text, so no other word can
  // become an option. An unknown or missing mode stays "mixed", the same case in which loss_of
  // finds no loss.
  for (const char* known : {"soft", "hard", "merge", "keep"})
    if (strcmp(known, call.str("mode")) == 0) mode = known;
  command_t git(call, "git_reset", {"reset"});
  // Beside paths git scolds for this one.
  if (mode != "mixed") git.add("--" + mode);
  // The ref is written out even when the call has none: no arguments at all give `git reset HEAD`,
  // which unstages everything and leaves the files as they are.
  git.flags({{"quiet", "--quiet"}}).operand("ref", {}, "HEAD").paths("paths");
  return dovrik_git_answer(git, DOVRIK_GIT_TRUSTED);
}

// Goes by the same loss_of as the preview, so the user must be asked in just those modes for which
// a loss can be shown. For soft, mixed and keep this check returns 0 and makes no demand of its
// own.
int dovrik_tool_git_reset_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  return loss_of(dovrik_tools_arg_str(args, "mode")) ? MUST_ASK : 0;
}

// "abort", "continue" or "quit"; NULL for a new merge.
const char* merge_step(const dovrik_json_t* args) {
  // The first flag in this order wins, so abort together with continue aborts. The result points
  // to a string literal and needs no freeing.
  for (const char* step : {"abort", "continue", "quit"})
    if (dovrik_pack_flag(args, step)) return step;
  return nullptr;
}

// Either goes on with a merge that is under way or starts a new one; the two forms share no
// arguments.
int dovrik_tool_git_merge(const call_t& call) {
  command_t git(call, "git_merge", {"merge"});
  // Git takes no further arguments beside --abort, --continue or --quit, so this returns before
  // branch is required and before any other option is added.
  if (const char* step = merge_step(call.args))
    return dovrik_git_answer(git.add(std::string("--") + step), DOVRIK_GIT_TRUSTED);
  // The branch is required here and not in the schema, which leaves it optional for the three
  // steps above. Options that contradict each other, such as no_ff and ff_only, both go to git,
  // which settles it.
  git.require("branch")
      .flags({{"no_commit", "--no-commit"},
              {"squash", "--squash"},
              {"no_ff", "--no-ff"},
              {"ff_only", "--ff-only"},
              {"edit", "--edit"},
              {"signoff", "--signoff"},
              {"autostash", "--autostash"},
              {"allow_unrelated_histories", "--allow-unrelated-histories"},
              {"no_stat", "--no-stat"},
              {"verbose", "--verbose"},
              {"quiet", "--quiet"}})
      .separate("message", "-m", {1024, "", true})
      .joined("strategy", "--strategy=", {64})
      .joined("strategy_option", "--strategy-option=", {256, ""})
      .operand("branch");
  return dovrik_git_answer(git, DOVRIK_GIT_TRUSTED);
}

int dovrik_tool_git_merge_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  const char* branch = dovrik_tools_arg_str(args, "branch");
  // This stands before the look at the steps, so such a name is denied even beside "abort", where
  // it wouldn't be used. An empty name passes here; the handler refuses it unless a step is given.
  if (*branch == '-' || strchr(branch, ':')) return DENY;
  if (merge_step(args)) return ASK;
  // The full name is the same also beside a tag called "main". Exit code 1: on no branch.
  const auto head = dovrik_git_run(ctx, {"symbolic-ref", "-q", "HEAD"}, 10000);
  // Without a branch the merge moves just the detached HEAD, so neither main nor master can change
  // and an ordinary question is enough.
  if (head.code == 1) return ASK;
  // Cuts off the newline, so "refs/heads/topic\n" is compared as "refs/heads/topic".
  const std::string name = head.text.substr(0, head.text.find('\n'));
  // Whatever isn't a full ref name leads to the stricter answer: when git failed or ran out of
  // time the branch is unknown and might be main. "refs/heads/topic" gives ASK, "refs/heads/main"
  // gives MUST_ASK.
  return name.starts_with("refs/") && !dovrik_git_is_protected_branch(name.c_str()) ? ASK
                                                                                    : MUST_ASK;
}

}  // namespace

// A constexpr object alone would be visible in this source file only; the extern declaration in
// git_tools.h, included above, gives it external linkage. That holds for all five records here, so
// each must stay declared there. The schema requires no paths, because update or all can replace
// them; the handler checks it.
constexpr dovrik_tool_def_t dovrik_git_add = {
    .name = "git_add",
    .description = "Stage file changes for commit.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File path(s) to stage (string or array)"},
"update":{"type":"boolean","description":"Stage tracked modifications only (-u / --update)"},
"all":{"type":"boolean","description":"Add changes from all tracked and untracked files (-A / --all)"},
"force":{"type":"boolean","description":"Allow adding otherwise ignored files (-f / --force)"},
"dry_run":{"type":"boolean","description":"Don't actually add, just show what would be added (-n / --dry-run). Output is prefixed with [dry_run]."},
"intent_to_add":{"type":"boolean","description":"Record only that the path will be added later (-N / --intent-to-add)"},
"renormalize":{"type":"boolean","description":"Renormalize EOL of tracked files (--renormalize, implies -u)"},
"verbose":{"type":"boolean","description":"Be verbose (-v / --verbose)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_add>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"Stage files for the next commit.", "paths"},
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "edit",
    .restraining_group = "git",
    .touches = {.others = "paths"},
};

// The preview is the handler's own summary function, so the user is shown before the commit what
// the summary tells afterwards.
constexpr dovrik_tool_def_t dovrik_git_commit = {
    .name = "git_commit",
    .description = "Create a git commit from staged changes.",
    .parameters_schema =
        R"json({"type":"object","required":["message"],"additionalProperties":false,"properties":{
"message":{"type":"string","description":"Commit message"},
"amend":{"type":"boolean","description":"Amend the previous commit"},
"dry_run":{"type":"boolean","description":"Pass --dry-run to git commit.  Reports the staged-file summary without recording a commit.  Output is prefixed with [dry_run]."},
"all":{"type":"boolean","description":"Commit all changed files (-a / --all)"},
"signoff":{"type":"boolean","description":"Add a Signed-off-by trailer (-s / --signoff)"},
"no_verify":{"type":"boolean","description":"Bypass pre-commit and commit-msg hooks (--no-verify)"},
"allow_empty":{"type":"boolean","description":"Allow creating an empty commit (--allow-empty)"},
"quiet":{"type":"boolean","description":"Suppress summary after successful commit (-q / --quiet)"},
"author":{"type":"string","description":"Override author (--author=<value>). CR/LF rejected. Max 256 chars."},
"date":{"type":"string","description":"Override date (--date=<value>). CR/LF rejected. Max 64 chars."},
"cleanup":{"type":"string","description":"How to strip spaces and #comments from message (--cleanup=<mode>, e.g. 'strip','verbatim'). CR/LF rejected. Max 64 chars."},
"reuse_message":{"type":"string","description":"Reuse message from specified commit (-C <commit>). Must not start with '-'. CR/LF rejected. Max 256 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_commit>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"Commit what is staged; with all, every change to files that git knows.",
              "message all"},
    .risk_level = DOVRIK_RISK_WRITE,
    .preview = dovrik_vcs_preview<committed>,
    .permission_group = "edit",
    .restraining_group = "git",
};

// The path is listed under .writes, whereas git_add and git_reset list theirs under .others: this
// tool replaces the contents of the files themselves.
constexpr dovrik_tool_def_t dovrik_git_checkout = {
    .name = "git_checkout",
    .description = "Restore working tree files from a ref (file restore only, not branch switch).",
    .parameters_schema =
        R"json({"type":"object","required":["path"],"additionalProperties":false,"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File path(s) to restore (string or array)"},
"ref":{"type":"string","description":"Restore from this ref (default HEAD)"},
"force":{"type":"boolean","description":"Force checkout (-f)"},
"ours":{"type":"boolean","description":"Checkout our version for unmerged files (--ours)"},
"theirs":{"type":"boolean","description":"Checkout their version for unmerged files (--theirs)"},
"quiet":{"type":"boolean","description":"Suppress progress reporting (-q / --quiet)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_checkout>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .is_destructive = true,
    .check_permission = dovrik_tool_git_checkout_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .preview = dovrik_vcs_preview<overwritten>,
    .permission_group = "edit",
    .restraining_group = "git",
    .touches = {.writes = "path"},
    .instead =
        "This tool takes files back from a commit and discards their changes.{git_branch:  "
        "To switch branches call git_branch with op=switch and name.}  ",
};

// Rated destructive as a whole, since a record has one level for all modes; the check below tells
// the modes apart. The schema's default needn't be filled in by anyone, because the handler starts
// from mixed itself.
constexpr dovrik_tool_def_t dovrik_git_reset = {
    .name = "git_reset",
    .description =
        "Reset current HEAD to a ref. --hard discards working tree changes. Requires user "
        "approval; always denied in PLAN mode.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"ref":{"type":"string","description":"Commit/ref to reset to (default HEAD)"},
"mode":{"type":"string","enum":["soft","mixed","hard","merge","keep"],"default":"mixed","description":"Reset mode: soft (keep staged), mixed (unstage, default), hard (discard working tree changes), merge (reset HEAD, index and working tree), keep (reset HEAD but keep local changes)"},
"quiet":{"type":"boolean","description":"Be quiet, only report errors (-q / --quiet)"},
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File path(s) to reset (string or array; performs git reset HEAD -- paths)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_reset>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .is_destructive = true,
    .check_permission = dovrik_tool_git_reset_check,
    .risk_level = DOVRIK_RISK_DESTRUCTIVE,
    .preview = dovrik_vcs_preview<discarded>,
    .permission_group = "edit",
    .restraining_group = "git",
    .touches = {.others = "paths"},
};

// The limits that the description promises, on a leading '-', on ':' and on main or master, are
// kept by dovrik_tool_git_merge_check, so text and check have to change together.
constexpr dovrik_tool_def_t dovrik_git_merge = {
    .name = "git_merge",
    .description =
        "Merge a branch into the current branch. Merging into main/master requires confirmation "
        "even in bypass mode. Option injection (branch starting with '-') and refspec syntax "
        "(containing ':') are always denied. Requires user approval.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"branch":{"type":"string","description":"Branch to merge into current (required unless abort/continue/quit=true)"},
"no_commit":{"type":"boolean","description":"Stage merge but do not commit (--no-commit)"},
"squash":{"type":"boolean","description":"Collapse commits into a single staged change (--squash)"},
"no_ff":{"type":"boolean","description":"Always create a merge commit (--no-ff)"},
"ff_only":{"type":"boolean","description":"Abort if fast-forward is not possible (--ff-only)"},
"abort":{"type":"boolean","description":"Abort an in-progress merge (--abort)"},
"continue":{"type":"boolean","description":"Continue an in-progress merge (--continue)"},
"quit":{"type":"boolean","description":"--abort but leave index and working tree alone (--quit)"},
"message":{"type":"string","description":"Merge commit message (-m <value>). CR/LF rejected. Max 1024 chars. Must not start with '-'."},
"strategy":{"type":"string","description":"Merge strategy to use (--strategy=<value>, e.g. 'recursive','ort','ours'). CR/LF rejected. Max 64 chars."},
"strategy_option":{"type":"string","description":"Option for selected merge strategy (--strategy-option=<value>). CR/LF rejected. Max 256 chars."},
"edit":{"type":"boolean","description":"Edit message before committing (-e / --edit)"},
"signoff":{"type":"boolean","description":"Add a Signed-off-by trailer (--signoff)"},
"autostash":{"type":"boolean","description":"Automatically stash/stash pop before and after (--autostash)"},
"allow_unrelated_histories":{"type":"boolean","description":"Allow merging unrelated histories (--allow-unrelated-histories)"},
"no_stat":{"type":"boolean","description":"Do not show a diffstat at the end of the merge (-n / --no-stat)"},
"verbose":{"type":"boolean","description":"Be more verbose (-v / --verbose)"},
"quiet":{"type":"boolean","description":"Be more quiet (-q / --quiet)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_merge>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .is_destructive = true,
    .check_permission = dovrik_tool_git_merge_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "edit",
    .restraining_group = "git",
};
