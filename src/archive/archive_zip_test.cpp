// needs: zip unzip
#include "archive/archive_zip.h"

#include <iterator>

#include "archive/archive_testing.h"
#include "archive/zip_writer.h"
#include "selftest/tap.h"

namespace {

// The open leaves NULL in `zip` when it fails, so the close needs no test of its own. Old files in
// `out` are replaced.
int unpack(uint64_t max_bytes = 0) {
  const dovrik_arena_scope_t arena;
  dovrik_zip_t* zip;
  int rc = dovrik_zip_open("t.zip", arena, &zip);
  if (rc == 0) rc = dovrik_zip_extract_all_limited(zip, "out", 1, 100, max_bytes);
  dovrik_zip_close(zip);
  return rc;
}

// Needs an archive with at least one member, as `count - 1` would wrap around at 0.
int unpack_last(int overwrite) {
  const dovrik_arena_scope_t arena;
  dovrik_zip_t* zip;
  if (const int rc = dovrik_zip_open("t.zip", arena, &zip)) return rc;
  uint32_t count;
  const dovrik_zip_entry_t* entries = dovrik_zip_list(zip, &count);
  const int rc = dovrik_zip_extract_entry(zip, &entries[count - 1], "out", overwrite);
  dovrik_zip_close(zip);
  return rc;
}

// Into a pipe zip can't seek back, so sizes and sums follow each member's data. With -D folders
// get no entries, and the empty d/void has to be made by hand before `diff -r` can agree.
constexpr const char* made_by_zip[] = {"zip -r t.zip d", "zip -r0 t.zip d",
                                       "zip -r -Z bzip2 t.zip d", "zip -r - d | cat > t.zip",
                                       "zip -rD t.zip d; mkdir -p out/d/void"};

// The second archive holds a name that starts with "../". The third is cut at 999 bytes and so
// lacks the directory, which a ZIP has at its end.
constexpr struct {
  const char* making;
  int rc;
} refused[] = {
    {"zip -P secret t.zip d/text", DOVRIK_ERR_ARCHIVE_METHOD},
    {"cd d/sub; zip ../../t.zip ../text", DOVRIK_ERR_ARCHIVE_UNSAFE_PATH},
    {"zip - d/text | head -c 999 > t.zip", DOVRIK_ERR_ARCHIVE_FORMAT},
};

}  // namespace

int test_archive_zip() {
  if (!dovrik_test_sh("zip -v && unzip -v")) return dovrik_test_skip_all("zip or unzip is missing");
  dovrik_test_plan(std::size(made_by_zip) + std::size(refused) + 4);
  dovrik_test_archive_tree();
  // zip adds to an archive that is already there, so each case starts without one. The result is
  // that of `how` alone, whatever `rm` returned.
  const auto make = [](const std::string& how) {
    return dovrik_test_sh("rm -rf t.zip out; " + how);
  };
  for (const char* how : made_by_zip)
    dovrik_test_ok(make(how) && unpack() == 0 && dovrik_test_sh("diff -r d out/d"), how);
  for (const auto& c : refused) dovrik_test_ok(make(c.making) && unpack() == c.rc, c.making);
  dovrik_test_ok(make("zip t.zip d/text") && unpack(1000) == DOVRIK_ERR_ARCHIVE_LIMIT,
                 "the limit of bytes");
  // Without `overwrite` the old file is kept and the call still returns 0. d/empty must not show
  // up, since only the last member is asked for.
  dovrik_test_ok(
      make("zip t.zip d/empty d/text") && dovrik_test_sh("mkdir -p out/d; echo old > out/d/text") &&
          unpack_last(0) == 0 && dovrik_test_contents("out/d/text") == "old\n" &&
          unpack_last(1) == 0 && dovrik_test_sh("cmp d/text out/d/text && ! ls out/d/empty"),
      "one member alone, over an old file only when asked");

  // The file to be replaced holds a copy of d/text, so `cmp` tells whether it survived. The `!`
  // negates the whole pipe: a leftover temporary file fails the test.
  make("zip t.zip d/sub/noise; mkdir -p out/d/sub; cp d/text out/d/sub/noise");
  dovrik_test_damage("t.zip");
  dovrik_test_ok(
      unpack() != 0 && dovrik_test_sh("cmp d/text out/d/sub/noise && ! ls -A out/d/sub | grep tmp"),
      "a damaged member replaces nothing");

  // A missing source fails its own call only; the next file and the finalize must still work.
  // `rmdir` succeeds only if void came out as an empty folder.
  dovrik_zip_writer_t writer;
  dovrik_test_ok(make(":") && dovrik_zip_writer_open(&writer, "t.zip") == 0 &&
                     dovrik_zip_writer_add_dir(&writer, "void/") == 0 &&
                     dovrik_zip_writer_add_file(&writer, "gone", "missing") != 0 &&
                     dovrik_zip_writer_add_file(&writer, "größe", "d/text") == 0 &&
                     dovrik_zip_writer_finalize(&writer) == 0 &&
                     dovrik_test_sh("LC_ALL=C.UTF-8 unzip t.zip -d out && cmp d/text out/größe && "
                                    "rmdir out/void && ! ls out/gone"),
                 "unzip reads ours");
  return dovrik_test_done();
}
