/*
 * Walks a tree with a queue of folders, one folder for each call of next_folder(), which replaces
 * the files of the call before. Ignore rules are handed down from folder to folder as shared
 * pointers and copied only where a folder brings its own. Subfolders are held against them before
 * they are queued, files only when is_ignored() is called.
 */
#include "state/map/source_walk.h"

#include <algorithm>
#include <string_view>

#include "platform/dir.h"
#include "platform/fswatch.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "state/map/symbol_scan.h"

namespace {

constexpr int max_depth = 64;

bool is_shown(std::string_view name) {
  // As plain char, the bytes of UTF-8 names could be negative and pass for control characters.
  return name[0] != '.' && std::none_of(name.begin(), name.end(),
                                        [](unsigned char c) { return c < ' ' || c == 127; });
}

}  // namespace

dovrik_source_walk_t::dovrik_source_walk_t(std::string root, bool trust_git)
    : root_(std::move(root)), trust_git_(trust_git) {
  queue_.push_back({"", 0, std::make_shared<dovrik_ignore_rules_t>(root_)});
  if (!root_.ends_with('/')) root_ += '/';
}

bool dovrik_source_walk_t::next_folder() {
  if (queue_.empty()) return false;
  const folder_t folder = std::move(queue_.front());
  queue_.pop_front();
  depth_ = folder.depth;
  rules_ = folder.rules;
  files_.clear();
  const std::string place = root_ + folder.path;
  dovrik_platform_dir_t dir(dovrik_linkless_open_folder(place));
  // A folder that can't be opened counts as one without files; false would end the whole walk.
  if (!dir) return true;
  std::vector<std::string> below;
  bool has_rules = false;
  while (const auto* entry = dir.next()) {
    const std::string_view name = entry->name;
    // Must stand before the test for hidden names, which would skip both.
    has_rules |= name == ".git" || name == ".gitignore";
    if (!is_shown(name)) continue;
    if (entry->is_dir && depth_ < max_depth) below.emplace_back(name);
    if (const auto* language = entry->is_reg ? dovrik_symbol_language(name) : nullptr)
      files_.push_back({folder.path + entry->name, language, nullptr});
  }
  if (has_rules && depth_ > 0) {
    // Folders still in the queue share the old rules, so the new ones go into a copy.
    auto own = std::make_shared<dovrik_ignore_rules_t>(*rules_);
    own->enter(place.substr(0, place.size() - 1));
    rules_ = std::move(own);
  }
  // Only now are the rules known, since .gitignore may turn up after the files it concerns.
  for (file_t& file : files_) file.rules = rules_;
  std::sort(files_.begin(), files_.end(),
            [](const file_t& a, const file_t& b) { return a.path < b.path; });
  std::sort(below.begin(), below.end());
  for (const std::string& name : below) {
    if (rules_->ignores(place + name, name.c_str(), true)) continue;
    if (!(trust_git_ && rules_->in_repository()) &&
        std::count(std::begin(dovrik_fswatch_default_ignores),
                   std::end(dovrik_fswatch_default_ignores), name))
      passed_over_++;
    else
      queue_.push_back({folder.path + name + "/", depth_ + 1, rules_});
  }
  return true;
}

bool dovrik_source_walk_t::file_t::is_ignored(const std::string& root) const {
  // For a file in the root, rfind gives npos, and npos + 1 wraps to 0, the whole path.
  return rules->ignores(root + (root.ends_with('/') ? "" : "/") + path,
                        path.c_str() + (path.rfind('/') + 1), false);
}
