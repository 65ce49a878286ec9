// The svn tools. No change reaches the server but through svn_commit: the others take no URL where
// svn would act on it at once.
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>

#include "base/split.h"
#include "base/url_escape.h"
#include "packs/vcs/git_run.h"
#include "packs/vcs/secret_hunks.h"
#include "packs/vcs/svn_run.h"
#include "packs/vcs/vcs_command.h"
#include "packs/web/web_connect.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;
using command_t = dovrik_vcs_command_t;
using words_t = dovrik_vcs_words_t;

// The time limits in milliseconds: one for work on the copy alone, one for commands that may have
// to wait for a server.
constexpr int local_ms = dovrik_svn_local_ms, server_ms = 60000;

// One URL among several paths is enough; without any paths the answer is no.
bool names_url(const dovrik_json_t* args, const char* key) {
  const words_t paths = dovrik_vcs_paths(args, key);
  return std::any_of(paths.begin(), paths.end(), dovrik_svn_is_url);
}

// What a reading call names besides files.
words_t queried_urls(const dovrik_json_t* args) {
  // Collects just the URLs, in the order path, old, new. Plain files are left to list_targets and
  // freely_compared, which name them as files.
  words_t urls;
  for (const char* key : {"path", "old", "new"})
    for (const std::string& target : dovrik_vcs_paths(args, key))
      if (dovrik_svn_is_url(target)) urls.push_back(target);
  return urls;
}

std::string scheme_of(const std::string& url) {
  std::string scheme = url.substr(0, url.find(':'));
  std::transform(scheme.begin(), scheme.end(), scheme.begin(), tolower);
  return scheme;
}

// Holds the servers that the call chooses against the policy for the web tools. 0, or the result.
int admit_servers(const call_t& call, const std::string& tool) {
  // Works from the tool's own touches, the list that its record declares, so a server has to be
  // listed there to be checked here. The working copy's own server is listed as a connection and
  // not as a fetch, so it is passed over.
  for (const auto& [kind, url] : dovrik_tools_touches(dovrik_tools_find(tool.c_str()), call.args)) {
    if (kind != DOVRIK_TOUCH_FETCH) continue;
    dovrik_url_t parsed;
    std::string as_http = "http" + url.substr(url.find(':'));
    constexpr size_t begin = std::string_view("http://").size();
    const size_t end = as_http.find_first_of("@/?#", begin);
    // The policy asks for the host, svn for the user's name before it, too.
    if (end != url.npos && as_http[end] == '@') as_http.erase(begin, end + 1 - begin);
    // The first server that is turned down ends the call with that result, before svn is started.
    if (const int rc = dovrik_web_check(call, tool.c_str(), as_http, &parsed)) return rc;
  }
  return 0;
}

// Counts the revisions in a printed log, in either of svn's two formats: "<logentry" opens one in
// XML, and a line such as "r42 | ann | ..." does so in plain text.
size_t revisions_in(std::string_view log) {
  const auto lines = dovrik_split(log, '\n');
  return size_t(std::count_if(lines.begin(), lines.end(), [](std::string_view line) {
    // Finds where the digits after the 'r' end: 3 for "r42 | ann", so the rest begins with " | ".
    // For an empty line, or one of digits to its end, the search finds nothing, and the minimum
    // keeps substr within the line.
    const size_t end = std::min(line.find_first_not_of("0123456789", 1), line.size());
    return line.starts_with("<logentry") ||
           (line.starts_with('r') && line.substr(end).starts_with(" | "));
  }));
}

// A log says so when it went through no more than the latest `most` revisions. svn holds a search
// to those that it looks at, not to those that it finds.
int answer(const command_t& svn, int timeout_ms, size_t most = 0) {
  // The common end of the svn tools. A refused command returns its error first, so that no server
  // is looked up and svn isn't started for it.
  if (svn.error()) return svn.error();
  // The tool's name is put together from svn's subcommand: "diff" gives "svn_diff". Every entry in
  // the table must therefore be named "svn_" plus the first of its words, or its touches wouldn't
  // be found.
  if (const int rc = admit_servers(svn.call, "svn_" + svn.words()[0])) return rc;
  dovrik_vcs_output_t output = dovrik_svn_run(svn.call.ctx, svn.words(), timeout_ms);
  const dovrik_secret_snapshot_t secrets;
  output.text =
      dovrik_vcs_without_secret_hunks(output.text, DOVRIK_HUNKS_SVN, [&](const auto& name) {
        return dovrik_tools_perm_may_read(svn.call.ctx, name.c_str(), dovrik_tools_project_root());
      });
  // Zero for `most` means no note. A search always gets one, since the number of hits says nothing
  // about how many revisions were gone through. Otherwise the log must have reached the limit:
  // with 20, twenty entries bring the note and nineteen don't, as the history ended before.
  if (most && output.code == 0 && (*svn.call.str("search") || revisions_in(output.text) >= most))
    output.text += "\n[at most " + std::to_string(most) +
                   " revisions looked at; limit takes up to 1000, revision a range such as 500:1]";
  return dovrik_vcs_answer(svn.call, output);
}

// The same for a tool with a dry run, which says what it `would` do.
int change(const command_t& svn, const std::string& would, int timeout_ms = local_ms) {
  // A refused command goes to answer even in a dry run, so that wrong arguments are reported there
  // too. A valid dry run ends here without starting svn: the text is put together from the
  // arguments, such as "[dry_run] svn_add: would schedule 2 path(s) for addition."
  if (svn.error() || !svn.call.dry_run()) return answer(svn, timeout_ms);
  return svn.call.answer(0, "[dry_run] svn_%s: would %s.\nRun without dry_run=true to apply.",
                         svn.words()[0].c_str(), would.c_str());
}

// Counts the paths as given; a folder is one path however much lies in it.
std::string counted(const call_t& call, const char* key) {
  return std::to_string(dovrik_vcs_paths(call.args, key).size()) + " path(s)";
}

// The state of the paths before the command changes them.
std::string state_of(const call_t& call, const char* key, const std::string& title,
                     bool always = false) {
  // Runs `svn status` on the same paths through a command of its own, so none of the caller's
  // options get in. Without paths it tells about the whole current folder, just as svn_commit
  // without paths commits it.
  const std::string status =
      dovrik_svn_run(call.ctx, command_t(call, "", {"status"}).paths(key).words()).text;
  // Status prints nothing for unchanged files. By default the text is then empty as well; `always`
  // keeps the heading, for callers whose title itself says what will happen.
  return always || !status.empty() ? "[SVN — " + title + "]\n" + status : "";
}

void list_targets(const dovrik_json_t* args, const char* key, dovrik_touch_kind_t kind,
                  dovrik_touches_t* out) {
  // URLs are left out, because they name no file here; where a tool accepts them, they are listed
  // by list_url.
  for (const std::string& target : dovrik_vcs_paths(args, key))
    if (!dovrik_svn_is_url(target)) out->add(kind, dovrik_svn_file_of(target));
}

// The server of the working copy, which it names itself.
void list_own_server(dovrik_touches_t* out) {
  // The name is a fixed text: the call's arguments don't hold the address, and finding it would
  // take another run of svn.
  out->add(DOVRIK_TOUCH_CONNECT, "the repository");
}

// The folder that a file:// URL means.
std::string local_place(const std::string& url) {
  std::string path = url.substr(std::min(url.find('/', strlen("file://")), url.size()));
  // In a file URL a plus is a plain character, while decoders of web forms read it as a space.
  // Written as "%2B" it comes back as a plus. The loop ends, since the replacement holds no plus
  // itself.
  for (size_t at = 0; (at = path.find('+', at)) != path.npos;) path.replace(at, 1, "%2B");
  return dovrik_web_url_decode(path, nullptr);
}

// A URL leads svn to wherever the model likes: to a repository on this machine, or to a server.
void list_url(const std::string& url, dovrik_touches_t* out) {
  // Three cases: "^/trunk" is relative to the root of the copy's own repository, a file URL is a
  // folder to read on this machine, and anything else is a fetch, the kind that admit_servers
  // holds against the policy.
  if (url.starts_with("^/"))
    list_own_server(out);
  else if (scheme_of(url) == "file")
    out->add(DOVRIK_TOUCH_READ_ALL, local_place(url));
  else
    out->add(DOVRIK_TOUCH_FETCH, url);
}

// Has the user chosen the working copy that the path lies in? That is the one in which dovrik was
// started. Commands, archives and clones can bring others along, which name any server they like;
// what lies above the project is out of their reach.
bool lies_in_own_copy(const std::string& path) {
  // Each step that can't be settled answers false, which makes list_servers find out the server
  // and list it. Answering true keeps the server out of the list, so it has to be earned.
  const char* root = dovrik_tools_project_root();
  char here[DOVRIK_PATH_CAP], real[DOVRIK_PATH_CAP];
  if (!root || dovrik_tools_path_normalize(".", here) != 0) return false;
  const std::string folder = dovrik_svn_copy_around(path);
  if (folder.empty()) return true;  // svn says so
  // The copy must be the starting folder itself or have the project's root within it. A copy in
  // some subfolder of the project is neither, even if it looks like any other, and its server gets
  // listed.
  if (dovrik_tools_path_normalize(folder.c_str(), real) != 0 ||
      (strcmp(real, here) != 0 && !dovrik_tools_path_in_folder(root, real)))
    return false;
  // A copy whose top lies above the project counts as the user's. One that lies within the project
  // could have come along with a git clone, .svn folder and all: if git lists any file below that
  // folder, it did. Without a .git there is nothing to ask and git isn't started.
  return !dovrik_tools_path_in_project(real) ||
         access((std::string(root) + "/.git").c_str(), F_OK) != 0 ||
         dovrik_git_run(nullptr, {"ls-files", "--", folder + "/.svn"}).text.empty();
}

// Adds the servers that svn asks about these files without being told.
void list_servers(const dovrik_json_t* args, const char* key, dovrik_touches_t* out) {
  // Looks up the server behind each file and lists it, unless the file lies in the user's own
  // copy. URLs are skipped, because those that a call names are listed on their own.
  words_t targets = dovrik_vcs_paths(args, key);
  // Without a target svn works on the current folder, so that folder's copy is the one to look at.
  if (targets.empty()) targets = {"."};
  for (const std::string& target : targets) {
    const std::string file = dovrik_svn_is_url(target) ? "" : dovrik_svn_file_of(target);
    char real[DOVRIK_PATH_CAP];
    // Both the resolved path and the path as written have to lie in the user's own copy: a
    // symbolic link can stand in one copy and lead into another, and then the two differ in their
    // server.
    if (file.empty() || dovrik_tools_path_normalize(file.c_str(), real) != 0 ||
        (lies_in_own_copy(real) && lies_in_own_copy(dovrik_tools_path_as_written(file.c_str()))))
      continue;
    // What comes back is either the file's URL or what svn said instead. A URL is sorted by
    // list_url. Other text without one of the named codes leaves the server open, and a made-up
    // address is listed so that the call still counts as a fetch.
    const std::string url = dovrik_svn_url_of(file);
    if (dovrik_svn_is_url(url))
      list_url(url, out);
    else if (url.find("1550") == url.npos)  // svn's codes for what the call fails at, too
      out->add(DOVRIK_TOUCH_FETCH, "svn://unknown");
  }
}

// ---- Reading

// Does svn have to ask the server for the call's revision, or for that of a target, as in "a@1"?
// Only a diff finds the base of the working copy at hand.
bool needs_server(const dovrik_json_t* args, bool is_diff = false) {
  // A missing revision needs no server. "BASE" is at hand for a diff, but for the other commands
  // it counts as remote like a number or "HEAD".
  const auto is_remote = [&](std::string_view revision) {
    return !revision.empty() && !(is_diff && revision == "BASE");
  };
  // "change" always compares two revisions of the repository, so its mere presence is enough.
  if (is_remote(dovrik_tools_arg_str(args, "revision")) || *dovrik_tools_arg_str(args, "change"))
    return true;
  // Covers the targets of all tools that call this: "src" belongs to copy and move, the others to
  // the reading tools. A key that the call lacks adds no target.
  for (const char* key : {"path", "old", "new", "src"})
    for (const std::string& target : dovrik_vcs_paths(args, key))
      if (is_remote(dovrik_svn_revision_of(target))) return true;
  return false;
}

// Lists what a reading call reaches beyond its files. URLs that the call names count in any case;
// the copy's own server and those behind the files count if `asks_server` says so.
void list_asked(const dovrik_json_t* args, bool asks_server, dovrik_touches_t* out) {
  // A "^/" URL is handed on untouched, since list_url knows it by its beginning. The others go
  // through dovrik_svn_file_of first, as all targets do before they are listed.
  for (const std::string& url : queried_urls(args))
    list_url(url.starts_with("^/") ? url : dovrik_svn_file_of(url), out);
  if (!asks_server) return;
  list_own_server(out);
  // A key that is missing stands for the current folder in list_servers, so that folder's copy is
  // looked at even when the call names files elsewhere.
  for (const char* key : {"path", "old", "new"}) list_servers(args, key, out);
}

// For status and info, which stay with the working copy unless they are told to look for updates
// or for a revision.
void list_queried(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_asked(args, dovrik_pack_flag(args, "show_updates") || needs_server(args), out);
}

// A log is always the server's.
void list_log(const dovrik_json_t* args, dovrik_touches_t* out) {
  // This alone would list the servers of the paths just for a call with a revision. The second
  // line lists them for every log, as a plain `svn log` asks the server too.
  list_queried(args, out);
  list_servers(args, "path", out);
}

// With "old" and "new" svn compares any files, versioned or not; "path" then counts from them.
words_t freely_compared(const dovrik_json_t* args) {
  // Gives the files that the two sides mean, for the permission list and for the check in the
  // handler alike, so both judge the same files.
  words_t files;
  const words_t paths = dovrik_vcs_paths(args, "path");
  for (const char* key : {"old", "new"}) {
    const std::string side = dovrik_tools_arg_str(args, key);
    // A side that is a URL names no file, and paths that count from it lie in the repository;
    // list_asked takes care of it.
    if (side.empty() || dovrik_svn_is_url(side)) continue;
    // Where no file is left of the target, the current folder is meant; without this a relative
    // path would be joined to "" and start at the root.
    const std::string file = dovrik_svn_file_of(side), base = file.empty() ? "." : file;
    // Without paths the sides themselves are compared. With old "a", new "b" and path "x.c" the
    // result is "a/x.c" and "b/x.c"; an absolute path stays as it is.
    if (paths.empty()) files.push_back(base);
    for (const std::string& path : paths)
      files.push_back(path[0] == '/' ? path : base + "/" + path);
  }
  return files;
}

// Plain paths are listed as a read, while old and new are listed as a read of everything below
// them, because they may be folders of files that svn doesn't manage. A revision "BASE" brings no
// server into the list here.
void list_diff(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_targets(args, "path", DOVRIK_TOUCH_READ, out);
  for (const std::string& file : freely_compared(args)) out->add(DOVRIK_TOUCH_READ_ALL, file);
  list_asked(args, needs_server(args, true), out);
}

// Settles the revision first, then adds the targets, and lastly checks the freely compared files,
// which svn would read wherever they lie.
int dovrik_tool_svn_diff(const call_t& call) {
  command_t svn(call, "svn_diff", {"diff"});
  const std::string_view change = call.str("change");
  // Svn refuses -r and -c together. A call with both gets the change, and its revision is left
  // out.
  if (change.empty()) {
    svn.separate("revision", "--revision", {64});
  } else {
    // Skips one sign, if there is one, since the comparison counts as 0 or 1: "-42" leaves "42",
    // and "+" alone leaves nothing and is refused. A leading minus shows the change backwards in
    // svn.
    const std::string_view digits = change.substr(change[0] == '+' || change[0] == '-');
    if (digits.empty() || change.size() > 64 || change.find_first_of("\r\n") != change.npos)
      svn.refuse("'change' invalid (digits with optional leading +/-, max 64, no CR/LF)");
    // Svn's -c would also take lists and ranges such as "3,5" or "3-5"; these are refused here.
    // Empty digits don't trigger this test, as there is no wrong character to find.
    if (digits.find_first_not_of("0123456789") != digits.npos)
      svn.refuse("'change' must be a revision number (digits with optional leading +/-)");
    // The whole text goes to svn with its sign, not just the digits that were tested.
    svn.separate("change", "-c");
  }
  svn.joined("old", "--old=", {512, "", true})
      .joined("new", "--new=", {512, "", true})
      .flags({{"git_format", "--git"}, {"summarize", "--summarize"}})
      .joined("extensions", "--extensions=", {256, ""})
      .paths("path");
  // Checks both sides joined with the paths, for a path such as "../x" can leave the project
  // though the side itself lies within. A path that can't be normalized counts as outside.
  for (const std::string& file : freely_compared(call.args)) {
    char path[DOVRIK_PATH_CAP];
    if (dovrik_tools_path_normalize(file.c_str(), path) != 0 || !dovrik_tools_path_in_project(path))
      svn.refuse("'" + file + "' is outside the working tree", DENY);
  }
  // Gives more time to any call that might reach a server. It asks less closely than needs_server:
  // two local folders, or the revision "BASE", get the longer limit as well.
  const bool asks_server =
      !change.empty() || *call.str("revision") || *call.str("old") || *call.str("new");
  return answer(svn, asks_server ? server_ms : local_ms);
}

int dovrik_tool_svn_status(const call_t& call) {
  command_t svn(call, "svn_status", {"status"});
  svn.flags({{"verbose", "--verbose"},
             {"show_updates", "--show-updates"},
             {"quiet", "--quiet"},
             {"no_ignore", "--no-ignore"},
             {"ignore_externals", "--ignore-externals"},
             {"xml", "--xml"}})
      .joined("depth", "--depth=", {32})
      .paths("path");
  // Status reads the copy's own records; show_updates is what makes it wait for the server.
  return answer(svn, call.flag("show_updates") ? server_ms : local_ms);
}

int dovrik_tool_svn_log(const call_t& call) {
  // A limit outside 1 to 1000 isn't cut to the nearest bound but replaced by 20: 5000 and a
  // missing limit both give 20, while 1000 stays.
  const int wanted = dovrik_tools_arg_int(call.args, "limit", 0);
  const bool is_asked = wanted >= 1 && wanted <= 1000;
  const int limit = is_asked ? wanted : 20;
  command_t svn(call, "svn_log", {"log", "--limit", std::to_string(limit)});
  svn.flags({{"verbose", "--verbose"},
             {"stop_on_copy", "--stop-on-copy"},
             {"quiet", "--quiet"},
             {"diff", "--diff"},
             {"xml", "--xml"}})
      .separate("revision", "--revision", {64})
      .joined("search", "--search=", {256})
      .paths("path");
  // Who chose the limit knows of it, so the note is dropped by passing 0. It stays for the default
  // and for any search: limit 50 alone gives 0, limit 50 with a search gives 50, and no limit
  // gives 20.
  return answer(svn, server_ms, is_asked && !*call.str("search") ? 0 : size_t(limit));
}

int dovrik_tool_svn_info(const call_t& call) {
  command_t svn(call, "svn_info", {"info"});
  svn.separate("revision", "--revision", {64})
      .joined("depth", "--depth=", {32})
      .flags({{"xml", "--xml"}})
      .joined("show_item", "--show-item=", {64})
      .paths("path");
  // A path in the copy is looked up locally, whereas a URL has to be asked of its server and gets
  // the longer time.
  return answer(svn, names_url(call.args, "path") ? server_ms : local_ms);
}

int dovrik_tool_svn_cleanup(const call_t& call) {
  command_t svn(call, "svn_cleanup", {"cleanup"});
  return answer(svn.flags({{"include_externals", "--include-externals"}}).paths("path"), local_ms);
}

// ---- Changing

int dovrik_tool_svn_add(const call_t& call) {
  // Marks the files in the working copy; the server learns of them with the next svn_commit. That
  // is why the local time limit, the default of change, is enough.
  command_t svn(call, "svn_add", {"add"});
  svn.require("paths")
      .flags({{"force", "--force"}, {"no_ignore", "--no-ignore"}, {"parents", "--parents"}})
      .joined("depth", "--depth=", {32})
      .paths("paths");
  return change(svn, "schedule " + counted(call, "paths") + " for addition");
}

// Serves as the preview and as the handler's summary. It is empty when none of the paths has
// changes, as then nothing is lost.
std::string discarded(const call_t& call) {
  return state_of(call, "paths", "local changes that will be permanently discarded");
}

// Paths are required, so that a call without arguments can't throw away the changes of a whole
// folder.
int dovrik_tool_svn_revert(const call_t& call) {
  command_t svn(call, "svn_revert", {"revert"});
  svn.require("paths")
      .flags({{"recursive", "--recursive"}, {"quiet", "--quiet"}})
      .joined("depth", "--depth=", {32})
      .joined("changelist", "--changelist=", {256})
      .paths("paths");
  // Has to come before the run, since afterwards status has no changes left to show.
  dovrik_vcs_leave_summary(svn, discarded);
  return change(svn, "revert " + counted(call, "paths") + " — local changes permanently discarded");
}

// Status is silent about unchanged files, so this is empty when the deletion meets no local
// changes.
std::string deleted(const call_t& call) {
  return state_of(call, "path", "files to be scheduled for deletion");
}

int dovrik_tool_svn_delete(const call_t& call) {
  command_t svn(call, "svn_delete", {"delete"});
  svn.require("path")
      .flags({{"force", "--force"}, {"keep_local", "--keep-local"}, {"quiet", "--quiet"}})
      .joined("depth", "--depth=", {32})
      .paths("path");
  // The state is taken before svn marks the files, or their earlier changes would be hidden behind
  // the deletion.
  dovrik_vcs_leave_summary(svn, deleted);
  return change(svn, "schedule " + counted(call, "path") + " for deletion");
}

std::string committed(const call_t& call) {
  return state_of(call, "paths", "changes to be committed to server");
}

// Sends the changes to the server, where they can't be taken back as with a local commit. The
// arguments are therefore checked more closely than in the other handlers before svn is started.
int dovrik_tool_svn_commit(const call_t& call) {
  command_t svn(call, "svn_commit", {"commit"});
  svn.require("message");
  // Exactly 16384 bytes still pass. strlen counts bytes, so text with accents or other scripts
  // reaches the limit with fewer characters.
  if (strlen(call.str("message")) > 16384) svn.refuse("'message' exceeds 16 KiB limit");
  // An empty list would reach svn as no path at all, and svn would then commit everything below
  // the current folder. A call that leaves the key out means just that; one that gives [] most
  // likely doesn't.
  if (dovrik_json_object_get(call.args, "paths") && dovrik_vcs_paths(call.args, "paths").empty())
    svn.refuse("'paths' names nothing; leave it out to commit everything");
  svn.separate("message", "-m")
      .flags({{"no_unlock", "--no-unlock"}, {"quiet", "--quiet"}})
      .joined("depth", "--depth=", {32})
      .paths("paths");
  // Status is read while the changes are still open; after the commit they would no longer be
  // listed.
  dovrik_vcs_leave_summary(svn, committed);
  return change(svn, "commit " + counted(call, "paths") + " to server", server_ms);
}

// Unlike state_of this asks the server, since what an update brings in is known there alone, and
// it covers the current folder whatever paths the call has. Each half has a text for the case that
// svn printed nothing.
std::string before_update(const call_t& call) {
  const std::string info = dovrik_svn_run(call.ctx, {"info"}).text;
  const std::string status = dovrik_svn_run(call.ctx, {"status", "--show-updates"}, server_ms).text;
  return "[SVN — working copy state before update]\n" + (info.empty() ? "(no info)" : info) + "\n" +
         (status.empty() ? "(no status)" : status);
}

// Has no dry run and therefore ends in answer and not in change. Without paths svn updates the
// current folder.
int dovrik_tool_svn_update(const call_t& call) {
  command_t svn(call, "svn_update", {"update"});
  svn.separate("revision", "--revision", {64})
      .joined("depth", "--depth=", {32})
      .joined("set_depth", "--set-depth=", {32})
      .flags({{"ignore_externals", "--ignore-externals"},
              {"quiet", "--quiet"},
              {"parents", "--parents"}})
      .joined("accept", "--accept=", {64})
      .paths("paths");
  // Taken before the update, after which the incoming changes would no longer show as incoming.
  dovrik_vcs_leave_summary(svn, before_update);
  return answer(svn, server_ms);
}

// Quotes both names as the call gave them, for the dry run and for the headings of the summaries.
// With "rename", src "a" and dst "b" it reads: rename 'a' → 'b'.
std::string transfer_of(const call_t& call, const char* verb) {
  return std::string(verb) + " '" + call.str("src") + "' → '" + call.str("dst") + "'";
}

// The common body of move and copy, which differ in subcommand, verb and summary. It takes the
// command by value, as each caller builds it on the spot and this function completes it.
int transfer(command_t svn, const char* verb, dovrik_vcs_summary_fn summary) {
  // The order matters: "--" ends the options, so all options must be added before it, and a source
  // that begins with '-' is still read as a file after it. The destination goes through
  // dovrik_svn_target_to_make, which list_copied applies too, so the place that is listed matches
  // the one given to svn.
  svn.require("src")
      .require("dst")
      .flags({{"force", "--force"}, {"parents", "--parents"}})
      .separate("revision", "--revision", {64})
      .separate("message", "-m", {1024})
      .add("--")
      .add(svn.call.str("src"))
      .add(dovrik_svn_target_to_make(svn.call.str("dst")));
  dovrik_vcs_leave_summary(svn, summary);
  return change(svn, transfer_of(svn.call, verb));
}

// An unchanged source has an empty status, so the heading is asked for in any case: it says where
// the file goes.
std::string moved(const call_t& call) {
  return state_of(call, "src", "will " + transfer_of(call, "rename"), true);
}

std::string copied(const call_t& call) {
  return state_of(call, "src", "will " + transfer_of(call, "copy"), true);
}

// Leaves it to transfer to report missing names, and to dovrik_tool_svn_move_check to turn down
// URLs.
int dovrik_tool_svn_move(const call_t& call) {
  return transfer({call, "svn_move", {"move"}}, "rename", moved);
}

int dovrik_tool_svn_copy(const call_t& call) {
  return transfer({call, "svn_copy", {"copy"}}, "copy", copied);
}

// For tools that need the user's consent whatever their arguments are: revert, commit and update.
int must_ask(const dovrik_json_t*, const dovrik_tool_ctx_t*) {
  return MUST_ASK;
}

// Given a URL, svn delete commits at once on the server and would bypass the question that
// svn_commit asks. One URL among the paths denies the whole call.
int dovrik_tool_svn_delete_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  return names_url(args, "path") ? DENY : MUST_ASK;
}

// A URL on either side could make svn commit at once or fetch from elsewhere, so both are looked
// at. Otherwise an ordinary question will do, since the source stays where it is.
int dovrik_tool_svn_copy_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  return names_url(args, "src") || names_url(args, "dst") ? DENY : ASK;
}

// Shares the refusal of URLs with copy, but is stricter for the rest, because the source
// disappears from its place.
int dovrik_tool_svn_move_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  return dovrik_tool_svn_copy_check(args, ctx) == DENY ? DENY : MUST_ASK;
}

// For revert and update, which rewrite files in place. When update has no paths this adds nothing.
void list_changed(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_targets(args, "paths", DOVRIK_TOUCH_WRITE, out);
}

// No file is listed, since a commit leaves the files' contents alone; what matters is where they
// are sent. Without paths the current folder's server is the one looked at.
void list_committed(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_servers(args, "paths", out);
}

// An update both writes files and brings their contents from a server, so it needs both lists.
void list_updated(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_changed(args, out);
  list_servers(args, "paths", out);
}

// svn_diff shows what was added.
void list_added(const dovrik_json_t* args, dovrik_touches_t* out) {
  // Adding changes no file, so it is listed as a read; of everything below the path, because a
  // folder is added with its contents.
  list_targets(args, "paths", DOVRIK_TOUCH_READ_ALL, out);
}

// Listed as a removal also with keep_local, where the file stays on disk: the list goes by the
// paths and doesn't look at the flags.
void list_deleted(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_targets(args, "path", DOVRIK_TOUCH_REMOVE, out);
}

// Source and destination are gathered apart from `out`, because the place that is written to
// depends on both.
void list_copied(const dovrik_json_t* args, dovrik_touches_t* out) {
  dovrik_touches_t from, to;
  list_targets(args, "src", DOVRIK_TOUCH_READ_ALL, &from);
  // A source at some revision, by the argument or as in "a@5", isn't taken from the disk but from
  // the server.
  if (needs_server(args)) {
    list_own_server(out);
    list_servers(args, "src", out);
  }
  for (const std::string& target : dovrik_vcs_paths(args, "dst"))
    if (!dovrik_svn_is_url(target))
      to.add(DOVRIK_TOUCH_WRITE, dovrik_svn_file_of(dovrik_svn_target_to_make(target)));
  // The source is listed before the early return below, so it is judged even if the destination
  // names no file.
  out->items.insert(out->items.end(), from.items.begin(), from.items.end());
  if (from.items.empty() || to.items.empty()) return;
  // Into a folder that is there it goes under its own name.
  std::string place = to.items[0].what;
  // The slash at the end makes access succeed for folders only. With "old" an existing folder,
  // source "lib/a.c" lands in "old/a.c": the full path's last part, "/a.c", is appended. If there
  // is no such folder, "old" is itself the new name and stays as it is.
  char source[DOVRIK_PATH_CAP];
  if (access((place + "/").c_str(), F_OK) == 0 &&
      dovrik_tools_path_normalize_entry(from.items[0].what.c_str(), source) == 0)
    place += strrchr(source, '/');
  out->add(DOVRIK_TOUCH_WRITE, place);
}

// A move is a copy that also takes the source away, so it adds a removal to the copy's list.
void list_moved(const dovrik_json_t* args, dovrik_touches_t* out) {
  list_copied(args, out);
  list_targets(args, "src", DOVRIK_TOUCH_REMOVE, out);
}

// Offers the tools only where this folder or one above it holds a working copy's database.
bool is_of_use(const dovrik_api_config_t*) {
  return dovrik_vcs_exists_above(".svn/wc.db");
}

// The three functions at the end of the file all read this table. An entry's touches must cover
// what its handler reaches, since admit_servers checks the servers found there and no others. Log,
// commit and update carry the state NETWORK because they go to the server by nature, while diff,
// status and info do so just for some arguments.
constexpr dovrik_tool_def_t tools[] = {
    {
        .name = "svn_diff",
        .description = "Show SVN diff for the working copy or a revision range.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File/dir path(s) to diff (string or array)"},
"revision":{"type":"string","description":"Revision or range (-r VALUE, e.g. \"BASE\", \"1:2\", \"HEAD\"). CR/LF rejected. Max 64 chars."},
"change":{"type":"string","description":"Show changes made in revision N (-c N, equivalent to -r N-1:N). CR/LF rejected. Max 64 chars."},
"git_format":{"type":"boolean","description":"Use git's extended diff format (--git)"},
"summarize":{"type":"boolean","description":"Show a summary of changes only (--summarize)"},
"extensions":{"type":"string","description":"Diff extensions/options (-x / --extensions <value>, e.g. '--unified --ignore-space'). CR/LF rejected. Max 256 chars. Must not start with '-'."},
"old":{"type":"string","description":"Old target for cross-target diff (--old=OLD-TGT). CR/LF rejected. Max 512 chars. Must not start with '-'."},
"new":{"type":"string","description":"New target for cross-target diff (--new=NEW-TGT). CR/LF rejected. Max 512 chars. Must not start with '-'."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_diff>,
        .state = FS_READ,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "svn",
        .touches = {.list = list_diff, .others = "path"},
    },
    {
        .name = "svn_status",
        .description = "Show the SVN working copy status.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Path(s) to show status for (string or array)"},
"verbose":{"type":"boolean","description":"Show full status with revision numbers"},
"show_updates":{"type":"boolean","description":"Contact server to show incoming changes (analogous to git fetch --dry-run)"},
"quiet":{"type":"boolean","description":"Print nothing, or only summary information (-q / --quiet)"},
"no_ignore":{"type":"boolean","description":"Do not ignore status on ignored items (--no-ignore)"},
"ignore_externals":{"type":"boolean","description":"Ignore externals definitions (--ignore-externals)"},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE, e.g. 'empty','files','immediates','infinity'). CR/LF rejected. Max 32 chars."},
"xml":{"type":"boolean","description":"Output in XML (--xml)"}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_status>,
        .state = FS_READ,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "svn",
        .touches = {.list = list_queried, .others = "path"},
    },
    {
        .name = "svn_log",
        .description = "Show SVN revision log.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"limit":{"type":"integer","description":"Number of log entries (default 20)"},
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Limit log to this file/dir path"},
"verbose":{"type":"boolean","description":"Show changed paths per revision"},
"revision":{"type":"string","description":"Revision or range (-r VALUE, e.g. \"1:HEAD\", \"BASE\"). CR/LF rejected. Max 64 chars."},
"stop_on_copy":{"type":"boolean","description":"Do not print information past the point where a path was copied (--stop-on-copy)"},
"quiet":{"type":"boolean","description":"Print only summary information (-q / --quiet)"},
"search":{"type":"string","description":"Search log messages for VALUE (--search=VALUE). CR/LF rejected. Max 256 chars."},
"diff":{"type":"boolean","description":"Show diff for each revision touched (--diff)"},
"xml":{"type":"boolean","description":"Output in XML (--xml)"}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_log>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "svn",
        .touches = {.list = list_log, .others = "path"},
    },
    {
        .name = "svn_info",
        .description = "Show SVN working copy or URL metadata.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File/dir/URL to query (default: working copy root)"},
"revision":{"type":"string","description":"Revision to query (-r VALUE). CR/LF rejected. Max 64 chars."},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"xml":{"type":"boolean","description":"Output in XML (--xml)"},
"show_item":{"type":"string","description":"Show only one item of the info output (--show-item=VALUE, e.g. 'revision','url','kind'). CR/LF rejected. Max 64 chars."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_info>,
        .state = FS_READ,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "svn",
        .touches = {.list = list_queried, .others = "path"},
    },
    {
        .name = "svn_add",
        .description = "Schedule files/directories for addition to the repository.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["paths"],"properties":{
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"File/dir path(s) to add (string or array)"},
"force":{"type":"boolean","description":"Add even if already versioned or ignored"},
"no_ignore":{"type":"boolean","description":"Do not ignore status on ignored items (--no-ignore)"},
"parents":{"type":"boolean","description":"Make intermediate directories (--parents)"},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_add>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_added, .others = "paths"},
    },
    {
        .name = "svn_revert",
        .description = "Discard local modifications and restore files from the repository. "
                       "Irreversible — no staging area. Requires explicit paths.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["paths"],"properties":{
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Path(s) to revert (string or array). Cannot be omitted — specify exactly what to discard."},
"recursive":{"type":"boolean","description":"Recursively revert subdirectories (use with caution)"},
"quiet":{"type":"boolean","description":"Print only summary information (-q / --quiet)"},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"changelist":{"type":"string","description":"Operate only on members of changelist (--changelist=VALUE). CR/LF rejected. Max 256 chars."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_revert>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .is_destructive = true,
        .check_permission = must_ask,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .preview = dovrik_vcs_preview<discarded>,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_changed, .others = "paths"},
    },
    {
        .name = "svn_delete",
        .description = "Schedule working copy files for deletion (requires commit). URL-format "
                       "paths are rejected to prevent bypass of svn_commit gate.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["path"],"properties":{
"path":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"WC file/dir path(s) to delete (string or array). URL-format paths are always rejected."},
"force":{"type":"boolean","description":"Force delete even if file is modified"},
"keep_local":{"type":"boolean","description":"Keep the local copy if the item is deleted from the repository (--keep-local)"},
"quiet":{"type":"boolean","description":"Print only summary information (-q / --quiet)"},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_delete>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .is_destructive = true,
        .check_permission = dovrik_tool_svn_delete_check,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .preview = dovrik_vcs_preview<deleted>,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_deleted, .others = "path"},
    },
    {
        .name = "svn_commit",
        .description = "Commit working copy changes to the repository server. Unlike git commit, "
                       "this is immediately permanent on the server.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["message"],"properties":{
"message":{"type":"string","description":"Commit log message"},
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Paths to commit (string or array). Omit to commit all tracked modifications."},
"no_unlock":{"type":"boolean","description":"Do not unlock the targets (--no-unlock)"},
"quiet":{"type":"boolean","description":"Print only summary information (-q / --quiet)"},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_commit>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .check_permission = must_ask,
        .risk_level = DOVRIK_RISK_WRITE,
        .preview = dovrik_vcs_preview<committed>,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_committed, .others = "paths"},
    },
    {
        .name = "svn_update",
        .description = "Update the working copy from the repository server.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"paths":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Paths to update (string or array). Omit to update the entire working copy."},
"revision":{"type":"string","description":"Target revision (-r VALUE, e.g. \"HEAD\", \"42\"). CR/LF rejected. Max 64 chars."},
"depth":{"type":"string","description":"Limit operation by depth (--depth=VALUE). CR/LF rejected. Max 32 chars."},
"set_depth":{"type":"string","description":"Set new sticky depth (--set-depth=VALUE). CR/LF rejected. Max 32 chars."},
"ignore_externals":{"type":"boolean","description":"Ignore externals definitions (--ignore-externals)"},
"quiet":{"type":"boolean","description":"Print only summary information (-q / --quiet)"},
"accept":{"type":"string","description":"Specify automatic conflict resolution action (--accept=VALUE, e.g. 'mine-full','theirs-full','postpone'). CR/LF rejected. Max 64 chars."},
"parents":{"type":"boolean","description":"Make intermediate directories (--parents)"}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_update>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .is_destructive = true,
        .check_permission = must_ask,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_updated, .others = "paths"},
    },
    {
        .name = "svn_move",
        .description = "Rename or move a working copy file/directory preserving SVN history. "
                       "URL-format paths are rejected to prevent direct server modification.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["src","dst"],"properties":{
"src":{"type":"string","description":"Source WC path. URL-format paths are rejected."},
"dst":{"type":"string","description":"Destination WC path. URL-format paths are rejected."},
"force":{"type":"boolean","description":"Force rename even if destination has local modifications"},
"message":{"type":"string","description":"Log message (-m <value>). CR/LF rejected. Max 1024 chars."},
"revision":{"type":"string","description":"Revision to move from (--revision VALUE). CR/LF rejected. Max 64 chars."},
"parents":{"type":"boolean","description":"Make intermediate directories (--parents)"},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_move>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .is_destructive = true,
        .check_permission = dovrik_tool_svn_move_check,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_moved},
    },
    {
        .name = "svn_cleanup",
        .description = "Clean up working copy locks left by interrupted SVN operations. Safe "
                       "recovery tool — does not modify versioned content.",
        .parameters_schema = R"json({"type":"object","additionalProperties":false,"properties":{
"path":{"type":"string","description":"Working copy path to clean up (default: current directory)"},
"include_externals":{"type":"boolean","description":"Also clean up external working copies (--include-externals)"}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_cleanup>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .is_read_only = true,
        .permission_group = "svn",
        .touches = {.others = "path"},
    },
    {
        .name = "svn_copy",
        .description = "Copy a working copy file/directory preserving SVN history. URL-format "
                       "paths are rejected to prevent direct server modification.",
        .parameters_schema =
            R"json({"type":"object","additionalProperties":false,"required":["src","dst"],"properties":{
"src":{"type":"string","description":"Source WC path. URL-format paths are rejected."},
"dst":{"type":"string","description":"Destination WC path. URL-format paths are rejected."},
"message":{"type":"string","description":"Log message (-m <value>). CR/LF rejected. Max 1024 chars."},
"revision":{"type":"string","description":"Revision to copy from (--revision VALUE). CR/LF rejected. Max 64 chars."},
"parents":{"type":"boolean","description":"Make intermediate directories (--parents)"},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
}})json",
        .handler = dovrik_pack_handler<dovrik_tool_svn_copy>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SVN,
        .is_of_use = is_of_use,
        .check_permission = dovrik_tool_svn_copy_check,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .restraining_group = "svn",
        .touches = {.list = list_copied},
    },
};

}  // namespace

// Taken from the table itself, so it stays right when an entry is added.
int dovrik_tools_svn_count() {
  return std::size(tools);
}

// Goes through the tools in the order of the table. The pointers lead into a constant table that
// lasts as long as the program, so `fn` may keep them.
void dovrik_tools_svn_foreach(dovrik_tool_each_fn fn, void* user) {
  for (const dovrik_tool_def_t& tool : tools) fn(&tool, user);
}

// Hands over the whole table at once and passes on the result of dovrik_tools_register_all. answer
// looks tools up by name through dovrik_tools_find, so the svn tools have to be registered before
// one of them is called.
int dovrik_tools_register_svn() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
