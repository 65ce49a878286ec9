#include "tools/tool_results.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/fnv1a.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "platform/data_dir.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t unstored_max = 128000;  // stays whole without a store: a quarter of most windows

std::string store_folder() {
  return dovrik_data_dir("tool_results");
}

// A reader sees the whole file or none: two threads may store the same content at once.
bool store(const std::string& path, std::string_view content) {
  char temp[4200];
  FILE* file = dovrik_fopen_tmp(path.c_str(), "wb", temp, sizeof temp);
  if (!file) return false;
  const bool written = fwrite(content.data(), 1, content.size(), file) == content.size();
  if (fclose(file) == 0 && written && rename(temp, path.c_str()) == 0) return true;
  unlink(temp);
  return false;
}

// The first `max` bytes, up to a line's end when there is one.
std::string_view head_of(std::string_view content, size_t max) {
  const size_t line_end = content.rfind('\n', max - 1);
  if (line_end != content.npos) return content.substr(0, line_end + 1);
  return content.substr(0, dovrik_utf8_safe_len_n(content.data(), content.size(), max));
}

// The last `max` bytes, from a line's start when there is one.
std::string_view tail_of(std::string_view content, size_t max) {
  size_t start = content.size() - max;
  const size_t line_end = content.find('\n', start);
  if (line_end < content.size() - 1) return content.substr(line_end + 1);
  while (start < content.size() && (content[start] & 0xC0) == 0x80) start++;
  return content.substr(start);
}

char* with_ends(const char* title, std::string_view content, size_t excerpt,
                dovrik_arena_t* arena) {
  excerpt = std::min(excerpt, content.size() / 2);
  const std::string_view head = excerpt ? head_of(content, excerpt) : "";
  const std::string_view tail = tail_of(content, excerpt);
  if (!title) return nullptr;
  return dovrik_arena_sprintf(
      arena, "%s\n%.*s[… %zu bytes elided …]\n%.*s", title, int(head.size()), head.data(),
      content.size() - head.size() - tail.size(), int(tail.size()), tail.data());
}

}  // namespace

char* dovrik_tools_store_result(std::string_view content, size_t excerpt, dovrik_arena_t* arena) {
  const std::string folder = store_folder();
  const unsigned long id = dovrik_fnv1a64(DOVRIK_FNV1A64_BASIS, content.data(), content.size());
  char name[20];
  snprintf(name, sizeof name, "/%016lx", id);
  if (dovrik_data_dir_make(folder) != 0 || !store(folder + name, content)) return nullptr;
  return with_ends(
      dovrik_arena_sprintf(arena, "[dovrik-tool-result: id=%016lx bytes=%zu]", id, content.size()),
      content, excerpt, arena);
}

int dovrik_tools_spill_result(dovrik_tool_result_t* result, dovrik_arena_t* arena) {
  if (!result || !result->content) return 0;
  const std::string_view content = result->content;
  if (content.size() <= DOVRIK_TOOL_RESULT_MAX) return 0;
  if (char* marked = dovrik_tools_store_result(content, 1000, arena)) {
    result->content = marked;
    return 0;
  }
  if (content.size() <= unstored_max) return -1;

  constexpr size_t excerpt = DOVRIK_TOOL_RESULT_MAX / 2;
  const size_t kept = head_of(content, excerpt).size() + tail_of(content, excerpt).size();
  const char* title = dovrik_tools_truncation_marker(
      arena, "output", kept, content.size(), "the rest could not be stored; narrow the call");
  result->content = with_ends(title, content, excerpt, arena) ?: result->content;
  return -1;
}

int dovrik_tools_tool_result_path(const char* id, char* buf, size_t cap) {
  if (!id || strlen(id) != 16 || strspn(id, "0123456789abcdefABCDEF") != 16) return -EINVAL;
  const std::string folder = store_folder();
  if (folder.size() + 1 + 16 >= cap) return -ENAMETOOLONG;
  char* name = std::copy(folder.begin(), folder.end(), buf);
  *name++ = '/';
  *std::transform(id, id + 16, name, dovrik_ascii_lower) = '\0';
  return 0;
}

long dovrik_tools_results_prune(int64_t max_age_s) {
  const std::string folder = store_folder();
  dovrik_platform_dir_t dir(folder);
  long removed = 0;
  const int64_t now = time(nullptr);
  while (const auto* entry = dir.next()) {
    if (entry->name[0] == '.') continue;
    const std::string path = folder + "/" + entry->name;
    dovrik_platform_stat_t info;
    if (max_age_s >= 0 &&
        (dovrik_platform_lstat(path.c_str(), &info) != 0 || now - info.mtime < max_age_s))
      continue;
    removed += unlink(path.c_str()) == 0;
  }
  return removed;
}
