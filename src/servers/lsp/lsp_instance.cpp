/*
 * Runs the life of one server process: start, handshake, listening and stop. The listener set
 * before the start turns notifications into state on the instance, such as diagnostics, progress
 * tokens and the time of the last traffic, which the waiting code reads. The handshake fixes what
 * the rest relies on: the unit of columns, whether diagnostics are asked for, and whether the
 * server takes more folders. The clock and stamp helpers at the end give nanoseconds on one scale,
 * so that sending and file changes can be put in order.
 */
#include "servers/lsp/lsp_instance.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/shell_word.h"
#include "servers/lsp/lsp.h"
#include "tools/permission/tool_paths.h"

namespace {

constexpr int stop_ms = 1500;
constexpr int unused_token_ms = 2000;  // not every token that is asked for gets used
constexpr size_t max_tokens = 1024;
constexpr int new_file_ms = 7000;  // after which that of TypeScript has found it

// Servers do less for a client that declares less: without "workspaceFolders" some rename in one
// file only, and without "publishDiagnostics" and "callHierarchy" some keep silent. What a server
// publishes also tells that it has read the project, so none is invited to wait for questions.
constexpr const char* capabilities =
    R"({"general":{"positionEncodings":["utf-8","utf-16"]},)"
    R"("workspace":{"workspaceFolders":true},"window":{"workDoneProgress":true},)"
    R"("textDocument":{"diagnostic":{"dynamicRegistration":false},)"
    R"("publishDiagnostics":{"versionSupport":true},)"
    R"("hover":{"contentFormat":["markdown","plaintext"]},"definition":{},"references":{},)"
    R"("callHierarchy":{},"codeAction":{"codeActionLiteralSupport":{"codeActionKind":)"
    R"({"valueSet":["","quickfix","refactor","refactor.extract","refactor.inline",)"
    R"("refactor.rewrite","source","source.organizeImports"]}}}}})";

void take_diagnostics(dovrik_lsp_instance_t* instance, const dovrik_json_t* params) {
  // The server may spell the URI in its own way, so the lookup goes by the normalised path. Lists
  // for files that aren't open are dropped.
  const auto found = instance->docs.find(dovrik_lsp_real_path(dovrik_rpc_string(params, "uri")));
  const dovrik_json_t* list = dovrik_rpc_get(params, "diagnostics");
  if (found == instance->docs.end() || !dovrik_rpc_is(list, DOVRIK_JSON_ARRAY)) return;
  const int64_t version = dovrik_json_int(dovrik_rpc_get(params, "version"), -1);
  // Stays set once a version has been seen. With a document at version 3, a list for 2 is then
  // dropped, as is one without a version; at version 1 the latter is taken.
  instance->versioned |= version >= 0;
  // Drops a list of an earlier text. Who mostly names versions may name none for the first.
  if (instance->versioned && version != found->second.version &&
      (version >= 0 || found->second.version > 1))
    return;
  found->second.diagnostics = dovrik_rpc_json(list);
  found->second.awaited = false;
  // A list that comes before the file was judged is empty.
  instance->unconfirmed |= !instance->versioned || found->second.diagnostics == "[]";
}

void dovrik_lsp_absorb_notification(dovrik_lsp_instance_t* instance, const dovrik_json_t* message) {
  const std::string_view method = dovrik_rpc_string(message, "method");
  const dovrik_json_t* params = dovrik_rpc_get(message, "params");
  const int64_t now = instance->last_traffic_ms = dovrik_platform_monotonic_ms();
  if (method == "textDocument/publishDiagnostics") return take_diagnostics(instance, params);
  const bool creates = method == "window/workDoneProgress/create";
  if (!creates && method != "$/progress") return;
  instance->announces = true;
  auto& progress = instance->progress;
  // Expired tokens go first, so that they don't use up the limit below.
  std::erase_if(progress, [now](const auto& token) { return token.second <= now; });
  // As JSON text the number 1 and the string "1" stay different tokens. The cut bounds the memory,
  // and is the same for the beginning and the end.
  const std::string token = dovrik_rpc_json(dovrik_rpc_get(params, "token")).substr(0, 256);
  const std::string_view kind = dovrik_rpc_string(params, "value", "kind");
  // A token created at 10,000 ms lapses at 12,000 unless "begin" arrives, which keeps it until its
  // "end". Reports in between change nothing.
  if (kind == "end")
    progress.erase(token);
  else if ((creates || kind == "begin") && progress.size() < max_tokens)
    progress[token] = creates ? now + unused_token_ms : INT64_MAX;
}

int dovrik_lsp_spawn(dovrik_lsp_instance_t* instance, dovrik_rpc_reply_t* reply) {
  const dovrik_lsp_server_def_t& def = *instance->def;
  // With exec the shell becomes the server, so no shell stays between it and this program. Each
  // word is quoted and reaches the server unsplit.
  std::string command = "exec " + dovrik_shell_quote(def.command);
  for (const std::string& word : def.args_fn ? def.args_fn() : def.args)
    command += " " + dovrik_shell_quote(word);
  // Read before the process exists, so a file that changes while the server starts counts as
  // changed since then.
  instance->started_ns = dovrik_lsp_file_clock();
  // Holds the bare pointer: the instance must stay at its address for as long as the connection
  // can call this.
  instance->rpc.listener = [instance](const dovrik_json_t* message) {
    dovrik_lsp_absorb_notification(instance, message);
  };
  // Killed while it reads, clangd leaves some 10 MB there for each open file.
  char folder[PATH_MAX];
  const char *const name = "TMPDIR", *const value = folder;
  // Without a scratch folder the count passed on is 0, and the server starts with the environment
  // as it is.
  const bool has_folder = dovrik_tools_scratch_dir(folder, sizeof folder) == 0;
  const int rc = instance->rpc.start(command.c_str(), &name, &value, has_folder);
  return rc ? reply->fail(DOVRIK_ERR_LSP_UNAVAILABLE, strerror(-rc)) : 0;
}

std::string initialize_params(const std::string& root, const dovrik_lsp_server_def_t& def) {
  // Else a file that imports a renamed name goes on with "import { new as old }".
  constexpr const char* typescript = R"(,"initializationOptions":{"preferences":)"
                                     R"({"providePrefixAndSuffixTextForRename":false}})";
  // The folder is given twice because older servers know only "rootUri". The TypeScript part
  // brings its own leading comma and can be left out whole.
  return R"({"processId":)" + std::to_string(getpid()) + R"(,"rootUri":)" +
         dovrik_rpc_quote(dovrik_lsp_uri_of(root)) + R"(,"workspaceFolders":[)" +
         dovrik_lsp_folder_json(root) + R"(],"capabilities":)" + capabilities +
         (def.id == "tsserver" ? typescript : "") +
         R"(,"clientInfo":{"name":"dovrik","version":"0"}})";
}

}  // namespace

int dovrik_lsp_initialize(dovrik_lsp_instance_t* instance, int64_t deadline,
                          dovrik_rpc_reply_t* reply) {
  if (const int rc = dovrik_lsp_spawn(instance, reply)) return rc;
  char here[PATH_MAX];
  // Falls back to the working directory and then to "/", so the server is always given a root.
  std::string root = dovrik_lsp_find_root(*instance->def, instance->file);
  if (root.empty()) root = getcwd(here, sizeof here) ? here : "/";
  instance->folders.push_back({root});
  if (const int rc = instance->rpc.call("initialize", initialize_params(root, *instance->def),
                                        deadline, reply))
    return rc;
  // Points into the reply, so all that is needed from it is read before the notifications below
  // use that reply again.
  const dovrik_json_t* offer = dovrik_rpc_get(reply->result, "capabilities");
  const std::string_view encoding = dovrik_rpc_string(offer, "positionEncoding");
  const char* strict = getenv("DOVRIK_LSP_STRICT_ENCODING");
  // A server that names no encoding means UTF-16, the protocol's default, and passes unless the
  // variable starts with "1". One that names another, such as "utf-32", is turned down, since
  // columns would be counted wrongly.
  if (encoding.empty() ? strict && *strict == '1' : encoding != "utf-8" && encoding != "utf-16")
    return reply->fail(DOVRIK_ERR_LSP_ENCODING, "it names neither UTF-8 nor UTF-16 for positions");
  instance->units = encoding == "utf-8" ? DOVRIK_LSP_UTF8 : DOVRIK_LSP_UTF16;
  instance->diag_provider = dovrik_rpc_get(offer, "diagnosticProvider");
  // The protocol allows a boolean or a string here; the string is an id to register under and also
  // means yes.
  const dovrik_json_t* told =
      dovrik_rpc_get(offer, "workspace", "workspaceFolders", "changeNotifications");
  instance->takes_folders = dovrik_json_bool(told, 0) || dovrik_rpc_is(told, DOVRIK_JSON_STRING);
  // The protocol wants this after the reply to "initialize" and before other messages.
  if (const int rc = instance->rpc.notify("initialized", "{}", deadline, reply)) return rc;
  // Some wait for their settings before they read anything.
  return instance->rpc.notify("workspace/didChangeConfiguration", R"({"settings":{}})", deadline,
                              reply);
}

void dovrik_lsp_stop(dovrik_lsp_instance_t* instance) {
  dovrik_rpc_reply_t ignored;
  // The request and the notification share this one limit. Their results are ignored, so a server
  // that no longer answers still gets to the last step.
  const int64_t deadline = dovrik_platform_monotonic_ms() + stop_ms;
  instance->rpc.call("shutdown", "null", deadline, &ignored);
  instance->rpc.notify("exit", "null", deadline, &ignored);
  instance->rpc.stop(stop_ms, 0);
}

bool dovrik_lsp_is_busy(const dovrik_lsp_instance_t& instance) {
  // Lapsed tokens are removed only when the next progress message comes, so their times are
  // checked here as well.
  const int64_t now = dovrik_platform_monotonic_ms();
  return std::any_of(instance.progress.begin(), instance.progress.end(),
                     [now](const auto& token) { return token.second > now; });
}

int64_t dovrik_lsp_new_files_ms(const dovrik_lsp_instance_t& instance) {
  return instance.def->id == "tsserver" ? instance.created_ms + new_file_ms : 0;
}

std::string dovrik_lsp_real_path(std::string_view uri) {
  const std::string path = dovrik_lsp_path_of(uri);
  char real[DOVRIK_PATH_CAP];
  // A path that can't be normalised is returned as the URI gave it.
  return dovrik_tools_path_normalize(path.c_str(), real) == 0 ? real : path;
}

int64_t dovrik_lsp_file_clock() {
  timespec now;
  // Linux file systems commonly stamp files from this coarse clock. A finer one would run ahead of
  // it, and a file written after a reading could seem older than that reading.
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

int64_t dovrik_lsp_changed_ns(const struct stat& status) {
  // The change time, unlike the modification time, can't be set back by a program that restores
  // stamps, so a replaced file still shows.
  return status.st_ctim.tv_sec * 1'000'000'000 + status.st_ctim.tv_nsec;
}

std::string dovrik_lsp_folder_json(const std::string& path) {
  // "/a/b" gives "b" and "/" an empty name. Without a slash the sum wraps round to 0 and the whole
  // path is the name.
  const std::string name = dovrik_lsp_text_t(path.substr(path.rfind('/') + 1)).for_server();
  return R"({"uri":)" + dovrik_rpc_quote(dovrik_lsp_uri_of(path)) + R"(,"name":)" +
         dovrik_rpc_quote(name) + "}";
}
