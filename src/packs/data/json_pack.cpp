// The tools json_extract and json_patch.
#include <cstring>

#include "packs/data/inline_text.h"
#include "packs/files/edit_steps.h"
#include "packs/rehearsal.h"
#include "text/json_patch.h"
#include "tools/files/file_access.h"
#include "tools/tool_registry.h"

namespace {

// Picks a value out of a JSON text given in the call, or applies a patch to a JSON file. The patch
// side runs through one patch_t: locate checks the arguments and fills in the path, apply loads
// that file and builds the new text in memory, and save writes it. Each step uses what the one
// before it left in the struct, so the order is fixed. A real call, a dry run and the preview
// share locate and apply and differ in what they then do with the text.
constexpr int max_operations = 256;

int dovrik_tool_json_extract(const dovrik_pack_call_t& call) {
  std::string_view input, path;
  if (const int rc = dovrik_inline_text(call, "input", &input)) return rc;
  if (const int rc = dovrik_inline_text(call, "path", &path)) return rc;
  dovrik_json_document_t document;
  if (!document.load(input))
    return call.answer(-1, "json_extract: input is not valid JSON%s",
                       dovrik_json_fault_place(input).c_str());
  dovrik_buffer_t value;
  std::string error;
  // A failed lookup leaves its reason in `error`, which becomes the answer.
  if (dovrik_json_extract(&document, path, &value, &error) != 0)
    return call.answer(-1, "json_extract: %s", error.c_str());
  *call.out_text = value.copy_to(call.arena);
  // The answer is a copy in the call's arena because `value` is gone once this function returns. A
  // null copy means that there was no memory for it.
  return *call.out_text ? 0 : call.answer(-1, "out of memory");
}

// A call of json_patch, up to the text that the file would get. Steps return 0, or the result of
// the call.
struct patch_t {
  // A reference, so a patch_t must not outlive the call it was made from.
  const dovrik_pack_call_t& call;
  char path[DOVRIK_PATH_CAP] = "";
  // Taken when the struct is made, before locate has checked that `patch` is an array. It means
  // something only after that check.
  size_t count = dovrik_pack_items(call.args, "patch").size();
  // What the load saw of the file. save hands it back so that a change made since then is noticed.
  struct stat seen = {};
  dovrik_buffer_t text = {};
  bool changes = false;      // another value than before
  bool loses_lines = false;  // the file has more than one, the text has not

  int locate() {
    // A path that is present but empty counts as missing too.
    if (!*call.str("path")) return call.missing("path");
    const dovrik_json_t* patch = dovrik_json_object_get(call.args, "patch");
    // An absent patch and one of another type get the same answer. An empty array passes.
    if (!patch || patch->type != DOVRIK_JSON_ARRAY)
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA,
                         "json_patch: 'patch' must be an array of operations");
    // The cap is inclusive: 256 operations pass, 257 are refused before the file is opened.
    if (count > max_operations)
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "json_patch: too many ops (%zu > %d)", count,
                         max_operations);
    // A dry run stops before save, so its path goes through another check than that of a call that
    // will write.
    const auto check =
        call.dry_run() ? dovrik_tools_path_check_proc : dovrik_tools_path_check_write;
    return call.resolve("json_patch", "path", check, path);
  }

  int apply() {
    dovrik_buffer_t old, before;
    // The loader returns a negative errno, hence the sign change for strerror.
    if (const int rc = dovrik_tools_load_file(path, UINT32_MAX, &old, &seen))
      return call.answer(-1, "json_patch: open: %s (%s)", path, strerror(-rc));
    dovrik_json_document_t document;
    if (!document.load(old.view()))
      return call.answer(-1, "json_patch: %s is not valid JSON%s", path,
                         dovrik_json_fault_place(old.view()).c_str());
    // This must come before the patch, which alters the document in place. Both texts come from
    // the same writer, so the comparison below sees values and not layout: replacing 1 by 1 in a
    // widely spaced file counts as no change.
    document.write(*document.root(), &before);
    std::string error;
    // A malformed patch is the caller's mistake and gets the schema error. A patch that is well
    // formed but fails on this document gets -1.
    if (const int rc =
            dovrik_json_patch_apply(&document, dovrik_pack_items(call.args, "patch"), &error))
      return call.answer(rc == DOVRIK_JSON_PATCH_MALFORMED ? DOVRIK_ERR_TOOL_SCHEMA : -1,
                         "json_patch: %s", error.c_str());
    document.write(*document.root(), &text);
    // Checked before the comparison, since an incomplete text would make `changes` meaningless.
    if (text.failed() || before.failed()) return call.answer(-1, "out of memory");
    changes = text.view() != before.view();
    // True if the first newline is not the last byte. "{}\n" has it at 2 and 3 - 1 is 2, so
    // nothing is lost; "{\n}\n" has it at 1, below 3. Without a newline, find gives npos, which is
    // not below the size.
    loses_lines = old.view().find('\n') < old.size() - 1;
    return 0;
  }

  int save() const {
    // Leaving the file alone also keeps its layout, which a rewrite would drop even though no
    // value differs.
    if (!changes)
      return call.answer(0, "json_patch: %s — %zu op(s) applied, nothing changed, nothing written",
                         path, count);
    char* error = nullptr;
    // The diff of a document in one line shows little: the user gets a summary.
    const int rc = dovrik_tools_replace_file(path, text.view(), &seen, call.arena, nullptr, &error);
    // The file no longer matches `seen`. Writing would discard the other program's change, so the
    // call fails and the caller has to start from the new content.
    if (rc == DOVRIK_FILE_CHANGED)
      return call.answer(-1, "json_patch: %s was changed by another program; nothing written",
                         path);
    if (rc != 0) return call.answer(-1, "json_patch: %s", error);
    const char* layout = loses_lines ? ". It is one line now, without its old layout" : "";
    // Both the context and its diff slot are optional. The answer below goes out either way.
    if (call.ctx && call.ctx->diff_out)
      *call.ctx->diff_out =
          dovrik_arena_sprintf(call.arena, "json_patch: %s — %zu op(s), %zu bytes written%s", path,
                               count, text.size(), layout);
    return call.answer(0, "json_patch: %s — %zu op(s) applied, %zu bytes written%s", path, count,
                       text.size(), layout);
  }
};

int dovrik_tool_json_patch(const dovrik_pack_call_t& call) {
  patch_t patch = {call};
  if (const int rc = patch.locate()) return rc;
  // Taken after locate, which supplies the path, and before apply reads the file. It lasts until
  // the function returns, so the read and the write fall under one hold.
  const dovrik_tools_file_hold_t hold(call.ctx, patch.path);
  if (!hold) return call.answer(-1, "json_patch: failed to acquire lock on %s", patch.path);
  if (const int rc = patch.apply()) return rc;
  // From here on a dry run goes its own way: the patch has been applied in memory, and the text is
  // returned in place of being saved.
  if (!call.dry_run()) return patch.save();
  const char* whole = patch.text.copy_to(call.arena);
  if (!whole) return call.answer(-1, "out of memory");
  return call.answer(0, "[dry_run] json_patch: %zu op(s) applied, %zu output bytes\n%s",
                     patch.count, patch.text.size(), whole);
}

// Runs the same steps as the tool but drops their error results: on a failure, or when no value
// changes, it shows nothing. It neither takes the hold nor calls save.
void show_json_patch(const dovrik_pack_call_t& call) {
  patch_t patch = {call};
  if (patch.locate() == 0 && patch.apply() == 0 && patch.changes)
    dovrik_edit_show_change(call.ctx, patch.path, patch.text.view());
}

// The two tools use `path` for different things. In json_extract it is a place inside the document
// and is listed under `others`; in json_patch it is the file, listed as both read and written.
const dovrik_tool_def_t tools[] = {
    {.name = "json_extract",
     .description = "Parse a JSON document and return a single value selected by a dotted path. "
                    "Integer path segments index arrays. Saves context budget when only a small "
                    "field of a large JSON response is needed.  Related: json_validate "
                    "(parse-only), json_patch (mutation), yaml_to_json (convert YAML first).",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("input":{"type":"string","description":"JSON document to inspect."},)"
         R"("path":{"type":"string","description":"Dotted path. Integer segments index into )"
         R"(arrays. A `*` segment is a wildcard: matches every element of an array or every )"
         R"(value of an object, and the overall result becomes an array of all matches (empty )"
         R"(array if nothing matched). Examples: items.0.name, items.*.name, *.email"})"
         R"(},"required":["input","path"]})",
     .handler = dovrik_pack_handler<dovrik_tool_json_extract>,
     .state = PURE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read",
     .touches = {.others = "path"}},
    {.name = "json_patch",
     .description =
         "Apply an RFC 6902 JSON Patch (array of {op, path, value?} objects) to a JSON file.  "
         "Supported ops: add / remove / replace / test.  Survives reformatting / key reordering — "
         "safer than edit_file for structured config files (package.json / tsconfig.json / "
         ".dovrik/settings.json).  Path syntax: RFC 6901 (/foo/bar, /0/name, /a/-).",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("path":{"type":"string","description":"Absolute path to a JSON file.  The file is )"
         R"(parsed, mutated in memory, and written back atomically."},)"
         R"("patch":{"type":"array","items":{},"description":"RFC 6902 patch document — array )"
         R"(of {op, path, value?} objects.  Supported ops: add, remove, replace, test. move and )"
         R"(copy are reserved.", )"
         R"("examples":[[{"op":"add","path":"/scripts/lint","value":"eslint ."}], )"
         R"([{"op":"replace","path":"/version","value":"1.2.0"}], )"
         R"([{"op":"remove","path":"/old_field"}], )"
         R"([{"op":"test","path":"/name","value":"expected"}]]},)"
         R"("dry_run":{"type":"boolean","description":"Validate + compute the post-patch )"
         R"(document but do not touch the filesystem.  Returns the would-be content."})"
         R"(},"required":["path","patch"]})",
     .handler = dovrik_pack_handler<dovrik_tool_json_patch>,
     .state = FS_WRITE,
     .risk_level = DOVRIK_RISK_WRITE,
     .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_json_patch>>,
     .preview = dovrik_pack_preview<show_json_patch>,
     .permission_group = "edit",
     .touches = {.reads = "path", .writes = "path", .others = "patch"}},
};

}  // namespace

int dovrik_tools_register_json() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
