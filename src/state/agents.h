// state/agents.h — agents for special tasks: "agents/<name>/AGENT.md" or "agents/<name>.md" of the
// project, else of the user, else built in ("explorer", "reviewer").
//
// The head of such a file tells what the agent may do, its body how it shall work. An agent goes by
// the name of its file or folder. Files that can't be read are named on standard error and skipped.
#pragma once

#include <cstddef>

struct dovrik_arena_t;

inline constexpr size_t DOVRIK_AGENTS_MAX = 64;

// Texts are null where the file says nothing; `name`, `body`, `path` and `scope` never are.
struct dovrik_agent_t {
  const char* name;
  const char* description;
  const char* when_to_use;  // "whenToUse"
  const char* version;
  const char* author;
  const char* model;   // null: that of whoever runs it
  const char** tools;  // "tools: a, b", aliases resolved. Without any the agent only reads
  int tool_count;
  bool reads_history;  // has the reading git tools too
  int max_rounds;      // 100 when not given
  int priority;        // 10; lower ones are listed first
  int depth_limit;     // 3
  bool parallel;
  bool resume;
  bool hidden;  // not offered to the model, listed only on request
  const char* system_prompt_append;
  const char* body;
  const char* path;   // "<built-in>" for those
  const char* scope;  // "project", "global" or "built-in"
};

// `root` holds the project's .dovrik; null: the working directory. 0; -22 for a name that is not 1
// to 64 letters, digits, "_" and "-"; -2 when there is no such agent; -12.
int dovrik_agent_load(const char* name, const char* root, dovrik_arena_t* arena,
                      dovrik_agent_t* out);

// Every name once, as dovrik_agent_load finds it, by priority and then by name. The list is valid
// whatever the result: 0, or -1 when a file was skipped or there are more than DOVRIK_AGENTS_MAX.
int dovrik_agent_list(const char* root, dovrik_arena_t* arena, dovrik_agent_t** out, size_t* count);
