// state/context.h — the conversation with the model: its messages, and what they cost.
//
// The context owns copies of everything handed to it. It belongs to the thread that runs the turn.
// Every operation accepts a null context and then does nothing or returns 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct dovrik_api_message_t;
struct dovrik_arena_t;
struct dovrik_checkpoint_t;
struct dovrik_context_t;
class dovrik_compactor_t;

enum {
  DOVRIK_ERR_CONTEXT_NOTHING = -1400,  // nothing to compact
  DOVRIK_ERR_CONTEXT_SUMMARY = -1401,  // the summary failed
  DOVRIK_ERR_CONTEXT_BREAKER = -1402,  // too many summaries failed in a row
  DOVRIK_ERR_CONTEXT_NOMEM = -1403,
};

dovrik_context_t* dovrik_context_new();
void dovrik_context_free(dovrik_context_t* context);

// Appends copies; 0 or -1403. A null system text clears the prompt.
int dovrik_context_add(dovrik_context_t* context, const dovrik_api_message_t* message);
int dovrik_context_add_user(dovrik_context_t* context, const char* text);
int dovrik_context_set_system(dovrik_context_t* context, const char* text);
const char* dovrik_context_system(const dovrik_context_t* context);  // null when none is set

// Does a message of the conversation make a call with this id?
bool dovrik_context_has_call(const dovrik_context_t* context, const char* id);

// The text of the last message when it is a user's, else null.
const char* dovrik_context_question(const dovrik_context_t* context);

// Does the note of a message begin with these lines? Null: has any message a note?
bool dovrik_context_has_note(const dovrik_context_t* context, const char* first_lines);

// Begins the message that stands for all that compaction removed. It is a user message, but the
// next two operations never take it away.
inline constexpr char DOVRIK_CONTEXT_SUMMARY_HEADING[] = "## Compaction Summary";

// Only when it is the last message. What was attached for the model stays.
void dovrik_context_drop_last_user(dovrik_context_t* context);
void dovrik_context_undo(dovrik_context_t* context);  // the last user message and all after it
void dovrik_context_truncate(dovrik_context_t* context, size_t index);  // all from there on
// All messages, counts, files and the task. The system prompt, window and tools stay.
void dovrik_context_clear(dovrik_context_t* context);

// A message as it is stored, valid until it is replaced or dropped; null beyond the last. And what
// it adds to a request.
const dovrik_api_message_t* dovrik_context_message(const dovrik_context_t* context, size_t index);
size_t dovrik_context_message_bytes(const dovrik_context_t* context, size_t index);

// Put copies in the place of one message, or of the first `old_count`. What is handed in may point
// into what it replaces. 0, or -1403 with nothing changed.
int dovrik_context_replace(dovrik_context_t* context, size_t index,
                           const dovrik_api_message_t* message);
int dovrik_context_replace_front(dovrik_context_t* context, size_t old_count,
                                 const dovrik_api_message_t* messages, size_t count);

// Holds the messages as they are, shared and not copied, until the same caller lets them go: then
// they may take the place of what the conversation has become.
void dovrik_context_hold(dovrik_context_t* context);
void dovrik_context_let_go(dovrik_context_t* context, bool put_back);

// Copies of the messages as a request sends them, system prompt first; null when there are none.
// Always a sequence that servers take: results without their call are left out, calls without a
// result get "[no result]".
dovrik_api_message_t* dovrik_context_export_messages(const dovrik_context_t* context,
                                                     dovrik_arena_t* arena, size_t* count);

size_t dovrik_context_message_count(const dovrik_context_t* context);
size_t dovrik_context_byte_size(const dovrik_context_t* context);    // of all content
size_t dovrik_context_byte_budget(const dovrik_context_t* context);  // window in bytes

// The model's window in tokens (0 stands for 131072), and how many bytes a token takes: 4 until it
// was measured or set (setting 0 measures again).
void dovrik_context_set_window(dovrik_context_t* context, size_t tokens);
size_t dovrik_context_window(const dovrik_context_t* context);
void dovrik_context_set_bytes_per_token(dovrik_context_t* context, int bytes);
int dovrik_context_bytes_per_token(const dovrik_context_t* context);
bool dovrik_context_calibrated(const dovrik_context_t* context);  // measured in this session
size_t dovrik_context_token_estimate(const dovrik_context_t* context);

// What a request takes of the window beside system prompt and messages.
void dovrik_context_set_overhead(dovrik_context_t* context, size_t schema_bytes,
                                 size_t reply_tokens);

// How full the conversation is: the figure that triggers compaction, and so the one to show.
struct dovrik_context_fill_t {
  size_t used;             // tokens of the messages
  size_t room;             // the window less system prompt and overhead; may be 0
  size_t fixed;            // system prompt and overhead
  int percent;             // of the room; may exceed 100
  double bytes_per_token;  // as measured, not rounded
};
dovrik_context_fill_t dovrik_context_fill(const dovrik_context_t* context);
// No text has more bytes to a token.
constexpr int DOVRIK_CONTEXT_MOST_BYTES = 16;
// With fewer tokens of room no request is made.
constexpr size_t DOVRIK_CONTEXT_LEAST_ROOM = 256;

// One finished model call. Counts that the server did not report are 0.
struct dovrik_context_usage_t {
  int64_t tokens_in{}, tokens_out{}, tokens_reasoning{}, tokens_cached{};
  bool reported{};         // the server sent a usage record
  size_t request_bytes{};  // of the text sent, tool schemas included; 0 when it held more than text
  bool streamed{}, failed{};
  int64_t first_token_ms = -1;  // -1: no token came
  int64_t total_ms{};
};
void dovrik_context_add_usage(dovrik_context_t* context, const dovrik_context_usage_t* usage);

// Tokens that were spent for this conversation in other requests than its own: those of summaries
// and subagents. They are no round.
void dovrik_context_add_tokens(dovrik_context_t* context, const dovrik_context_usage_t* usage);

int64_t dovrik_context_total_tokens_in(const dovrik_context_t* context);
int64_t dovrik_context_total_tokens_out(const dovrik_context_t* context);
int64_t dovrik_context_total_tokens_reasoning(const dovrik_context_t* context);
int64_t dovrik_context_total_tokens_cached(const dovrik_context_t* context);
int64_t dovrik_context_last_prompt_tokens(const dovrik_context_t* context);
int dovrik_context_round_count(const dovrik_context_t* context);  // calls that reported usage

// The model that answered last, "" before the first answer; saved with the conversation.
void dovrik_context_set_model(dovrik_context_t* context, const char* model);
const char* dovrik_context_model(const dovrik_context_t* context);

// Tokens since the mark.
void dovrik_context_mark_turn_start(dovrik_context_t* context);
int dovrik_context_turn_delta_in(const dovrik_context_t* context);
int dovrik_context_turn_delta_out(const dovrik_context_t* context);
int dovrik_context_turn_delta_reasoning(const dovrik_context_t* context);
int dovrik_context_turn_delta_cached(const dovrik_context_t* context);

// The last 32 model calls: how long they took. Percentiles 50, 90, 95, 99.
struct dovrik_context_call_stats_t {
  int calls, errors, streamed;
  double first_token_ms[4], total_ms[4], inter_token_ms[4], tokens_per_second[4];
};
int dovrik_context_compaction_stats(const dovrik_context_t* context,
                                    dovrik_context_call_stats_t* out);  // 0 or -22

// What compaction, turns and the transcript keep with a conversation from turn to turn.
struct dovrik_context_upkeep_t {
  unsigned compactions;
  int failed_summaries;   // in a row
  size_t window_bound;    // the server refused so many tokens; 0: none so far
  char bound_model[128];  // to this model
  size_t answered_fixed;  // `fixed` in the last request that was answered; saved; 0: unknown
  bool answered_here;     // since it was begun or resumed
  dovrik_compactor_t* compactor;  // lent while a turn or a command runs

  // The conversation has a transcript (state/transcript.h), which begins with so many messages as
  // they are; 0: it must be written anew.
  bool has_transcript;
  size_t transcribed;

  // A summary of the messages before `checkpoint_end`, made ahead. The context drops it when one of
  // them goes.
  dovrik_checkpoint_t* checkpoint;
  size_t checkpoint_end;
  void (*free_checkpoint)(dovrik_checkpoint_t* checkpoint);
};
dovrik_context_upkeep_t* dovrik_context_upkeep(dovrik_context_t* context);
void dovrik_context_drop_checkpoint(dovrik_context_t* context);
unsigned dovrik_context_compaction_count(const dovrik_context_t* context);
void dovrik_context_reset_compact_fails(dovrik_context_t* context);

// The tools that requests of this conversation offer, by name and in their order, which stays: see
// agent/tool_offer.h. Saved with it.
struct dovrik_context_tools_t {
  std::vector<std::string> offered;
  std::vector<std::string> joined;  // those that the model has asked for
};
dovrik_context_tools_t* dovrik_context_tools(dovrik_context_t* context);  // null without a context

// Files that tools touched, at most 32; those touched least make room. What the model knows of a
// file stands in tools/files/read_paths.h.
struct dovrik_context_file_t {
  char path[1024];
  bool modified, read, listed;
  int touches;
  int first_line, line_count;  // of the last change; 0: unknown
};
enum dovrik_context_touch_t { DOVRIK_NOTED_MODIFIED, DOVRIK_NOTED_READ, DOVRIK_NOTED_LISTED };
void dovrik_context_note_file(dovrik_context_t* context, const char* path,
                              dovrik_context_touch_t how);
// Where in a noted file the last change was.
void dovrik_context_note_lines(dovrik_context_t* context, const char* path, int first, int count);
const dovrik_context_file_t* dovrik_context_files(const dovrik_context_t* context, size_t* count);
void dovrik_context_clear_files(dovrik_context_t* context);

// What must survive every shortening of the conversation; saved with the session.
struct dovrik_task_state_t {
  char objective[1024];
  char next_action[512];
  char key_decisions[2048];
  char files_modified[8192];  // one a line, the latest last
};
dovrik_task_state_t* dovrik_context_task_state(dovrik_context_t* context);
