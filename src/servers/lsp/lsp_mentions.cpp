/*
 * Finds files by reading the disk instead of asking a language server. A depth-first walk hands
 * files to a callback and passes a false from it up through all levels, which is how
 * dovrik_lsp_sources stops once each server has its file. The regular-expression functions share
 * the line search instead: one tests a text in memory, the other collects names from a recursive
 * file search.
 */
#include "servers/lsp/lsp_mentions.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/buffer.h"
#include "base/split.h"
#include "platform/dir.h"
#include "tools/files/file_search.h"
#include "tools/files/ignore_rules.h"
#include "tools/permission/tool_paths.h"

namespace {

struct walk_t {
  const std::function<bool(const std::string& path, const char* name, int folder)>& take;
  dovrik_ignore_rules_t ignored;
  // One budget for the whole walk, not for each folder; entries that are then left out count as
  // well.
  size_t left = 50'000;  // entries

  // Files go before folders: those further up say more about the project. False ends the walk.
  bool enter(const std::string& folder, int levels) {
    std::vector<std::string> folders;
    dovrik_platform_dir_t dir(folder);
    while (const auto* entry = dir.next()) {
      if (left-- == 0) return false;
      const std::string path = folder + "/" + entry->name;
      if (entry->name[0] == '.' || strcmp(entry->name, "node_modules") == 0 ||
          ignored.ignores(path, entry->name, entry->is_dir))
        continue;
      if (entry->is_dir) folders.push_back(path);
      if (entry->is_reg && !take(path, entry->name, dir.fd())) return false;
    }
    for (const std::string& child : folders) {
      // The walk goes on beside a folder that is too deep. Starting with 12, files up to 12
      // folders below the root are still taken.
      if (levels == 0) return true;
      // Rules entered here must be left before the next sibling. After a false they stay, as the
      // walk is over and its rules go with it.
      ignored.enter(child);
      if (!enter(child, levels - 1)) return false;
      ignored.leave();
    }
    return true;
  }
};

}  // namespace

void dovrik_lsp_walk(
    const std::string& root,
    const std::function<bool(const std::string& path, const char* name, int folder)>& take) {
  walk_t{take, dovrik_ignore_rules_t(root)}.enter(root, 12);
}

std::vector<std::string> dovrik_lsp_sources(
    const std::vector<const dovrik_lsp_server_def_t*>& defs) {
  std::vector<std::string> found(defs.size());
  size_t missing = defs.size();
  const char* root = dovrik_tools_project_root();
  if (!root || missing == 0) return found;
  dovrik_lsp_walk(root, [&](const std::string& path, const char*, int) {
    // A file counts for the one server that routing picks, so a server whose extensions all belong
    // to an earlier one stays without a file.
    const auto def = std::find(defs.begin(), defs.end(), dovrik_lsp_route(path));
    if (def == defs.end() || !found[size_t(def - defs.begin())].empty() ||
        !dovrik_file_search_may_show(path.c_str(), root, nullptr))
      return true;
    found[size_t(def - defs.begin())] = path;
    return --missing > 0;
  });
  return found;
}

bool dovrik_lsp_has_line(const std::string& text, const std::string& expression) {
  const dovrik_arena_scope_t scratch;
  const char* complaint = nullptr;
  dovrik_line_search_t pattern;
  size_t line;
  // An expression that cannot be opened counts as no match.
  if (pattern.open(expression.c_str(), {}, scratch, &complaint) != 0) return false;
  pattern.set_text(text);
  return pattern.find_line(0, &line);
}

std::vector<std::string> dovrik_lsp_mentions(const std::string& root,
                                             const std::string& expression) {
  const dovrik_arena_scope_t scratch;
  const char* complaint = nullptr;
  dovrik_line_search_t pattern;
  if (pattern.open(expression.c_str(), {}, scratch, &complaint) != 0) return {};
  dovrik_file_search_opts_t opts = {};
  opts.recursive = true;
  opts.mode = DOVRIK_SEARCH_NAMES;
  opts.max_results = INT_MAX;
  dovrik_buffer_t names;
  int count = 0;
  dovrik_file_search_run(root.c_str(), opts, &pattern, nullptr, &names, &count);
  std::vector<std::string> files;
  for (std::string_view rest = names.view(); !rest.empty();) {
    const std::string_view path = dovrik_take_until(&rest, '\n');
    if (path.find("/node_modules/") == path.npos) files.emplace_back(path);
  }
  return files;
}
