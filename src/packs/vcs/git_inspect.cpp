// The git tools that only read: status, diff, log, show and blame. They run unasked, so they start
// no program that the repository names, and show no file from outside it and none that read_file
// would refuse.
#include <cstring>

#include "base/split.h"
#include "packs/vcs/git_run.h"
#include "packs/vcs/git_tools.h"
#include "packs/vcs/secret_hunks.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_pack_call_t;
using command_t = dovrik_vcs_command_t;

// Looking into a submodule's files would obey the submodule's configuration.
constexpr char shallow_submodules[] = "--ignore-submodules=dirty";

// A subcommand that may print hunks, in one form whatever the configuration says.
command_t comparing(const call_t& call, const std::string& subcommand, const char* tool) {
  // The -c settings stand before the subcommand because git takes them only there. With
  // diff.relative off, names start from the top of the work tree, which is how may_read takes
  // them. The fixed a/ and b/ prefixes, the absence of colour and the kept space on empty context
  // lines give the hunk filter one form to parse, whatever the user's or the repository's
  // configuration asks for. --no-ext-diff and --no-textconv keep git from running a diff or
  // conversion program that the configuration names.
  return {call,
          tool,
          {"-c", "diff.relative=false", "-c", "diff.suppressBlankEmpty=false", subcommand,
           "--no-ext-diff", "--no-textconv", "--no-color", "--src-prefix=a/", "--dst-prefix=b/"}};
}

// git's names start from the top of the work tree, unless they begin with "./" or "../".
bool may_read(const call_t& call, const std::string& name) {
  // With root /w, the name "src/a.c" is judged as /w/src/a.c, while "../a.c" is judged as
  // ./../a.c, from the current directory. Without a project root there is nothing to put in front,
  // so each name then counts from the current directory.
  const char* root = dovrik_tools_project_root();
  const bool from_here = !root || name.starts_with("./") || name.starts_with("../");
  return dovrik_tools_perm_may_read(call.ctx, ((from_here ? "." : root) + ("/" + name)).c_str(),
                                    root);
}

// How many commits a log holds; more where its form doesn't tell them from their lines.
size_t commits_in(std::string_view log) {
  // A plain log begins each commit with "commit " at the start of a line, and a graph puts its
  // drawing before it, as in "* commit 3f2a". A message line is indented, so "    commit to this"
  // has the word at 4 and no star before it, and isn't counted.
  const auto lines = dovrik_split(log, '\n');
  const auto is_head = [](std::string_view line) {
    const size_t at = line.find("commit ");
    return at == 0 || (at != line.npos && line.find('*') < at);  // in a graph
  };
  // With oneline or a pretty format the first line is no such head. Then each line counts: 20
  // lines of oneline output count as 20 commits. An empty log counts its lines too.
  if (lines.empty() || !is_head(lines[0])) return lines.size();
  return size_t(std::count_if(lines.begin(), lines.end(), is_head));
}

// `most` is the number of commits that a log was held to unasked.
int answer_with_hunks(const command_t& git, size_t most = 0) {
  // An error noted while the words were put together ends the call here, before git runs. The
  // handlers can thus go on adding words after a refusal and leave it to this line.
  if (git.error()) return git.error();
  dovrik_vcs_output_t output = dovrik_git_run(git.call.ctx, git.words());
  const dovrik_secret_snapshot_t secrets;
  // The filter has to know how the lines are marked: a graph puts its drawing before each line,
  // and a word diff marks changes within lines. Where both flags are set, the graph decides.
  const dovrik_hunks_form_t form = git.call.flag("graph")       ? DOVRIK_HUNKS_GIT_GRAPH
                                   : git.call.flag("word_diff") ? DOVRIK_HUNKS_GIT_WORDS
                                                                : DOVRIK_HUNKS_GIT;
  // Hunks are judged by the file names that git prints, since a commit or range may touch files
  // that the caller didn't name. This must come before the count and the answer, both of which use
  // the filtered text.
  output.text = dovrik_vcs_without_secret_hunks(
      output.text, form, [&git](const std::string& name) { return may_read(git.call, name); });
  // A log of exactly `most` commits may have been cut off, so the note appears at 20 of 20 but not
  // at 19. With `most` at 0, as for diff, show and a log with a valid count, nothing is counted.
  // The note is added after the filter, so it isn't parsed as part of the log.
  if (most && commits_in(output.text) >= most)
    output.text +=
        "\n[at most " + std::to_string(most) + " commits shown; for more, count takes up to 1000]";
  return dovrik_vcs_answer(git.call, output);
}

// PATH of "REV:PATH" and ":STAGE:PATH"; NULL for any other revision.
const char* path_in(const char* revision) {
  // This must come before the loop, which would take the first colon of ":/fix typo" for the start
  // of a path.
  if (revision[0] == ':' && revision[1] == '/') return nullptr;  // a commit, by its message
  // The stages of the index are 0 to 3. ":2:src/a.c" gives "src/a.c", whereas ":src/a.c", without
  // a stage, falls through to the loop and gives the same path from its first colon.
  if (revision[0] == ':' && revision[1] >= '0' && revision[1] <= '3' && revision[2] == ':')
    return revision + 3;
  // A colon within braces belongs to the revision: "HEAD@{12:30}" and "HEAD^{/fix: typo}" name no
  // path, but "HEAD@{12:30}:src/a.c" gives "src/a.c". A closing brace without an opening one is
  // passed over, so the depth doesn't go below zero.
  for (int braces = 0; *revision; revision++) {
    if (*revision == '{') braces++;
    if (*revision == '}' && braces) braces--;
    if (*revision == ':' && !braces) return revision + 1;
  }
  return nullptr;
}

// A revision may stand for the content of a file, by its path or by the id that a diff has shown.
void screen_revision(command_t* git, const std::string& revision) {
  // After an earlier refusal the answer is settled, so no further git process is started for it.
  if (git->error()) return;
  // A revision with a path is judged by that path alone and returns either way. Going on to the
  // check for a blob would refuse "HEAD:src/a.c" even where the file may be read, since it does
  // name a file's content.
  if (const char* path = path_in(revision.c_str())) {
    if (!may_read(git->call, path))
      git->refuse(std::string("'") + path + "' may not be read", DENY);
    return;
  }
  // Nothing needs looking up for an empty end of a range or for HEAD, which saves a process. A
  // word starting with '-' would be an option to rev-parse, not a revision.
  if (revision.empty() || revision == "HEAD" || revision.starts_with('-')) return;
  // The suffix asks git to follow the name to a blob, so a tag that points to a blob is found as
  // well. The id from the index line of a diff exits with 0 and is refused, as it carries no path
  // to judge. A branch or commit leads to no blob, exits with another code and passes.
  const auto blob =
      dovrik_git_run(git->call.ctx, {"rev-parse", "-q", "--verify", revision + "^{blob}"});
  if (blob.code == 0)
    git->refuse("'" + revision + "' is the content of a file; name that, as in HEAD:PATH", DENY);
}

// The same for what may be a range.
void screen_revisions(command_t* git, const std::string& range) {
  // The whole is screened first, since two dots may also stand in a path: "HEAD:a..b" names the
  // file a..b.
  screen_revision(git, range);
  const size_t dots = range.find("..");
  if (dots == range.npos) return;
  screen_revision(git, range.substr(0, dots));
  // Adding the comparison skips the third dot. In "A..B" the dots are at 1 and the rest starts at
  // 3; in "A...B" it starts at 4. For "A.." the index reads the string's terminator and the rest
  // is empty, which screen_revision lets pass.
  screen_revision(git, range.substr(dots + 2 + (range[dots + 2] == '.')));
}

// Status prints names and states but no content of files, so it goes straight to dovrik_git_answer
// and not through the hunk filter.
int dovrik_tool_git_status(const call_t& call) {
  command_t git(call, "git_status", {"status", shallow_submodules});
  // Untracked files are shown unless the caller says false. The option is given in both cases, so
  // that status.showUntrackedFiles in the configuration doesn't decide.
  git.flags({{"short", "--short"},
             {"branch", "--branch"},
             {"porcelain", "--porcelain"},
             {"show_stash", "--show-stash"},
             {"ignored", "--ignored"},
             {"no_renames", "--no-renames"},
             {"ahead_behind", "--ahead-behind"}})
      .add(call.flag("untracked", true) ? "--untracked-files=normal" : "--untracked-files=no");
  return dovrik_git_answer(git, DOVRIK_GIT_READING);
}

// Three checks meet here: the revisions are screened before git runs, the paths must lie in the
// project, and the hunks of what git prints are filtered by file.
int dovrik_tool_git_diff(const call_t& call) {
  command_t git = comparing(call, "diff", "git_diff");
  // "full" isn't in the list below, so it adds no option and git prints its usual patch. A format
  // that the list doesn't know ends the same way.
  git.add(shallow_submodules).flags({{"cached", "--cached"}});
  for (const std::string format :
       {"stat", "numstat", "name-only", "name-status", "raw", "patch-with-stat"})
    if (format == call.str("format")) git.add("--" + format);
  // The limits in braces are the greatest lengths, as the tool's description gives them. Where
  // both range and commit are set, range is used and commit is ignored; the screening below makes
  // the same choice and must go on doing so, or it would judge a revision other than the one git
  // gets.
  git.flags({{"ignore_all_space", "--ignore-all-space"},
             {"detect_renames", "-M"},
             {"detect_copies", "-C"},
             {"text", "--text"},
             {"reverse", "-R"},
             {"full_index", "--full-index"},
             {"word_diff", "--word-diff"}})
      .joined("diff_filter", "--diff-filter=", {64})
      .joined("find", "-S", {256})
      .operand(*call.str("range") ? "range" : "commit", {256})
      .paths("path");
  screen_revisions(&git, call.str(*call.str("range") ? "range" : "commit"));
  // A path outside the work tree can make git diff compare plain files instead of what the
  // repository holds, so one such path refuses the whole call.
  const dovrik_vcs_words_t paths = dovrik_vcs_paths(call.args, "path");
  for (const std::string& written : paths) {
    char path[DOVRIK_PATH_CAP];
    if (dovrik_tools_path_normalize_entry(written.c_str(), path) != 0 ||
        !dovrik_tools_path_in_project(path))
      git.refuse("'" + written + "' is outside the working tree", DENY);
  }
  // Given exactly two operands, git may compare them as plain files, tracked or not.
  for (size_t n = paths.size(); n == 1 || n == 2; n++) git.add(paths[0]);
  return answer_with_hunks(git);
}

// The value is joined to its option with '=', so one that starts with '-' remains a value. An
// empty value adds nothing. A refusal doesn't return here, but answer_with_hunks stops on it
// before git runs.
void add_log_filter(command_t* git, const std::string& key, size_t max) {
  const char* value = git->call.str(key.c_str());
  if (strlen(value) > max) git->refuse("'" + key + "' exceeds " + std::to_string(max) + " chars");
  if (strpbrk(value, "\r\n")) git->refuse("'" + key + "' contains CR/LF");
  if (*value) git->add("--" + key + "=" + value);
}

// The log takes no revision from the caller, only --all, so there is none to screen; what its
// patches show is left to the hunk filter.
int dovrik_tool_git_log(const call_t& call) {
  constexpr int usual_count = 20;
  // A count that is missing or not within 1 to 1000 gives 20 commits: 0, -5 and 5000 all do. Only
  // then is 20 also handed to answer_with_hunks, so a caller who asks for 20 gets no note about
  // the limit.
  const int count = dovrik_tools_arg_int(call.args, "count", 0);
  const bool is_counted = count >= 1 && count <= 1000;
  command_t git = comparing(call, "log", "git_log");
  git.add("-n" + std::to_string(is_counted ? count : usual_count));
  // Git follows renames for a single path only, so other numbers are refused with a reason that
  // names the argument.
  if (call.flag("follow") && dovrik_vcs_paths(call.args, "path").size() != 1)
    git.refuse("'follow' requires exactly one path");
  git.number("skip", "--skip=", 1)
      .flags({{"oneline", "--oneline"},
              {"all", "--all"},
              {"follow", "--follow"},
              {"stat", "--stat"},
              {"graph", "--graph"},
              {"patch", "--patch"},
              {"name_only", "--name-only"},
              {"name_status", "--name-status"},
              {"reverse", "--reverse"},
              {"merges", "--merges"},
              {"no_merges", "--no-merges"},
              {"first_parent", "--first-parent"},
              {"decorate", "--decorate"}})
      .joined("pretty", "--pretty=", {128})
      .joined("diff_filter", "--diff-filter=", {64});
  // These keys are also the names of git's options. The patterns may have 256 characters, the
  // dates 64.
  for (const char* key : {"grep", "author", "committer"}) add_log_filter(&git, key, 256);
  for (const char* key : {"since", "until"}) add_log_filter(&git, key, 64);
  return answer_with_hunks(git.paths("path"), is_counted ? 0 : usual_count);
}

// For "HEAD:src/a.c" git prints the bare file with no diff header, so the hunk filter has no name
// to go by. The screening of the revision is what keeps a file that may not be read from being
// shown this way.
int dovrik_tool_git_show(const call_t& call) {
  command_t git = comparing(call, "show", "git_show");
  git.flags({{"stat", "--stat"}, {"name_only", "--name-only"}, {"name_status", "--name-status"}})
      .number("abbrev", "--abbrev=", 0)
      .joined("pretty", "--pretty=", {128})
      .joined("diff_filter", "--diff-filter=", {64})
      .operand("ref", {}, "HEAD")
      .paths("path");
  // Without a ref this screens an empty string, which passes, while git gets HEAD. A range such as
  // "main..topic" has both ends looked at.
  screen_revisions(&git, call.str("ref"));
  return answer_with_hunks(git);
}

// git quotes a line of blame.ignoreRevsFile that is no commit, so the file counts as read.
void screen_ignored_revs(command_t* git) {
  const dovrik_git_config_t config;
  constexpr char key[] = "blame.ignorerevsfile";
  // Without the setting in either configuration git has no such file to read, and the command
  // stays as it is.
  if (!config.repository.count(key) && !config.user.count(key)) return;
  // This empties the list that git filled from the configuration, so it must come before the files
  // that are added back below; placed after them it would drop those too.
  git->add("--no-ignore-revs-file");
  const char* root = dovrik_tools_project_root();
  // The user's file and the repository's are judged one by one. One that may not be read is left
  // out and the blame goes on without it. Without a project root neither is added back.
  for (const auto* owner : {&config.user, &config.repository}) {
    const auto setting = owner->find(key);
    // The test for an empty value is needed before the strchr below, which finds the terminating
    // zero of its own string and would take an empty name for an absolute one.
    if (!root || setting == owner->end() || setting->second.empty()) continue;
    const std::string& name = setting->second;
    // A relative name counts from the project root: "revs.txt" under /w becomes /w/revs.txt. Names
    // that start with '/' or '~' stay as written. Git gets the normalized path rather than the
    // words of the configuration.
    const std::string written = strchr("/~", name[0]) ? name : std::string(root) + "/" + name;
    char path[DOVRIK_PATH_CAP];
    if (dovrik_tools_path_normalize(written.c_str(), path) == 0 &&
        dovrik_tools_perm_may_read(git->call.ctx, written.c_str(), root))
      git->add(std::string("--ignore-revs-file=") + path);
  }
}

// The options for the ignored revisions go in before the caller's own. --no-textconv keeps git
// from running a conversion program that the configuration names.
int dovrik_tool_git_blame(const call_t& call) {
  command_t git(call, "git_blame", {"blame", "--no-textconv"});
  screen_ignored_revs(&git);
  git.require("path")
      .flags({{"porcelain", "--porcelain"},
              {"show_email", "--show-email"},
              {"show_name", "--show-name"},
              {"show_number", "--show-number"},
              {"long", "-l"},
              {"ignore_whitespace", "-w"},
              {"minimal", "--minimal"}})
      .number("abbrev", "--abbrev=", 0)
      .joined("ignore_rev", "--ignore-rev=", {256})
      .operand("ref");
  const int start = dovrik_tools_arg_int(call.args, "line_start", 0);
  const int end = dovrik_tools_arg_int(call.args, "line_end", 0);
  if (start > 0)
    git.add("-L" + std::to_string(start) + (start <= end ? "," + std::to_string(end) : ""));
  return dovrik_git_answer(git.paths("path"), DOVRIK_GIT_READING);
}

}  // namespace

// A constexpr object would be visible in its own source file only; an extern declaration seen
// earlier from a header is what lets the table in git_pack.cpp take its address. The property
// names in the schema are the keys that the handler looks up, so the two must be changed together.
constexpr dovrik_tool_def_t dovrik_git_status = {
    .name = "git_status",
    .description = "Show the working tree status.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"porcelain":{"type":"boolean","description":"Machine-readable porcelain format"},
"untracked":{"type":"boolean","description":"Include untracked files (default true)"},
"short":{"type":"boolean","description":"Show status concisely (-s / --short)"},
"branch":{"type":"boolean","description":"Show branch information (-b / --branch)"},
"show_stash":{"type":"boolean","description":"Show stash information (--show-stash)"},
"ignored":{"type":"boolean","description":"Show ignored files (--ignored)"},
"no_renames":{"type":"boolean","description":"Do not detect renames (--no-renames)"},
"ahead_behind":{"type":"boolean","description":"Compute full ahead/behind values (--ahead-behind)"}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_status>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"Show which files have changed.", ""},
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
};

// The lengths told to the model repeat the limits in the handler: 256 for commit, range and find,
// 64 for diff_filter. A new format needs a place both in this enum and in the handler's list, or
// it would yield the plain patch.
constexpr dovrik_tool_def_t dovrik_git_diff = {
    .name = "git_diff",
    .description =
        "Show git diff for the working tree, staged changes, or a specific commit/range. Supports "
        "output formats (full/stat/name-only/name-status) and commit ranges.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File path(s) to diff (string or array)"},
"commit":{"type":"string","description":"Compare against this commit/ref (single ref, not a range). CR/LF rejected. Max 256 chars."},
"range":{"type":"string","description":"Commit range in A..B or A...B format (e.g. 'main..feature', 'HEAD~2..HEAD'). CR/LF rejected. Max 256 chars."},
"cached":{"type":"boolean","description":"Show staged changes (--cached)"},
"format":{"type":"string","enum":["full","stat","numstat","name-only","name-status","raw","patch-with-stat"],"default":"full","description":"Output format: full=unified diff (default), stat=summary statistics, numstat=numeric diffstat, name-only=filenames only, name-status=filenames with status letters, raw=diff-raw format, patch-with-stat=patch with prepended diffstat"},
"ignore_all_space":{"type":"boolean","description":"Ignore all whitespace when comparing lines (-w / --ignore-all-space)"},
"detect_renames":{"type":"boolean","description":"Detect and show renames (-M)"},
"detect_copies":{"type":"boolean","description":"Detect and show copies (-C)"},
"text":{"type":"boolean","description":"Treat all files as text (--text / -a)"},
"reverse":{"type":"boolean","description":"Swap input file pairs, show reverse diff (-R)"},
"full_index":{"type":"boolean","description":"Show full object name on index lines (--full-index)"},
"word_diff":{"type":"boolean","description":"Show word-level diff (--word-diff)"},
"diff_filter":{"type":"string","description":"Select files by diff status letters (--diff-filter=VALUE, e.g. 'A', 'd', 'AM'). CR/LF rejected. Max 64 chars."},
"find":{"type":"string","description":"Find filepairs whose only one side contains the string (-S<value>, pickaxe). CR/LF rejected. Max 256 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_diff>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"Show changes: those not staged; with cached the staged ones; or since a commit, or "
              "of a range such as main..HEAD.",
              "path commit range cached format"},
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

// The schema sets no bounds for count; the handler replaces a value outside them instead of
// refusing it. The 20 and 1000 in the description are written out again in the handler and in the
// note below a log.
constexpr dovrik_tool_def_t dovrik_git_log = {
    .name = "git_log",
    .description = "Show git commit log.",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"count":{"type":"integer","description":"Number of commits (default 20, max 1000)"},
"skip":{"type":"integer","description":"Skip <n> commits before starting output (--skip=<n>)."},
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Limit to this file or path (string or array)"},
"oneline":{"type":"boolean","description":"One commit per line"},
"grep":{"type":"string","description":"Filter commits whose message matches this pattern (passed as --grep=<value>, max 256 chars). Uses git's regex; CR/LF/NUL rejected."},
"author":{"type":"string","description":"Filter by author name/email pattern (--author=<value>, max 256 chars)."},
"committer":{"type":"string","description":"Filter by committer name/email pattern (--committer=<value>, max 256 chars)."},
"since":{"type":"string","description":"Show commits after this date (--since=<value>, e.g. '2 weeks ago', '2025-01-01'). Max 64 chars."},
"until":{"type":"string","description":"Show commits before this date (--until=<value>). Max 64 chars."},
"follow":{"type":"boolean","description":"Follow file renames. Requires exactly one path (string or 1-element array)."},
"all":{"type":"boolean","description":"Show commits from all refs (--all). Default false."},
"stat":{"type":"boolean","description":"Show diffstat at the end (--stat)"},
"graph":{"type":"boolean","description":"Draw a text-based commit history graph (--graph)"},
"patch":{"type":"boolean","description":"Show patch body of each commit (-p / --patch)"},
"name_only":{"type":"boolean","description":"Show only names of changed files (--name-only)"},
"name_status":{"type":"boolean","description":"Show names and status of changed files (--name-status)"},
"reverse":{"type":"boolean","description":"Reverse commit order (--reverse)"},
"merges":{"type":"boolean","description":"Show only merge commits (--merges)"},
"no_merges":{"type":"boolean","description":"Do not show merge commits (--no-merges)"},
"first_parent":{"type":"boolean","description":"Follow only the first parent commit upon seeing a merge commit (--first-parent)"},
"decorate":{"type":"boolean","description":"Print ref names of commits shown (--decorate)"},
"pretty":{"type":"string","description":"Pretty-print format (--pretty=VALUE, e.g. 'oneline','short','full','fuller','format:%H'). CR/LF rejected. Max 128 chars."},
"diff_filter":{"type":"string","description":"Select files by diff status letters (--diff-filter=VALUE). CR/LF rejected. Max 64 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_log>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"List commits, the latest first.", "path count oneline"},
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.others = "path"},
};

// The default of HEAD is set by the handler, not by the schema. Status, diff and log take no ref
// at all.
constexpr dovrik_tool_def_t dovrik_git_show = {
    .name = "git_show",
    .description = "Show a git object (commit, tag, tree, blob).",
    .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"ref":{"type":"string","description":"Commit/ref to show (default HEAD)"},
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Limit to this file path (string or array)"},
"stat":{"type":"boolean","description":"Show diffstat instead of patch (--stat)"},
"name_only":{"type":"boolean","description":"Show only names of changed files (--name-only)"},
"name_status":{"type":"boolean","description":"Show names and status of changed files (--name-status)"},
"abbrev":{"type":"integer","description":"Abbreviate object names to <n> digits (--abbrev=<n>). -1 (default) = git's default."},
"pretty":{"type":"string","description":"Pretty-print format (--pretty=VALUE). CR/LF rejected. Max 128 chars."},
"diff_filter":{"type":"string","description":"Select files by diff status letters (--diff-filter=VALUE). CR/LF rejected. Max 64 chars."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_show>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .brief = {"Show a commit with its changes, or with ref COMMIT:PATH a file as it was.",
              "ref path"},
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.others = "path"},
};

// Of the tools in this file this is the one with a required property, and the handler asks for
// path once more with require.
constexpr dovrik_tool_def_t dovrik_git_blame = {
    .name = "git_blame",
    .description = "Show what revision and author last modified each line of a file.",
    .parameters_schema =
        R"json({"type":"object","required":["path"],"additionalProperties":false,"properties":{
"path":{"type":"string","description":"File to blame"},
"ref":{"type":"string","description":"Commit/ref (default HEAD)"},
"line_start":{"type":"integer","description":"Start line for -L range"},
"line_end":{"type":"integer","description":"End line for -L range"},
"porcelain":{"type":"boolean","description":"Show in porcelain format (-p / --porcelain)"},
"show_email":{"type":"boolean","description":"Show author email instead of name (-e / --show-email)"},
"show_name":{"type":"boolean","description":"Show original filename (-f / --show-name)"},
"show_number":{"type":"boolean","description":"Show original linenumber (-n / --show-number)"},
"long":{"type":"boolean","description":"Show long commit SHA1 (-l)"},
"ignore_whitespace":{"type":"boolean","description":"Ignore whitespace differences (-w)"},
"minimal":{"type":"boolean","description":"Spend extra cycles to find better match (--minimal)"},
"ignore_rev":{"type":"string","description":"Ignore <rev> when blaming (--ignore-rev=<value>). CR/LF rejected. Max 256 chars."},
"abbrev":{"type":"integer","description":"Use <n> digits to display object names (--abbrev=<n>). -1 (default) = git's default."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_git_blame>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_GIT,
    .is_of_use = dovrik_git_is_of_use,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};
