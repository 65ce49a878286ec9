// Tools that tell about one file in a JSON object: file_stat, file_hash, resolve_path, file_meta
// and wc. Files are read in blocks, whatever their size.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstring>
#include <string>
#include <vector>

#include "base/crc.h"
#include "base/utf8.h"
#include "crypto/sha2.h"
#include "packs/pack_call.h"
#include "term/keys.h"
#include "text/text_census.h"
#include "tools/files/file_access.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;
using namespace std::string_view_literals;

const char* json_bool(bool value) {
  return value ? "true" : "false";
}

// Hands what is left of the file to `take`. 0, or an errno: EINTR for an interrupt.
template <class Take>
int read_blocks(FILE* file, const dovrik_tool_ctx_t* ctx, Take take) {
  // Blocks of 256 KiB, on the heap because that is much for a stack. A file of 600 KiB comes as
  // 256, 256 and 88 KiB.
  std::vector<char> block(256 << 10);
  while (const size_t n = fread(block.data(), 1, block.size(), file)) {
    take(std::string_view(block.data(), n));
    // The test for an interrupt comes after `take`, so the block in hand is counted, and the sizes
    // in the callers' answers include it.
    dovrik_term_poll();
    if (dovrik_tools_interrupted(ctx)) return EINTR;
  }
  // fread gives 0 both at the end and on an error, and only ferror tells them apart. EIO stands in
  // when errno is 0, because a returned 0 would pass for success.
  return !ferror(file) ? 0 : errno ? errno : EIO;
}

// ---- file_stat and resolve_path

const char* type_name(mode_t mode) {
  static constexpr struct {
    mode_t type;
    const char* name;
  } types[] = {{S_IFREG, "regular"}, {S_IFDIR, "directory"}, {S_IFLNK, "symlink"},
               {S_IFIFO, "fifo"},    {S_IFSOCK, "socket"},   {S_IFBLK, "block"},
               {S_IFCHR, "char"}};
  // Compares the whole type field, since the values share bits: on Linux S_IFSOCK is 0140000,
  // which contains both S_IFREG (0100000) and S_IFDIR (0040000). A test of single bits would take
  // a socket for a regular file.
  for (const auto& row : types)
    if ((mode & S_IFMT) == row.type) return row.name;
  return "other";
}

int dovrik_tool_file_stat(const call_t& call) {
  char path[DOVRIK_PATH_CAP], target[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("fs_stat", "path", dovrik_tools_path_check_proc, path)) return rc;
  // The permission check comes first. Then `path` is written afresh from the argument, so that
  // lstat describes a symbolic link itself and not what it points to.
  dovrik_tools_path_normalize_entry(call.str("path"), path);
  struct stat status;
  if (lstat(path, &status) != 0)
    return call.answer(-1, "lstat failed: %s (%s)", path, strerror(errno));
  std::string link;
  // readlink fails on anything but a link, so no test of the type is needed and `link` stays
  // empty. It writes no terminator, hence the explicit length. The fragment brings its own comma,
  // so the format can end with it whether or not it is there.
  if (const ssize_t n = readlink(path, target, sizeof target - 1); n > 0)
    link = std::string(R"(,"symlink_target":")") +
           dovrik_json_arena_escape_n(call.arena, target, size_t(n)) + '"';
  // The mode is masked to the permission bits with setuid, setgid and sticky: 0100644 is shown as
  // "0644", 0104755 as "04755". access() follows links, so for a symbolic link the last three
  // flags tell about its target, while the other fields tell about the link.
  return call.answer(0,
                     R"({"path":"%s","type":"%s","size":%jd,"mode":"0%o","mtime":%jd,"uid":%u,)"
                     R"("gid":%u,"readable":%s,"writable":%s,"executable":%s%s})",
                     dovrik_json_arena_escape(call.arena, path), type_name(status.st_mode),
                     intmax_t(status.st_size), status.st_mode & 07777, intmax_t(status.st_mtime),
                     status.st_uid, status.st_gid, json_bool(access(path, R_OK) == 0),
                     json_bool(access(path, W_OK) == 0), json_bool(access(path, X_OK) == 0),
                     link.c_str());
}

int dovrik_tool_resolve_path(const call_t& call) {
  const char *written = call.str("path"), *reason;
  char path[DOVRIK_PATH_CAP];
  if (!*written) return call.missing("path");
  // A path that can't be normalized is a valid answer and no error: the result is 0, with the path
  // as it was written.
  if (dovrik_tools_path_normalize(written, path) != 0)
    return call.answer(0, R"({"resolved":false,"path":"%s","readable":false,"writable":false})",
                       dovrik_json_arena_escape(call.arena, written));
  // A path that may not be read ends the call with DENY, while one that merely may not be written
  // is reported with its reason. Both flags tell what the rules permit; the file's own mode bits
  // are not looked at here.
  if (dovrik_tools_path_check_proc(path, &reason) != 0)
    return call.answer(DENY, "fs_resolve_path: denied: %s", reason);
  const char* shown = dovrik_json_arena_escape(call.arena, path);
  if (dovrik_tools_path_check_write(path, &reason) == 0)
    return call.answer(0, R"({"resolved":true,"path":"%s","readable":true,"writable":true})",
                       shown);
  return call.answer(
      0,
      R"({"resolved":true,"path":"%s","readable":true,"writable":false,"write_deny_reason":"%s"})",
      shown, dovrik_json_arena_escape(call.arena, reason));
}

// ---- file_hash

// `update` takes the checksum so far, 0 at first, and gives the next.
constexpr struct checksum_t {
  std::string_view name;
  // Hex digits of the result, to which shorter sums are padded with zeros.
  int digits;
  uint64_t (*update)(uint64_t sum, const char* data, size_t len);
} checksums[] = {
    {"crc32", 8,
     [](uint64_t sum, const char* p, size_t n) -> uint64_t {
       // The sum goes in inverted, so the 0 of the first block becomes the start value 0xFFFFFFFF.
       // For later blocks the inversion has to undo the one that ended the sum before, so the
       // chain relies on dovrik_crc32 returning its result inverted.
       return dovrik_crc32(~uint32_t(sum), p, n);
     }},
    {"crc32c", 8,
     [](uint64_t sum, const char* p, size_t n) -> uint64_t {
       return dovrik_crc32c(~uint32_t(sum), p, n);
     }},
    {"crc16-ibm", 4,
     [](uint64_t sum, const char* p, size_t n) -> uint64_t {
       return dovrik_crc16_ibm(uint16_t(sum), p, n);
     }},
    {"crc16-ccitt", 4,
     [](uint64_t sum, const char* p, size_t n) -> uint64_t {
       // Inverted first and cut to 16 bits after, as ~ works on the full 64 bits: 0 becomes
       // 0xFFFF.
       return dovrik_crc16_x25(uint16_t(~sum), p, n);
     }},
    {"crc64-iso", 16,
     [](uint64_t sum, const char* p, size_t n) { return dovrik_crc64(sum, p, n); }},
};

int dovrik_tool_file_hash(const call_t& call) {
  if (!*call.str("path")) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "fs_hash: missing 'path'");
  const char* algorithm = *call.str("algorithm") ? call.str("algorithm") : "sha256";
  // Stays NULL for sha256, which has no row in the table. From here on this pointer alone decides
  // between a checksum and SHA-256.
  const checksum_t* crc = nullptr;
  for (const checksum_t& row : checksums)
    if (row.name == algorithm) crc = &row;
  // The sv suffix makes this compare the characters; two plain pointers would be compared as
  // addresses. An unknown name is refused before the file is touched.
  if (!crc && algorithm != "sha256"sv)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "fs_hash: unsupported algorithm: %s", algorithm);
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("fs_hash", "path", dovrik_tools_path_check_proc, path)) return rc;
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  struct stat status;
  // fstat asks about the file that is already open, so the test for a regular file holds for the
  // very file that is read, even if the path is given to another in between.
  if (!file || fstat(fileno(file.get()), &status) != 0)
    return call.answer(-1, "fs_hash: open failed: %s (%s)", path, strerror(errno));
  if (!S_ISREG(status.st_mode)) return call.answer(-1, "fs_hash: not a regular file: %s", path);

  dovrik_sha256_ctx_t sha;
  dovrik_sha256_init(&sha);
  uint64_t sum = 0;
  // Counts the bytes that were hashed instead of trusting st_size, so size and digest belong
  // together even when the file grows meanwhile.
  size_t size = 0;
  const int error = read_blocks(file.get(), call.ctx, [&](std::string_view block) {
    if (crc)
      sum = crc->update(sum, block.data(), block.size());
    else
      dovrik_sha256_update(&sha, block.data(), block.size());
    size += block.size();
  });
  const char* shown = dovrik_json_arena_escape(call.arena, path);
  // An interrupt still answers 0, but without a digest: what was summed up covers only the first
  // `size` bytes and would look like the hash of the whole file.
  if (error == EINTR)
    return call.answer(
        0, R"({"path":"%s","algorithm":"%s","size":%zu,"interrupted":true,"truncation":"%s"})",
        shown, algorithm, size,
        dovrik_json_arena_escape(
            call.arena,
            dovrik_tools_truncation_marker(call.arena, "output", size, 0, "interrupted by user")));
  if (error) return call.answer(-1, "fs_hash: read failed: %s (%s)", path, strerror(error));
  // Room for the 64 hex digits of a 32-byte digest and the terminator. The longest checksum needs
  // 16.
  char text[65];
  if (crc) {
    // The star takes the width from `digits`: a 16-bit sum of 0xAB is written as "00ab".
    snprintf(text, sizeof text, "%0*" PRIx64, crc->digits, sum);
  } else {
    uint8_t digest[32];
    dovrik_sha256_final(&sha, digest);
    dovrik_sha256_to_hex(digest, text);
  }
  return call.answer(0, R"({"path":"%s","algorithm":"%s","size":%zu,"digest":"%s"})", shown,
                     algorithm, size, text);
}

// ---- file_meta and wc

struct signature_t {
  // A file type or encoding known by its first bytes and, where those are not enough, by a second
  // part further on. An empty `start` fits every sample, which leaves the decision to `more`.
  std::string_view start;
  const char* name;
  size_t offset = 0;  // of a second part
  std::string_view more = {};

  bool fits(std::string_view sample) const {
    // The size is tested before substr, which throws when the offset lies beyond the end. With the
    // defaults, 0 and an empty `more`, the second part fits always. A RIFF sample of ten bytes
    // passes the size test for offset 8, but its last two bytes can't begin with "WEBP".
    return sample.starts_with(start) && sample.size() >= offset &&
           sample.substr(offset).starts_with(more);
  }
};

// Texts that contain a zero byte need the sv suffix, as a plain literal would end there. An octal
// escape takes three digits at most, so the 7 after \375 is a character of its own. The tar rows
// look only at offset 257 and need a sample of at least 257 + 6 = 263 bytes.
constexpr signature_t types[] = {
    {"\x89PNG\r\n\x1A\n", "image/png"},
    {"\xFF\xD8\xFF", "image/jpeg"},
    {"GIF87a", "image/gif"},
    {"GIF89a", "image/gif"},
    {"RIFF", "image/webp", 8, "WEBP"},
    {"BM", "image/bmp", 15, "\0\0\0"sv},  // the size of the second header is below 256
    {"%PDF-", "application/pdf"},
    {"BZh", "application/x-bzip2"},
    {"PK\3\4", "application/zip"},
    {"\177ELF", "application/x-elf"},
    {"\x1F\x8B", "application/gzip"},
    {"\3757zXZ\0"sv, "application/x-xz"},
    {"\x28\xB5\x2F\xFD", "application/zstd"},
    {"", "application/x-tar", 257, "ustar\0"sv},
    {"", "application/x-tar", 257, "ustar "},
};

// The first row that fits wins, so the utf-32le mark has to stand before utf-16le, whose two bytes
// are also its beginning. In the other order, UTF-32 text would be reported as utf-16le.
constexpr signature_t byte_order_marks[] = {
    {"\xEF\xBB\xBF", "utf-8-bom"}, {"\xFF\xFE\0\0"sv, "utf-32le"}, {"\xFF\xFE", "utf-16le"},
    {"\xFE\xFF", "utf-16be"},      {"\0\0\xFE\xFF"sv, "utf-32be"},
};

const char* first_fit(std::span<const signature_t> signatures, std::string_view sample) {
  for (const signature_t& signature : signatures)
    if (signature.fits(sample)) return signature.name;
  return nullptr;
}

const char* type_of(std::string_view sample) {
  if (sample.empty()) return "inode/x-empty";
  if (const char* type = first_fit(types, sample)) return type;
  // "text/plain" only means that no zero byte and no known signature was seen. Whether the sample
  // is valid UTF-8 is for the caller to test.
  return sample.find('\0') != sample.npos ? "application/octet-stream" : "text/plain";
}

// The sample's end may cut a character.
bool is_utf8(std::string_view sample, bool is_cut) {
  // A character takes four bytes at most, so a cut leaves up to three of them at the end. If the
  // sample ends with two bytes of a three-byte character, the pass with `dropped` at 2 succeeds. A
  // cut sample must have at least three bytes, or the subtraction would wrap; the caller says it
  // is cut only when all 8192 are filled.
  for (size_t dropped = 0; dropped <= (is_cut ? 3 : 0); dropped++)
    if (dovrik_utf8_valid(sample.substr(0, sample.size() - dropped))) return true;
  return false;
}

int dovrik_tool_file_meta(const call_t& call) {
  char path[DOVRIK_PATH_CAP], head[8192];
  if (const int rc = call.resolve("file_info", "path", dovrik_tools_path_check_proc, path))
    return rc;
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  struct stat status;
  if (!file || fstat(fileno(file.get()), &status) != 0)
    return call.answer(-1, "file_info: open(%s) failed: %s", path, strerror(errno));
  if (!S_ISREG(status.st_mode)) return call.answer(-1, "file_info: not a regular file: %s", path);
  // This moves the file position, so read_blocks later delivers only what follows the sample.
  const std::string_view sample(head, fread(head, 1, sizeof head, file.get()));
  const char *type = type_of(sample), *encoding = first_fit(byte_order_marks, sample);
  // A full buffer counts as cut, even if the file has exactly 8192 bytes. Files with a known
  // signature are not tested for UTF-8, so a PDF stays binary even when its beginning is plain
  // ASCII.
  if (!encoding && type == "text/plain"sv && is_utf8(sample, sample.size() == sizeof head))
    encoding = "utf-8";
  const char* shown = dovrik_json_arena_escape(call.arena, path);
  // After a read error the code goes on to read_blocks, which reports it because the stream's
  // error mark stays set. So `encoding` can't be NULL in the last answer. The larger of both sizes
  // is given because some files, such as those under /proc, have a st_size of 0 and still deliver
  // bytes.
  if (!encoding && !ferror(file.get()))
    return call.answer(0,
                       R"({"path":"%s","mime":"%s","encoding":"binary","bytes":%zu,"binary":true})",
                       shown, type, std::max(size_t(status.st_size), sample.size()));

  dovrik_text_census_t census;
  // The sample was already taken from the stream, so it has to be counted here, before the rest,
  // to keep the bytes in file order.
  census.add(sample);
  const int error =
      read_blocks(file.get(), call.ctx, [&](std::string_view block) { census.add(block); });
  // Unlike file_hash, an interrupt is a failure here: counts for a part of the file are not given
  // out, only how far it came.
  if (error == EINTR)
    return call.answer(-1, "file_info: interrupted at %jd bytes", intmax_t(census.bytes));
  if (error)
    return call.answer(-1, "file_info: %s: read error after %jd bytes", path,
                       intmax_t(census.bytes));
  // Has to follow the last block and precede the reading of the counts.
  census.finish();
  // Indexed by has_lf + 2 * has_crlf: neither gives 0, "none"; only has_crlf gives 2, "crlf"; both
  // give 3, "mixed". The order of the names must keep to that sum.
  static constexpr const char* endings[] = {"none", "lf", "crlf", "mixed"};
  return call.answer(0,
                     R"({"path":"%s","mime":"%s","encoding":"%s","bytes":%jd,"binary":false,)"
                     R"("lines":%jd,"word_count":%jd,"char_count":%jd,"max_line_bytes":%jd,)"
                     R"("line_ending":"%s","ends_with_newline":%s})",
                     shown, type, encoding, intmax_t(census.bytes), intmax_t(census.lines),
                     intmax_t(census.words), intmax_t(census.characters),
                     intmax_t(census.max_line_bytes), endings[census.has_lf + 2 * census.has_crlf],
                     json_bool(census.ends_with_newline));
}

// Fills in what the tools of this pack have in common: they only read, may run side by side and
// belong to the permission group "read". `touches` names the argument "path", so a schema passed
// here has to have a member of that name.
constexpr dovrik_tool_def_t reader(const char* name, dovrik_tool_handler_fn handler,
                                   const char* description, const char* schema) {
  return {.name = name,
          .description = description,
          .parameters_schema = schema,
          .handler = handler,
          .state = FS_READ,
          .place = DOVRIK_PLACE_SPARE,
          .concurrency_safe = true,
          .is_read_only = true,
          .permission_group = "read",
          .touches = {.reads = "path"}};
}

// Shared by file_meta and wc, which also run the same handler. A change to its arguments therefore
// concerns both tools, and the errors of wc begin with "file_info:" too.
constexpr char meta_schema[] = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or relative path to inspect.  Follows symlinks via realpath."}
},"required":["path"],"additionalProperties":false})json";

// The enum in the schema of file_hash repeats the names in `checksums` plus sha256, so a new
// algorithm has to be added in both places.
constexpr dovrik_tool_def_t tools[] = {
    reader("file_stat", dovrik_pack_handler<dovrik_tool_file_stat>,
           "Return a JSON object with file metadata: type, size, mode, mtime, uid/gid, access "
           "bits, and (for symlinks) target. Symlinks are not followed. Read-only.",
           R"json({"type":"object","properties":{
"path":{"type":"string","description":"File or directory path. Symlinks are not followed."}
},"required":["path"],"additionalProperties":false})json"),
    reader(
        "file_hash", dovrik_pack_handler<dovrik_tool_file_hash>,
        "Compute a content checksum of a regular file. Returns JSON with the hex digest, byte "
        "count consumed, and algorithm name. Streams in 64 KiB chunks so the file body never "
        "enters memory whole. Supported: sha256, crc32, crc32c, crc16-ibm, crc16-ccitt, crc64-iso.",
        R"json({"type":"object","properties":{
"path":{"type":"string","description":"Regular file to hash. Symlinks are not followed. Directories and special files are rejected."},
"algorithm":{"type":"string","enum":["sha256","crc32","crc32c","crc16-ibm","crc16-ccitt","crc64-iso"],"description":"Digest algorithm. sha256 (RFC 6234), CRC-32 (IEEE 802.3), CRC-32C (Castagnoli), CRC-16-IBM (Modbus), CRC-16-CCITT (X.25), CRC-64-ISO (ECMA-182)."}
},"required":["path"],"additionalProperties":false})json"),
    reader("resolve_path", dovrik_pack_handler<dovrik_tool_resolve_path>,
           "Normalise a path (expand ~, resolve relative segments, follow symlinks via realpath) "
           "and report whether dovrik would permit reads and writes to it. Read-only; honours the "
           "read deny-list.",
           R"json({"type":"object","properties":{
"path":{"type":"string","description":"Path to resolve. May be relative, contain ~, or include .. segments."}
},"required":["path"],"additionalProperties":false})json"),
    reader("file_meta", dovrik_pack_handler<dovrik_tool_file_meta>,
           "Inspect a file for MIME type, text encoding, byte count, and (for text files) line "
           "count, word count, character count, max line length + line-ending style.  Recognized "
           "MIMEs (intentionally capped — refuses to guess past this set): text/plain, image/png, "
           "image/jpeg, image/gif, image/webp, image/bmp, application/pdf, application/zip, "
           "application/x-elf, application/gzip, application/x-bzip2, application/x-xz, "
           "application/zstd, application/x-tar.  Anything else → application/octet-stream.  "
           "Encoding: BOM-driven (utf-8-bom / utf-16le / utf-16be / utf-32le / utf-32be) + UTF-8 "
           "validation; non-UTF-8 byte streams are reported as 'binary' rather than guessed (no "
           "statistical EUC-KR / Shift-JIS detection — those produce false positives).",
           meta_schema),
    reader("wc", dovrik_pack_handler<dovrik_tool_file_meta>,
           "Count lines, words, characters, and bytes in a file — equivalent to the Unix `wc` "
           "command.  Returns the same fields as file_meta (lines, word_count, char_count, bytes, "
           "max_line_bytes) but with a name that is easier for LLMs familiar with the standard "
           "Unix utility to discover and use.",
           meta_schema),
};

}  // namespace

int dovrik_tools_register_file_info() {
  // The number of tools comes from the array itself, so a new row is registered without a change
  // here.
  return dovrik_tools_register_all(tools, std::size(tools));
}
