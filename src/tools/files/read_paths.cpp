/*
 * Keeps two times for a path: that of the state which is known (mtime_ns) and that of the last
 * look at the disk (seen_ns); where they differ, there is a change to tell. A path is in one list
 * at most: in entries, which the checks before an edit consult, or in forgotten, which is only
 * watched for changes. Reads join line ranges until a file is whole, looks compare it with the
 * disk, and the list of changes is made from both. The helpers take no lock themselves and count
 * on their callers to hold it.
 */
#include "tools/files/read_paths.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "base/clock.h"
#include "platform/thread.h"
#include "tools/permission/tool_paths.h"

namespace {

// The normalised path, or the path as written when it has none.
struct path_key_t {
  char buf[DOVRIK_PATH_CAP];
  // May point into buf or at the caller's string, so a key must not be copied, nor outlive what it
  // was made from.
  const char* path;
  explicit path_key_t(const char* written)
      : path(dovrik_tools_path_normalize(written, buf) == 0 ? buf : written) {}
};

// The entry of a path, or null.
auto* find(auto& entries, const char* path) {
  const auto entry = std::find_if(entries.begin(), entries.end(),
                                  [&](const auto& e) { return strcmp(e.path, path) == 0; });
  return entry == entries.end() ? nullptr : &*entry;
}

// Moves an entry to the other list, where nothing of its file is known yet.
dovrik_read_path_t* transfer(std::vector<dovrik_read_path_t>* from, dovrik_read_path_t* entry,
                             std::vector<dovrik_read_path_t>* to) {
  // Copies before erasing, since entry points into the list that shrinks. Ownership of the path
  // string moves along, so it is not freed here; whole and lines are left behind.
  to->push_back({entry->path, entry->mtime_ns, entry->seen_ns, entry->by_command});
  from->erase(from->begin() + (entry - from->data()));
  return &to->back();
}

// The entry of a path that is known from now on. Null only when memory runs out.
dovrik_read_path_t* obtain(dovrik_read_paths_t* r, const char* path) {
  // Adding or moving an entry can invalidate pointers to others in the lists, so callers must not
  // use older ones afterwards. A new entry starts with both times 0 and owns its copy of the path.
  if (auto* entry = find(r->entries, path)) return entry;
  if (auto* entry = find(r->forgotten, path)) return transfer(&r->forgotten, entry, &r->entries);
  char* copy = strdup(path);
  return copy ? &r->entries.emplace_back(dovrik_read_path_t{copy, 0, 0}) : nullptr;
}

// Adds the range to those known, and joins all that touch it.
void join(std::vector<dovrik_line_range_t>* known, dovrik_line_range_t range) {
  // One pass is enough although the range grows: the known ranges don't touch each other, so one
  // that was passed over can't touch what is joined later. With 1-10 and 20-30 known, 11-19 first
  // becomes 1-19, then 1-30.
  std::erase_if(*known, [&](const dovrik_line_range_t& other) {
    if (other.last + 1 < range.first || range.last + 1 < other.first) return false;
    range = {std::min(range.first, other.first), std::max(range.last, other.last)};
    return true;
  });
  known->push_back(range);
}

void for_each(auto* r, auto visit) {
  for (auto* entries : {&r->entries, &r->forgotten})
    for (auto& entry : *entries) visit(entry);
}

// Takes in the file's present time, and decides by whose work it was whether the change remains to
// be told.
void look_at(dovrik_read_path_t& entry, dovrik_look_t by) {
  struct stat file;
  int64_t now = stat(entry.path, &file) == 0 ? dovrik_clock_ns(file.st_mtim) : -1;
  if (now >= 0 && S_ISDIR(file.st_mode)) now = 0;  // whose changes are those of its files
  if (now == entry.seen_ns) return;
  // Must be worked out before seen_ns is overwritten: was there no untold change by others before
  // this look?
  const bool was_known = entry.seen_ns == entry.mtime_ns;
  // It was told to be gone, and is back: should it go again, that is news.
  if (entry.mtime_ns < 0) entry = {entry.path, 0, 0, entry.by_command};
  entry.seen_ns = now;
  if (by == DOVRIK_LOOK_OTHERS) return;
  // The session's own change becomes the known state, but only in part, as whole and lines are
  // dropped. With times 100/100 and now 200, the entry becomes 200/200. With 100/150, others came
  // first: it stays at 100/200 and is still told.
  if (was_known || now < 0) entry = {entry.path, now, now, entry.by_command};
  entry.by_command |= by == DOVRIK_LOOK_COMMAND;
}

}  // namespace

dovrik_read_paths_t* dovrik_read_paths_alloc() {
  auto* r = new (std::nothrow) dovrik_read_paths_t{{}, {}, dovrik_mutex_new(0)};
  if (r && r->lock) return r;
  delete r;
  return nullptr;
}

void dovrik_read_paths_free(dovrik_read_paths_t* r) {
  if (!r) return;
  dovrik_read_paths_clear(r);
  // Clearing takes the lock and lets go of it on return, so the mutex can only be freed after
  // that.
  dovrik_mutex_free(r->lock);
  delete r;
}

void dovrik_read_paths_clear(dovrik_read_paths_t* r) {
  if (!r) return;
  dovrik_mutex_scope_t hold(r->lock);
  for_each(r, [](auto& entry) { free(entry.path); });
  r->entries.clear();
  r->forgotten.clear();
}

void dovrik_read_paths_record(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns) {
  // One line of one makes the file whole, whatever its real length.
  dovrik_read_paths_record_lines(r, path, mtime_ns, {{1, 1}}, 1);
}

void dovrik_read_paths_record_lines(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                                    const std::vector<dovrik_line_range_t>& lines, int64_t total) {
  if (!r || !path || !*path) return;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  auto* entry = obtain(r, key.path);
  if (!entry) return;
  // Ranges from another state of the file can't be combined with the new ones, so they start
  // afresh.
  if (entry->mtime_ns != mtime_ns) *entry = {entry->path, mtime_ns, mtime_ns, entry->by_command};
  entry->seen_ns = mtime_ns;
  for (const auto& range : lines) join(&entry->lines, range);
  // As touching ranges are joined, a file known in full has a single range from 1 to total. Once
  // set, whole stays for as long as the state does.
  for (const auto& range : entry->lines) entry->whole |= range.first <= 1 && range.last >= total;
}

void dovrik_read_paths_follow(dovrik_read_paths_t* r, const char* from, int64_t from_ns,
                              const char* to, int64_t to_ns) {
  if (!r) return;
  const path_key_t old_key(from), key(to);
  dovrik_mutex_scope_t hold(r->lock);
  const auto* known = find(r->entries, old_key.path);
  // Copied now, because obtain may move the entries and leave known dangling.
  const bool whole = known && known->whole;
  // If others had changed the file before the session did, the old time stays: known at 100, made
  // from 150 into 200, it gets 100/200, so it fails the check and is told as changed.
  const int64_t mtime_ns = known && known->mtime_ns != from_ns ? known->mtime_ns : to_ns;
  // Without the lines: they may have other numbers now.
  if (auto* entry = known ? obtain(r, key.path) : find(r->entries, key.path))
    *entry = {entry->path, mtime_ns, to_ns, entry->by_command, whole};
}

void dovrik_read_paths_note_cut(dovrik_read_paths_t* r, const char* path) {
  if (!r) return;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  // Both times stay, so this is not taken for a change, but the next reads have to cover the whole
  // file again.
  if (auto* entry = find(r->entries, key.path))
    *entry = {entry->path, entry->mtime_ns, entry->seen_ns, entry->by_command};
}

void dovrik_read_paths_forget(dovrik_read_paths_t* r, const char* path, dovrik_look_t by) {
  if (!r || !path || !*path) return;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  // A subagent may have changed a file that was never read here; it gets an entry all the same, so
  // that later changes by others can be noticed.
  auto* entry = by == DOVRIK_LOOK_OTHERS ? find(r->entries, key.path) : obtain(r, key.path);
  if (!entry) return;
  // Looks before the move, so that a change by the session's own call becomes the state from which
  // later ones are measured.
  look_at(*entry, by);
  transfer(&r->entries, entry, &r->forgotten);
}

int dovrik_read_paths_check(const dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                            const char** reason) {
  // Without a registry or a path there is nothing to insist on, and the check passes.
  if (!r || !path || !*path) return 0;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  const auto* entry = find(r->entries, key.path);
  if (entry && entry->whole && entry->mtime_ns == mtime_ns) return 0;
  if (reason)
    *reason = entry ? "file read in part, or changed since; read all of it first with read_file"
                    : "not read in its present state; read it first with read_file";
  return entry ? -2 : -1;
}

void dovrik_read_paths_look(dovrik_read_paths_t* r, dovrik_look_t by) {
  if (!r) return;
  dovrik_mutex_scope_t hold(r->lock);
  for_each(r, [by](auto& entry) { look_at(entry, by); });
}

std::string dovrik_read_paths_changed(const dovrik_read_paths_t* r, bool by_command) {
  constexpr size_t named_max = 32;  // a change of branch concerns thousands
  if (!r) return "";
  dovrik_mutex_scope_t hold(r->lock);
  std::vector<const dovrik_read_path_t*> files;
  for_each(r, [&](const auto& entry) {
    // The pointers collected here hold only while the lock does, as the lists may change
    // afterwards.
    if (by_command ? entry.by_command : entry.seen_ns != entry.mtime_ns) files.push_back(&entry);
  });
  std::stable_sort(files.begin(), files.end(), [](const auto* a, const auto* b) {
    return uint64_t(a->seen_ns) > uint64_t(b->seen_ns);  // -1 comes first
  });
  std::string list;
  for (size_t i = 0; i < std::min(files.size(), named_max); i++)
    list.append(i ? ", " : "")
        .append(files[i]->path)
        .append(files[i]->seen_ns < 0 ? " (gone)" : "");
  // Of 40 files, 32 are named, followed by "and 8 more".
  if (files.size() > named_max)
    list += " and " + std::to_string(files.size() - named_max) + " more";
  return list;
}

void dovrik_read_paths_note_told(dovrik_read_paths_t* r) {
  if (!r) return;
  dovrik_mutex_scope_t hold(r->lock);
  for_each(r, [](auto& entry) {
    entry.by_command = false;
    // With both times at -1 the file is not told again, and look_at can tell when it comes back.
    // Files that still exist keep their difference until they are read again.
    if (entry.seen_ns < 0) entry.mtime_ns = entry.seen_ns;
  });
}

bool dovrik_read_paths_is_outdated(const dovrik_read_paths_t* r, const char* path,
                                   int64_t mtime_ns) {
  if (!r) return false;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  const auto* entry = find(r->entries, key.path);
  // A file known only in part is not outdated as long as its time is the same; an unknown or
  // forgotten one isn't either.
  return entry && entry->mtime_ns != mtime_ns;
}

size_t dovrik_read_paths_count(const dovrik_read_paths_t* r) {
  if (!r) return 0;
  dovrik_mutex_scope_t hold(r->lock);
  return r->entries.size();
}

int dovrik_read_paths_entry(const dovrik_read_paths_t* r, size_t i, const char** path,
                            int64_t* mtime_ns, bool* whole) {
  if (!r) return -1;
  dovrik_mutex_scope_t hold(r->lock);
  // The lock is let go between calls, so entries may have gone since they were counted; a loop
  // over the indices has to expect -1.
  if (i >= r->entries.size()) return -1;
  if (path) *path = r->entries[i].path;
  if (mtime_ns) *mtime_ns = r->entries[i].mtime_ns;
  if (whole) *whole = r->entries[i].whole;
  return 0;
}

int dovrik_read_paths_hint(const dovrik_read_paths_t* r, const char* path, char* out, size_t cap) {
  if (!out || cap == 0) return 0;
  // Written first, so that the buffer holds a sentence even without a registry or entries.
  snprintf(out, cap, "read_paths registry is empty");
  if (!r) return 1;
  const path_key_t key(path ? path : "");
  const std::string_view name = key.path;
  // Counts the equal bytes from the end: "/a/src/x.c" and "/b/src/x.c" share 8. On a tie, the
  // earlier entry is named.
  const auto shared_end = [name](const auto& entry) {
    const std::string_view other = entry.path;
    return std::mismatch(name.rbegin(), name.rend(), other.rbegin(), other.rend()).first -
           name.rbegin();
  };
  dovrik_mutex_scope_t hold(r->lock);
  const auto closest =
      std::max_element(r->entries.begin(), r->entries.end(),
                       [&](const auto& a, const auto& b) { return shared_end(a) < shared_end(b); });
  if (closest != r->entries.end())
    snprintf(out, cap, "read_paths entries=%zu; closest=\"%s\"", r->entries.size(), closest->path);
  return 1;
}
