// The git tools for branches, stashes and tags. Listing runs unasked.
#include <algorithm>

#include "packs/vcs/git_run.h"
#include "packs/vcs/git_tools.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_pack_call_t;
using command_t = dovrik_vcs_command_t;

// A filter is joined to its option with '=', so a leading '-' stays part of the value. A commit
// name stands as a word of its own, where git would take such a word for an option; that is why
// the two limits differ in their third member.
constexpr dovrik_vcs_limit_t filter = {256, ""}, commit_name = {256, "", true};

// The fallback must be the same in a tool's handler and in its only_reads function: "list" for
// branches and tags, "push" for stashes. Otherwise a call without op would be judged as one
// operation and run as another.
std::string op_of(const dovrik_json_t* args, const char* fallback) {
  return dovrik_json_str(dovrik_json_object_get(args, "op"), fallback);
}

// A model that has made a branch, or found it there, goes on as if it were on it.
int tell_place(const call_t& call) {
  // The full name is needed for --verify, and it keeps a tag of the same name from being taken for
  // the branch.
  const std::string made = std::string("refs/heads/") + call.str("name");
  // With --quiet only the exit code tells. If the branch isn't there, the answer that git_branch
  // has already given stands, and 0 keeps it a success.
  if (dovrik_git_run(call.ctx, {"show-ref", "--verify", "--quiet", made}).code != 0) return 0;
  // Git prints nothing here when HEAD is detached, and the answer then says "no branch".
  std::string branch = dovrik_git_run(call.ctx, {"branch", "--show-current"}).text;
  while (branch.ends_with('\n')) branch.pop_back();
  // What git said is carried into the new answer, on a line of its own. Creating a branch mostly
  // prints nothing, and then no empty line comes first.
  const char* said = *call.out_text;
  return call.answer(0, "%s%sYou are on %s. op=switch goes to another branch.", said,
                     *said ? "\n" : "", branch.empty() ? "no branch" : branch.c_str());
}

int dovrik_tool_git_branch(const call_t& call) {
  const std::string op = op_of(call.args, "list");
  // Switching is done by checkout, the other operations by git branch. An unknown op starts out as
  // branch too and is turned down further on.
  command_t git(call, "git_branch", {op == "switch" ? "checkout" : "branch"});
  if (op == "list") {
    // Listing returns from within this block, so it needs no name and runs under the trust for
    // reading. Without remotes it shows local and remote-tracking branches alike.
    git.add(call.flag("remotes") ? "-r" : "-a")
        .flags({{"verbose", "--verbose"}, {"show_current", "--show-current"}})
        .joined("merged", "--merged=", filter)
        .joined("no_merged", "--no-merged=", filter)
        .joined("contains", "--contains=", filter);
    return dovrik_git_answer(git, DOVRIK_GIT_READING);
  }
  if (op == "create") {
    // Git reads these by position, so the name must come before the start point. Without a start
    // point the branch begins at HEAD.
    git.flags({{"force", "-f"}}).operand("name").operand("start_point", commit_name);
  } else if (op == "switch") {
    git.operand("name").add("--");  // or a folder of that name would lose its changes
  } else if (op == "delete") {
    // With -d git refuses to delete a branch that isn't merged; -D deletes it regardless.
    git.add(call.flag("force") ? "-D" : "-d").operand("name");
  } else {
    git.unknown_op();
  }
  // Create, switch and delete all meet here, and each needs a name. The line about the current
  // branch is added only after a create that succeeded, as a switch has already moved there.
  const int rc = dovrik_git_answer(git.require("name", op.c_str()), DOVRIK_GIT_TRUSTED);
  return rc == 0 && op == "create" ? tell_place(call) : rc;
}

// Serves as only_reads for branches and tags, whose handlers both fall back to list.
bool lists(const dovrik_json_t* args) {
  return op_of(args, "list") == "list";
}

// A call without op is a push, so it doesn't count as reading. The handler uses this same function
// to choose the trust, which keeps the two judgements alike.
bool shows_stashes(const dovrik_json_t* args) {
  const std::string op = op_of(args, "push");
  return op == "list" || op == "show";
}

int dovrik_tool_git_stash(const call_t& call) {
  const std::string op = op_of(call.args, "push");
  command_t git(call, "git_stash", {"stash", op});
  // -1 means that no stash is named, and no such word is then added at the end.
  int index = dovrik_tools_arg_int(call.args, "index", -1);
  const bool reads = shows_stashes(call.args);
  // Both list and show take git's diff options, and these two keep a diff or conversion program
  // named by the configuration from being started.
  if (reads) git.add("--no-ext-diff").add("--no-textconv");
  // These two work on the whole list, so an index that came along is dropped rather than handed to
  // git as a stray argument.
  if (op == "list" || op == "clear") {
    index = -1;
  } else if (op == "show") {
    // The summary gives names and numbers of changed lines but not the lines themselves, so no
    // hunks need to be filtered from the answer.
    git.add("--stat");
  } else if (op == "push") {
    // For push a further word would be a path to stash, so the index is dropped here as well.
    index = -1;
    git.flags({{"keep_index", "--keep-index"}, {"staged", "--staged"}, {"all", "--all"}});
    // all already takes in untracked files and the ignored ones besides, so the narrower option is
    // added only without it.
    if (!call.flag("all")) git.flags({{"include_untracked", "--include-untracked"}});
    git.separate("message", "-m");
    // Untracked files are looked at only when the stash would take them in. The last argument says
    // whether ignored files are among them.
    if (call.flag("all") || call.flag("include_untracked"))
      dovrik_git_screen_untracked(&git, {}, call.flag("all"));
  } else if (op == "pop" || op == "apply") {
    // Here the index is optional: without one, git takes the latest stash.
    git.flags({{"apply_index", "--index"}, {"quiet", "--quiet"}});
  } else if (op == "drop") {
    git.flags({{"quiet", "--quiet"}});
    // A missing or negative index becomes 0, so drop names its stash outright: -1 leads to
    // "stash@{0}", the latest one.
    index = std::max(index, 0);
  } else {
    git.unknown_op();
  }
  // An index of 2 becomes "stash@{2}", as the last word after the options.
  if (index >= 0) git.add("stash@{" + std::to_string(index) + "}");
  return dovrik_git_answer(git, reads ? DOVRIK_GIT_READING : DOVRIK_GIT_TRUSTED);
}

void create_tag(command_t* git) {
  const call_t& call = git->call;
  // The name goes in before the commit because git tells the two apart by their order.
  git->flags({{"force", "-f"}, {"sign", "-s"}}).operand("name");
  // A file takes precedence over a message, which is then ignored. With neither, and without sign,
  // git makes a lightweight tag.
  if (*call.str("file")) {
    // git gets the very file that was judged, also for "~" and through links.
    char path[DOVRIK_PATH_CAP];
    // This text stands for a path that can't be normalized; the second check isn't run then and so
    // can't put its own reason in place.
    const char* reason = "path does not resolve";
    if (dovrik_tools_path_normalize(call.str("file"), path) == 0 &&
        dovrik_tools_path_check_proc(path, &reason) == 0)
      git->add("-F").add(path);
    else
      git->refuse(std::string(call.str("file")) + ": " + reason, DENY);
  } else {
    git->separate("message", "-m");
  }
  // Without a commit git tags HEAD.
  git->operand("commit", commit_name);
}

int dovrik_tool_git_tag(const call_t& call) {
  const std::string op = op_of(call.args, "list");
  command_t git(call, "git_tag", {"tag"});
  // Both keys are looked at before the op is, so a list with such a name is refused as well.
  for (const char* key : {"name", "file"})
    if (*call.str(key) == '-')
      git.refuse(key + std::string(" starting with '-' rejected (option injection)"));
  if (op == "list") {
    // --list is given outright, so that git lists whichever of the filters are present. This
    // branch returns before a name is asked for.
    git.add("--list")
        .number("n", "-n", 1)
        .joined("contains", "--contains=", filter)
        .joined("merged", "--merged=", filter)
        .joined("no_merged", "--no-merged=", filter)
        .joined("points_at", "--points-at=", filter)
        .joined("sort", "--sort=", filter);
    return dovrik_git_answer(git, DOVRIK_GIT_READING);
  }
  if (op == "create") {
    create_tag(&git);
  } else if (op == "delete") {
    // Only the name goes to git here; force, message and commit have no effect on a delete.
    git.add("-d").operand("name");
  } else {
    git.unknown_op();
  }
  // Create and delete end here, and an unknown op does too, with its refusal already noted.
  return dovrik_git_answer(git.require("name", op.c_str()), DOVRIK_GIT_TRUSTED);
}

}  // namespace

// The state and risk are those of the operations that write; only_reads tells, from the arguments
// of a call, that a list is none of them.
constexpr dovrik_tool_def_t dovrik_git_branch = {
    .name = "git_branch",
    .description = "List, create, switch, or delete git branches.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"op":{"type":"string","enum":["list","create","switch","delete"],"default":"list","description":"Operation: list (default), create, switch, or delete"},
"name":{"type":"string","description":"Branch name (required for create/switch/delete)"},
"force":{"type":"boolean","description":"Force: -f for create, -D for delete"},
"remotes":{"type":"boolean","description":"List remote-tracking branches only (-r). Default lists all (-a). (list op)"},
"verbose":{"type":"boolean","description":"Show hash and subject (-v). (list op)"},
"show_current":{"type":"boolean","description":"Show current branch name only (--show-current). (list op)"},
"start_point":{"type":"string","description":"Starting point for the new branch (create op). Must not start with '-'. CR/LF rejected. Max 256 chars."},
"merged":{"type":"string","description":"List branches merged into <commit> (--merged=<value>). (list op) CR/LF rejected. Max 256 chars."},
"no_merged":{"type":"string","description":"List branches not merged into <commit> (--no-merged=<value>). (list op) CR/LF rejected. Max 256 chars."},
"contains":{"type":"string","description":"List branches that contain <commit> (--contains=<value>). (list op) CR/LF rejected. Max 256 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_branch>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .only_reads = lists,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "git",
    .subject = "op=list force",
};

// The default in the schema, the handler and shows_stashes all say push, so a call with no
// arguments at all changes the working tree.
constexpr dovrik_tool_def_t dovrik_git_stash = {
    .name = "git_stash",
    .description =
        "Stash and restore uncommitted changes. list/show are read-only; push/pop/apply/drop/clear "
        "require user approval.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"op":{"type":"string","enum":["push","pop","apply","list","show","drop","clear"],"default":"push","description":"Operation (default: push)"},
"message":{"type":"string","description":"Stash message (for push)"},
"index":{"type":"integer","description":"Stash index N for stash@{N} (for pop/apply/show/drop)"},
"include_untracked":{"type":"boolean","description":"Include untracked files (for push, --include-untracked)"},
"keep_index":{"type":"boolean","description":"Keep the index as-is while stashing (for push, --keep-index)"},
"staged":{"type":"boolean","description":"Stash only staged changes (for push, -S / --staged)"},
"all":{"type":"boolean","description":"Include untracked AND ignored files (for push, -a / --all)"},
"apply_index":{"type":"boolean","description":"Try restoring the index too (for pop/apply, --index)"},
"quiet":{"type":"boolean","description":"Suppress informational messages (-q / --quiet, for pop/apply/drop)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_stash>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .only_reads = shows_stashes,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "git",
    .subject = "op=push",
};

// The rule that name and file mustn't start with '-' is kept by the handler itself; the one for
// commit goes with the limit commit_name.
constexpr dovrik_tool_def_t dovrik_git_tag = {
    .name = "git_tag",
    .description =
        "List, create, or delete git tags.  'create' with a message produces an annotated tag (-a "
        "-m); without it, a lightweight tag.  Write ops require user approval and are denied in "
        "PLAN mode.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"op":{"type":"string","enum":["list","create","delete"],"default":"list","description":"Operation: list (default), create, delete"},
"name":{"type":"string","description":"Tag name (required for create/delete).  Must not start with '-' to prevent option injection."},
"commit":{"type":"string","description":"Commit SHA or ref to tag (default HEAD); only honoured for create.  Must not start with '-'.  CR/LF rejected. Max 256 chars."},
"message":{"type":"string","description":"Annotation message.  When supplied for create, an annotated tag (-a -m) is produced; otherwise a lightweight tag."},
"force":{"type":"boolean","description":"Replace the tag if exists (-f / --force). (create op)"},
"sign":{"type":"boolean","description":"Annotated and GPG-signed tag (-s). Requires message or file. (create op)"},
"file":{"type":"string","description":"Read tag message from file (-F <file>). Must not start with '-'. (create op)"},
"n":{"type":"integer","description":"Print <n> lines of each tag message (-n<n>). (list op)"},
"contains":{"type":"string","description":"Print only tags that contain <commit> (--contains=<value>). (list op) CR/LF rejected. Max 256 chars."},
"merged":{"type":"string","description":"Print only tags merged into <commit> (--merged=<value>). (list op) CR/LF rejected. Max 256 chars."},
"no_merged":{"type":"string","description":"Print only tags not merged into <commit> (--no-merged=<value>). (list op) CR/LF rejected. Max 256 chars."},
"points_at":{"type":"string","description":"Print only tags of the object (--points-at=<value>). (list op) CR/LF rejected. Max 256 chars."},
"sort":{"type":"string","description":"Field name to sort on (--sort=<value>). (list op) CR/LF rejected. Max 256 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_tag>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .only_reads = lists,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "git",
    .subject = "op=list force file",
    .touches = {.reads = "file"},
};
