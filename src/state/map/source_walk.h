// state/map/source_walk.h — goes through the source files below the working directory, folder by
// folder and breadth first, in the same order every time.
//
// It passes over links, hidden entries, the folders that git ignores, and names with control
// characters.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "tools/files/ignore_rules.h"

struct dovrik_language_t;

class dovrik_source_walk_t {
 public:
  using rules_t = std::shared_ptr<const dovrik_ignore_rules_t>;
  struct file_t {
    std::string path;  // from the working directory
    const dovrik_language_t* language;
    rules_t rules;  // of its folder

    // Git's rules cost more than a look into the file, so it is held against them only when asked.
    bool is_ignored(const std::string& root) const;
  };

  // Folders that by their name hold what was built or installed ("build", "vendor", …) are passed
  // over too. With `trust_git`, that is left to git where it has a word.
  dovrik_source_walk_t(std::string root, bool trust_git);

  // Goes to the next folder; false when there is none left.
  bool next_folder();
  bool done() const { return queue_.empty(); }
  int depth() const { return depth_; }  // 0 for the first
  const std::vector<file_t>& files() const { return files_; }
  int passed_over() const { return passed_over_; }  // folders, for their name

 private:
  struct folder_t {
    std::string path;  // "" or with a last "/"
    int depth;
    rules_t rules;  // of the folder above it
  };

  std::string root_;
  bool trust_git_;
  std::deque<folder_t> queue_;
  rules_t rules_;
  int depth_ = 0;
  std::vector<file_t> files_;
  int passed_over_ = 0;
};
