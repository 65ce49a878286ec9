/*
 * Writes a ZIP archive whose members are stored uncompressed. An add copies the file's bytes to
 * their final place, then writes the local header in front of them and appends its twin to a
 * directory kept in memory. The end offset moves on only when all of that has worked, so the next
 * add overwrites a failed one. Finalize writes the directory and the end record behind the last
 * member, cuts off leftovers and commits. Its closing abort clears the state but not the finalized
 * flag, so that a second finalize returns 0 and a late add -1.
 */
#include "archive/zip_writer.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "archive/zip_format.h"
#include "base/crc.h"
#include "base/utf8.h"
#include "compress/compress.h"

namespace {

using writer_t = dovrik_zip_writer_t;

constexpr uint32_t file_attributes = 0x81A40020;    // mode 0100644, and MS-DOS's "archive"
constexpr uint32_t folder_attributes = 0x41ED0010;  // mode 040755, and MS-DOS's "directory"

std::string le(uint64_t value, int width) {
  std::string bytes;
  for (; width > 0; width--, value >>= 8) bytes += static_cast<char>(value);
  return bytes;
}

// The date above the time of day, in UTC, and within the years that there are bits for.
uint32_t dos_time(time_t when) {
  // The year has seven bits counted from 1980, so times are held between the start of 1980 and
  // 2107-12-31 23:59:58. An earlier year would turn negative and wrap.
  when = std::clamp<time_t>(when, 315532800, 4354819198);
  struct tm t;
  gmtime_r(&when, &t);
  // Seconds count in twos. Midnight of 1 January 1980 is 1 << 21 | 1 << 16, or 0x210000.
  return static_cast<uint32_t>(t.tm_year - 80) << 25 | (t.tm_mon + 1) << 21 | t.tm_mday << 16 |
         t.tm_hour << 11 | t.tm_min << 5 | t.tm_sec / 2;
}

int io_error(writer_t* w, const char* reason) {
  w->reason = reason;
  return DOVRIK_ERR_ARCHIVE_IO;
}

int write_at(writer_t* w, uint64_t offset, std::string_view bytes) {
  // As every write must end below the escape value, the sizes and offsets of a finished archive
  // fit their four bytes and can't be taken for it.
  if (offset + bytes.size() >= dovrik_zip_escape)
    return io_error(w, "ZIP archives of 4 GiB and more are not supported");
  while (!bytes.empty()) {
    const ssize_t n =
        TEMP_FAILURE_RETRY(pwrite(w->output.fd(), bytes.data(), bytes.size(), offset));
    if (n <= 0) return io_error(w, strerror(n ? errno : EIO));
    offset += n;
    bytes.remove_prefix(n);
  }
  return 0;
}

// Copies to the file's end, whatever size it claims to have.
int copy_data(writer_t* w, int fd, uint64_t offset, uint32_t* crc, uint64_t* size) {
  const dovrik_arena_scope_t arena;
  dovrik_source_t* in = dovrik_source_from_fd(arena, fd);
  if (!in) return -ENOMEM;
  int rc;
  for (; (rc = dovrik_source_fill(in)) > 0; in->next = in->end) {
    const std::string_view piece(reinterpret_cast<const char*>(in->next), in->at_hand());
    if (const int failed = write_at(w, offset + in->position(), piece)) return failed;
    *crc = dovrik_crc32(~*crc, piece.data(), piece.size());
  }
  *size = in->count;
  return rc;
}

int usable(const writer_t* w) {
  return w && w->finalized ? -1 : w && w->output.fd() >= 0 ? 0 : -EINVAL;
}

// The data goes first, so that the header can be written once. A folder has no `fd`.
int add(writer_t* w, const std::string& name, time_t mtime, int fd) {
  if (name.empty() || name.size() > 0xFFFF) return -EINVAL;
  if (w->count == 0xFFFF) return DOVRIK_ERR_ARCHIVE_LIMIT;
  const uint64_t data_offset = w->end + dovrik_zip_local_size + name.size();
  uint32_t crc = 0;
  uint64_t size = 0;
  if (const int rc = fd < 0 ? 0 : copy_data(w, fd, data_offset, &crc, &size)) return rc;

  // An ASCII name needs no flag, and one that is not valid UTF-8 must not carry it.
  const bool is_utf8 = !dovrik_utf8_is_ascii(name) && dovrik_utf8_valid(name);
  const std::string fields = le(10, 2) + le(is_utf8 ? DOVRIK_ZIP_FLAG_UTF8 : 0, 2) +
                             le(DOVRIK_ZIP_STORED, 2) + le(dos_time(mtime), 4) + le(crc, 4) +
                             le(size, 4) + le(size, 4) + le(name.size(), 2) + le(0, 2);
  if (const int rc = write_at(w, w->end, le(dovrik_zip_local_signature, 4) + fields + name))
    return rc;
  w->directory += le(dovrik_zip_central_signature, 4) + le(0x0314, 2) + fields + le(0, 6) +
                  le(fd < 0 ? folder_attributes : file_attributes, 4) + le(w->end, 4) + name;
  w->end = data_offset + size;
  w->count++;
  return 0;
}

template <class Target>
int start(writer_t* w, Target target) {
  if (!w) return -EINVAL;
  dovrik_zip_writer_abort(w);
  // Abort leaves this flag alone, so it is cleared here for the new archive.
  w->finalized = false;
  return w->output.open(target);
}

int complete(writer_t* w) {
  if (const int rc = write_at(w, w->end, w->directory)) return rc;
  // An add that failed may have left bytes further on. A device has no length to set.
  const bool trimmed =
      ftruncate(w->output.fd(), w->end + w->directory.size()) == 0 || errno == EINVAL;
  const int rc = trimmed ? w->output.commit() : -errno;
  return rc ? io_error(w, strerror(-rc)) : 0;
}

}  // namespace

int dovrik_zip_writer_open(writer_t* w, const char* path) {
  return path ? start(w, path) : -EINVAL;
}

int dovrik_zip_writer_open_fd(writer_t* w, int fd) {
  return start(w, fd);
}

int dovrik_zip_writer_add_item(writer_t* w, const dovrik_archive_item_t& item) {
  if (const int rc = usable(w)) return rc;
  if (item.error) return item.error;
  // A trailing slash is what marks a folder in a ZIP. Here it is added when missing;
  // dovrik_zip_writer_add_dir leaves it to its caller.
  if (S_ISDIR(item.info.st_mode))
    return add(w, item.name.ends_with('/') ? item.name : item.name + '/', time(nullptr), -1);
  if (!S_ISREG(item.info.st_mode)) return DOVRIK_ERR_ARCHIVE_METHOD;
  if (w->output.is_itself(item.info)) return 0;
  dovrik_fd_t file;
  struct stat info;
  if (const int rc = item.open(&file, &info)) return rc;
  return add(w, item.name, info.st_mtime, file.get());
}

int dovrik_zip_writer_add_file(writer_t* w, const char* name, const char* path) {
  if (const int rc = name && path ? usable(w) : -EINVAL) return rc;
  dovrik_archive_item_t item = dovrik_archive_item(path, "", true);
  item.name = name;
  // An item with an error has no kind to test; it goes on so that its own error is returned.
  return item.error || S_ISREG(item.info.st_mode) ? dovrik_zip_writer_add_item(w, item) : -EINVAL;
}

int dovrik_zip_writer_add_dir(writer_t* w, const char* name) {
  if (const int rc = name ? usable(w) : -EINVAL) return rc;
  return add(w, name, time(nullptr), -1);
}

int dovrik_zip_writer_finalize(writer_t* w) {
  if (w && w->finalized) return 0;
  if (const int rc = usable(w)) return rc;
  // The directory's size is taken before the end record is appended to it, so the record doesn't
  // count itself.
  w->directory += le(dovrik_zip_end_signature, 4) + le(0, 4) + le(w->count, 2) + le(w->count, 2) +
                  le(w->directory.size(), 4) + le(w->end, 4) + le(0, 2);
  const int rc = complete(w);
  w->finalized = rc == 0;
  dovrik_zip_writer_abort(w);
  return rc;
}

void dovrik_zip_writer_abort(writer_t* w) {
  if (!w) return;
  w->output.abort();
  w->directory.clear();
  w->end = w->count = 0;
}
