/*
 * Keeps Markdown notes in a folder per scope, with an index beside them. A change goes through
 * change_t: open() settles the real folder, takes the lock and reads the index, then an entry is
 * written or unlinked, and set_index_line() rewrites the index from the copy held in memory, so
 * open() has to come first. Reading and listing take no lock and go by file names alone; the index
 * plays no part in finding a memory.
 */
#include "state/memory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/split.h"
#include "base/time.h"
#include "platform/linkless.h"
#include "term/foreign_text.h"
#include "tools/files/file_access.h"

namespace {

constexpr const char* types[] = {"user", "feedback", "project", "reference"};
// The fixed parts of the head take 36 bytes, a name up to 64 and the longest type 9, so 109 of the
// 256 are the most in use.
constexpr size_t head_room = 256;  // for the head, without the description
constexpr size_t max_index = 4 << 20;

bool is_scope(int scope) {
  return scope == DOVRIK_SCOPE_GLOBAL || scope == DOVRIK_SCOPE_PROJECT;
}

// `type` may be null.
bool is_address(int scope, const char* type, const char* name) {
  // Both strings become parts of a path, so callers check them here before building one. A type
  // has to equal an entry of the table, which rules out ".." and slashes.
  return is_scope(scope) && dovrik_memory_name_is_valid(name) &&
         (!type || std::count(std::begin(types), std::end(types), std::string_view(type)));
}

std::string folder_of(int scope) {
  return dovrik_knowledge_folder(scope, "memories");
}

std::string file_of(const char* type, const char* name) {
  return std::string(type) + "/" + name + ".md";
}

// Holds a store for one change: no other thread or process changes it meanwhile.
//
// The user's own files may be links, and stay such. A project's store lies inside the project and
// holds no link, or a repository could have any file of the user's replaced.
class change_t {
 public:
  // Returns 0 with the lock held and index_ filled, or a negative errno. Without `create` a
  // missing folder is an error and is not made.
  int open(int scope, bool create) {
    trusted_ = scope == DOVRIK_SCOPE_GLOBAL;
    char real[DOVRIK_PATH_CAP], here[DOVRIK_PATH_CAP];
    const std::string folder = folder_of(scope);
    if (folder.empty()) return -ENOENT;
    if (dovrik_tools_path_normalize(folder.c_str(), real) != 0) return -ELOOP;
    folder_ = real;
    if (!trusted_) {
      if (!getcwd(here, sizeof here)) return -errno;
      // The slash behind the working directory keeps "/p/work" from matching "/p/work2/.dovrik".
      if (!folder_.starts_with(std::string(here) + "/") && !dovrik_tools_path_in_project(real))
        return -ELOOP;
    }
    if (create && dovrik_linkless_mkdir(real, folder_mode(), true) != 0) return -errno;
    // The lock is on the folder, so that no lock file turns up in the repository.
    lock_.reset(dovrik_linkless_open_folder(real));
    if (!lock_) return -errno;
    // Polls instead of blocking, so that an interrupt ends the wait after some 2 ms. A flock
    // belongs to the opened descriptor, so threads that each open the folder exclude one another
    // as processes do.
    while (flock(lock_.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
      if (dovrik_is_interrupted()) return -EINTR;
      dovrik_time_sleep_ms(2);
    }
    // Has to follow the lock: a copy read earlier could lack a line that another writer added
    // meanwhile, and writing it back would drop that line.
    return read_index();
  }

  int write(const std::string& file, std::string_view text) const {
    std::string path;
    if (const int rc = locate(file, &path)) return rc;
    // For "user/a.md" this makes the folder of the type at its first use; for "MEMORY.md" the
    // parent is the store itself.
    if (dovrik_linkless_mkdir(path.substr(0, path.rfind('/')).c_str(), folder_mode(), true) != 0)
      return -errno;
    const dovrik_tools_place_t place(path.c_str());
    return place ? dovrik_fileio_write_buf(place.path(), text.data(), text.size(), true) : -errno;
  }

  // Removes the entry itself, also when it is a link.
  int remove(const char* type, const char* name) const {
    std::string folder;
    // Resolves the folder only. Resolving the file too would give the target of a link in the
    // global store, and unlink() would then take that.
    if (const int rc = locate(type, &folder)) return rc;
    const dovrik_tools_place_t place((folder + "/" + name + ".md").c_str());
    return place && unlink(place.path()) == 0 ? 0 : -errno;
  }

  // Puts `line` in the place of the one that links to the file, or at the end; "" removes it. What
  // else people have written there stays.
  int set_index_line(const std::string& file, std::string line) const {
    const std::string link = "](" + file + ")";
    std::string index;
    for (std::string_view rest = index_.view(); !rest.empty();) {
      const std::string_view old = dovrik_take_until(&rest, '\n');
      const size_t first_link = old.find("](");  // a description may name other memories
      // In "- [b](feedback/b.md) — see [a](user/a.md)" the first link is b's, so a change to
      // user/a leaves the line alone. The first hit empties `line`; a further line for the same
      // file is therefore dropped, and nothing is appended after the loop.
      if (old.starts_with("- [") && first_link != old.npos &&
          old.substr(first_link).starts_with(link))
        index += std::exchange(line, "");
      else
        index.append(old).append("\n");
    }
    // Still holds text only when no line matched. Kept lines have all got a line feed by now, so
    // the new one can't run into a last line that lacked it.
    index += line;
    // An unchanged index is not written, so removing a line that isn't there makes no index file.
    return index == index_.view() ? 0 : write("MEMORY.md", index);
  }

 private:
  mode_t folder_mode() const { return trusted_ ? 0700 : 0755; }

  int locate(const std::string& name, std::string* out) const {
    const std::string path = folder_ + "/" + name;
    char real[DOVRIK_PATH_CAP];
    // folder_ is resolved already, so in a project any difference between the two paths comes from
    // a link below it.
    if (dovrik_tools_path_normalize(path.c_str(), real) != 0 || (!trusted_ && path != real))
      return -ELOOP;
    *out = real;
    return 0;
  }

  int read_index() {
    std::string path;
    if (const int rc = locate("MEMORY.md", &path)) return rc;
    const dovrik_file_ptr_t file(dovrik_tools_open_read(path.c_str()));
    // A store without an index is a normal start: index_ stays empty and the first write makes the
    // file.
    if (!file) return errno == ENOENT ? 0 : -errno;
    struct stat status;
    if (fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode)) return -EIO;
    const int rc = dovrik_tools_read_rest(file.get(), max_index, &index_);
    // set_index_line() writes the whole index back from this copy, so one beyond 4 MiB ends the
    // change here instead of being cut. -ENOSPC keeps this apart from the -EFBIG of a memory that
    // is too long.
    return rc == -EFBIG ? -ENOSPC : rc ?: index_.failed() ? -ENOMEM : 0;
  }

  // True for the global scope: links are followed there, and new folders get mode 0700.
  bool trusted_ = false;
  std::string folder_;
  dovrik_fd_t lock_;
  dovrik_buffer_t index_;
};

}  // namespace

bool dovrik_memory_name_is_valid(const char* name) {
  return name && dovrik_knowledge_name_is_valid(name);
}

int dovrik_memory_read_named(int scope, const char* type, const char* name, dovrik_arena_t* arena,
                             dovrik_memory_entry_t* out) {
  if (!is_address(scope, type, name)) return -EINVAL;
  const std::string folder = folder_of(scope);
  for (const char* each : types) {
    if (folder.empty() || (type && strcmp(type, each) != 0)) continue;
    const std::string path = folder + "/" + file_of(each, name);
    dovrik_knowledge_file_t file;
    // A file that can't be read counts as missing. With a null `type`, a broken user/a.md lets
    // project/a.md answer.
    if (file.read(scope, path, arena) != 0) continue;
    const dovrik_memory_entry_t entry = {dovrik_arena_strdup(arena, name), each,
                                         file.text("description"), file.body,
                                         dovrik_arena_strdup(arena, path.c_str())};
    // The description may rightly be null, so only these two tell that memory ran out. `out` is
    // untouched on failure.
    if (!entry.name || !entry.path) return -ENOMEM;
    *out = entry;
    return 0;
  }
  return -ENOENT;
}

int dovrik_memory_list(int scope, dovrik_arena_t* arena, dovrik_memory_entry_t** out,
                       size_t* count) {
  if (!is_scope(scope)) return -EINVAL;
  const std::string folder = folder_of(scope);
  if (folder.empty()) return -ENOENT;
  // ENOENT is a store not made yet and gives an empty list. The slash makes a plain file in the
  // folder's place fail with ENOTDIR.
  if (access((folder + "/").c_str(), X_OK) != 0 && errno != ENOENT) return -errno;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return -ENOMEM;
  std::vector<dovrik_memory_entry_t> found;
  for (const char* type : types) {
    for (std::string& name : dovrik_knowledge_names_in(folder + "/" + type)) {
      if (!name.ends_with(".md")) continue;
      name.resize(name.size() - 3);
      // Bodies are read into scratch memory that is reused for each file; whatever outlives the
      // round has to be copied to `arena`, and the body is left null.
      dovrik_arena_reset(scratch);
      dovrik_memory_entry_t entry;
      // Also skips files whose names are no valid memory names, such as "my note.md".
      if (dovrik_memory_read_named(scope, type, name.c_str(), scratch, &entry) != 0) continue;
      found.push_back({dovrik_arena_strdup(arena, entry.name), type,
                       dovrik_arena_strdup(arena, entry.description), nullptr,
                       dovrik_arena_strdup(arena, entry.path)});
      if (!found.back().name || !found.back().path) return -ENOMEM;
    }
  }
  auto* entries = dovrik_arena_array<dovrik_memory_entry_t>(arena, found.size());
  if (!entries && !found.empty()) return -ENOMEM;
  std::copy(found.begin(), found.end(), entries);
  *out = entries;
  *count = found.size();
  return 0;
}

int dovrik_memory_write(int scope, const char* type, const char* name, const char* description,
                        const char* body) {
  if (!type || !body || !is_address(scope, type, name)) return -EINVAL;
  std::string hook = description ? description : "";
  if (hook.size() + strlen(body) + head_room > DOVRIK_KNOWLEDGE_FILE_MAX) return -EFBIG;
  // A line break would start a new line in the head and in the index: "new\ntype: x" becomes "new
  // type: x". The length checked above stays the same.
  std::replace_if(
      hook.begin(), hook.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
  const std::string file = file_of(type, name);
  change_t change;
  if (const int rc = change.open(scope, true)) return rc;
  // The file goes first. If the index then fails, the memory can still be read by name, and
  // writing it again adds the line.
  if (const int rc = change.write(file, std::string("---\nname: ") + name + "\ndescription: " +
                                            hook + "\ntype: " + type + "\n---\n" + body))
    return rc;
  return change.set_index_line(file, std::string("- [") + name + "](" + file + ")" +
                                         (hook.empty() ? "" : " — ") + hook + "\n");
}

int dovrik_memory_delete_named(int scope, const char* type, const char* name) {
  if (!is_address(scope, type, name)) return -EINVAL;
  change_t change;
  if (const int rc = change.open(scope, false)) return rc;
  for (const char* each : types) {
    if (type && strcmp(type, each) != 0) continue;
    const int rc = change.remove(each, name);
    // Only -ENOENT moves on to the next type; another error ends the search. With a null `type`
    // one call removes one memory, even if other types have the same name.
    if (rc != -ENOENT) return rc ?: change.set_index_line(file_of(each, name), "");
  }
  return -ENOENT;
}

char* dovrik_memory_scope_index(int scope, dovrik_arena_t* arena) {
  const dovrik_arena_scope_t scratch;
  const std::string folder = folder_of(scope);
  dovrik_knowledge_file_t file;
  if (!scratch || folder.empty() || file.read(scope, folder + "/MEMORY.md", scratch) != 0)
    return nullptr;
  std::string text = dovrik_text_filtered(file.body, false);
  // For text of blanks only, the search gives npos, and npos + 1 is 0, so everything is erased and
  // the result is null.
  text.erase(text.find_last_not_of(" \t\n") + 1);
  return text.empty() ? nullptr : dovrik_arena_strdup(arena, text.c_str());
}

char* dovrik_memory_read_index(dovrik_arena_t* arena) {
  std::string text;
  for (const int scope : {DOVRIK_SCOPE_GLOBAL, DOVRIK_SCOPE_PROJECT})
    if (const char* index = dovrik_memory_scope_index(scope, arena))
      text += std::string(text.empty() ? "[" : "\n[") + dovrik_knowledge_scope_name(scope) + "]\n" +
              index;
  return text.empty() ? nullptr : dovrik_arena_strdup(arena, text.c_str());
}
