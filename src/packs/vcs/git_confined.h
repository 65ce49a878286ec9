// packs/vcs/git_confined.h — has git start the programs of a repository as the model's own commands
// start.
//
// Hooks, filters, merge drivers and the far side of a push within the project run what the
// project's files say, which the model may have written. Git itself mostly goes on as it is: it
// changes its configuration, signs and logs in. It is sent to scripts that confine what it starts.
#pragma once

#include <string>
#include <vector>

#include "packs/vcs/git_run.h"
#include "tools/permission/confinement.h"
#include "tools/tool.h"

class dovrik_git_confined_t {
 public:
  dovrik_git_confined_t() = default;
  dovrik_git_confined_t(const dovrik_git_confined_t&) = delete;
  dovrik_git_confined_t& operator=(const dovrik_git_confined_t&) = delete;
  ~dovrik_git_confined_t();

  // Adds the options for it to the words "git", …, or confines git as a whole where it is to be
  // enclosed. Holds as long as this object. Without a sandbox or wrapper git hands its environment
  // on, so that only the tokens for its login must be kept from what it starts. NULL, or why git
  // must not run.
  const char* install(const dovrik_tool_ctx_t* ctx, dovrik_git_trust_t trust,
                      std::vector<std::string>* words);

 private:
  struct places_t;
  void guard(const places_t& places, dovrik_confinement_t* needs);
  void stand_in(const std::string& path, std::string_view text);
  bool write_script(const std::string& name, const std::string& command);
  bool confine_hooks(const places_t& places, std::vector<std::string>* options);
  bool confine_settings(const dovrik_tool_ctx_t* ctx, const places_t& places,
                        std::vector<std::string>* options);

  std::string prefix_;             // of a command line, what confines it
  std::string inner_path_;         // lines that find out PATH for it
  std::string folder_;             // of the scripts
  std::vector<std::string> made_;  // files to remove
  std::string head_path_, head_;   // what git knows the repository by
};
