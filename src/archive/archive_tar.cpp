/*
 * Opens a tar file by running through all its headers once, which gives the list and finds damage
 * before anything is written. Extraction then makes a second pass: go_to() brings the stream to a
 * member, and the stream extracts it into a destination. The stream is shared state that moves
 * forward through the calls, and it is replaced by a fresh one when a compressed archive has to be
 * taken from the front again. The list lives in the caller's arena, so that arena must outlast the
 * handle's use.
 */
#include "archive/archive_tar.h"

#include <algorithm>
#include <cerrno>
#include <climits>

namespace {

int dovrik_tar_rewind(dovrik_tar_t* tar) {
  tar->stream = std::make_unique<dovrik_tar_stream_t>();
  return tar->stream->open(tar->file.get(), tar->limit);
}

int dovrik_tar_read_headers(dovrik_tar_t* tar, dovrik_arena_t* arena) {
  dovrik_tar_entry_t* entries = nullptr;
  int count = 0, room = 0, rc;
  for (dovrik_tar_entry_t entry; (rc = tar->stream->next(&entry)) > 0;) {
    if (count == room) {
      if (room > INT_MAX / 2) return DOVRIK_ERR_ARCHIVE_LIMIT;
      // The room goes 64, 128, 256 and so on. Outgrown arrays stay in the arena until it goes.
      auto* more = dovrik_arena_array<dovrik_tar_entry_t>(arena, room = std::max(64, room * 2));
      if (!more) return -ENOMEM;
      // copy_n returns the end of what it copied, so taking off count gives the start of the new
      // array.
      entries = std::copy_n(entries, count, more) - count;
    }
    // The strings must not depend on the stream, since a rewind destroys it while the list lives
    // on.
    if (!(entry.name = dovrik_arena_strdup(arena, entry.name))) return -ENOMEM;
    if (entry.link && !(entry.link = dovrik_arena_strdup(arena, entry.link))) return -ENOMEM;
    entries[count++] = entry;
  }
  tar->entries = entries, tar->count = count;
  return rc;
}

// Leaves the stream at the member's data.
int go_to(dovrik_tar_t* tar, const dovrik_tar_entry_t& wanted) {
  int rc = 0;
  // Uncompressed data can be sought in directly. A decoder only runs forward, so a member behind
  // it, or an earlier stream error, means decoding from the front.
  if (tar->kind == DOVRIK_TAR_NONE)
    rc = tar->stream->seek(wanted.start);
  else if (tar->stream->error() || tar->stream->position() > wanted.start)
    rc = dovrik_tar_rewind(tar);
  for (dovrik_tar_entry_t entry; rc >= 0 && (rc = tar->stream->next(&entry)) > 0;)
    if (entry.offset == wanted.offset) return 0;
  // The headers ended without a match, as for an entry that is not from this archive's list.
  return rc ? rc : DOVRIK_ERR_ARCHIVE_READ;
}

}  // namespace

int dovrik_tar_open_limited(const char* path, dovrik_arena_t* arena, uint64_t limit,
                            dovrik_tar_t** out) {
  if (out) *out = nullptr;
  if (!path || !arena || !out) return -EINVAL;
  auto tar = std::make_unique<dovrik_tar_t>();
  tar->limit = limit;
  uint64_t size;
  if (const int rc = dovrik_archive_open_file(path, &tar->file, &size)) return rc;
  if (const int rc = dovrik_tar_rewind(tar.get())) return rc;
  // Kept outside the stream, because go_to() needs it after streams have been replaced.
  tar->kind = tar->stream->kind();
  if (const int rc = dovrik_tar_read_headers(tar.get(), arena)) return rc;
  *out = tar.release();
  return 0;
}

int dovrik_tar_open(const char* path, dovrik_arena_t* arena, dovrik_tar_t** out) {
  return dovrik_tar_open_limited(path, arena, 0, out);
}

void dovrik_tar_close(dovrik_tar_t* tar) {
  delete tar;
}

const dovrik_tar_entry_t* dovrik_tar_list(const dovrik_tar_t* tar, int* count) {
  if (count) *count = tar ? tar->count : 0;
  return tar && count ? tar->entries : nullptr;
}

int dovrik_tar_extract_entry(dovrik_tar_t* tar, const dovrik_tar_entry_t* entry,
                             const char* destination, int overwrite) {
  if (!tar || !entry || !destination) return -EINVAL;
  dovrik_archive_dest_t dest(overwrite);
  // The destination comes first, so a bad one costs no decoding.
  if (const int rc = dest.open(destination)) return rc;
  if (const int rc = go_to(tar, *entry)) return rc;
  const int rc = tar->stream->extract(*entry, &dest, tar->preserve_times);
  return rc ? rc : dest.commit();
}

int dovrik_tar_extract_all(dovrik_tar_t* tar, const char* destination, int overwrite,
                           long max_entries, dovrik_archive_watch_t* watch) {
  if (!tar || !destination) return -EINVAL;
  dovrik_archive_dest_t dest(overwrite, watch);
  if (const int rc = dest.open(destination)) return rc;
  const long count = max_entries > 0 ? std::min<long>(max_entries, tar->count) : tar->count;
  int first = 0;
  for (long i = 0; i < count; i++) {
    if (const int rc = go_to(tar, tar->entries[i])) return rc;
    const int rc = tar->stream->extract(tar->entries[i], &dest, tar->preserve_times);
    dest.report(tar->entries[i].name, rc);
    // An interrupt or a broken stream ends the whole run without a commit. Other failures concern
    // one member, and the next go_to() finds its way from wherever the stream stands.
    if (rc == -EINTR || tar->stream->error()) return rc;
    if (!first) first = rc;
  }
  // The commit also runs after a member has failed, so the others are still completed; that first
  // failure takes precedence over the commit's result.
  const int rc = dest.commit();
  return first ? first : rc;
}
