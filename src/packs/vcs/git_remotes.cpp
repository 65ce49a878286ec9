// The git tools that know of other repositories: remote, fetch and push.
#include <algorithm>
#include <cctype>
#include <cstring>

#include "packs/vcs/git_run.h"
#include "packs/vcs/git_tools.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_pack_call_t;
using command_t = dovrik_vcs_command_t;

// No URL, no path and no option. "" stands for the usual remote.
bool is_remote_name(std::string_view name) {
  // The leading '-' would make an option of the name for git, and "." and ".." are paths although
  // each character in them is allowed. An empty name passes, as std::all_of is true of nothing. A
  // name with a slash, such as "team/fork", fails even if a remote is configured under it.
  return !name.starts_with('-') && name != "." && name != ".." &&
         std::all_of(name.begin(), name.end(), [](unsigned char c) {
           // The range test comes first because in some locales isalnum accepts bytes above 0x7f.
           // Taking the character as unsigned keeps it within what isalnum is defined for.
           return c < 0x80 && (isalnum(c) || c == '-' || c == '.' || c == '_');
         });
}

// To git any other word is a path, and the repository there has hooks of its own.
int need_remote(const call_t& call, bool is_fetch) {
  // The handlers give their "remote" operand the same default, so the name looked up here is the
  // one that git gets.
  const std::string name = *call.str("remote") ? call.str("remote") : "origin";
  const dovrik_git_config_t config;
  // A configuration that could not be read holds no keys, and every remote would then be reported
  // as unknown.
  if (!config.error.empty()) return call.answer(-1, "%s", config.error.c_str());
  // Besides, one can fetch from a group and push to what has but an address for that.
  if (config.has("remote." + name + ".url") ||
      config.has(is_fetch ? "remotes." + name : "remote." + name + ".pushurl"))
    return 0;
  // Outside of a repository git says so.
  if (dovrik_git_run(call.ctx, {"rev-parse", "--git-dir"}).code == 128) return 0;
  // A path ends here too: for "../other" the key would be "remote.../other.url", which is not
  // there unless a remote was set up by that very name.
  return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "no remote is called '%s'", name.c_str());
}

bool is_plan(const dovrik_tool_ctx_t* ctx) {
  return ctx && ctx->perm.mode == DOVRIK_PERMISSION_MODE_PLAN;
}

// ---- git_remote

constexpr struct remote_op_t {
  // Points at a string literal, so name.data() ends in a NUL and can be handed on as a C string,
  // as the handler does.
  std::string_view name;
  // Follows "remote" on the command line. Listing has no subcommand in git, so its entry is the
  // option that adds the URLs: "git remote -v".
  const char* subcommand;
  // Means that nothing is changed here, not that git stays offline: "show" reads and yet connects.
  bool reads;
  const char* second = nullptr;  // the argument that it needs besides the name
} remote_ops[] = {
    {"list", "-v", true},        {"get_url", "get-url", true},
    {"show", "show", true},      {"add", "add", false, "url"},
    {"remove", "remove", false}, {"rename", "rename", false, "new_name"},
    {"prune", "prune", false},   {"set_url", "set-url", false, "url"},
};

// An absent "op" falls back to "list", while an unknown one gives null, which callers must test
// for. The result points into the static table and stays valid.
const remote_op_t* remote_op(const dovrik_json_t* args) {
  for (const remote_op_t& op : remote_ops)
    if (op.name == dovrik_json_str(dovrik_json_object_get(args, "op"), "list")) return &op;
  return nullptr;
}

// An unknown operation counts as a writing one. When this is true, remote_op(args) is therefore
// not null.
bool reads_remotes(const dovrik_json_t* args) {
  const remote_op_t* op = remote_op(args);
  return op && op->reads;
}

// Only these two operations talk to the server of a remote that is already configured; the others
// work on the configuration and local refs.
void list_server(const dovrik_json_t* args, dovrik_touches_t* out) {
  const remote_op_t* op = remote_op(args);
  if (op && (op->name == "show" || op->name == "prune"))
    out->add(DOVRIK_TOUCH_CONNECT, dovrik_tools_arg_str(args, "name"));
}

// Words are added in the order in which git expects them: subcommand, options, name, second
// argument. For set_url with "push" that is "remote", "set-url", "--push", then the name and the
// URL. Mistakes are collected in the command, and dovrik_git_answer returns them before it starts
// git.
int dovrik_tool_git_remote(const call_t& call) {
  command_t git(call, "git_remote", {"remote"});
  // These limits hold whatever the operation is, and repeat those stated in the schema below;
  // change both together.
  git.check("name", {256, "", true})
      .check("url", {1024, "", true})
      .check("new_name", {256, "", true});
  const remote_op_t* op = remote_op(call.args);
  if (!op) return git.unknown_op().error();
  git.add(op->subcommand);
  // Must return before the name is required below, as listing takes none.
  if (op->name == "list") return dovrik_git_answer(git, DOVRIK_GIT_READING);

  const std::string name = call.str("name");
  // False for reading operations, so "dry_run" makes no difference to them.
  const bool previews = !op->reads && call.dry_run();
  if (op->name == "rename" && name.empty()) git.refuse("'name' (old) required for rename");
  // Git's own "remote show" would also take a URL and connect to it. An unusual name such as
  // "team/fork" is still accepted if the repository's configuration gives it a URL; one that is
  // set only in the user's configuration does not count. The configuration is read only when the
  // name is unusual.
  if (op->name == "show" && !is_remote_name(name) &&
      !dovrik_git_config_t().repository.count("remote." + name + ".url"))
    git.refuse("show takes the name of a remote, not a URL or path");
  if (op->name == "get_url") git.flags({{"push", "--push"}, {"all", "--all"}});
  if (op->name == "set_url") git.flags({{"push", "--push"}});
  // Of the writing operations only prune has a dry run in git itself, so it goes on to run git,
  // while the others are answered with a text below.
  if (op->name == "prune" && previews) git.add("--dry-run");
  git.require("name", op->name.data()).operand("name");
  if (op->second) git.require(op->second, op->name.data()).operand(op->second);

  // With DOVRIK_GIT_READING, invocation_t forbids all protocols if the repository names a
  // transport program. That suits operations that need no server, but show could not do its work
  // then.
  if (op->reads)
    return dovrik_git_answer(git, op->name == "show" ? DOVRIK_GIT_CONNECTING : DOVRIK_GIT_READING);
  // With an error pending this is skipped, so that dovrik_git_answer reports the error instead of
  // a preview of a command that could not run.
  if (previews && op->name != "prune" && !git.error())
    return call.answer(
        0, "[dry_run] git_remote %s: would run 'git remote %s'. Run without dry_run=true to apply.",
        op->name.data(), op->subcommand);
  return dovrik_git_answer(
      git, DOVRIK_GIT_PUBLISHING,
      previews ? "[dry_run] git_remote prune: --dry-run output below; no refs pruned.\n" : "");
}

int dovrik_tool_git_remote_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  // Who allows changes has not agreed to another server.
  if (!reads_remotes(args)) return *dovrik_tools_arg_str(args, "url") ? ASK : 0;
  // No null test is needed: an unknown operation has already returned above as a writing one.
  const bool connects = remote_op(args)->name == "show";
  // A repository that sets, say, remote.origin.uploadpack or core.sshCommand picks a program that
  // runs on connecting. names_transport_program is also true when the configuration could not be
  // read, so that case asks as well.
  return connects && dovrik_git_config_t().names_transport_program() ? MUST_ASK : 0;
}

// ---- git_fetch

// A plain fetch only adds to what is known of the remote, and so counts as reading it.
bool only_adds(const dovrik_json_t* args) {
  // The first two delete refs, "force" overwrites them, and "set_upstream" writes to the branch's
  // configuration.
  for (const char* key : {"prune", "prune_tags", "force", "set_upstream"})
    if (dovrik_pack_flag(args, key)) return false;
  // A positive depth moves the boundary of a shallow history and can cut off commits that were
  // reachable before. Zero stands for unset.
  return dovrik_tools_arg_int(args, "depth", 0) <= 0;
}

// As a reading call it runs in a dry session too.
bool is_dry_run(const call_t& call) {
  return call.dry_run() || (call.ctx && call.ctx->dry_run);
}

// Also registered as the tool's precheck. With "all" there is no single name to look up, and the
// handler leaves "remote" out.
int precheck_fetch(const call_t& call) {
  return call.flag("all") ? 0 : need_remote(call, true);
}

int dovrik_tool_git_fetch(const call_t& call) {
  // Repeated here, so the handler does not depend on the precheck having run.
  if (const int rc = precheck_fetch(call)) return rc;
  command_t git(call, "git_fetch", {"fetch"});
  if (is_dry_run(call)) git.add("--dry-run");
  // Flags become words of their own, while a depth of 5 becomes "--depth=5".
  git.flags({{"all", "--all"},
             {"prune", "--prune"},
             {"prune_tags", "--prune-tags"},
             {"tags", "--tags"},
             {"no_tags", "--no-tags"},
             {"force", "--force"},
             {"set_upstream", "--set-upstream"},
             {"unshallow", "--unshallow"},
             {"verbose", "--verbose"},
             {"quiet", "--quiet"}})
      .number("depth", "--depth=", 1);
  // Nobody was asked, and the check has not seen the configurations of submodules.
  if (is_plan(call.ctx)) git.add("--no-recurse-submodules");
  // Git refuses a remote together with --all. Without the default it would pick the current
  // branch's upstream remote, which may not be the one that need_remote looked up.
  if (!call.flag("all")) git.operand("remote", {}, "origin");
  return dovrik_git_answer(
      git, DOVRIK_GIT_CONNECTING,
      is_dry_run(call) ? "[dry_run] git_fetch: --dry-run output below; no local refs updated.\n"
                       : "");
}

// The strictest answer comes first: a URL or path is denied even in plan mode. An empty "remote"
// passes as the usual one, and with "all" the argument is not examined because it is not used.
int dovrik_tool_git_fetch_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  if (!dovrik_pack_flag(args, "all") && !is_remote_name(dovrik_tools_arg_str(args, "remote")))
    return DENY;
  // Stands before the plan mode test, so that such a fetch needs consent there too.
  if (dovrik_pack_flag(args, "force") || dovrik_git_config_t().names_transport_program())
    return MUST_ASK;
  return is_plan(ctx) ? 0 : ASK;
}

// ---- git_push

// The commits that the remote lacks, as far as is known here.
std::string published(const call_t& call) {
  // Without arguments this runs "log --oneline HEAD --not --remotes=origin --". "all" replaces the
  // branch by all local ones, as in the push itself. "tags" alone lists from the tags without
  // HEAD, and "tags" with a branch lists from both.
  const char *remote = call.str("remote"), *branch = call.str("branch");
  // A word starting with '-' would be an option to git log, and '+' belongs to a refspec, not to a
  // revision.
  const bool names_branch = *branch && !strchr("-+", *branch);
  dovrik_vcs_words_t words = {"log", "--oneline"};
  if (call.flag("tags")) words.push_back("--tags");
  if (call.flag("all"))
    words.push_back("--branches");
  else if (names_branch || !call.flag("tags"))
    words.push_back(names_branch ? branch : "HEAD");
  const std::string known = std::string("--remotes=") + (*remote ? remote : "origin");
  // "--not" turns round every revision after it, so it must follow the tips to be listed. The
  // closing "--" keeps git from taking a revision for a file name.
  words.insert(words.end(), {"--not", known, "--"});
  const auto log = dovrik_git_run(call.ctx, words, 10000);
  // A failed log gives no text, so that git's error message does not appear as a list of commits.
  return log.code == 0 ? log.text : "";
}

// Unlike fetch, this looks up the remote with "all" as well, since pushing all branches still goes
// to one remote.
int precheck_push(const call_t& call) {
  return need_remote(call, false);
}

int dovrik_tool_git_push(const call_t& call) {
  if (const int rc = precheck_push(call)) return rc;
  command_t git(call, "git_push", {"push"});
  git.flags({{"dry_run", "--dry-run"}, {"force", "--force"}});
  // A plain force takes precedence; the lease is then not passed on.
  if (!call.flag("force")) git.flags({{"force_with_lease", "--force-with-lease"}});
  // The remote has to be filled in before the branch: for "main" alone the words end in "origin
  // main". Without the default git would take "main" for the remote.
  git.flags({{"force_if_includes", "--force-if-includes"},
             {"set_upstream", "--set-upstream"},
             {"tags", "--tags"},
             {"all", "--all"},
             {"prune", "--prune"},
             {"follow_tags", "--follow-tags"},
             {"atomic", "--atomic"},
             {"no_verify", "--no-verify"},
             {"verbose", "--verbose"},
             {"quiet", "--quiet"}})
      .joined("signed", "--signed=", {32})
      .operand("remote", {}, "origin");
  if (!call.flag("all")) git.operand("branch");  // git refuses the two together
  // Comes before the push because a successful one moves the tracking refs, after which published
  // would find nothing left to list.
  dovrik_vcs_leave_summary(git, published);
  return dovrik_git_answer(
      git, DOVRIK_GIT_PUBLISHING,
      call.dry_run() ? "[dry_run] git_push: --dry-run output below; no refs updated on remote.\n"
                     : "");
}

int dovrik_tool_git_push_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  // The refused forms would slip past the test for protected branches, which sees only the text:
  // "HEAD:main" ends up on main, and "@{-1}" stands for whichever branch was checked out before.
  const char* branch = dovrik_tools_arg_str(args, "branch");
  // An option, or a refspec that forces, names another destination or matches many branches.
  if (!is_remote_name(dovrik_tools_arg_str(args, "remote")) || *branch == '-' || *branch == '+' ||
      strpbrk(branch, ":*") || strncmp(branch, "@{", 2) == 0)
    return DENY;
  const bool is_protected = dovrik_git_is_protected_branch(branch);
  // Force is decided first, so that a protected branch is denied before the milder rule below can
  // turn it into a question.
  if (dovrik_pack_flag(args, "force")) return is_protected ? DENY : MUST_ASK;
  // "all" and "tags" send more than the named branch, so the test of that one name says too little
  // about them. A push with a lease to an unprotected branch stays at ASK.
  return is_protected || dovrik_pack_flag(args, "all") || dovrik_pack_flag(args, "tags") ? MUST_ASK
                                                                                         : ASK;
}

}  // namespace

// A new operation needs a row in remote_ops as well as its place in the enum here, and an entry in
// list_server if it connects. Whether a call only reads is decided by its "op", not for the tool
// as a whole.
constexpr dovrik_tool_def_t dovrik_git_remote = {
    .name = "git_remote",
    .description =
        "List, query, add, or remove git remotes.  Read ops (list, get_url, show) are Plan-mode "
        "safe; write ops (add, remove, rename, prune, set_url) require user approval and are "
        "denied in PLAN mode.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"op":{"type":"string","enum":["list","get_url","show","add","remove","rename","prune","set_url"],"default":"list","description":"Operation: list (default), get_url, show, add, remove, rename, prune, set_url"},
"name":{"type":"string","description":"Remote name (required for get_url/show/add/remove/prune/set_url; old name for rename).  Must not start with '-'. CR/LF rejected. Max 256 chars."},
"url":{"type":"string","description":"Remote URL (required for add/set_url; new URL for set_url).  Plain string; git interprets git/https/ssh schemes.  Must not start with '-'. CR/LF rejected. Max 1024 chars."},
"new_name":{"type":"string","description":"New remote name (required for rename).  Must not start with '-'. CR/LF rejected. Max 256 chars."},
"push":{"type":"boolean","description":"Operate on push URLs (get_url/set_url --push)"},
"all":{"type":"boolean","description":"Show all URLs for get_url (--all)"},
"dry_run":{"type":"boolean","description":"Dry run for prune (-n / --dry-run). Output is prefixed with [dry_run]."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_remote>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .only_reads = reads_remotes,
    .check_permission = dovrik_tool_git_remote_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "git",
    .subject = "op=list name url",
    .touches = {.list = list_server, .others = "url"},
};

// A new flag goes into the handler's list too, and into only_adds if it deletes or overwrites
// anything; otherwise the call would still count as reading.
constexpr dovrik_tool_def_t dovrik_git_fetch = {
    .name = "git_fetch",
    .description =
        "Fetch from a remote. Arbitrary URL remotes are denied; named remotes require user "
        "approval.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"remote":{"type":"string","minLength":1,"description":"Remote name (default \"origin\")"},
"all":{"type":"boolean","description":"Fetch all remotes (--all)"},
"prune":{"type":"boolean","description":"Remove tracking refs for deleted remote branches (--prune)"},
"prune_tags":{"type":"boolean","description":"Prune local tags no longer on remote and clobber changed tags (-P / --prune-tags)"},
"tags":{"type":"boolean","description":"Fetch all tags and associated objects (-t / --tags)"},
"no_tags":{"type":"boolean","description":"Do not fetch tags (-n / --no-tags)"},
"force":{"type":"boolean","description":"Force overwrite of local reference (-f / --force)"},
"set_upstream":{"type":"boolean","description":"Set upstream for git pull/fetch (--set-upstream)"},
"depth":{"type":"integer","description":"Deepen history of shallow clone (--depth=<n>). 0 = unset."},
"unshallow":{"type":"boolean","description":"Convert to a complete repository (--unshallow)"},
"verbose":{"type":"boolean","description":"Be more verbose (-v / --verbose)"},
"quiet":{"type":"boolean","description":"Be more quiet (-q / --quiet)"},
"dry_run":{"type":"boolean","description":"Pass --dry-run to git fetch.  Connects to the remote and reports which refs would change, but updates no local refs.  Output is prefixed with [dry_run]."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_fetch>,
    .state = NETWORK,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .only_reads = only_adds,
    .check_permission = dovrik_tool_git_fetch_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck_fetch>,
    .permission_group = "read",
    .restraining_group = "git",
};

// Has no only_reads, unlike the two tools above, so no push is declared as reading, not even a dry
// run. The preview comes from published, the same function that the handler uses for its summary.
// A new flag that widens what is pushed belongs in dovrik_tool_git_push_check as well.
constexpr dovrik_tool_def_t dovrik_git_push = {
    .name = "git_push",
    .description =
        "Push commits to a remote. --force to main/master is always denied; --force to other "
        "branches requires confirmation even in bypass mode; main/master target always requires "
        "confirmation even in bypass mode; --force-with-lease and normal push require user "
        "approval (BYPASS overrides).",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"remote":{"type":"string","minLength":1,"description":"Remote name (default \"origin\")"},
"branch":{"type":"string","description":"Branch to push (main/master always requires confirmation even in bypass mode)"},
"set_upstream":{"type":"boolean","description":"Set upstream tracking (-u / --set-upstream)"},
"force_with_lease":{"type":"boolean","description":"Safe force-push: only if remote matches expected (--force-with-lease)"},
"force":{"type":"boolean","description":"Hard force-push (--force). main/master: always denied. Other branches: requires confirmation even in bypass mode."},
"force_if_includes":{"type":"boolean","description":"Require remote updates to be integrated locally (--force-if-includes)"},
"tags":{"type":"boolean","description":"Push all tags, plus the branch if one is named (--tags)"},
"all":{"type":"boolean","description":"Push all branches (--all)"},
"prune":{"type":"boolean","description":"Prune locally removed refs (--prune)"},
"follow_tags":{"type":"boolean","description":"Push missing but relevant tags (--follow-tags)"},
"atomic":{"type":"boolean","description":"Request atomic transaction on remote side (--atomic)"},
"no_verify":{"type":"boolean","description":"Bypass pre-push hook (--no-verify)"},
"verbose":{"type":"boolean","description":"Be more verbose (-v / --verbose)"},
"quiet":{"type":"boolean","description":"Be more quiet (-q / --quiet)"},
"signed":{"type":"string","description":"GPG sign the push (--signed=VALUE, e.g. 'yes','no','if-asked'). CR/LF rejected. Max 32 chars."},
"dry_run":{"type":"boolean","description":"Pass --dry-run to git push.  Connects to the remote and reports what would be sent, but writes no refs.  Output is prefixed with [dry_run]."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_push>,
    .state = NETWORK,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .is_destructive = true,
    .check_permission = dovrik_tool_git_push_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck_push>,
    .preview = dovrik_vcs_preview<published>,
    .permission_group = "edit",
    .restraining_group = "git",
};
