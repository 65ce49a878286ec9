#include "packs/builtins.h"

#include "tools/tool_output.h"
#include "tools/tool_registry.h"

// Packs are found by the linker alone: one that is not part of the build has a null address.
#define WEAK __attribute__((weak))
int dovrik_tools_register_results() WEAK;
int dovrik_tools_register_tasks() WEAK;
int dovrik_tools_register_media() WEAK;
int dovrik_tools_register_todo() WEAK;
int dovrik_tools_register_interaction() WEAK;
int dovrik_tools_register_meta() WEAK;
int dovrik_tools_register_env() WEAK;
int dovrik_tools_register_memory() WEAK;
int dovrik_tools_register_context() WEAK;
int dovrik_tools_register_process() WEAK;
int dovrik_tools_register_bash() WEAK;
int dovrik_tools_register_file_tools() WEAK;
int dovrik_tools_register_file_info() WEAK;
int dovrik_tools_register_watch() WEAK;
int dovrik_tools_register_archive() WEAK;
int dovrik_tools_register_pdf() WEAK;
int dovrik_tools_register_image_convert() WEAK;
int dovrik_tools_register_run_tests() WEAK;
int dovrik_tools_register_json() WEAK;
int dovrik_tools_register_text() WEAK;
int dovrik_tools_register_codec() WEAK;
int dovrik_tools_register_calculate() WEAK;
int dovrik_tools_register_build() WEAK;
int dovrik_tools_register_yaml() WEAK;
int dovrik_tools_register_web() WEAK;
int dovrik_tools_register_attach_file() WEAK;
int dovrik_tools_register_diff_dirs() WEAK;
int dovrik_tools_register_diff_files() WEAK;
int dovrik_tools_register_git() WEAK;
int dovrik_tools_register_svn() WEAK;
int dovrik_tools_register_agent_coord() WEAK;
int dovrik_tools_register_parallel() WEAK;

int dovrik_tools_git_count() WEAK;
int dovrik_tools_svn_count() WEAK;
int dovrik_lsp_tools_count() WEAK;
void dovrik_tools_git_foreach(dovrik_tool_each_fn fn, void* user) WEAK;
void dovrik_tools_svn_foreach(dovrik_tool_each_fn fn, void* user) WEAK;
void dovrik_lsp_tools_foreach(dovrik_tool_each_fn fn, void* user) WEAK;
#undef WEAK

namespace {

// In catalogue order. `program` must be on PATH for the family to be of use.
const struct {
  int (*add)();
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

const dovrik_tool_optional_family_t optional_families[] = {
    {"git", "git", "git_diff", dovrik_tools_git_count, dovrik_tools_git_foreach},
    {"svn", "svn", "svn_diff", dovrik_tools_svn_count, dovrik_tools_svn_foreach},
    {"clangd", "lsp", "lsp_diagnostics", dovrik_lsp_tools_count, dovrik_lsp_tools_foreach},
};

}  // namespace

int dovrik_tools_register_builtins() {
  dovrik_tools_set_optional_families(optional_families);
  if (dovrik_tools_count()) return 0;
  int total = 0;
  for (const auto& family : families) {
    if (!family.add || (family.program && !dovrik_tools_command_on_path(family.program))) continue;
    const int count = family.add();
    if (count < 0) return count;
    total += count;
  }
  return total;
}
