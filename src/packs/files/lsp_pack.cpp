// The tools that ask language servers; those that change files are in lsp_edit_pack.cpp.
#include "packs/files/lsp_pack.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/arena.h"
#include "servers/lsp/lsp_queries.h"
#include "servers/lsp/lsp_servers.h"
#include "servers/rpc_message.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_advice.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_lsp_tool_call_t;
using answer_t = dovrik_lsp_answer_t;

// Turns rc and the answer into the tool's result. On failure the text is dropped and the error
// goes out in its place, so callers may go on adding notes to answer.text after a failed request
// without a check of their own.
int conclude(const call_t& call, int rc, const answer_t& answer) {
  if (rc != 0) return call.answer(-1, "%s failed (rc=%d): %s", call.tool, rc, answer.error.c_str());
  // An incomplete answer still counts as a success. The warning goes ahead of the text, so that it
  // is read before a list that may lack rows.
  const char* warning = answer.incomplete
                            ? "[Incomplete, maybe: the server may still be reading the project.]\n"
                            : "";
  return call.answer(0, "%s%s", warning, answer.text.c_str());
}

// Who has copied a line number of another tool must see whose answer this is.
void name_the_symbol(const call_t& call, answer_t* answer) {
  // The note needs a line of its own, but an empty answer gets no blank line before it: "int x"
  // gains a newline, while "" and "int x\n" stay as they are.
  answer->text += answer->text.ends_with('\n') || answer->text.empty() ? "" : "\n";
  // An empty name means that the answer found no symbol at the place, and dovrik_lsp_no_name
  // supplies the sentence instead. Either way the text now ends with a newline and isn't empty,
  // which suits note_gap.
  answer->text += "[" +
                  (answer->name.empty() ? dovrik_lsp_no_name(call.place)
                                        : dovrik_lsp_symbol_place(call.place, answer->name)) +
                  ".]\n";
}

// Call this after the text has been filled. On an empty text it would put a newline first and so
// begin the answer with a blank line.
void note_gap(const call_t& call, answer_t* answer) {
  if (!answer->gap) return;
  // The part in braces names another tool. It is markup for dovrik_tools_advice, as in the
  // description of lsp_code_actions below, so this string must not be appended to the answer
  // directly.
  const std::string text =
      "[" + std::string(answer->gap) +
      ": there may be more{search_files:, which search_files finds by its text}.]\n";
  const char* note = dovrik_tools_advice(call.ctx, call.arena, text.c_str());
  // The advice may be null, and a std::string made from a null pointer is undefined behaviour,
  // hence the fallback to "".
  answer->text += (answer->text.ends_with('\n') ? "" : "\n") + std::string(note ?: "");
}

// The shared path of the tools that take just a position: locate, ask, add the notes, conclude.
// The call is taken by value because locate writes the path and the place into it.
int ask_at(call_t call, int (*ask)(const dovrik_lsp_place_t&, answer_t*)) {
  if (const int rc = call.locate(dovrik_tools_path_check_proc)) return rc;
  answer_t answer;
  const int rc = ask(call.place, &answer);
  // The notes are added even when rc is an error, since conclude then ignores the text. The symbol
  // comes first and the gap second; the test of lsp_references expects this order.
  name_the_symbol(call, &answer);
  note_gap(call, &answer);
  return conclude(call, rc, answer);
}

// Keeps the first `cap` rows. The marker that says so, or "" when there were no more.
std::string cut_rows(const call_t& call, int cap, const char* hint, std::string* rows) {
  // `end` is the offset just past the last row kept. With "a\nb\nc\n" and a cap of 2 it goes 0, 2,
  // 4, and as 4 is less than 6, the rows become "a\nb\n". With a cap of 3 it reaches 6 and nothing
  // is cut. Each row must end with a newline, because that is what the step looks for.
  size_t end = 0;
  for (int i = 0; i < cap && end < rows->size(); i++) end = rows->find('\n', end) + 1;
  if (end >= rows->size()) return "";
  rows->resize(end);
  return dovrik_tools_truncation_marker(call.arena, "results", size_t(cap), 0, hint) ?: "";
}

// Concludes a list that the argument "max_results" limits.
int conclude_list(const call_t& call, int rc, answer_t& answer, const char* hint,
                  const char* none) {
  // The 200 here is also stated as the default in the schemas of lsp_document_symbols and
  // lsp_code_actions; change them together.
  const int cap = dovrik_tools_arg_int(call.args, "max_results", 200);
  // The rows still end with a newline after the cut, so the marker starts a line of its own.
  if (const std::string marker = cut_rows(call, cap, hint, &answer.text); !marker.empty())
    answer.text += marker + "\n";
  // `none` may be null, as it comes from an arena allocation in the callers; the answer then stays
  // empty. This test follows the marker, so a list that was cut is not reported as having no
  // entries.
  if (answer.text.empty() && none) answer.text = none;
  return conclude(call, rc, answer);
}

int dovrik_tool_lsp_diagnostics(const dovrik_pack_call_t& given) {
  call_t call = {given, "lsp_diagnostics"};
  // locate also reads a line and a character, which this tool's schema doesn't have. They fall
  // back to 0 and aren't used; the path and its permission check are what counts here.
  if (const int rc = call.locate(dovrik_tools_path_check_proc)) return rc;
  answer_t answer;
  // The answer is filled while the arguments are evaluated, and conclude takes it by reference, so
  // it sees the finished text whatever the order of evaluation.
  return conclude(call, dovrik_lsp_diagnostics(call.path, call.str("severity"), &answer), answer);
}

// Checks the whole list before the first request. One refused path ends the call with that path's
// result, and no server has been asked about the others by then.
int dovrik_tool_lsp_workspace_diagnostics(const dovrik_pack_call_t& given) {
  call_t call = {given, "lsp_workspace_diagnostics"};
  std::vector<std::string> paths;
  for (const dovrik_json_t& item : dovrik_pack_items(call.args, "paths")) {
    // An item that isn't a string reads as "" and is skipped like an empty one: ["", "a.c"] asks
    // about one file.
    const char* written = dovrik_json_str(&item, "");
    if (!*written) continue;
    // call.path serves as the buffer for each item in turn, so it holds the last path resolved and
    // not the list.
    if (const int rc =
            call.resolve(call.tool, "paths", dovrik_tools_path_check_proc, call.path, written))
      return rc;
    // Makes a std::string copy, which has to happen before the next round overwrites the buffer.
    paths.emplace_back(call.path);
  }
  // Reached for a missing or empty array, but also for one whose items were all skipped above.
  if (paths.empty()) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "'paths' is empty");
  answer_t answer;
  const int rc = dovrik_lsp_workspace_diagnostics(
      paths, call.str("severity"), dovrik_tools_arg_int(call.args, "max_lines", 500), &answer);
  return conclude(call, rc, answer);
}

int dovrik_tool_lsp_hover(const dovrik_pack_call_t& call) {
  return ask_at({call, "lsp_hover"}, dovrik_lsp_hover);
}

int dovrik_tool_lsp_definition(const dovrik_pack_call_t& call) {
  return ask_at({call, "lsp_definition"}, dovrik_lsp_definition);
}

int dovrik_tool_lsp_references(const dovrik_pack_call_t& call) {
  return ask_at({call, "lsp_references"}, dovrik_lsp_references);
}

int dovrik_tool_lsp_implementation(const dovrik_pack_call_t& call) {
  return ask_at({call, "lsp_implementation"}, dovrik_lsp_implementation);
}

int dovrik_tool_lsp_type_definition(const dovrik_pack_call_t& call) {
  return ask_at({call, "lsp_type_definition"}, dovrik_lsp_type_definition);
}

// Has no path to locate, so nothing is checked before the request. Permission is applied to the
// rows that come back instead.
int dovrik_tool_lsp_workspace_symbol(const dovrik_pack_call_t& given) {
  const call_t call = {given, "lsp_workspace_symbol"};
  const std::string query = call.str("query");
  if (query.empty()) return call.missing("query");
  answer_t answer;
  // Failure returns at once, since the code below would build a heading and a "no matches" text
  // from an answer that never came.
  if (const int rc = dovrik_lsp_workspace_symbol(query.c_str(), &answer))
    return call.answer(-1, "lsp_workspace_symbol: request failed (rc=%d): %s", rc,
                       answer.error.c_str());
  // Filtering must come before the cut. Otherwise rows of unreadable files would use up
  // max_results, and the row count would give away that they exist.
  std::string rows = dovrik_lsp_readable_rows(call.ctx, answer.text);
  const int cap = dovrik_tools_arg_int(call.args, "max_results", 100);
  const std::string marker = cut_rows(call, cap, "raise max_results or narrow the query", &rows);
  // The count is taken after the cut, so it gives the rows shown, not those found: three readable
  // rows with max_results 1 give "rows=1". The last row keeps its newline, so the "\n" before the
  // marker leaves a blank line between them.
  answer.text = rows.empty()
                    ? "lsp_workspace_symbol: (no matches for query=" + query + ")"
                    : "[lsp_workspace_symbol] query=" + query +
                          " rows=" + std::to_string(std::count(rows.begin(), rows.end(), '\n')) +
                          "\n" + rows + (marker.empty() ? "" : "\n") + marker;
  // The text holds a heading or the "no matches" line by now, so it isn't empty. The rc passed on
  // below is 0 because a failure has already returned.
  note_gap(call, &answer);
  return conclude(call, 0, answer);
}

int dovrik_tool_lsp_document_symbols(const dovrik_pack_call_t& given) {
  call_t call = {given, "lsp_document_symbols"};
  if (const int rc = call.locate(dovrik_tools_path_check_proc)) return rc;
  answer_t answer;
  const int rc = dovrik_lsp_document_symbols(call.path, &answer);
  // The rows aren't filtered by permission as in lsp_workspace_symbol, because locate has already
  // checked the one file asked about. The text for an empty list is formatted in advance, whether
  // or not it is needed.
  return conclude_list(
      call, rc, answer, "raise max_results or narrow scope to a different file",
      dovrik_arena_sprintf(call.arena, "lsp_document_symbols: (no symbols in %s)", call.path));
}

int dovrik_tool_lsp_code_actions(const dovrik_pack_call_t& given) {
  call_t call = {given, "lsp_code_actions"};
  if (const int rc = call.locate(dovrik_tools_path_check_proc)) return rc;
  answer_t answer;
  // The place carries the end of the range too. Without end_line the request is for the single
  // point at line and character.
  const int rc = dovrik_lsp_code_actions(call.place, &answer);
  return conclude_list(
      call, rc, answer, "raise max_results or narrow the range",
      dovrik_arena_sprintf(call.arena, "lsp_code_actions: (no actions at %s:%d:%d)", call.path,
                           call.place.line, call.place.character));
}

int dovrik_tool_lsp_call_hierarchy(const dovrik_pack_call_t& given) {
  call_t call = {given, "lsp_call_hierarchy"};
  if (const int rc = call.locate(dovrik_tools_path_check_proc)) return rc;
  // Only the exact word "incoming" selects callers. A missing direction or another word means
  // outgoing, in keeping with the default in the schema.
  const bool incoming = strcmp(call.str("direction"), "incoming") == 0;
  answer_t answer;
  const int rc = dovrik_lsp_call_hierarchy(call.place, incoming, &answer);
  // The calls may lie in other files than the one that locate checked, so their rows go through
  // the permission filter.
  answer.text = dovrik_lsp_readable_rows(call.ctx, answer.text);
  // Also reached when the filter has dropped all the rows. The line and character are printed as
  // given, counted from 0, while the note added next counts lines from 1.
  if (answer.text.empty())
    answer.text = dovrik_arena_sprintf(call.arena, "lsp_call_hierarchy: (no %s calls at %s:%d:%d)",
                                       incoming ? "incoming" : "outgoing", call.path,
                                       call.place.line, call.place.character)
                      ?: "";
  name_the_symbol(call, &answer);
  note_gap(call, &answer);
  return conclude(call, rc, answer);
}

// Shared by the five tools that go through ask_at. It has no end_line or end_character and forbids
// additional members, so locate falls back to its defaults for both.
constexpr const char* position_schema =
    R"json({"type":"object","properties":{
"path":{"type":"string"},
"line":{"type":"integer","minimum":0,"description":"0-based line."},
"character":{"type":"integer","minimum":0,"description":"0-based UTF-8 column."}
},"required":["path","line","character"],"additionalProperties":false})json";

// What the tools that only ask have in common.
constexpr dovrik_tool_def_t asking(dovrik_tool_def_t tool) {
  // These assignments come after the entry's own initializers and so override them. Only a tool
  // that changes nothing may be wrapped in this: it is marked as read-only and fit to run
  // alongside others.
  tool.state = FS_READ;
  tool.place = DOVRIK_PLACE_SERVED;
  tool.is_of_use = dovrik_lsp_is_of_use;
  tool.concurrency_safe = tool.is_read_only = true;
  tool.permission_group = "read";
  return tool;
}

// The table below refers to these entries by index, so a new one belongs at the end; one put in
// between would shift the others. A tool whose arguments name files says which one in .touches;
// lsp_workspace_symbol takes no path and has none.
constexpr dovrik_tool_def_t reading_tools[] = {
    asking({
        .name = "lsp_diagnostics",
        .description = "List compile diagnostics (errors/warnings/hints) for a source file via "
                       "clangd. Read-only; safe in Plan mode.",
        .parameters_schema =
            R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute path to a source file."},
"severity":{"type":"string","enum":["error","warning","hint","all"],"description":"Filter; default 'all'."}
},"required":["path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_diagnostics>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_workspace_diagnostics",
        .description =
            "Aggregate compile diagnostics across a list of source files (up to 50). Each path is "
            "fed through the per-file pipeline and the reports are stitched under '=== <path> ===' "
            "headers; clean files are silently omitted. Output is capped at max_lines (default "
            "500) with a truncation marker on overflow. Read-only; safe in Plan mode.",
        .parameters_schema =
            R"json({"type":"object","properties":{
"paths":{"type":"array","items":{"type":"string"},"minItems":1,"maxItems":50,"description":"List of absolute source-file paths (1..50). Each is fed through the per-file diagnostics pipeline and the reports are stitched under '=== <path> ===' headers. Files with zero diagnostics are silently omitted."},
"severity":{"type":"string","enum":["error","warning","hint","all"],"description":"Filter applied to every file; default 'all'."},
"max_lines":{"type":"integer","minimum":0,"description":"Cap on aggregate output lines (default 500). When reached, the report is truncated with a [dovrik-truncated:] marker."}
},"required":["paths"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_workspace_diagnostics>,
        .touches = {.reads = "paths"},
    }),
    asking({
        .name = "lsp_hover",
        .description = "Return the type signature / docstring at (line, character) via clangd. "
                       "0-based UTF-8 offsets. Read-only.",
        .parameters_schema = position_schema,
        .handler = dovrik_pack_handler<dovrik_tool_lsp_hover>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_definition",
        .description = "Return the definition location of the symbol at (line, character). Each "
                       "match: '<path>:<line>:<col>'. Read-only.",
        .parameters_schema = position_schema,
        .handler = dovrik_pack_handler<dovrik_tool_lsp_definition>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_references",
        .description = "Return reference locations for the symbol at (line, character), including "
                       "the declaration. Read-only.",
        .parameters_schema = position_schema,
        .handler = dovrik_pack_handler<dovrik_tool_lsp_references>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_implementation",
        .description = "Return implementation locations for the symbol at (line, character) — the "
                       "concrete implementations of an interface / abstract / virtual method.  In "
                       "C this typically equals lsp_definition; in C++ / Rust / Go it walks "
                       "polymorphic / trait / interface boundaries.  Read-only.",
        .parameters_schema = position_schema,
        .handler = dovrik_pack_handler<dovrik_tool_lsp_implementation>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_type_definition",
        .description =
            "Return the type-definition location for the symbol at (line, character) — for an "
            "expression / variable, the file:line of the declared type (struct / class / typedef). "
            " Distinct from lsp_definition which jumps to the symbol's own declaration. Read-only.",
        .parameters_schema = position_schema,
        .handler = dovrik_pack_handler<dovrik_tool_lsp_type_definition>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_workspace_symbol",
        .description =
            "Search clangd's workspace symbol index by name (substring / fuzzy). Returns "
            "TAB-separated rows: <abs_path>\\t<line>\\t<col>\\t<kind>\\t<name>. Use this to find a "
            "function/class/struct definition when you know the name but not the file. Same source "
            "as the LSP-side data that repository_map prepends — but exposed directly so the model "
            "can query by name without rebuilding the whole map.",
        .parameters_schema =
            R"json({"type":"object","properties":{
"query":{"type":"string","description":"Substring to match symbol names. clangd does its own fuzzy matching; queries shorter than 3 chars often return zero results."},
"max_results":{"type":"integer","minimum":1,"maximum":500,"description":"Cap the row count (default 100). Excess rows are dropped from the tail."}
},"required":["query"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_workspace_symbol>,
    }),
    asking({
        .name = "lsp_document_symbols",
        .description =
            "Enumerate symbols defined in a source file via clangd (textDocument/documentSymbol).  "
            "Output is TAB-separated rows: <abs_path>\\t<line>\\t<col>\\t<kind>\\t<name>.  Same "
            "format as lsp_workspace_symbol but scoped to one file — use this to map the structure "
            "of a file before reading it line-by-line, or to find the line of a known symbol "
            "within a known file.  Read-only.",
        .parameters_schema =
            R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute path to a source file clangd can serve."},
"max_results":{"type":"integer","minimum":1,"maximum":2000,"description":"Cap on row count (default 200).  Excess rows are dropped from the tail and a truncate marker is emitted so the agent can decide whether to raise the cap or refine its query.  Guards against context blowup on auto-generated headers with thousands of symbols."}
},"required":["path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_document_symbols>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_code_actions",
        .description =
            "List code actions (quick-fixes, refactors, source actions) available for a range via "
            "clangd (textDocument/codeAction).  Output is one row per action: <kind>\\t<title>.  "
            "Empty kind means the server did not tag the action.  READ-ONLY — this tool only "
            "lists; it does not apply any action.{lsp_apply_code_action:  After picking an action, "
            "hand its title to lsp_apply_code_action.}",
        .parameters_schema =
            R"json({"type":"object","properties":{)json" DOVRIK_LSP_RANGE_SCHEMA R"json(,
"max_results":{"type":"integer","minimum":1,"maximum":2000,"description":"Cap on row count (default 200).  Excess rows are dropped from the tail and a truncate marker is emitted.  Mirrors the lsp_document_symbols / lsp_workspace_symbol pagination contract so a single regex grep handles all three."}
},"required":["path","line","character"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_code_actions>,
        .touches = {.reads = "path"},
    }),
    asking({
        .name = "lsp_call_hierarchy",
        .description = "Resolve incoming or outgoing calls at (line, character) via the LSP call "
                       "hierarchy protocol (prepareCallHierarchy + incomingCalls / outgoingCalls). "
                       " direction='incoming' answers 'who calls this symbol?'; 'outgoing' answers "
                       "'what does this symbol call?'.  Output is TAB-separated rows: "
                       "<path>\\t<line>\\t<col>\\t<kind>\\t<name> — same format as "
                       "lsp_workspace_symbol / lsp_document_symbols so one regex greps all three.  "
                       "More efficient than lsp_references when traversing a call graph (direct "
                       "answers vs. text matches anywhere the name appears).  Read-only.",
        .parameters_schema =
            R"json({"type":"object","properties":{
"path":{"type":"string"},
"line":{"type":"integer","minimum":0,"description":"0-based line of the symbol to anchor on."},
"character":{"type":"integer","minimum":0,"description":"0-based UTF-8 column."},
"direction":{"type":"string","enum":["incoming","outgoing"],"default":"outgoing","description":"'incoming' = who calls the symbol at the cursor.  'outgoing' = what the symbol calls.  Default 'outgoing'."}
},"required":["path","line","character"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_lsp_call_hierarchy>,
        .touches = {.reads = "path"},
    }),
};

// The tools in the order in which they are registered and listed, with the three defined in the
// edit pack among them. An entry of reading_tools that is missing here isn't registered at all.
constexpr const dovrik_tool_def_t* tools[] = {
    &reading_tools[0],       &reading_tools[1],
    &reading_tools[2],       &reading_tools[3],
    &reading_tools[4],       &reading_tools[5],
    &reading_tools[6],       &dovrik_lsp_format_tool,
    &dovrik_lsp_rename_tool, &reading_tools[7],
    &reading_tools[8],       &reading_tools[9],
    &reading_tools[10],      &dovrik_lsp_apply_code_action_tool};

}  // namespace

int dovrik_lsp_tool_call_t::locate(dovrik_tools_path_check_fn* check) {
  // A nonzero value is already the tool's finished result, so callers return it unchanged. The
  // place is left as it was.
  if (const int rc = resolve(tool, "path", check, path)) return rc;
  const int character = dovrik_tools_arg_int(args, "character", 0);
  place = {path, dovrik_tools_arg_int(args, "line", 0), character,
           dovrik_tools_arg_int(args, "end_line", -1),
           dovrik_tools_arg_int(args, "end_character", character)};
  return 0;
}

std::string dovrik_lsp_symbol_place(const dovrik_lsp_place_t& place, const std::string& name) {
  return "'" + name + "' at " + dovrik_rpc_line(place.path, DOVRIK_PATH_CAP) + ", line " +
         std::to_string(place.line + 1) + " counted from 1";
}

// Each row begins with its path, up to the first tab. Rows are kept or dropped whole and stay in
// order.
std::string dovrik_lsp_readable_rows(const dovrik_tool_ctx_t* ctx, std::string_view rows) {
  std::string kept, path;
  for (bool readable = false; !rows.empty();) {
    // Takes the row with its newline. If the last row has none, find gives npos, the minimum
    // becomes size - 1, and the row is all that is left: "ab" gives min(npos, 1) + 1 = 2.
    const std::string_view row = rows.substr(0, std::min(rows.find('\n'), rows.size() - 1) + 1);
    rows.remove_prefix(row.size());
    // Asks about permission only where the path differs from that of the row before, so a run of
    // rows from one file costs one check. The assignment remembers the path and also supplies the
    // terminated string that a string_view can't promise.
    if (const std::string_view own = row.substr(0, row.find('\t')); own != path)
      readable = dovrik_tools_perm_may_read(ctx, (path = own).c_str(), nullptr);
    if (readable) kept += row;
  }
  return kept;
}

// All or nothing: a negative code from the registry undoes the registrations made so far.
int dovrik_lsp_tools_register() {
  for (const dovrik_tool_def_t* def : tools)
    if (const int rc = dovrik_tools_register(def); rc < 0) {
      // Stops at the entry that failed, which was never registered. If that is tools[7], the
      // entries 0 to 6 are taken out again.
      for (size_t i = 0; tools[i] != def; i++) dovrik_tools_unregister(tools[i]->name);
      return rc;
    }
  return dovrik_lsp_tools_count();
}

// The configuration is ignored; the parameter is there to fit the is_of_use callback, which
// `asking` sets to this function.
bool dovrik_lsp_is_of_use(const dovrik_api_config_t*) {
  return dovrik_lsp_serves_project();
}

int dovrik_lsp_tools_count() {
  return int(std::size(tools));
}

// A null fn is accepted and does nothing. The definitions passed on have static storage, so a
// callback may keep the pointers.
void dovrik_lsp_tools_foreach(dovrik_tool_each_fn fn, void* user) {
  for (const dovrik_tool_def_t* def : tools)
    if (fn) fn(def, user);
}
