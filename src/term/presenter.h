// term/presenter.h — what the agent reports while it works.
//
// The agent loop, the tool dispatcher and the tools call these slots with `user` last; whoever
// shows the turn (a terminal, a test, several at once) fills them. An empty slot skips the event.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_presenter_t {
  // Pieces of the answer and of the reasoning before it. Return 0.
  int (*content_chunk)(const char* text, void* user);
  int (*reasoning_chunk)(const char* text, void* user);

  void (*tool_begin)(const char* name, const char* id, const char* args_json, int reserved,
                     void* user);
  // A line of a running tool; `stream` is 0 for its output, 1 for a second stream or a marker.
  void (*tool_line)(const char* text, size_t length, int stream, void* user);
  // The tool waits for the user's input; 0 or less: without a time limit.
  void (*tool_input_prompt)(int seconds_left, void* user);
  // Kinds: 0 context, 1 added, 2 removed, 3 hunk header, 4 new file, 5 old file, 6 cyan, 7 yellow,
  // 8 green.
  void (*tool_diff_line)(const char* text, size_t length, int kind, void* user);
  // `ok` is non-zero on success, `elapsed_ms` negative when unknown, `diff` may be NULL.
  void (*tool_end)(const char* name, const char* id, int ok, int64_t elapsed_ms, const char* output,
                   const char* diff, void* user);

  void (*turn_summary)(int tokens_in, int tokens_out, int tokens_reasoning, int reserved,
                       int rounds, int tokens_cached, void* user);
  void (*api_upload_progress)(size_t sent, size_t total, void* user);

  // Ask whether to go on: 1 continue, 0 stop. `tool` may be NULL.
  int (*round_limit)(int rounds, void* user);
  int (*doom_loop)(const char* tool, int repeats, void* user);

  void (*info_msg)(const char* text, int level, void* user);  // 0 info, 1 warning, 2 error
  int (*permission)(void* user);

  // A position in what was drawn, and the way back to it.
  int (*mark)(void* user);
  void (*rewind)(int position, void* user);
  void (*flush)(void* user);

  void* user;
};
