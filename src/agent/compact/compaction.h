// agent/compact/compaction.h — keeps a conversation within the model's window.
//
// All shares are of the room (state/context.h). The fuller it is, the higher the tier:
//   1  old results are pruned to their beginning
//   2  the model summarises all but a tail of recent messages
//   3  the same with a quarter of the tail
//   4  all of these in turn; without a summary, where none is to be had
// A means is taken when it frees a quarter of the room, else the next one. Only when the next
// request would hardly fit any gain will do.
// Whatever the tier, these stay: the prompt of the running turn, the open todo items, the names of
// the modified files, the last summary or its successor, and what the model has not yet seen.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "agent/harness.h"

// Lends a conversation what compacting it takes, for as long as the object lives. The functions
// below need one.
class dovrik_compactor_t {
 public:
  static constexpr size_t no_prompt = SIZE_MAX;

  dovrik_compactor_t(dovrik_session_t* its_session, const dovrik_harness_config_t* its_config);
  ~dovrik_compactor_t();
  dovrik_compactor_t(const dovrik_compactor_t&) = delete;
  dovrik_compactor_t& operator=(const dovrik_compactor_t&) = delete;

  dovrik_session_t* const session;
  const dovrik_harness_config_t* const config;
  dovrik_context_t* const context;
  size_t prompt = no_prompt;  // which message began the running turn
  // Of the present request: how many messages were replaced first, and the summary of them.
  size_t replaced = 0;
  std::string summary;
};

// Tells the conversation the window of the configured model and what a request takes of it.
void dovrik_compact_measure(dovrik_context_t* context, const dovrik_harness_config_t* config);

// The same for a caller that knows the model's capabilities and the size of the tool schemas.
void dovrik_compact_measure(dovrik_context_t* context, const dovrik_harness_config_t* config,
                            const dovrik_api_caps_t* caps, size_t schema_bytes);

// The server has refused a request of so many tokens: its window is smaller from now on.
void dovrik_compact_note_refusal(dovrik_compactor_t* compactor, size_t tokens);

// --- Automatic compaction ---

enum dovrik_compact_occasion_t {
  DOVRIK_COMPACT_BEFORE_REQUEST,
  DOVRIK_COMPACT_AFTER_ANSWER,   // the user shall not wait: asks no model
  DOVRIK_COMPACT_REFUSED,        // whatever helps, also when automatic compaction is off
  DOVRIK_COMPACT_REFUSED_AGAIN,  // and of what the model has not seen only a little
};

// What was done; the numbers are those that the footer knows.
enum dovrik_compact_kind_t {
  DOVRIK_COMPACT_NONE,
  DOVRIK_COMPACT_PRUNED,
  DOVRIK_COMPACT_SUMMARY,
  DOVRIK_COMPACT_SHORT_TAIL,
  DOVRIK_COMPACT_PLACEHOLDER,
  DOVRIK_COMPACT_ESSENCE,
};

struct dovrik_compact_outcome_t {
  dovrik_compact_kind_t kind;
  int failure;      // of the last summary that was asked for, else 0
  bool cut_prompt;  // the prompt did not fit, although the model has not seen it yet
};

// Does what the settings ask for at the present fill, which is mostly nothing. An interrupt ends it
// early.
dovrik_compact_outcome_t dovrik_compact_check(dovrik_compactor_t* compactor,
                                              dovrik_compact_occasion_t occasion);

// --- On request ---
//
// Each returns 0; DOVRIK_ERR_CONTEXT_NOTHING; DOVRIK_ERR_CONTEXT_NOMEM; or, where the model is
// asked, the code of that call. A null `summary` keeps the last one, and the task state stands in
// for what it lacks. `tokens` is the most that the tail may take, 0 for the configured amount.

// What stays is the summary and the calls that are still open.
int dovrik_context_collapse(dovrik_context_t* context, const char* summary);
int dovrik_context_compact_preserve_tail(dovrik_context_t* context, const char* summary,
                                         int tokens);

// The same with a summary of the model's. A failure changes nothing.
int dovrik_context_compact_summarize(dovrik_context_t* context, int tokens);

// Summarises, then goes on through the tiers while the conversation is too full.
// DOVRIK_ERR_CONTEXT_BREAKER after too many failed summaries.
int dovrik_context_compact_staircase(dovrik_context_t* context, int tokens);

// Shortens long texts, the older the more. Null stands for the configured options. Without zones in
// them the tail is the recent zone, and as many messages again are the middle one.
int dovrik_context_compact_3zone(dovrik_context_t* context, const dovrik_compact_opts_t* options,
                                 int tokens);
bool dovrik_compact_has_zones(const dovrik_compact_opts_t* options);

// The tokens that a tail would take now.
size_t dovrik_compact_tail_tokens(const dovrik_compactor_t* compactor, int tokens);

// The percentage at which automatic compaction begins.
int dovrik_compact_threshold(const dovrik_compact_opts_t* options);
