// tools/tool_registry.h — the catalogue of tools: registering, finding and listing them, and the
// few process-wide services that tools share.
//
// Filled on the main thread at start-up and changed only between turns; everything else may be
// called from any thread meanwhile.
#pragma once

#include <span>

#include "tools/tool.h"

typedef void (*dovrik_tool_each_fn)(const dovrik_tool_def_t* def, void* user);

// Adds a record, which must stay valid while it is registered. 0; -1301 when it lacks a name, a
// handler or a schema that is JSON, or is a tool server's without ":" in its name; -1302 when the
// name is taken, also as endpoints get to see it; -1303 when 256 tools are registered.
int dovrik_tools_register(const dovrik_tool_def_t* def);

// Registers `count` records in order. Returns `count` or the first negative code.
int dovrik_tools_register_all(const dovrik_tool_def_t* defs, size_t count);

// 0, or -1300 when no tool has exactly that name. The others keep their order.
int dovrik_tools_unregister(const char* name);

// The tool of that name, of an alias that models know ("Bash", "Read", …), or of the form under
// which the model is offered it. NULL when there is none.
const dovrik_tool_def_t* dovrik_tools_find(const char* name);

// The name behind an alias that is written in whatever case, else NULL.
const char* dovrik_tools_alias_in_any_case(const char* name);
// The name behind an alias; the name itself when it is none.
const char* dovrik_tools_canonical_name(const char* name);

int dovrik_tools_count();
void dovrik_tools_foreach(dovrik_tool_each_fn fn, void* user);  // in registration order

// Writes the name under which endpoints accept the tool: letters, digits, "_" and "-", at most 64
// of them. Built-in names stay; "server:tool" becomes "server__tool"; what is too long ends in a
// short hash of the whole name, so that it stays unique. dovrik_tools_find understands the result.
inline constexpr size_t DOVRIK_TOOL_API_NAME_CAP = 65;
void dovrik_tools_api_name(const dovrik_tool_def_t* def, char out[DOVRIK_TOOL_API_NAME_CAP]);

// All tools as the JSON array that a chat request takes. NULL when memory runs out.
char* dovrik_tools_schema_array(dovrik_arena_t* arena);

// A family that needs a program of the user's.
struct dovrik_tool_optional_family_t {
  const char* command;
  const char* label;
  const char* probe;  // a tool that is registered exactly when its family is
  int (*count)();
  void (*foreach)(dovrik_tool_each_fn fn, void* user);
};
// The table must stay valid.
void dovrik_tools_set_optional_families(std::span<const dovrik_tool_optional_family_t> families);

// Each of these two writes "git (16), svn (12)" for those that are not, or are, registered (`out`
// may be NULL) and returns their number of tools.
int dovrik_tools_optional_missing(char* out, size_t len);
int dovrik_tools_optional_present(char* out, size_t len);
// Calls fn for every tool whose family's program is not on PATH.
void dovrik_tools_foreach_unavailable(dovrik_tool_each_fn fn, void* user);
// The record of such a tool, and in *out_command (may be NULL) the missing program. NULL when the
// name is of no such family.
const dovrik_tool_def_t* dovrik_tools_optional_family_of(const char* name,
                                                         const char** out_command);

// Edits that turn one name into the other; the difference in length beyond 32 bytes.
int dovrik_tools_name_distance(const char* a, const char* b);

// DOVRIK_NO_PICKER is set: ask with a typed line in place of the list picker.
bool dovrik_tools_no_picker();

// Callbacks around a child program that takes the terminal; NULLs remove them.
void dovrik_tools_set_terminal_handover(void (*suspend)(void* data), void (*resume)(void* data),
                                        void* data);
void dovrik_tools_terminal_suspend();
void dovrik_tools_terminal_resume();

// Callback after every command of the bash tool; NULL removes it.
void dovrik_tools_set_command_done_hook(void (*fn)(void* data), void* data);
void dovrik_tools_command_done();

// Shows one line of at most 511 bytes in the box of the running tool. `ctx` may be NULL.
void dovrik_tools_progress_printf(const dovrik_tool_ctx_t* ctx, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Does one pattern of the comma-separated list match? Blanks around patterns don't count.
bool dovrik_tools_glob_list_match(const char* list, const char* s);
