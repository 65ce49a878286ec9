#include "packs/vcs/git_run.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "base/split.h"
#include "packs/vcs/git_confined.h"
#include "platform/dir.h"
#include "tools/permission/confinement.h"
#include "tools/permission/secret_places.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

using std::string_view;

// Keys as git lists them, and the value that makes each harmless.
constexpr struct {
  const char *pattern, *harmless;
} reading_programs[] = {
    {"filter.*.clean", ""},
    {"filter.*.smudge", ""},
    {"filter.*.process", ""},
    {"filter.*.required", "false"},
    {"gpg.program", "false"},
    {"gpg.*.program", "false"},
    {"merge.*.driver", "false"},
    {"log.showsignature", "false"},
    {"core.fsmonitor", ""},
    {"hook.*.command", "true"},
    // These two would start git in submodules, which have configurations of their own.
    {"diff.submodule", "short"},
    {"status.submodulesummary", "false"},
};

constexpr const char* transport_programs[] = {
    "remote.*.uploadpack", "remote.*.vcs",      "core.sshcommand",      "core.gitproxy",
    "core.askpass",        "credential.helper", "credential.*.helper",  "core.alternaterefscommand",
    "http.cookiefile",     "http.*.cookiefile",  // files that git overwrites
    "protocol.allow",      "protocol.*.allow",   // which can let "ext::COMMAND" pass for a URL
    "http.*proxy",         "remote.*.proxy",    "http.*curloptresolve",  // where a login would go
};

// Reading may use the user's logins, but not make git forget one, as a repository does that has a
// wrong one in its URL or in http.extraHeader. The first setting drops the helpers, and the last
// hands all but "erase" on to them, with the path, as a helper may be there for one alone.
constexpr const char* kept_logins[] = {
    "-c",
    "credential.helper=",
    "-c",
    "credential.useHttpPath=true",
    "-c",
    "credential.helper=!f() { unset GIT_CONFIG_PARAMETERS; case $1 in"
    " get) git credential fill;; store) git credential approve;; esac; }; f"};

// A given environment with these settings in the place of their namesakes.
std::vector<char*> environment(char* const* given, bool offline) {
  std::vector<const char*> own = {"GIT_TERMINAL_PROMPT=0", "GIT_OPTIONAL_LOCKS=0", "LC_ALL=C",
                                  "GIT_EDITOR=true"};
  if (offline) own.push_back("GIT_ALLOW_PROTOCOL=none");
  std::vector<char*> all;
  for (const char* setting : own) all.push_back(const_cast<char*>(setting));
  for (char* const* entry = given; *entry; entry++) {
    const string_view name = string_view(*entry).substr(0, string_view(*entry).find('=') + 1);
    const auto is_namesake = [&](string_view setting) { return setting.starts_with(name); };
    if (name != "LANG=" && std::none_of(own.begin(), own.end(), is_namesake)) all.push_back(*entry);
  }
  all.push_back(nullptr);
  return all;
}

// Adds the options that overrule the repository. False when a key can't be written as one.
bool overrule(const dovrik_git_config_t& config, dovrik_vcs_words_t* words) {
  words->insert(words->end(), {"-c", "core.hooksPath=/dev/null"});
  for (const auto& setting : config.repository) {
    const std::string& key = setting.first;
    for (const auto& program : reading_programs) {
      if (dovrik_fnmatch(program.pattern, key.c_str(), 0) != 0) continue;
      if (key.find('=') != key.npos) return false;
      const auto own = config.user.find(key);
      words->insert(
          words->end(),
          {"-c", key + "=" + (own != config.user.end() ? own->second : program.harmless)});
    }
  }
  return true;
}

// With core.worktree a repository can make any folder its work tree, the home folder too, and a
// clone can bring such a repository along as plain files. Submodules set it to their own folder.
bool works_outside_project() {
  if (getenv("GIT_DIR") || getenv("GIT_WORK_TREE")) return false;  // the user's own choice
  dovrik_program_t program = dovrik_vcs_program({"git", "rev-parse", "--show-toplevel"}, 10000);
  program.drops_errors = true;
  dovrik_program_result_t top = dovrik_program_run(program);
  // No git or no work tree: the command itself says so, if it needs one.
  if (!top.started || (top.status == DOVRIK_PROC_OK && top.exit_code == 128)) return false;
  if (top.output.ends_with('\n')) top.output.pop_back();
  return !dovrik_tools_path_in_project(top.output.c_str());
}

// Does the folder hold a link in its first levels? True when that is unknown.
bool holds_link(const std::string& folder, int levels) {
  dovrik_platform_dir_t entries(folder);
  while (const auto* entry = entries.next())
    if (entry->is_symlink ||
        (entry->is_dir && levels > 1 && holds_link(folder + "/" + entry->name, levels - 1)))
      return true;
  return entries.error() && entries.error() != ENOENT;
}

// git-lfs obeys the repository: it runs what lfs.extension names, and in the folder that it keeps
// its files in, also behind links, it deletes old ones from "tmp" and puts the project's into
// "objects/12/34". In a folder such as ~/.bashrc.d these would run.
bool misleads_lfs(const dovrik_git_config_t& config) {
  for (const auto& setting : config.repository)
    if (setting.first == "lfs.storage" || setting.first.starts_with("lfs.extension.")) return true;
  dovrik_program_t program = dovrik_vcs_program({"git", "rev-parse", "--git-common-dir"}, 10000);
  program.drops_errors = true;
  std::string folder = dovrik_program_run(program).output;
  if (folder.ends_with('\n')) folder.pop_back();
  if (folder.empty()) return true;
  folder += "/lfs";
  char target;
  return readlink(folder.c_str(), &target, 1) > 0 || holds_link(folder, 3);
}

// The user's git-lfs runs only where the repository can't turn it against the user.
void disown_misled_lfs(dovrik_git_config_t* config) {
  std::vector<std::string> filters;
  for (const auto& [key, command] : config->user)
    if (key.starts_with("filter.") && command.find("lfs") != command.npos)
      filters.push_back(key.substr(0, key.rfind('.') + 1));
  if (filters.empty() || !misleads_lfs(*config)) return;
  for (const std::string& filter : filters) config->disown(filter);
}

// A command line with the environment and the options that its trust asks for.
struct invocation_t {
  invocation_t(const dovrik_vcs_words_t& words, dovrik_git_trust_t trust,
               const dovrik_tool_ctx_t* ctx, int timeout_ms)
      : program(
            dovrik_vcs_program({"git", "--no-pager", "-c", "color.ui=never", "-c", "core.pager=cat",
                                // No tool takes a name with its letters in octal.
                                "-c", "core.quotePath=false",
                                // A command in the sandbox can write what git takes for a
                                // repository, with programs of its choice, but no .git.
                                "-c", "safe.bareRepository=explicit",
                                // Tidying up deletes files, also where a link in .git leads.
                                "-c", "maintenance.auto=false"},
                               timeout_ms)) {
    constexpr char foreign_work_tree[] =
        "the repository's work tree (core.worktree) is not within the project";
    if (trust < DOVRIK_GIT_READING) {
      if (works_outside_project())
        refusal = foreign_work_tree;
      else if (const char* error = confined.install(ctx, trust, &program.words))
        refusal = error;
    } else {
      dovrik_git_config_t config(ctx);
      disown_misled_lfs(&config);
      if (!config.error.empty())
        refusal = config.error;
      else if (config.repository.count("core.worktree") && works_outside_project())
        refusal = foreign_work_tree;
      else if (!overrule(config, &program.words))
        refusal = "the repository's configuration names a program that can't be switched off";
      // A partial clone fetches what it lacks also while it reads.
      if (trust == DOVRIK_GIT_READING) {
        offline = config.names_transport_program();
        program.words.insert(program.words.end(), std::begin(kept_logins), std::end(kept_logins));
      }
    }
    program.words.insert(program.words.end(), words.begin(), words.end());
    const dovrik_confinement_t needs = {.is_harmless = true,
                                        .logs_in = trust >= DOVRIK_GIT_PUBLISHING};
    if (const char* error = dovrik_confine(&program, ctx, arena, needs)) {
      refusal = error;
      return;
    }
    settings = environment(program.environment, offline);
    program.environment = settings.data();
  }

  dovrik_vcs_output_t run() const {
    dovrik_vcs_output_t output = {-1, refusal};
    if (!refusal.empty()) return output;
    do output = dovrik_vcs_run("git", program, "--max-count");
    while (dovrik_confine_again(program, output.text));
    if (offline && output.code > 0 && output.text.find("fatal: transport '") != output.text.npos)
      output.text +=
          "\nWhat this partial clone lacks is not fetched: the repository itself names the proxy "
          "or program for it. Who trusts that one sets it with `git config --global` instead.\n";
    return output;
  }

  dovrik_program_t program;
  dovrik_arena_scope_t arena;
  dovrik_git_confined_t confined;
  std::vector<char*> settings;
  std::string refusal;  // why it must not run
  bool offline = false;
};

}  // namespace

dovrik_git_config_t::dovrik_git_config_t(const dovrik_tool_ctx_t* ctx) {
  const std::vector<char*> settings = environment(environ, false);
  dovrik_program_t program =
      dovrik_vcs_program({"git", "--no-pager", "config", "--list", "--show-scope", "-z"}, 10000);
  program.environment = settings.data();
  program.drops_errors = true;
  const dovrik_program_result_t result = dovrik_program_run(program);
  if (result.status != DOVRIK_PROC_OK || result.exit_code != 0) {
    error = result.started ? "git's configuration could not be read; `git config --list` tells why"
                           : "posix_spawnp(git) failed";
    return;
  }
  // "SCOPE\0KEY\nVALUE\0"; a bare key is a true one.
  string_view rest = result.output;
  auto take = [&] {
    const string_view field = dovrik_take_until(&rest, '\0');
    return field;
  };
  while (!rest.empty()) {
    const string_view scope = take(), setting = take();
    const size_t end = setting.find('\n');
    auto& owner = scope == "global" || scope == "system" || scope == "command" ? user : repository;
    owner[std::string(setting.substr(0, end))] =
        end == setting.npos ? "true" : setting.substr(end + 1);
  }

  std::vector<std::string> drivers;
  for (const auto& [key, command] : user) {
    if (!key.starts_with("filter.") && !key.ends_with(".driver")) continue;
    const std::string name = command.substr(0, command.find(' '));
    if (dovrik_tools_command_on_path(name.c_str()) &&
        dovrik_tools_outer_program(name.c_str()).empty())
      drivers.push_back(key.substr(0, key.rfind('.') + 1));
  }
  if (drivers.empty() || !dovrik_sandbox_now(ctx).is_on) return;
  for (const std::string& driver : drivers) disown(driver);
}

void dovrik_git_config_t::disown(const std::string& prefix) {
  for (auto at = user.lower_bound(prefix); at != user.end() && at->first.starts_with(prefix);)
    repository.insert(user.extract(at++));
}

bool dovrik_git_config_t::names_transport_program() const {
  for (const auto& setting : repository)
    for (const char* pattern : transport_programs)
      if (dovrik_fnmatch(pattern, setting.first.c_str(), 0) == 0) return true;
  return !error.empty();
}

dovrik_vcs_output_t dovrik_git_run(const dovrik_tool_ctx_t* ctx, const dovrik_vcs_words_t& words,
                                   int timeout_ms) {
  return invocation_t(words, DOVRIK_GIT_READING, ctx, timeout_ms).run();
}

bool dovrik_git_read_lines(const dovrik_tool_ctx_t* ctx, const dovrik_vcs_words_t& words,
                           int timeout_ms, dovrik_proc_line_fn each, void* user) {
  invocation_t git(words, DOVRIK_GIT_READING, ctx, timeout_ms);
  git.program.line_fn = each;
  git.program.user = user;
  git.program.drops_errors = true;
  return git.refusal.empty() && dovrik_program_run(git.program).exit_code == 0;
}

void dovrik_git_screen_untracked(dovrik_vcs_command_t* command, const dovrik_vcs_words_t& pathspecs,
                                 bool ignored_too) {
  if (command->error()) return;
  dovrik_program_t program =
      dovrik_vcs_program({"git", "-c", "core.fsmonitor=", "ls-files", "-z", "--others"}, 60000);
  if (!ignored_too) program.words.push_back("--exclude-standard");
  program.words.push_back("--");
  program.words.insert(program.words.end(), pathspecs.begin(), pathspecs.end());
  if (pathspecs.empty()) {
    program.words.insert(program.words.begin() + 1, "--no-literal-pathspecs");
    program.words.push_back(":/");
  }
  program.cap = 64 << 20;
  program.drops_errors = true;
  const dovrik_program_result_t listed = dovrik_program_run(program);
  // No git, no repository or a bad pathspec: the command itself fails too, and says why.
  if (!listed.started || (listed.status == DOVRIK_PROC_OK && listed.exit_code == 128)) return;
  if (listed.status != DOVRIK_PROC_OK || listed.exit_code != 0)
    return void(command->refuse("the untracked files could not be listed", -1));

  const dovrik_secret_snapshot_t secrets;
  const std::string& names = listed.output;
  for (size_t at = 0; at < names.size();) {
    const std::string name = names.c_str() + at, path = "./" + name;
    at += name.size() + 1;
    // Of a link git keeps only where it points.
    if (struct stat info; lstat(path.c_str(), &info) == 0 && !S_ISREG(info.st_mode)) continue;
    if (!dovrik_tools_perm_may_read(command->call.ctx, path.c_str(), dovrik_tools_project_root()))
      return void(command->refuse(
          "'" + name +
              "' may not be read, and git would show it; leave it out or have git ignore it",
          DENY));
  }
}

int dovrik_git_answer(const dovrik_vcs_command_t& command, dovrik_git_trust_t trust,
                      const std::string& lead) {
  if (command.error()) return command.error();
  invocation_t git(command.words(), trust, command.call.ctx, 60000);
  return dovrik_vcs_answer(command.call, git.run(), lead);
}
