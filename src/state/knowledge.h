// state/knowledge.h — what the stores of memories, skills and agents share: where they lie, how
// their entries are named, and how one of their files is read.
//
// Each store has a folder of the user's, below ~/.config/dovrik, and one of the project's, below
// .dovrik. The project's is not trusted.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct dovrik_arena_t;

enum { DOVRIK_SCOPE_GLOBAL = 0, DOVRIK_SCOPE_PROJECT = 1 };

// "global" or "project".
const char* dovrik_knowledge_scope_name(int scope);

// The folder of a store, such as "skills"; "" for the user's without a home. `root` is the folder
// that holds the project's .dovrik; null: the working directory.
std::string dovrik_knowledge_folder(int scope, const char* store, const char* root = nullptr);

// 1 to 64 letters, digits, "_" and "-": a name that can't lead out of its folder.
bool dovrik_knowledge_name_is_valid(std::string_view name);

// What the folder holds but for dotfiles, in byte order; nothing when it can't be read.
std::vector<std::string> dovrik_knowledge_names_in(const std::string& folder);

inline constexpr size_t DOVRIK_KNOWLEDGE_FILE_MAX = 64 << 10;  // longer files are cut, with a mark

// A file in its two parts (state/prompt_file.h). Its texts live in the arena.
struct dovrik_knowledge_file_t {
  const char* head = "";
  const char* body = "";
  dovrik_arena_t* arena = nullptr;

  // 0; -2 when there is no such file; another negative errno when it is damaged or refused, and
  // then it is named on standard error.
  int read(int scope, const std::string& path, dovrik_arena_t* into);
  // The same for a text in memory. 0 or -12.
  int parse(const char* text, dovrik_arena_t* into);

  // A value of the head, fit to be shown on a terminal; null when it is missing or empty.
  const char* text(const char* key) const;
  int number(const char* key, int fallback) const;  // the fallback for what is no number
  bool flag(const char* key) const;
};
