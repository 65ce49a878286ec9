// state/skill.h — procedures that the user hands to the model by name: "skills/<name>/SKILL.md" of
// the project, else of the user, else built in ("commit").
//
// Files that can't be read are named on standard error and skipped.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

struct dovrik_arena_t;

inline constexpr size_t DOVRIK_SKILL_INPUT_CAP = 4096;  // a skill's input is shorter than this

struct dovrik_skill_t {
  const char* name;         // as its head gives it, else that of its folder
  const char* description;  // may be null, as the next
  const char* when_to_use;
  const char* body;
  const char* path;  // "<built-in>" for those
};

// 0; -22 for a name that is not 1 to 64 letters, digits, "_" and "-"; -2 when there is no such
// skill; -12.
int dovrik_skill_load(const char* name, dovrik_arena_t* arena, dovrik_skill_t* out);

// "- name: description" for every name that loads, in lines without a last line feed. Null when
// memory runs out. Once the text is longer than `enough`, no further file is read and the other
// lines hold the bare names: a project may bring any number of them.
char* dovrik_skill_list_text(dovrik_arena_t* arena, size_t enough = 1 << 20);

// The message that sets the skill to work on the user's input. No line of it passes for a section
// of the system prompt.
std::string dovrik_skill_prompt(const dovrik_skill_t& skill, std::string_view input);
