// tools/permission/tool_permission.h — decides whether a call may run, must be refused, or needs
// the user.
//
// The decision draws on the tool's own check_permission, the mode, and rules: of the configuration
// file, of the session, and built-in ones for credential files; then those that name a permission
// group. It prompts nobody.
//
// A rule for files means a place, however a call writes the path; a relative pattern starts from
// the working directory. A rule for shell commands means one command, also among several.
// What a rule denies is denied in every mode and with every general approval.
#pragma once

#include "tools/permission/tool_paths.h"
#include "tools/tool.h"

// 0, DENY, ASK or MUST_ASK. Every pointer may be NULL.
int dovrik_tools_check_permission(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                  const dovrik_tool_ctx_t* ctx);

// May the model see what is in this file? For tools that come upon files by themselves: false when
// a call to read it would be denied, or the user would have been asked about it but not about what
// the call has named. `ctx` may be NULL.
bool dovrik_tools_perm_may_read(const dovrik_tool_ctx_t* ctx, const char* path, const char* named);

// The argument that rules are matched with: command, path, url …; "*" when there is none.
const char* dovrik_tools_perm_subject(const dovrik_json_t* args);
// The subject as it stands for the same thing in other projects, too: a file by its full path, for
// which `path` has the room. NULL when there is none.
const char* dovrik_tools_perm_lasting_subject(const dovrik_json_t* args,
                                              char path[DOVRIK_PATH_CAP]);
// Does the subject tell so much of the call that approving it may hold for later ones? Not when the
// call brings variables of its own, works outside the project, or names a second file.
bool dovrik_tools_perm_can_remember(const dovrik_json_t* args);
// An argument that would count as the subject although the tool does not know it, or NULL. Such a
// call would be judged by one thing and do another.
const char* dovrik_tools_perm_stray_subject(const dovrik_tool_def_t* def,
                                            const dovrik_json_t* args);

// Where a remembered approval went.
enum {
  DOVRIK_REMEMBERED_SESSION = 1,
  DOVRIK_REMEMBERED_CONFIG = 2,
};
// Lets the tool run unasked whenever it is called with this very subject (NULL: with any), in this
// session and with `for_good` in later ones. Glob characters in it stand for themselves, so that
// `ls *` allows nothing else. The places that took it, 0 for none; telling the user is the caller's
// part.
int dovrik_tools_remember_approval(const dovrik_tool_ctx_t* ctx, const char* tool,
                                   const char* subject, bool for_good);

// Decision of the first rule for this tool (or group) that matches the subject, or -1.
int dovrik_tools_perm_match(const dovrik_perm_rule_t* rules, size_t n, const char* tool_name,
                            const char* subject);
int dovrik_tools_perm_group_match(const dovrik_perm_rule_t* rules, size_t n, const char* group,
                                  const char* subject);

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

// check_permission for tools that read "file_path", "path", "path_a" or "path_b": no secrets.
int dovrik_tool_read_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
// For tools that change "file_path" or "path", "source" and "destination", the files of "patch".
int dovrik_tool_write_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
int dovrik_tool_move_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
int dovrik_tool_context_patch_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
