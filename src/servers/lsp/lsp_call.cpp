/*
 * Carries one operation on a language server from its turn to its answer. The constructor takes
 * the lock of the shared set; open() picks the server for a file, has it started and synced, and
 * opens the document; settle() can wait until the server has read enough; then a request is sent.
 * They share `link` with the instance, deadline and reply, so a server must be attached before
 * settling or asking. Failures go through finish() and fail(), which put the words into the answer
 * and return the code.
 */
#include "servers/lsp/lsp_call.h"

#include <algorithm>

#include "servers/lsp/lsp_set.h"

namespace {

std::string position_json(dovrik_lsp_position_t at) {
  return R"({"line":)" + std::to_string(at.line) + R"(,"character":)" +
         std::to_string(at.character) + "}";
}

// The document's diagnostics that touch the range, whole and with commas between them. Those
// elsewhere in its lines stand in when there are none: a caller often knows only the line.
std::string diagnostics_in(const dovrik_lsp_doc_t& doc, dovrik_lsp_position_t from,
                           dovrik_lsp_position_t to) {
  // The parsed tree lives in this scratch arena, so the items leave the function as text.
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* all = nullptr;
  dovrik_json_parse(doc.diagnostics, scratch, &all);
  std::string touching, near;
  for (const dovrik_json_t& item : dovrik_rpc_items(all)) {
    const auto start = dovrik_lsp_position_of(dovrik_rpc_get(&item, "range", "start")),
               end = dovrik_lsp_position_of(dovrik_rpc_get(&item, "range", "end"));
    if (start.line > to.line || end.line < from.line) continue;
    std::string& list = start <= to && end >= from ? touching : near;
    list += (list.empty() ? "" : ",") + dovrik_rpc_json(&item);
  }
  return touching.empty() ? near : touching;
}

}  // namespace

// The turn lasts as long as this object holds `turn_`. The answer is emptied here and written to
// by later calls, so it must outlive them.
dovrik_lsp_call_t::dovrik_lsp_call_t(dovrik_lsp_answer_t* answer)
    : turn_(dovrik_lsp_set().lock), answer_(answer) {
  *answer = {};
}

int dovrik_lsp_call_t::attach(const dovrik_lsp_server_def_t* def, const std::string& file) {
  if (!turn_) return fail(-EINTR, "interrupted");
  // The document belongs to the server attached before and must not be used with another.
  doc = nullptr;
  dovrik_lsp_set_t& set = dovrik_lsp_set();
  if (!set.active || !def) return fail(DOVRIK_ERR_LSP_NOT_INIT, "no language server is available");
  if (const int rc = dovrik_lsp_start(def, file, &link.instance, &reply_)) return finish(rc);
  // The clock starts once the server is up, so a slow start takes nothing from the operation's
  // time.
  link = {link.instance, dovrik_platform_monotonic_ms() + set.timeout_ms, &reply_};
  // insert() reports true the first time a definition comes up in this call, so a second file for
  // the same server brings no second sync.
  return synced_.insert(def).second ? finish(dovrik_lsp_sync(link)) : 0;
}

bool dovrik_lsp_call_t::knows_project() const {
  const dovrik_lsp_instance_t& server = *link.instance;
  // A server that takes folders is judged by the open document, any other by the file it was
  // started for.
  return dovrik_lsp_knows_project(*server.def,
                                  doc && server.takes_folders ? doc->path : server.file);
}

// clangd reads its index once, and what has changed since only where it is open.
std::vector<std::string> dovrik_lsp_call_t::unseen_changes() const {
  const dovrik_lsp_instance_t& server = *link.instance;
  std::vector<std::string> paths;
  if (server.def->id != "clangd") return paths;
  // Lists files that changed at or after the server's start, are not open in it, and would be
  // routed to it.
  for (const auto& [path, file] : server.files)
    if (file.changed_ns >= server.started_ns && !server.docs.contains(path) &&
        dovrik_lsp_route(path) == server.def)
      paths.push_back(path);
  return paths;
}

// Opens files for the server's sake and leaves `doc` alone. A file that fails with a protocol
// error, such as an unreadable one, is passed over; any other error ends the operation.
int dovrik_lsp_call_t::show(const std::vector<std::string>& files) {
  for (const std::string& path : files) {
    dovrik_lsp_doc_t* shown;
    const int rc = dovrik_lsp_did_open(link, path, &shown);
    if (rc != 0 && rc != DOVRIK_ERR_LSP_PROTOCOL) return finish(rc);
  }
  return 0;
}

int dovrik_lsp_call_t::show_changes() {
  constexpr size_t most = 20;  // each takes clangd a second or more, and 80 MB for good
  const std::vector<std::string> changes = unseen_changes();
  // Up to 20 changes are all shown; with 21 none is, and note_gaps() can still tell that they were
  // not seen.
  return changes.size() > most ? 0 : show(changes);
}

// Names the first gap that applies. Call it after the request, since the last case counts the
// items of its result; `many` is the length from which a clangd list is taken as cut.
void dovrik_lsp_call_t::note_gaps(size_t many) {
  if (!knows_project())
    answer_->gap = "The server has no index of this project and knows only the files that are open";
  else if (!unseen_changes().empty())
    answer_->gap = "The server has not seen all files that have changed since its start";
  else if (link.instance->def->id == "clangd" && dovrik_rpc_items(reply_.result).size() >= many)
    answer_->gap = "The server cuts long lists short";
  answer_->incomplete |= dovrik_platform_monotonic_ms() < dovrik_lsp_new_files_ms(*link.instance);
}

int dovrik_lsp_call_t::open(const char* path) {
  if (!path || *path != '/') return fail(DOVRIK_ERR_LSP_PROTOCOL, "the path is not absolute");
  const dovrik_lsp_server_def_t* def = dovrik_lsp_route(path);
  struct stat status;
  // Comes before the test of `def`, so that a folder gets this advice and not the message about an
  // unknown kind of file.
  if (stat(path, &status) == 0 && S_ISDIR(status.st_mode))
    return fail(DOVRIK_ERR_LSP_PROTOCOL,
                dovrik_rpc_line(path, 4096) + " is a folder: name the source files in it");
  if (!def)
    return fail(DOVRIK_ERR_LSP_NOT_INIT,
                "no language server is set up for this kind of file, or it is disabled");
  if (const int rc = attach(def, path)) return rc;
  return finish(dovrik_lsp_did_open(link, path, &doc));
}

// Waits until the server seems to have read the project. A question may go ahead after a timeout,
// with the answer marked incomplete; an edit may not, as it could miss files.
int dovrik_lsp_call_t::settle(bool for_edit) {
  dovrik_lsp_instance_t& server = *link.instance;
  // With a limit of 30000 ms this is 5000 ms, and the wait ends 5000 ms before the deadline.
  const int silence_ms = dovrik_lsp_set().timeout_ms / 6;
  const int64_t until = link.deadline - silence_ms;  // leaves time to ask
  const auto is_awaited = [&] {
    return std::any_of(server.docs.begin(), server.docs.end(),
                       [](const auto& entry) { return entry.second.awaited; });
  };
  // Calm means not busy and, while documents are still awaited, also silent for `silence_ms`.
  const auto is_calm = [&] {
    const int64_t silent_ms = dovrik_platform_monotonic_ms() - server.last_traffic_ms;
    return !dovrik_lsp_is_busy(server) && (!is_awaited() || silent_ms >= silence_ms);
  };
  int rc = 0;
  // A question with no awaited document doesn't wait here at all.
  if (for_edit || is_awaited()) rc = server.rpc.wait(is_calm, until, &reply_);
  // Who says nothing about a file has nothing to say, or is still at it.
  for (const auto& [path, doc] : server.docs)
    if (rc == 0 && doc.awaited) rc = dovrik_lsp_await_reading({&server, until, &reply_}, doc);
  // Running out of time is no failure yet; it makes `busy` true below.
  if (rc != 0 && rc != -ETIMEDOUT) return finish(rc);
  const bool busy = rc != 0 || dovrik_lsp_is_busy(server);
  // Nothing tells when a server is ready that neither publishes diagnostics nor announces its work.
  answer_->incomplete |= busy || (server.diag_provider && !server.announces);
  if (busy && for_edit)
    return fail(DOVRIK_ERR_LSP_TIMEOUT,
                "the server may still be reading the project, and its edit might miss files; try "
                "again later");
  // The marks go only after a calm end, so the next operation doesn't wait for the same documents.
  // While the server is busy they stay.
  if (!busy)
    for (auto& [path, doc] : server.docs) doc.awaited = false;
  return 0;
}

int dovrik_lsp_call_t::request(const char* method, const std::string& params) {
  const int rc = link.instance->rpc.call(method, params, link.deadline, &reply_);
  // A server still at work after its reply may have answered from half of the project. An earlier
  // mark is kept.
  answer_->incomplete |= dovrik_lsp_is_busy(*link.instance);
  return finish(rc);
}

// Callers count columns in bytes, the server in its own units. The document's text is needed to
// convert, so open() must have succeeded.
dovrik_lsp_position_t dovrik_lsp_call_t::for_server(int line, int character) const {
  return {line, doc->text.server_column({line, character}, link.instance->units)};
}

// `more` is raw JSON put behind the position, so it is empty or begins with a comma, as in
// ,"newName":"b".
int dovrik_lsp_call_t::request_at(const char* method, const dovrik_lsp_place_t& place,
                                  const std::string& more) {
  // Set before the request, so the name is there even if the request fails.
  answer_->name = doc->text.name_at({place.line, place.character});
  return request(method, "{" + dovrik_lsp_document_member(*doc) + R"(,"position":)" +
                             position_json(for_server(place.line, place.character)) + more + "}");
}

int dovrik_lsp_call_t::request_code_actions(const dovrik_lsp_place_t& place) {
  const auto from = for_server(place.line, place.character);
  // Without an end the range is empty and lies at the start.
  const auto to = place.end_line < 0 ? from : for_server(place.end_line, place.end_character);
  // Fixes hang on diagnostics, which must be whole and true.
  if (link.instance->diag_provider || !doc->diagnostics.empty())
    if (const int rc = dovrik_lsp_await_diagnostics(link, doc)) return finish(rc);
  return request("textDocument/codeAction",
                 "{" + dovrik_lsp_document_member(*doc) + R"(,"range":{"start":)" +
                     position_json(from) + R"(,"end":)" + position_json(to) +
                     R"(},"context":{"diagnostics":[)" + diagnostics_in(*doc, from, to) + "]}}");
}

// A server may name the files in any order, so those that were read are kept, up to a limit.
const dovrik_lsp_text_t& dovrik_lsp_call_t::text_of(const std::string& path) {
  constexpr size_t max_kept_bytes = 64 << 20;
  const auto& docs = link.instance->docs;
  // An open document's text is preferred to a fresh read from disk.
  if (const auto open = docs.find(path); open != docs.end()) return open->second.text;
  if (const auto kept = unopened_.find(path); kept != unopened_.end()) return kept->second;
  // Tested before the read, so the last file may carry the sum past 64 MiB. The clearing ends
  // references returned earlier; don't keep one across another call.
  if (unopened_bytes_ > max_kept_bytes) {
    unopened_.clear();
    unopened_bytes_ = 0;
  }
  std::string content;
  struct stat seen;
  dovrik_lsp_read_file(path, &content, &seen);
  unopened_bytes_ += content.size();
  return unopened_.emplace(path, std::move(content)).first->second;
}

dovrik_lsp_position_t dovrik_lsp_call_t::in_bytes(const std::string& path,
                                                  const dovrik_json_t* position) {
  const dovrik_lsp_position_t at = dovrik_lsp_position_of(position);
  // Column 0 is the same in all units, and UTF-8 columns are bytes already, so no text need be
  // read.
  if (at.line < 0 || at.character <= 0 || link.instance->units == DOVRIK_LSP_UTF8) return at;
  const dovrik_lsp_text_t& text = text_of(path);
  // Without text there is nothing to count in, and the server's column stays.
  if (text.content().empty()) return at;
  // A column behind a leading "é" is 1 in UTF-16 and 2 in bytes.
  return {at.line, text.byte_column(at, DOVRIK_LSP_UTF16)};
}

// Turns the result of any step into a code that lsp.h names. -EINTR and codes from -1370 downwards
// pass unchanged; a refusal, a timeout and the rest are mapped.
int dovrik_lsp_call_t::finish(int rc) {
  if (rc == 0) return 0;
  const bool has_code = rc == -EINTR || rc <= DOVRIK_ERR_LSP_UNAVAILABLE;
  return fail(has_code                   ? rc
              : rc == DOVRIK_RPC_REFUSED ? DOVRIK_ERR_LSP_SERVER
              : rc == -ETIMEDOUT         ? DOVRIK_ERR_LSP_TIMEOUT
                                         : DOVRIK_ERR_LSP_PROTOCOL,
              reply_.error.empty() ? "the server answered with an error" : reply_.error);
}

// Returns `rc` itself, so a caller can record the words and leave in one statement.
int dovrik_lsp_call_t::fail(int rc, std::string why) {
  answer_->error = dovrik_rpc_line(why, 2000);
  return rc;
}
