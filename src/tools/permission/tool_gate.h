// tools/permission/tool_gate.h — asks the user about a call before it runs: once, for the session,
// for good, with edited arguments, or not at all.
//
// One prompt at a time owns the terminal; other threads wait for their turn.
#pragma once

#include "tools/tool.h"

enum {
  DOVRIK_GATE_PROCEED = 0,
  DOVRIK_GATE_DENIED = 1,       // the user said no
  DOVRIK_GATE_EDIT_DENIED = 2,  // the arguments that the user typed are forbidden
};

// Can anybody answer a question now?
bool dovrik_tools_gate_available(const dovrik_tool_ctx_t* ctx);

// Returns a DOVRIK_GATE_… code. `decision` is ASK or MUST_ASK; it is taken again once the terminal
// is free, as an answer given meanwhile may settle this call too, unless `insist` is set: then a
// hook demands the question and no rule can answer it. *args is replaced when the user edits the
// arguments; the new ones fit the schema and are permitted or approved.
int dovrik_tools_approval_gate(const dovrik_tool_def_t* def, const dovrik_json_t** args,
                               dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, int decision,
                               bool insist);

// Whoever asks the user something holds the terminal meanwhile; other threads wait for their turn.
class dovrik_tools_question_t {
 public:
  dovrik_tools_question_t();
  ~dovrik_tools_question_t();
  dovrik_tools_question_t(const dovrik_tools_question_t&) = delete;
  dovrik_tools_question_t& operator=(const dovrik_tools_question_t&) = delete;

  // False when the thread was interrupted while it waited: ask nothing then.
  explicit operator bool() const { return held_; }

 private:
  bool held_;
};

// Can this thread show the list picker? Otherwise it asks with a typed line.
bool dovrik_tools_can_pick();

// The two header lines of a question: line feeds show as "⏎", invisible characters as
// "<U+200B>", a cut is marked.
void dovrik_tools_approval_title(char title[768], char args_line[512], const char* tool,
                                 const char* badges, const char* subject);
// Reads one typed line to its end and returns its first byte, a line feed for an empty line. The
// default when the time is up (0: no limit); 'n' when interrupted and at the end of input. From a
// user who was typing as the question came, only one letter alone is an answer.
int dovrik_tools_prompt_key(int timeout_ms, int default_key);
