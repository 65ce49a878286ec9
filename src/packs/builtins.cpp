/*
 * Fills the tool registry with the built-in tools, family by family, in the order of a table. Each
 * family has a function that adds its tools and returns their number, or a negative code on
 * failure. A family that depends on an outside program is left out when that program is not found.
 * A second table describes the optional families to the registry and is handed over before any
 * tool is added. Once the registry holds tools, a further call adds none.
 */
#include "packs/builtins.h"

#include "tools/permission/tool_paths.h"
#include "tools/tool_registry.h"

// A new pack needs its declaration here and a row in `families`. Its function must stand outside
// any unnamed namespace, or the linker won't find it.
int dovrik_tools_register_results();
int dovrik_tools_register_tasks();
int dovrik_tools_register_media();
int dovrik_tools_register_todo();
int dovrik_tools_register_interaction();
int dovrik_tools_register_meta();
int dovrik_tools_register_env();
int dovrik_tools_register_memory();
int dovrik_tools_register_context();
int dovrik_tools_register_process();
int dovrik_tools_register_bash();
int dovrik_tools_register_file_tools();
int dovrik_tools_register_file_info();
int dovrik_tools_register_watch();
int dovrik_tools_register_archive();
int dovrik_tools_register_pdf();
int dovrik_tools_register_image_convert();
int dovrik_tools_register_run_tests();
int dovrik_tools_register_json();
int dovrik_tools_register_text();
int dovrik_tools_register_codec();
int dovrik_tools_register_calculate();
int dovrik_tools_register_build();
int dovrik_tools_register_yaml();
int dovrik_tools_register_web();
int dovrik_tools_register_attach_file();
int dovrik_tools_register_diff_dirs();
int dovrik_tools_register_diff_files();
int dovrik_tools_register_git();
int dovrik_tools_register_svn();
int dovrik_tools_register_agent_coord();
int dovrik_tools_register_parallel();

int dovrik_tools_git_count();
int dovrik_tools_svn_count();
int dovrik_lsp_tools_count();
void dovrik_tools_git_foreach(dovrik_tool_each_fn fn, void* user);
void dovrik_tools_svn_foreach(dovrik_tool_each_fn fn, void* user);
void dovrik_lsp_tools_foreach(dovrik_tool_each_fn fn, void* user);

namespace {

// In catalogue order. `program` must be on PATH for the family to be of use.
const struct {
  // Gives the number of tools added, which goes into the total; a negative number stops the
  // registration.
  int (*add)();
  // Null for a family that needs no outside program and is added without a look at PATH.
  const char* program;
} families[] = {
    {dovrik_tools_register_results, nullptr},  // the readers of stored results
    {dovrik_tools_register_tasks, nullptr},       {dovrik_tools_register_media, nullptr},
    {dovrik_tools_register_todo, nullptr},        {dovrik_tools_register_interaction, nullptr},
    {dovrik_tools_register_meta, nullptr},        {dovrik_tools_register_env, nullptr},
    {dovrik_tools_register_memory, nullptr},      {dovrik_tools_register_context, nullptr},
    {dovrik_tools_register_process, nullptr},     {dovrik_tools_register_bash, nullptr},
    {dovrik_tools_register_file_tools, nullptr},  {dovrik_tools_register_file_info, nullptr},
    {dovrik_tools_register_watch, nullptr},       {dovrik_tools_register_archive, nullptr},
    {dovrik_tools_register_pdf, nullptr},         {dovrik_tools_register_image_convert, nullptr},
    {dovrik_tools_register_run_tests, nullptr},   {dovrik_tools_register_json, nullptr},
    {dovrik_tools_register_text, nullptr},        {dovrik_tools_register_codec, nullptr},
    {dovrik_tools_register_calculate, nullptr},   {dovrik_tools_register_build, nullptr},
    {dovrik_tools_register_yaml, nullptr},        {dovrik_tools_register_web, nullptr},
    {dovrik_tools_register_attach_file, nullptr}, {dovrik_tools_register_diff_dirs, nullptr},
    {dovrik_tools_register_diff_files, nullptr},  {dovrik_tools_register_git, "git"},
    {dovrik_tools_register_svn, "svn"},           {dovrik_tools_register_agent_coord, nullptr},
    {dovrik_tools_register_parallel, nullptr},
};

// git and svn stand in both tables: the one above adds their tools if the program is there, while
// this one describes them to the registry in either case. The clangd family has no row above.
const dovrik_tool_optional_family_t optional_families[] = {
    {"git", "git", "git_diff", dovrik_tools_git_count, dovrik_tools_git_foreach},
    {"svn", "svn", "svn_diff", dovrik_tools_svn_count, dovrik_tools_svn_foreach},
    {"clangd", "lsp", "lsp_diagnostics", dovrik_lsp_tools_count, dovrik_lsp_tools_foreach},
};

}  // namespace

// Returns the number of tools added, 0 if the registry was filled before, or the negative code of
// the first family that failed.
int dovrik_tools_register_builtins() {
  // Comes before the early return, so the table is set on every call.
  dovrik_tools_set_optional_families(optional_families);
  if (dovrik_tools_count()) return 0;
  int total = 0;
  for (const auto& family : families) {
    // A missing program is no error: the family is skipped and adds nothing to the total.
    if (family.program && dovrik_tools_outer_program(family.program).empty()) continue;
    const int count = family.add();
    // The families behind the failed one are not tried, and those before it are not taken back.
    if (count < 0) return count;
    total += count;
  }
  return total;
}
