// Tools that make several edits or none: multi_edit in one file, edit_files across files.
#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "packs/files/edit_steps.h"
#include "packs/rehearsal.h"
#include "tools/files/file_access.h"
#include "tools/files/staging.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;
using draft_t = dovrik_edit_draft_t;
using edits_t = std::span<const dovrik_json_t>;

// Both limits hold for edit_files alone: group_edits refuses a 257th edit and a 65th distinct
// path, while multi_edit checks just that its array isn't empty.
constexpr size_t max_edits = 256, max_files = 64;

// Words where the edit's text comes closest. `ctx` is the one to show that to, or NULL.
int explain_miss(const call_t& call, const dovrik_tool_ctx_t* ctx, const char* path, edits_t edits,
                 size_t i, const draft_t& draft) {
  // The text goes in through "%s" because it may quote the file or the edit, and a percent sign
  // there must not be read as a format. The label counts from 0 within the span it is given, so
  // the first edit is "edits[0]".
  return call.answer(
      -1, "%s",
      draft.nearest_miss(ctx, call.arena, "edits[" + std::to_string(i) + "]", path, &edits[i]));
}

// A model that doesn't hear this first makes only the failed edit again.
int give_up(const call_t& call, int rc, const draft_t& draft) {
  // `replacements` is above zero when an earlier edit changed the draft. The failed edit was then
  // matched against text that is not on disk, so its line numbers would mislead a reader who looks
  // at the file. If the first edit fails, the count is 0 and the tail is a plain full stop.
  const char* tail = draft.replacements
                         ? ", not even the edits before this one. Line numbers and quotes belong "
                           "to the text after those edits."
                         : ".";
  // The failed step has already put its message in out_text, and here that message becomes the
  // second line of the new answer. So call this after a step has answered, never instead of it.
  // `rc` passes through unchanged.
  return call.answer(rc, "Nothing was written%s\n%s", tail, *call.out_text);
}

// ---- multi_edit

int resolve_file(const call_t& call, char path[DOVRIK_PATH_CAP]) {
  // Checks what can be judged without opening the file, and fills `path` for the lock, the load
  // and the write that follow. The tool, its precheck and its preview all start here, so the three
  // refuse a malformed call in the same words.
  if (!*call.str("file_path")) return call.missing("file_path");
  const dovrik_json_t* edits = dovrik_json_object_get(call.args, "edits");
  if (!edits || edits->type != DOVRIK_JSON_ARRAY)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'edits' array");
  // Without this, make_edits would loop zero times and succeed, and the tool would go on to
  // replace the file with its own text.
  if (edits->array.count == 0)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "'edits' must not be empty");
  return call.resolve("multi_edit", "file_path", dovrik_tools_path_check_write, path);
}

// Loads the file into the draft and applies the edits in order, each to the text the one before it
// left. With 'a b b', an edit a to c gives 'c b b', and a regex edit of [bc] to d with replace_all
// gives 'd d d': 1 + 3 = 4 replacements. On failure it answers and returns non-zero, and the draft
// keeps the edits made so far, so a caller must not write it.
int make_edits(const call_t& call, const char* path, draft_t* draft) {
  if (const int rc = draft->load(call, path)) return rc;
  const edits_t edits = dovrik_pack_items(call.args, "edits");
  for (size_t i = 0; i < edits.size(); i++) {
    // This has to come before the fields are read, since an item of the array can be any JSON
    // value.
    if (edits[i].type != DOVRIK_JSON_OBJECT)
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "edits[%zu]: not an object", i);
    // A missing field and an empty string look alike here, so one message covers both. An empty
    // pattern has no place of its own in a text.
    if (dovrik_pack_text(&edits[i], "old_string").empty())
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "edits[%zu]: missing or empty 'old_string'", i);
    // `done` alone lets the loop go on. Any other outcome ends the call, and the edits after it
    // are not tried.
    switch (draft->apply(&edits[i])) {
      case draft_t::done:
        break;
      case draft_t::bad_mode:
        return call.answer(
            DOVRIK_ERR_TOOL_SCHEMA,
            "edits[%zu]: invalid match_mode '%s': must be exact/fuzzy/regex/line_anchor", i,
            dovrik_tools_arg_str(&edits[i], "match_mode"));
      case draft_t::match_failed:
        // This outcome brings its own code along; the ones answered with -1 have none to pass on.
        return call.answer(draft->code, "edits[%zu]: match failed: %s", i, draft->message.c_str());
      case draft_t::not_found:
        // The context is the caller's, so the preview, which calls with a null one, gets the
        // explanation in the answer alone.
        return explain_miss(call, call.ctx, path, edits, i, *draft);
      case draft_t::ambiguous:
        // The count is for the text as the earlier edits left it, which may differ from what the
        // file on disk would give.
        return call.answer(-1,
                           "edits[%zu]: pattern appears %d times; use replace_all=true, make it "
                           "unique, or set location.nth_occurrence",
                           i, draft->matches);
      case draft_t::replacement_failed:
        return call.answer(-1, "edits[%zu]: replacement failed", i);
    }
  }
  return 0;
}

// The order matters: resolve the path, take the hold, check that the file was read, load, edit,
// then write. Nothing reaches the disk until each edit has succeeded, which is what makes the call
// all or nothing.
int dovrik_tool_multi_edit(const call_t& call) {
  char path[DOVRIK_PATH_CAP];
  if (const int rc = resolve_file(call, path)) return rc;
  // The hold lasts until the function returns, so the check, the load and the replacement all
  // happen under it. Taken later, another holder could change the file between the load and the
  // write.
  const dovrik_tools_file_hold_t hold(call.ctx, path);
  if (!hold) return call.answer(-1, "multi_edit %s: failed to acquire lock", path);
  // It starts as an empty string because the dry-run answers print it even if the check leaves it
  // alone.
  const char* warning = "";
  if (const int rc = dovrik_edit_check_file(call, "multi_edit", path, &warning)) return rc;
  draft_t draft;
  if (const int rc = make_edits(call, path, &draft)) return give_up(call, rc, draft);
  const size_t count = dovrik_pack_items(call.args, "edits").size();
  if (call.dry_run()) {
    // Edits can cancel each other out, such as a to b and then b to a, so the whole texts are
    // compared; a count of replacements would not show it.
    if (draft.text() == draft.original.view())
      return call.answer(0, "%s[dry_run] multi_edit %s: %zu edit(s) yielded identical content",
                         warning, path, count);
    // The diff is built in this scope's memory, so the scope has to stay open until the answer has
    // been formatted.
    const dovrik_arena_scope_t scratch;
    return call.answer(0,
                       "%s[dry_run] multi_edit %s: %zu edit(s) would apply (%d total "
                       "replacement(s)); diff follows.\n%s",
                       warning, path, count, draft.replacements,
                       dovrik_tools_preview_change(path, draft.text(), scratch));
  }
  // `draft.seen` is the file's state from when it was loaded. The hold does not bind other
  // programs, so the replacement compares against that state and gives DOVRIK_FILE_CHANGED if the
  // file is no longer the one that was edited.
  const int rc = dovrik_tools_replace_file(path, draft.text(), &draft.seen, call.arena, call.ctx,
                                           call.out_text);
  if (rc == DOVRIK_FILE_CHANGED)
    return call.answer(-1, "%s: changed by another program meanwhile; try again", path);
  // The replacement was handed out_text and words its own failures, so the code is returned
  // without a new answer.
  if (rc != 0) return rc;
  return call.answer(0, "applied %zu edits (%d replacements) to %s", count, draft.replacements,
                     path);
}

// Refuses a bad path or a file that still has to be read before the tool itself is rehearsed. The
// warning is not used here; the tool asks for it again when it runs.
int precheck_multi_edit(const call_t& call) {
  char path[DOVRIK_PATH_CAP];
  const char* warning;
  if (const int rc = resolve_file(call, path)) return rc;
  const int rc = dovrik_edit_check_file(call, "multi_edit", path, &warning);
  return rc ? rc : dovrik_pack_rehearse<dovrik_tool_multi_edit>(call);
}

// Makes the edits in memory to show the change, or shows why they fail. It takes no hold and skips
// the read check, so what it shows is the file as it is now and says nothing about whether the
// call will be let through.
void dovrik_tool_multi_edit_preview(const call_t& call) {
  // With a null context the shared steps have nobody to show a near miss to, so a failure appears
  // once, in the warning line below. out_text is shared with the real call, and that is where the
  // line finds the message.
  const call_t silent = {call.args, call.arena, nullptr, call.out_text};
  char path[DOVRIK_PATH_CAP];
  draft_t draft;
  if (resolve_file(silent, path) != 0 || make_edits(silent, path, &draft) != 0)
    dovrik_tools_progress_printf(call.ctx, "⚠ %s", *call.out_text);
  else
    dovrik_edit_show_change(call.ctx, path, draft.text());
}

// ---- edit_files

const char* path_of(const dovrik_json_t* edit) {
  // An empty 'file_path' counts as absent, so 'path' is then used; if both are given, 'file_path'
  // wins. The result is an empty string when neither is there, which group_edits refuses.
  const char* path = dovrik_tools_arg_str(edit, "file_path");
  return *path ? path : dovrik_tools_arg_str(edit, "path");
}

// Names each edit's file as both read and written, since an edit has to load the text it replaces.
// Paths are passed on as written, one pair for each edit, even when several edits share a file.
void list_edited_files(const dovrik_json_t* args, dovrik_touches_t* out) {
  for (const dovrik_json_t& edit : dovrik_pack_items(args, "edits"))
    for (const auto kind : {DOVRIK_TOUCH_READ, DOVRIK_TOUCH_WRITE}) out->add(kind, path_of(&edit));
}

// A run of neighbouring edits for one file. `path` is the normalized path; `edits` is a view into
// the call's own array, so the arguments must outlive the group.
struct group_t {
  std::string path;
  edits_t edits;
};

// Splits the flat list into one group for each file, keeping the input order. Edits for a, b and a
// link to b give two groups: a with one edit and b with two. Returns 0, or answers and returns
// non-zero at the first edit it refuses; the files not yet read are looked for last.
int group_edits(const call_t& call, std::vector<group_t>* groups) {
  constexpr int bad = DOVRIK_ERR_TOOL_SCHEMA;
  const edits_t edits = dovrik_pack_items(call.args, "edits");
  if (edits.empty()) return call.answer(bad, "edit_files: 'edits' must be a non-empty array");
  if (edits.size() > max_edits)
    return call.answer(bad, "edit_files: too many edits (%zu > %zu)", edits.size(), max_edits);
  for (size_t i = 0; i < edits.size(); i++) {
    if (edits[i].type != DOVRIK_JSON_OBJECT)
      return call.answer(bad, "edit_files: edit #%zu is not an object", i);
    const char *written = path_of(&edits[i]), *reason;
    char path[DOVRIK_PATH_CAP];
    if (!*written) return call.answer(bad, "edit_files: edit #%zu missing 'file_path'", i);
    // Groups are compared by the normalized path, so 'a' and './a' are one file, and so are a link
    // and its target. Compared as written, they would become two drafts of the same file, and the
    // later one would overwrite the earlier.
    if (dovrik_tools_path_normalize(written, path) != 0)
      return call.answer(-1, "edit_files: edit #%zu cannot resolve path: %s", i, written);
    // A dry run writes nothing and is held to another check than a real run. Either way the
    // judgement falls on the normalized path, not on the spelling in the call.
    if ((call.dry_run() ? dovrik_tools_path_check_proc : dovrik_tools_path_check_write)(
            path, &reason) != 0)
      return call.answer(DENY, "edit_files: %s: %s", path, reason);
    if (!groups->empty() && groups->back().path == path) {
      // Making the view one longer is enough: the last group always ends just before edit i in the
      // same array.
      groups->back().edits = {groups->back().edits.data(), groups->back().edits.size() + 1};
      continue;
    }
    // The last group was ruled out above, so a match here means that another file came between.
    // For a, b, ./a the third edit is refused, because a view can't span a gap.
    if (std::any_of(groups->begin(), groups->end(), [&](const auto& g) { return g.path == path; }))
      return call.answer(
          bad,
          "edit_files: edits for %s are not contiguous (group all edits for one file together)",
          path);
    // Tested just when a new group would start, so the 64th file can still take more edits.
    if (groups->size() == max_files)
      return call.answer(bad, "edit_files: too many distinct files (max %zu)", max_files);
    groups->push_back({path, edits.subspan(i, 1)});
  }
  // Unread files are gathered over all groups before answering, so one refusal can name several. A
  // path that can't be examined is passed over here; edit_group reports it with the system's
  // reason.
  std::string unread;
  for (const group_t& group : *groups)
    if (struct stat status; stat(group.path.c_str(), &status) == 0)
      dovrik_edit_list_unread(call.ctx, group.path.c_str(), group.path, &unread);
  return unread.empty() ? 0 : call.answer(-1, "edit_files: %s", unread.c_str());
}

// Loads one file and applies its edits in memory, as make_edits does for multi_edit. It answers on
// failure and leaves the disk alone, so the preview can use it too.
int edit_group(const call_t& call, const group_t& group, draft_t* draft) {
  const char* path = group.path.c_str();
  if (stat(path, &draft->seen) != 0) return call.answer(-1, "stat(%s): %s", path, strerror(errno));
  // This comes before the load because opening a pipe for reading can wait forever for a writer.
  if (!S_ISREG(draft->seen.st_mode)) return call.answer(-1, "%s: not a regular file", path);
  const int rc = dovrik_tools_load_file(path, DOVRIK_EDIT_MAX_FILE, &draft->original, &draft->seen);
  // The loader returns negative errno values, so -EFBIG can be told apart here and the line below
  // turns the sign round for strerror.
  if (rc == -EFBIG) return call.answer(-1, "%s: file too large for batch edit", path);
  if (rc != 0) return call.answer(-1, "open(%s): %s", path, strerror(-rc));
  // The index counts within the group, not within the call. With one edit for a and then one for
  // b, a miss in b is reported as edits[0], next to b's path.
  for (size_t i = 0; i < group.edits.size(); i++) {
    if (dovrik_pack_text(&group.edits[i], "old_string").empty())
      return call.answer(-1, "%s: edit %zu missing old_string", path, i);
    switch (draft->apply(&group.edits[i])) {
      case draft_t::done:
        break;
      case draft_t::not_found:
        return explain_miss(call, nullptr, path, group.edits, i, *draft);
      case draft_t::match_failed:
        return call.answer(-1, "%s: edit %zu match failed: %s", path, i, draft->message.c_str());
      case draft_t::ambiguous:
        return call.answer(
            -1, "%s: edit %zu pattern appears %d times; set replace_all=true or refine old_string",
            path, i, draft->matches);
      // What is left for this case is a bad match mode and a failed replacement.
      default:
        return call.answer(-1, "%s: edit %zu replacement failed", path, i);
    }
  }
  return 0;
}

// Works in two passes. The first drafts and stages each file, and any failure there leaves the
// disk's files as they were; the second, commit, puts them in place one after another. The drafts
// die with their loop turn, so staging is what carries the results over.
int dovrik_tool_edit_files(const call_t& call) {
  std::vector<group_t> groups;
  if (const int rc = group_edits(call, &groups)) return rc;
  std::vector<std::string> paths;
  for (const group_t& group : groups) paths.push_back(group.path);
  // All paths are held at once, before the first load and until the function returns. The hold
  // takes the list over, which is why the paths are copied out of the groups.
  const dovrik_tools_files_hold_t hold(call.ctx, std::move(paths));
  if (!hold) return call.answer(-1, "edit_files: failed to acquire lock");

  dovrik_tools_staging_t staging;
  // A reference, so the messages below read what staging has recorded by the time they are made,
  // not what it held at the start.
  const auto& failure = staging.failure();
  auto staging_failed = [&] {
    return call.answer(-1, "edit_files: %s: %s: %s — no changes written", failure.path,
                       failure.step, failure.reason);
  };
  std::string report;
  for (const group_t& group : groups) {
    draft_t draft;
    // The draft belongs to this file alone. If an earlier file went well and this one fails at its
    // first edit, the answer says just "Nothing was written."
    if (edit_group(call, group, &draft) != 0) return give_up(call, -1, draft);
    if (call.dry_run()) {
      const dovrik_arena_scope_t scratch;
      const char* diff = dovrik_tools_preview_change(group.path.c_str(), draft.text(), scratch);
      // The diff is copied into the report here, before the scratch memory it lies in is given
      // back. An empty diff means the edits left the text as it was.
      report += "=== " + group.path + "\n" + (*diff ? diff : "  (no changes)") + "\n";
    } else if (!staging.write({group.path, draft.seen}, draft.text())) {
      return staging_failed();
    }
  }
  if (call.dry_run())
    return call.answer(0, "[dry_run] edit_files: would update %zu file(s)\n\n%s", groups.size(),
                       report.c_str());
  const int rc = staging.commit(call.arena, call.ctx);
  // The answer says that no changes were written, so this code has to mean that commit stopped
  // before its first rename.
  if (rc == DOVRIK_FILE_CHANGED) return staging_failed();
  // From here on some files may already be replaced. With three files and an index of 1 the answer
  // says "1/3 commits": the first is new, the other two are old.
  if (rc != 0)
    return call.answer(-1,
                       "edit_files: rename(%s) failed after %zu/%zu commits: %s — earlier files "
                       "are already updated, later files unchanged",
                       failure.path, failure.index, groups.size(), failure.reason);
  return call.answer(0, "edit_files: %zu file(s) updated, %zu edit(s) applied", groups.size(),
                     dovrik_pack_items(call.args, "edits").size());
}

// Grouping runs first on the call as it came, so a refused path or an unread file returns its own
// code before any rehearsal.
int precheck_edit_files(const call_t& call) {
  std::vector<group_t> groups;
  const int rc = group_edits(call, &groups);
  return rc ? rc : dovrik_pack_rehearse<dovrik_tool_edit_files>(call);
}

// Shows a change for each file whose edits succeed and passes over the others, so a missing part
// in the preview means that file's edits fail. It takes no hold, and each file is read afresh.
void show_edit_files(const call_t& call) {
  std::vector<group_t> groups;
  if (group_edits(call, &groups) != 0) return;
  for (const group_t& group : groups)
    if (draft_t draft; edit_group(call, group, &draft) == 0)
      dovrik_edit_show_change(call.ctx, group.path.c_str(), draft.text());
}

// multi_edit can name the one argument that holds its path. The paths of edit_files lie inside the
// array's items, so it needs a function to list them.
constexpr dovrik_tool_def_t tools[] = {
    {
        .name = "multi_edit",
        .description =
            "Apply multiple sequential string edits to one file in a single call. All-or-nothing: "
            "nothing is written if any edit fails. Each edit supports match_mode "
            "(exact/fuzzy/regex/line_anchor), match_options (case_sensitive, ignore_whitespace, "
            "ignore_indent, normalize_unicode, normalize_crlf, normalize_escape), and location "
            "specifiers (line_start/line_end, after_marker/before_marker, nth_occurrence). "
            "Anti-pattern: chaining edits whose old_strings overlap or whose order depends on a "
            "prior edit's output — each edit is matched against the file state after previous "
            "edits, so verify the sequence by reading the diff preview before approving.",
        .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","minLength":1,"description":"Absolute path to the file. Must be read in this session before real edits; dry_run may preview with a warning."},
"edits":{"type":"array","minItems":1,"description":"Edits applied sequentially. All-or-nothing.","items":{"type":"object","properties":{
"old_string":{"type":"string","minLength":1,"description":"Exact literal text to replace. Must appear exactly once unless replace_all=true, match_mode is not 'exact', or location.nth_occurrence is set. Read the file first to get the exact text."},
"new_string":{"type":"string","description":"Replacement string"},
"match_mode":{"type":"string","enum":["exact","fuzzy","regex","line_anchor"],"default":"exact","description":"Match strategy: exact (strstr), fuzzy (Levenshtein), regex (POSIX ERE), line_anchor (line numbers + markers)"},
)json" DOVRIK_EDIT_MATCH_SCHEMA R"json(,
"replace_all":{"type":"boolean","description":"Replace all occurrences (default false)"}
},"required":["old_string","new_string"],"additionalProperties":false}},
"dry_run":{"type":"boolean","description":"If true, apply edits in-memory and return the resulting diff without touching the file."}
},"required":["file_path","edits"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_multi_edit>,
        .state = FS_WRITE,
        .brief = {"Make several replacements in one file, one after the other, with the rules of "
                  "edit_file. When one fails, nothing is written.",
                  "file_path edits"},
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<precheck_multi_edit>,
        .preview = dovrik_pack_preview<dovrik_tool_multi_edit_preview>,
        .permission_group = "edit",
        .touches = {.reads = "file_path", .writes = "file_path"},
    },
    {
        .name = "edit_files",
        .description =
            "Apply edits across multiple files in a single call. Each edit item carries its own "
            "'file_path' field (deprecated alias 'path') to distinguish per-edit targets. Edits "
            "for the same file must be contiguous in input — group all edits for one file together "
            "before moving to another, or the batch fails. Per-file atomic via mkstemp + rename. "
            "All-or-nothing at staging: if any group fails its in-memory pass, no file is "
            "rewritten. Mid-rename failure (rare) leaves earlier files committed and reports the "
            "abort point; later files unchanged."
            "\n  "
            "Matching: only exact literal string match (no regex/fuzzy/line_anchor). Use edit_file "
            "or multi_edit for pattern-based edits. replace_all controls single vs global "
            "replacement within each file."
            "\n  "
            "Limits: max 256 edits total, max 64 distinct files, per-file size ≤1 GB.",
        .parameters_schema = R"json({"type":"object","properties":{
"edits":{"type":"array","minItems":1,"maxItems":256,"description":"Array of edit operations. Each edit specifies a file path and the string replacement to apply. Edits for the same file are applied sequentially in input order.","items":{"type":"object","properties":{
"file_path":{"type":"string","minLength":1,"description":"Absolute path to the file to edit. Must be read in this session before editing (read-before-write contract)."},
"path":{"type":"string","minLength":1,"description":"(Deprecated: use file_path) Legacy field name for the file path. Still accepted for backward compatibility."},
"old_string":{"type":"string","minLength":1,"description":"Exact literal text to find and replace. Must appear exactly once unless replace_all=true. Read the file first to get the exact text; include 2-3 lines of surrounding context for uniqueness. Only literal matching is supported (no match_mode, match_options, or location — use edit_file or multi_edit for those)."},
"new_string":{"type":"string","description":"Replacement text. Use empty string to delete the matched text."},
"replace_all":{"type":"boolean","default":false,"description":"If true, replace all occurrences of old_string. If false (default), old_string must appear exactly once or the edit fails."}
},"required":["old_string","new_string"],"additionalProperties":false}},
"dry_run":{"type":"boolean","description":"If true, validate edits and show preview diffs without writing to disk. Default false."}
},"required":["edits"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_edit_files>,
        .state = FS_WRITE,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<precheck_edit_files>,
        .preview = dovrik_pack_preview<show_edit_files>,
        .permission_group = "edit",
        .touches = {.list = list_edited_files, .others = "edits.file_path edits.path"},
    },
};

}  // namespace

// The table has static storage, so pointers into it stay valid for as long as the program runs.
int dovrik_tools_register_multi_edit() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
