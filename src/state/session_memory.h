// state/session_memory.h — the session memory file: what the agent is working on, as Markdown
// beside the transcript. It is written after each round of a turn, the transcript's header only
// when the whole is: after a crash this is what tells how far the work had come.
#pragma once

#include <cstddef>

struct dovrik_read_paths_t;
struct dovrik_session_t;
struct dovrik_task_state_t;

// Path of the file of a session in the default folder. 0, or -1 for a bad id or too small a buffer.
int dovrik_session_memory_path(const char* id, char* buf, size_t cap);

// Writes the task state of the session's conversation, its todo list, and which files were read in
// which state; the file is left alone when it says the same already. 0 or a negative errno.
// Null arguments: nothing to do.
int dovrik_session_memory_save(const char* path, const dovrik_session_t* session,
                               const dovrik_read_paths_t* read);

// Reads the task state back. 0; a negative errno leaves `out` unchanged.
int dovrik_session_memory_load(const char* path, dovrik_task_state_t* out);

// Brings back the todo list and what is known of files. The next look tells which have changed.
void dovrik_session_memory_resume(const char* path, dovrik_session_t* session,
                                  dovrik_read_paths_t* read);
