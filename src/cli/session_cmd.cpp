// The subcommands session, replay, usage and tools: what earlier runs left, and what a run has.
#include <unistd.h>

#include <cstdio>
#include <span>
#include <string_view>

#include "api/api.h"
#include "base/arena.h"
#include "base/time.h"
#include "cli/startup.h"
#include "cli/subcmd.h"
#include "platform/fileio.h"
#include "shell/session_listing.h"
#include "shell/tools_listing.h"
#include "shell/usage_report.h"
#include "state/context.h"
#include "state/replay_summary.h"
#include "state/rollout.h"
#include "state/transcript.h"
#include "term/foreign_text.h"
#include "tools/tool_registry.h"

namespace {

using call_t = const dovrik_subcmd_call_t&;

constexpr int usage_error = 2, internal_error = 70;

// A file gets the text as it is; a terminal nothing that could drive it.
void print_stored(std::string_view text, dovrik_text_filter_t* filter) {
  std::string safe;
  if (isatty(STDOUT_FILENO)) {
    dovrik_text_filter(filter, text, &safe);
    text = safe;
  }
  fwrite(text.data(), 1, text.size(), stdout);
}

int list_sessions(const char* order) {
  const int ascending = dovrik_session_order(order);
  if (ascending < 0) {
    fputs("Usage: dovrik session list [asc|desc]\n", stderr);
    return usage_error;
  }
  const dovrik_arena_scope_t arena;
  dovrik_session_meta_t* list;
  size_t count;
  if (dovrik_session_list(nullptr, arena, ascending, &list, &count) != 0) return internal_error;
  for (const dovrik_session_meta_t& meta : std::span(list, count)) {
    const dovrik_session_words_t words = dovrik_session_words(meta, dovrik_time_now());
    printf("%s  %s  expires=%s  msgs=%zu  model=%s  %s\n", meta.id, words.modified.c_str(),
           words.expires.c_str(), meta.message_count, words.model.c_str(), words.title.c_str());
  }
  return 0;
}

int print_session(const char* id, bool markdown) {
  const dovrik_arena_scope_t arena;
  dovrik_context_t* context;
  if (const int rc = dovrik_session_load(id, nullptr, arena, &context, nullptr)) {
    fprintf(stderr, "dovrik session: load failed (%d): %s\n", rc, dovrik_session_strerror(rc));
    return usage_error;
  }
  printf(markdown ? "# Session %s — %zu messages\n\n" : "Session %s — %zu messages\n", id,
         dovrik_context_message_count(context));
  size_t count = 0;
  const dovrik_api_message_t* messages = dovrik_context_export_messages(context, arena, &count);
  for (const dovrik_api_message_t& message : std::span(messages, count)) {
    dovrik_text_filter_t filter = {};
    printf(markdown ? "## %s\n\n" : "--- %s ---\n", DOVRIK_API_ROLES[message.role]);
    print_stored(message.content ? message.content : "", &filter);
    fputs(markdown ? "\n\n" : "\n", stdout);
  }
  dovrik_context_free(context);
  return 0;
}

int run_session(call_t call) {
  const std::string_view verb = call.word(1) ?: "";
  const char* id = call.word(2);
  if (verb == "list") return list_sessions(id);
  if (id && (verb == "show" || verb == "export")) return print_session(id, verb == "export");
  if (!id || verb != "delete") return -1;
  if (const int rc = dovrik_session_delete(id, nullptr)) {
    fprintf(stderr, "dovrik session: delete failed (%d): %s\n", rc, dovrik_session_strerror(rc));
    return usage_error;
  }
  printf("Session %s deleted\n", id);
  return 0;
}

int run_replay(call_t call) {
  const char* id = call.word(1);
  if (!id) {
    fputs("Usage: dovrik replay <session-id>\n", stderr);
    return usage_error;
  }
  char path[4096];
  if (dovrik_rollout_path(id, path, sizeof path) != 0) {
    fprintf(stderr, "dovrik replay: rollout path build failed: %s\n", id);
    return usage_error;
  }
  dovrik_replay_summary_t summary;
  const dovrik_file_ptr_t file(dovrik_fopen(path, "rb"));
  if (!file || dovrik_rollout_read(path, [&](std::string_view line) { summary.add(line); }) != 0) {
    fprintf(stderr, "dovrik replay: no rollout file: %s\n", path);
    return usage_error;
  }
  dovrik_text_filter_t filter = {};
  print_stored(summary.text(), &filter);
  char block[65536];
  while (const size_t n = fread(block, 1, sizeof block, file.get()))
    print_stored({block, n}, &filter);
  return ferror(file.get()) ? internal_error : 0;
}

int run_tools(call_t call) {
  dovrik_startup_load_tools(nullptr);
  const char* word = call.word(1) ?: "list";
  if (std::string_view(word) == "list") {
    dovrik_slash_tools_print();
  } else if (std::string_view(word) == "schema") {
    const dovrik_arena_scope_t arena;
    const char* schemas = dovrik_tools_schema_array(arena);
    if (!schemas) return internal_error;
    puts(schemas);
  } else if (!dovrik_slash_tool_print(word)) {
    fprintf(stderr, "dovrik tools: no such tool: %s\n", word);
    return internal_error;
  }
  return 0;
}

}  // namespace

DOVRIK_SUBCMD(session) = {.name = "session",
                          .help = R"(Usage: %s session <verb> [id]

Verbs:
  list [asc|desc]       List saved sessions
  show <id>             Print one session's messages
  delete <id>           Remove a session
  export <id>           Dump session as Markdown to stdout
)",
                          .run = run_session,
                          .takes_args = true};

DOVRIK_SUBCMD(replay) = {.name = "replay",
                         .help = R"(Usage: %s replay <session-id>
  Print the rollout JSONL for a session to stdout.
)",
                         .run = run_replay,
                         .takes_args = true};

DOVRIK_SUBCMD(usage) = {.name = "usage",
                        .help = R"(Usage: %s usage [days]
  Aggregate token totals from ~/.local/share/dovrik/rollout/*.jsonl.
  No arg or 0 = 30 days.  Logs are kept for 7 days after their last use.

  Set DOVRIK_PRICE_<MODEL>_IN / _OUT / _CACHED (per-1M tokens) to
  add a USD column.
)",
                        .run = [](call_t call) { return dovrik_slash_usage_report(call.word(1)); },
                        .takes_args = true};

DOVRIK_SUBCMD(tools) = {.name = "tools",
                        .help = R"(Usage: %s tools [list|schema|<name>]

Verbs:
  (none) | list           List all registered tools
  schema                  Print every tool's JSON schema
  <name>                  Print one tool's schema
)",
                        .run = run_tools,
                        .takes_args = true};
