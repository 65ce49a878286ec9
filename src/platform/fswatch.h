// platform/fswatch.h — tells what changed below a set of paths since the last time one asked.
//
// Nothing runs in the background: a scan collects the changes and numbers them. A consumer scans
// once with token 0 for a starting point, then each time with the token that it got last, so that
// several consumers can read one watcher without taking events from each other. A watcher has no
// lock: threads that share one take turns.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;
struct dovrik_fswatch_t;

enum {                      // back ends
  DOVRIK_FSWATCH_AUTO = 0,  // $DOVRIK_FSWATCH_BACKEND ("polling", "inotify"), else inotify
  DOVRIK_FSWATCH_POLLING = 1,
  DOVRIK_FSWATCH_INOTIFY = 2,
  DOVRIK_FSWATCH_KQUEUE = 3,  // not available on Linux
};

enum : uint32_t {  // event kinds
  DOVRIK_FSWATCH_CREATED = 1,
  DOVRIK_FSWATCH_MODIFIED = 2,
  DOVRIK_FSWATCH_DELETED = 4,
  DOVRIK_FSWATCH_MOVED = 8,      // never reported here: a move is a DELETED and a CREATED
  DOVRIK_FSWATCH_OVERFLOW = 16,  // events were lost: look at everything afresh
};

enum {
  DOVRIK_ERR_FSWATCH_ARG = -1600,
  DOVRIK_ERR_FSWATCH_IO = -1601,         // a path, a watch or the event queue failed
  DOVRIK_ERR_FSWATCH_NOT_FOUND = -1602,  // the path is not watched
  DOVRIK_ERR_FSWATCH_NOSUPPORT = -1603,
  DOVRIK_ERR_FSWATCH_NOMEM = -1604,
};

struct dovrik_fswatch_event_t {
  const char* path;  // the added path, continued with "/" and names; empty for OVERFLOW
  uint32_t kind;
  uint32_t is_dir;
};

// Null when there is no such back end or it cannot start (inotify: too many instances); a caller
// that needs a watcher then makes a polling one.
dovrik_fswatch_t* dovrik_fswatch_new(int kind);
void dovrik_fswatch_free(dovrik_fswatch_t* w);

int dovrik_fswatch_kind(const dovrik_fswatch_t* w);  // 0 for null

// Watches a file, or a folder with its direct entries, or (`recursive`) everything below it.
// Links are never followed. After DOVRIK_ERR_FSWATCH_IO the watches that could be had stay.
int dovrik_fswatch_add(dovrik_fswatch_t* w, const char* path, int recursive);
// Forgets a path, spelled as it was added. Events already collected stay.
int dovrik_fswatch_remove(dovrik_fswatch_t* w, const char* path);

// Leaves out folders of that name, with all that is in them, wherever they occur (when polling,
// files of that name too). Add names before paths.
int dovrik_fswatch_add_ignore(dovrik_fswatch_t* w, const char* name);
// Adds these: version control, build, cache and dependency folders.
inline constexpr const char* dovrik_fswatch_default_ignores[] = {
    ".git",   "build", "target", "node_modules", "dist",  "vendor",  "__pycache__",
    ".cache", ".venv", "venv",   ".next",        ".nuxt", "coverage"};
void dovrik_fswatch_add_default_ignores(dovrik_fswatch_t* w);
// 1 when a component of `path` is an ignored name.
int dovrik_fswatch_is_ignored(const dovrik_fswatch_t* w, const char* path);

// A descriptor that becomes readable when there is something to scan; -1 when polling.
int dovrik_fswatch_fd(const dovrik_fswatch_t* w);

// Collects changes and hands out those after `since` in order, copied to the arena, with the token
// for the next call. `events` and `count` may both be null to only move the token on. On failure
// nothing is written.
int dovrik_fswatch_scan(dovrik_fswatch_t* w, dovrik_arena_t* arena, uint64_t since,
                        dovrik_fswatch_event_t** events, size_t* count, uint64_t* token);

// The events as hooks and the model get them: [{"path":"a.c","kind":"created","is_dir":false},…].
// Null when memory runs out.
char* dovrik_fswatch_events_json(const dovrik_fswatch_event_t* events, size_t count,
                                 dovrik_arena_t* arena);
