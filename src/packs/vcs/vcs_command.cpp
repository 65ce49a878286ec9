#include "packs/vcs/vcs_command.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstring>

#include "packs/commands/program_text.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

using self_t = dovrik_vcs_command_t;

bool dovrik_vcs_exists_above(const char* name) {
  char folder[PATH_MAX];
  if (!getcwd(folder, sizeof folder)) return false;
  for (std::string at = folder;; at.resize(at.rfind('/'))) {
    if (access((at + "/" + name).c_str(), F_OK) == 0 || errno == ENOTDIR) return true;
    if (at.find('/') == at.npos) return false;
  }
}

self_t& dovrik_vcs_command_t::add(std::string word) {
  words_.push_back(std::move(word));
  return *this;
}

self_t& dovrik_vcs_command_t::flags(std::initializer_list<flag_t> flags) {
  for (const flag_t& flag : flags)
    if (call.flag(flag.key)) add(flag.option);
  return *this;
}

self_t& dovrik_vcs_command_t::number(const char* key, const char* option, int least) {
  const int value = dovrik_tools_arg_int(call.args, key, least - 1);
  return value >= least ? add(option + std::to_string(value)) : *this;
}

self_t& dovrik_vcs_command_t::joined(const char* key, const char* option,
                                     dovrik_vcs_limit_t limit) {
  return *call.str(key) ? check(key, limit).add(std::string(option) + call.str(key)) : *this;
}

self_t& dovrik_vcs_command_t::separate(const char* key, const char* option,
                                       dovrik_vcs_limit_t limit) {
  return *call.str(key) ? check(key, limit).add(option).add(call.str(key)) : *this;
}

self_t& dovrik_vcs_command_t::operand(const char* key, dovrik_vcs_limit_t limit,
                                      const char* fallback) {
  const char* value = *call.str(key) ? call.str(key) : fallback;
  check(key, limit);
  if (*value == '-') refuse(std::string("'") + key + "' invalid (a leading '-' is not allowed)");
  return *value ? add(value) : *this;
}

self_t& dovrik_vcs_command_t::paths(const char* key) {
  const dovrik_vcs_words_t paths = dovrik_vcs_paths(call.args, key);
  // To both programs no path means all paths.
  if (paths.empty() && !dovrik_pack_items(call.args, key).empty())
    refuse(std::string("'") + key + "' holds only empty strings");
  if (!paths.empty()) add("--");
  words_.insert(words_.end(), paths.begin(), paths.end());
  return *this;
}

self_t& dovrik_vcs_command_t::check(const char* key, dovrik_vcs_limit_t limit) {
  const char* value = call.str(key);
  if (limit.max == 0 ||
      (strlen(value) <= limit.max && !strpbrk(value, "\r\n") && !(limit.no_dash && *value == '-')))
    return *this;
  return refuse(std::string("'") + key + "' invalid (" + (limit.no_dash ? "no leading '-', " : "") +
                "max " + std::to_string(limit.max) + limit.unit + ", no CR/LF)");
}

self_t& dovrik_vcs_command_t::require(const char* key, const char* op) {
  if (*call.str(key) || !dovrik_pack_items(call.args, key).empty()) return *this;
  return refuse(std::string("'") + key +
                (op ? std::string("' required for ") + op : "' is required"));
}

self_t& dovrik_vcs_command_t::refuse(const std::string& why, int code) {
  if (!error_) error_ = call.answer(code, "%s: %s", tool_, why.c_str());
  return *this;
}

dovrik_vcs_words_t dovrik_vcs_paths(const dovrik_json_t* args, const char* key) {
  dovrik_vcs_words_t paths = {dovrik_tools_arg_str(args, key)};
  for (const dovrik_json_t& item : dovrik_pack_items(args, key))
    paths.push_back(dovrik_json_str(&item, ""));
  std::erase(paths, "");
  return paths;
}

dovrik_program_t dovrik_vcs_program(dovrik_vcs_words_t words, int timeout_ms) {
  words[0] = dovrik_tools_outer_program(words[0].c_str());
  return {std::move(words), nullptr, 512 << 10, timeout_ms};
}

dovrik_vcs_output_t dovrik_vcs_run(const std::string& name, const dovrik_program_t& program,
                                   const char* limit_option) {
  const dovrik_program_result_t result = dovrik_program_run(program);
  if (!result.started) return {-1, "posix_spawnp(" + name + ") failed"};
  const dovrik_arena_scope_t scratch(1024);
  const std::string hint = name + " output exceeded cap; narrow the request (specific paths, " +
                           limit_option + ", etc.)";
  std::string text = dovrik_program_text(result, hint.c_str(), scratch);
  if (result.status == DOVRIK_PROC_INTERRUPTED) text += "\n" + name + " was interrupted";
  if (result.status == DOVRIK_PROC_TIMEOUT) {
    const char* marker = dovrik_tools_truncation_marker(
        scratch, "timeout", text.size(), 0, (name + " did not finish within the deadline").c_str());
    text += std::string("\n") + (marker ? marker : "") +
            " [timeout=" + std::to_string(program.timeout_ms) + "ms]";
  }
  return {result.exit_code, std::move(text)};
}

int dovrik_vcs_answer(const dovrik_pack_call_t& call, const dovrik_vcs_output_t& output,
                      const std::string& lead) {
  if (output.code <= 0) return call.answer(output.code, "%s%s", lead.c_str(), output.text.c_str());
  return call.answer(0, "%s%s\n[exit code: %d]", lead.c_str(), output.text.c_str(), output.code);
}

void dovrik_vcs_leave_summary(const dovrik_vcs_command_t& command, dovrik_vcs_summary_fn summary) {
  const dovrik_pack_call_t& call = command.call;
  if (command.error() || !call.ctx || !call.ctx->diff_out) return;
  const std::string text = summary(call);
  if (!text.empty()) *call.ctx->diff_out = dovrik_arena_strdup(call.arena, text.c_str());
}
