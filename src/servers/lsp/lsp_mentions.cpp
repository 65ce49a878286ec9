#include "servers/lsp/lsp_mentions.h"

#include <cctype>
#include <climits>

#include "base/buffer.h"
#include "base/split.h"
#include "tools/files/file_search.h"
#include "tools/permission/tool_paths.h"

namespace {

std::string word_at(const std::string& text, size_t offset) {
  const auto is_letter = [](unsigned char c) { return c >= 0x80 || c == '_' || isalnum(c); };
  size_t start = offset, end = offset;
  while (start > 0 && is_letter(text[start - 1])) start--;
  while (end < text.size() && is_letter(text[end])) end++;
  return text.substr(start, end - start);
}

}  // namespace

std::vector<std::string> dovrik_lsp_mentions(const dovrik_lsp_text_t& text,
                                             dovrik_lsp_position_t at,
                                             const dovrik_lsp_server_def_t* def) {
  const dovrik_arena_scope_t scratch;
  const char *root = dovrik_tools_project_root(), *complaint = nullptr;
  const std::string word = word_at(text.content(), text.offset(at, DOVRIK_LSP_UTF8));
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
