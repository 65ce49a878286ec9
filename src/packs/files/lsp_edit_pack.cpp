// The tools that let a language server change files. Each asks for its edit, judges every file of
// it, and writes all of them or none.
#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/split.h"
#include "packs/files/lsp_pack.h"
#include "servers/lsp/lsp_edits.h"
#include "servers/rpc_message.h"
#include "tools/files/file_access.h"
#include "tools/files/staging.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

// Declared ahead because kind_t points to functions that take an edit_t, while the methods of
// edit_t take a kind_t.
struct edit_t;

// What tells the three tools apart.
struct kind_t {
  // Must equal the name in the tool's definition, as refusal() looks the definition up by it.
  const char* tool;
  int (*ask)(edit_t& edit);                        // fills its `edits`; 0 or the tool's result
  std::string (*report)(edit_t& edit, bool done);  // what has happened, or would
};

// The arguments and files of the call that the user was last shown on this thread.
thread_local std::string shown_args;
// Written by preview() and compared in run(), which therefore finds them only on the same thread.
// The list is empty when the preview failed.
thread_local std::vector<std::string> shown_paths;

// One call together with the edit the server proposes for it. plan() has to succeed before the
// reports or write() are used, because it fills the edits and judges their files.
struct edit_t : dovrik_lsp_tool_call_t {
  dovrik_lsp_edits_t edits = {};

  std::vector<std::string> paths() const {
    std::vector<std::string> all;
    for (const auto& file : edits.files) all.push_back(file.path);
    return all;
  }

  // " across 2 file(s)", the separator, and a line for each.
  std::string summary(const char* separator) const {
    // The byte counts are the sizes of the new contents, not the differences.
    std::string text = " across " + std::to_string(edits.files.size()) + " file(s)" + separator;
    for (const auto& file : edits.files)
      text += "  " + dovrik_rpc_line(file.path, DOVRIK_PATH_CAP) + " (" +
              std::to_string(file.content.size()) + " bytes)\n";
    return text;
  }

  // Why the file must not be written, or NULL. The named one was judged with the call.
  const char* refusal(const char* file) const {
    // The write check applies to every file, the named one included. The project and permission
    // checks are for the further files that the server brought in, which the call's own arguments
    // don't reveal.
    const char* reason = nullptr;
    if (dovrik_tools_path_check_write(file, &reason) != 0) return reason;
    if (strcmp(file, path) == 0) return nullptr;
    if (!dovrik_tools_path_in_project(file)) return "outside the project";
    // Works on a copy so that setting the tool leaves the caller's context as it was; without a
    // context it starts from an empty one.
    dovrik_tool_ctx_t own = ctx ? *ctx : dovrik_tool_ctx_t{};
    own.tool = dovrik_tools_find(tool);  // before the approval the context doesn't say
    if (dovrik_tools_perm_may_touch(&own, DOVRIK_TOUCH_WRITE, file, path)) return nullptr;
    return "the permission for this call does not cover it";
  }

  // Locates the path, asks the server, then judges each file, and the first refusal ends the call.
  // The server is not asked if locating fails. Nothing is written here, so precheck, preview and
  // run can each call it, and each time the server is asked anew.
  int plan(const kind_t& kind) {
    if (const int rc = locate(dovrik_tools_path_check_write) ?: kind.ask(*this)) return rc;
    for (const auto& file : edits.files)
      if (const char* reason = refusal(file.path.c_str()))
        return answer(DENY, "%s: %s: %s (no files written)", tool, file.path.c_str(), reason);
    return 0;
  }

  // Returns 0 without an answer on success, leaving the report to run(). The hold covers all paths
  // and lasts through staging and commit until the function returns.
  int write() const {
    const dovrik_tools_files_hold_t hold(ctx, paths());
    if (!hold) return answer(-1, "%s: failed to acquire lock", tool);
    dovrik_tools_staging_t staging;
    // Stages the new contents of all files before any is committed, and stops at the first
    // failure. Passing on what was seen of each file lets a change made since then be noticed.
    const bool staged = std::all_of(edits.files.begin(), edits.files.end(), [&](const auto& file) {
      return staging.write({.path = file.path, .seen = file.seen}, file.content);
    });
    // A failed staging skips the commit, so no target has been replaced at that point.
    const int rc = staged ? staging.commit(arena, ctx) : -1;
    const auto& failure = staging.failure();
    if (rc == DOVRIK_FILE_CHANGED)
      return answer(-1, "%s: %s has changed meanwhile; try again (no files written)", tool,
                    failure.path);
    // With three files, success counts 3 and a failed staging 0. If the commit fails at index 1,
    // one file has already been replaced, and the count is 1.
    const size_t written = rc == 0 ? edits.files.size() : staged ? failure.index : 0;
    // After a commit that broke off, the files already replaced must still be noted as changed, so
    // this comes before the return.
    for (const auto& file : std::span(edits.files.data(), written)) note_written(file);
    if (rc == 0) return 0;
    return answer(-1, "%s: %s: %s: %s (after %zu/%zu files committed)", tool, failure.path,
                  failure.step, failure.reason, written, edits.files.size());
  }

  void note_written(const dovrik_lsp_file_edit_t& file) const {
    if (!ctx) return;
    dovrik_tools_note_changed(ctx, arena, file.path.c_str());
  }
};

// The fallbacks 2 and true repeat what the schema tells the caller. Success with no edits is a
// valid outcome, which the report words as already formatted.
int ask_format(edit_t& e) {
  const int rc = dovrik_lsp_format(e.path, dovrik_tools_arg_int(e.args, "tab_size", 2),
                                   e.flag("insert_spaces", true), &e.edits);
  if (rc == 0) return 0;
  return e.answer(-1, "lsp_format: clangd request failed (rc=%d): %s", rc, e.edits.error.c_str());
}

// The empty case must be handled first, since the sizes come from files[0]. The old size is the
// one seen when the edit was made, so it is still right after the file has been rewritten.
std::string report_format(edit_t& e, bool done) {
  const std::string lead = std::string("lsp_format: ") + e.path;
  if (e.edits.files.empty()) return lead + " already formatted (no changes)";
  const dovrik_lsp_file_edit_t& file = e.edits.files[0];
  return lead + (done ? " rewritten (" : " would rewrite (") + std::to_string(file.seen.st_size) +
         " → " + std::to_string(file.content.size()) + " bytes)";
}

// The name is checked before the server is asked. A line break in it would also tear the report
// apart, which preview() shows line by line.
int ask_rename(edit_t& e) {
  const char* name = e.str("new_name");
  if (!*name) return e.missing("new_name");
  if (strpbrk(name, "\r\n"))
    return e.answer(DOVRIK_ERR_TOOL_SCHEMA, "lsp_rename: 'new_name' contains CR/LF");
  const int rc = dovrik_lsp_rename(e.place, name, &e.edits);
  if (rc == 0) return 0;
  return e.answer(-1, "lsp_rename: clangd request failed (rc=%d): %s", rc, e.edits.error.c_str());
}

// Half a rename must not pass for a whole one.
std::string left_alone_note(const edit_t& e) {
  constexpr int max_named = 40;
  std::string names;
  // Files that the caller may not read are neither named nor counted, so the note doesn't give
  // them away. Counting goes on after the names stop: 45 readable files give the number 45, 40
  // names and an ellipsis.
  int count = 0;
  for (const std::string& path : e.edits.left_alone)
    if (dovrik_tools_perm_may_read(e.ctx, path.c_str(), nullptr) && ++count <= max_named)
      names += "  " + dovrik_rpc_line(path, DOVRIK_PATH_CAP) + "\n";
  const std::string lead =
      "Left with the old name below " + dovrik_rpc_line(e.edits.repository, DOVRIK_PATH_CAP) + ": ";
  if (count == 0) return lead + "no file.\n";
  return lead + std::to_string(count) + " file(s). Edit those that mean the same.\n" + names +
         (count > max_named ? "  …\n" : "");
}

// The line and character are printed as they were given, counting from 0.
std::string report_rename(edit_t& e, bool done) {
  const std::string name = e.str("new_name");
  if (e.edits.files.empty())
    return std::string("lsp_rename: clangd reports no changes for ") + e.path + " at " +
           std::to_string(e.place.line) + ":" + std::to_string(e.place.character);
  // Built for both outcomes, so the files left alone are known before the approval as well as
  // after the change.
  const std::string warning =
      "The old name is " + dovrik_lsp_symbol_place(e.place, e.edits.name) + ".\n" +
      left_alone_note(e) +
      (e.edits.incomplete ? "Look for more of it: the server may still be reading the project.\n"
                          : "");
  return done ? "lsp_rename: renamed to '" + name + "'" + e.summary("\n") + warning
              : "lsp_rename: '" + name + "' would rename" + e.summary(":\n") + warning;
}

// An empty title is turned away here, before a request is made; the error names the tool that
// lists the titles.
int ask_action(edit_t& e) {
  const char* title = e.str("title");
  if (!*title)
    return e.answer(DOVRIK_ERR_TOOL_SCHEMA,
                    "missing 'title' (run lsp_code_actions first to enumerate)");
  const int rc = dovrik_lsp_code_action_edits(e.place, title, &e.edits);
  if (rc == 0) return 0;
  return e.answer(
      -1,
      "lsp_apply_code_action: %s (rc=%d) — Command-based actions and WorkspaceEdit resource ops "
      "are not yet supported; reproduce the change via edit_file if needed",
      e.edits.error.c_str(), rc);
}

// An unknown title and an action without edits both arrive as an empty file list, so the message
// has to allow for either.
std::string report_action(edit_t& e, bool done) {
  const std::string title = e.str("title");
  if (e.edits.files.empty())
    return "lsp_apply_code_action: no action titled '" + title + "' at " + e.path + ":" +
           std::to_string(e.place.line) + ":" + std::to_string(e.place.character) +
           " (or matched action produced no edits)";
  return done ? "lsp_apply_code_action: applied '" + title + "'" + e.summary("\n")
              : "lsp_apply_code_action: '" + title + "' would apply" + e.summary(":\n");
}

// These are template arguments by reference below, which needs objects of static storage. Each
// gives its tool its own precheck, preview and run.
constexpr kind_t formatting = {"lsp_format", ask_format, report_format};
constexpr kind_t renaming = {"lsp_rename", ask_rename, report_rename};
constexpr kind_t acting = {"lsp_apply_code_action", ask_action, report_action};

// Plans the edit and throws it away, so a call that would be refused fails early. run() plans
// again and does not rely on this result.
template <const kind_t& kind>
int precheck(const dovrik_pack_call_t& call) {
  return edit_t{{call, kind.tool}}.plan(kind);
}

// Shows what the call would do and remembers it for run(). It returns 0 even if planning fails,
// and the failure's text is shown in place of the report.
template <const kind_t& kind>
int preview(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx) {
  char* failure = nullptr;
  // The call is put together by hand, with failure as the place where an error text is left
  // instead of a result.
  edit_t edit = {{{args, arena, ctx, &failure}, kind.tool}};
  const std::string text = edit.plan(kind) == 0 ? kind.report(edit, false) : failure ?: "";
  shown_args = dovrik_rpc_json(args);
  // After a failed preview no path counts as shown. If the same call then plans successfully,
  // run() turns away any file it would change.
  shown_paths = failure ? std::vector<std::string>() : edit.paths();
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = dovrik_take_until(&rest, '\n');
    dovrik_tools_progress_printf(ctx, "%s", dovrik_rpc_line(line).c_str());
  }
  return 0;
}

// Plans afresh, compares the files with those shown, and only then writes. A dry run leaves before
// the comparison, as it changes nothing.
template <const kind_t& kind>
int run(const dovrik_pack_call_t& call) {
  // Taking the remembered arguments away makes one preview serve one run at most. Without a
  // matching preview the comparison of files below is skipped.
  const bool was_shown = std::exchange(shown_args, "") == dovrik_rpc_json(call.args);
  edit_t edit = {{call, kind.tool}};
  if (const int rc = edit.plan(kind)) return rc;
  if (call.dry_run()) return edit.answer(0, "[dry_run] %s", kind.report(edit, false).c_str());
  // The server may answer differently the second time. If a.cpp and b.cpp were shown and the edit
  // now touches a.cpp and c.cpp, c.cpp stops the call before anything is written. A shown file
  // that is no longer touched is no obstacle.
  for (const std::string& path : edit.paths())
    if (was_shown && !std::count(shown_paths.begin(), shown_paths.end(), path))
      return edit.answer(-1, "%s: %s was not in the approved summary; try again (no files written)",
                         kind.tool, path.c_str());
  // A nonzero result of write() is already the answer to the call; the report follows only on 0.
  return edit.write() ?: edit.answer(0, "%s", kind.report(edit, true).c_str());
}

}  // namespace

// Handler, precheck and preview must be made from the same kind, or the user would approve
// something other than what runs. Unlike the other two tools, this one is not marked destructive.
const dovrik_tool_def_t dovrik_lsp_format_tool = {
    .name = "lsp_format",
    .description =
        "Format a source file via clangd (textDocument/formatting). Picks up .clang-format from "
        "the project. Writes the file atomically and shows the byte delta in the approval preview. "
        "Use this instead of running clang-format via bash to keep the change inside the approval "
        "gate.",
    .parameters_schema =
        R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute path to a source file clangd can serve."},
"tab_size":{"type":"integer","minimum":1,"maximum":16,"description":"FormattingOptions.tabSize (default 2)."},
"insert_spaces":{"type":"boolean","description":"FormattingOptions.insertSpaces — true uses soft tabs (default true)."},
"dry_run":{"type":"boolean","description":"If true, query clangd for the formatted body but do not write the file.  Returns a preview prefixed with [dry_run]."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<run<formatting>>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_SERVED,
    .is_of_use = dovrik_lsp_is_of_use,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck<formatting>>,
    .preview = preview<formatting>,
    .permission_group = "edit",
    .touches = {.reads = "path", .writes = "path"},
};

// The touches entry can name only the path argument. The other files of a rename come from the
// server, so refusal() judges them once the edit is known.
const dovrik_tool_def_t dovrik_lsp_rename_tool = {
    .name = "lsp_rename",
    .description =
        "Rename the symbol at (line, character) via clangd (textDocument/rename). Affects every "
        "file that references the symbol across the workspace. The unified approval gate runs once "
        "with a per-file summary; cross-file rollback is best-effort, so after approval expect "
        "every file in the summary to be rewritten.",
    .parameters_schema =
        R"json({"type":"object","properties":{
"path":{"type":"string"},
"line":{"type":"integer","minimum":0,"description":"0-based line of the symbol to rename."},
"character":{"type":"integer","minimum":0,"description":"0-based UTF-8 column of the symbol."},
"new_name":{"type":"string","description":"Replacement identifier. Caller is responsible for ensuring it is a legal identifier for the target language."},
"dry_run":{"type":"boolean","description":"If true, query clangd for the WorkspaceEdit and run the pre-flight write deny-list check, but do not touch any file.  Returns a per-file summary prefixed with [dry_run]."}
},"required":["path","line","character","new_name"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<run<renaming>>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_SERVED,
    .is_of_use = dovrik_lsp_is_of_use,
    .is_destructive = true,
    .risk_level = DOVRIK_RISK_DESTRUCTIVE,
    .precheck = dovrik_pack_handler<precheck<renaming>>,
    .preview = preview<renaming>,
    .unstable_primary_arg = true,  // each call changes other files
    .permission_group = "edit",
    .touches = {.reads = "path", .writes = "path"},
};

// The schema is joined from raw strings around a shared macro. The comma after the macro belongs
// to this text, so the macro must not end with one.
const dovrik_tool_def_t dovrik_lsp_apply_code_action_tool = {
    .name = "lsp_apply_code_action",
    .description =
        "Apply a code action selected by exact title (use lsp_code_actions first to enumerate "
        "available titles for the range).  Resolves the WorkspaceEdit via codeAction/resolve when "
        "needed, then writes each affected file atomically (mkstemp+rename).  Pre-flight "
        "path-policy check rejects the entire request if any file fails the write deny-list, "
        "mirroring lsp_rename's all-or-nothing semantic.  LIMITATIONS: Command-based actions "
        "(those with only a 'command' field, no 'edit') and WorkspaceEdit resource ops "
        "(create/rename/delete file) are rejected.  Both are deferred to future work; reproduce "
        "the change manually via edit_file if you hit them.",
    .parameters_schema =
        R"json({"type":"object","properties":{)json" DOVRIK_LSP_RANGE_SCHEMA R"json(,
"title":{"type":"string","description":"Exact title of the action to apply (run lsp_code_actions first to enumerate titles).  Case-sensitive."},
"dry_run":{"type":"boolean","description":"If true, resolve the WorkspaceEdit and run the pre-flight write deny-list check, but do not touch any file.  Returns a per-file summary prefixed with [dry_run]."}
},"required":["path","line","character","title"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<run<acting>>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_SERVED,
    .is_of_use = dovrik_lsp_is_of_use,
    .is_destructive = true,
    .risk_level = DOVRIK_RISK_DESTRUCTIVE,
    .precheck = dovrik_pack_handler<precheck<acting>>,
    .preview = preview<acting>,
    .unstable_primary_arg = true,  // each call changes other files
    .permission_group = "edit",
    .touches = {.reads = "path", .writes = "path"},
};
