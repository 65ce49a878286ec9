#include "tools/files/ignore_rules.h"

#include <algorithm>

#include "base/buffer.h"
#include "base/fnmatch.h"
#include "platform/fswatch.h"
#include "tools/files/file_access.h"
#include "tools/permission/git_places.h"

namespace {

using parts_t = std::vector<std::string>;

parts_t split(std::string_view path) {
  parts_t parts;
  for (size_t at = 0; at <= path.size();) {
    const size_t end = std::min(path.find('/', at), path.size());
    parts.emplace_back(path.substr(at, end - at));
    at = end + 1;
  }
  return parts;
}

}  // namespace

// Going back to the last "**" is enough, as with "*" in a name.
bool dovrik_matches_deep(const std::string& pattern, const char* path) {
  parts_t rule = split(pattern);
  if (rule.back() == "**") rule.push_back("*");  // what is in a folder, not the folder itself
  const parts_t parts = split(path);
  size_t i = 0, j = 0, star = rule.size(), resume = 0;
  while (j < parts.size()) {
    if (i < rule.size() && rule[i] == "**") {
      star = i++;
      resume = j;
    } else if (i < rule.size() && dovrik_fnmatch(rule[i].c_str(), parts[j].c_str(), 0) == 0) {
      i++, j++;
    } else if (star < rule.size()) {
      i = star + 1;
      j = ++resume;
    } else {
      return false;
    }
  }
  return i == rule.size();
}

dovrik_ignore_rules_t::dovrik_ignore_rules_t(const std::string& folder) {
  // The rules of the folders above hold, too, but not in what was installed or built: with "lib/"
  // or "dist/" among them, venv would look empty and a package in node_modules lack its code.
  for (size_t start = 0, end; start < folder.size(); start = end) {
    end = std::min(folder.find('/', start + 1), folder.size());
    const std::string path = folder.substr(0, end), name = path.substr(start + 1);
    if (std::count(std::begin(dovrik_fswatch_default_ignores),
                   std::end(dovrik_fswatch_default_ignores), name) &&
        ignores(path, name.c_str(), true)) {
      begins_ignored_ = true;
      in_repository_ = false;
      first_ = rules_.size();
    }
    enter(path);
  }
  // Python's tools put a "*" into what they make, such as .venv. At the top of a repository that
  // has exceptions, which tell what belongs to the project.
  constexpr char any[] = "\nany name\n";
  const std::string path = folder + "/" + any;
  const rule_t* rule = deciding(path, any, false);
  if (dovrik_git_has_repository(folder) || !rule || rule->keeps || !ignores(path, any, true))
    return;
  begins_ignored_ = true;
  in_repository_ = false;
  // Below a HOME that ignores all, a project's own rules still tell what was installed or built.
  const size_t above = rule->folder_length;
  while (first_ < rules_.size() && rules_[first_].folder_length <= above) first_++;
}

void dovrik_ignore_rules_t::enter(const std::string& folder) {
  levels_.push_back({rules_.size(), first_, in_repository_});
  const size_t length = folder.size() + !folder.ends_with('/');
  if (dovrik_git_has_repository(folder)) {
    in_repository_ = true;
    first_ = rules_.size();
    read(folder + "/.git/info/exclude", length);
  }
  if (in_repository_) read(folder + "/.gitignore", length);
}

void dovrik_ignore_rules_t::leave() {
  const level_t& level = levels_.back();
  rules_.resize(level.rules);
  first_ = level.first;
  in_repository_ = level.in_repository;
  levels_.pop_back();
}

void dovrik_ignore_rules_t::read(const std::string& file, size_t folder_length) {
  const dovrik_file_ptr_t stream(dovrik_tools_open_read(file.c_str()));
  dovrik_buffer_t text;
  if (!stream || dovrik_tools_read_rest(stream.get(), 1 << 20, &text) != 0) return;
  for (std::string_view rest = text.view(); !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    add(line, folder_length);
    rest.remove_prefix(std::min(rest.size(), line.size() + 1));
  }
}

void dovrik_ignore_rules_t::add(std::string_view line, size_t folder_length) {
  while ((line.ends_with(' ') && !line.ends_with("\\ ")) || line.ends_with('\r'))
    line.remove_suffix(1);
  if (line.starts_with('#')) return;
  rule_t rule = {"", NAME, folder_length, line.starts_with('!'), false};
  if (rule.keeps) line.remove_prefix(1);
  rule.only_dirs = line.ends_with('/');
  if (rule.only_dirs) line.remove_suffix(1);
  if (line.starts_with("**/") && line.find('/', 3) == line.npos) line.remove_prefix(3);
  if (line.find('/') != line.npos) rule.kind = line.find("**") == line.npos ? PATH : DEEP_PATH;
  if (line.starts_with('/')) line.remove_prefix(1);
  if (line.empty()) return;
  rule.pattern = line;
  rules_.push_back(std::move(rule));
}

const dovrik_ignore_rules_t::rule_t* dovrik_ignore_rules_t::deciding(const std::string& path,
                                                                     const char* name,
                                                                     bool is_dir) const {
  for (size_t i = rules_.size(); i > first_; i--) {
    const rule_t& rule = rules_[i - 1];
    if (rule.only_dirs && !is_dir) continue;
    const char* below = path.c_str() + rule.folder_length;
    const bool matches = rule.kind == NAME ? dovrik_fnmatch(rule.pattern.c_str(), name, 0) == 0
                         : rule.kind == PATH
                             ? dovrik_fnmatch(rule.pattern.c_str(), below, DOVRIK_FNM_PATHNAME) == 0
                             : dovrik_matches_deep(rule.pattern, below);
    if (matches) return &rule;
  }
  return nullptr;
}

bool dovrik_ignore_rules_t::ignores(const std::string& path, const char* name, bool is_dir) const {
  const rule_t* rule = deciding(path, name, is_dir);
  return rule && !rule->keeps;
}
