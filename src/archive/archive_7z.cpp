/*
 * Opens 7z archives and unpacks their members in one forward pass. Opening reads the fixed header
 * at the start, follows it to the main header and, if that is itself packed, unpacks and parses it
 * once more. Extraction first holds the listed sizes against the caller's limits, then lets the
 * destination object pull each file's data through an unpacker. The main header and the members
 * share the same way of reading: open_folder builds a decoder over a range of the file, and the
 * decoded bytes are summed while they are copied.
 */
#include "archive/archive_7z.h"

#include <memory>

#include "archive/archive_7z_header.h"
#include "archive/archive_dest.h"
#include "archive/archive_input.h"
#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/compress_bzip2.h"
#include "compress/compress_deflate.h"
#include "compress/compress_lzma2.h"
#include "compress/compress_zstd.h"

struct dovrik_7z_t {
  dovrik_fd_t file;
  dovrik_7z_header_t header;
};

namespace {

using folder_t = dovrik_7z_folder_t;

constexpr int malformed = DOVRIK_ERR_ARCHIVE_FORMAT;
constexpr size_t signature_header_size = 32;
constexpr uint64_t max_header_size = 256 << 20;

enum : uint64_t {
  method_copy = 0x00,
  method_lzma2 = 0x21,
  method_lzma = 0x030101,
  method_deflate = 0x040108,
  method_bzip2 = 0x040202,
  method_zstd = 0x04F71101,
};

// LZMA2's property byte, for a dictionary that is not much larger than the data.
uint8_t modest_dictionary(uint8_t property, uint64_t size) {
  // Goes down while the next smaller dictionary still holds all the data, since no match can reach
  // back further than the output. With 5000 bytes it stops at property 1 (6144 bytes), because
  // property 0 gives only 4096. Values above 40 are left as they are for the decoder to judge.
  while (property > 0 && property <= 40 && dovrik_compress_lzma2_dict_size(property - 1) >= size)
    property--;
  return property;
}

// The source and its decoder live in `arena`, so they must not be used after it is reset. Packed
// offsets count from the end of the signature header.
int open_folder(int fd, const folder_t& folder, dovrik_arena_t* arena, dovrik_source_t** out) {
  dovrik_source_t* in = dovrik_archive_range(
      arena, fd, signature_header_size + folder.packed_offset, folder.packed_size);
  switch (folder.method) {
    case method_copy:
      // Copied data is as long packed as unpacked, so a difference means that the header
      // contradicts itself.
      if (folder.packed_size != folder.size) return malformed;
      *out = in;
      break;
    case method_lzma:
      if (folder.property_count < 5) return malformed;
      // Returns directly because this reader gives a result code of its own; the others give a
      // pointer, and a null one becomes -ENOMEM below.
      return dovrik_archive_lzma_reader(arena, in, folder.properties, folder.size, out);
    case method_lzma2:
      if (folder.property_count < 1) return malformed;
      *out = dovrik_compress_lzma2_reader(arena, in,
                                          modest_dictionary(folder.properties[0], folder.size));
      break;
    case method_deflate:
      *out = dovrik_compress_deflate_reader(arena, in);
      break;
    case method_bzip2:
      *out = dovrik_compress_bzip2_reader(arena, in);
      break;
    case method_zstd:
      *out = dovrik_compress_zstd_reader(arena, in);
      break;
    default:
      return DOVRIK_ERR_ARCHIVE_METHOD;
  }
  return *out ? 0 : -ENOMEM;
}

// Memory grows with what really comes out of the folder, not with what it claims.
int read_header(int fd, const folder_t& folder, dovrik_arena_t* arena, dovrik_7z_header_t* header) {
  if (folder.size > max_header_size) return -ENOMEM;
  // The decoder and the unpacked text both end with this function, so the parser gets the caller's
  // arena for what must last.
  const dovrik_arena_scope_t scratch;
  dovrik_source_t* in;
  dovrik_heap_sink_t text;
  uint32_t crc;
  if (const int rc = open_folder(fd, folder, scratch, &in)) return rc;
  if (const int rc = dovrik_archive_copy_summed(in, &text, folder.size, &crc)) return rc;
  // A folder without a stored checksum is compared with its own sum and so passes.
  if (crc != folder.crc.value_or(crc)) return DOVRIK_ERR_ARCHIVE_CHECKSUM;
  return dovrik_7z_parse_header(text.bytes.view(), arena, header);
}

// Where the header is, in the form of a folder that is only copied.
int read_signature_header(int fd, folder_t* place) {
  uint8_t bytes[signature_header_size];
  // Six bytes are enough to tell another kind of file, so a short one is reported as malformed
  // before all 32 are asked for.
  if (const int rc = dovrik_archive_read_at(fd, 0, bytes, 6)) return rc;
  if (memcmp(bytes, "7z\xBC\xAF\x27\x1C", 6) != 0) return malformed;
  if (const int rc = dovrik_archive_read_at(fd, 0, bytes, sizeof bytes)) return rc;
  // The sum covers bytes 12 to 31: the offset, size and checksum of the main header. It is tested
  // before these are used.
  if (dovrik_crc32(0xFFFFFFFF, bytes + 12, 20) != dovrik_load_le32(bytes + 8))
    return DOVRIK_ERR_ARCHIVE_CHECKSUM;
  place->packed_offset = dovrik_load_le64(bytes + 12);
  place->packed_size = place->size = dovrik_load_le64(bytes + 20);
  place->crc = dovrik_load_le32(bytes + 28);
  // The bound on the offset keeps the addition of 32 in open_folder from wrapping around.
  return place->size && place->packed_offset <= INT64_MAX ? 0 : DOVRIK_ERR_ARCHIVE_READ;
}

// Members come in the order of their data, so one decoder at a time serves them all.
class unpacker_t {
 public:
  explicit unpacker_t(const dovrik_7z_t& archive) : archive_(archive) {}

  int copy(const dovrik_7z_entry_t& entry, dovrik_sink_t* out) {
    // A negative index means a member without data, which leaves the current decoder untouched.
    if (entry.folder_index < 0) return 0;
    if (entry.folder_index != folder_) {
      // Frees the decoder of the former folder before the next is built, so memory holds one at a
      // time. If opening fails, `in_` is no longer usable, so the caller must stop at the first
      // error, as the extraction loop does.
      dovrik_arena_reset(arena_);
      folder_ = entry.folder_index;
      if (const int rc =
              open_folder(archive_.file.get(), archive_.header.folders[folder_], arena_, &in_))
        return rc;
    }
    uint32_t crc;
    // Decoding only goes forward. If a member of 100 bytes at offset 0 was not read, the one at
    // offset 100 first skips those 100 bytes; after a member that was read in full there is
    // nothing to skip.
    if (const int rc = dovrik_source_skip(in_, entry.offset - in_->position(), malformed))
      return rc;
    if (const int rc = dovrik_archive_copy_summed(in_, out, entry.size, &crc)) return rc;
    return entry.has_crc && crc != entry.crc32 ? DOVRIK_ERR_ARCHIVE_CHECKSUM : 0;
  }

 private:
  const dovrik_7z_t& archive_;
  dovrik_arena_scope_t arena_;
  int32_t folder_ = -1;
  dovrik_source_t* in_ = nullptr;
};

}  // namespace

int dovrik_7z_open(const char* path, dovrik_arena_t* arena, dovrik_7z_t** out) {
  // Cleared before the other arguments are checked, so the caller finds null after any failure.
  if (out) *out = nullptr;
  if (!path || !arena || !out) return -EINVAL;
  auto archive = std::make_unique<dovrik_7z_t>();
  uint64_t size;
  if (const int rc = dovrik_archive_open_file(path, &archive->file, &size)) return rc;
  const int fd = archive->file.get();
  dovrik_7z_header_t& header = archive->header;
  folder_t place;
  if (const int rc = read_signature_header(fd, &place)) return rc;
  if (const int rc = read_header(fd, place, arena, &header)) return rc;
  if (header.is_encoded) {
    // A copy, because the second read_header writes to the same `header` that the folder comes
    // from.
    place = header.folders[0];
    if (const int rc = read_header(fd, place, arena, &header)) return rc;
    // One level of packing is accepted, which keeps a header from leading to another without end.
    if (header.is_encoded) return malformed;
  }
  *out = archive.release();
  return 0;
}

void dovrik_7z_close(dovrik_7z_t* archive) {
  delete archive;
}

const dovrik_7z_entry_t* dovrik_7z_list(const dovrik_7z_t* archive, uint32_t* count) {
  if (!archive || !count) return nullptr;
  *count = archive->header.entries.size();
  return archive->header.entries.data();
}

int dovrik_7z_extract_all_limited(dovrik_7z_t* archive, const char* destination, int overwrite,
                                  int64_t max_entries, uint64_t max_bytes,
                                  dovrik_archive_watch_t* watch) {
  if (!archive || !destination) return -EINVAL;
  const auto entries = archive->header.entries;
  // Both limits are tested before the destination is opened, so an archive beyond them writes
  // nothing. Zero or less means no limit on members. `max_bytes` is counted down: with 100,
  // members of 60 and 50 bytes leave 40 and then fail. A value of 0 lets only empty members
  // through.
  if (max_entries > 0 && std::ssize(entries) > max_entries) return DOVRIK_ERR_ARCHIVE_LIMIT;
  for (const dovrik_7z_entry_t& entry : entries)
    if (__builtin_sub_overflow(max_bytes, entry.size, &max_bytes)) return DOVRIK_ERR_ARCHIVE_LIMIT;

  dovrik_archive_dest_t dest(overwrite, watch);
  if (dest.open(destination)) return DOVRIK_ERR_ARCHIVE_IO;
  // Lives outside the loop because members of one folder continue with the same decoder.
  unpacker_t unpacker(*archive);
  for (const dovrik_7z_entry_t& entry : entries) {
    const auto fill = [&](dovrik_sink_t* out) { return unpacker.copy(entry, out); };
    // The first failure ends the extraction without a commit. It is reported before the
    // conversion, which would turn most system errors into the plain IO code.
    if (const int rc = entry.is_dir ? dest.add_folder(entry.name) : dest.add_file(entry.name, fill))
      return dovrik_archive_io_code(dest.report(entry.name, rc));
  }
  return dovrik_archive_io_code(dest.commit());
}
