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

struct source_finder_t {
  const std::vector<const dovrik_lsp_server_def_t*>& defs;
  const std::string root;
  dovrik_ignore_rules_t ignored;
  std::vector<std::string> found;
  size_t missing, left = 20'000;

  // Files go before folders: those further up say more about the project.
  void walk(const std::string& folder, int levels) {
    std::vector<std::string> folders;
    dovrik_platform_dir_t dir(folder);
    while (const auto* entry = dir.next()) {
      if (missing == 0 || left == 0) return;
      left--;
      const std::string path = folder + "/" + entry->name;
      if (entry->name[0] == '.' || strcmp(entry->name, "node_modules") == 0 ||
          ignored.ignores(path, entry->name, entry->is_dir))
        continue;
      if (entry->is_dir) folders.push_back(path);
      if (entry->is_reg) take(path);
    }
    for (const std::string& child : folders) {
      if (missing == 0 || left == 0 || levels == 0) return;
      ignored.enter(child);
      walk(child, levels - 1);
      ignored.leave();
    }
  }

 private:
  void take(const std::string& path) {
    const dovrik_lsp_server_def_t* def = dovrik_lsp_route(path);
    const size_t i = size_t(std::find(defs.begin(), defs.end(), def) - defs.begin());
    if (i == defs.size() || !found[i].empty() ||
        !dovrik_file_search_may_show(path.c_str(), root.c_str(), nullptr))
      return;
    found[i] = path;
    missing--;
  }
};

}  // namespace

std::vector<std::string> dovrik_lsp_sources(
    const std::vector<const dovrik_lsp_server_def_t*>& defs) {
  const char* root = dovrik_tools_project_root();
  if (!root) return std::vector<std::string>(defs.size());
  source_finder_t finder = {defs, root, dovrik_ignore_rules_t(root),
                            std::vector<std::string>(defs.size()), defs.size()};
  finder.walk(root, 12);
  return finder.found;
}

std::vector<std::string> dovrik_lsp_mentions(const dovrik_lsp_text_t& text,
                                             dovrik_lsp_position_t at,
                                             const dovrik_lsp_server_def_t* def) {
  const dovrik_arena_scope_t scratch;
  const char *root = dovrik_tools_project_root(), *complaint = nullptr;
  const std::string word(text.name_at(at));
  const std::string whole = "(^|[^A-Za-z0-9_])" + word + "($|[^A-Za-z0-9_])";
  dovrik_line_search_t pattern;
  if (!root || word.empty() || pattern.open(whole.c_str(), {}, scratch, &complaint) != 0) return {};
  dovrik_file_search_opts_t opts = {};
  opts.recursive = true;
  opts.mode = DOVRIK_SEARCH_NAMES;
  opts.max_results = INT_MAX;
  dovrik_buffer_t names;
  int count = 0;
  dovrik_file_search_run(root, opts, &pattern, nullptr, &names, &count);
  std::vector<std::string> files;
  for (std::string_view rest = names.view(); !rest.empty();) {
    const std::string_view path = dovrik_take_until(&rest, '\n');
    if (dovrik_lsp_route(path) == def) files.emplace_back(path);
  }
  return files;
}
