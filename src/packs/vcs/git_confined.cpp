#include "packs/vcs/git_confined.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "base/shell_word.h"
#include "base/split.h"
#include "base/strutils.h"
#include "packs/vcs/git_run.h"
#include "parallel/shell_writer.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "tools/permission/confinement.h"
#include "tools/permission/secret_variables.h"
#include "tools/permission/tool_paths.h"

using std::string_view;

// Real paths, "" for what is missing.
struct dovrik_git_confined_t::places_t {
  std::string git, common, hooks, top;

  places_t() {
    dovrik_program_t query =
        dovrik_vcs_program({"git", "rev-parse", "--absolute-git-dir", "--git-common-dir",
                            "--git-path", "hooks", "--show-toplevel"},
                           10000);
    query.drops_errors = true;
    const std::string answer = dovrik_program_run(query).output;
    string_view rest = answer;
    for (std::string* place : {&git, &common, &hooks, &top}) {
      char real[DOVRIK_PATH_CAP];
      const std::string line(dovrik_take_until(&rest, '\n'));
      if (!line.empty() && realpath(line.c_str(), real)) *place = real;
    }
    if (top.empty()) top = git;  // a bare repository, whose hooks run in its own folder
  }
};

namespace {

// Settings that hold a shell command which works on the project's files.
constexpr const char* commands[] = {"filter.*.clean", "filter.*.smudge", "filter.*.process",
                                    "merge.*.driver", "core.fsmonitor",  "hook.*.command"};

// A setting that runs `script` in place of `command`, whose placeholders, as in "clean %f", become
// arguments of the script. A hook has none.
std::string hand_over(const std::string& script, const std::string& command, bool is_hook,
                      std::string* line) {
  std::string value = script;
  int count = 0;
  for (size_t i = 0; i < command.size(); i++) {
    const char next = !is_hook && command[i] == '%' && i + 1 < command.size() ? command[i + 1] : 0;
    if (isalpha(static_cast<unsigned char>(next))) {
      value.append(" %").append(1, next);
      line->append("\"${").append(std::to_string(++count)).append("}\"");
    } else {
      *line += command[i];
    }
    i += next == '%' || isalpha(static_cast<unsigned char>(next));
  }
  if (count == 0) *line += " \"$@\"";
  return value;
}

// What overrules diff.ignoreSubmodules.
std::vector<std::string> overruling_keys(const std::string& top) {
  dovrik_program_t query =
      dovrik_vcs_program({"git", "config", "-z", "--name-only", "-f", top + "/.gitmodules",
                          "--get-regexp", "^submodule\\..*\\.ignore$"},
                         10000);
  query.drops_errors = true;
  const std::string answer = dovrik_program_run(query).output;
  std::vector<std::string> keys;
  for (string_view rest = answer; !rest.empty();) keys.emplace_back(dovrik_take_until(&rest, '\0'));
  return keys;
}

// Would git take this for a HEAD? *text gets what it holds.
bool is_head(const std::string& path, std::string* text) {
  struct stat info;
  if (lstat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode) ||
      dovrik_fileio_read_text(path.c_str(), 4096, text) != 0)
    return false;
  const string_view digits = string_view(*text).substr(0, 40);
  return text->starts_with("ref: refs/") ||
         (digits.size() == 40 &&
          std::all_of(digits.begin(), digits.end(), [](unsigned char c) { return isxdigit(c); }));
}

// Is it a repository in the project, where commands can plant hooks?
bool is_in_project(string_view url, const std::string& top) {
  if (url.starts_with("file://")) url.remove_prefix(7);
  if (url.find(':') < url.find('/')) return false;  // a server, as in "git@host:a/b"
  const std::string path = url.starts_with('/') ? std::string(url) : top + "/" + std::string(url);
  char real[DOVRIK_PATH_CAP];
  return dovrik_tools_path_normalize(path.c_str(), real) == 0 && dovrik_tools_path_in_project(real);
}

}  // namespace

dovrik_git_confined_t::~dovrik_git_confined_t() {
  if (std::string head; !head_path_.empty() && !is_head(head_path_, &head)) {
    unlink(head_path_.c_str());
    dovrik_fileio_write_buf(head_path_.c_str(), head_.data(), head_.size(), false);
  }
  for (const std::string& file : made_) unlink(file.c_str());
  if (!folder_.empty()) rmdir(folder_.c_str());
}

const char* dovrik_git_confined_t::install(const dovrik_tool_ctx_t* ctx, dovrik_git_trust_t trust,
                                           std::vector<std::string>* words) {
  const bool has_walls = dovrik_confinement_applies(ctx);
  std::vector<std::string> tokens;
  if (trust == DOVRIK_GIT_PUBLISHING) tokens = dovrik_login_variables();
  if (!has_walls && tokens.empty()) return nullptr;
  const places_t places;
  if (places.git.empty()) return nullptr;  // git says what is wrong
  const dovrik_arena_scope_t arena;
  dovrik_program_t program;
  dovrik_confinement_t needs = {.workdir = places.top.c_str(), .is_prefix = true};
  if (has_walls) guard(places, &needs);
  if (const char* error = dovrik_confine(&program, ctx, arena, needs)) return error;
  // Outside, git gets only a part of PATH. What runs inside has all of it.
  const bool is_sandbox = dovrik_sandbox_now(ctx).is_on;
  const char* inherited = getenv("PATH");
  const std::string path = dovrik_is_set(inherited) ? inherited : dovrik_tools_outer_path();
  if (trust == DOVRIK_GIT_ENCLOSED) {
    if (is_sandbox) program.words.insert(program.words.end(), {"env", "PATH=" + path});
    words->insert(words->begin(), program.words.begin(), program.words.end());
    return nullptr;
  }
  dovrik_shell_writer_t line;
  if (!tokens.empty()) line.text("env ");
  for (const std::string& token : tokens) line.text("-u "), line.value(token), line.text(" ");
  for (const std::string& word : program.words) line.value(word), line.text(" ");
  if (is_sandbox) {
    line.text("env PATH=\"$inner\" ");
    // What git has put in front of it stays.
    inner_path_ = "outer=" + dovrik_shell_quote(dovrik_tools_outer_path()) +
                  "\ninner=${PATH%\"$outer\"}" + dovrik_shell_quote(path) + "\n";
  }
  prefix_ = line.written();

  // Not in the scratch folder, where commands can write.
  char folder[] = "/tmp/dovrik-git-XXXXXX";
  if (!mkdtemp(folder)) return "there is no room in /tmp to confine the repository's programs";
  folder_ = folder;
  return confine_hooks(places, words) && confine_settings(ctx, places, words)
             ? nullptr
             : "the repository names programs that can't be confined";
}

// They may write to the repository, but not send a later git to another configuration. Without its
// HEAD, objects or refs it would be none, and git would take the project for one, with a
// configuration that anybody can have written.
void dovrik_git_confined_t::guard(const places_t& places, dovrik_confinement_t* needs) {
  // What is mounted by itself can't be moved away.
  needs->writable = {places.git, places.common, places.common + "/objects",
                     places.common + "/refs"};
  head_path_ = places.git + "/HEAD";
  if (!is_head(head_path_, &head_)) head_path_.clear();
  stand_in(places.common + "/commondir", ".\n");
  stand_in(places.git + "/config.worktree", "");
  for (const char* name : {"/commondir", "/config.worktree"})
    for (const std::string& folder : {places.git, places.common})
      if (access((folder + name).c_str(), F_OK) == 0) needs->read_only.push_back(folder + name);
  for (const char* name : {"/modules/", "/worktrees/"}) {
    dovrik_platform_dir_t others(places.common + name);
    while (const auto* entry = others.next())
      if (const std::string path = places.common + name + entry->name; path != places.git)
        needs->read_only.push_back(path);
  }
}

// Only what exists can be guarded. These say what git assumes without them.
void dovrik_git_confined_t::stand_in(const std::string& path, string_view text) {
  const dovrik_fd_t file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  if (file && dovrik_fileio_write_all(file.get(), text)) made_.push_back(path);
}

bool dovrik_git_confined_t::write_script(const std::string& name, const std::string& command) {
  // Our own options are not for the gits that it starts.
  const char* parameters = getenv("GIT_CONFIG_PARAMETERS");
  dovrik_shell_writer_t script;
  script.text("#!/bin/sh\n");
  script.text(parameters ? "GIT_CONFIG_PARAMETERS=" : "unset GIT_CONFIG_PARAMETERS");
  if (parameters) script.value(parameters);
  script.text("\n" + inner_path_ + "exec " + prefix_ + command + " \"$@\"\n");
  const std::string path = folder_ + "/" + name;
  const dovrik_fd_t file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0700));
  if (!file) return false;
  made_.push_back(path);
  // Git passes over a hook that it can't run, as on a disk that forbids it.
  return dovrik_fileio_write_all(file.get(), script.written()) && access(path.c_str(), X_OK) == 0;
}

bool dovrik_git_confined_t::confine_hooks(const places_t& places,
                                          std::vector<std::string>* options) {
  dovrik_platform_dir_t hooks(places.hooks);
  while (const auto* entry = hooks.next()) {
    const std::string path = places.hooks + "/" + entry->name;
    if (entry->is_dir || access(path.c_str(), X_OK) != 0) continue;
    dovrik_shell_writer_t command;
    command.value(path);
    if (!write_script(entry->name, command.written())) return false;
  }
  options->insert(options->end(), {"-c", "core.hooksPath=" + folder_});
  return true;
}

bool dovrik_git_confined_t::confine_settings(const dovrik_tool_ctx_t* ctx, const places_t& places,
                                             std::vector<std::string>* options) {
  // Looking into a submodule's files would obey the submodule's configuration.
  options->insert(options->end(), {"-c", "diff.ignoreSubmodules=dirty"});
  for (const std::string& key : overruling_keys(places.top)) {
    if (key.find('=') != key.npos) return false;
    options->insert(options->end(), {"-c", key + "=dirty"});
  }
  const dovrik_git_config_t config(ctx);
  int count = 0;
  for (const auto& [key, value] : config.repository) {
    std::string target = key, command = value;
    if (dovrik_fnmatch("remote.*.url", key.c_str(), 0) == 0 ||
        dovrik_fnmatch("remote.*.pushurl", key.c_str(), 0) == 0) {
      if (!is_in_project(value, places.top)) continue;
      target = key.substr(0, key.rfind('.')) + ".receivepack";
      command = "git-receive-pack";
    } else if (std::none_of(std::begin(commands), std::end(commands),
                            [&](const char* pattern) {
                              return dovrik_fnmatch(pattern, key.c_str(), 0) == 0;
                            }) ||
               value.empty() || dovrik_parse_bool(value.c_str()) >= 0) {
      continue;
    }
    const std::string name = "setting-" + std::to_string(++count);
    std::string line;
    const std::string setting =
        hand_over(folder_ + "/" + name, command, key.starts_with("hook."), &line);
    dovrik_shell_writer_t shell;
    shell.text("/bin/sh -c "), shell.value(line), shell.text(" sh");
    if (key.find('=') != key.npos || !write_script(name, shell.written())) return false;
    options->insert(options->end(), {"-c", target + "=" + setting});
  }
  return config.error.empty();
}
