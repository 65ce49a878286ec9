/*
 * Each question opens a file or attaches to a server through a call object, waits until that is
 * ready, sends a request and turns the JSON answer into text. The steps are chained with `?:`, so
 * the first code other than 0 skips the rest and is returned. Positions pass through in_bytes
 * before they are printed, and gain 1 because the protocol counts from 0. Questions over several
 * servers or files keep what succeeded and mark or print what failed.
 */
#include "servers/lsp/lsp_queries.h"

#include <algorithm>

#include "base/utf8.h"
#include "servers/lsp/lsp_call.h"
#include "servers/lsp/lsp_mentions.h"
#include "servers/lsp/lsp_set.h"
#include "term/foreign_text.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_lsp_call_t;
using answer_t = dovrik_lsp_answer_t;
using place_t = dovrik_lsp_place_t;

constexpr const char* no_diagnostics = "(no diagnostics)";
constexpr size_t max_field = 4096;

// `is_list` is for answers that collect places from many files: changes must reach the server
// before the wait for it to settle, or the wait would not cover them.
int begin(call_t& call, const char* path, bool is_list = false) {
  return call.open(path) ?: (is_list ? call.show_changes() : 0) ?: call.settle();
}

// ---- Diagnostics

std::string dovrik_lsp_format_diagnostics(call_t& call, std::string_view filter) {
  // Indexed by the protocol's severity, 1 to 4. Entry 0 serves items whose severity is missing or
  // out of range.
  constexpr const char* labels[] = {"info", "error", "warning", "information", "hint"};
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* all = nullptr;
  dovrik_json_parse(call.doc->diagnostics, scratch, &all);
  std::string rows;
  for (const dovrik_json_t& item : dovrik_rpc_items(all)) {
    const dovrik_json_t* start = dovrik_rpc_get(&item, "range", "start");
    const int64_t severity = dovrik_json_int(dovrik_rpc_get(&item, "severity"), 0);
    // A missing severity reads as 0, so such an item passes "warning" and "hint" but not "error".
    if (!start || (filter == "error" && severity != 1) || (filter == "warning" && severity > 2) ||
        (filter == "hint" && severity > 4))
      continue;
    const dovrik_lsp_position_t at = call.in_bytes(call.doc->path, start);
    std::string message = dovrik_text_filtered(dovrik_rpc_string(&item, "message"), false);
    message.resize(dovrik_utf8_safe_len_n(message.data(), message.size(), 8000));
    rows += labels[severity >= 0 && severity <= 4 ? severity : 0] +
            (":" + std::to_string(std::max(at.line, 0) + 1)) + ":" +
            std::to_string(std::max(at.character, 0) + 1) + ": " + message + "\n";
  }
  return rows;
}

// Running out of time is not yet a failure: rows that have come are kept, with out->incomplete set
// and 0 returned. With no rows the code is returned instead, so that silence does not pass for a
// file without faults; this includes the case where the filter removed them all.
int diagnose(call_t& call, const char* filter, std::string* rows, answer_t* out) {
  const int rc = dovrik_lsp_await_diagnostics(call.link, call.doc);
  if (rc != 0 && rc != -ETIMEDOUT) return call.finish(rc);
  *rows = dovrik_lsp_format_diagnostics(call, filter ? filter : "");
  // What came in time holds, unless another file has changed since.
  if (rc != 0 && (rows->empty() || call.doc->outdated)) {
    // `rows` may be out->text itself, where outdated rows would otherwise remain beside the error.
    rows->clear();
    return call.finish(rc);
  }
  out->incomplete |= rc != 0;
  return 0;
}

// ---- Locations

std::string dovrik_lsp_location_row(call_t& call, const dovrik_json_t* location) {
  // A location comes either as "uri" with "range" or as a link with "targetUri". For a link the
  // selection range is preferred, since it marks the name, while the target range spans the whole
  // definition.
  std::string_view uri = dovrik_rpc_string(location, "uri");
  if (uri.empty()) uri = dovrik_rpc_string(location, "targetUri");
  const dovrik_json_t* range = dovrik_rpc_get(location, "range")
                                   ?: dovrik_rpc_get(location, "targetSelectionRange")
                                   ?: dovrik_rpc_get(location, "targetRange");
  const std::string path = dovrik_lsp_real_path(uri);
  const dovrik_lsp_position_t at = call.in_bytes(path, dovrik_rpc_get(range, "start"));
  // Unlike a diagnostic, a location without a usable position is dropped. One whose URI names no
  // file still gets a row, with the URI in place of the path.
  if (uri.empty() || at.line < 0 || at.character < 0) return "";
  return dovrik_rpc_line(path.empty() ? uri : path, max_field) + ":" + std::to_string(at.line + 1) +
         ":" + std::to_string(at.character + 1) + "\n";
}

// `more` is further JSON for the request's parameters and begins with its own comma, as in
// dovrik_lsp_references.
int dovrik_lsp_locations(const place_t& place, const char* method, const char* none, answer_t* out,
                         bool is_list = false, const char* more = "") {
  call_t call(out);
  if (const int rc = begin(call, place.path, is_list) ?: call.request_at(method, place, more))
    return rc;
  if (is_list) call.note_gaps();
  // The answer may be a single location or an array of them. An array has no "uri" of its own and
  // gives no row here; its elements follow in the loop.
  out->text = dovrik_lsp_location_row(call, call.result());
  for (const dovrik_json_t& location : dovrik_rpc_items(call.result()))
    out->text += dovrik_lsp_location_row(call, &location);
  if (out->text.empty()) out->text = none;
  return 0;
}

// ---- Symbols

// For all three forms in which the protocol describes a symbol.
std::string symbol_row(call_t& call, const dovrik_json_t* symbol, const std::string& path) {
  // Workspace symbols carry their range inside "location"; document symbols and call hierarchy
  // items have it at the top, where the selection range, the name itself, goes before the full
  // extent.
  const dovrik_json_t* range = dovrik_rpc_get(symbol, "location", "range")
                                   ?: dovrik_rpc_get(symbol, "selectionRange")
                                   ?: dovrik_rpc_get(symbol, "range");
  const dovrik_json_t* start = dovrik_rpc_get(range, "start");
  // The protocol lets a workspace symbol come without a range; it then has no start and gives no
  // row.
  if (!start || path.empty() || !dovrik_rpc_is(dovrik_rpc_get(symbol, "name"), DOVRIK_JSON_STRING))
    return "";
  const dovrik_lsp_position_t at = call.in_bytes(path, start);
  return dovrik_rpc_line(path, max_field) + "\t" + std::to_string(at.line + 1) + "\t" +
         std::to_string(at.character + 1) + "\t" +
         std::to_string(dovrik_json_int(dovrik_rpc_get(symbol, "kind"), 0)) + "\t" +
         dovrik_rpc_line(dovrik_rpc_string(symbol, "name"), max_field) + "\n";
}

// Parents come before their children and the nesting is not shown. All rows take the path of the
// open document, whatever the symbols say. Below a symbol that gives no row, nothing is listed
// either.
void dovrik_lsp_symbol_rows(call_t& call, const dovrik_json_t* symbols, std::string* rows) {
  for (const dovrik_json_t& symbol : dovrik_rpc_items(symbols)) {
    const std::string row = symbol_row(call, &symbol, call.doc->path);
    *rows += row;
    if (!row.empty()) dovrik_lsp_symbol_rows(call, dovrik_rpc_get(&symbol, "children"), rows);
  }
}

struct asked_t {
  const dovrik_lsp_server_def_t* def;
  std::string source;  // a file of the project: many servers read it only once they have seen one
};

// Running servers come first, and those without any document are given a source file to open. Then
// follow the available servers that do not run yet, if the project has both a root marker and a
// source for them.
std::vector<asked_t> servers_for_symbols(bool may_start) {
  std::vector<asked_t> asked;
  std::vector<const dovrik_lsp_server_def_t*> defs;
  for (const auto& instance : dovrik_lsp_set().instances) {
    asked.push_back({instance->def, ""});
    if (instance->docs.empty()) defs.push_back(instance->def);
  }
  // With nothing running the list is empty here, and dovrik_lsp_workspace_symbol returns 0 without
  // rows.
  if (!may_start) return asked;
  const size_t running = asked.size();
  for (const dovrik_lsp_server_def_t* def : dovrik_lsp_available())
    if (std::none_of(asked.begin(), asked.end(), [def](auto& other) { return other.def == def; }))
      defs.push_back(def);
  const std::vector<std::string> sources = dovrik_lsp_sources(defs);
  for (size_t i = 0; i < defs.size(); i++) {
    // Only the entries of running servers are searched; those behind them were added by this loop.
    const auto known = std::find_if(asked.begin(), asked.begin() + ptrdiff_t(running),
                                    [&](auto& other) { return other.def == defs[i]; });
    if (known != asked.begin() + ptrdiff_t(running))
      known->source = sources[i];
    else if (!sources[i].empty() && !dovrik_lsp_find_root(*defs[i]).empty())
      asked.push_back({defs[i], sources[i]});
  }
  // No root marker was found for any server: the first with a source will do. The condition on
  // `asked` ends the loop after one.
  for (size_t i = 0; i < defs.size() && asked.empty(); i++)
    if (!sources[i].empty()) asked.push_back({defs[i], sources[i]});
  // Without this entry the caller's loop would not run, and its initial 0 would pass for an
  // answer. This way the code comes from attach.
  if (asked.empty()) asked.push_back({defs.empty() ? nullptr : defs[0], ""});
  return asked;
}

}  // namespace

int dovrik_lsp_diagnostics(const char* path, const char* filter, answer_t* out) {
  call_t call(out);
  // There is no settle as in begin, since diagnose does its own waiting.
  if (const int rc = call.open(path) ?: diagnose(call, filter, &out->text, out)) return rc;
  // Also reached when there are diagnostics but the filter has removed them all.
  if (out->text.empty()) out->text = no_diagnostics;
  return 0;
}

int dovrik_lsp_workspace_diagnostics(std::span<const std::string> paths, const char* filter,
                                     int max_lines, answer_t* out) {
  call_t call(out);
  if (paths.empty()) return call.fail(DOVRIK_ERR_LSP_PROTOCOL, "no paths");
  // With all of them open the servers work side by side, and one time limit serves all.
  std::vector<std::string> failures(paths.size());
  // Reads out->error as it is now, so it must be called before another step can replace the text.
  const auto failure = [out](int rc) {
    return "(lsp error rc=" + std::to_string(rc) + ") " + out->error + "\n";
  };
  int last_rc = 0;
  for (size_t i = 0; i < paths.size() && last_rc != -EINTR; i++)
    if ((last_rc = call.open(paths[i].c_str()))) failures[i] = failure(last_rc);
  // Gives up when interrupted or when no file could be opened. If at least one could, the failures
  // of the others become part of the text.
  if (last_rc == -EINTR || (last_rc && !std::count(failures.begin(), failures.end(), "")))
    return last_rc;
  const int64_t deadline = call.link.deadline;
  size_t lines = 0;
  for (size_t i = 0; i < paths.size(); i++) {
    // Tested between files only, so a file is never cut. With max_lines 10 and 12 rows in the
    // first file, all 12 are printed, `lines` becomes 13 with the heading, and the marker follows
    // in place of the second file.
    if (max_lines > 0 && lines >= size_t(max_lines)) {
      const dovrik_arena_scope_t scratch;
      const char* marker = dovrik_tools_truncation_marker(
          scratch, "results", lines, 0, "raise max_lines or narrow the paths list");
      out->text.append(marker ? marker : "").append("\n");
      break;
    }
    std::string rows = failures[i];
    if (rows.empty()) {
      int rc = call.open(paths[i].c_str());
      // Put back after each open, so that all files share the limit taken after the first round.
      call.link.deadline = deadline;
      if ((rc = rc ?: diagnose(call, filter, &rows, out)) == -EINTR) return rc;
      if (rc != 0) rows = failure(rc);
    }
    if (rows.empty()) continue;
    out->text += "=== " + paths[i] + " ===\n" + rows + "\n";
    lines += size_t(std::count(rows.begin(), rows.end(), '\n')) + 1;
  }
  if (out->text.empty()) out->text = no_diagnostics;
  return 0;
}

int dovrik_lsp_definition(const place_t& place, answer_t* out) {
  return dovrik_lsp_locations(place, "textDocument/definition", "(no definition)", out);
}

int dovrik_lsp_references(const place_t& place, answer_t* out) {
  // The protocol requires this context for references; the declaration itself is listed too.
  return dovrik_lsp_locations(place, "textDocument/references", "(no references)", out, true,
                              R"(,"context":{"includeDeclaration":true})");
}

int dovrik_lsp_implementation(const place_t& place, answer_t* out) {
  return dovrik_lsp_locations(place, "textDocument/implementation", "(no implementations)", out,
                              true);
}

int dovrik_lsp_type_definition(const place_t& place, answer_t* out) {
  return dovrik_lsp_locations(place, "textDocument/typeDefinition", "(no type definition)", out);
}

int dovrik_lsp_hover(const place_t& place, answer_t* out) {
  call_t call(out);
  if (const int rc = begin(call, place.path) ?: call.request_at("textDocument/hover", place))
    return rc;
  // Markup and strings with a language hold their text in "value"; a plain string is the text
  // itself. An array of strings gives nothing as a whole, and its elements are joined below.
  const auto words = [](const dovrik_json_t* node) {
    return dovrik_text_filtered(dovrik_rpc_string(dovrik_rpc_get(node, "value") ?: node), false);
  };
  const dovrik_json_t* contents = dovrik_rpc_get(call.result(), "contents");
  out->text = words(contents);
  for (const dovrik_json_t& item : dovrik_rpc_items(contents))
    if (const std::string text = words(&item); !text.empty()) out->text += text + "\n";
  if (out->text.empty()) out->text = "(no hover info)";
  return 0;
}

int dovrik_lsp_workspace_symbol(const char* query, answer_t* out, bool may_start) {
  call_t call(out);
  if (!call.has_turn()) return call.fail(-EINTR, "interrupted");
  const std::string params = R"({"query":)" + dovrik_rpc_quote(query ? query : "") + "}";
  int rc = 0;
  bool answered = false;  // not every server knows the question
  // Rows of all servers are put one after the other, and one that fails does not stop the rest;
  // only an interruption does.
  for (const auto& [def, source] : servers_for_symbols(may_start)) {
    rc = call.attach(def, source);
    if (rc == 0 && !source.empty())
      rc = call.finish(dovrik_lsp_did_open(call.link, source, &call.doc));
    rc = rc ?: (may_start ? call.show_changes() : 0) ?: call.settle();
    rc = rc ?: call.request("workspace/symbol", params);
    if (rc == -EINTR) return rc;
    if (rc == 0) call.note_gaps(100);
    // A server that answers with an error, perhaps because it does not know the method, leaves the
    // result complete. Any other failure means that symbols may be missing.
    out->incomplete |= rc != 0 && rc != DOVRIK_ERR_LSP_SERVER;
    if (rc != 0) continue;
    answered = true;
    for (const dovrik_json_t& symbol : dovrik_rpc_items(call.result()))
      out->text += symbol_row(call, &symbol,
                              dovrik_lsp_real_path(dovrik_rpc_string(&symbol, "location", "uri")));
  }
  // One answer is enough for success, even when a later server failed. With none, the code of the
  // last one is returned.
  return answered ? 0 : rc;
}

int dovrik_lsp_document_symbols(const char* path, answer_t* out) {
  call_t call(out);
  if (const int rc = begin(call, path)
                         ?: call.request("textDocument/documentSymbol",
                                         "{" + dovrik_lsp_document_member(*call.doc) + "}"))
    return rc;
  dovrik_lsp_symbol_rows(call, call.result(), &out->text);
  return 0;
}

// Takes two steps: the position is first resolved to items, then the calls of each item are asked
// for. Incoming calls can come from any file, so only they count as a list.
int dovrik_lsp_call_hierarchy(const place_t& place, bool incoming, answer_t* out) {
  call_t call(out);
  if (const int rc = begin(call, place.path, incoming)
                         ?: call.request_at("textDocument/prepareCallHierarchy", place))
    return rc;
  std::vector<std::string> items;  // they go back whole: servers keep data of their own in them
  for (const dovrik_json_t& item : dovrik_rpc_items(call.result()))
    if (item.type == DOVRIK_JSON_OBJECT) items.push_back(dovrik_rpc_json(&item));
  if (incoming) call.note_gaps();
  const char* method = incoming ? "callHierarchy/incomingCalls" : "callHierarchy/outgoingCalls";
  for (const std::string& item : items) {
    // This replaces the result that the items came from, which is why they were copied as text
    // before the loop.
    if (const int rc = call.request(method, R"({"item":)" + item + "}")) return rc;
    for (const dovrik_json_t& entry : dovrik_rpc_items(call.result())) {
      const dovrik_json_t* other = dovrik_rpc_get(&entry, incoming ? "from" : "to");
      // The row shows where the other function is named, not the places of the calls.
      out->text += symbol_row(call, other, dovrik_lsp_real_path(dovrik_rpc_string(other, "uri")));
    }
  }
  return 0;
}

int dovrik_lsp_code_actions(const place_t& place, answer_t* out) {
  call_t call(out);
  if (const int rc = begin(call, place.path) ?: call.request_code_actions(place)) return rc;
  // The kind is optional, so a row may begin with the tab; an action without a title is left out.
  for (const dovrik_json_t& action : dovrik_rpc_items(call.result()))
    if (const std::string_view title = dovrik_rpc_string(&action, "title"); !title.empty())
      out->text += dovrik_rpc_line(dovrik_rpc_string(&action, "kind")) + "\t" +
                   dovrik_rpc_line(title, max_field) + "\n";
  return 0;
}
