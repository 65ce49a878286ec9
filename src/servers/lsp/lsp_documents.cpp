/*
 * Keeps a mirror of disk files in the server: each document held on the instance carries the text
 * last sent, its version and the stamp of the file it came from. A sync comes first in an
 * operation, since opening trusts an entry that is already there without looking at the disk
 * again. Changes mark the other documents as outdated, and opening such a document closes it and
 * opens it anew to get a new judgement. Waiting for diagnostics then either asks for them or
 * watches for published ones to arrive on the same document.
 */
#include "servers/lsp/lsp_documents.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/buffer.h"
#include "servers/lsp/lsp.h"
#include "servers/lsp/lsp_watch.h"
#include "tools/files/file_access.h"

namespace {

using link_t = dovrik_lsp_link_t;
using doc_t = dovrik_lsp_doc_t;

// The refusal text in dovrik_lsp_read_file names this size in words, so the two change together.
constexpr size_t max_file = 4 << 20;
constexpr size_t max_docs = 256;
constexpr int instalment_ms = 150;
constexpr auto changed_ns = dovrik_lsp_changed_ns;

// A file that was read just after a change may change again under the same stamp.
bool is_surely_unchanged(const doc_t& doc) {
  // A false answer costs one more read and no more, as sync_one compares the contents before it
  // sends anything.
  struct stat now;
  return stat(doc.path.c_str(), &now) == 0 && now.st_ino == doc.seen.st_ino &&
         now.st_size == doc.seen.st_size && changed_ns(now) == changed_ns(doc.seen) &&
         doc.read_ns - changed_ns(now) > dovrik_lsp_stamp_grain_ns;
}

// No server tells which files a document depends on.
void outdate_others(dovrik_lsp_instance_t* instance, int64_t change_ns, const doc_t* changed) {
  // A text sent at or before the change was judged against the old state of the other file; one
  // sent later was not. The flag is only ever raised here, and with `changed` null no document is
  // spared.
  for (auto& [path, doc] : instance->docs)
    doc.outdated |= &doc != changed && doc.sent_ns <= change_ns;
}

int notify(const link_t& link, const char* method, const std::string& params) {
  link.instance->last_traffic_ms = dovrik_platform_monotonic_ms();
  return link.instance->rpc.notify(method, params, link.deadline, link.reply);
}

// Gives the server the document's next version; `doc` changes only when that succeeds.
int send_text(const link_t& link, doc_t* doc, dovrik_lsp_text_t text, bool opens) {
  // The object "textDocument" is left open: didOpen puts the language and the text inside it,
  // whereas didChange closes it first and has the text in a list beside it. A change without a
  // range replaces the whole text.
  const std::string head = R"({"textDocument":{"uri":)" + dovrik_rpc_quote(doc->uri) +
                           R"(,"version":)" + std::to_string(doc->version + 1);
  const std::string body = R"("text":)" + dovrik_rpc_quote(text.for_server());
  const int rc =
      opens ? notify(link, "textDocument/didOpen",
                     head + R"(,"languageId":)" +
                         dovrik_rpc_quote(dovrik_lsp_language_id(doc->path)) + "," + body + "}}")
            : notify(link, "textDocument/didChange",
                     head + R"(},"contentChanges":[{)" + body + "}]}");
  if (rc != 0) return rc;
  // Some servers don't publish that a clean file is still clean, but do when it is opened anew.
  doc->outdated = !opens && !link.instance->versioned && !link.instance->diag_provider &&
                  (doc->outdated || doc->diagnostics == "[]");
  // An outdated document is due to be opened anew, and a server that is asked for diagnostics owes
  // no publication, so neither is waited for.
  doc->awaited = !doc->outdated && !link.instance->diag_provider;
  doc->version++;
  doc->text = std::move(text);
  // Read from the clock that is compared with file stamps in outdate_others.
  doc->sent_ns = dovrik_lsp_file_clock();
  // An empty string means not judged yet, while "[]" means judged and found without complaints.
  // The wait for diagnostics depends on that difference.
  doc->diagnostics.clear();
  return 0;
}

// On success the entry is gone, and `doc` with it when it refers to that entry. The key is copied
// because the path lies inside what is being erased.
int did_close(const link_t& link, const doc_t& doc) {
  const int rc = notify(link, "textDocument/didClose", "{" + dovrik_lsp_document_member(doc) + "}");
  if (rc == 0) link.instance->docs.erase(std::string(doc.path));
  return rc;
}

int sync_one(const link_t& link, doc_t* doc) {
  if (is_surely_unchanged(*doc)) return 0;
  // Taken before the read: a write that comes during it gets a stamp no older than this, so the
  // next sync reads the file again.
  const int64_t now = dovrik_lsp_file_clock();
  std::string content;
  struct stat seen;
  // Any failure closes the document, be the file deleted, unreadable or grown beyond the limit.
  // The others are marked first, while `doc` still points to an entry.
  if (dovrik_lsp_read_file(doc->path, &content, &seen)) {
    outdate_others(link.instance, now, doc);
    return did_close(link, *doc);
  }
  if (content != doc->text.content()) {
    if (const int rc = send_text(link, doc, dovrik_lsp_text_t(std::move(content)), false))
      return rc;
    outdate_others(link.instance, changed_ns(seen), doc);
  }
  // Also stored when the content was the same, as after a mere touch, so that later syncs can skip
  // the read.
  doc->seen = seen;
  doc->read_ns = now;
  return 0;
}

// Returns once the server has dealt with all that was sent before. Any answer will do.
int round_trip(const link_t& link, const char* method, const std::string& params) {
  // A refusal is an answer too, and it proves that the server got that far. So even a method
  // unknown to the server serves as a barrier.
  const int rc = link.instance->rpc.call(method, params, link.deadline, link.reply);
  return rc == DOVRIK_RPC_REFUSED ? 0 : rc;
}

// 0 also when the server turns out not to give diagnostics this way.
int pull_diagnostics(const link_t& link, doc_t* doc) {
  constexpr int content_modified = -32801, server_cancelled = -32802;
  dovrik_rpc_connection_t& rpc = link.instance->rpc;
  const std::string params = "{" + dovrik_lsp_document_member(*doc) + "}";
  int rc;
  // These two codes mean that the server asks for another try, which it gets after 150 ms. Any
  // other refusal ends the asking for good: the flag drops, and dovrik_lsp_await_diagnostics turns
  // to waiting for a published list.
  while ((rc = rpc.call("textDocument/diagnostic", params, link.deadline, link.reply)) ==
         DOVRIK_RPC_REFUSED) {
    const int64_t code = dovrik_json_int(dovrik_rpc_get(link.reply->message, "error", "code"), 0);
    if (code != content_modified && code != server_cancelled) {
      link.instance->diag_provider = false;
      return 0;
    }
    rpc.wait(nullptr, dovrik_platform_monotonic_ms() + instalment_ms, link.reply);
  }
  if (rc != 0) return rc;
  const dovrik_json_t* list = dovrik_rpc_get(link.reply->result, "items")
                                  ?: dovrik_rpc_get(link.reply->result, "diagnostics");
  // A reply without a list counts as clean, so after success the string is never empty.
  doc->diagnostics = list ? dovrik_rpc_json(list) : "[]";
  return 0;
}

// Servers may publish in instalments, first nothing or the syntax and later the types.
int await_instalments(const link_t& link, const doc_t& doc) {
  dovrik_lsp_instance_t& instance = *link.instance;
  // Each round takes the flag down, lets the server catch up and listens for another list. If one
  // comes, the flag is up again and the next round begins; if none does, the loop ends.
  for (int round = 0; round < 8 && std::exchange(instance.unconfirmed, false); round++) {
    if (const int rc = dovrik_lsp_await_reading(link, doc)) {
      // Put back, so that the next operation doesn't take an unconfirmed list for a final one.
      instance.unconfirmed = true;
      return rc;
    }
    int64_t until = dovrik_platform_monotonic_ms() + instalment_ms;
    // Complaints may stem from a new file not found yet. Created at 10,000 ms and now at 12,000,
    // TypeScript's server gets until 17,000 instead of 12,150; for the others the second value is
    // 0 and changes nothing.
    if (doc.diagnostics != "[]") until = std::max(until, dovrik_lsp_new_files_ms(instance));
    const int rc = instance.rpc.wait([&] { return instance.unconfirmed; }, until, link.reply);
    if (rc != 0 && rc != -ETIMEDOUT) return rc;
  }
  return 0;
}

}  // namespace

const char* dovrik_lsp_read_file(const std::string& path, std::string* content, struct stat* seen) {
  dovrik_buffer_t bytes;
  if (const int rc = dovrik_tools_load_file(path.c_str(), max_file, &bytes, seen))
    return rc == -EFBIG    ? "larger than 4 MiB"
           : rc == -EINVAL ? "not a regular file"
                           : strerror(-rc);
  *content = bytes.view();
  return nullptr;
}

int dovrik_lsp_sync(const link_t& link) {
  dovrik_lsp_instance_t& instance = *link.instance;
  // The iterator moves on before the call, which may erase the entry it has just left.
  for (auto next = instance.docs.begin(); next != instance.docs.end();)
    if (const int rc = sync_one(link, &next++->second)) return rc;
  bool any = false;
  if (const int rc = dovrik_lsp_tell_changes(link, &any)) return rc;
  if (any) outdate_others(&instance, dovrik_lsp_file_clock(), nullptr);
  // Leaves room for the document about to be opened: at 256 one is closed, and the next open makes
  // it 256 again.
  while (instance.docs.size() >= max_docs) {
    const auto oldest = std::min_element(
        instance.docs.begin(), instance.docs.end(),
        [](const auto& a, const auto& b) { return a.second.last_use < b.second.last_use; });
    if (const int rc = did_close(link, oldest->second)) return rc;
  }
  return 0;
}

int dovrik_lsp_did_open(const link_t& link, const std::string& path, doc_t** out) {
  dovrik_lsp_instance_t& instance = *link.instance;
  doc_t doc = {path, dovrik_lsp_uri_of(path)};
  auto found = instance.docs.find(path);
  if (found != instance.docs.end() && found->second.outdated && !instance.diag_provider) {
    // Nothing else makes every server judge an unchanged text again. That of TypeScript would still
    // miss the modules that it missed before, had it not been sent the text once more.
    if (const int rc = send_text(link, &found->second, found->second.text, false)) return rc;
    // Numbers go on across the reopening: from version 3, the text sent once more is 4 and the new
    // opening 5. A late list for 4 is then recognised as old.
    doc.version = found->second.version;
    if (const int rc = did_close(link, found->second)) return rc;
    found = instance.docs.end();
    // Closing publishes an empty list, which must not pass for the new judgement.
    if (!instance.versioned)
      if (const int rc = round_trip(link, "$/barrier", "{}")) return rc;
  }
  if (found == instance.docs.end()) {
    if (const int rc = dovrik_lsp_add_project(link, path)) return rc;
    std::string content;
    doc.read_ns = dovrik_lsp_file_clock();
    if (const char* why = dovrik_lsp_read_file(path, &content, &doc.seen))
      return link.reply->fail(DOVRIK_ERR_LSP_PROTOCOL, dovrik_rpc_line(path, 4096) + ": " + why);
    if (const int rc = send_text(link, &doc, dovrik_lsp_text_t(std::move(content)), true))
      return rc;
    // Version 1 means that the file was not open just before, so the server's view of it may
    // change for others. A reopened text is the same as before and outdates nobody.
    if (doc.version == 1) outdate_others(&instance, changed_ns(doc.seen), nullptr);
    found = instance.docs.emplace(path, std::move(doc)).first;
  }
  found->second.last_use = ++instance.uses;
  *out = &found->second;
  return 0;
}

// A question about the file queues up behind that work.
int dovrik_lsp_await_reading(const link_t& link, const doc_t& doc) {
  // The first position exists even in an empty file, and the reply itself is not looked at.
  return round_trip(
      link, "textDocument/typeDefinition",
      "{" + dovrik_lsp_document_member(doc) + R"(,"position":{"line":0,"character":0}})");
}

int dovrik_lsp_await_diagnostics(const link_t& link, doc_t* doc) {
  // A reference, because pull_diagnostics may clear the flag during the loop. `asked` keeps the
  // value the round began with: asked before and not now means one more round, this time for a
  // published list.
  const bool& asks = link.instance->diag_provider;
  for (;;) {
    int rc = link.instance->rpc.wait([&] { return asks || !doc->diagnostics.empty(); },
                                     link.deadline, link.reply);
    const bool asked = asks;
    if (rc == 0) rc = asked ? pull_diagnostics(link, doc) : await_instalments(link, *doc);
    if (rc == -ETIMEDOUT)
      return link.reply->fail(rc, "the server has published no diagnostics yet; ask again");
    if (rc != 0 || !asked || asks) return rc;
  }
}

std::string dovrik_lsp_document_member(const doc_t& doc) {
  return R"("textDocument":{"uri":)" + dovrik_rpc_quote(doc.uri) + "}";
}
