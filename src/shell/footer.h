// shell/footer.h — what the agent is doing, for the status lines at the bottom of the screen.
#pragma once

#include <cstdint>

#include "term/view.h"

struct dovrik_session_t;

enum {  // states
  DOVRIK_FOOTER_READY,
  DOVRIK_FOOTER_PREPARING,
  DOVRIK_FOOTER_SENDING,
  DOVRIK_FOOTER_WAITING,
  DOVRIK_FOOTER_RESPONDING,
  DOVRIK_FOOTER_TOOL,
  DOVRIK_FOOTER_AWAITING,  // the user's answer
};
enum {  // the model endpoint
  DOVRIK_FOOTER_API_OK = 1,
  DOVRIK_FOOTER_API_AUTH,
  DOVRIK_FOOTER_API_RATE_LIMIT,
  DOVRIK_FOOTER_API_SERVER,
  DOVRIK_FOOTER_API_NETWORK,
};

struct dovrik_footer_state_t {
  int state;
  char state_detail[40];  // of sending and tool
  int api_status;
  int awaiting;         // a picker is open
  int64_t awaited_ms;   // the time that pickers have been open, all together
  int64_t awaiting_ms;  // since when on the monotonic clock; the state before it:
  int saved_state;
  char saved_detail[40];
  int subagent_depth, subagent_count;
  int compaction_kind;
};
const dovrik_footer_state_t* dovrik_footer_state();

// For the view that is to show things in this footer.
extern const dovrik_view_footer_t dovrik_footer_view;

int dovrik_footer_height();  // rows it takes on the screen

void dovrik_footer_set_state(int state, const char* detail);  // `detail` may be null
void dovrik_footer_set_awaiting(int on);
int dovrik_footer_is_awaiting();
void dovrik_footer_set_api_status(int status);
void dovrik_footer_session_set_api_status(dovrik_session_t* session, int status);
void dovrik_footer_set_subagents(int depth, int count);
void dovrik_footer_session_note_compaction(dovrik_session_t* session, int kind);
