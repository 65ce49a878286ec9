// shell/footer.h — the status lines at the bottom of the screen, kept out of the way of scrolling
// text by a scroll region.
//
// There is one footer. Its status may be set whether it is shown or not; each change is drawn at
// once. It never relies on row numbers of before a resize, for terminals move their lines: it makes
// room below the cursor, wherever that is. Main thread only, except where noted.
#pragma once

#include <cstdint>

#include "term/view.h"

struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_context_t;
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

// Where the indicator of the browser mirror comes from. `viewers` may be null.
struct dovrik_footer_web_t {
  int (*is_running)(void* mirror);
  unsigned (*port)(void* mirror);
  unsigned (*viewers)(void* mirror);
  void* mirror;
};

struct dovrik_footer_state_t {
  int cols, rows;      // content width and height of the terminal
  int height;          // rows that it takes; 0 while it isn't shown
  int min_height = 2;  // though a question keeps its room
  const dovrik_context_t* context;
  const dovrik_config_t* config;
  char session_id[20];
  char cwd[4096];
  int network_off, auto_approve, output_limit;
  int review_mode;  // 0 off, 1 on, 2 for one turn
  int state;
  char state_detail[40];  // of sending and tool
  int blink_phase;        // 0: the state's dot is off
  int api_status;
  int awaiting;         // a picker is open
  int64_t awaited_ms;   // the time that pickers have been open, all together
  int64_t awaiting_ms;  // since when on the monotonic clock; the state before it:
  int saved_state;
  char saved_detail[40];
  dovrik_footer_web_t web;
  int subagent_depth, subagent_count;
  int compaction_kind;  // 1 prune, 2 llm, 3 short-llm, 4 force, 5 essence
  int64_t compaction_until_ms;
};
const dovrik_footer_state_t* dovrik_footer_state();

// For the view that is to show things in this footer.
extern const dovrik_view_footer_t dovrik_footer_view;

// --- On the screen ---

// Shows the footer from now on, whenever the terminal has 10 rows and 40 columns; never with
// --no-footer or without a terminal that takes escapes. Without options all stays as it was set.
void dovrik_footer_install(const dovrik_context_t* context, const dovrik_config_t* config,
                           const dovrik_cli_options_t* options);
void dovrik_footer_uninstall();  // erases all below the cursor
int dovrik_footer_height();      // rows it takes on the screen

// Gives the whole screen to another program for the rest of a scope.
class dovrik_footer_pause_t {
 public:
  dovrik_footer_pause_t();
  ~dovrik_footer_pause_t();
  dovrik_footer_pause_t(const dovrik_footer_pause_t&) = delete;
  dovrik_footer_pause_t& operator=(const dovrik_footer_pause_t&) = delete;

 private:
  dovrik_footer_state_t before_;
  bool was_active_;
};

void dovrik_footer_redraw();   // writes nothing when nothing has changed
void dovrik_footer_refresh();  // writes it in any case: somebody may have erased it
void dovrik_footer_tick();     // for the poll step: blinks, and shows what changed by itself

void dovrik_footer_set_min_height(int rows);  // 2 to 8

// 1, once, when the footer has made room anew, which erases what stood behind the cursor.
int dovrik_footer_take_layout_changed();

// --- The status ---

void dovrik_footer_set_state(int state, const char* detail);  // `detail` may be null
void dovrik_footer_set_awaiting(int on);
int dovrik_footer_is_awaiting();
void dovrik_footer_set_context(const dovrik_context_t* context);
void dovrik_footer_set_session_id(const char* id);
void dovrik_footer_set_network_off(int off);
void dovrik_footer_set_review_mode(int mode);
void dovrik_footer_set_webmirror(const dovrik_footer_web_t* web);  // copied; null: none
void dovrik_footer_set_api_status(int status);

// These two from any thread. A compaction shows for 5 seconds.
void dovrik_footer_set_subagents(int depth, int count);
void dovrik_footer_session_note_compaction(dovrik_session_t* session, int kind);
