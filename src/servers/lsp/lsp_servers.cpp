/*
 * Holds the catalogue of language servers and answers which of them suits a file and where its
 * project begins. The built-in definitions come first, those from the user's configuration behind
 * them, and searches take the first match. All of it is shared state in one static object, and the
 * pointers handed out lead into it. Project folders are found by climbing from a folder until one
 * of the server's marker files exists; the nearest folder wins.
 */
#include "servers/lsp/lsp_servers.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <deque>
#include <map>

#include "base/env.h"
#include "base/split.h"
#include "base/strutils.h"
#include "config/config_file.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "platform/dir.h"
#include "tools/permission/git_places.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

using def_t = dovrik_lsp_server_def_t;
using words_t = std::vector<std::string>;

constexpr size_t max_user_defs = 16;
constexpr int max_levels = 64;

// Items are trimmed and empty ones dropped: ".c, ,.h" gives ".c" and ".h". A null text gives an
// empty list.
words_t dovrik_lsp_split_list(const char* text) {
  words_t items;
  for (std::string_view rest = text ? text : ""; !rest.empty();) {
    const std::string_view item = dovrik_take_until(&rest, ',');
    if (!dovrik_config_trim(item).empty()) items.emplace_back(dovrik_config_trim(item));
  }
  return items;
}

bool has_word(const words_t& words, const std::string& word) {
  return std::any_of(words.begin(), words.end(), [&](const std::string& other) {
    return strcasecmp(other.c_str(), word.c_str()) == 0;
  });
}

// Looks for the names in the folder and those above it, `levels` in all. The folder and the name
// found in it; both "" when there is none.
std::pair<std::string, std::string> find_above(std::string folder, const words_t& names,
                                               int levels) {
  // From "/a/b" it looks in "/a/b" and "/a", then the name is empty and the loop ends. The nearest
  // folder wins over the order of `names`, which decides only within one folder.
  while (levels-- > 0 && !folder.empty()) {
    for (const std::string& name : names)
      if (access((folder + "/" + name).c_str(), F_OK) == 0) return {folder, name};
    const size_t slash = folder.rfind('/');
    folder.resize(slash == folder.npos ? 0 : slash);
  }
  return {};
}

std::pair<std::string, std::string> find_upward(const words_t& names, int levels) {
  char start[PATH_MAX];
  return find_above(getcwd(start, sizeof start) ? start : "", names, levels);
}

// The project's top folder and its marker.
std::pair<std::string, std::string> find_marker(const def_t& def, std::string_view file) {
  // The working directory goes before the file's own place, which is tried only for an absolute
  // path and when nothing was found above the working directory.
  const auto found = find_upward(def.root_markers, max_levels);
  if (!found.first.empty() || !file.starts_with('/')) return found;
  return find_above(std::string(file.substr(0, file.rfind('/'))), def.root_markers, max_levels);
}

words_t dovrik_lsp_args_clangd() {
  const auto [folder, name] =
      find_upward({"compile_commands.json", "build/compile_commands.json"}, 5);
  // clangd wants the folder that holds the database. When /p has only build/compile_commands.json,
  // the match is "/p" with that name, and the result is "/p/build". With no match both are empty,
  // and so is this.
  const std::string database = name.starts_with("build/") ? folder + "/build" : folder;
  // Without a database the background index is off by default; the environment variable overrides
  // either default.
  const bool index = dovrik_env_get_bool("DOVRIK_LSP_BACKGROUND_INDEX", !database.empty());
  words_t args = {index ? "--background-index=true" : "--background-index=false", "--log=error"};
  if (!database.empty()) args.push_back("--compile-commands-dir=" + database);
  return args;
}

// In the order id, command, extensions, root markers, arguments. clangd must stay first, because
// the catalogue attaches its argument function to the front entry. A row without markers, such as
// json-ls, never yields a project root.
constexpr dovrik_lsp_user_def_t dovrik_lsp_builtin_servers[] = {
    {"clangd", "clangd", ".c,.cc,.cpp,.cxx,.c++,.h,.hh,.hpp,.hxx,.h++,.m,.mm",
     "compile_commands.json,compile_flags.txt", ""},
    {"tsserver", "typescript-language-server", ".ts,.tsx,.js,.jsx,.mts,.cts,.mjs,.cjs",
     "tsconfig.json,jsconfig.json,package.json", "--stdio"},
    {"pyright", "pyright-langserver", ".py,.pyi",
     "pyproject.toml,setup.py,setup.cfg,requirements.txt,Pipfile", "--stdio"},
    {"gopls", "gopls", ".go", "go.mod,go.work,go.sum", ""},
    {"rust-analyzer", "rust-analyzer", ".rs", "Cargo.toml,rust-project.json,Cargo.lock", ""},
    {"lua-ls", "lua-language-server", ".lua",
     ".luarc.json,.luarc.jsonc,stylua.toml,selene.toml,.luacheckrc", ""},
    {"bash-ls", "bash-language-server", ".sh,.bash,.bats", ".bashrc,bashly.yml", "start"},
    {"yaml-ls", "yaml-language-server", ".yml,.yaml", ".yamllint,.yamllint.yml,.yamllint.yaml",
     "--stdio"},
    {"json-ls", "vscode-json-languageserver", ".json,.jsonc", "", "--stdio"},
};
constexpr size_t builtin_count = std::size(dovrik_lsp_builtin_servers);

def_t def_of(const dovrik_lsp_user_def_t& row) {
  return {row.id, row.cmd, dovrik_lsp_split_list(row.extensions),
          dovrik_lsp_split_list(row.root_markers), dovrik_lsp_split_list(row.args)};
}

struct catalogue_t {
  // A deque, because adding at its end leaves the existing elements in place; pointers from
  // dovrik_lsp_route and dovrik_lsp_available thus survive a later registration.
  std::deque<def_t> servers;  // the user's behind the built-in ones
  words_t disabled;

  catalogue_t() {
    for (const auto& row : dovrik_lsp_builtin_servers) servers.push_back(def_of(row));
    servers.front().args_fn = dovrik_lsp_args_clangd;
  }
};

catalogue_t& catalogue() {
  static catalogue_t instance;
  return instance;
}

// From the last dot on, in lower case: "B.CPP" gives ".cpp", and a path without a dot gives "".
// Folders are not cut off, so "a.d/Makefile" gives ".d/makefile", which matches none of the
// built-in extensions.
std::string extension_of(std::string_view path) {
  const size_t dot = path.rfind('.');
  std::string extension(dot == path.npos ? "" : path.substr(dot));
  std::transform(extension.begin(), extension.end(), extension.begin(), dovrik_ascii_lower);
  return extension;
}

}  // namespace

void dovrik_lsp_set_disabled(const char* ids) {
  // Replaces the earlier list. A built-in server may also be named by its command:
  // "typescript-language-server" adds "tsserver", since the later checks go by id.
  words_t& disabled = catalogue().disabled = dovrik_lsp_split_list(ids);
  for (const auto& row : dovrik_lsp_builtin_servers)
    if (has_word(disabled, row.cmd)) disabled.push_back(row.id);
}

int dovrik_lsp_is_disabled(const char* id) {
  return id && has_word(catalogue().disabled, id);
}

// Call it after the user's servers are loaded, or their ids count as unknown. Names of commands
// are accepted for built-in servers only, and the message lists just the ids.
std::string dovrik_lsp_disabled_fault() {
  words_t known;
  std::string ids, strangers;
  for (const auto& row : dovrik_lsp_builtin_servers) known.push_back(row.cmd);
  for (const def_t& def : catalogue().servers) {
    known.push_back(def.id);
    ids += " " + def.id;
  }
  for (const std::string& name : catalogue().disabled)
    if (!has_word(known, name)) strangers += " " + name;
  return strangers.empty()
             ? ""
             : "lsp_disable: no language server is called" + strangers + "; there are" + ids;
}

// The row is copied, so its strings need not outlive the call. Ids are compared without regard to
// case and against the built-in ones too, so a user's entry cannot replace one of those.
int dovrik_lsp_register_user(const dovrik_lsp_user_def_t* row) {
  if (!row || !dovrik_is_set(row->id) || !dovrik_is_set(row->cmd)) return -EINVAL;
  auto& servers = catalogue().servers;
  if (servers.size() == builtin_count + max_user_defs) return -ENOMEM;
  for (const def_t& other : servers)
    if (strcasecmp(other.id.c_str(), row->id) == 0) return -EINVAL;
  def_t def = def_of(*row);
  if (def.extensions.empty()) return -EINVAL;
  servers.push_back(std::move(def));
  return 0;
}

int dovrik_lsp_load_user_servers(const char* path) {
  constexpr std::string_view prefix = "[lsp.servers.";
  std::string text, name;
  // A file that cannot be read counts as one without servers.
  if (dovrik_config_read_text(path ? path : dovrik_config_path(), &text) != 0) return 0;
  text += "\n[";  // ends the last section
  // The keys are views into `text`, which must therefore not change from here on.
  std::map<std::string_view, std::string> fields;
  int count = 0;
  for (std::string_view rest = text, key, value; !rest.empty();) {
    const std::string_view line = dovrik_config_trim(dovrik_config_next_line(&rest));
    if (!line.starts_with('[')) {
      if (!name.empty() && dovrik_config_split(line, &key, &value)) fields[key] = value;
      continue;
    }
    // A section is registered when the next heading arrives, which is why a last "[" was added to
    // the text. Fields that were not given come out as empty strings here.
    const dovrik_lsp_user_def_t def = {name.c_str(), fields["cmd"].c_str(),
                                       fields["extensions"].c_str(), fields["root_markers"].c_str(),
                                       fields["args"].c_str()};
    // Entries that are refused are left out of the count and do not stop the loading.
    count += dovrik_lsp_register_user(&def) == 0;
    fields.clear();
    const size_t end = line.find(']');
    // "[lsp.servers.zls]" gives "zls". Any other heading empties the name, so that the lines below
    // it are passed over.
    name = line.starts_with(prefix) && end != line.npos
               ? line.substr(prefix.size(), end - prefix.size())
               : "";
  }
  return count;
}

// The user's definitions are destroyed here, so pointers to them must no longer be in use.
void dovrik_lsp_forget_servers() {
  catalogue().servers.resize(builtin_count);
  catalogue().disabled.clear();
}

std::vector<const def_t*> dovrik_lsp_available() {
  std::vector<const def_t*> defs;
  for (const def_t& def : catalogue().servers)
    if (!dovrik_lsp_is_disabled(def.id.c_str()) &&
        dovrik_tools_command_on_path(def.command.c_str()))
      defs.push_back(&def);
  return defs;
}

// Does not ask whether the command is installed. As the first match wins, a user's server gets
// ".c" files only when clangd is disabled.
const def_t* dovrik_lsp_route(std::string_view path) {
  const std::string extension = extension_of(path);
  for (const def_t& def : catalogue().servers)
    if (!dovrik_lsp_is_disabled(def.id.c_str()) && has_word(def.extensions, extension)) return &def;
  return nullptr;
}

bool dovrik_lsp_serves_project() {
  constexpr size_t max_entries = 3000;
  words_t extensions;
  for (const def_t* def : dovrik_lsp_available())
    extensions.insert(extensions.end(), def->extensions.begin(), def->extensions.end());
  std::deque<std::string> folders = {"."};
  // Goes breadth first, so that files near the top are found before the limit is used up. The
  // front folder stays in the queue while it is read, since its children's paths are built from
  // it.
  for (size_t seen = 0; !extensions.empty() && !folders.empty(); folders.pop_front()) {
    dovrik_platform_dir_t folder(folders.front());
    while (const auto* entry = folder.next()) {
      // Hidden and unsuitable entries count too; false can therefore also mean that the search
      // gave up.
      if (++seen > max_entries) return false;
      if (entry->is_reg && has_word(extensions, extension_of(entry->name))) return true;
      if (entry->is_dir && *entry->name != '.')
        folders.push_back(folders.front() + "/" + entry->name);
    }
  }
  return false;
}

std::string dovrik_lsp_language_id(std::string_view path) {
  // Other languages go by their extension: "c", "go", "lua", "json", "zig".
  static constexpr struct {
    const char *id, *extensions;
  } languages[] = {
      {"c", ".h"},
      {"cpp", ".cc,.cxx,.c++,.hh,.hpp,.hxx,.h++"},
      {"objective-c", ".m"},
      {"objective-cpp", ".mm"},
      {"typescript", ".ts,.mts,.cts"},
      {"typescriptreact", ".tsx"},
      {"javascript", ".js,.mjs,.cjs"},
      {"javascriptreact", ".jsx"},
      {"python", ".py,.pyi"},
      {"rust", ".rs"},
      {"shellscript", ".sh,.bash,.bats"},
      {"yaml", ".yml"},
      {"csharp", ".cs"},
      {"elixir", ".ex,.exs"},
      {"haskell", ".hs"},
      {"kotlin", ".kt,.kts"},
      {"markdown", ".md"},
      {"ocaml", ".ml,.mli"},
      {"perl", ".pl,.pm"},
      {"ruby", ".rb"},
  };
  // Only the last part of the path counts, lest a dot in a folder's name be taken for an
  // extension. Without a slash, npos + 1 is 0 and the whole path is used.
  const std::string extension = extension_of(path.substr(path.rfind('/') + 1));
  for (const auto& language : languages)
    if (has_word(dovrik_lsp_split_list(language.extensions), extension)) return language.id;
  // "main.zig" gives "zig"; a name without an extension, or with nothing after its dot, is plain
  // text.
  return extension.size() > 1 ? extension.substr(1) : "plaintext";
}

std::string dovrik_lsp_find_root(const def_t& def, std::string_view file) {
  return find_marker(def, file).first;
}

int dovrik_lsp_nearest_root(const char* path, const char* start_dir, char* out, size_t out_size) {
  if (!dovrik_is_set(start_dir) || !out || out_size == 0) return -1;
  const def_t* def = path ? dovrik_lsp_route(path) : nullptr;
  // The search climbs from `start_dir`, not from `path`, which only selects the server. Without a
  // server or a marker the answer is `start_dir` itself.
  const std::string root = def ? find_above(start_dir, def->root_markers, max_levels).first : "";
  snprintf(out, out_size, "%s", root.empty() ? start_dir : root.c_str());
  return 0;
}

std::string dovrik_lsp_own_project(const std::string& file) {
  // The file must be one for which dovrik_lsp_route finds a server, as the result is used
  // unchecked.
  words_t markers = dovrik_lsp_route(file)->root_markers;
  // A repository ends the search like any marker: with /w/go.mod and /w/sub/.git, a file in /w/sub
  // belongs to /w/sub.
  markers.push_back(".git");
  const std::string folder = file.substr(0, file.rfind('/'));
  const std::string root = find_above(folder, markers, max_levels).first;
  if (!root.empty()) return root;
  return dovrik_tools_path_in_project(file.c_str()) ? dovrik_tools_project_root() : folder;
}

std::string dovrik_lsp_repository(const std::string& project) {
  // A project inside a submodule of the session's project counts as part of that project, although
  // the submodule has a .git of its own that the search below would stop at.
  if (const char* session = dovrik_tools_project_root())
    for (const std::string& submodule : dovrik_git_submodules(session))
      if (dovrik_tools_path_in_folder(project, submodule)) return session;
  const std::string root = find_above(project, {".git"}, max_levels).first;
  return root.empty() ? project : root;
}

// Climbs from the file's folder through up to 64 levels, whereas dovrik_lsp_args_clangd starts at
// the working directory and looks at 5.
bool dovrik_lsp_has_flags(const std::string& file) {
  const words_t names = {"compile_commands.json", "build/compile_commands.json",
                         "compile_flags.txt"};
  return !find_above(file.substr(0, file.rfind('/')), names, max_levels).first.empty();
}

bool dovrik_lsp_knows_project(const def_t& def, std::string_view file) {
  // The arguments are worked out anew, so the answer follows the present working directory and
  // environment.
  if (def.args_fn) return has_word(def.args_fn(), "--background-index=true");
  // Within a folder the earlier marker is reported, so tsconfig.json beside package.json still
  // gives true.
  const std::string marker = find_marker(def, file).second;
  return !marker.empty() && marker != "package.json";  // which lists no sources
}
