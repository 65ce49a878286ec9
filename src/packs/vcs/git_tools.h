// packs/vcs/git_tools.h — the records of the git tools, for git_pack.cpp to put in order.
#pragma once

#include "tools/tool.h"

// git_inspect.cpp: they only read.
extern const dovrik_tool_def_t dovrik_git_diff, dovrik_git_status, dovrik_git_log, dovrik_git_show,
    dovrik_git_blame;
// git_worktree.cpp: they change files, the index or the current branch's commit.
extern const dovrik_tool_def_t dovrik_git_add, dovrik_git_commit, dovrik_git_checkout,
    dovrik_git_reset, dovrik_git_merge;
// git_refs.cpp: some of their operations only read.
extern const dovrik_tool_def_t dovrik_git_branch, dovrik_git_stash, dovrik_git_tag;
// git_remotes.cpp
extern const dovrik_tool_def_t dovrik_git_remote, dovrik_git_fetch, dovrik_git_push;

// Does the program stand in a work tree?
bool dovrik_git_is_of_use(const dovrik_api_config_t* api);

// Is it main or master, under any of the names that git knows them by?
bool dovrik_git_is_protected_branch(const char* name);
