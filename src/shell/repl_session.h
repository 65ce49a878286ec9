// shell/repl_session.h — the running conversation on disk: under which id it is saved and logged,
// and how another one takes its place. All need dovrik_repl_current.
#pragma once

#include <string>

// Goes on under a new id, with a log of its own.
void dovrik_repl_session_new();

// Saves the conversation and tells the user when that fails. The result of dovrik_session_save.
int dovrik_repl_save();

// Puts a saved conversation in place of the present one, which is saved first. When another
// process goes on with it, this one says so and continues a fork. 0, or a code of
// state/transcript.h with nothing changed.
int dovrik_repl_session_load(const char* id);

// What to say when that has failed.
std::string dovrik_repl_session_failure(const char* id, int code);

// Saves a copy under a new id and goes on there. `name` may be "". The result of the save.
int dovrik_repl_session_fork(const char* name);

// Closes the log and saves; of a session in which nothing was said nothing stays. Whether it can be
// taken up again.
bool dovrik_repl_session_finish();
