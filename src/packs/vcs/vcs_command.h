// packs/vcs/vcs_command.h — turns the arguments of a call into a command line for git or svn, and
// the program's output into the call's result.
//
// No value of the model's gets to where it could be taken for an option: it is joined to its own
// option, follows one that takes a value, stands behind "--", or must not begin with "-".
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "packs/pack_call.h"
#include "platform/program_run.h"

using dovrik_vcs_words_t = std::vector<std::string>;

// The most bytes of a value, which then must be on one line too.
struct dovrik_vcs_limit_t {
  size_t max = 0;               // 0: any text
  const char* unit = " chars";  // in the refusal
  bool no_dash = false;         // must not begin with "-"
};

// Each step adds its words when the call has the argument: a true boolean, a text that is not
// empty. The first refusal becomes the call's result and is kept in error().
class dovrik_vcs_command_t {
 public:
  using self_t = dovrik_vcs_command_t;
  struct flag_t {
    const char *key, *option;
  };

  dovrik_vcs_command_t(const dovrik_pack_call_t& call, const char* tool, dovrik_vcs_words_t words)
      : call(call), tool_(tool), words_(std::move(words)) {}

  self_t& add(std::string word);
  self_t& flags(std::initializer_list<flag_t> flags);
  self_t& number(const char* key, const char* option, int least);  // joined, unless it is less
  self_t& joined(const char* key, const char* option, dovrik_vcs_limit_t limit);
  self_t& separate(const char* key, const char* option, dovrik_vcs_limit_t limit = {});
  self_t& operand(const char* key, dovrik_vcs_limit_t limit = {}, const char* fallback = "");
  self_t& paths(const char* key);  // "--" and a text, or all texts of an array

  self_t& check(const char* key, dovrik_vcs_limit_t limit);
  self_t& require(const char* key, const char* op = nullptr);  // a text, or an array with elements
  self_t& refuse(const std::string& why, int code = DOVRIK_ERR_TOOL_SCHEMA);
  self_t& unknown_op() { return refuse(std::string("unknown op '") + call.str("op") + "'"); }

  int error() const { return error_; }
  const dovrik_vcs_words_t& words() const { return words_; }

  const dovrik_pack_call_t& call;

 private:
  const char* tool_;
  dovrik_vcs_words_t words_;
  int error_ = 0;
};

// The paths that an argument names, without empty ones.
dovrik_vcs_words_t dovrik_vcs_paths(const dovrik_json_t* args, const char* key);

// Is there such a file in a folder of the working directory or above it? Also where a file stands
// in for that folder, as git has it in linked work trees.
bool dovrik_vcs_exists_above(const char* name);

struct dovrik_vcs_output_t {
  int code;  // the exit status; -1 when the program did not run to its end
  std::string text;
};

dovrik_program_t dovrik_vcs_program(dovrik_vcs_words_t words, int timeout_ms);
// Runs it. `name` is for messages; `limit_option` is what the hint behind too much output
// recommends.
dovrik_vcs_output_t dovrik_vcs_run(const std::string& name, const dovrik_program_t& program,
                                   const char* limit_option);

// The program's own failure is no failure of the tool: the model reads its words and its exit code.
int dovrik_vcs_answer(const dovrik_pack_call_t& call, const dovrik_vcs_output_t& output,
                      const std::string& lead = "");

// An account, for the user, of what the call is about to change; "" for nothing. A tool gives it
// with the question and, since not every call is asked about, again with the result.
using dovrik_vcs_summary_fn = std::string(const dovrik_pack_call_t& call);

template <dovrik_vcs_summary_fn summary>
int dovrik_vcs_preview(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx) {
  char* unused = nullptr;
  dovrik_pack_show_head(ctx, summary({args, arena, ctx, &unused}));
  return 1;
}
// Before the command runs, unless that was refused.
void dovrik_vcs_leave_summary(const dovrik_vcs_command_t& command, dovrik_vcs_summary_fn summary);
