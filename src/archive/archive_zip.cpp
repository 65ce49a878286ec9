/*
 * Reads a ZIP archive by its central directory and extracts members into a destination. Opening
 * searches the end of the file for the end record and loads the directory's records into the
 * caller's arena, which must therefore outlast the list. Extraction goes from extract() into the
 * destination's add_file(), which calls back into copy_member(); that checks the local header,
 * chains range, decoder and sink, and compares the checksum last.
 */
#include "archive/archive_zip.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <span>
#include <vector>

#include "archive/archive_dest.h"
#include "archive/archive_input.h"
#include "base/byte_order.h"
#include "compress/compress_bzip2.h"
#include "compress/compress_deflate.h"
#include "compress/compress_zstd.h"

struct dovrik_zip_t {
  dovrik_fd_t file;
  uint64_t size = 0;
  std::span<dovrik_zip_entry_t> entries;
  // copy_member() resets it for each member, so one handle serves one extraction at a time.
  dovrik_arena_scope_t scratch{1 << 20};  // of one member
};

namespace {

using entry_t = dovrik_zip_entry_t;

constexpr int malformed = DOVRIK_ERR_ARCHIVE_FORMAT;
constexpr int cut = DOVRIK_ERR_ARCHIVE_READ;
constexpr int unsupported = DOVRIK_ERR_ARCHIVE_METHOD;
constexpr size_t zip64_locator_size = 20;
constexpr uint32_t made_by_unix = 3;

// A failed read also counts as no signature, so callers may probe offsets outside the file.
bool has_signature(const dovrik_zip_t& zip, uint64_t offset, uint32_t signature) {
  uint8_t word[4];
  return dovrik_archive_read_at(zip.file.get(), offset, word, sizeof word) == 0 &&
         dovrik_load_le32(word) == signature;
}

// A comment may hold the signature too, so a record counts only when it leads to a directory.
int find_directory(const dovrik_zip_t& zip, uint32_t* offset, uint32_t* count) {
  if (zip.size < dovrik_zip_end_size) return malformed;
  // 0xFFFF is the longest comment that the record's 16-bit length can state, so the record can't
  // start before this tail.
  std::vector<uint8_t> tail(std::min<uint64_t>(zip.size, dovrik_zip_end_size + 0xFFFF));
  const uint64_t tail_offset = zip.size - tail.size();
  if (dovrik_archive_read_at(zip.file.get(), tail_offset, tail.data(), tail.size()))
    return malformed;
  // Goes backwards from the last place where a whole record fits, and the decrement in the
  // condition lets offset 0 be tried too.
  for (size_t at = tail.size() - dovrik_zip_end_size + 1; at-- > 0;) {
    const uint8_t* record = &tail[at];
    if (dovrik_load_le32(record) != dovrik_zip_end_signature) continue;
    const uint32_t entries = dovrik_load_le16(record + 10);
    const uint64_t size = dovrik_load_le32(record + 12), start = dovrik_load_le32(record + 16);
    // These values are also legal in a plain archive, say one with exactly 65535 members. Only a
    // ZIP64 locator right before the record makes them a reason to give up. If less than 20 bytes
    // precede the record, the offset wraps, the read fails and the answer is no.
    if ((entries == 0xFFFF || size == dovrik_zip_escape || start == dovrik_zip_escape) &&
        has_signature(zip, tail_offset + at - zip64_locator_size,
                      dovrik_zip_zip64_locator_signature))
      return unsupported;
    // Both come from 32-bit fields, so their sum can't overflow 64 bits.
    if (start + size > zip.size) continue;
    // An empty archive has no directory record to look for, so its size must be 0 and its offset
    // must leave room for the end record.
    if (entries ? !has_signature(zip, start, dovrik_zip_central_signature)
                : size != 0 || start + dovrik_zip_end_size > zip.size)
      continue;
    *offset = start, *count = entries;
    return 0;
  }
  return malformed;
}

int read_entry(dovrik_source_t* in, dovrik_arena_t* arena, entry_t* entry) {
  uint8_t record[dovrik_zip_central_size];
  if (const int rc = dovrik_source_read_exact(in, record, sizeof record, cut)) return rc;
  const auto u16 = [&](size_t at) -> uint32_t { return dovrik_load_le16(record + at); };
  const auto u32 = [&](size_t at) { return dovrik_load_le32(record + at); };
  const size_t name_length = u16(28);
  if (u32(0) != dovrik_zip_central_signature || name_length == 0) return cut;
  char* name = dovrik_arena_array<char>(arena, name_length + 1);
  if (!name) return -ENOMEM;
  if (const int rc = dovrik_source_read_exact(in, name, name_length, cut)) return rc;
  // A folder is known by a closing slash or backslash, or by the DOS attribute 0x10. The upper
  // half of the external attributes is a Unix mode only if the high byte of the "made by" field
  // says so. A size or offset equal to the escape value has its real value in a ZIP64 field, so
  // such an entry is listed but not readable.
  const char last = name[name_length - 1];
  *entry = {
      .name = name,
      .method = u16(10),
      .crc32 = u32(16),
      .compressed_size = u32(20),
      .uncompressed_size = u32(24),
      .dos_time = u16(12),
      .dos_date = u16(14),
      .is_dir = last == '/' || last == '\\' || (u32(38) & 0x10),
      .is_link = u16(4) >> 8 == made_by_unix && S_ISLNK(u32(38) >> 16),
      .is_readable = !(u16(8) & DOVRIK_ZIP_FLAG_ENCRYPTED) &&
                     std::max({u32(20), u32(24), u32(42)}) != dovrik_zip_escape,
      .local_offset = u32(42),
  };
  // The extra field and the comment lie between this record and the next.
  return dovrik_source_skip(in, u16(30) + u16(32), cut);
}

int make_decoder(dovrik_arena_t* arena, const entry_t& entry, dovrik_source_t* in,
                 dovrik_source_t** out) {
  // The range itself serves as the plain data. An entry without packed bytes that claims a plain
  // size then fails in the copying, which finds the source at its end.
  if (entry.method == DOVRIK_ZIP_STORED || entry.compressed_size == 0) return *out = in, 0;
  if (entry.method == DOVRIK_ZIP_LZMA) {
    uint8_t head[9];  // a version, the length of the properties, and these
    if (const int rc = dovrik_source_read_exact(in, head, sizeof head, malformed)) return rc;
    // Two bytes of version come first, then the length at 2 and the properties at 4. Any other
    // length would put the start of the LZMA data elsewhere.
    if (dovrik_load_le16(head + 2) != 5) return malformed;
    return dovrik_archive_lzma_reader(arena, in, head + 4, entry.uncompressed_size, out);
  }
  *out = entry.method == DOVRIK_ZIP_DEFLATE ? dovrik_compress_deflate_reader(arena, in)
         : entry.method == DOVRIK_ZIP_BZIP2 ? dovrik_compress_bzip2_reader(arena, in)
                                            : dovrik_compress_zstd_reader(arena, in);
  // Zstandard is what remains after the other methods, so a method added to the list in extract()
  // needs its own branch above.
  return *out ? 0 : -ENOMEM;
}

// Nothing tells whether a descriptor has its signature, or how wide its sizes are.
int check_descriptor(const dovrik_zip_t& zip, const entry_t& entry, uint64_t offset) {
  uint8_t bytes[24];  // the central directory follows, so these are always there
  if (const int rc = dovrik_archive_read_at(zip.file.get(), offset, bytes, sizeof bytes)) return rc;
  // The layout is an optional signature, the CRC, then both sizes in 4 or 8 bytes each; the
  // longest form is 4 + 4 + 8 + 8 = 24. The sizes thus start at 8 or 4, and both widths are tried
  // against the directory.
  const bool is_signed = dovrik_load_le32(bytes) == dovrik_zip_descriptor_signature;
  const uint8_t* sizes = bytes + (is_signed ? 8 : 4);
  const auto are = [&](uint64_t packed, uint64_t plain) {
    return packed == entry.compressed_size && plain == entry.uncompressed_size;
  };
  return are(dovrik_load_le32(sizes), dovrik_load_le32(sizes + 4)) ||
                 are(dovrik_load_le64(sizes), dovrik_load_le64(sizes + 8))
             ? 0
             : malformed;
}

// No checksum covers a name, but the local header repeats it. One that is damaged would put the
// data in another file's place.
int check_name(const dovrik_zip_t& zip, const entry_t& entry, size_t length) {
  std::string name(length, 0);
  const uint64_t offset = entry.local_offset + dovrik_zip_local_size;
  if (const int rc = dovrik_archive_read_at(zip.file.get(), offset, name.data(), length)) return rc;
  // The comparison takes entry.name up to its first zero byte, so a local name with a zero inside
  // does not match.
  return name == entry.name ? 0 : malformed;
}

int copy_member(const dovrik_zip_t& zip, const entry_t& entry, dovrik_sink_t* out) {
  uint8_t header[dovrik_zip_local_size];
  if (const int rc =
          dovrik_archive_read_at(zip.file.get(), entry.local_offset, header, sizeof header))
    return rc;
  if (dovrik_load_le32(header) != dovrik_zip_local_signature) return malformed;
  const size_t name_length = dovrik_load_le16(header + 26);
  if (const int rc = check_name(zip, entry, name_length)) return rc;
  // The lengths are the local header's own, since its extra field may differ from the directory's.
  // A header at 1000 with a name of 5 bytes and an extra field of 28 puts the data at 30 + 1000 +
  // 5 + 28 = 1063.
  const uint64_t start =
      sizeof header + entry.local_offset + name_length + dovrik_load_le16(header + 28);

  // Drops the previous member's range and decoder. The entries are in the caller's arena and stay.
  dovrik_arena_reset(zip.scratch);
  dovrik_source_t *plain = nullptr, *packed = dovrik_archive_range(zip.scratch, zip.file.get(),
                                                                   start, entry.compressed_size);
  uint32_t crc = 0;
  int rc = packed ? make_decoder(zip.scratch, entry, packed, &plain) : -ENOMEM;
  if (!rc) rc = dovrik_archive_copy_summed(plain, out, entry.uncompressed_size, &crc);
  // After the stated size the source must be at its end; a positive result means that it holds
  // more than the directory says.
  if (!rc) rc = dovrik_source_fill(plain);
  // Has to precede the next test, which would call these decoder codes malformed.
  if (rc == DOVRIK_ERR_ZSTD_UNSUPPORTED || rc == DOVRIK_ERR_XZ_DICTIONARY) return unsupported;
  if (rc > 0 || rc < DOVRIK_ERR_ARCHIVE_CODEC) return malformed;  // more data; a decoder's code
  if (!rc && (dovrik_load_le16(header + 6) & DOVRIK_ZIP_FLAG_DESCRIPTOR))
    rc = check_descriptor(zip, entry, start + entry.compressed_size);
  // A wrong checksum is known only after the data has been written to the sink, so the error
  // returned here is what makes add_file() drop the file.
  return rc ? rc : crc == entry.crc32 ? 0 : DOVRIK_ERR_ARCHIVE_CHECKSUM;
}

int extract(const dovrik_zip_t& zip, const entry_t& entry, dovrik_archive_dest_t* dest) {
  constexpr uint32_t methods[] = {DOVRIK_ZIP_STORED, DOVRIK_ZIP_DEFLATE, DOVRIK_ZIP_BZIP2,
                                  DOVRIK_ZIP_LZMA, DOVRIK_ZIP_ZSTD};
  // Refused before the destination is touched. This list also guards make_decoder(), which does
  // not check the method itself.
  if (!entry.is_readable || !std::count(std::begin(methods), std::end(methods), entry.method))
    return unsupported;
  const auto fill = [&](dovrik_sink_t* out) { return copy_member(zip, entry, out); };
  // A folder's data is not read. `is_link` plays no part here, so a link is written as a file with
  // its stored bytes.
  const int rc = entry.is_dir ? dest->add_folder(entry.name) : dest->add_file(entry.name, fill);
  return dovrik_archive_io_code(dest->report(entry.name, rc));
}

}  // namespace

int dovrik_zip_open(const char* path, dovrik_arena_t* arena, dovrik_zip_t** out) {
  if (out) *out = nullptr;
  if (!path || !arena || !out) return -EINVAL;
  auto zip = std::make_unique<dovrik_zip_t>();
  uint32_t offset, count;
  if (const int rc = dovrik_archive_open_file(path, &zip->file, &zip->size)) return rc;
  if (const int rc = find_directory(*zip, &offset, &count)) return rc;
  entry_t* entries = dovrik_arena_array<entry_t>(arena, count);
  // The range runs to the end of the file, not just over the stated directory size;
  // find_directory() has made sure that offset is not beyond it.
  dovrik_source_t* in =
      dovrik_archive_range(zip->scratch, zip->file.get(), offset, zip->size - offset);
  if (!in || (count && !entries)) return -ENOMEM;
  zip->entries = {entries, count};
  // With 65537 members a wrapped count reads 1. After that one record another signature follows,
  // which the check below takes as proof that the list would be incomplete.
  for (entry_t& entry : zip->entries)
    if (const int rc = read_entry(in, arena, &entry)) return rc;
  // Some writers let the count wrap around instead of turning to ZIP64.
  if (count && has_signature(*zip, offset + in->position(), dovrik_zip_central_signature))
    return malformed;
  *out = zip.release();
  return 0;
}

void dovrik_zip_close(dovrik_zip_t* zip) {
  delete zip;
}

const dovrik_zip_entry_t* dovrik_zip_list(const dovrik_zip_t* zip, uint32_t* count) {
  if (!zip || !count) return nullptr;
  *count = zip->entries.size();
  return zip->entries.data();
}

int dovrik_zip_extract_entry(dovrik_zip_t* zip, const entry_t* entry, const char* destination,
                             int overwrite) {
  if (!zip || !entry || !destination) return -EINVAL;
  dovrik_archive_dest_t dest(overwrite);
  return dest.open(destination) ? DOVRIK_ERR_ARCHIVE_IO : extract(*zip, *entry, &dest);
}

int dovrik_zip_extract_all_limited(dovrik_zip_t* zip, const char* destination, int overwrite,
                                   int64_t max_entries, uint64_t max_bytes,
                                   dovrik_archive_watch_t* watch) {
  if (!zip || !destination) return -EINVAL;
  dovrik_archive_dest_t dest(overwrite, watch);
  if (dest.open(destination)) return DOVRIK_ERR_ARCHIVE_IO;
  uint64_t total = 0;
  for (const entry_t& entry : zip->entries) {
    // The stated sizes can stand for the real ones because copy_member() stops at them and refuses
    // a member that has more. They are added before extraction: with max_bytes 100 and members of
    // 60 and 50, the first is extracted and the second refused at 110.
    total += entry.uncompressed_size;
    // A max_entries of 3 lets three members through and fails at a fourth. Here 0 allows none,
    // unlike the tar function, while a max_bytes of 0 sets no bound.
    if (max_entries-- <= 0 || (max_bytes && total > max_bytes)) return DOVRIK_ERR_ARCHIVE_LIMIT;
    // The first failure ends the run, and the commit is not reached.
    if (const int rc = extract(*zip, entry, &dest)) return rc;
  }
  return dovrik_archive_io_code(dest.commit());
}
