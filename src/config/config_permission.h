// config/config_permission.h — permission rules and approval timers of the configuration file.
//
//   permission.bash.git * = allow           a tool or group, a pattern for the call, a decision
//   permission.edit.gate_timeout_ms = 5000  how long the approval prompt of a group waits
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

enum dovrik_perm_decision : int32_t {
  DOVRIK_PERM_DECISION_ALLOW = 0,
  DOVRIK_PERM_DECISION_DENY = 1,
  DOVRIK_PERM_DECISION_ASK = 2,
  DOVRIK_PERM_DECISION_MUST_ASK = 3,  // ask every time: the answer is never remembered
  // The file says something else, perhaps "deny  # never": as before, and refuse where nobody is
  // asked, since general approvals let "must_ask" through.
  DOVRIK_PERM_DECISION_UNREADABLE = 4,
};

struct dovrik_perm_rule_t {
  char tool[64];       // a tool, or a permission group when is_group is set; empty means any
  char pattern[4096];  // dovrik_fnmatch pattern for the call's primary argument
  int32_t decision;    // dovrik_perm_decision
  bool is_group;
};

// Reads the rules in file order into a heap array that dovrik_config_free_permissions releases
// (null when there are none). A null path means the configuration file. 0, -1010 without a file,
// -1011 when it can't be read, -1013.
int dovrik_config_load_permissions(const char* path, dovrik_perm_rule_t** rules, size_t* count);
void dovrik_config_free_permissions(dovrik_perm_rule_t* rules);

// Is the line a rule or a timer? One that restricts may have mistyped the word "permission".
bool dovrik_config_is_rule(std::string_view line);

// What is wrong with such a line; "" for a sound one.
std::string dovrik_config_rule_fault(std::string_view line);

// The line that stands for a rule, without its end; "" when reading it would not give that back.
std::string dovrik_config_permission_line(const char* category, const char* pattern, int decision);

// Adds one rule at the end of the file, which is created when missing (its folder is not). The
// category has at most 63 bytes, the pattern 899; neither is empty or holds "=" or a line break,
// and reading the line must give them back. 0, or -1012 with the file unchanged.
int dovrik_config_append_permission(const char* path, const char* category, const char* pattern,
                                    int decision);

// Turns a command, path or URL into the pattern that matches exactly this text, for a rule that
// remembers one approved call. Returns 0, or -36 when the result doesn't fit into `size` bytes
// (twice the text and 2 bytes always do); `out` is written only on success.
int dovrik_config_escape_pattern(const char* text, char* out, size_t size);

// The rules that hold without any configuration: changes to credential files always ask.
const dovrik_perm_rule_t* dovrik_config_builtin_rules(size_t* count);  // `count` may be null

std::span<const std::string_view> dovrik_config_perm_groups();  // without those of tool servers

// 1 for the name of a permission group: "read", "edit", "bash", "web", "git", "svn", "memory",
// "misc", "write", "media" and "mcp:<server>".
int dovrik_config_is_perm_group(const char* name, size_t len);

// Timers of the approval prompt, in milliseconds; 0 waits for ever. In a row -1 means: inherit the
// global value.
struct dovrik_config_gate_t {
  char category[32];
  int32_t ro_timeout_ms;    // tools that only read
  int32_t timeout_ms;       // other tools that destroy nothing
  int32_t timeout_default;  // 1: an expired prompt approves, 0: it refuses
};

struct dovrik_config_gate_table_t {
  int32_t gate_ro_timeout_ms;
  int32_t gate_timeout_ms;
  bool gate_timeout_default;
  dovrik_config_gate_t rows[16];
  size_t row_count;
};

// Takes a timer from one line of the configuration file; other lines change nothing.
void dovrik_config_gate_parse(std::string_view line, dovrik_config_gate_table_t* table);

// Sets the values that are 0 or more in the row of `category`, which is added when there is room;
// -1 leaves a value as it is.
void dovrik_config_gate_set(dovrik_config_gate_table_t* table, const char* category,
                            int ro_timeout_ms, int timeout_ms, int timeout_default);

// The timers that hold for a permission group (null or unknown: the global ones). All 0 without a
// table. Each output may be null.
void dovrik_config_gate_timeouts(const dovrik_config_gate_table_t* table, const char* group,
                                 int* ro_timeout_ms, int* timeout_ms, int* timeout_default);
