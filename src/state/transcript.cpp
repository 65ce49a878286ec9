/*
 * Keeps conversations on disk as files of JSON lines, a header first and then one message to a
 * line, and reads, lists and removes them. A save writes the whole file anew through an atomic
 * writer, while an append adds the messages that came since. Both work under the lock kept in
 * g_held, and the context's own count of transcribed messages tells an append where to start or,
 * when it is zero, to save everything again. Loading and listing take no lock and so have to cope
 * with a file whose last line is unfinished. Deletion and cleanup share one routine that locks
 * before it looks and unlinks.
 */
#include "state/transcript.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "api/api.h"
#include "base/json.h"
#include "base/random.h"
#include "base/time.h"
#include "base/utf8.h"
#include "platform/data_dir.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "state/context.h"
#include "state/session_memory.h"
#include "state/transcript_json.h"

namespace {

constexpr size_t id_length = 16;
// Counted in bytes, not characters; the cut falls back to a whole UTF-8 character.
constexpr size_t preview_bytes = 120;

// The session that this process writes; nobody else can while the descriptor is open.
struct {
  std::string folder, id;
  // Holds the lock for as long as it is open. An empty one means that no session is held, and then
  // appends do nothing.
  dovrik_fd_t fd;
} g_held;

std::string folder_of(const char* folder) {
  return folder ? folder : dovrik_data_dir("sessions");
}

std::string path_of(const std::string& folder, const char* id, const char* suffix) {
  return folder + "/" + id + suffix;
}

bool is_held(const std::string& folder, const std::string& id) {
  return g_held.fd && g_held.folder == folder && g_held.id == id;
}

// Makes this process the writer of the session, or returns at once if it already is. g_held
// changes only after the new lock is won, so a failure leaves the former session held, and a
// success gives it up.
int take_lock(const std::string& folder, const char* id) {
  if (is_held(folder, id)) return 0;
  dovrik_fd_t fd(dovrik_fileio_lock(path_of(folder, id, ".lock").c_str(), false));
  // On failure the descriptor carries a negative errno value, which is passed on as it is, except
  // for the one that means another holder.
  if (fd.get() == -EWOULDBLOCK) return DOVRIK_ERR_SESSION_LOCKED;
  if (!fd) return fd.release();
  g_held.folder = folder;
  g_held.id = id;
  g_held.fd = std::move(fd);
  return 0;
}

// Reads lines of any length.
class lines_t {
 public:
  explicit lines_t(const std::string& path) : file_(dovrik_fopen(path.c_str(), "rb")) {}
  ~lines_t() {
    free(line_);
    if (file_) fclose(file_);
  }
  lines_t(const lines_t&) = delete;
  lines_t& operator=(const lines_t&) = delete;

  explicit operator bool() const { return file_; }
  bool next() {
    // getline reuses and enlarges the same buffer, so a line is valid only until the next call. It
    // reports the end and a read error alike; failed() tells them apart.
    const ssize_t n = getline(&line_, &capacity_, file_);
    length_ = n > 0 ? static_cast<size_t>(n) : 0;
    return n > 0;
  }
  bool failed() const { return ferror(file_); }
  // Lines are written with a newline at the end, so one without it was not written to its end.
  bool complete() const { return length_ > 0 && line_[length_ - 1] == '\n'; }
  int64_t modified() const {
    struct stat st;
    return fstat(fileno(file_), &st) == 0 ? st.st_mtime : 0;
  }
  // The line as an object of the arena, or null.
  dovrik_json_t* object(dovrik_arena_t* arena) const {
    dovrik_json_t* value;
    return dovrik_json_parse({line_, length_}, arena, &value) == 0 &&
                   value->type == DOVRIK_JSON_OBJECT
               ? value
               : nullptr;
  }

 private:
  FILE* file_;
  char* line_ = nullptr;
  size_t capacity_ = 0;
  size_t length_ = 0;
};

// ---- Loading

// Who goes on after a crash must not take a call for one that did nothing.
constexpr char cut_off[] =
    "[no result: the conversation was cut off here. The call may have worked: look before you make "
    "it again]";

// Answers the calls during which the run ended.
int close_calls(dovrik_context_t* context) {
  // Taken before anything is added, so the search below covers the stored messages and not the
  // answers made here. Example: a prompt, a reply with calls a and b, and the result of a give
  // count 3 and results 2. The reply is message 1; a is found at 2, while b runs to 3 and gets the
  // cut_off text.
  const size_t count = dovrik_context_message_count(context);
  size_t results = count;
  const auto message = [context](size_t i) { return dovrik_context_message(context, i); };
  while (results > 0 && message(results - 1)->role == DOVRIK_API_ROLE_TOOL) results--;
  // Nothing comes before the results, or the context is empty: there is no reply whose calls could
  // be open.
  if (results == 0) return 0;
  const dovrik_api_message_t* reply = message(results - 1);
  for (const dovrik_api_tool_call_t& call : std::span(reply->tool_calls, reply->tool_call_count)) {
    size_t i = results;
    while (i < count && strcmp(message(i)->tool_call_id ?: "", call.id) != 0) i++;
    const dovrik_api_message_t result = {
        .role = DOVRIK_API_ROLE_TOOL, .content = cut_off, .tool_call_id = call.id};
    if (i == count && dovrik_context_add(context, &result) != 0) return -ENOMEM;
  }
  return 0;
}

// Fills the context from the lines and the meta from the header. What the header yields goes to
// the caller's arena, because it outlives this call; messages are parsed in a scratch arena that
// is emptied for each line, so a long transcript needs no more room than its largest line.
int read_transcript(lines_t* lines, dovrik_arena_t* arena, dovrik_context_t* context,
                    dovrik_session_meta_t* meta) {
  const dovrik_arena_scope_t scratch;
  const dovrik_json_t* header = scratch && lines->next() ? lines->object(scratch) : nullptr;
  if (!header || !dovrik_session_read_header(header, arena, meta)) return DOVRIK_ERR_SESSION_PARSE;
  dovrik_context_set_model(context, meta->model);
  dovrik_context_upkeep(context)->answered_fixed = meta->fixed_tokens;
  dovrik_context_upkeep(context)->answered_here = false;
  dovrik_session_read_state(header, context);

  while (lines->next()) {
    dovrik_arena_reset(scratch);
    const dovrik_json_t* object = lines->object(scratch);
    if (!object && !lines->complete()) break;  // the end of a run, or of a copy, cut it off
    // A line with its newline was written in full, so if it can't be read the file is damaged and
    // loading fails. Only an unfinished last line is dropped, and even that one is kept if it
    // parses.
    if (!object || !dovrik_session_read_message(object, scratch, context))
      return DOVRIK_ERR_SESSION_PARSE;
  }
  return lines->failed() ? +DOVRIK_ERR_SESSION_PARSE : close_calls(context);
}

// ---- Saving

// The first prompt in one line, cut to fit a list.
const char* preview_of(const dovrik_context_t* context, dovrik_arena_t* arena) {
  for (size_t i = 0; const dovrik_api_message_t* m = dovrik_context_message(context, i); i++) {
    if (m->role != DOVRIK_API_ROLE_USER || !m->content) continue;
    // Four bytes more than the limit, the longest UTF-8 character, so that the cut at 120 is made
    // in a longer text and the copy's own ragged end goes away with it.
    char* text = dovrik_arena_strndup(arena, m->content, preview_bytes + 4);
    if (!text) break;
    dovrik_utf8_truncate_safe(text, preview_bytes);
    // Bytes are replaced one for one, and as unsigned values, so those of multibyte characters,
    // 128 and up, are left alone.
    std::replace_if(
        text, text + strlen(text), [](unsigned char c) { return c < ' ' || c == 127; }, ' ');
    // A prompt of nothing but blanks makes no preview; the next one of the user is tried.
    if (text[strspn(text, " ")]) return text + strspn(text, " ");
  }
  return "";
}

template <size_t N>
void keep(char (&field)[N], const char* stored) {
  // A field that is already filled wins. N comes from the array itself, so a longer value is cut
  // to fit.
  if (!field[0]) snprintf(field, N, "%s", stored);
}

// Fills what the caller left open from the last save.
void complete(dovrik_session_meta_t* meta, const std::string& path, dovrik_arena_t* arena) {
  lines_t lines(path);
  dovrik_session_meta_t stored;
  if (lines && lines.next() && dovrik_session_read_header(lines.object(arena), arena, &stored)) {
    keep(meta->name, stored.name);
    keep(meta->parent, stored.parent);
    keep(meta->resume, stored.resume);
    keep(meta->model, stored.model);
    keep(meta->schema_mode, stored.schema_mode);
    if (meta->created <= 0) meta->created = stored.created;
    // Unlike the other fields, the stored preview replaces the new one, so the list goes on
    // showing the prompt of the first save even if the context no longer begins with it. The text
    // lives in the arena, which has to outlast meta.
    if (*stored.preview) meta->preview = stored.preview;
  }
  // Neither the caller nor an earlier file gave a date: this is the first save.
  if (meta->created <= 0) meta->created = meta->modified;
}

int put_line(FILE* file, dovrik_json_buf_t* w) {
  const char* text = dovrik_json_buf_finish(w);
  if (!text) return -ENOMEM;
  // errno may be zero after a failed write; EIO then keeps the result from looking like success.
  return fputs(text, file) >= 0 && fputc('\n', file) == '\n' ? 0 : -(errno ?: EIO);
}

// Writes the messages from index `first` to the end: 0 for a whole save, the number already on
// disk for an append.
int put_messages(FILE* file, const dovrik_context_t* context, size_t first) {
  const dovrik_arena_scope_t arena;
  if (!arena) return -ENOMEM;
  for (size_t i = first; const dovrik_api_message_t* m = dovrik_context_message(context, i); i++) {
    dovrik_arena_reset(arena);
    dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
    dovrik_session_write_message(w, m);
    if (const int rc = put_line(file, w)) return rc;
  }
  return 0;
}

int put_header(FILE* file, const dovrik_session_meta_t& meta, dovrik_context_t* context) {
  const dovrik_arena_scope_t arena;
  if (!arena) return -ENOMEM;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_session_write_header(w, meta, context);
  return put_line(file, w);
}

// ---- Removing

// Everything of one session: its files are named "<id>.…".
struct stored_t {
  std::vector<std::string> files;
  int64_t modified = 0;
  bool has_transcript = false;
};

// Groups the files by the part of the name before the first dot, so "0123456789abcdef.jsonl" and
// "0123456789abcdef.memory.md" belong together. Names whose first part is no valid id are passed
// over, so cleanup can't touch them.
std::map<std::string, stored_t> stored_sessions(const std::string& folder) {
  std::map<std::string, stored_t> sessions;
  dovrik_platform_dir_t dir(folder);
  while (const auto* entry = dir.next()) {
    const std::string name = entry->name;
    const std::string id = name.substr(0, name.find('.'));
    dovrik_platform_stat_t info;
    if (!dovrik_session_id_valid(id.c_str()) ||
        dovrik_platform_lstat((folder + "/" + name).c_str(), &info) != 0)
      continue;
    stored_t& session = sessions[id];
    session.files.push_back(name);
    // The newest file counts for the whole session: fresh notes keep an old transcript from being
    // cleaned up.
    session.modified = std::max(session.modified, info.mtime);
    session.has_transcript |= name.ends_with(".jsonl");
  }
  return sessions;
}

bool any_changed_since(int64_t time, const std::string& folder,
                       const std::vector<std::string>& files) {
  // A file that is gone counts as unchanged, so it doesn't stop the removal of the others.
  return std::any_of(files.begin(), files.end(), [&](const std::string& name) {
    dovrik_platform_stat_t info;
    return dovrik_platform_lstat((folder + "/" + name).c_str(), &info) == 0 && info.mtime >= time;
  });
}

// Removes the files, unless one was changed at `before` or later: another process may have saved
// since the caller looked.
int remove_session(const std::string& folder, const std::string& id,
                   const std::vector<std::string>& files, int64_t before) {
  const std::string lock_path = path_of(folder, id.c_str(), ".lock");
  // Gives up this process's own hold so that the lock can be taken afresh below. From here on the
  // session is no longer held, even if the removal fails, and dovrik_session_append writes nothing
  // more.
  if (is_held(folder, id)) g_held.fd.reset();
  const dovrik_fd_t lock(dovrik_fileio_lock(lock_path.c_str(), false));
  if (!lock) return lock.get() == -EWOULDBLOCK ? DOVRIK_ERR_SESSION_LOCKED : lock.get();
  // Has to come after the lock: before it, another process could still save between this look and
  // the unlinking.
  if (any_changed_since(before, folder, files)) return DOVRIK_ERR_SESSION_LOCKED;
  int rc = 0;
  for (const std::string& name : files) {
    const std::string path = folder + "/" + name;
    // One failure doesn't end the loop; the last error is returned. Cleanup lists the lock file
    // among the others, so it is skipped here and left for the end.
    if (path != lock_path && unlink(path.c_str()) != 0 && errno != ENOENT) rc = -errno;
  }
  unlink(lock_path.c_str());  // last: until then nobody saves
  return rc;
}

}  // namespace

// The 17 bytes are 16 hex digits and the terminator.
void dovrik_session_gen_id(char out[17]) {
  dovrik_random_id_hex(out, id_length);
}

bool dovrik_session_id_valid(const char* id) {
  // Ids become parts of paths. Allowing just 16 hex digits keeps out "/" and "..", and the dot at
  // which stored_sessions splits names.
  return id && strlen(id) == id_length && strspn(id, "0123456789abcdefABCDEF") == id_length;
}

const char* dovrik_session_strerror(int code) {
  switch (code) {
    case DOVRIK_ERR_SESSION_NOT_FOUND:
      return "there is no such session";
    case DOVRIK_ERR_SESSION_PARSE:
      return "its file is damaged";
    case DOVRIK_ERR_SESSION_ARG:
      return "that is no session id";
    case DOVRIK_ERR_SESSION_LOCKED:
      return "another dovrik is using it";
    default:
      // Codes other than the session's own are negated errno values.
      return strerror(-code);
  }
}

// Writes header and messages to a new file that takes the old one's place on commit, so a failure
// before that leaves the last save as it was. The lock is taken before the old header is read and
// is kept after the return, for the appends that follow.
int dovrik_session_save(dovrik_context_t* context, const dovrik_session_meta_t* header,
                        const char* folder) {
  if (!context || !header || !dovrik_session_id_valid(header->id)) return DOVRIK_ERR_SESSION_ARG;
  const std::string place = folder_of(folder);
  if (dovrik_data_dir_make(place) != 0) return -EACCES;
  if (const int rc = take_lock(place, header->id)) return rc;

  const dovrik_arena_scope_t arena;
  if (!arena) return -ENOMEM;
  const std::string path = path_of(place, header->id, ".jsonl");
  dovrik_session_meta_t meta = *header;
  meta.modified = dovrik_time_now();
  meta.message_count = dovrik_context_message_count(context);
  meta.fixed_tokens = dovrik_context_upkeep(context)->answered_fixed;
  meta.preview = preview_of(context, arena);
  // Before complete(), so that the model now in use beats the stored one, which only fills in when
  // the context names none.
  if (!meta.model[0]) keep(meta.model, dovrik_context_model(context));
  complete(&meta, path, arena);

  dovrik_atomic_writer_t writer;
  if (const int rc = dovrik_atomic_writer_open(&writer, path.c_str())) return rc;
  FILE* file = dovrik_atomic_writer_file(&writer);
  // The messages are written only if the header went well; the first nonzero code is kept.
  int rc = put_header(file, meta, context) ?: put_messages(file, context, 0);
  if (rc == 0) rc = dovrik_atomic_writer_commit(&writer, true);
  dovrik_atomic_writer_abort(&writer);
  if (rc != 0) return rc;
  // Set only after the commit. After a failed save the old count stands, and if that was zero, the
  // next append saves everything again.
  dovrik_context_upkeep(context)->has_transcript = true;
  dovrik_context_upkeep(context)->transcribed = meta.message_count;
  return 0;
}

// Brings the file up to date with the context. With 5 messages transcribed and 7 in the context,
// it writes those at 5 and 6 and sets the count to 7. The header isn't touched, so its message
// count and time fall behind until the next full save.
int dovrik_session_append(dovrik_context_t* context) {
  dovrik_context_upkeep_t* upkeep = dovrik_context_upkeep(context);
  if (!upkeep || !upkeep->has_transcript || !g_held.fd) return 0;
  if (upkeep->transcribed == 0) {
    // The id is enough: complete() takes the rest from the header on disk.
    dovrik_session_meta_t header = {};
    dovrik_utf8_copy(header.id, sizeof header.id, g_held.id);
    return dovrik_session_save(context, &header, g_held.folder.c_str());
  }
  // The count stays zero on every error return below, which makes the next append rewrite the file
  // instead of adding to a damaged end.
  const size_t first = std::exchange(upkeep->transcribed, 0);  // a line may be left half written
  // "r+b" fails when the file is missing, where "ab" would create one without a header.
  const dovrik_file_ptr_t file(
      dovrik_fopen(path_of(g_held.folder, g_held.id.c_str(), ".jsonl").c_str(), "r+b"));
  if (!file || fseek(file.get(), 0, SEEK_END) != 0) return -errno;
  if (const int rc = put_messages(file.get(), context, first)) return rc;
  const size_t count = dovrik_context_message_count(context);
  // What a call is about to do must not be forgotten; a result may come to the disk later.
  const bool calls = count > 0 && dovrik_context_message(context, count - 1)->tool_call_count > 0;
  if (fflush(file.get()) != 0 || (calls && fdatasync(fileno(file.get())) != 0)) return -errno;
  upkeep->transcribed = count;
  return 0;
}

int dovrik_session_lock(const char* id, const char* folder) {
  if (!dovrik_session_id_valid(id)) return DOVRIK_ERR_SESSION_ARG;
  const std::string place = folder_of(folder);
  // Only a stored session can be locked here; a new one gets its lock from its first save.
  if (access(path_of(place, id, ".jsonl").c_str(), F_OK) != 0) return DOVRIK_ERR_SESSION_NOT_FOUND;
  return take_lock(place, id);
}

// On success the new context passes to the caller. On failure it is freed, and neither `*context`
// nor `*header` is written.
int dovrik_session_load(const char* id, const char* folder, dovrik_arena_t* arena,
                        dovrik_context_t** context, dovrik_session_meta_t* header) {
  if (!dovrik_session_id_valid(id) || !arena || !context) return DOVRIK_ERR_SESSION_ARG;
  const std::string place = folder_of(folder);
  lines_t lines(path_of(place, id, ".jsonl"));
  if (!lines) return DOVRIK_ERR_SESSION_NOT_FOUND;
  dovrik_context_t* loaded = dovrik_context_new();
  dovrik_session_meta_t meta;
  if (const int rc = loaded ? read_transcript(&lines, arena, loaded, &meta) : -ENOMEM) {
    dovrik_context_free(loaded);
    return rc;
  }
  // A turn that never came to its end has left newer notes than the header.
  const std::string notes = path_of(place, id, ".memory.md");
  struct stat st;
  // meta.modified is still the header's time here, so this has to come before it is overwritten
  // with the file's. Times are whole seconds, so notes of the same second count as newer.
  if (stat(notes.c_str(), &st) == 0 && st.st_mtime >= meta.modified)
    dovrik_session_memory_load(notes.c_str(), dovrik_context_task_state(loaded));
  meta.modified = lines.modified();
  // The id in the file's name is the one that holds, whatever the header says.
  snprintf(meta.id, sizeof meta.id, "%s", id);
  if (header) *header = meta;
  *context = loaded;
  return 0;
}

int dovrik_session_delete(const char* id, const char* folder) {
  if (!dovrik_session_id_valid(id)) return DOVRIK_ERR_SESSION_ARG;
  const std::string place = folder_of(folder);
  if (access(path_of(place, id, ".jsonl").c_str(), F_OK) != 0) return DOVRIK_ERR_SESSION_NOT_FOUND;
  // No file time reaches INT64_MAX, so a recent change doesn't prevent a deletion that was asked
  // for; only a lock held elsewhere does.
  return remove_session(place, id, {id + std::string(".jsonl"), id + std::string(".memory.md")},
                        INT64_MAX);
}

int dovrik_session_list(const char* folder, dovrik_arena_t* arena, int ascending,
                        dovrik_session_meta_t** out, size_t* count) {
  const std::string place = folder_of(folder);
  const dovrik_arena_scope_t scratch;
  if (!arena || !scratch) return -ENOMEM;
  std::vector<dovrik_session_meta_t> found;
  for (const auto& [id, session] : stored_sessions(place)) {
    if (!session.has_transcript) continue;
    lines_t lines(path_of(place, id.c_str(), ".jsonl"));
    dovrik_arena_reset(scratch);
    dovrik_session_meta_t meta;
    // A file without a readable header is left out of the list, and the others are still shown.
    if (!lines || !lines.next() || !dovrik_session_read_header(lines.object(scratch), arena, &meta))
      continue;
    snprintf(meta.id, sizeof meta.id, "%s", id.c_str());
    // A turn that was cut off has added messages since the header was written.
    if (lines.modified() > meta.modified + 1)
      for (meta.message_count = 0; lines.next();) meta.message_count++;
    // Only now, since the test above needs the header's own time. That time is taken before the
    // file is written, hence the second of slack: for a header of 100, a file of 101 keeps the
    // stored count, and one of 102 has its lines counted. The header line is already read by then
    // and isn't counted.
    meta.modified = lines.modified();
    found.push_back(meta);
  }
  // Sessions of the same second stay in the order of their ids, which the map gave them, in both
  // directions.
  std::stable_sort(found.begin(), found.end(),
                   [&](const dovrik_session_meta_t& a, const dovrik_session_meta_t& b) {
                     return ascending ? a.modified < b.modified : b.modified < a.modified;
                   });
  auto* list = dovrik_arena_array<dovrik_session_meta_t>(arena, found.size());
  // Null is an error only if there was something to store; an empty list is a success with a count
  // of 0.
  if (!list && !found.empty()) return -ENOMEM;
  std::copy(found.begin(), found.end(), list);
  *out = list;
  *count = found.size();
  return 0;
}

size_t dovrik_session_cleanup_old(const char* folder, const char* spared) {
  const std::string place = folder_of(folder);
  const int64_t oldest = dovrik_time_now() - DOVRIK_SESSION_LIFETIME;
  size_t removed = 0;
  // The same limit is handed to remove_session, which checks it again under the lock, so a session
  // saved in the meantime stays. The session held by this process isn't exempt by itself; the
  // caller has to name it in `spared`. Leftover files without a transcript are removed too, but
  // add nothing to the count.
  for (const auto& [id, session] : stored_sessions(place))
    if (session.modified < oldest && !(spared && id == spared) &&
        remove_session(place, id, session.files, oldest) == 0)
      removed += session.has_transcript;
  return removed;
}
