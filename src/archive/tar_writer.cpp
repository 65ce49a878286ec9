// Headers and data meet in one buffer that files are read straight into, so that a tree of small
// files costs one write for many of them and no byte is copied twice.
#include "archive/tar_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <ctime>

#include "archive/tar_store.h"
#include "base/io_interrupt.h"
#include "compress/compress_bzip2.h"
#include "compress/compress_gzip.h"
#include "compress/compress_lzw.h"

namespace {

using writer_t = dovrik_tar_writer_t;

constexpr size_t buffer_size = 128 << 10;
constexpr size_t end_size = 2 * dovrik_tar_block;

// The texts are only borrowed and must live until dovrik_tar_write_header returns. Folders and
// links keep size 0, as no data follows their header.
struct member_t {
  std::string_view name;
  char type;
  uint32_t mode;
  int64_t mtime;
  uint64_t size = 0;
  std::string_view link = {};
};

// Empties the buffer even on failure. The first error sticks in status; later bytes still go into
// the buffer but are dropped here, so callers need not check after each put.
int flush(writer_t* w) {
  if (!w->status && dovrik_is_interrupted()) w->status = -EINTR;
  if (!w->status) w->status = dovrik_sink_write(w->sink, w->buffer, w->used);
  w->used = 0;
  return w->status;
}

// Gives fill(place, size) the buffer until `len` bytes are there or it returns no more than 0.
// Returns how many are missing.
template <class F>
uint64_t put_with(writer_t* w, uint64_t len, F fill) {
  // The buffer is flushed only when it is full and more is to come. With 131,000 of its 131,072
  // bytes used, a put of 500 fills in 72, flushes, and puts the other 428 at the front.
  while (len > 0 && (w->used < buffer_size || flush(w) == 0)) {
    const ssize_t n = fill(w->buffer + w->used, std::min<uint64_t>(len, buffer_size - w->used));
    if (n <= 0) break;
    w->used += n, len -= n;
  }
  return len;
}

void put(writer_t* w, std::string_view bytes) {
  put_with(w, bytes.size(), [&](uint8_t* place, size_t size) {
    memcpy(place, bytes.data(), size);
    bytes.remove_prefix(size);
    return size;
  });
}

void put_zeros(writer_t* w, uint64_t len) {
  put_with(w, len, [](uint8_t* place, size_t size) { return memset(place, 0, size), size; });
}

// 0, or why not all of it could be read; zeros stand in for the rest.
int put_file(writer_t* w, int fd, uint64_t offset, uint64_t len) {
  int error = -ENODATA;
  const uint64_t missing = put_with(w, len, [&](uint8_t* place, size_t size) {
    const ssize_t n = TEMP_FAILURE_RETRY(pread(fd, place, size, offset));
    if (n < 0) error = -errno;
    offset += n;
    return n;
  });
  // The header has already promised len bytes, and the next header must start on a block boundary.
  // If only 600 of 1000 bytes came, this adds 400 zeros for the data and 24 of padding.
  put_zeros(w, missing + dovrik_tar_padding(len));
  return w->status ? w->status : missing ? error : 0;
}

// "LENGTH KEY=VALUE\n", where the length counts its own digits.
std::string dovrik_tar_pax_record(std::string_view key, std::string_view value) {
  const size_t rest = key.size() + value.size() + 3;
  size_t length = rest;
  // Counting the digits can itself add a digit, so this repeats until the length agrees with
  // itself. For the key "path" and a value of 91 bytes, rest is 98, and the length goes from 98 to
  // 100 to 101, where it stays.
  while (length != rest + std::to_string(length).size())
    length = rest + std::to_string(length).size();
  return std::to_string(length).append(" ").append(key).append("=").append(value) + '\n';
}

// False, with 0 in the field, when the value doesn't fit.
template <size_t width>
bool dovrik_tar_format_octal(char (&field)[width], int64_t value) {
  // The last byte is left for the terminator, which gives width - 1 digits of three bits each. A
  // field of 8 bytes holds up to 2,097,151, one of 12 up to 8 GiB less one.
  const bool fits = value >= 0 && value >> 3 * (width - 1) == 0;
  if (!fits) value = 0;
  for (size_t i = width - 1; i-- > 0; value >>= 3) field[i] = '0' + (value & 7);
  return fits;
}

// False when the name fits neither its field nor that and the prefix.
bool set_name(dovrik_tar_header_t* header, std::string_view name) {
  // A name over 100 bytes is split at the first slash that leaves at most 100 bytes behind it; for
  // 150 bytes the search starts at 49. It never starts at 0, since a leading slash would give an
  // empty prefix and be lost.
  size_t slash = 0;
  if (name.size() > sizeof header->name)
    slash = name.find('/', std::max<size_t>(1, name.size() - sizeof header->name - 1));
  // Without a slash to split at, slash is npos and fails the first test. The last one refuses a
  // trailing slash, which would leave the name field empty.
  const bool fits = slash <= sizeof header->prefix && (slash == 0 || slash + 1 < name.size());
  if (fits && slash) {
    name.copy(header->prefix, slash);
    name.remove_prefix(slash + 1);
  }
  name.copy(header->name, sizeof header->name);
  return fits;
}

// The other fields must be set before, as the sum covers them. Six digits are enough for it: 512
// bytes of 255 make 130,560, and there is room up to 262,143. Two spaces stay behind the digits.
void put_header(writer_t* w, dovrik_tar_header_t* header) {
  memcpy(header->magic, "ustar", sizeof header->magic);
  memcpy(header->version, "00", sizeof header->version);
  char sum[7];
  dovrik_tar_format_octal(sum, dovrik_tar_checksum(*header));
  memset(header->chksum, ' ', sizeof header->chksum);
  memcpy(header->chksum, sum, 6);
  put(w, {reinterpret_cast<const char*>(header), sizeof *header});
}

// Writes the records as the data of a member of type 'x', which applies to the member right after
// it. The name comes from the last part of the path: "a/b/c" gives "PaxHeaders/c", cut to the
// field.
void put_records(writer_t* w, std::string_view name, int64_t mtime, const std::string& records) {
  dovrik_tar_header_t header = {};
  std::string("PaxHeaders/")
      .append(name.substr(name.rfind('/') + 1))
      .copy(header.name, sizeof header.name);
  dovrik_tar_format_octal(header.mode, 0644);
  dovrik_tar_format_octal(header.uid, 0);
  dovrik_tar_format_octal(header.gid, 0);
  dovrik_tar_format_octal(header.size, records.size());
  dovrik_tar_format_octal(header.mtime, mtime);
  header.typeflag = 'x';
  put_header(w, &header);
  put(w, records);
  put_zeros(w, dovrik_tar_padding(records.size()));
}

int dovrik_tar_write_header(writer_t* w, const member_t& member) {
  dovrik_tar_header_t header = {};
  std::string records;
  // Leaves 0 in a field that is too narrow and puts the value in a record. A uid of 3,000,000
  // becomes "15 uid=3000000" and a newline; a time before 1970 goes the same way, being negative.
  const auto number = [&](auto& field, const char* key, int64_t value) {
    if (!dovrik_tar_format_octal(field, value))
      records += dovrik_tar_pax_record(key, std::to_string(value));
  };
  const int64_t mtime = w->overrides.mtime.value_or(member.mtime);
  if (!set_name(&header, member.name)) records += dovrik_tar_pax_record("path", member.name);
  if (member.link.copy(header.linkname, sizeof header.linkname) < member.link.size())
    records += dovrik_tar_pax_record("linkpath", member.link);
  // A file's own setuid, setgid and sticky bits are dropped, but an override may set them.
  dovrik_tar_format_octal(header.mode, w->overrides.mode.value_or(member.mode & 0777) & 07777);
  number(header.uid, "uid", w->overrides.uid);
  number(header.gid, "gid", w->overrides.gid);
  number(header.size, "size", member.size);
  number(header.mtime, "mtime", mtime);
  header.typeflag = member.type;
  w->overrides.uname.copy(header.uname, sizeof header.uname - 1);
  w->overrides.gname.copy(header.gname, sizeof header.gname - 1);
  if (!records.empty()) put_records(w, member.name, mtime, records);
  put_header(w, &header);
  return w->status;
}

int add_regular(writer_t* w, const dovrik_archive_item_t& item) {
  dovrik_fd_t file;
  struct stat info;
  if (const int rc = item.open(&file, &info)) return rc;
  // Header and data both go by this one size, so a file that grows meanwhile is cut here and the
  // archive stays in step.
  const uint64_t size = info.st_size;
  dovrik_tar_write_header(w, {item.name, '0', info.st_mode, info.st_mtime, size});
  return put_file(w, file.get(), 0, size);
}

int add_link(writer_t* w, const dovrik_archive_item_t& item) {
  char target[PATH_MAX];
  const ssize_t len = readlinkat(item.folder, item.leaf, target, sizeof target);
  if (len < 0) return -errno;
  return dovrik_tar_write_header(
      w, {item.name, '2', 0777, item.info.st_mtime, 0, {target, static_cast<size_t>(len)}});
}

int add_if(writer_t* w, mode_t kind, const char* name, const char* path) {
  if (!name || !path) return -EINVAL;
  const dovrik_archive_item_t item = dovrik_archive_item(path, name, kind != S_IFLNK);
  if (!item.error && (item.info.st_mode & S_IFMT) != kind) return -EINVAL;
  return dovrik_archive_walk(item, [&](const dovrik_archive_item_t& found) {
    // With an empty name the folder itself becomes no member and only what is in it is added, but
    // its error still counts.
    if (found.name.empty() && kind == S_IFDIR) return found.error;
    const int rc = dovrik_tar_add_item(w, found);
    return rc == DOVRIK_ERR_ARCHIVE_METHOD ? 0 : rc;
  });
}

dovrik_sink_t* make_encoder(dovrik_arena_t* arena, dovrik_sink_t* out, int kind) {
  switch (kind) {
    case DOVRIK_TAR_GZIP:
      return dovrik_compress_gzip_writer(arena, out, nullptr, 0, 6);
    case DOVRIK_TAR_BZIP2:
      return dovrik_compress_bzip2_writer(arena, out, 9);
    case DOVRIK_TAR_COMPRESS:
      return dovrik_compress_lzw_writer(arena, out);
    case DOVRIK_TAR_XZ:
      return dovrik_tar_store_xz(arena, out);
    case DOVRIK_TAR_ZSTD:
      return dovrik_tar_store_zstd(arena, out);
  }
  return out;
}

template <class Target>
int start(writer_t* w, Target target, int kind) {
  if (!w) return -EINVAL;
  dovrik_tar_writer_abort(w);
  if (kind < DOVRIK_TAR_NONE || kind > DOVRIK_TAR_ZSTD) return DOVRIK_ERR_ARCHIVE_METHOD;
  if (const int rc = w->output.open(target)) return rc;
  // The old sink lives in this arena and the abort above still looks at it, so the reset must come
  // after.
  dovrik_arena_reset(w->arena);
  w->sink = make_encoder(w->arena, dovrik_sink_to_fd(w->arena, w->output.fd()), kind);
  w->buffer = w->sink ? static_cast<uint8_t*>(dovrik_arena_push(w->arena, buffer_size)) : nullptr;
  if (!w->buffer) return w->output.abort(), -ENOMEM;
  w->is_open = 1, w->status = 0, w->used = 0;
  return 0;
}

int usable(const writer_t* w) {
  return w && w->is_open ? w->status : -EINVAL;
}

}  // namespace

dovrik_tar_writer_t::~dovrik_tar_writer_t() {
  dovrik_tar_writer_abort(this);
}

int dovrik_tar_writer_open(writer_t* w, const char* path, int kind) {
  return path ? start(w, path, kind) : -EINVAL;
}

int dovrik_tar_writer_open_fd(writer_t* w, int fd, int kind) {
  return start(w, fd, kind);
}

int dovrik_tar_writer_open_auto(writer_t* w, const char* path) {
  static constexpr struct {
    std::string_view suffix;
    int kind;
  } kinds[] = {{".gz", DOVRIK_TAR_GZIP},    {".bz2", DOVRIK_TAR_BZIP2},
               {".Z", DOVRIK_TAR_COMPRESS}, {".taz", DOVRIK_TAR_COMPRESS},
               {".xz", DOVRIK_TAR_XZ},      {".txz", DOVRIK_TAR_XZ},
               {".zst", DOVRIK_TAR_ZSTD}};
  if (!path) return -EINVAL;
  for (const auto& row : kinds)
    if (std::string_view(path).ends_with(row.suffix)) return start(w, path, row.kind);
  return start(w, path, DOVRIK_TAR_NONE);
}

int dovrik_tar_writer_open_append(writer_t* w, const char* path,
                                  const std::function<void(const dovrik_tar_entry_t&)>& visit) {
  if (!w || !path) return -EINVAL;
  const dovrik_fd_t file(open(path, O_RDWR | O_CLOEXEC | O_NOCTTY));
  if (!file) return -errno;
  uint64_t end;
  if (const int rc = dovrik_tar_find_end(file.get(), &end, visit)) return rc;
  if (lseek(file.get(), end, SEEK_SET) < 0) return -errno;
  if (const int rc = start(w, file.get(), DOVRIK_TAR_NONE)) return rc;
  // Set only now, because start calls abort, which would clear it again.
  w->appends_at = end;
  return 0;
}

int dovrik_tar_add_item(writer_t* w, const dovrik_archive_item_t& item) {
  if (const int rc = usable(w)) return rc;
  if (item.error) return item.error;
  const mode_t mode = item.info.st_mode;
  if (S_ISDIR(mode)) return dovrik_tar_write_header(w, {item.name, '5', mode, item.info.st_mtime});
  if (S_ISLNK(mode)) return add_link(w, item);
  if (!S_ISREG(mode)) return DOVRIK_ERR_ARCHIVE_METHOD;
  return w->output.is_itself(item.info) ? 0 : add_regular(w, item);
}

int dovrik_tar_add_file(writer_t* w, const char* member_name, const char* fs_path) {
  return add_if(w, S_IFREG, member_name, fs_path);
}

int dovrik_tar_add_symlink(writer_t* w, const char* member_name, const char* fs_path) {
  return add_if(w, S_IFLNK, member_name, fs_path);
}

int dovrik_tar_add_path(writer_t* w, const char* fs_path, const char* member_name) {
  return add_if(w, S_IFDIR, member_name, fs_path);
}

int dovrik_tar_add_dir(writer_t* w, const char* member_name) {
  if (const int rc = member_name ? usable(w) : -EINVAL) return rc;
  return dovrik_tar_write_header(w, {member_name, '5', 0755, time(nullptr)});
}

// Both offsets must lie on block boundaries, and end must not be below start. Unlike in
// add_regular, a failed read stops the writer for good.
int dovrik_tar_add_range(writer_t* w, int fd, uint64_t start, uint64_t end) {
  if (const int rc = usable(w)) return rc;
  return w->status = put_file(w, fd, start, end - start);  // zeros would end the archive here
}

int dovrik_tar_writer_finalize(writer_t* w) {
  if (!w || !w->is_open) return -EINVAL;
  put_zeros(w, end_size);
  int rc = flush(w);
  // An encoder may hold data back until it is told that no more will come, so it is finished after
  // the last flush and before the commit.
  if (!rc) rc = dovrik_sink_finish(w->sink);
  if (!rc) rc = w->output.commit();
  // The append is now final. Otherwise the abort below, which also cleans up after success, would
  // cut the new members off again.
  if (!rc) w->appends_at.reset();
  dovrik_tar_writer_abort(w);
  return rc;
}

// Can be called on a writer that was never opened, and again after itself. Only an append whose
// sink has taken bytes or failed needs the file cut; what is still in the buffer never reached it.
void dovrik_tar_writer_abort(writer_t* w) {
  if (!w) return;
  // Cutting and extending brings the end blocks back without needing room on the disk.
  if (w->appends_at && (w->sink->count || w->sink->status) &&
      ftruncate(w->output.fd(), *w->appends_at) == 0) {
    [[maybe_unused]] const int optional = ftruncate(w->output.fd(), *w->appends_at + end_size);
  }
  w->appends_at.reset();
  w->output.abort();
  w->is_open = 0;
}
