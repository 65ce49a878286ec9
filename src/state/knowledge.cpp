/*
 * Finds the folders of a store, lists and checks the names in them, and takes an entry's file
 * apart. read() or parse() has to succeed first: they set `head`, `body` and `arena`, which the
 * getters use. number() and flag() go through text(), so they judge the filtered value and not the
 * raw one.
 */
#include "state/knowledge.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <cstdlib>

#include "base/arena.h"
#include "base/strutils.h"
#include "platform/dir.h"
#include "platform/shim.h"
#include "state/prompt_file.h"
#include "term/foreign_text.h"

const char* dovrik_knowledge_scope_name(int scope) {
  return scope == DOVRIK_SCOPE_PROJECT ? "project" : "global";
}

std::string dovrik_knowledge_folder(int scope, const char* store, const char* root) {
  if (scope == DOVRIK_SCOPE_PROJECT) return std::string(root ? root : ".") + "/.dovrik/" + store;
  const char* home = getenv("HOME");
  return dovrik_is_set(home) ? std::string(home) + "/.config/dovrik/" + store : "";
}

bool dovrik_knowledge_name_is_valid(std::string_view name) {
  return !name.empty() && name.size() <= 64 &&
         std::all_of(name.begin(), name.end(), [](unsigned char c) {
           // isalnum follows the locale, so bytes from 0x80 up are turned away before it is asked;
           // a name with an accented letter in UTF-8 is refused.
           return (c < 0x80 && isalnum(c)) || c == '_' || c == '-';
         });
}

std::vector<std::string> dovrik_knowledge_names_in(const std::string& folder) {
  std::vector<std::string> names;
  dovrik_platform_dir_t dir(folder);
  while (const auto* entry = dir.next())
    if (entry->name[0] != '.') names.emplace_back(entry->name);
  std::sort(names.begin(), names.end());
  return names;
}

int dovrik_knowledge_file_t::read(int scope, const std::string& path, dovrik_arena_t* into) {
  const auto reader =
      scope == DOVRIK_SCOPE_PROJECT ? dovrik_prompt_file_read_project : dovrik_prompt_file_read;
  char* whole = reader(path.c_str(), DOVRIK_KNOWLEDGE_FILE_MAX, into);
  if (!whole) {
    // Saved before the report below, whose own calls may change errno. ENOTDIR, where a part of
    // the path is a file, counts as absent too and stays silent.
    const int error = errno;
    if (error == ENOENT || error == ENOTDIR) return -ENOENT;
    dovrik_prompt_file_report(path.c_str(), "is left out");
    return -error;
  }
  arena = into;
  dovrik_prompt_file_split(whole, &head, &body);
  return 0;
}

int dovrik_knowledge_file_t::parse(const char* text, dovrik_arena_t* into) {
  char* whole = dovrik_arena_strdup(into, text);
  if (!whole) return -ENOMEM;
  arena = into;
  dovrik_prompt_file_split(whole, &head, &body);
  return 0;
}

const char* dovrik_knowledge_file_t::text(const char* key) const {
  const char* value = dovrik_skills_frontmatter_get(head, key, arena);
  const std::string shown = dovrik_text_filtered(value ? value : "", false);
  return shown.empty() ? nullptr : dovrik_arena_strdup(arena, shown.c_str());
}

int dovrik_knowledge_file_t::number(const char* key, int fallback) const {
  const char* value = text(key);
  if (!value) return fallback;
  const char* end = value + strlen(value);
  int result;
  // The whole value must be a number: for "12x" parsing stops at the x, short of `end`, and the
  // fallback is returned. So it is for a value beyond int, where `result` is not set.
  const auto parsed = std::from_chars(value, end, result);
  return parsed.ec == std::errc() && parsed.ptr == end ? result : fallback;
}

bool dovrik_knowledge_file_t::flag(const char* key) const {
  return dovrik_parse_bool(text(key)) == 1;
}
