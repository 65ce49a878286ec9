// Headers made by hand, and those that the writer makes of what does not fit.
#include <cstring>

#include "archive/archive_tar.h"
#include "archive/archive_testing.h"
#include "archive/tar_writer.h"
#include "base/io_interrupt.h"

namespace {

using namespace std::string_literals;

constexpr auto shell = dovrik_test_sh;
constexpr auto contents = dovrik_test_contents;

// Gives a header and its data, filled up to whole blocks: "abc" makes 512 + 3 + 509 = 1024 bytes.
// `change` runs before the checksum is taken, so a header it has bent is still accepted and the
// test reaches the field in question.
std::string member(const char* name, char type, std::string data = "",
                   void (*change)(dovrik_tar_header_t&) = nullptr) {
  dovrik_tar_header_t header = {};
  strcpy(header.name, name);
  strcpy(header.mode, "0000644");
  snprintf(header.size, sizeof header.size, "%o", static_cast<unsigned>(data.size()));
  strcpy(header.magic, "ustar");
  header.typeflag = type;
  if (change) change(header);
  snprintf(header.chksum, sizeof header.chksum, "%o", dovrik_tar_checksum(header) & 0777777);
  data.append(dovrik_tar_padding(data.size()), 0);
  return std::string(reinterpret_cast<char*>(&header), sizeof header) + data;
}

// "NAME:TYPE:SIZE[>LINK] " for each member, or the error's number.
std::string listing(const char* path) {
  const dovrik_arena_scope_t arena;
  dovrik_tar_t* tar;
  if (const int rc = dovrik_tar_open(path, arena, &tar)) return std::to_string(rc);
  int count;
  const dovrik_tar_entry_t* entries = dovrik_tar_list(tar, &count);
  std::string text;
  for (const auto* e = entries; e != entries + count; e++)
    text += e->name + ":"s + e->type + ':' + std::to_string(e->size) +
            (e->link ? ">"s + e->link : "") + ' ';
  dovrik_tar_close(tar);
  return text;
}

int extract(const char* path, const char* folder) {
  const dovrik_arena_scope_t arena;
  dovrik_tar_t* tar;
  int rc = dovrik_tar_open(path, arena, &tar);
  if (!rc) rc = dovrik_tar_extract_all(tar, folder, 1, 0);
  dovrik_tar_close(tar);
  return rc;
}

// Each case is one archive and what `listing` makes of it. A negative number as the expected text
// is the error that must stop the reader, and then no member is listed, not even those before it.
void check_headers() {
  const std::string file = member("f", '0', "abc"), end(1024, 0);
  // The set top bit marks a binary number, and the last byte makes it 3. The literal has NULs
  // inside, hence memcpy and not strcpy.
  const auto size_in_binary = [](dovrik_tar_header_t& h) {
    memcpy(h.size, "\x80\0\0\0\0\0\0\0\0\0\0\3", 12);
  };
  const auto prefixed = [](dovrik_tar_header_t& h) { strcpy(h.prefix, "p"); };
  // The blank turns the magic into "ustar ", which differs from ustar's in its sixth byte. The
  // reader must then leave the "1" out of the name.
  const auto gnu_times = [](dovrik_tar_header_t& h) { strcpy(h.prefix, "1"), h.magic[5] = ' '; };
  // Turns the size "3" into "0", so the right size can come only from the PAX record.
  const auto no_size = [](dovrik_tar_header_t& h) { h.size[0] = '0'; };
  // A record's length counts its own digits, the blank and the line end: "9 size=3\n" is 9 bytes.
  // The 24 bytes of the record `c` therefore cover the text "17 path=smuggled" as part of its
  // value, and it must not become a name. The second `f` shows that records don't carry over to
  // the next member.
  const struct {
    const char* what;
    std::string bytes, expected;
  } cases[] = {
      {"an empty file", "", ""},
      {"no end blocks", file, "f:0:3 "},
      {"GNU's long names, a global header",
       member("g", 'g', "6 a=b\n") + member("@", 'L', "long\0"s) + member("@", 'K', "far\0"s) +
           member("l", '2') + file + end,
       "long:2:0>far f:0:3 "},
      {"records are cut by their length",
       member("x", 'x', "12 path=a\nb\n24 c=\n17 path=smuggled\n\n9 size=3\n") +
           member("f", '0', "abc", no_size) + file,
       "a\nb:0:3 f:0:3 "},
      {"a record longer than its header", member("x", 'x', "99 path=a\n") + file, "-1001"},
      {"a negative size", member("x", 'x', "11 size=-1\n") + file, "-1001"},
      {"base 256", member("f", '7', "abc", size_in_binary), "f:7:3 "},
      {"the prefix is ustar's only",
       member("f", '0', "", prefixed) + member("f", '0', "", gnu_times), "p/f:0:0 f:0:0 "},
      {"a first name like a magic", member("BZh9", '0'), "BZh9:0:0 "},
      {"cut in the data", file.substr(0, 514), "-1002"},
      {"cut after a long name", member("@", 'L', "long"), "-1002"},
      {"cut in a header", file.substr(0, 100), "-1006"},
      {"a wrong checksum", 'g' + file.substr(1), "-1007"},
  };
  for (const auto& c : cases) {
    dovrik_test_write_file("h.tar", c.bytes);
    dovrik_test_ok(listing("h.tar") == c.expected, c.what);
  }

  // `ro` may get its mode 0500 only after `ro/id` has been written into it, or an ordinary user
  // couldn't create the file. The final chmod lets the folder be cleaned up. No member announces p
  // or p/q.
  dovrik_test_write_file("h.tar",
                         member("../up", '0', "x") +
                             member("ro", '5', "", [](auto& h) { strcpy(h.mode, "0500"); }) +
                             member("ro/id", '7', "x", [](auto& h) { strcpy(h.mode, "06705"); }) +
                             member("p/q/l", '2', "", [](auto& h) { strcpy(h.linkname, "./m"); }));
  dovrik_test_ok(
      extract("h.tar", "h") == DOVRIK_ERR_ARCHIVE_UNSAFE_PATH &&
          shell("test ! -e up && test -L h/p/q/l && "
                "test \"$(stat -c %a h/ro h/ro/id | xargs)\" = '500 705' && chmod u+w h/ro"),
      "extraction goes on after a refusal, makes parents and drops set-ID bits");
}

// Two 90-byte parts can be divided between the name and prefix fields, but 200 bytes without a
// slash fit in neither, nor does the link's target fit in its 100 bytes. The files made here are
// used again by `check_writer`.
void check_long_names() {
  dovrik_test_write_file("t/zeros", std::string(1 << 20, 0));
  dovrik_test_write_file("t/" + std::string(90, 'd') + '/' + std::string(90, 'f'), "split");
  dovrik_test_write_file("t/" + std::string(200, 'n'), "record");
  shell("ln -s " + std::string(200, 'n') + " t/link");
  dovrik_tar_writer_t writer;
  const dovrik_arena_scope_t arena;
  dovrik_tar_t* tar = nullptr;
  bool fine = dovrik_tar_writer_open_auto(&writer, "a.tar.gz") == 0 &&
              dovrik_tar_add_path(&writer, "t/", "t/") == 0 &&
              dovrik_tar_writer_finalize(&writer) == 0 &&
              dovrik_tar_open("a.tar.gz", arena, &tar) == 0;
  // Going backwards asks for a place before the last one each time, which a compressed stream
  // can't simply seek to. `diff -r` follows links, so `test -L` must show that the link isn't a
  // copy.
  for (int i = fine ? tar->count : 0; i-- > 0;)
    fine &= dovrik_tar_extract_entry(tar, &tar->entries[i], "back", 0) == 0;
  dovrik_tar_close(tar);
  dovrik_test_ok(fine && shell("diff -r t back/t && test -L back/t/link"),
                 "long names and targets come back, also one by one and backwards");

  std::string bytes = contents("a.tar.gz");
  // gzip ends with four bytes of CRC and four of length, so the sixth byte from the end belongs to
  // the CRC. The data still decodes in full, and the error shows only if the reader goes on past
  // the end blocks.
  bytes[bytes.size() - 6] ^= 1;
  dovrik_test_write_file("a.tar.gz", bytes);
  dovrik_test_ok(listing("a.tar.gz") == "-1071", "the checksum after the end blocks counts");
}

void check_writer() {
  dovrik_tar_writer_t writer;
  dovrik_tar_writer_open(&writer, "w.tar", DOVRIK_TAR_NONE);
  // Seven octal digits reach 2097151, far below 4000000000, and a time of -5 has no octal form at
  // all.
  writer.overrides = {4000000000, 7, "", "", 0600, -5};
  dovrik_tar_add_dir(&writer, "d");
  dovrik_tar_writer_finalize(&writer);
  const dovrik_arena_scope_t arena;
  dovrik_tar_t* tar;
  const auto* entry = dovrik_tar_open("w.tar", arena, &tar) == 0 ? tar->entries : nullptr;
  dovrik_test_ok(entry && entry->uid == 4000000000 && entry->gid == 7 && entry->mode == 0600 &&
                     entry->mtime == -5,
                 "numbers that don't fit become records");
  dovrik_tar_close(tar);

  const std::string before = contents("w.tar");
  // Both ways to open must leave the old bytes alone until finalize succeeds. The flag is raised
  // after the member was added, so it is finalize that gets interrupted, and cleared before the
  // checks run.
  for (const bool appends : {false, true}) {
    appends ? dovrik_tar_writer_open_append(&writer, "w.tar")
            : dovrik_tar_writer_open(&writer, "w.tar", DOVRIK_TAR_NONE);
    dovrik_tar_add_file(&writer, "zeros", "t/zeros");
    int stop = 1;
    const dovrik_interrupt_scope_t bound(&stop);
    const int rc = dovrik_tar_writer_finalize(&writer);
    stop = 0;
    // The shell leaves a pattern without a match as it is, and no file has that name, so the test
    // fails only when a temporary file remains.
    dovrik_test_ok(rc == -EINTR && contents("w.tar") == before && shell("test ! -e w.tar.*tmp*"),
                   "an interrupted writer leaves the archive as it was");
  }

  // Files of sysfs claim a page and hold less.
  const char* shrinking = "/sys/devices/system/cpu/online";
  if (struct stat info; stat(shrinking, &info) != 0 || info.st_size < 512)
    return dovrik_test_skip("a file that is shorter than it says", "there is no sysfs");
  dovrik_tar_writer_open_append(&writer, "w.tar");
  // The blank before "last" shows that an older member still precedes it, and the "n" begins the
  // 200-byte target of t/link.
  dovrik_test_ok(dovrik_tar_add_file(&writer, "short", shrinking) == -ENODATA &&
                     dovrik_tar_add_symlink(&writer, "last", "t/link") == 0 &&
                     dovrik_tar_writer_finalize(&writer) == 0 &&
                     listing("w.tar").find(" last:2:0>n") != std::string::npos,
                 "a file that is shorter than it says fails, and the archive stays sound");
}

}  // namespace

// The plan is 13 cases and the extraction, two checks of long names, and four of the writer, where
// a skip counts as one. `check_writer` must come after `check_long_names`, whose t/zeros and
// t/link it adds.
int test_tar_format() {
  dovrik_test_plan(14 + 2 + 4);
  check_headers();
  check_long_names();
  check_writer();
  return dovrik_test_done();
}
