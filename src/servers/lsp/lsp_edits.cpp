#include "servers/lsp/lsp_edits.h"

#include <algorithm>
#include <functional>

#include "servers/lsp/lsp_call.h"
#include "servers/lsp/lsp_mentions.h"
#include "tools/permission/tool_paths.h"

namespace {

using call_t = dovrik_lsp_call_t;

// The edits of one file. An answer may have several entries for it.
struct entry_t {
  std::string uri, path;
  std::string edits;  // JSON: it outlives the reply
};
using entries_t = std::vector<entry_t>;

int refuse(call_t& call, const std::string& why) {
  return call.fail(DOVRIK_ERR_LSP_PROTOCOL, why);
}

int add_entry(call_t& call, std::string_view uri, const dovrik_json_t* edits, entries_t* entries) {
  const std::string path = dovrik_lsp_real_path(uri);
  if (path.empty()) return refuse(call, "the edit names no file: " + std::string(uri));
  const entry_t entry = {std::string(uri), path, dovrik_rpc_json(edits)};
  // A server that reaches a file by two names says the same twice.
  for (const entry_t& other : *entries)
    if (other.path == path && other.uri != uri && other.edits == entry.edits) return 0;
  entries->push_back(entry);
  return 0;
}

int read_workspace_edit(call_t& call, const dovrik_json_t* edit, entries_t* entries) {
  if (dovrik_rpc_is(edit, DOVRIK_JSON_NULL)) return 0;
  if (!dovrik_rpc_is(edit, DOVRIK_JSON_OBJECT)) return refuse(call, "the server sent no edit");
  const auto documents = dovrik_rpc_items(dovrik_rpc_get(edit, "documentChanges"));
  for (const dovrik_json_t& change : documents)
    if (!dovrik_rpc_get(&change, "textDocument"))
      return refuse(call, "the edit would make, rename or delete a file");
  for (const dovrik_json_member_t& change : dovrik_rpc_members(dovrik_rpc_get(edit, "changes")))
    if (const int rc = add_entry(call, change.key, &change.value, entries)) return rc;
  if (!entries->empty()) return 0;
  for (const dovrik_json_t& change : documents)
    if (const int rc = add_entry(call, dovrik_rpc_string(&change, "textDocument", "uri"),
                                 dovrik_rpc_get(&change, "edits"), entries))
      return rc;
  return 0;
}

// All files of the entries are open.
int apply(call_t& call, const entries_t& entries, dovrik_lsp_edits_t* out) {
  const auto& docs = call.link.instance->docs;
  std::vector<dovrik_lsp_file_edit_t> files;
  for (const entry_t& entry : entries) {
    const dovrik_lsp_doc_t& doc = docs.at(entry.path);
    auto file = std::find_if(files.begin(), files.end(),
                             [&](const auto& other) { return other.path == entry.path; });
    if (file == files.end()) file = files.insert(file, {entry.path, doc.text.content(), doc.seen});
    const dovrik_arena_scope_t scratch;
    dovrik_json_t* edits = nullptr;
    dovrik_json_parse(entry.edits, scratch, &edits);
    if (const char* why = dovrik_lsp_apply_edits(dovrik_lsp_text_t(file->content), edits,
                                                 call.link.instance->units, &file->content))
      return refuse(call, entry.path + ": " + why);
  }
  std::erase_if(files, [&](const auto& f) { return f.content == docs.at(f.path).text.content(); });
  out->files = std::move(files);
  return 0;
}

// The files that an answer names are opened. Of one that has changed since the server's start, that
// may have remembered an older text: then the question is put again.
int gather(call_t& call, dovrik_lsp_edits_t* out, const std::function<int(entries_t*)>& ask) {
  for (;;) {
    entries_t entries;
    out->incomplete = false;
    if (const int rc = call.settle(true) ?: ask(&entries)) return rc;
    bool again = dovrik_lsp_is_busy(*call.link.instance);
    for (const entry_t& entry : entries) {
      if (call.link.instance->docs.contains(entry.path)) continue;
      dovrik_lsp_doc_t* doc;
      if (const int rc = dovrik_lsp_did_open(call.link, entry.path, &doc)) return call.finish(rc);
      again |= dovrik_lsp_changed_ns(doc->seen) + dovrik_lsp_stamp_grain_ns >=
               call.link.instance->started_ns;
    }
    if (!again) return apply(call, entries, out);
  }
}

bool is_header(const std::string& path) {
  return path.substr(path.rfind('.')).starts_with(".h");
}

bool is_documentation(const std::string& path) {
  constexpr const char* endings[] = {".md", ".markdown", ".rst", ".adoc"};
  return std::any_of(std::begin(endings), std::end(endings),
                     [&path](const char* ending) { return path.ends_with(ending); });
}

// Does the header hold what C can't read? One that asks for __cplusplus serves both.
bool is_for_cpp_alone(const std::string& path) {
  std::string text;
  struct stat seen;
  return !dovrik_lsp_read_file(path, &text, &seen) && text.find("__cplusplus") == text.npos &&
         dovrik_lsp_has_line(text,
                             R"(^\s*(# *include *<\w+>|(class|namespace)\b.*[{;]|template *<|)"
                             R"((public|private|protected) *:))");
}

// Without flags clangd takes a lone header for C++, and what it declares for another symbol than
// that of the C files which include it. One that is open becomes C only when it is opened anew.
int take_headers_for_c(call_t& call, const std::vector<std::string>& files) {
  auto& docs = call.link.instance->docs;
  std::string commands;
  for (const std::string& path : files) {
    if (!path.ends_with(".h") || is_for_cpp_alone(path)) continue;
    const std::string file = dovrik_rpc_quote(path);
    commands += (commands.empty() ? "" : ",") + file +
                R"(:{"workingDirectory":"/","compilationCommand":["clang","-xc-header",)" + file +
                "]}";
    if (const auto open = docs.find(path); open != docs.end()) open->second.outdated = true;
  }
  return call.finish(call.link.instance->rpc.notify(
      "workspace/didChangeConfiguration",
      R"({"settings":{"compilationDatabaseChanges":{)" + commands + "}}}", call.link.deadline,
      call.link.reply));
}

// Opens the files that may share the name where the server doesn't read them by itself: clangd
// without its index, and that of TypeScript when they are not on the project's list, as tests often
// are not. Such servers take two of a name for one when both files are open: unless it is "", the
// name may change below *scope alone, which is the file without a header or module to share it by.
int show_mentions(call_t& call, const std::vector<std::string>& mentions,
                  const std::string& project, std::string* scope) {
  constexpr size_t max_shown = 49;  // clangd renames in no more than 50
  const dovrik_lsp_server_def_t* def = call.link.instance->def;
  const bool is_typescript = def->id == "tsserver", is_read = call.knows_project();
  if (!is_typescript && (!def->args_fn || is_read)) return 0;
  std::vector<std::string> files;
  for (const std::string& path : mentions)
    if (dovrik_lsp_route(path) == def) files.push_back(path);
  const bool shares = is_typescript
                          ? dovrik_lsp_has_line(call.doc->text.content(),
                                                R"(^ *(import|export)\b|\brequire *\(|\bexports\b)")
                          : std::any_of(files.begin(), files.end(), is_header);
  if (!is_read) *scope = !shares ? call.doc->path : is_typescript ? "" : project;
  if (!shares) return 0;
  const auto is_c = [](const std::string& path) { return path.ends_with(".c"); };
  const bool has_c = std::any_of(files.begin(), files.end(), is_c);
  // Where C++ uses the name as well, the headers are more likely its own.
  if (!dovrik_lsp_has_flags(call.doc->path) &&
      (is_c(call.doc->path) ||
       (has_c && std::all_of(files.begin(), files.end(), [&](const std::string& path) {
          return is_c(path) || path.ends_with(".h");
        }))))
    if (const int rc = take_headers_for_c(call, files)) return rc;
  std::stable_partition(files.begin(), files.end(), is_header);  // the others go by what they say
  files.resize(std::min(files.size(), max_shown));
  std::erase(files, call.doc->path);
  return call.show(files);
}

int read_action(call_t& call, const dovrik_json_t* action, entries_t* entries) {
  if (const dovrik_json_t* edit = dovrik_rpc_get(action, "edit"))
    return read_workspace_edit(call, edit, entries);
  const dovrik_json_t* command = dovrik_rpc_get(action, "command");
  if (command && command->type != DOVRIK_JSON_NULL)
    return refuse(call, "the action is a command of the server");
  return call.request("codeAction/resolve", dovrik_rpc_json(action))
             ?: read_workspace_edit(call, dovrik_rpc_get(call.result(), "edit"), entries);
}

}  // namespace

int dovrik_lsp_rename(const dovrik_lsp_place_t& place, const char* new_name,
                      dovrik_lsp_edits_t* out) {
  *out = {};
  call_t call(out);
  if (const int rc = call.open(place.path)) return rc;
  const std::string name(call.doc->text.name_at({place.line, place.character}));
  if (name.empty()) return call.fail(DOVRIK_ERR_LSP_PROTOCOL, dovrik_lsp_no_name(place));
  const std::string project = dovrik_lsp_own_project(place.path);
  out->repository = dovrik_lsp_repository(project);
  const std::string whole = "(^|[^A-Za-z0-9_])" + name + "($|[^A-Za-z0-9_])";
  std::vector<std::string> mentions = dovrik_lsp_mentions(project, whole);
  std::string scope;
  if (const int rc = show_mentions(call, mentions, project, &scope)) return rc;
  // It may be one of the headers that are now taken for C.
  if (const int rc = dovrik_lsp_did_open(call.link, place.path, &call.doc)) return call.finish(rc);
  const std::string more = R"(,"newName":)" + dovrik_rpc_quote(new_name);
  const int rc = gather(call, out, [&](entries_t* entries) {
    const int rc = call.request_at("textDocument/rename", place, more)
                       ?: read_workspace_edit(call, call.result(), entries);
    if (!scope.empty())
      std::erase_if(*entries, [&](const entry_t& entry) {
        return !dovrik_tools_path_in_folder(entry.path, scope);
      });
    return rc;
  });
  if (rc != 0) return rc;
  if (out->repository != project)
    for (std::string& path : dovrik_lsp_mentions(out->repository, whole))
      if (!dovrik_tools_path_in_folder(path, project)) mentions.push_back(std::move(path));
  // Where the name was changed, what is left of it is mostly a comment: those files come last.
  for (const dovrik_lsp_file_edit_t& file : out->files)
    if (std::erase(mentions, file.path) && dovrik_lsp_has_line(file.content, whole))
      mentions.push_back(file.path);
  std::stable_partition(mentions.begin(), mentions.end(), std::not_fn(is_documentation));
  out->left_alone = std::move(mentions);
  return 0;
}

int dovrik_lsp_format(const char* path, int tab_size, bool insert_spaces, dovrik_lsp_edits_t* out) {
  *out = {};
  call_t call(out);
  // One file's layout doesn't depend on the rest of the project: there is nothing to wait for.
  if (const int rc = call.open(path)) return rc;
  const std::string params = "{" + dovrik_lsp_document_member(*call.doc) +
                             R"(,"options":{"tabSize":)" +
                             std::to_string(tab_size > 0 ? tab_size : 2) + R"(,"insertSpaces":)" +
                             (insert_spaces ? "true" : "false") + "}}";
  if (const int rc = call.request("textDocument/formatting", params)) return rc;
  if (call.result()->type == DOVRIK_JSON_NULL) return 0;
  return apply(call, {{call.doc->uri, path, dovrik_rpc_json(call.result())}}, out);
}

int dovrik_lsp_code_action_edits(const dovrik_lsp_place_t& place, const char* title,
                                 dovrik_lsp_edits_t* out) {
  *out = {};
  call_t call(out);
  if (const int rc = call.open(place.path)) return rc;
  return gather(call, out, [&](entries_t* entries) {
    if (const int rc = call.request_code_actions(place)) return rc;
    for (const dovrik_json_t& action : dovrik_rpc_items(call.result())) {
      const std::string_view own = dovrik_rpc_string(&action, "title");
      if (own == title || dovrik_rpc_line(own, 4096) == title)  // as it was listed
        return read_action(call, &action, entries);
    }
    return 0;
  });
}
