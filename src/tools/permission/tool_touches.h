// tools/permission/tool_touches.h — how a tool says what a call will read, write, remove, run and
// fetch.
//
// A tool decides no permission. Its record declares what a call touches; the decision holds each
// thing against the secret guard, the write scope and the user's rules, as if read_file,
// write_file, bash or web_fetch had been called with it. The strictest answer holds, and the
// question shows them all. Such a tool needs no check_permission.
//
// Most tools name their arguments, in this order of slots, with blanks between several names:
//
//   .touches = {.reads = "archive_path", .writes = "dest_dir=."},
//   .touches = {.reads = "pages.font_path pages.image_path", .writes = "output_path"},
//   .touches = {.reads_all = "source", .replaces = "destination", .removes = "source"},
//
// "a.b" is member b of a. Arrays are looked through at every level, so "paths" stands for each of
// its strings. A missing or empty argument touches nothing, unless "=TEXT" gives its default.
//
// What must be worked out comes from a function. Let it and the handler share the code that finds
// the paths, or one file is judged and another one changed:
//
//   void list_patch(const dovrik_json_t* args, dovrik_touches_t* out) {
//     for (const change_t& change : parse(dovrik_tools_arg_str(args, "patch")))
//       out->add(change.deletes ? DOVRIK_TOUCH_REMOVE : DOVRIK_TOUCH_WRITE, change.path);
//   }
//   .touches = {.list = list_patch, .others = "patch"},
//
// The contract test fails for an argument that looks like a path, a command or a URL and stands in
// no slot. `others` is for those that `list` handles and those that only look like one.
//
// What a handler learns only while it works (members of an archive, the files of a language
// server's edit, a redirect) it puts to dovrik_tools_perm_may_touch; files that it comes upon while
// reading a tree, to dovrik_tools_perm_may_read. Both are in tool_permission.h.
//
// The handler opens what was judged: dovrik_tools_resolve_path (tools/files/file_access.h) for what
// it reads and writes, dovrik_tools_path_normalize_entry and dovrik_tools_path_check_entry
// (tool_paths.h) for what it replaces and removes. A folder on the way may have given way to a link
// since: open the result through tools/files/file_access.h or platform/linkless.h, which follow
// none. packs/exchanged_folder_test.cpp tries it with every such tool; add yours.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tools/tool.h"

enum dovrik_touch_kind_t : int {
  // A file, or a folder whose files the handler puts to dovrik_tools_perm_may_read one by one.
  DOVRIK_TOUCH_READ,
  // A file, or a folder that is copied or moved as a whole: all that is in it is judged too.
  DOVRIK_TOUCH_READ_ALL,
  // A file or folder that is made or changed. A link is followed.
  DOVRIK_TOUCH_WRITE,
  // A name that gets a new entry, as by rename() or symlink(). A final link is not followed.
  DOVRIK_TOUCH_REPLACE,
  // An entry that goes, a folder with all that is in it. A final link is not followed.
  DOVRIK_TOUCH_REMOVE,
  // A shell command, in the call's "workdir" and with its "env".
  DOVRIK_TOUCH_RUN,
  // A URL that the call names.
  DOVRIK_TOUCH_FETCH,
  // A command that the tool puts together itself, as `build` does: to allow the tool is to allow
  // that, unless a rule for bash names the command and refuses it or insists on asking.
  DOVRIK_TOUCH_START,
  // A server that the user has chosen, not the call: the search service by its URL, the
  // repository's own by any name. Only rules that speak of its URL hold for it.
  DOVRIK_TOUCH_CONNECT,
};

struct dovrik_touch_t {
  dovrik_touch_kind_t kind;
  std::string what;  // as the call writes it; a relative path starts from the working directory
};

struct dovrik_touches_t {
  std::vector<dovrik_touch_t> items;

  void add(dovrik_touch_kind_t kind, std::string_view what) {  // "" adds nothing
    if (!what.empty()) items.push_back({kind, std::string(what)});
  }
};

// What the call touches, each thing once. Both pointers may be NULL.
std::vector<dovrik_touch_t> dovrik_tools_touches(const dovrik_tool_def_t* def,
                                                 const dovrik_json_t* args);

// Does the record prove that this call changes nothing by itself? A record that says nothing
// doesn't. What the call touches is another matter, and judged by itself.
bool dovrik_tools_call_proves_reading(const dovrik_tool_def_t* def, const dovrik_json_t* args);
// Does it, and does the call write, remove, run and fetch nothing either?
bool dovrik_tools_call_only_reads(const dovrik_tool_def_t* def, const dovrik_json_t* args);
// Does the call reach another machine? So does each of a tool that doesn't say what it works on.
bool dovrik_tools_call_uses_network(const dovrik_tool_def_t* def, const dovrik_json_t* args);
// Has the tool calls that plan mode lets run?
bool dovrik_tools_serves_plan(const dovrik_tool_def_t* def);

// The arguments that stand in the record's slots.
std::set<std::string_view> dovrik_tools_touch_names(const dovrik_tool_touches_t& touches);

inline bool dovrik_touch_is_file(dovrik_touch_kind_t kind) {
  return kind <= DOVRIK_TOUCH_REMOVE;
}
inline bool dovrik_touch_changes_file(dovrik_touch_kind_t kind) {
  return kind >= DOVRIK_TOUCH_WRITE && kind <= DOVRIK_TOUCH_REMOVE;
}
inline bool dovrik_touch_changes(dovrik_touch_kind_t kind) {
  return dovrik_touch_changes_file(kind) || kind == DOVRIK_TOUCH_RUN;
}
// Is it asked about where no rule speaks?
inline bool dovrik_touch_needs_leave(dovrik_touch_kind_t kind) {
  return dovrik_touch_changes(kind) || kind == DOVRIK_TOUCH_FETCH;
}
const char* dovrik_touch_verb(dovrik_touch_kind_t kind);  // "reads", "writes", …
