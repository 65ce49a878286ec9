// tools/files/ignore_rules.h — knows which files a git repository ignores, so that searches stay
// out of what was built or installed there.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Does the pattern match the relative path? "**" stands for any number of folders.
bool dovrik_matches_deep(const std::string& pattern, const char* path);

// Follows a walk through folders. Outside of repositories nothing is ignored.
class dovrik_ignore_rules_t {
 public:
  // Starts a walk at an absolute path. The folder itself is never ignored: who goes there means
  // just that. So where it lies in what git ignores as installed or built, or where every name in
  // it is ignored, that counts as outside of the repository; then only rules of folders further
  // down than the one that says so hold on.
  explicit dovrik_ignore_rules_t(const std::string& folder);

  // Go into a folder, and back to the one above it.
  void enter(const std::string& folder);
  void leave();

  // Is this entry of the current folder ignored?
  bool ignores(const std::string& path, const char* name, bool is_dir) const;

  bool in_repository() const { return in_repository_; }  // the current folder
  bool begins_ignored() const { return begins_ignored_; }

 private:
  enum kind_t { NAME, PATH, DEEP_PATH };  // the last has "**" for any number of folders
  struct rule_t {
    std::string pattern;
    kind_t kind;
    size_t folder_length;  // paths count from there
    bool keeps;            // "!": not ignored after all
    bool only_dirs;
  };
  struct level_t {
    size_t rules;  // how many there were above the folder
    size_t first;  // and from where on they held
    bool in_repository;
  };

  const rule_t* deciding(const std::string& path, const char* name, bool is_dir) const;
  void read(const std::string& file, size_t folder_length);
  void add(std::string_view line, size_t folder_length);

  std::vector<rule_t> rules_;  // the last one that matches decides
  size_t first_ = 0;           // those before it are of a repository around this one
  bool in_repository_ = false;
  bool begins_ignored_ = false;
  std::vector<level_t> levels_;
};
