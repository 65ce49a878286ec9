// term/view.h — shows things for code that has no presenter at hand.
//
// There is one view per process. It forwards to a live region and to the footer, or, in capture
// mode, writes one line of markup per call into a buffer that tests read. Without a view every call
// does nothing and returns null or 0. Null text counts as empty.
#pragma once

#include <cstddef>

struct dovrik_lr_t;
struct dovrik_session_t;
struct dovrik_view_box_t;
struct dovrik_view_t;

enum { DOVRIK_VIEW_DISPLAY = 0, DOVRIK_VIEW_CAPTURE = 1 };

// How a view reaches the footer. States: 0 idle, 1 responding, 2 tool, 3 awaiting.
struct dovrik_view_footer_t {
  void (*set_state)(int state, const char* detail);
  void (*set_subagents)(int depth, int count);
  void (*note_compaction)(dovrik_session_t* session, int kind);
};

struct dovrik_view_options_t {
  int level;  // 0 counts as 1
  int mode;
  int verbosity;                       // how much of a box is shown
  dovrik_lr_t* lr;                     // may be null
  const dovrik_view_footer_t* footer;  // may be null; every slot is filled
};

// Returns the view that exists already, else a new one; null when memory runs out.
dovrik_view_t* dovrik_view_init(const dovrik_view_options_t* options);
void dovrik_view_fini();  // an open box is cancelled

// Records beside the process's view. Freeing the latter this way does nothing.
dovrik_view_t* dovrik_view_alloc();
void dovrik_view_free(dovrik_view_t* view);

// What was captured; null unless the view is in capture mode. The others accept null.
struct dovrik_view_capture_t;
const dovrik_view_capture_t* dovrik_view_capture_snapshot();
const char* dovrik_view_capture_text(const dovrik_view_capture_t* capture);
size_t dovrik_view_capture_length(const dovrik_view_capture_t* capture);
int dovrik_view_capture_count(const dovrik_view_capture_t* capture, const char* part);

// One box at a time; null while another one is open. The line limit and the tag only show in
// captures.
dovrik_view_box_t* dovrik_view_box_begin(int max_lines, int tag, int kind, const char* name,
                                         const char* summary);
void dovrik_view_box_push(dovrik_view_box_t* box, const char* bytes, size_t length);
int dovrik_view_box_ask(dovrik_view_box_t* box, const char* question, int value);  // always 0
void dovrik_view_box_finish(dovrik_view_box_t* box, int ok, long elapsed_ms, const char* summary);
// Reasons: 0 interrupted, 1 timeout, 2 denied, 3 dry-run, 4 hook-deny, others cancelled.
void dovrik_view_box_cancel(dovrik_view_box_t* box, int reason, const char* detail);
dovrik_view_box_t* dovrik_view_box_active();

void dovrik_view_assistant_chunk(const char* text);
void dovrik_view_assistant_end();
void dovrik_view_reasoning_chunk(const char* text);
void dovrik_view_reasoning_end();
void dovrik_view_user_prompt_done();
void dovrik_view_turn_separator();
void dovrik_view_turn_summary(int tokens_in, int tokens_out, int tokens_reasoning, long elapsed_ms);
void dovrik_view_info(const char* text);
void dovrik_view_warning(const char* text);
void dovrik_view_error(const char* text);

void dovrik_view_footer_state(int state, const char* detail);
void dovrik_view_footer_subagent(int depth, int count);
void dovrik_view_footer_compact(dovrik_session_t* session, int kind);
