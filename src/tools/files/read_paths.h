// tools/files/read_paths.h — remembers which files the session has read, how much of them and in
// which state, so that the editing tools can insist on reading first and the model hears what
// others have changed.
//
// One registry an agent, shared by its threads. Modification times are in nanoseconds, -1 for a
// file that is gone. A NULL registry means that the rule is off.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct dovrik_mutex_t;

// Lines, counted from 1; both ends belong to it.
struct dovrik_line_range_t {
  int64_t first, last;
};

struct dovrik_read_path_t {
  char* path;                                   // normalised
  int64_t mtime_ns;                             // of the state that is known
  int64_t seen_ns;                              // and at the last look
  bool by_command = false;                      // see DOVRIK_LOOK_COMMAND; until the model hears it
  bool whole = false;                           // all of it is known, not only
  std::vector<dovrik_line_range_t> lines = {};  // these, which don't touch each other
};

struct dovrik_read_paths_t {
  std::vector<dovrik_read_path_t> entries;
  std::vector<dovrik_read_path_t> forgotten;  // which are only looked at
  dovrik_mutex_t* lock;
};

dovrik_read_paths_t* dovrik_read_paths_alloc();  // NULL when memory runs out
void dovrik_read_paths_free(dovrik_read_paths_t* r);
void dovrik_read_paths_clear(dovrik_read_paths_t* r);

// Notes that the whole file is known in this state.
void dovrik_read_paths_record(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns);

// Notes a read that has shown these of `total` lines, or none that can be told. The last one that
// was missing makes the file known whole.
void dovrik_read_paths_record_lines(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                                    const std::vector<dovrik_line_range_t>& lines = {},
                                    int64_t total = INT64_MAX);

// The session itself has made one state of a file from another, perhaps under a new name: it is
// known as well as the other was. Where the other was not, a known file stays known in part.
void dovrik_read_paths_follow(dovrik_read_paths_t* r, const char* from, int64_t from_ns,
                              const char* to, int64_t to_ns);

// Something of what a read has shown was cut away before the model saw it.
void dovrik_read_paths_note_cut(dovrik_read_paths_t* r, const char* path);

// 0 when the whole file is known in this state; -1 when it was never read, -2 when it was read in
// part or changed since, each with a sentence in *reason (may be NULL).
int dovrik_read_paths_check(const dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                            const char** reason);

// Looks at the files on disk. What has changed since the last look was the work of others, or that
// of the session's own call, which has just ended: what was known before it is then known in part.
enum dovrik_look_t {
  DOVRIK_LOOK_OTHERS,
  DOVRIK_LOOK_TOOL,
  DOVRIK_LOOK_COMMAND,  // which may take long, and others may have worked on the files meanwhile
};
void dovrik_read_paths_look(dovrik_read_paths_t* r, dovrik_look_t by = DOVRIK_LOOK_OTHERS);

// The file counts as never read: what was seen of it is no longer true. What others change in it is
// told all the same, and so it is of any file that a subagent has changed: DOVRIK_LOOK_TOOL.
void dovrik_read_paths_forget(dovrik_read_paths_t* r, const char* path,
                              dovrik_look_t by = DOVRIK_LOOK_OTHERS);

// What the model should hear of: the files that others have changed since it read them, or those
// that have changed while a command ran. "a.c (gone), b.c and 9 more", the newest change first.
std::string dovrik_read_paths_changed(const dovrik_read_paths_t* r, bool by_command);

// It has. No reading could refresh those that are gone.
void dovrik_read_paths_note_told(dovrik_read_paths_t* r);

// Has the file changed since it was read, other than by the session's own calls?
bool dovrik_read_paths_is_outdated(const dovrik_read_paths_t* r, const char* path,
                                   int64_t mtime_ns);

size_t dovrik_read_paths_count(const dovrik_read_paths_t* r);
// 0 with the entry, or -1. The path stays valid until it is forgotten or cleared. `whole` may be
// NULL: is all of the file known?
int dovrik_read_paths_entry(const dovrik_read_paths_t* r, size_t i, const char** path,
                            int64_t* mtime_ns, bool* whole = nullptr);

// Names the known path that ends most like this one, for error texts. 1, or 0 without a buffer.
int dovrik_read_paths_hint(const dovrik_read_paths_t* r, const char* path, char* out, size_t cap);
