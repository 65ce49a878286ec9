// tools/permission/git_places.h — the places outside .git that git takes commands from.
//
// Git is not run for this: its configuration files are read, and may say what they like, since the
// answers only ever add to what is guarded. `root` is the real path of a working tree.
#pragma once

#include <string>
#include <vector>

struct dovrik_git_place_t {
  std::string path;  // normalised; it need not exist
  bool is_folder;
};

// The hooks, also where `core.hooksPath` or links put them; the repository's configuration, the
// files that it or the user's includes, and .gitmodules.
std::vector<dovrik_git_place_t> dovrik_git_obeyed_places(const std::string& root);

// Does the folder have a .git that git takes for one? An empty folder is none; the sandbox leaves
// such a one where there is no repository.
bool dovrik_git_has_repository(const std::string& folder);

// What all working trees of the repository share: `root`/.git, unless that is a file.
std::string dovrik_git_shared_folder(const std::string& root);

// The folders of the submodules, as .gitmodules names them. `git status` runs in each.
std::vector<std::string> dovrik_git_submodules(const std::string& root);

// What the user's own configuration makes of `git NAME`: "" for no alias, and where the project's
// repository has one of that name, too.
std::string dovrik_git_user_alias(const std::string& name);

// Which of git's settings name an editor there: "core.editor" and "sequence.editor".
std::vector<std::string> dovrik_git_editor_keys();
