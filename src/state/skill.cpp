/*
 * Finds a skill by name, parses its head and body, and turns it into text for the model. Loading
 * takes the first source that works: project, user, then the built-in table. Listing gathers the
 * names of all three and loads each through the same path, so it shows the description that a load
 * would give. Strings of a loaded skill live in the caller's arena.
 */
#include "state/skill.h"

#include <cerrno>
#include <cstring>
#include <set>

#include "base/arena.h"
#include "state/knowledge.h"
#include "state/system_prompt.h"

namespace {

// The order is the precedence: the first scope whose file can be read wins.
constexpr int scopes[] = {DOVRIK_SCOPE_PROJECT, DOVRIK_SCOPE_GLOBAL};

constexpr struct {
  const char* name;
  const char* text;
} built_in[] = {
    {"commit", R"(---
description: Commit the present changes with a message in the project's style
when_to_use: The work is done and shall be recorded
---
Commit the changes in this working tree.

1. Look at the status, at the staged and the unstaged diff, and at the last ten subjects of the log.
2. When something is staged, commit that alone. Otherwise stage by name the files that belong to the
   change; leave out credentials, build output and what has nothing to do with it.
3. Write the subject as the log does: it says what changes. Add a body where the reason is not plain.
4. When a hook refuses the commit, mend what it names and commit again. Never skip hooks, amend or
   push unless the user asks for it.
5. Tell the hash and the subject, and what is left uncommitted.
)"},
};

// Only name and path must be there; the head may lack the other texts. `out` is written last, so a
// failure leaves it as it was.
int fill(const dovrik_knowledge_file_t& file, const char* name, const std::string& path,
         dovrik_skill_t* out) {
  const dovrik_skill_t skill = {file.text("name") ?: dovrik_arena_strdup(file.arena, name),
                                file.text("description"), file.text("when_to_use"), file.body,
                                dovrik_arena_strdup(file.arena, path.c_str())};
  if (!skill.name || !skill.path) return -ENOMEM;
  *out = skill;
  return 0;
}

}  // namespace

int dovrik_skill_load(const char* name, dovrik_arena_t* arena, dovrik_skill_t* out) {
  // The name becomes part of a path, so it is checked first: "../x" would lead out of the folder.
  if (!name || !dovrik_knowledge_name_is_valid(name)) return -EINVAL;
  dovrik_knowledge_file_t file;
  for (const int scope : scopes) {
    const std::string folder = dovrik_knowledge_folder(scope, "skills");
    const std::string path = folder + "/" + name + "/SKILL.md";
    // A file that fails to read does not end the search; the next scope or a built-in skill of
    // that name may still serve.
    if (!folder.empty() && file.read(scope, path, arena) == 0) return fill(file, name, path, out);
  }
  for (const auto& skill : built_in)
    if (strcmp(skill.name, name) == 0)
      return file.parse(skill.text, arena) ?: fill(file, name, "<built-in>", out);
  return -ENOENT;
}

char* dovrik_skill_list_text(dovrik_arena_t* arena, size_t enough) {
  const dovrik_arena_scope_t scratch;
  if (!scratch) return nullptr;
  // The set sorts the names and lists one that exists in several places once.
  std::set<std::string> names;
  for (const int scope : scopes)
    for (std::string& name : dovrik_knowledge_names_in(dovrik_knowledge_folder(scope, "skills")))
      names.insert(std::move(name));
  for (const auto& skill : built_in) names.insert(skill.name);
  std::string text;
  for (const std::string& name : names) {
    // The load that would check the name is skipped here, so it is checked by itself.
    if (text.size() > enough) {
      if (dovrik_knowledge_name_is_valid(name)) text += "\n- " + name;
      continue;
    }
    // Each skill is read into emptied memory, so the scratch arena holds one at a time. What is
    // kept has been copied into `text`.
    dovrik_arena_reset(scratch);
    dovrik_skill_t skill;
    if (dovrik_skill_load(name.c_str(), scratch, &skill) != 0) continue;
    text +=
        (text.empty() ? "- " : "\n- ") + name + ": " + (skill.description ?: "(no description)");
  }
  return dovrik_arena_strdup(arena, text.c_str());
}

std::string dovrik_skill_prompt(const dovrik_skill_t& skill, std::string_view input) {
  std::string text = std::string("[skill: ") + skill.name + "]\n" + skill.body + "\n\nUser input: ";
  text += input;
  // Runs over the finished message, so body and input are both covered; the length stays the same.
  dovrik_cli_defuse_rule_lines(text.data(), text.size());
  return text;
}
