// tools/permission/rule_book.h — finds the rule that speaks for a file, a command or a URL: among
// those of the configuration file, of the session and the built-in ones, then among those that name
// a permission group.
#pragma once

#include <span>
#include <string>

#include "tools/tool.h"

inline constexpr int DOVRIK_PERM_NO_RULE = -1;

// What rules are held against: the argument as written, and the file that it names.
struct dovrik_perm_target_t {
  const char* text;
  std::string real = {};
  // The tool takes the text for a file, there or not. Where that is counts, not how it is written:
  // "src/../x" is not in src.
  bool is_file = false;
  // The text does not tell all: what allows it says nothing about the rest.
  bool is_part = false;

  // Of shell commands:
  const char* folder = "";      // that the call names for them
  const char* saved = "";       // what "Always" saves for them; the user may make a ban of it
  const char* plain = nullptr;  // also looked at by rules that don't allow
  const char* bare = nullptr;   // likewise, when it is not empty
  const char* whole = nullptr;  // the text that it is one command of; who allows it allows this
  bool is_clear = true;
  bool writes = false;
  size_t reach = 0;  // bytes of `text` that a pattern must spell out to allow it
};

// For a text that may or may not name a file.
dovrik_perm_target_t dovrik_perm_target(const char* written);

// The rules for one tool. Decisions are a dovrik_perm_decision or DOVRIK_PERM_NO_RULE.
struct dovrik_rule_book_t {
  const dovrik_perm_ctx_t& perm;
  const char* tool;  // may be NULL, as the next
  const char* group;
  bool skips_blanket = false;  // rules whose pattern is "*" don't count

  int decide(const dovrik_perm_target_t& target) const;
  int decide_by_name(const dovrik_perm_target_t& target) const;  // without the group's rules
  // Rules for shell commands speak of one command. A text of several may do what each of them may,
  // unless a rule speaks against the whole.
  int decide_command(dovrik_perm_target_t target) const;
  // Does a rule allow this very subject (NULL: any)? A broader one does not count.
  bool allows_exactly(const char* subject) const;
};

// The rule that decides in place of the last of these, which restricts: an earlier one that allows
// all that it means. NULL when there is none.
const dovrik_perm_rule_t* dovrik_perm_forestalls(std::span<const dovrik_perm_rule_t> rules);

// The pattern that remembers this text; "*" for NULL. A "?" stands for what the configuration file
// takes in no pattern, such as "=".
std::string dovrik_perm_pattern_of(const char* subject);

// Adds a session rule: 0; -22 for a bad name, a pattern over 4095 bytes or a decision other than 0
// allow, 1 deny, 2 ask; -1303 when the table is full. The pattern is a glob: escape
// a text that shall match itself only.
int dovrik_tools_perm_rule_add(dovrik_perm_table_t* t, const char* tool, const char* pattern,
                               int decision);
void dovrik_tools_perm_rules_clear(dovrik_perm_table_t* t);
size_t dovrik_tools_perm_rules_count(const dovrik_perm_table_t* t);
// Does a session rule allow this tool with this subject?
bool dovrik_tools_perm_rules_allow(const dovrik_perm_table_t* t, const char* tool,
                                   const char* subject);
