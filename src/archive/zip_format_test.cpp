// Members made by hand, and the limits of the writer.
#include "archive/archive_testing.h"
#include "archive/archive_zip.h"
#include "archive/zip_writer.h"
#include "base/crc.h"
#include "compress/compress_bzip2.h"
#include "compress/compress_deflate.h"
#include "compress/compress_zstd.h"

namespace {

using namespace std::string_literals;

constexpr auto shell = dovrik_test_sh;
constexpr auto contents = dovrik_test_contents;

int extract(const char* path, const char* folder, int64_t max_entries = 100,
            uint64_t max_bytes = 0) {
  const dovrik_arena_scope_t arena;
  dovrik_zip_t* zip;
  int rc = dovrik_zip_open(path, arena, &zip);
  if (!rc) rc = dovrik_zip_extract_all_limited(zip, folder, 1, max_entries, max_bytes);
  dovrik_zip_close(zip);
  return rc;
}

// Lowest byte first. A width beyond the value fills the fields after it with zeros: le(8, 6) is
// method 8 and then an empty time and date.
std::string le(uint64_t value, size_t width) {
  std::string bytes(width, 0);
  for (size_t i = 0; i < width; i++, value >>= 8) bytes[i] = static_cast<char>(value);
  return bytes;
}

// An empty string stands for a failed compression. The bytes are copied out, as the arena ends
// with this function.
template <class F>
std::string packed_by(F compress, const std::string& text) {
  const dovrik_arena_scope_t arena;
  uint8_t* out;
  size_t len;
  return compress(text.data(), text.size(), arena, &out, &len) ? "" : std::string(out, out + len);
}

// An archive of one member that is said to hold `text`.
std::string by_hand(const std::string& name, int method, const std::string& packed,
                    const std::string& text, const std::string& descriptor = "", int flags = 0) {
  // The sum and the size are those of text, not of what packed decodes to, so that a case can make
  // them disagree. Both headers share these 26 bytes; with the signature they make the 30 of a
  // local header.
  const std::string fields = le(20, 2) + le(flags | (descriptor.empty() ? 0 : 8), 2) +
                             le(method, 6) + le(dovrik_crc32(~0u, text.data(), text.size()), 4) +
                             le(packed.size(), 4) + le(text.size(), 4) + le(name.size(), 4);
  const std::string local = "PK\3\4" + fields + name + packed + descriptor;
  const std::string central = "PK\1\2" + le(20, 2) + fields + le(0, 14) + name;
  // The only member starts at 0, so the size of the local part is the directory's offset. Its six
  // bytes include the length of an empty comment.
  return local + central + "PK\5\6" + le(0, 4) + le(1, 2) + le(1, 2) + le(central.size(), 4) +
         le(local.size(), 6);
}

void check_members() {
  const std::string text = "hello\n", deflated = packed_by(dovrik_compress_deflate_compress, text);
  const std::string lzma =
      "\x09\x14\x05\0\x5D\xFF\xFF\xFF\x7F\x00\x34\x19\x49\xEE\x8D\xDD\x3D\x3A"
      "\xDF\xFF\xFF\xDD\x12\x00\x00"s;
  // The sum is left 0, yet two cases with such a descriptor expect success, so the reader has to
  // go by the sizes here.
  const auto descriptor = [&](size_t width) {
    return le(0, 4) + le(deflated.size(), width) + le(text.size(), width);
  };
  // "jello" keeps the right length, so that only the sum is wrong. Byte 30 is the first of the
  // name in the local header; replacing it makes that name "g" while the directory still says "f".
  const struct {
    const char* what;
    std::string bytes;
    int result;
  } cases[] = {
      {"bzip2", by_hand("f", 12, packed_by(dovrik_compress_bzip2_compress_block, text), text), 0},
      {"Zstandard", by_hand("f", 93, packed_by(dovrik_compress_zstd_compress, text), text), 0},
      {"LZMA with a needlessly large dictionary", by_hand("f", 14, lzma, text), 0},
      {"a descriptor without signature", by_hand("f", 8, deflated, text, descriptor(4)), 0},
      {"one with wide sizes", by_hand("./f", 8, deflated, text, "PK\7\10" + descriptor(8)), 0},
      {"one that disagrees", by_hand("f", 8, deflated, text, le(0, 12)), -1001},
      {"more data than declared", by_hand("f", 8, deflated, "hell"), -1001},
      {"less", by_hand("f", 8, deflated, text + "!"), -1001},
      {"bad LZMA properties", by_hand("f", 14, "\0\0\5\0\xFF"s + lzma.substr(5), text), -1001},
      {"a wrong sum", by_hand("f", 0, "jello\n", text), -1007},
      {"two names that differ", by_hand("f", 0, text, text).replace(30, 1, "g"), -1001},
      {"an unknown method", by_hand("f", 9, text, text), -1003},
      {"encryption", by_hand("f", 0, text, text, "", 1), -1003},
      {"a name that climbs", by_hand("../f", 0, text, text), -1004},
      {"no name", by_hand("", 0, text, text), -1002},
      {"no archive", "NOTAVALIDZIP", -1001},
  };
  for (const auto& c : cases) {
    dovrik_test_write_file("h.zip", c.bytes);
    // An old file lies in the way: success must replace it, and an error must leave it alone.
    dovrik_test_write_file("h/f", "old");
    dovrik_test_ok(
        extract("h.zip", "h") == c.result && contents("h/f") == (c.result ? "old" : text), c.what);
  }
  dovrik_test_write_file("h.zip", by_hand("a/b/", 8, "\3\0"s, ""));
  dovrik_test_ok(extract("h.zip", "h") == 0 && shell("test -d h/a/b"), "a deflated folder");
}

void check_writer() {
  dovrik_test_write_file("t/sub/é", std::string(300001, 'x'));
  dovrik_test_write_file("t/empty", "");
  dovrik_zip_writer_t writer;
  // The 22 bytes are the end record alone. Once finalized, the writer answers an add with -1.
  dovrik_test_ok(!dovrik_zip_writer_open(&writer, "a.zip") &&
                     !dovrik_zip_writer_finalize(&writer) && contents("a.zip").size() == 22 &&
                     extract("a.zip", "out") == 0 &&
                     dovrik_zip_writer_add_dir(&writer, "late/") == -1,
                 "an archive without members");

  dovrik_zip_writer_open(&writer, "a.zip");
  bool fine = true;
  // The end record counts members in 16 bits, so 65,535 are the most. The writer doesn't mind that
  // they share one name.
  for (int i = 0; i < 0xFFFF; i++) fine &= dovrik_zip_writer_add_dir(&writer, "d/") == 0;
  fine &= dovrik_zip_writer_add_dir(&writer, "d/") == DOVRIK_ERR_ARCHIVE_LIMIT;
  dovrik_zip_writer_abort(&writer);
  dovrik_test_ok(fine && contents("a.zip").size() == 22 && shell("test ! -e a.zip.*tmp*"),
                 "the 65,536th member is refused, and an abort keeps the old target");

  dovrik_zip_writer_open(&writer, "a.zip");
  // Byte 7 is the high half of the flags, where bit 11, for UTF-8, shows as 8. /proc/self/mem
  // opens but can't be read at its start, and the diff proves that it left no member.
  dovrik_test_ok(dovrik_zip_writer_add_file(&writer, "sub/é", "t/sub/é") == 0 &&
                     dovrik_zip_writer_add_file(&writer, "unreadable", "/proc/self/mem") < 0 &&
                     dovrik_zip_writer_add_file(&writer, "empty", "t/empty") == 0 &&
                     dovrik_zip_writer_finalize(&writer) == 0 && contents("a.zip")[7] == 8 &&
                     extract("a.zip", "out") == 0 && shell("diff -r t out"),
                 "members come back, UTF-8 is flagged, and a read error fails only its add");
  // The first limit lets in one member of two; the second is one byte short of the 300,001 in the
  // larger file.
  dovrik_test_ok(extract("a.zip", "one", 1) == -1005 &&
                     shell("test -d one/sub -a ! -e one/empty") &&
                     extract("a.zip", "small", 2, 300000) == -1005,
                 "limits stop the extraction");
}

}  // namespace

int test_zip_format() {
  // Sixteen cases and the folder, then the four checks of the writer.
  dovrik_test_plan(17 + 4);
  check_members();
  check_writer();
  return dovrik_test_done();
}
