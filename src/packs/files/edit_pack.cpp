// Tools that change one file: edit_file replaces a text in it, write_file its whole content.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/clock.h"
#include "base/json.h"
#include "base/utf8.h"
#include "packs/files/edit_steps.h"
#include "packs/pack_call.h"
#include "packs/rehearsal.h"
#include "platform/linkless.h"
#include "text/edit_match.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_diag.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

int dovrik_tools_register_multi_edit();

namespace {

// 512 MiB, or 536870912 bytes. write_file measures the content as it was passed, before line ends
// are converted.
constexpr size_t max_content = size_t{512} << 20;

// One call of edit_file. Steps return 0 to go on, or the result of the call with its text set.
struct edit_t : dovrik_pack_call_t {
  dovrik_match_mode_t mode = DOVRIK_MATCH_EXACT;
  // A view into args, set when the object is made. The base class is initialised first, so args
  // can already be used here.
  std::string_view from = dovrik_pack_text(args, "old_string");
  char path[DOVRIK_PATH_CAP] = "";
  // Set by check_file and shown only in the answers of a dry run.
  const char* warning = "";
  bool previews = false;

  int fail(const char* why) const { return answer(-1, "%s: %s", path, why); }

  // parse must come first because it fills in path, which the lock is taken on. The lock is held
  // until the return, so the check, the reading and the replacing all happen under it.
  int run() {
    if (const int rc = parse()) return rc;
    const dovrik_tools_file_hold_t hold(ctx, path);
    if (!hold) return answer(-1, "edit_file %s: failed to acquire lock", path);
    if (const int rc = check_file()) return rc;
    // Where another program was faster, the edit is made again in what it has written.
    for (int tries = 0; tries < 100; tries++)
      if (const int rc = edit(); rc != DOVRIK_FILE_CHANGED) return rc;
    // Reached after 100 tries that each ended in DOVRIK_FILE_CHANGED; any other result, success
    // included, leaves the loop at once.
    return fail("other programs keep changing the file; try again");
  }

  // Finds what forbids the edit without looking into the file.
  int precheck() {
    const int rc = parse();
    return rc ? rc : check_file();
  }

  // Shows the user what would become of the file.
  int preview() {
    // Must be set before edit, which then words a miss briefly and makes conclude show the change
    // instead of writing it. No lock is taken.
    previews = true;
    const int rc = precheck();
    return rc ? rc : edit();
  }

 private:
  using draft_t = dovrik_edit_draft_t;

  // One try. The draft is loaded afresh each time, so a repeated try works on the file's present
  // text and keeps nothing of the last one. Every outcome but done ends in an answer without
  // touching the file.
  int edit() const {
    draft_t draft;
    if (const int rc = draft.load(*this, path)) return rc;
    switch (draft.apply(args)) {
      case draft_t::done:
        return conclude(draft);
      case draft_t::match_failed:
        return answer(draft.code, "match failed: %s", draft.message.c_str());
      case draft_t::not_found:
        // The preview keeps to one short line; the full search for the nearest miss is left to the
        // real call.
        return previews ? fail("'old_string' is not found") : not_found(draft);
      case draft_t::ambiguous:
        return answer(-1,
                      "%s: pattern appears %d times; use replace_all=true, make it unique, or set "
                      "location.nth_occurrence (first in %s)",
                      path, draft.matches, draft.message.c_str());
      default:
        return answer(-1, "replacement failed");
    }
  }

  // Checks the arguments alone and fills in mode and path. Without match_mode the mode stays
  // exact.
  int parse() {
    const auto* name = dovrik_json_object_get(args, "match_mode");
    if (name && dovrik_match_mode_parse(dovrik_json_str(name, ""), &mode) != 0)
      return answer(DOVRIK_ERR_TOOL_SCHEMA,
                    "invalid match_mode '%s': must be exact/fuzzy/regex/line_anchor",
                    dovrik_json_str(name, ""));
    if (const int rc = resolve("edit_file", "file_path", dovrik_tools_path_check_write, path))
      return rc;
    // The key is looked up apart from its text, so that a missing old_string and an empty one get
    // different answers.
    if (!dovrik_json_object_get(args, "old_string"))
      return answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'old_string'");
    return from.empty() ? answer(DOVRIK_ERR_TOOL_SCHEMA,
                                 "'old_string' must not be empty; write_file makes or fills a file")
                        : 0;
  }

  int check_file() { return dovrik_edit_check_file(*this, "edit_file", path, &warning); }

  // Words the answer for a text that isn't there. A regex has no nearest miss to show, so it gets
  // a plain answer, with the pattern shortened to fit 64 bytes for the progress lines; the other
  // modes show what came closest.
  int not_found(const draft_t& draft) const {
    if (mode == DOVRIK_MATCH_REGEX) {
      char shown[64];
      dovrik_tools_diag_preview(shown, from.data(), from.size());
      dovrik_tools_progress_printf(ctx, "edit_file (regex): pattern not found in %s", path);
      dovrik_tools_progress_printf(ctx, "  pattern: %s", shown);
      return answer(-1, "edit_file (regex): pattern not found in %s", path);
    }
    dovrik_match_location_t location;
    dovrik_match_location_parse(args, &location);
    // A line range or marker decides the label before the mode does: a fuzzy edit with line_start
    // 10 is labelled "edit_file (location)". nth_occurrence alone does not count as a place.
    const bool placed = location.line_start > 0 || location.line_end > 0 || location.after_marker ||
                        location.before_marker;
    const char* label = placed                       ? "edit_file (location)"
                        : mode == DOVRIK_MATCH_FUZZY ? "edit_file (fuzzy)"
                                                     : "edit_file";
    // Passed through "%s" because the message may quote file text, where a percent sign would be
    // read as a format.
    return answer(-1, "%s", draft.nearest_miss(ctx, arena, label, path, args));
  }

  // Ends an edit that found its text in one of three ways: a preview shows the change, a real call
  // writes the file, and a dry run answers with a diff. The order matters, as a preview must
  // return before the write.
  int conclude(const draft_t& draft) const {
    const std::string_view edited = draft.text();
    const int count = draft.replacements;
    if (previews)
      return dovrik_edit_show_change(ctx, path, edited) ? 0 : fail("the diff can't be shown");
    if (!dry_run()) {
      // draft.seen tells the state the draft was made from, so a file changed since then is not
      // overwritten. The code is handed back as it is, because run looks for DOVRIK_FILE_CHANGED
      // to try again.
      const int rc = dovrik_tools_replace_file(path, edited, &draft.seen, arena, ctx, out_text);
      return rc ? rc : answer(0, "replaced %d occurrence(s) in %s", count, path);
    }
    // Happens when old_string and new_string are the same, for example: the text is found and
    // counted, but there is no diff to show.
    if (edited == draft.original.view())
      return answer(0,
                    "%s[dry_run] edit_file %s: %d occurrence(s) found but resulting content is "
                    "identical to the original",
                    warning, path, count);
    // Holds the diff, and so has to live until answer has formatted it into the result.
    const dovrik_arena_scope_t scratch;
    return answer(0, "%s[dry_run] edit_file %s: would replace %d occurrence(s); diff follows.\n%s",
                  warning, path, count, dovrik_tools_preview_change(path, edited, scratch));
  }
};

int dovrik_tool_edit_file(const dovrik_pack_call_t& call) {
  return edit_t{call}.run();
}

// The arguments and the file's state are checked first; the rehearsal of the whole handler runs
// only if nothing forbids the edit.
int precheck_edit(const dovrik_pack_call_t& call) {
  const int rc = edit_t{call}.precheck();
  return rc ? rc : dovrik_pack_rehearse<dovrik_tool_edit_file>(call);
}

// The habits of an existing file that new content takes over.
struct file_style_t {
  bool mark = false;  // starts with a byte order mark
  bool crlf = false;  // most lines end in CR LF

  // Judges by the first 4096 bytes at most. A file that is missing or can't be opened leaves both
  // flags false, so the new content is written as given.
  explicit file_style_t(const char* path) {
    const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
    if (!file) return;
    char sample[4096];
    const std::string_view text(sample, fread(sample, 1, sizeof sample, file.get()));
    mark = text.starts_with(DOVRIK_UTF8_MARK);
    int pairs = 0, bare = 0;
    // A CR LF pair moves i past its LF, which would otherwise count as bare too. "a\r\nb\r\nc\nd"
    // gives 2 pairs and 1 bare, so CR LF wins; a tie stays with LF. The last byte is not examined,
    // as a pair needs two.
    for (size_t i = 0; i + 1 < text.size(); i++) {
      if (text[i] == '\n') bare++;
      if (text[i] == '\r' && text[i + 1] == '\n') pairs++, i++;
    }
    crlf = pairs > bare;
  }
};

// What the answer says when the model was not shown all of the text that the call replaces: "" when
// it was, or when nothing is lost. `old` is the file as it stands.
const char* lost_text(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* path,
                      const struct stat& old, std::string_view content) {
  // The modification time is part of the question: a file read once but changed since then counts
  // as not shown.
  if (!ctx || old.st_size == 0 ||
      dovrik_read_paths_check(ctx->read_paths, path, dovrik_clock_ns(old.st_mtim), nullptr) == 0)
    return "";
  const char* diff = dovrik_edit_lost_diff(ctx, arena, path, old, content);
  if (!*diff) return "";
  // If the arena has no room the note is dropped and "" is returned, so the caller can always
  // print the result with "%s".
  return dovrik_arena_sprintf(
             arena,
             "\nread_file had not shown you all of the file as it stood, and this call "
             "replaced it. Put back what should stay. From what stood there to what "
             "stands there now:\n%s",
             diff)
             ?: "";
}

// Why the content must not take the place of what the file holds, or NULL.
const char* lost_bytes(const dovrik_pack_call_t& call, const char* path, std::string_view content) {
  // 4 MiB. A larger file fails to load and, like a binary, missing or forbidden one, raises no
  // objection.
  constexpr size_t max_looked_through = 4 << 20;
  dovrik_buffer_t old;
  struct stat seen;
  // Where reading is asked about, the user may have allowed it.
  const bool was_read = call.ctx && call.ctx->read_paths &&
                        dovrik_read_paths_check(call.ctx->read_paths, path, 0, nullptr) != -1;
  // Either ground is enough to look at the old bytes: an earlier read on record, for which any
  // result but -1 counts, or a permission that holds now.
  if ((!was_read && !dovrik_tools_perm_may_read(call.ctx, call.str("file_path"), nullptr)) ||
      dovrik_tools_load_file(path, max_looked_through, &old, &seen) != 0 ||
      dovrik_tools_looks_binary(reinterpret_cast<const unsigned char*>(old.view().data()),
                                old.size()))
    return nullptr;
  return dovrik_match_lost_bytes(old.view(), content);
}

// Refusals come first, then the content is fitted to the old file's style, and a dry run ends
// there. Only after that are folders made and the file replaced, so a refused call leaves no new
// folders behind.
int dovrik_tool_write_file(const dovrik_pack_call_t& call) {
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("write_file", "file_path", dovrik_tools_path_check_write, path))
    return rc;
  std::string_view content = dovrik_pack_text(call.args, "content");
  if (content.size() > max_content)
    return call.answer(-1, "content too large: %zu bytes (limit %zu)", content.size(), max_content);

  const dovrik_tools_file_hold_t hold(call.ctx, path);
  if (!hold) return call.answer(-1, "write_file %s: failed to acquire lock", path);
  struct stat status;
  // lstat looks at the path itself, so a link standing there is refused as not a regular file
  // instead of being followed.
  const bool exists = lstat(path, &status) == 0;
  if (exists && !S_ISREG(status.st_mode))
    return call.answer(-1, "%s: %s", path,
                       S_ISDIR(status.st_mode) ? strerror(EISDIR) : "not a regular file");
  if (const char* why = lost_bytes(call, path, content))
    return call.answer(-1, "%s: %s", path, why);
  const file_style_t style(path);
  // Remembered for the final count as well: the mark is added here and not by the caller, so its
  // bytes are taken off again. "a\nb\n" written to a CR LF file with a mark puts 9 bytes on disk
  // and reports 6.
  const bool adds_mark = style.mark && !content.starts_with(DOVRIK_UTF8_MARK);
  dovrik_buffer_t adapted;
  if (style.mark || style.crlf) {
    if (adds_mark) adapted.append(DOVRIK_UTF8_MARK);
    if (style.crlf)
      dovrik_match_append_crlf(&adapted, content);
    else
      adapted.append(content);
    if (adapted.failed()) return call.answer(-1, "out of memory during CRLF conversion");
    // From here content points into adapted, which therefore has to live as long as the function.
    content = adapted.view();
  }

  if (call.dry_run()) {
    if (!exists)
      return call.answer(0, "[dry_run] write_file %s: would create new file (%zu bytes)", path,
                         content.size());
    // A diff would reveal the old text, so without the right to read only the fact of the
    // replacement is told.
    if (!dovrik_tools_perm_may_read(call.ctx, call.str("file_path"), nullptr))
      return call.answer(
          0, "[dry_run] write_file %s: would replace existing, which may not be read", path);
    const dovrik_arena_scope_t scratch;
    const char* diff = dovrik_tools_preview_change(path, content, scratch);
    if (!*diff)
      return call.answer(0, "[dry_run] write_file %s: no changes (content identical)", path);
    return call.answer(
        0, "[dry_run] write_file %s: would replace existing (%lld bytes); diff follows.\n%s", path,
        static_cast<long long>(status.st_size), diff);
  }
  // Must run before the file is replaced, since the diff starts from what still stands there.
  const char* lost = exists ? lost_text(call.ctx, call.arena, path, status, content) : "";
  // A path stays relative when the working directory was deleted.
  const char* slash = strrchr(path, '/');
  // "/p/new/a.txt" gives "/p/new". With no slash, or with the only one at the start, the folder is
  // empty and nothing needs to be made.
  const std::string folder(path, slash ? slash - path : 0);
  if (!folder.empty() && dovrik_linkless_mkdir(folder.c_str(), 0755, true) != 0)
    return call.answer(-1, "%s: %s", folder.c_str(), strerror(errno));
  // No earlier state is passed, unlike in edit_t::conclude: the content is not derived from the
  // old text, so there is no draft to make again.
  if (dovrik_tools_replace_file(path, content, nullptr, call.arena, call.ctx, call.out_text) != 0)
    return -1;
  // Who wrote the whole file knows it, and may edit it without reading it first.
  if (call.ctx && stat(path, &status) == 0)
    dovrik_read_paths_record(call.ctx->read_paths, path, dovrik_clock_ns(status.st_mtim));
  return call.answer(0, "wrote %zu bytes to %s%s",
                     content.size() - (adds_mark ? DOVRIK_UTF8_MARK.size() : 0), path, lost);
}

int dovrik_tool_edit_file_preview(const dovrik_json_t* args, dovrik_arena_t* arena,
                                  dovrik_tool_ctx_t* ctx) {
  // Takes the answer that would otherwise be the tool's result, so that it can be shown as
  // progress. The preview returns 0 even then, and the real call reports the error itself.
  char* trouble = nullptr;
  if (edit_t{{args, arena, ctx, &trouble}}.preview() != 0 && trouble)
    dovrik_tools_progress_printf(ctx, "⚠ %s", trouble);
  return 0;
}

int dovrik_tool_write_file_preview(const dovrik_json_t* args, dovrik_arena_t*,
                                   dovrik_tool_ctx_t* ctx) {
  const std::string_view content = dovrik_pack_text(args, "content");
  char path[DOVRIK_PATH_CAP];
  // A path that can't be normalised shows nothing; the handler answers for it.
  if (dovrik_tools_path_normalize(dovrik_tools_arg_str(args, "file_path"), path) != 0) return 0;
  if (access(path, F_OK) == 0)
    dovrik_edit_show_change(ctx, path, content);
  else
    dovrik_pack_show_head(ctx, content);
  return 0;
}

// Each tool is entered by three ways that share their checks: precheck tries the call out, preview
// shows the user the change, and handler carries it out. edit_file declares its path as read and
// written, write_file as written only.
constexpr dovrik_tool_def_t edit_tools[] = {
    {
        .name = "write_file",
        .description =
            "Create or overwrite a file with the given content, creating parent directories as "
            "needed. Prefer edit_file for modifying existing files.  Related: edit_file (small "
            "string replace){multi_edit:, multi_edit (N edits atomic on one file)}"
            "{apply_context_patch:, apply_context_patch (multi-file V4A diff)}.  Anti-pattern: "
            "rewriting an existing large file to change a few lines — use edit_file{multi_edit: or "
            "multi_edit} so the diff stays small and the unchanged content is not re-serialised "
            "through the model.",
        .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","description":"Absolute path to write. Uses the same file_path parameter as read_file / edit_file / multi_edit for consistency."},
"content":{"type":"string","description":"Content to write. Overwrites the entire file — prefer edit_file or multi_edit for small changes to existing files (they show diffs and preserve unchanged content)."},
"dry_run":{"type":"boolean","description":"If true, return the diff (or new-file preview) without touching the filesystem."}
},"required":["file_path","content"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_write_file>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_ESSENTIAL,
        .brief =
            {"Create a file, or replace all that is in it. Change parts of a file with edit_file.",
             "file_path content"},
        .check_permission = dovrik_tool_write_check,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_write_file>>,
        .preview = dovrik_tool_write_file_preview,
        .permission_group = "edit",
        .touches = {.writes = "file_path"},
    },
    {
        .name = "edit_file",
        .description =
            "Replace a string in a file. By default old_string must appear exactly once.  Supports "
            "match_mode (exact/fuzzy/regex/line_anchor), match_options (case_sensitive, "
            "ignore_whitespace, ignore_indent, normalize_unicode, normalize_crlf, "
            "normalize_escape, fuzzy_threshold, regex_flags), and location (line_start/line_end, "
            "after_marker/before_marker, nth_occurrence).  Related: write_file (overwrite)"
            "{multi_edit:, multi_edit (batch on one file)}{apply_context_patch:, "
            "apply_context_patch (V4A multi-file)}{json_patch:, json_patch (RFC 6902 for JSON)}.  "
            "Anti-pattern: passing a one-line snippet that appears multiple times "
            "in the file — grep with search_files first to confirm uniqueness, widen old_string "
            "with surrounding context, pass replace_all=true, or set location.nth_occurrence to "
            "target a specific match.",
        .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","description":"Absolute path to the file. Must be read in this session before real edits; dry_run may preview with a warning."},
"old_string":{"type":"string","description":"Exact literal text to replace. Must appear exactly once unless replace_all=true, match_mode is not 'exact', or location.nth_occurrence is set. Read the file first to get the exact text."},
"new_string":{"type":"string","description":"Replacement string, inserted as it stands in every match_mode (no \\1 or &)"},
"match_mode":{"type":"string","enum":["exact","fuzzy","regex","line_anchor"],"default":"exact","description":"Match strategy: exact (strstr for precise replacements), fuzzy (Levenshtein distance for typo tolerance, use 85-90% threshold), regex (POSIX ERE for pattern matching), line_anchor (line numbers and marker strings for location-based edits)"},
)json" DOVRIK_EDIT_MATCH_SCHEMA R"json(,
"replace_all":{"type":"boolean","description":"Replace all occurrences (default false)"},
"dry_run":{"type":"boolean","description":"If true, return the diff without touching the file."}
},"required":["file_path","old_string","new_string"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_edit_file>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_ESSENTIAL,
        .brief = {"Replace a text in a file that was read. old_string must be exactly what stands "
                  "there, white space included, line numbers not, and must occur once: else give "
                  "more of the lines around it, or set replace_all.",
                  "file_path old_string new_string replace_all"},
        .check_permission = dovrik_tool_write_check,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<precheck_edit>,
        .preview = dovrik_tool_edit_file_preview,
        .permission_group = "edit",
        .touches = {.reads = "file_path", .writes = "file_path"},
    },
};

}  // namespace

// Registers the two tools above and then multi_edit, and returns the sum of both counts. A
// negative result from either is returned in its place; if the second fails, the first two tools
// stay registered.
int dovrik_tools_register_edit() {
  const int count = dovrik_tools_register_all(edit_tools, std::size(edit_tools));
  if (count < 0) return count;
  const int more = dovrik_tools_register_multi_edit();
  return more < 0 ? more : count + more;
}
