/*
 * Puts the limits of the command sandbox into words: a briefing that lists them, and advice on a
 * tool result that seems to have met one. Both entry points build a walls_t from the call's
 * context and ask it which limits stand. For a PROCESS tool, judge_output matches the end of the
 * output, line by line and in lower case, against lists of phrases, and advice_t gathers what
 * fits. For other tools, the files and URLs that the call touches are looked at instead. Nothing
 * here enforces a limit: the judgement rests on wording and paths. Notes on withheld variables are
 * given even when no sandbox stands.
 */
#include "tools/permission/sandbox_walls.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <initializer_list>
#include <string_view>

#include "base/split.h"
#include "tools/permission/confinement.h"
#include "tools/permission/git_places.h"
#include "tools/permission/secret_variables.h"
#include "tools/permission/shell_commands.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"

namespace {

using text_t = std::string_view;

constexpr text_t network_advice =
    "commands have no network, and none reaches a server that another one has started. Start a "
    "server and ask it in one command; for the rest the user can start dovrik with "
    "DOVRIK_SANDBOX_ALLOW_NET=1.";
constexpr text_t server_advice =
    "no server answers there, and commands don't reach one that another command has started. Start "
    "it and ask it in one command, once it is up.";
constexpr text_t socket_advice =
    "commands reach no service outside by its socket, such as docker, a database or the ssh agent. "
    "The user can open one and start dovrik with DOVRIK_SANDBOX_BIND_RW=SOCKET.";
constexpr text_t gone_advice =
    "the command did not run, for a service outside ended just then. Call it again.";
constexpr text_t tmp_advice =
    "each command has an empty /tmp of its own, which the file tools don't see. Keep such files in "
    "the scratch directory, which commands know as $TMPDIR.";
// Ends in "=" because advice_for_git() appends the name and the full stop; the other texts are
// complete.
constexpr text_t git_advice =
    ".git is read-only for commands. Use the git tools, or the user can start dovrik with "
    "DOVRIK_SANDBOX_BIND_RW=";
constexpr text_t svn_advice =
    ".svn is read-only for commands. Use the svn tools, or the user can start dovrik with "
    "DOVRIK_SANDBOX_BIND_RW=.svn.";
constexpr text_t write_advice =
    "this place is read-only for commands. They write in the working directory and in $TMPDIR: "
    "point caches and the like there, or the user can start dovrik with "
    "DOVRIK_SANDBOX_BIND_RW=FOLDER.";

// Lower-case words that programs use when they run into a wall.
constexpr text_t no_network[] = {
    "could not resolve",         "couldn't resolve", "unable to resolve", "name resolution",
    "name or service not known", "no such host",     "eai_again",         " enotfound",
    "network is unreachable"};
// These don't tell whether a network, a socket or a server on this machine was meant; judge_output
// decides that from the rest of the line and from the command.
constexpr text_t no_server[] = {"econnrefused", "connection refused", "couldn't connect",
                                "failed to connect"};
constexpr text_t service[] = {".sock", "on socket", "through socket", "docker daemon", "to bus"};
constexpr text_t socket_use[] = {".sock", "unix"};  // in a command
constexpr text_t no_agent[] = {"connecting to agent", "permission denied (publickey"};
constexpr text_t this_machine[] = {"127.0.0.1", "localhost", "::1"};
constexpr text_t no_file[] = {"no such file", "enoent",      "not found",   "can't open",
                              "cannot open",  "cannot find", "can't cd to", "does not exist"};
constexpr text_t read_only[] = {"read-only file system", "erofs", "readonly database"};
constexpr text_t no_folder = "enoent: no such file or directory, mkdir";  // npm, of its cache

// The search minds case, so a list in lower case finds its words only in text that went through
// end_of().
template <class Words>
bool has_any(text_t line, const Words& words) {
  return std::any_of(std::begin(words), std::end(words),
                     [line](text_t word) { return line.find(word) != line.npos; });
}

// The empty string stands for a path that can't be normalized; callers that go on to use the file
// test for it.
std::string real_path(const char* path) {
  char real[DOVRIK_PATH_CAP];
  return dovrik_tools_path_normalize(path, real) == 0 ? real : "";
}

std::string scratch_path() {
  char scratch[DOVRIK_PATH_CAP];
  return dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 ? real_path(scratch) : "";
}

// The walls of one sandbox.
class walls_t {
 public:
  explicit walls_t(const dovrik_tool_ctx_t* ctx) : sandbox_(dovrik_sandbox_now(ctx)) {
    // Brought to the form that real_path() gives, since guard() compares whole strings: a folder
    // written in another way would not be found among them.
    for (std::string& folder : sandbox_.writable) folder = real_path(folder.c_str());
  }

  bool stand() const { return sandbox_.is_on; }
  bool hide_network() const { return stand() && !sandbox_.has_network; }
  bool hide_tmp() const { return stand() && !is_opened("/tmp"); }
  // Asks for the very folder, not for one above it: with /w writable, /w/.git still counts as
  // guarded until /w/.git itself is in the list. is_opened() differs in that it accepts a folder
  // above as well.
  bool guard(const char* folder) const {
    const auto& opened = sandbox_.writable;
    return stand() && std::find(opened.begin(), opened.end(), real_path(folder)) == opened.end();
  }
  bool guard_git() const { return guard(git_.c_str()); }
  // With the name by which the user can open it from here.
  std::string advice_for_git() const {
    // ".git" does only when it leads from the working directory to the repository's shared folder;
    // otherwise the user gets the full path, as from a subfolder.
    return std::string(git_advice) + (real_path(".git") == git_ ? ".git" : git_) + ".";
  }
  const std::vector<std::string>& opened() const { return sandbox_.writable; }

  // Does the path lie in a /tmp that commands don't see?
  bool hide(const std::string& path) const {
    // The working directory and the scratch directory may themselves lie in /tmp and are still
    // seen. With work in /tmp/p, /tmp/p/a is not hidden but /tmp/a is, unless /tmp or a folder
    // around the file has been opened.
    return hide_tmp() && dovrik_tools_path_in_folder(path, "/tmp") && !is_opened(path) &&
           !dovrik_tools_path_in_folder(path, real_path(".")) &&
           !dovrik_tools_path_in_folder(path, scratch_path());
  }

 private:
  static std::string shared_git() {
    return real_path(dovrik_git_shared_folder(dovrik_tools_project_root() ?: ".").c_str());
  }
  bool is_opened(text_t path) const {
    return std::any_of(
        sandbox_.writable.begin(), sandbox_.writable.end(),
        [path](const std::string& folder) { return dovrik_tools_path_in_folder(path, folder); });
  }

  // Must stay declared before git_, whose initializer calls stand() and so reads this member.
  dovrik_sandbox_t sandbox_;
  std::string git_ = stand() ? shared_git() : "";
};

// Each piece of advice once, as a line.
class advice_t {
 public:
  void add(text_t text) {
    // A text counts as present when it is part of an earlier, longer one too, so the bare advice
    // is dropped after the same advice with an introduction.
    if (lines_.find(text) == lines_.npos) lines_.append("[sandbox: ").append(text).append("]\n");
  }
  // Moves the lines out, so call it once, when all advice has been added.
  std::string take() { return std::move(lines_); }

 private:
  std::string lines_;
};

// What a program says last tells why it failed; a long output before that may speak of anything.
std::string end_of(text_t output) {
  constexpr size_t max = 4000;
  // Takes a shorter text whole; of 5000 bytes it drops the first 1000, which may cut into a line.
  // Paths go through here too, so that they can be compared with the lines in lower case.
  std::string end(output.substr(output.size() - std::min(max, output.size())));
  for (char& c : end) c = char(tolower(static_cast<unsigned char>(c)));
  return end;
}

// Where git can't write its index, it stashes nothing and says nothing.
bool stashes(const std::string& command) {
  const auto commands = dovrik_shell_read(command).commands;
  return std::any_of(commands.begin(), commands.end(), [](const dovrik_shell_command_t& one) {
    const text_t git = one.bare.empty() ? one.plain : one.bare;
    // "git stash" alone and "git stash pop" write to the repository; list and show only read, so
    // they call for no advice.
    return git.starts_with("git stash") && !git.starts_with("git stash list") &&
           !git.starts_with("git stash show");
  });
}

void judge_output(const walls_t& walls, const std::string& command,
                  const dovrik_tool_result_t& result, advice_t* advice) {
  const std::string for_git = walls.advice_for_git();
  const char* agent = getenv("SSH_AUTH_SOCK");
  const bool hides_agent = agent && *agent && walls.guard(agent);
  const bool uses_socket = has_any(end_of(command), socket_use);
  // Judged by the command alone, as there is no output to match.
  if (walls.guard_git() && stashes(command)) advice->add(for_git);
  // What only shows files may speak of any fault.
  const bool shows = result.exit_code == 0 && dovrik_shell_only_reads(command);
  const std::string scratch = scratch_path(), output = end_of(result.content);
  const std::string home = end_of(getenv("HOME") ?: "/"), here = end_of(real_path("."));
  for (const text_t line : dovrik_split(output, '\n')) {
    // Stands before the test of `shows`, so it also covers a command that only reads and ended
    // with 0. A line that names the scratch directory is left out: that place can lie in /tmp, yet
    // commands see it.
    if (walls.hide_tmp() && line.find("/tmp/") != line.npos && has_any(line, no_file) &&
        line.find(end_of(scratch)) == line.npos)
      advice->add(tmp_advice);
    if (shows) continue;
    if (line.starts_with("bwrap: can't create file")) {
      advice->add(gone_advice);
      continue;
    }
    const bool has_no_server = has_any(line, no_server);
    if ((has_any(line, service) && (has_no_server || line.find("connect to") != line.npos)) ||
        (uses_socket && has_no_server && !has_any(line, this_machine)) ||
        (hides_agent && has_any(line, no_agent))) {
      advice->add(socket_advice);
      continue;
    }
    if (walls.hide_network() && has_any(line, no_network)) advice->add(network_advice);
    // "Failed to connect to localhost port 8080" gets the server advice, as the network would not
    // help there; with another host's name, the same words get the network advice.
    if (walls.hide_network() && has_no_server)
      advice->add(has_any(line, this_machine) ? server_advice : network_advice);
    // The home folder often holds the working directory, so both are tested. With home /home/u and
    // work in /home/u/p, a failed mkdir of /home/u/.npm/x counts, but one of /home/u/p/a/b is an
    // ordinary missing parent.
    const bool misses_cache = line.find(no_folder) != line.npos && line.find(home) != line.npos &&
                              line.find(here) == line.npos;
    if (misses_cache || has_any(line, read_only))
      advice->add(walls.guard_git() && line.find(".git") != line.npos    ? text_t(for_git)
                  : walls.guard(".svn") && line.find("svn") != line.npos ? svn_advice
                                                                         : write_advice);
  }
  const bool timed_out = text_t(result.truncation_kind ?: "") == "timeout" ||
                         output.find("(timed out)") != output.npos;
  // A command that hangs on a connection may print nothing that the loop could match, hence "may
  // have".
  if (timed_out && walls.hide_network())
    advice->add(std::string("the command may have waited for a network: ").append(network_advice));
}

// Does the text speak of the variable, not of one with a longer name?
bool names_variable(text_t text, text_t name) {
  // For a match at the very start, at - 1 wraps round to the largest size_t, which fails the
  // bounds test and so counts as no neighbour.
  const auto goes_on = [&](size_t at) {
    return at < text.size() && (isalnum(static_cast<unsigned char>(text[at])) || text[at] == '_');
  };
  // Goes on after a rejected match, since the name may follow later by itself: in "MY_KEY, KEY"
  // the first KEY has "_" before it, the second one counts.
  for (size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1))
    if (!goes_on(at - 1) && !goes_on(at + name.size())) return true;
  return false;
}

// Of a command that failed for want of a variable which the user has set.
std::string advice_on_variables(const dovrik_tool_result_t& result) {
  // Success, or a negative code, gives no hint, even if the output names such a variable.
  if (result.exit_code <= 0) return "";
  std::string missed;
  for (const std::string& name : dovrik_withheld_variables())
    if (names_variable(result.content, name)) missed += (missed.empty() ? "" : ", ") + name;
  return missed.empty() ? ""
                        : "[set, but kept from commands: " + missed +
                              ". The user can start dovrik with DOVRIK_BASH_ENV_PASSTHROUGH=1, "
                              "which hands them all variables.]\n";
}

// By the words of the web tools.
bool failed_to_connect(const dovrik_tool_result_t& result) {
  const text_t said = result.content;
  return result.is_error && (said.find("connect failed: ") != said.npos ||
                             said.find("refused to connect ") != said.npos);
}

bool is_loopback(text_t url) {
  const text_t host = url.substr(std::min(url.find("://"), url.size()));
  return host.starts_with("://127.") || host.starts_with("://localhost") ||
         host.starts_with("://[::1]");
}

}  // namespace

std::string dovrik_sandbox_briefing(const dovrik_tool_ctx_t* ctx) {
  const walls_t walls(ctx);
  if (!walls.stand()) return "";
  // The first sentence names the limits, the second what to do about them; a limit added to one
  // usually needs its counterpart in the other, under the same condition.
  std::string text =
      "Sandbox: commands write only in the working directory and the scratch directory";
  for (const std::string& folder : walls.opened()) text += ", " + folder;
  const bool has_svn = access(".svn/wc.db", F_OK) == 0 && walls.guard(".svn");
  if (walls.guard_git()) text += "; .git is read-only";
  if (has_svn) text += "; .svn is read-only";
  if (walls.hide_tmp()) text += "; each command has an empty /tmp of its own";
  if (walls.hide_network())
    text += "; they have no network, and none reaches a server that another one has started";
  text += ".\nSo keep temporary files in the scratch directory";
  if (walls.guard_git()) text += ", change the repository with the git tools";
  if (has_svn) text += ", the working copy with the svn tools";
  if (walls.hide_network())
    text +=
        ", start a server and ask it in one command, and leave what needs the network to the user, "
        "who can start dovrik with DOVRIK_SANDBOX_ALLOW_NET=1";
  return text + ".";
}

std::string dovrik_sandbox_advice(const dovrik_tool_ctx_t* ctx, const dovrik_tool_def_t* def,
                                  const dovrik_json_t* args, const dovrik_tool_result_t& result) {
  const walls_t walls(ctx);
  const std::string on_variables = def->state == PROCESS ? advice_on_variables(result) : "";
  // Comes after the variables, which can be withheld without a sandbox too.
  if (!walls.stand()) return on_variables;
  advice_t advice;
  if (def->state == PROCESS) {
    judge_output(walls, dovrik_tools_arg_str(args, "command"), result, &advice);
    if (walls.hide_network() && text_t(result.content).starts_with("[background started"))
      advice.add(
          "nothing else reaches a server started here. Start a server and ask it in one command.");
    return on_variables + advice.take();
  }
  for (const dovrik_touch_t& touch : dovrik_tools_touches(def, args)) {
    // What a call removes, or would only write in a dry run, is not there.
    const std::string place = dovrik_touch_changes_file(touch.kind) && !result.is_error
                                  ? real_path(touch.what.c_str())
                                  : "";
    // An empty place means a failed call, one that changes no file, or a path that could not be
    // normalized.
    if (!place.empty() && access(place.c_str(), F_OK) == 0 && walls.hide(place))
      advice.add(std::string("commands won't see this file: ").append(tmp_advice));
    // Only for this machine: the advice is to ask the server with curl inside the command, which
    // would not help with a host outside while commands have no network.
    if (touch.kind == DOVRIK_TOUCH_FETCH && failed_to_connect(result) && walls.hide_network() &&
        is_loopback(touch.what))
      advice.add(
          "a server that a command has started can't be reached from here. Ask it with curl in the "
          "command that starts it.");
  }
  return advice.take();
}
