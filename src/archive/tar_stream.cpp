/*
 * Reads a tar archive member by member from a descriptor, plain or compressed. `open` looks at the
 * first bytes and puts a decoder in front of the input if needed; `next` then yields one header at
 * a time, and `copy_data` or `extract` may take its data before the next call skips what is left.
 * `position_` counts bytes of the tar itself, not of a compressed file, and `member_end_` tells
 * where the following header begins. `status_` is 1 while reading can go on; 0 and errors stay
 * until `seek`.
 */
#include "archive/tar_stream.h"

#include <unistd.h>

#include <charconv>

#include "compress/codec_support.h"
#include "compress/compress_bzip2.h"
#include "compress/compress_gzip.h"
#include "compress/compress_lzw.h"
#include "compress/compress_xz.h"
#include "compress/compress_zstd.h"

namespace {

using namespace std::string_view_literals;

constexpr int cut = DOVRIK_ERR_ARCHIVE_READ;
constexpr int malformed = DOVRIK_ERR_ARCHIVE_FORMAT;
// Extensions are held in memory whole, so their size is checked against this before anything is
// allocated.
constexpr int64_t max_extension = 4 << 20;
// Leaves room to add a position and the padding to a size without overflow.
constexpr int64_t max_size = int64_t{1} << 62;

// The magic of xz ends in a NUL, which only the `sv` literal keeps.
constexpr struct {
  dovrik_tar_compression_t kind;
  std::string_view magic;
  dovrik_source_t* (*reader)(dovrik_arena_t*, dovrik_source_t*);
} wrappings[] = {
    {DOVRIK_TAR_GZIP, "\x1F\x8B", dovrik_compress_gzip_reader},
    {DOVRIK_TAR_BZIP2, "BZh", dovrik_compress_bzip2_reader},
    {DOVRIK_TAR_COMPRESS, "\x1F\x9D", dovrik_compress_lzw_reader},
    {DOVRIK_TAR_XZ, "\xFD\x37zXZ\0"sv, dovrik_compress_xz_reader},
    {DOVRIK_TAR_ZSTD, "\x28\xB5\x2F\xFD", dovrik_compress_zstd_reader},
};

// Passes on at most `left` bytes. The input is filled first, so data that ends exactly at the
// limit ends normally: with a limit of 1000, the 1001st byte is what brings the error.
struct limited_t : dovrik_source_t {
  dovrik_source_t* in;
  uint64_t left;

  int produce() {
    if (const int rc = dovrik_source_fill(in); rc <= 0) return rc;
    return left ? dovrik_source_forward(this, in, &left, 0) : DOVRIK_ERR_ARCHIVE_LIMIT;
  }
};

// The result points into the header and lives no longer than it.
template <size_t size>
std::string_view text_of(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

// Octal; or, when the top bit is set, binary in two's complement. What doesn't fit saturates.
template <size_t size>
int64_t number_of(const char (&field)[size]) {
  int64_t value = 0;
  if (field[0] & 0x80) {
    // Bit 0x40 is the sign, so a first byte of FF gives 63 - 64 = -1, and each further FF keeps
    // it: -1 * 256 + 255 = -1. After the multiplication the low eight bits are free, so adding a
    // byte can't overflow.
    value = (field[0] & 0x3F) - (field[0] & 0x40);
    for (size_t i = 1; i < size; i++) {
      if (__builtin_mul_overflow(value, 256, &value))
        return field[0] & 0x40 ? INT64_MIN : INT64_MAX;
      value += static_cast<uint8_t>(field[i]);
    }
    return value;
  }
  // Reading stops at the first character that isn't an octal digit, and a blank field is 0. Even
  // twelve digits need just 36 bits.
  size_t i = 0;
  while (i < size && field[i] == ' ') i++;
  for (; i < size && field[i] >= '0' && field[i] <= '7'; i++) value = value * 8 + (field[i] - '0');
  return value;
}

bool dovrik_tar_verify_checksum(const dovrik_tar_header_t& header) {
  return number_of(header.chksum) == dovrik_tar_checksum(header);
}

// A first member may well be named "BZh…".
bool begins_with_header(std::string_view start) {
  // Fewer than 512 bytes at hand can't be a header. That is why `open` asks for a whole block from
  // inputs it can't address by offset.
  dovrik_tar_header_t header;
  return start.copy(reinterpret_cast<char*>(&header), sizeof header) == sizeof header &&
         dovrik_tar_verify_checksum(header);
}

// The whole part of a decimal number; no text at all takes an earlier one back.
bool parse_decimal(std::string_view text, std::optional<int64_t>* out) {
  // "12.75" gives 12. Anything else after the digits, or a number too large for 64 bits, is
  // refused.
  if (text.empty()) return out->reset(), true;
  int64_t value;
  const char* end = text.data() + text.size();
  const auto parsed = std::from_chars(text.data(), end, value);
  if (parsed.ec != std::errc() || (parsed.ptr != end && *parsed.ptr != '.')) return false;
  *out = value;
  return true;
}

}  // namespace

// Reading starts where the descriptor stands. A regular file with bytes left becomes a range that
// can be jumped in; pipes, and files that claim no bytes, are read in sequence. `limit` bounds
// what a decoder gives out and has no effect on a plain archive.
int dovrik_tar_stream_t::open(int fd, uint64_t limit) {
  struct stat info;
  if (fstat(fd, &info) != 0) return status_ = -errno;
  const off_t origin = S_ISREG(info.st_mode) ? lseek(fd, 0, SEEK_CUR) : -1;
  is_pipe_ = S_ISFIFO(info.st_mode) || S_ISSOCK(info.st_mode);
  if (origin >= 0 && origin < info.st_size) {
    origin_ = origin;
    in_ = raw_ = range_ = dovrik_archive_range(arena_, fd, origin, info.st_size - origin);
  } else {
    in_ = raw_ = dovrik_source_peek(arena_, dovrik_source_from_fd(arena_, fd), dovrik_tar_block);
  }
  if (const int rc = raw_ ? dovrik_source_fill(raw_) : -ENOMEM; rc < 0) return status_ = rc;

  const std::string_view start(reinterpret_cast<const char*>(raw_->next), raw_->at_hand());
  for (const auto& wrapping : wrappings) {
    if (!start.starts_with(wrapping.magic) || begins_with_header(start)) continue;
    auto* decoded = dovrik_source_make<limited_t>(arena_, wrapping.reader(arena_, raw_));
    if (!decoded) return status_ = DOVRIK_ERR_ARCHIVE_CODEC;
    decoded->left = limit ? limit : dovrik_compress_unlimited;
    // Without the range `seek` refuses and `skip` reads through, because offsets in the tar say
    // nothing about places in the compressed file.
    kind_ = wrapping.kind, in_ = decoded, range_ = nullptr;
  }
  status_ = 1;
  return 0;
}

// Starts over even after an error or the end. `start` is meant to be an entry's `start`, which
// lies before its extension headers, so that long names are read again. Setting `member_end_` to
// it makes the next read skip nothing.
int dovrik_tar_stream_t::seek(uint64_t start) {
  if (!range_) return -ESPIPE;
  range_->next = range_->end, range_->status = status_ = 1;
  range_->from = origin_;
  position_ = member_end_ = data_left_ = 0;
  if (const int rc = skip(start)) return status_ = rc;
  member_end_ = start;
  return 0;
}

int dovrik_tar_stream_t::skip(uint64_t len) {
  position_ += len;
  return range_ ? range_->jump(len) : dovrik_source_skip(in_, len, cut);
}

// A decoder checks its sums only at its end, and the writer of a pipe wants all of it taken.
int dovrik_tar_stream_t::read_to_end() {
  dovrik_sink_t nowhere = dovrik_sink_to_nowhere();
  return kind_ != DOVRIK_TAR_NONE || is_pipe_ ? dovrik_source_pump(in_, &nowhere) : 0;
}

// 1, 0 where the archive ends, or an error.
int dovrik_tar_stream_t::read_header(dovrik_tar_header_t* header) {
  static constexpr dovrik_tar_header_t zeros = {};
  size_t got;
  if (const int rc = dovrik_source_read(in_, header, sizeof *header, &got)) return rc;
  // An archive may stop after a member without any end blocks; only a part of a header is an
  // error.
  if (got == 0) return 0;
  if (got < sizeof *header) return DOVRIK_ERR_ARCHIVE_IO;
  // Has to come before the checksum: a block of zeros sums to 256, the eight blanks, while its
  // field reads as 0. `position_` stays in front of this block, which is where
  // `dovrik_tar_find_end` lets new members begin.
  if (memcmp(header, &zeros, sizeof zeros) == 0) return 0;
  position_ += sizeof *header;
  return dovrik_tar_verify_checksum(*header) ? 1 : DOVRIK_ERR_ARCHIVE_CHECKSUM;
}

// Each record is "LENGTH KEY=VALUE\n", and a value may hold line ends itself.
bool dovrik_tar_stream_t::parse_records(std::string_view text, overrides_t* overrides) {
  while (!text.empty() && text[0] != 0) {
    size_t length = 0;
    const size_t digits = std::from_chars(text.begin(), text.end(), length).ptr - text.begin();
    // Without digits, or with too many for a size_t, `length` stays 0 and is refused here. The
    // first two tests also keep the accesses to `text` below in range. For "9 size=3\n" the record
    // is the 9 - 1 - 2 = 6 bytes "size=3".
    if (length > text.size() || length < digits + 3 || text[digits] != ' ') return false;
    const std::string_view record = text.substr(digits + 1, length - digits - 2);
    const size_t equals = record.find('=');
    if (equals == record.npos || text[length - 1] != '\n') return false;
    text.remove_prefix(length);

    const std::string_view key = record.substr(0, equals), value = record.substr(equals + 1);
    auto* string = key == "path"              ? &overrides->name
                   : key == "linkpath"        ? &overrides->link
                   : key == "GNU.sparse.name" ? &overrides->sparse_name
                                              : nullptr;
    auto* number = key == "size"    ? &overrides->size
                   : key == "mtime" ? &overrides->mtime
                   : key == "uid"   ? &overrides->uid
                   : key == "gid"   ? &overrides->gid
                                    : nullptr;
    // An empty value takes back an earlier record, and the header's own field counts again.
    if (string) value.empty() ? string->reset() : void(string->emplace(value));
    if (number && !parse_decimal(value, number)) return false;
    overrides->sparse |= key.starts_with("GNU.sparse.");
  }
  return true;
}

// The data of a global header ('g') is consumed but not used. GNU's names end at their first NUL,
// hence `c_str()`.
int dovrik_tar_stream_t::read_extension(const dovrik_tar_header_t& header, overrides_t* overrides) {
  const int64_t size = number_of(header.size);
  if (size < 0 || size > max_extension) return malformed;
  std::string text(size + dovrik_tar_padding(size), 0);
  if (const int rc = dovrik_source_read_exact(in_, text.data(), text.size(), cut)) return rc;
  position_ += text.size();
  text.resize(size);
  if (header.typeflag == 'L') overrides->name = text.c_str();
  if (header.typeflag == 'K') overrides->link = text.c_str();
  return header.typeflag != 'x' || parse_records(text, overrides) ? 0 : malformed;
}

// GNU's list of holes goes on in further blocks, which the member's size doesn't count.
int dovrik_tar_stream_t::read_sparse_map(const dovrik_tar_header_t& header) {
  // The byte at 482 in the header, and at 504 in each further block, tells whether another one
  // follows. Counting these blocks here lets `member_end_` start from the data proper.
  char block[dovrik_tar_block];
  for (bool more = reinterpret_cast<const char*>(&header)[482]; more; more = block[504]) {
    if (const int rc = dovrik_source_read_exact(in_, block, sizeof block, cut)) return rc;
    position_ += sizeof block;
  }
  return 0;
}

// Skips the rest of the last member, gathers extensions until an ordinary header comes, and merges
// them into one entry. The entry's texts point into `name_` and `link_`, so they hold only until
// the next call.
int dovrik_tar_stream_t::read_member(dovrik_tar_entry_t* entry) {
  if (dovrik_is_interrupted()) return -EINTR;
  if (const int rc = skip(member_end_ - position_)) return rc;
  dovrik_tar_header_t header;
  overrides_t overrides;
  uint64_t start = position_;
  for (;;) {
    const bool announced = start != position_;
    // Once an extension has been read, the end of the archive is a cut, since the member it
    // describes is lacking.
    if (const int rc = read_header(&header); rc <= 0)
      return rc ? rc : announced ? cut : read_to_end();
    // The `sv` matters: it leaves out the literal's closing NUL, which is the type of plain files
    // in old archives.
    if ("xgLK"sv.find(header.typeflag) == std::string_view::npos) break;
    if (const int rc = read_extension(header, &overrides)) return rc;
    if (header.typeflag == 'g' && !announced) start = position_;  // belongs to no one member
  }
  // Taken before the sparse map moves `position_`, so it is the place of the header itself.
  const uint64_t offset = position_ - dovrik_tar_block;
  if (const int rc = header.typeflag == 'S' ? read_sparse_map(header) : 0) return rc;

  // GNU's own format keeps other things where the prefix is.
  const bool has_prefix = memcmp(header.magic, "ustar", 6) == 0 && header.prefix[0];
  name_ = has_prefix ? std::string(text_of(header.prefix)) + '/' : "";
  name_ += text_of(header.name);
  link_ = text_of(header.linkname);
  // The order decides: records and GNU's long names beat the header, and the sparse name beats the
  // `path` record.
  if (overrides.name) name_ = *overrides.name;
  if (overrides.sparse_name) name_ = *overrides.sparse_name;
  if (overrides.link) link_ = *overrides.link;

  // Old writers gave folders and hard links a size, but no data.
  const bool has_data = header.typeflag != '5' && header.typeflag != '1';
  const int64_t size = overrides.size.value_or(has_data ? number_of(header.size) : 0);
  if (size < 0 || size > max_size) return malformed;
  data_left_ = size;
  // A member of 3 bytes whose data begins at 512 ends at 512 + 3 + 509 = 1024.
  member_end_ = position_ + size + dovrik_tar_padding(size);
  *entry = {
      .name = name_.c_str(),
      .size = data_left_,
      .mode = static_cast<uint32_t>(number_of(header.mode)),
      .uid = static_cast<uint32_t>(overrides.uid.value_or(number_of(header.uid))),
      .gid = static_cast<uint32_t>(overrides.gid.value_or(number_of(header.gid))),
      .mtime = overrides.mtime.value_or(number_of(header.mtime)),
      .type = overrides.sparse ? 'S' : header.typeflag,
      .link = link_.empty() ? nullptr : link_.c_str(),
      .start = start,
      .offset = offset,
      .end = member_end_,
  };
  // Archives older than type '5' mark a folder by a slash at the end of its name.
  if (entry->type == 'D' || (entry->is_file() && size == 0 && name_.ends_with('/')))
    entry->type = '5';
  return 1;
}

int dovrik_tar_stream_t::next(dovrik_tar_entry_t* entry) {
  return status_ > 0 ? status_ = read_member(entry) : status_;
}

// What was taken is measured at the source, so the position is right even after a failure halfway.
// An error of `out`, such as a full disk, doesn't end the stream, and the next member can still be
// read; an error of the input does.
int dovrik_tar_stream_t::copy_data(dovrik_sink_t* out) {
  if (status_ <= 0) return status_ ? status_ : -EINVAL;
  const uint64_t before = in_->position();
  const int rc = dovrik_source_copy(in_, out, data_left_, cut);
  const uint64_t taken = in_->position() - before;
  position_ += taken, data_left_ -= taken;
  if (rc && !out->status) status_ = rc;
  return rc;
}

// Only plain data is read here. Whatever a refused or skipped member holds is passed over by the
// following `next`.
int dovrik_tar_stream_t::extract(const dovrik_tar_entry_t& entry, dovrik_archive_dest_t* dest,
                                 bool preserve_times) {
  const char* target = entry.link ? entry.link : "";
  if (entry.is_special()) return DOVRIK_ERR_ARCHIVE_METHOD;
  if (entry.is_label()) return 0;
  if (entry.is_folder()) return dest->add_folder(entry.name, entry.mode);
  if (entry.type == '1') return dest->add_hard_link(entry.name, target);
  if (entry.type == '2') return dest->add_symlink(entry.name, target);
  return dest->add_file(
      entry.name, [this](dovrik_sink_t* out) { return copy_data(out); }, entry.mode,
      preserve_times ? std::optional(entry.mtime) : std::nullopt);
}

// A decoder may find a wrong sum after members have already been extracted, so the decision waits
// for `end_extraction`.
void dovrik_tar_stream_t::begin_extraction(dovrik_archive_dest_t* dest) const {
  if (kind_ != DOVRIK_TAR_NONE) dest->hold_back();
}

// Stopping early without an error commits, and so do stray bytes after the compressed data.
// Otherwise `discard` gets true for a wrong sum, or for damage met while input was left, and false
// for a cut or an interruption.
int dovrik_tar_stream_t::end_extraction(dovrik_archive_dest_t* dest) const {
  if (status_ >= 0 || status_ == DOVRIK_ERR_COMPRESS_TRAILING) return dest->commit();
  // The decoders have no code of their own for a cut: it is an error after the last input.
  const bool wrong_sum = status_ == DOVRIK_ERR_GZIP_CRC || status_ == DOVRIK_ERR_BZIP2_CRC ||
                         status_ == DOVRIK_ERR_XZ_CRC || status_ == DOVRIK_ERR_ZSTD_CHECKSUM ||
                         status_ == DOVRIK_ERR_ARCHIVE_CHECKSUM;
  const bool input_ended = raw_ && raw_->status <= 0;
  dest->discard(wrong_sum || (!input_ended && status_ != -EINTR));
  return 0;
}

// Finds where new members can be appended, and reads every header on the way. `fd` must stand at
// the start of the file, as the position found is used as an offset in it. `*end` is set only on
// success.
int dovrik_tar_find_end(int fd, uint64_t* end,
                        const std::function<void(const dovrik_tar_entry_t&)>& visit) {
  struct stat info;
  if (fstat(fd, &info) != 0) return -errno;
  if (!S_ISREG(info.st_mode)) return S_ISDIR(info.st_mode) ? -EISDIR : -ESPIPE;
  dovrik_tar_stream_t stream;
  int rc = stream.open(fd);
  if (stream.kind() != DOVRIK_TAR_NONE) return DOVRIK_ERR_ARCHIVE_METHOD;
  for (dovrik_tar_entry_t entry; rc >= 0 && (rc = stream.next(&entry)) > 0;)
    if (visit) visit(entry);
  if (rc) return rc;

  // A disk image may begin with zeros too, and would pass for an empty archive.
  const dovrik_arena_scope_t arena;
  // From here to the end of the file there may be nothing but zeros. With no end blocks the rest
  // is empty, and `*end` is the size of the file.
  const uint64_t position = stream.position();
  dovrik_source_t* rest = dovrik_archive_range(arena, fd, position, info.st_size - position);
  rc = rest ? dovrik_source_skip_zeros(rest) : -ENOMEM;
  if (rc == 0) *end = position;
  return rc > 0 ? malformed : rc;
}
