// packs/vcs/git_run.h — runs git without pager, colours, editor or prompts, in the C locale.
//
// A repository's configuration can name programs that git starts while it only reads. A repository
// may come from anywhere, so calls that nobody was asked about must not start these.
#pragma once

#include <map>

#include "packs/vcs/vcs_command.h"

enum dovrik_git_trust_t {
  // Git does what the repository says, and what it starts is confined, but for what signs and logs
  // in.
  DOVRIK_GIT_TRUSTED,
  DOVRIK_GIT_ENCLOSED,    // git itself is confined too: it writes to the repository only
  DOVRIK_GIT_PUBLISHING,  // git gets the tokens that remotes ask for
  // None of the repository's programs runs; the user's own filters do.
  DOVRIK_GIT_READING,
  DOVRIK_GIT_CONNECTING,  // those that reach a remote may run: the caller has seen to them
};

// Runs a reading command. `ctx` tells whether there is a sandbox; it may be NULL for one that looks
// at no file and no signature. As all of these, it fails in a repository that puts its work tree
// outside the project.
dovrik_vcs_output_t dovrik_git_run(const dovrik_tool_ctx_t* ctx, const dovrik_vcs_words_t& words,
                                   int timeout_ms = 60000);

// Hands each line of a reading command to `each`. False when it was refused or failed.
bool dovrik_git_read_lines(const dovrik_tool_ctx_t* ctx, const dovrik_vcs_words_t& words,
                           int timeout_ms, dovrik_proc_line_fn each, void* user);

// Runs the command unless it was refused, and makes the outcome its call's result.
int dovrik_git_answer(const dovrik_vcs_command_t& command, dovrik_git_trust_t trust,
                      const std::string& lead = "");

// Refuses a command that would take in an untracked file which the model may not read: from the
// index or a stash the reading tools would show it. No `pathspecs` stands for the whole work tree.
void dovrik_git_screen_untracked(dovrik_vcs_command_t* command, const dovrik_vcs_words_t& pathspecs,
                                 bool ignored_too);

// git's configuration for the working directory, by who has set it. Filters and merge drivers whose
// program only the project has are the repository's where `ctx` has a sandbox: they run there.
struct dovrik_git_config_t {
  std::map<std::string, std::string> user, repository;
  std::string error;  // why it could not be read

  explicit dovrik_git_config_t(const dovrik_tool_ctx_t* ctx = nullptr);
  bool has(const std::string& key) const { return user.count(key) || repository.count(key); }
  // Takes what the user has set below this prefix for the repository's.
  void disown(const std::string& prefix);
  // Would reaching a remote start a program that the repository names, overwrite such a file, or go
  // by such a proxy? True when that is unknown.
  bool names_transport_program() const;
};
