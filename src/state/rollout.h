// state/rollout.h — the event log of a session: what was asked, which tools ran, what it cost.
//
// One file a session, "<id>.jsonl", under ~/.local/share/dovrik/rollout; one JSON object a line,
// always appended. Safe from any thread. The replay and usage commands read these lines as text:
// they stay compact and short, "ev" and "ts" first.
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

// The folder; valid until HOME changes.
const char* dovrik_rollout_dir();

// Path of a session's log. 0, or -1 for a bad id or too small a buffer.
int dovrik_rollout_path(const char* id, char* out, size_t cap);

// Closes an open log and goes on with that of `id`, with the event "session_open".
void dovrik_rollout_open(const char* id);

// Appends an event. `fields` is the inside of a JSON object ("\"rc\":0,\"name\":\"x\"") or null;
// the caller escapes its texts. Does nothing without an open log.
void dovrik_rollout_event(const char* name, const char* fields);

// Writes "session_close" and closes the log.
void dovrik_rollout_close();

// Hands over each whole line of a log, without its end, in bounded memory: one of more than 64 KiB
// is damaged and skipped. 0, or -1 when the file can't be read to its end or we are interrupted.
int dovrik_rollout_read(const char* path, const std::function<void(std::string_view)>& each);

// Deletes logs that nobody wrote to for the lifetime of a session, but not that of the session
// `spared`. How many went.
size_t dovrik_rollout_cleanup_old(const char* spared = nullptr);
