// shell/repl_callbacks.h — what the shell hands to a running turn: hooks that show it, and the
// answers to its questions.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agent/harness.h"
#include "shell/footer.h"

struct dovrik_presenter_terminal_t;

// Hooks that draw the turn through the presenter, which is their user data.
dovrik_harness_hooks_t dovrik_repl_turn_hooks(dovrik_presenter_terminal_t* presenter);

// For dovrik_term_set_poll_hook: keeps live region, footer and edited line in shape.
void dovrik_repl_poll_hook(void* unused);

// Makes the poll hook keep still while a picker is open.
void dovrik_repl_watch_pickers();

// A changing tool is called in review mode: asks whether to leave that mode. 1 when the tool may
// run. `state` is a dovrik_repl_state_t; without a terminal the tool stays blocked.
int dovrik_repl_review_approve(const char* tool, const char* arguments, void* state);

// Shift-Tab during a turn: ask, bypass, plan, and ask again. From the next call on.
struct dovrik_repl_perm_mode_t {
  int* mode;  // of the configuration
  dovrik_harness_config_t* turn_config;
};
void dovrik_repl_perm_mode_cycle(void* record);

// Forgets a Ctrl-C that has had its effect. `session` may be null.
void dovrik_repl_clear_interrupts(dovrik_session_t* session);

// For the running REPL: sets the level, 0 to 2, wherever it is kept; prints how things stand.
void dovrik_repl_set_verbosity(int level);
void dovrik_repl_print_status();

// For the line editor: the names of commands, of tools behind "/tools", of files behind "@".
std::vector<std::string> dovrik_repl_complete(std::string_view line, std::string_view word);

// Shift-Tab at the prompt. Returns the new mode's name in capitals.
const char* dovrik_repl_cycle_at_prompt();

// Leaves the terminal to another program for the rest of a scope.
class dovrik_repl_handover_t {
 public:
  dovrik_repl_handover_t();
  ~dovrik_repl_handover_t();

 private:
  dovrik_footer_pause_t footer_;
};

// At the end of a run: the background processes that go on without us, unseen.
void dovrik_repl_name_living_processes();
