// agent/compact/compact_front.h — what takes the place of old messages. In this order, each a user
// message of its own:
//   the summary: the model's text, then what is known here, whatever the model wrote
//   the user's earlier requests, word for word, as far as their share goes
//   snapshots of the files at work
//   the prompt of the running turn, unless it is in the tail
#pragma once

#include <cstddef>
#include <string_view>

class dovrik_compactor_t;

// What the turn loop says in the user's place; no request of theirs.
inline constexpr char DOVRIK_NUDGE_LENGTH[] = "Continue exactly where you stopped.";
inline constexpr char DOVRIK_NUDGE_TODO[] =
    "These items of the todo list are open. Finish them, or update the list if they are done or "
    "cannot be done now:";

struct dovrik_compact_front_t {
  const char* summary = nullptr;  // null or empty: the last one stays
  bool task_state = true;         // fills in the sections that the summary lacks
  bool automatic = false;         // brings files back; gives up when that frees nothing
};

// Replaces the messages before `end`. 0, DOVRIK_ERR_CONTEXT_NOTHING or DOVRIK_ERR_CONTEXT_NOMEM.
int dovrik_compact_replace_old(dovrik_compactor_t* compactor, size_t end,
                               const dovrik_compact_front_t& front);

// The bytes before `end` that this would get rid of: all but the prompt and an earlier front.
size_t dovrik_compact_old_bytes(const dovrik_compactor_t* compactor, size_t end);

// The bytes that the conversation would lose by it, with a new summary of the usual length.
size_t dovrik_compact_gain(const dovrik_compactor_t* compactor, size_t end);

// What the user asked for in a user message, without the mark of a copy; empty where the turn loop
// or a summary speaks in their place.
std::string_view dovrik_compact_request(std::string_view text);

// Is it the text of a summary message, with more than its heading?
bool dovrik_context_summary_is_structured(const char* text);

// Which sections have content: Objective, Next Action, Key Decisions, Files Modified; and all four.
void dovrik_context_verify_essence(const char* text, int out[5]);
