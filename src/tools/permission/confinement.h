// tools/permission/confinement.h — how every program starts that may run what the model has
// written: commands, builds and tests, the verify command, git with its hooks.
//
// Such a program sees no keys and tokens, and runs in the sandbox or in the operator's wrapper. The
// user's own hooks, tool servers and language servers start without this.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/program_run.h"
#include "tools/tool.h"

// What one program needs beyond that.
struct dovrik_confinement_t {
  // It runs nothing that the model could have written: no sandbox, but this environment. While
  // commands have one, PATH is dovrik_tools_outer_path there.
  bool is_harmless = false;
  const char* workdir = nullptr;       // the real path of the folder that it works in; NULL: ours
  const dovrik_json_t* env = nullptr;  // an object of further variables
  bool takes_input = false;            // somebody can type, so it gets the user's editor
  // It logs in to other repositories: it gets the tokens for that, but never a model's key.
  bool logs_in = false;
  // What it leaves running is ended and named. The sandbox does that before anybody could look, so
  // the output ends with dovrik_ended_jobs_note there; otherwise it is up to dovrik_program_run.
  bool ends_jobs = false;
  // Its words become part of other command lines, which can't hand on what dovrik_program_t keeps.
  bool is_prefix = false;
  // Real paths. What the sandbox guards in the first stays guarded; the second come last.
  std::vector<std::string> writable = {}, read_only = {};
};

// Puts what confines the program in front of its words, and gives it an environment that lives in
// the arena. NULL, or a sentence that says why it can't run.
const char* dovrik_confine(dovrik_program_t* program, const dovrik_tool_ctx_t* ctx,
                           dovrik_arena_t* arena, const dovrik_confinement_t& needs = {});

// The sandbox fails to start when a service ends at that very moment whose socket it was to hide.
// True when the output of a run tells that: the program has not begun, and can be run again.
bool dovrik_confine_again(const dovrik_program_t& program, std::string_view output);

// What the model reads about jobs that were ended because their program had.
std::string dovrik_ended_jobs_note(const std::string& commands);

// The sandbox as the next command will find it. In the operator's wrapper there is none.
struct dovrik_sandbox_t {
  bool is_on = false;
  bool has_network = false;
  std::vector<std::string> writable = {};  // what the user opened besides the working directory
  bool can_start = true;                   // not where a folder to be opened is missing
  std::vector<std::string> complaints =
      {};  // a sentence for each value that doesn't do what it says
};
dovrik_sandbox_t dovrik_sandbox_now(const dovrik_tool_ctx_t* ctx);

// Is a sandbox or a wrapper in force?
bool dovrik_confinement_applies(const dovrik_tool_ctx_t* ctx);

// 1 with the backend's name when a sandbox program is on PATH, else 0. `buf` may be NULL.
int dovrik_bash_sandbox_backend(char* buf, size_t cap);
