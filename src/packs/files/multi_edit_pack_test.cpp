/*
 * Runs the file-editing tools on small files in a scratch project and compares their answers and
 * the files they leave. A row holds a name, shell commands that prepare, the tool, its arguments,
 * a part of the answer and a shell check; a leading '!' marks the answer of a refused call. The
 * rows share one project, so a file left by one row is the input of later ones and their order
 * matters.
 */
#include "packs/pack_testing.h"
#include "tools/files/read_paths.h"

namespace {

// The first row leaves f as 'd d d' after 1 + 3 replacements, and the next three need it that way.
// The links row leaves x in a and z in b for the rows after it.
constexpr dovrik_pack_case_t cases[] = {
    {"an edit sees the one before", "printf 'a b b' >f; chmod 750 f", "multi_edit",
     R"({"file_path":"f","edits":[{"old_string":"a","new_string":"c"},
         {"old_string":"[bc]","new_string":"d","match_mode":"regex","replace_all":true}]})",
     "applied 2 edits (4 replacements)", "is f 'd d d' && test -x f"},
    {"all or nothing", "", "multi_edit",
     R"({"file_path":"f","edits":[{"old_string":"d d d","new_string":"e"},
         {"old_string":"d","new_string":""}]})",
     "!Nothing was written, not even the edits before this one. Line numbers and quotes belong to "
     "the text after those edits.\\nedits[1]: 'old_string' not found",
     "is f 'd d d'"},
    {"ambiguity", "", "multi_edit",
     R"({"file_path":"f","edits":[{"old_string":"d","new_string":"e"}]})", "!appears 3 times"},
    {"a dry run", "", "multi_edit",
     R"({"file_path":"f","edits":[{"old_string":"d d d","new_string":"e"}],"dry_run":true})",
     "diff follows", "is f 'd d d'"},
    {"a later file fails", "printf 1 >a; printf 2 >b; ln -s b link", "edit_files",
     R"({"edits":[{"file_path":"a","old_string":"1","new_string":"x"},
         {"path":"b","old_string":"3","new_string":"y"}]})",
     "!Nothing was written.\\nedits[0]", "is a 1 && ! ls -A | grep dovrik_"},
    {"files are edited through links", "", "edit_files",
     R"({"edits":[{"file_path":"a","old_string":"1","new_string":"x"},
         {"path":"b","old_string":"2","new_string":"y"},
         {"path":"link","old_string":"y","new_string":"z"}]})",
     "2 file(s) updated, 3 edit(s)", "is a x && is b z && test -L link"},
    {"scattered edits", "", "edit_files",
     R"({"edits":[{"path":"a","old_string":"x","new_string":"1"},
         {"path":"b","old_string":"z","new_string":"2"},
         {"path":"./a","old_string":"1","new_string":"3"}]})",
     "!not contiguous"},
    {"every path is judged", "printf k >.env", "edit_files",
     R"({"edits":[{"path":"a","old_string":"x","new_string":"1"},
         {"path":".env","old_string":"k","new_string":"2"}]})",
     "!permission denied", "is a x && is .env k"},
    {"a pipe", "mkfifo pipe", "edit_files",
     R"({"edits":[{"path":"pipe","old_string":"x","new_string":"1"}]})", "!not a regular file"},
};

// These rows rely on the x that the first table left in a, and check that a refusal doesn't change
// it.
constexpr dovrik_pack_case_t unread_cases[] = {
    {"multi_edit wants the file read", "", "multi_edit",
     R"({"file_path":"a","edits":[{"old_string":"x","new_string":"1"}]})", "!read", "is a x"},
    {"so does edit_files", "", "edit_files",
     R"({"edits":[{"path":"a","old_string":"x","new_string":"1"}]})", "!read", "is a x"},
    {"and apply_context_patch", "", "apply_context_patch",
     R"({"patch":"*** Begin Patch\n*** Update File: a\n-x\n+1\n*** End Patch"})", "!read",
     "is a x"},
};

}  // namespace

int test_multi_edit_pack() {
  dovrik_test_plan(std::size(cases) + std::size(unread_cases));
  dovrik_pack_project_t project;
  project.run(cases);
  // The first table runs without a record of read paths, so its edits need no reading first. From
  // here the record exists but is empty, so a counts as unread.
  project.ctx.read_paths = dovrik_read_paths_alloc();
  project.run(unread_cases);
  // Freed after the last run that uses it.
  dovrik_read_paths_free(project.ctx.read_paths);
  return dovrik_test_done();
}
