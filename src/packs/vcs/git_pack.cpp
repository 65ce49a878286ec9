// The git tools, in the order in which the model sees them.
#include <iterator>
#include <string_view>

#include "packs/vcs/git_tools.h"
#include "packs/vcs/vcs_command.h"
#include "tools/tool_registry.h"

namespace {

constexpr const dovrik_tool_def_t* tools[] = {
    &dovrik_git_diff,  &dovrik_git_status, &dovrik_git_log,      &dovrik_git_show,
    &dovrik_git_add,   &dovrik_git_commit, &dovrik_git_checkout, &dovrik_git_branch,
    &dovrik_git_push,  &dovrik_git_merge,  &dovrik_git_reset,    &dovrik_git_stash,
    &dovrik_git_fetch, &dovrik_git_blame,  &dovrik_git_tag,      &dovrik_git_remote,
};

}  // namespace

// At most one prefix is taken off, as a name can't start with both: "refs/heads/main" and
// "heads/main" count as main, but "refs/heads/heads/main" leaves "heads/main", a different branch.
// Case matters.
bool dovrik_git_is_protected_branch(const char* name) {
  std::string_view branch = name;
  for (const std::string_view prefix : {"refs/heads/", "heads/"})
    if (std::string_view(name).starts_with(prefix)) branch.remove_prefix(prefix.size());
  return branch == "main" || branch == "master";
}

bool dovrik_git_is_of_use(const dovrik_api_config_t*) {
  return dovrik_vcs_exists_above(".git/HEAD");
}

int dovrik_tools_git_count() {
  return std::size(tools);
}

void dovrik_tools_git_foreach(dovrik_tool_each_fn fn, void* user) {
  for (const dovrik_tool_def_t* tool : tools) fn(tool, user);
}

// The first tool that fails ends the loop with its code, and those before it stay registered.
// Success returns the number of tools, so a caller can't take a result other than 0 for failure.
int dovrik_tools_register_git() {
  for (const dovrik_tool_def_t* tool : tools)
    if (const int rc = dovrik_tools_register(tool)) return rc;
  return dovrik_tools_git_count();
}
