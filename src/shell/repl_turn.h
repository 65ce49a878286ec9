// shell/repl_turn.h — one turn of the running conversation, from the prompt to the save, and the
// user's hooks around it. All need dovrik_repl_current.
#pragma once

#include <string>

#include "agent/harness.h"
#include "shell/repl_callbacks.h"

struct dovrik_repl_state_t;

// For the rest of a scope Esc and Ctrl-C interrupt, Shift-Tab changes the mode, and other keys are
// dropped.
class dovrik_repl_key_watch_t {
 public:
  dovrik_repl_key_watch_t(dovrik_repl_state_t* state, dovrik_harness_config_t* config);
  ~dovrik_repl_key_watch_t();
  dovrik_repl_key_watch_t(const dovrik_repl_key_watch_t&) = delete;
  dovrik_repl_key_watch_t& operator=(const dovrik_repl_key_watch_t&) = delete;

 private:
  dovrik_repl_perm_mode_t mode_;
};

// The conversation's turn configuration, brought up to date. A side turn changes this copy.
dovrik_harness_config_t dovrik_repl_turn_config();

// Passes the prompt through the UserPromptSubmit hook, adds it, shows the turn, and saves before
// and after. With a null `config` it is an ordinary turn. A side turn brings its own, which is used
// as it is, and so is the conversation's system prompt. The result of dovrik_harness_run, which the
// user has been told; DOVRIK_ERR_HARNESS_ABORTED when the hook dropped the prompt.
int dovrik_repl_run_turn(const char* prompt, dovrik_harness_config_t* config);

// The UserPromptSubmit hook alone, for text that joins the conversation without a turn. It may
// replace the prompt. False, with a message, when the prompt must not be sent.
bool dovrik_repl_submit_hook(std::string* prompt);

// Runs a hook whose words don't matter. Its exit code; 0 for no command or payload, -1 when it
// didn't end by itself.
int dovrik_repl_session_hook(const char* command, const char* payload);
