// state/transcript.h — conversations on disk, so that a later run can go on with them.
//
// One file a session, "<id>.jsonl", under ~/.local/share/dovrik/sessions: a header line, then one
// message a line. Beside it may lie its lock and its memory file (session_memory.h). An id is
// exactly 16 hexadecimal digits; anything else is refused, since ids become file names. A null
// folder always means the default one.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;
struct dovrik_context_t;

enum {
  DOVRIK_ERR_SESSION_NOT_FOUND = -1450,
  DOVRIK_ERR_SESSION_PARSE = -1451,
  DOVRIK_ERR_SESSION_ARG = -1452,
  DOVRIK_ERR_SESSION_LOCKED = -1453,  // another process goes on with this session
};

// So long after their last change sessions are deleted, and with them what else belongs to a run.
inline constexpr int64_t DOVRIK_SESSION_LIFETIME = 7 * 24 * 3600;  // seconds

// What the result of a function below means.
const char* dovrik_session_strerror(int code);

struct dovrik_session_meta_t {
  char id[17];
  char name[128];
  char parent[17];  // the session that this one was forked from
  char resume[17];
  char model[64];
  char schema_mode[16];  // with which the tools were described to the model
  const char* preview;   // the beginning of the first prompt, in one line; "" without one
  int64_t created;       // seconds
  int64_t modified;
  size_t message_count;
  size_t fixed_tokens;  // what went along with the messages in the last request that was answered
};

void dovrik_session_gen_id(char out[17]);
bool dovrik_session_id_valid(const char* id);

// Writes the conversation under `header->id`, without its system prompt and without the data of
// attachments. Empty fields of the header keep what an earlier save stored. From then on no other
// process can save under this id, until this one saves under another or ends. 0,
// DOVRIK_ERR_SESSION_ARG, DOVRIK_ERR_SESSION_LOCKED, or a negative errno with the file unchanged.
int dovrik_session_save(dovrik_context_t* context, const dovrik_session_meta_t* header,
                        const char* folder);

// Adds to the transcript what has been said since the conversation was saved, so that a turn
// outlives its process; the whole is written anew only where earlier messages have changed. A
// conversation that was never saved, such as a subagent's, has none. 0 or as for save.
int dovrik_session_append(dovrik_context_t* context);

// Takes the right to save under an id before its transcript is read, and gives up any other. 0,
// DOVRIK_ERR_SESSION_ARG, _NOT_FOUND, _LOCKED or a negative errno.
int dovrik_session_lock(const char* id, const char* folder);

// Reads a transcript into a new conversation, which the caller frees. `header` may be null; its
// preview lives in the arena. 0 or a DOVRIK_ERR_SESSION_ code, with nothing written.
int dovrik_session_load(const char* id, const char* folder, dovrik_arena_t* arena,
                        dovrik_context_t** context, dovrik_session_meta_t* header);

// Removes a transcript with its lock and memory files. 0 or as for save.
int dovrik_session_delete(const char* id, const char* folder);

// The headers of all transcripts, by the time of their last change. 0 (also without a folder) or
// -12.
int dovrik_session_list(const char* folder, dovrik_arena_t* arena, int ascending,
                        dovrik_session_meta_t** out, size_t* count);

// Deletes what has outlived that time and nobody uses, but not the session `spared`. How many
// transcripts went.
size_t dovrik_session_cleanup_old(const char* folder, const char* spared = nullptr);
