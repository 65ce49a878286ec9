// tools/permission/tool_permission.h — decides whether a call may run, must be refused, or needs
// the user.
//
// The decision draws on the tool's own check_permission, the mode and the rules (rule_book.h), for
// the call's subject and for each thing that it touches (tool_touches.h). It prompts nobody.
//
// A rule for files means a place, however a call writes the path; a relative pattern starts from
// the working directory. A rule for shell commands means one command, also among several.
// What a rule denies is denied in every mode and with every general approval.
#pragma once

#include <string>

#include "tools/permission/rule_book.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool.h"

// 0, DENY, ASK or MUST_ASK. With DENY, `why` names what was refused when the arguments don't simply
// say so. Every pointer may be NULL.
int dovrik_tools_check_permission(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                  const dovrik_tool_ctx_t* ctx, std::string* why = nullptr);

// For what a handler learns only while it works. `ctx` is the handler's, or NULL.
//
// May the call go on to touch this? `named` (may be NULL) is what it has declared in its stead: the
// folder that an archive is unpacked to, the file whose symbol is renamed, the first URL. False
// when `what` would have been denied, or would have raised a question that the permission for
// `named` has not answered. Nobody is asked: leave the thing out or fail, and say so in the result.
bool dovrik_tools_perm_may_touch(const dovrik_tool_ctx_t* ctx, dovrik_touch_kind_t kind,
                                 const char* what, const char* named);
// The same for DOVRIK_TOUCH_READ: may the model see what is in this file?
bool dovrik_tools_perm_may_read(const dovrik_tool_ctx_t* ctx, const char* path, const char* named);
// The bare answer, had the call declared it: 0, DENY, ASK or MUST_ASK.
int dovrik_tools_perm_verdict(const dovrik_tool_ctx_t* ctx, dovrik_touch_kind_t kind,
                              const char* what);

// What rules are matched with: the record's `subject`, else the command, path, url …; "*" when
// there is none. `def` may be NULL.
std::string dovrik_tools_perm_subject(const dovrik_tool_def_t* def, const dovrik_json_t* args);
// The subject as it stands for the same thing in other projects, too: a file by its full path, a
// command with the folder that the call names for it. "*" when there is none.
std::string dovrik_tools_perm_lasting_subject(const dovrik_tool_def_t* def,
                                              const dovrik_json_t* args);
// Does the subject tell so much of the call that approving it may hold for later ones? Not when the
// call brings variables of its own, works outside the project, names a second file, does more
// to a URL than read it, or changes or runs anything else.
bool dovrik_tools_perm_can_remember(const dovrik_tool_def_t* def, const dovrik_json_t* args);
// An argument that would count as the subject although the tool does not know it, or NULL. Such a
// call would be judged by one thing and do another.
const char* dovrik_tools_perm_stray_subject(const dovrik_tool_def_t* def,
                                            const dovrik_json_t* args);

// Where a remembered approval went.
enum {
  DOVRIK_REMEMBERED_SESSION = 1,
  DOVRIK_REMEMBERED_CONFIG = 2,
};
// Lets the tool run unasked whenever it is called with this very subject ("*": without one), in
// this session and with `for_good` in later ones. Glob characters in it stand for themselves, so
// that `ls *` allows nothing else. The places that took it, 0 for none; telling the user is the
// caller's part.
int dovrik_tools_remember_approval(const dovrik_tool_ctx_t* ctx, const char* tool,
                                   const char* subject, bool for_good);

// A tool that declares what it touches needs none of the following.
//
// check_permission for tools that read "file_path", "path", "path_a" or "path_b": no secrets.
int dovrik_tool_read_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
// For tools that change "file_path" or "path".
int dovrik_tool_write_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);
