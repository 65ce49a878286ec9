/*
 * Turns the bytes of a header into folders and members, with one cursor_t that moves through them.
 * dovrik_7z_read_streams_info joins packed streams, folders and the shares that members have in
 * them; read_files then deals the shares out, in order, to the members with data, so streams are
 * read before files. Errors stay in the cursor and reach the caller at the end, which works
 * because a failed cursor yields zeros and empty views. Members and names go into the arena,
 * folders into a vector.
 */
#include "archive/archive_7z_header.h"

#include <sys/stat.h>

#include <algorithm>
#include <bit>
#include <cerrno>

#include "base/utf8.h"

namespace {

using entry_t = dovrik_7z_entry_t;
using folder_t = dovrik_7z_folder_t;
using crc_t = std::optional<uint32_t>;

// id_end is 0, which is also what a failed cursor reads, so loops that run up to it stop after an
// error too. read_files takes id_attributes as the highest id it acts on.
enum : uint8_t {
  id_end = 0x00,
  id_header = 0x01,
  id_archive_properties = 0x02,
  id_additional_streams = 0x03,
  id_main_streams = 0x04,
  id_files = 0x05,
  id_pack_info = 0x06,
  id_unpack_info = 0x07,
  id_substreams = 0x08,
  id_size = 0x09,
  id_crc = 0x0A,
  id_folder = 0x0B,
  id_unpack_size = 0x0C,
  id_member_count = 0x0D,
  id_empty_stream = 0x0E,
  id_empty_file = 0x0F,
  id_name = 0x11,
  id_mtime = 0x14,
  id_attributes = 0x15,
  id_encoded_header = 0x17,
};

constexpr int malformed = DOVRIK_ERR_ARCHIVE_FORMAT;
constexpr int unsupported = DOVRIK_ERR_ARCHIVE_METHOD;
constexpr uint64_t max_members = 1000000, max_folders = 100000;

// The first error stays, and all that is read after it is 0: so parsing needs no check at each
// step.
struct cursor_t {
  std::string_view rest;
  int error = 0;

  // Returns whether the cursor is still good, not whether `holds`: after an earlier error it is
  // false even for a condition that holds.
  bool require(bool holds, int code) {
    if (!holds && !error) error = code, rest = {};
    return !error;
  }
  std::string_view take(uint64_t len) {
    if (!require(len <= rest.size(), DOVRIK_ERR_ARCHIVE_READ)) return {};
    rest.remove_prefix(len);
    return {rest.data() - len, static_cast<size_t>(len)};
  }
  uint64_t fixed(size_t width) {
    uint64_t value = 0;
    int shift = -8;
    for (const uint8_t byte : take(width)) value |= uint64_t{byte} << (shift += 8);
    return value;
  }
  uint8_t byte() { return fixed(1); }
  bool accept(uint8_t id) { return rest.starts_with(static_cast<char>(id)) && (take(1), true); }
  void expect(uint8_t id, int code = malformed) { require(byte() == id, code); }

  // The leading ones of the first byte count the bytes that follow; its other bits are the highest.
  uint64_t number() {
    // CF 41 42: 0xCF starts with two ones, so two bytes follow and give 0x4241; its low five bits,
    // 0x0F, go above them, which makes 0xF4241, or 1000001. After FF the eight bytes are the whole
    // value, and a shift by 64 would be undefined.
    const uint8_t first = byte();
    const int more = std::countl_one(first);
    const uint64_t low = fixed(more);
    return more == 8 ? low : low | uint64_t{first & 0x7Fu >> more} << 8 * more;
  }
  size_t count(uint64_t max) {
    const uint64_t value = number();
    return require(value <= max, DOVRIK_ERR_ARCHIVE_LIMIT) ? value : 0;
  }
  // The highest bit comes first: item 10 is bit 0x20 of the second byte. The result has n items
  // even after an error, so callers may index it unchecked.
  std::vector<bool> bits(size_t n) {
    const std::string_view bytes = take((n + 7) / 8);
    std::vector<bool> set(n);
    for (size_t i = 0; i < n && !error; i++) set[i] = bytes[i / 8] & 0x80 >> i % 8;
    return set;
  }
  std::vector<bool> defined(size_t n) { return byte() ? std::vector<bool>(n, true) : bits(n); }
  std::vector<crc_t> digests(size_t n) {
    std::vector<crc_t> crcs(n);
    const std::vector<bool> has = accept(id_crc) ? defined(n) : std::vector<bool>(n);
    for (size_t i = 0; i < n; i++)
      if (has[i]) crcs[i] = fixed(4);
    return crcs;
  }
};

// ---- Streams

struct packed_t {
  uint64_t offset, size;
};

struct streams_t {
  std::vector<folder_t> folders;
  std::vector<entry_t> shares;  // where the data of each member is that has any
};

// Streams lie back to back: from offset 0, sizes 5 and 7 put them at 0 and 5. Their checksums are
// read to get past them and dropped.
std::vector<packed_t> read_pack_info(cursor_t& in) {
  uint64_t offset = in.number();
  std::vector<packed_t> streams(in.count(max_folders));
  const bool has_sizes = in.accept(id_size);
  for (packed_t& stream : streams) {
    stream = {offset, has_sizes ? in.number() : 0};
    in.require(!__builtin_add_overflow(offset, stream.size, &offset) && offset <= INT64_MAX,
               malformed);
  }
  in.digests(streams.size());
  in.expect(id_end);
  return streams;
}

// The method is made from the id's bytes, highest first: 3, 1, 1 becomes 0x030101. More than one
// coder, or one with several streams, is refused here.
void read_coder(cursor_t& in, folder_t* folder) {
  in.require(in.number() == 1, unsupported);
  const uint8_t flags = in.byte(), id_length = flags & 0x0F;
  in.require(id_length >= 1 && id_length <= 8, malformed);
  for (const uint8_t byte : in.take(id_length)) folder->method = folder->method << 8 | byte;
  if (flags & 0x10) {
    const uint64_t inputs = in.number(), outputs = in.number();
    in.require(inputs <= 1 && outputs == 1, unsupported);
  }
  if (!(flags & 0x20)) return;
  const uint64_t size = in.number();
  in.require(size <= 1024, malformed);
  folder->property_count =
      in.take(size).copy(reinterpret_cast<char*>(folder->properties), sizeof folder->properties);
}

std::vector<folder_t> read_unpack_info(cursor_t& in) {
  in.expect(id_folder);
  std::vector<folder_t> folders(in.count(max_folders));
  in.expect(0, unsupported);  // they are described here, not in a stream
  for (folder_t& folder : folders) read_coder(in, &folder);
  in.expect(id_unpack_size);
  for (folder_t& folder : folders) folder.size = in.number();
  const std::vector<crc_t> crcs = in.digests(folders.size());
  for (size_t i = 0; i < folders.size(); i++) folders[i].crc = crcs[i];
  in.expect(id_end);
  return folders;
}

// The size of a folder's last member is not stored but is what the others leave: of 10 bytes in
// three members with 2 and 5 given, the last gets 3. A folder of one member lends it its checksum,
// if it has one; digests follow for the other members alone, hence the count in `unsummed`.
void read_substreams(cursor_t& in, streams_t* streams) {
  // Each folder may take what those before it left of max_members. Without this list each keeps
  // its default of one member.
  if (in.accept(id_member_count))
    for (uint64_t total = 0; folder_t & folder : streams->folders)
      total += folder.member_count = in.count(max_members - total);
  const bool has_sizes = in.accept(id_size);
  size_t unsummed = 0;
  for (int32_t index = 0; const folder_t& folder : streams->folders) {
    in.require(has_sizes || folder.member_count <= 1, malformed);
    const bool summed = folder.member_count == 1 && folder.crc;
    const uint32_t crc = summed ? *folder.crc : 0;
    for (uint64_t left = folder.member_count, offset = 0; left > 0 && !in.error; left--) {
      const uint64_t size = left > 1 ? in.number() : folder.size - offset;
      // Keeps offset within folder.size, so that the subtraction above does not wrap. A first size
      // of 6 in a folder of 5 fails here.
      in.require(size <= folder.size - offset, malformed);
      streams->shares.push_back({"", size, crc, summed, false, false, 0, index, offset});
      offset += size;
      unsummed += !summed;
    }
    index++;
  }
  const std::vector<crc_t> crcs = in.digests(unsummed);
  for (size_t next = 0; entry_t & share : streams->shares) {
    if (share.has_crc) continue;
    share.has_crc = crcs[next].has_value();
    share.crc32 = crcs[next++].value_or(0);
  }
  in.expect(id_end);
}

streams_t dovrik_7z_read_streams_info(cursor_t& in) {
  streams_t streams;
  std::vector<packed_t> packed;
  if (in.accept(id_pack_info)) packed = read_pack_info(in);
  if (in.accept(id_unpack_info)) streams.folders = read_unpack_info(in);
  // A single zero byte, which read_substreams takes as an empty description: each folder is then
  // one member of the full size.
  cursor_t defaults = {{"\0", 1}};
  read_substreams(in.accept(id_substreams) ? in : defaults, &streams);
  in.expect(id_end);
  // Folder i reads packed stream i, as its one coder has one input; spare streams are ignored.
  if (!in.require(packed.size() >= streams.folders.size(), malformed)) return {};
  for (size_t i = 0; folder_t & folder : streams.folders) {
    folder.packed_offset = packed[i].offset;
    folder.packed_size = packed[i++].size;
  }
  return streams;
}

// ---- Members

// From UTF-16 with a zero at the end.
std::string read_name(cursor_t& in) {
  std::string name;
  while (uint32_t unit = in.fixed(2)) {
    // Looks ahead on a copy, so that a high half without its low one does not swallow the next
    // unit, and an error at the end of the input stays in the copy. D83D DE00 becomes 0x10000 +
    // (0x3D << 10 | 0x200) = 0x1F600.
    cursor_t ahead = in;
    if (const uint32_t low = unit >> 10 == 0x36 ? ahead.fixed(2) : 0; low >> 10 == 0x37) {
      unit = 0x10000 + ((unit & 0x3FF) << 10 | (low & 0x3FF));
      in = ahead;
    }
    char bytes[4];
    if (unit >> 11 == 0x1B)  // half a pair keeps its value, so that two names stay two
      name += {'\xED', static_cast<char>(0x80 | (unit >> 6 & 0x3F)),
               static_cast<char>(0x80 | (unit & 0x3F))};
    else
      name.append(bytes, dovrik_utf8_encode(unit, bytes));
  }
  return name;
}

void read_names(cursor_t& in, dovrik_arena_t* arena, std::span<entry_t> entries) {
  in.expect(0, unsupported);
  for (entry_t& entry : entries) {
    if (in.rest.empty()) return;
    entry.name = dovrik_arena_strdup(arena, read_name(in).c_str());
    in.require(entry.name, -ENOMEM);
  }
}

template <class F>
void read_values(cursor_t& in, std::span<entry_t> entries, size_t width, F set) {
  const std::vector<bool> has = in.defined(entries.size());
  in.expect(0, unsupported);
  for (size_t i = 0; i < entries.size(); i++)
    if (has[i]) set(entries[i], in.fixed(width));
}

void set_mtime(entry_t& entry, uint64_t ticks) {
  // Earlier ticks would wrap in the unsigned subtraction, so they give 0. 25000000 ticks past
  // `epoch` give 2, as fractions are dropped.
  constexpr uint64_t epoch = 116444736000000000, per_second = 10000000;
  entry.mtime = ticks < epoch ? 0 : (ticks - epoch) / per_second;
}

void set_attributes(entry_t& entry, uint64_t bits) {
  constexpr uint64_t folder = 0x10, has_mode = 0x8000;  // a mode of Unix is in the upper half
  entry.is_dir = bits & folder;
  entry.is_link = (bits & has_mode) && S_ISLNK(bits >> 16);
}

std::span<entry_t> read_files(cursor_t& in, dovrik_arena_t* arena, const streams_t& streams) {
  const size_t count = in.count(max_members);
  entry_t* first = dovrik_arena_array<entry_t>(arena, count);
  if (!in.require(first || count == 0, -ENOMEM)) return {};
  const std::span entries(first, count);
  for (entry_t& entry : entries) entry.name = "", entry.folder_index = -1;

  std::vector<bool> no_data(count), is_file;
  uint32_t seen = 0;
  while (const uint8_t id = in.byte()) {
    // A property gets a cursor over its own bytes, so its reader cannot run into the next one, and
    // what it leaves unread is skipped.
    cursor_t property = {in.take(in.number())};
    if (id > id_attributes) continue;
    // A few bytes can cost a pass over all members, so there is only one of each.
    if (!in.require(!(seen >> id & 1), malformed)) break;
    seen |= 1 << id;
    if (id == id_empty_stream) no_data = property.bits(count);
    // There is one bit per member without data, so this counts on id_empty_stream having come
    // before it.
    if (id == id_empty_file)
      is_file = property.bits(std::count(no_data.begin(), no_data.end(), true));
    if (id == id_name) read_names(property, arena, entries);
    if (id == id_mtime) read_values(property, entries, 8, set_mtime);
    if (id == id_attributes) read_values(property, entries, 4, set_attributes);
    in.require(!property.error, property.error);
  }

  for (size_t i = 0, empty = 0, next = 0; i < count && !in.error; i++) {
    entry_t& entry = entries[i];
    if (no_data[i]) {
      // Without is_file, or where its bit is clear, a member without data is a folder, whatever
      // its attributes said. Bits 0 and 1 make a folder and then an empty file.
      entry.is_dir = empty >= is_file.size() || !is_file[empty++];
    } else if (in.require(next < streams.shares.size(), malformed)) {
      // The share brings size, checksum, folder and offset, but would wipe what the properties
      // set, so that is put back.
      const entry_t named = entry;
      entry = streams.shares[next++];
      entry.name = named.name, entry.mtime = named.mtime, entry.is_dir = named.is_dir,
      entry.is_link = named.is_link;
    }
  }
  return entries;
}

}  // namespace

int dovrik_7z_parse_header(std::string_view bytes, dovrik_arena_t* arena, dovrik_7z_header_t* out) {
  cursor_t in = {bytes};
  streams_t streams;
  std::span<entry_t> entries;
  const bool is_encoded = in.accept(id_encoded_header);
  if (is_encoded) {
    streams = dovrik_7z_read_streams_info(in);
    in.require(streams.folders.size() == 1, unsupported);
  } else {
    in.expect(id_header);
    if (in.accept(id_archive_properties))
      while (in.byte()) in.take(in.number());
    if (in.accept(id_additional_streams)) dovrik_7z_read_streams_info(in);
    if (in.accept(id_main_streams)) streams = dovrik_7z_read_streams_info(in);
    if (in.accept(id_files)) entries = read_files(in, arena, streams);
    in.expect(id_end);
  }
  if (!in.error) *out = {is_encoded, std::move(streams.folders), entries};
  return in.error;
}
