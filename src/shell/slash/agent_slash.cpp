// /agent-… and /subagent-…: the agents that files define, and the transcripts that subagents leave.
#include <charconv>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agent/compact/compaction.h"
#include "agent/subagents/subagent_plan.h"
#include "agent/subagents/subagent_store.h"
#include "base/arena.h"
#include "base/strutils.h"
#include "shell/footer.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "state/agents.h"
#include "state/context.h"
#include "state/session.h"
#include "state/system_prompt.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// Agent files come with projects, which are not trusted with the terminal.
std::string shown(const char* text, const char* fallback = "(none)") {
  // Whatever is not set is replaced by the fallback, so callers can pass optional fields as they
  // are. Text from files and from the user is brought into one printable line here before it
  // reaches the output.
  return dovrik_text_line(stdout, dovrik_is_set(text) ? text : fallback, false);
}

// --- Agents ---

bool has_word(const char* text, std::string_view word) {
  // Compares whole words, so "--include-hidden-too" does not match. The pointer is a copy, and the
  // caller's arguments stay untouched for the next call. Each pass takes at least one character,
  // which ends the loop.
  while (*text)
    if (dovrik_slash_take_word(&text) == word) return true;
  return false;
}

int dovrik_slash_cmd_agent_list(const char* args, void*) {
  // The agents are loaded into this arena and last until the function returns, so nothing of them
  // may be kept beyond it.
  const dovrik_arena_scope_t arena;
  if (!arena) return -1;
  dovrik_agent_t* agents;
  size_t count;
  // An error here only brings a warning, and the agents that were found are still listed.
  if (dovrik_agent_list(nullptr, arena, &agents, &count) != 0)
    dovrik_out_puts(stdout, "Warning: agent list encountered errors\n");
  if (count == 0)
    dovrik_out_puts(stdout, "No agents registered.\n");
  else
    dovrik_out_printf(stdout, "Loaded agents (%zu):\n", count);
  for (const dovrik_agent_t& agent : std::span(agents, count)) {
    // The number in the heading is that of the loaded agents, hidden ones included: with three
    // loaded and one hidden it says 3, and two entries follow unless --include-hidden is given.
    if (agent.hidden && !has_word(args, "--include-hidden")) continue;
    const std::string path = shown(agent.path, "(unknown)");
    dovrik_out_printf(
        stdout, "  - %s (%s): %s%s\n    max_rounds: %d, priority: %d, file: %s\n", agent.name,
        path.c_str(), shown(agent.description, "(no description)").c_str(),
        agent.hidden ? " [hidden]" : "", agent.max_rounds, agent.priority, path.c_str());
  }
  return 0;
}

// Fields that are not set show "(none)", while the model and the prompt extension get lines only
// when the agent has them. The extension is given by its size in bytes, not by its text.
void print_agent(const dovrik_agent_t& agent) {
  dovrik_out_printf(stdout,
                    "Agent: %s\n  Description: %s\n  Version: %s\n  Author: %s\n  Scope: %s\n"
                    "  File: %s\n  Max rounds: %d\n  Depth limit: %d\n  Hidden: %s\n",
                    agent.name, shown(agent.description).c_str(), shown(agent.version).c_str(),
                    shown(agent.author).c_str(), agent.scope, shown(agent.path).c_str(),
                    agent.max_rounds, agent.depth_limit, agent.hidden ? "yes" : "no");
  if (agent.model) dovrik_out_printf(stdout, "  Model override: %s\n", shown(agent.model).c_str());
  // An agent without a tool list of its own is marked as read-only by default, and the loop below
  // then prints nothing.
  dovrik_out_printf(stdout, "  Tools whitelist:%s\n",
                    agent.tool_count > 0 ? "" : " (default read-only)");
  for (const char* tool : std::span(agent.tools, size_t(agent.tool_count)))
    dovrik_out_printf(stdout, "    - %s\n", shown(tool).c_str());
  if (agent.system_prompt_append)
    dovrik_out_printf(
        stdout,
        "  System prompt extension:\n    ---\n    (system_prompt_append: %zu bytes)\n    ---\n",
        strlen(agent.system_prompt_append));
}

// A missing name and an unknown agent are answered with a message and count as handled, with
// result 0. Only a missing arena gives -1. The agent is read solely in the last branch, after
// loading has succeeded.
int dovrik_slash_cmd_agent_show(const char* args, void*) {
  const dovrik_arena_scope_t arena;
  const std::string name = dovrik_slash_take_word(&args);
  dovrik_agent_t agent;
  if (!arena) return -1;
  if (name.empty())
    dovrik_out_puts(stdout, "Usage: /agent-show <name>\n");
  else if (dovrik_agent_load(name.c_str(), nullptr, arena, &agent) != 0)
    dovrik_out_printf(stdout, "Agent '%s' not found.\n", shown(name.c_str()).c_str());
  else
    print_agent(agent);
  return 0;
}

// 0, also when the turn failed, which it has told; DENY for an agent without any tool.
int dovrik_slash_run_agent(const dovrik_agent_t& agent, const char* prompt) {
  // The agent runs as a turn of the user's own conversation, not in a separate one. Its tools,
  // limits and model go into local copies of the settings, so the state's own settings still hold
  // for the turns that follow.
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_context_t* context = state->session->context;
  dovrik_harness_config_t config = dovrik_repl_turn_config();
  std::vector<const char*> tools = dovrik_subagent_tools(&agent, false);
  if (tools.empty()) return DENY;  // an empty list would stand for all tools
  // The config only points at the vector's contents, so the vector must stay alive and unchanged
  // until the turn is over.
  config.whitelist = tools.data();
  config.whitelist_count = static_cast<int>(tools.size());
  // True only if the agent's file names tools. Otherwise the whitelist holds what
  // dovrik_subagent_tools chose for an agent without a list.
  config.offers_whitelist = agent.tool_count > 0;
  // With 0 or less the agent sets no limit, and that of the conversation stays.
  if (agent.max_rounds > 0) config.max_rounds = agent.max_rounds;

  // Declared outside the block below because config.api may point to it during the turn. Without a
  // model of the agent's own, it is not used.
  dovrik_api_config_t api = state->api;
  if (agent.model) {
    // Measured twice, and the order matters: the user's window has to be read before the second
    // measuring, with the agent's model, replaces it. With 128000 for the user, an agent's 32000
    // locks compaction, as does an equal 128000, while 200000 does not. The same model under both
    // never locks.
    dovrik_compact_measure(context, &config);
    const size_t users_window = dovrik_context_window(context);
    dovrik_api_config_set_model(&api, state->config, agent.model);
    config.api = &api;
    dovrik_compact_measure(context, &config);
    // The conversation is the user's, and must not be cut down to a guest's size. Where the windows
    // look alike, the agent's may only be unknown.
    config.compact.locked = strcmp(agent.model, state->api.model ?: "") != 0 &&
                            dovrik_context_window(context) <= users_window;
  }

  // The agent's instructions travel inside the message itself, ahead of the user's words, with a
  // first line that names the agent.
  std::string text =
      std::string("[agent: ") + agent.name + "]\n" + agent.body + "\n\nUser input: " + prompt;
  // Works on the joined text in place, so it covers the agent's body as well as the prompt. It
  // gets a pointer and a size, and the length of the string stays the same.
  dovrik_cli_defuse_rule_lines(text.data(), text.size());
  dovrik_repl_run_turn(text.c_str(), &config);
  // The measure still stands for the agent's settings, so it is taken again with the user's before
  // the footer is redrawn.
  dovrik_compact_measure(context, &state->turn_config);
  dovrik_footer_redraw();
  return 0;
}

// The parameter starts as all the arguments. Taking the name off moves it on, so from "tester fix
// it" it is left at "fix it".
int dovrik_slash_cmd_agent_run(const char* prompt, void*) {
  const std::string name = dovrik_slash_take_word(&prompt);
  // True without arguments and also with a name alone. The example is shown in the second case,
  // where the user already knows about the name.
  if (!*prompt) {
    dovrik_out_puts(stdout, "Usage: /agent-run <name> <prompt>\n");
    if (!name.empty())
      dovrik_out_puts(
          stdout,
          "Example: /agent-run security-auditor \"Check src/auth.c for vulnerabilities\"\n");
    return 0;
  }
  const dovrik_arena_scope_t arena;
  dovrik_agent_t agent;
  if (dovrik_agent_load(name.c_str(), nullptr, arena, &agent) != 0) {
    dovrik_out_printf(stdout, "Agent '%s' not found.\nUse /agent-list to see available agents.\n",
                      shown(name.c_str()).c_str());
    return 0;
  }
  // The prompt is made printable for this line only; the agent receives it unchanged.
  dovrik_out_printf(stdout, "[dovrik-agent-run] name=%s prompt=\"%s\"\n", agent.name,
                    shown(prompt).c_str());
  // Just a note: the run goes on below, and dovrik_slash_run_agent looks at neither field.
  if (agent.parallel || agent.resume)
    dovrik_out_puts(stdout,
                    "Note: parallel uses the harness's limited automatic batch path; resume is "
                    "parsed for future session replay, but has no runtime effect yet.\n");
  // A result other than 0 means that no turn was started, because the agent was left without
  // tools. A turn that failed has reported that itself and gives 0, so nothing is told twice.
  if (const int rc = dovrik_slash_run_agent(agent, prompt))
    dovrik_out_printf(stdout, "agent-run failed (rc=%d): none of the agent's tools exists\n", rc);
  return 0;
}

// --- Transcripts ---

int fail(const char* what) {
  // Gives -1 for the handlers to return, which sets a failed command apart from one that merely
  // printed its usage and returned 0.
  dovrik_out_printf(stdout, "Error: %s\n", what);
  return -1;
}

// An empty folder is no error: the heading is followed by "(none)" and the result is 0. Failing to
// find the folder and failing to read it have messages of their own.
int dovrik_slash_cmd_subagent_list(const char*, void*) {
  char folder[4096];
  std::vector<std::string> ids;
  if (dovrik_subagent_store_dir(folder, sizeof folder) != 0)
    return fail("cannot determine subagents directory");
  if (dovrik_subagent_store_list(folder, &ids) != 0) return fail("cannot list subagents directory");
  dovrik_out_puts(stdout, "Saved subagent transcripts:\n");
  for (const std::string& id : ids)
    dovrik_out_printf(stdout, "  - %s\n", shown(id.c_str()).c_str());
  if (ids.empty())
    dovrik_out_puts(stdout, "  (none)\n");
  else
    dovrik_out_printf(stdout, "Total: %zu transcript(s)\n", ids.size());
  return 0;
}

int dovrik_slash_cmd_subagent_resume(const char* args, void*) {
  // The fallback is empty in place of "(none)", so that missing arguments can be told from an id.
  // The whole of the arguments is taken as the id.
  const std::string id = shown(args, "");
  if (id.empty())
    dovrik_out_puts(
        stdout, "Usage: /subagent-resume <id>\nUse /subagent-list to see available transcripts.\n");
  else
    dovrik_out_printf(
        stdout,
        "Resuming subagent transcript: %s\n"
        "Note: This command is a placeholder for future session replay.\n"
        "To resume in a tool_task_run call, use: tool_task_run(resume_id=\"%s\", ...)\n",
        id.c_str(), id.c_str());
  return 0;
}

// False when the text is no count.
bool read_keep(std::string_view text, size_t* keep) {
  *keep = text.empty() ? DOVRIK_SUBAGENT_STORE_KEEP : 0;
  // Empty text keeps the default number and "all" keeps 0, that is, none. The comparison can be
  // exact because dispatch has trimmed the arguments.
  if (text.empty() || text == "all") return true;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *keep);
  // The number must fill the whole text: "25" is taken, "25x" stops early and is refused. A minus
  // sign and a number too large for size_t are errors as well, and the caller then prints the
  // usage without pruning.
  return error == std::errc() && end == text.data() + text.size();
}

// Nothing is deleted before the folder is known and the argument has been understood, so a
// mistyped number costs no transcripts.
int dovrik_slash_cmd_subagent_purge(const char* args, void*) {
  char folder[4096];
  size_t keep;
  if (dovrik_subagent_store_dir(folder, sizeof folder) != 0)
    return fail("cannot determine subagents directory");
  if (!read_keep(args, &keep)) {
    // The default is written out here and in the help texts below, while read_keep takes it from a
    // constant. They have to be changed together.
    dovrik_out_puts(stdout,
                    "Usage: /subagent-purge [N|all]\n  N   — keep N most recent (default 100)\n"
                    "  all — delete all transcripts\n");
    return 0;
  }
  // Negative for a failure, otherwise the number of transcripts removed. With "all" the message
  // says that 0 are kept.
  const int pruned = dovrik_subagent_store_prune(folder, keep);
  if (pruned < 0) return fail("failed to prune subagent transcripts");
  if (pruned > 0)
    dovrik_out_printf(stdout, "Pruned %d transcript(s), keeping %zu most recent\n", pruned, keep);
  else
    dovrik_out_printf(stdout, "No transcripts pruned (keeping %zu most recent)\n", keep);
  return 0;
}

}  // namespace

// The rows stand outside the unnamed namespace because the table in slash.cpp refers to them by
// name. A const object would otherwise be local to its source file, which the extern declaration
// in the macro prevents. The handlers can stay local, as they are reached through these rows.
DOVRIK_SLASH(agent_list) = {.name = "agent-list",
                            .synopsis = "[--include-hidden]",
                            .description = "List loaded file-based agents",
                            .help = R"(List all loaded file-based agents.

  /agent-list           List the agents of the project, yours and the built-in ones
  /agent-list --include-hidden
                        The hidden ones too

They live in .dovrik/agents/ and ~/.config/dovrik/agents/.)",
                            .handler = dovrik_slash_cmd_agent_list};

// The fields must be given in the order in which the struct declares them, as C++ demands of such
// initializers.
DOVRIK_SLASH(agent_show) = {.name = "agent-show",
                            .synopsis = "<name>",
                            .description = "Show one file-based agent definition",
                            .help = R"(Show the definition of one file-based agent.

  /agent-show <name>    Its file, model, limits and tools)",
                            .handler = dovrik_slash_cmd_agent_show};

// `waits` stays false, so dispatch puts no key watch around this handler; the waiting happens
// inside dovrik_repl_run_turn.
DOVRIK_SLASH(agent_run) = {.name = "agent-run",
                           .synopsis = "<name> <prompt>",
                           .description = "Run one file-based agent with a prompt",
                           .help = R"(Run a file-based agent with a prompt.

  /agent-run <name> <prompt>
                        Run one turn of this conversation as the agent

An agent whose file lists no tools can only read.)",
                           .handler = dovrik_slash_cmd_agent_run};

// Without a synopsis the command list shows the bare name, though arguments typed behind it are
// accepted and ignored.
DOVRIK_SLASH(subagent_list) = {.name = "subagent-list",
                               .description = "List saved subagent transcripts",
                               .help = R"(List saved subagent transcripts.

  /subagent-list        Their ids; the newest 100 are kept)",
                               .handler = dovrik_slash_cmd_subagent_list};

DOVRIK_SLASH(subagent_resume) = {.name = "subagent-resume",
                                 .synopsis = "<id>",
                                 .description = "Resume a subagent from transcript",
                                 .help = R"(Resume a subagent from a saved transcript.

  /subagent-resume <id> Show the call with which the model resumes it)",
                                 .handler = dovrik_slash_cmd_subagent_resume};

// The three forms in the help are the three cases of read_keep, and a new one belongs in both
// places and in the usage message.
DOVRIK_SLASH(subagent_purge) = {
    .name = "subagent-purge",
    .synopsis = "[N|all]",
    .description = "Prune old subagent transcripts (keep N most recent)",
    .help = R"(Prune old subagent transcripts, keeping only the most recent.

  /subagent-purge       Keep the newest 100
  /subagent-purge <N>   Keep the newest N
  /subagent-purge all   Delete all)",
    .handler = dovrik_slash_cmd_subagent_purge};
