/*
 * Runs two commands that the user configures, each by way of the shared turn state. The change
 * hook moves a token in the configuration along with every scan, so the next scan starts where the
 * last one ended. The verify command waits for the changed_files flag, runs confined like a tool,
 * and reports a failure to the conversation. Its last failure stays in verify_output, to tell a
 * repeated one from a new one.
 */
#include "agent/turn_commands.h"

#include <algorithm>
#include <span>
#include <string>

#include "agent/turn_calls.h"
#include "agent/turn_output.h"
#include "base/arena.h"
#include "base/fnmatch.h"
#include "platform/fswatch.h"
#include "platform/program_run.h"
#include "state/context.h"
#include "tools/files/read_paths.h"
#include "tools/permission/confinement.h"
#include "tools/tools_hooks.h"

namespace {

constexpr size_t events_max = 100;
constexpr size_t output_max = 8000;  // bytes of a failure that the model gets to see
// These 600,000 ms are also spelled out as "10 minutes" in the message of dovrik_turn_verify, so
// change both together.
constexpr int verify_timeout_ms = 600'000;

const char* change_payload(std::span<const dovrik_fswatch_event_t> events, dovrik_arena_t* arena) {
  const char* list =
      dovrik_fswatch_events_json(events.data(), std::min(events.size(), events_max), arena);
  return list ? dovrik_arena_sprintf(arena, R"({"events":%s})", list) : nullptr;
}

// The end of a build's output tells what went wrong, however long it was.
dovrik_program_result_t run_shell(dovrik_program_t program) {
  const auto keep_end = [](const char* line, size_t len, void* user) {
    auto* output = static_cast<std::string*>(user);
    output->append(line, len).push_back('\n');
    // Trimming waits until four times the limit is passed, so that long output is not moved at
    // each line: at 32,001 bytes the first 24,001 go and 8,000 stay.
    if (output->size() > 4 * output_max) output->erase(0, output->size() - output_max);
    return 0;
  };
  std::string output;
  program.timeout_ms = verify_timeout_ms;
  program.line_fn = keep_end;
  program.user = &output;
  dovrik_program_result_t outcome;
  do {
    // dovrik_confine_again may ask for another run; the result then holds the output of the last
    // one alone.
    output.clear();
    outcome = dovrik_program_run(program);
  } while (dovrik_confine_again(program, output));
  // The cut must not start inside a UTF-8 character, whose later bytes all look like 10xxxxxx. If
  // it falls behind the first byte of a three-byte character, two more bytes go and 7,998 remain.
  if (output.size() > output_max) {
    size_t from = output.size() - output_max;
    while (from < output.size() && (output[from] & 0xC0) == 0x80) from++;  // a whole character
    output.erase(0, from);
  }
  outcome.output = std::move(output);
  return outcome;
}

}  // namespace

void dovrik_turn_run_change_hook(dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  const char* hook = config->hook_file_change;
  if (!hook || !*hook || !config->fswatch || !config->hook_token) return;
  const dovrik_arena_scope_t arena;
  dovrik_fswatch_event_t* events;
  size_t count;
  if (!arena || dovrik_fswatch_scan(config->fswatch, arena, *config->hook_token, &events, &count,
                                    config->hook_token) != 0)
    return;
  // The siblings through which the tools replace a file are gone by now, and would fill the list.
  const auto is_sibling = [](const dovrik_fswatch_event_t& event) {
    return dovrik_fnmatch("*/.dovrik_*_??????.tmp", event.path, 0) == 0;
  };
  // remove_if only moves the events to keep to the front; the new count is what hides the rest.
  count = std::remove_if(events, events + count, is_sibling) - events;
  const char* payload = count > 0 ? change_payload({events, count}, arena) : nullptr;
  if (!payload) return;
  int status;
  dovrik_tools_run_hook(hook, payload, nullptr, 0, nullptr, 0, &status, nullptr);
  // What the hook itself changed is no news for it.
  dovrik_fswatch_scan(config->fswatch, arena, *config->hook_token, nullptr, nullptr,
                      config->hook_token);
}

void dovrik_turn_verify(dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  const char* command = config->verify_command;
  if (!command || !*command || !turn->changed_files) return;
  // Cleared before the run, so a failure is not verified again until another call changes files.
  turn->changed_files = false;
  dovrik_turn_info(turn, 0, ("Verifying: " + std::string(command)).c_str());
  // What it runs, such as a Makefile, may be the model's work.
  const dovrik_arena_scope_t arena;
  char note[DOVRIK_TURN_NOTE_CAP];
  const dovrik_tool_ctx_t ctx = dovrik_turn_tool_ctx(turn, note);
  dovrik_program_t program = {.words = {"/bin/sh", "-c", command}};
  if (const char* error = dovrik_confine(&program, &ctx, arena, {.ends_jobs = true})) {
    dovrik_turn_info(turn, 1, (std::string("Not verified: ") + error).c_str());
    return;
  }
  dovrik_read_paths_look(config->read_paths);
  const dovrik_program_result_t outcome = run_shell(std::move(program));
  dovrik_read_paths_look(config->read_paths, DOVRIK_LOOK_COMMAND);
  if (!outcome.ended_jobs.empty())
    dovrik_turn_info(turn, 1, ("Left running, and ended: " + outcome.ended_jobs).c_str());
  // An interrupted run proves nothing, so verify_output still holds the failure before it.
  if (outcome.status == DOVRIK_PROC_INTERRUPTED) return;
  if (outcome.status != DOVRIK_PROC_TIMEOUT && outcome.exit_code == 0) {
    // After a success, even the same failure as before is news and is told in full.
    turn->verify_output.clear();
    return;
  }
  const std::string result = outcome.status == DOVRIK_PROC_TIMEOUT
                                 ? "no end after 10 minutes"
                                 : "exit " + std::to_string(outcome.exit_code);
  dovrik_turn_info(turn, 1, ("Verify failed: " + result).c_str());
  // The result is part of what gets compared: the same output with another exit code counts as a
  // new failure.
  std::string message = "[verify failed: " + result + "]\n" + outcome.output;
  // Silence would mean that the last change has helped.
  const bool known = message == turn->verify_output;
  dovrik_context_add_user(turn->context,
                          known ? "[verify failed again, with the same output]" : message.c_str());
  turn->verify_output = std::move(message);
}
