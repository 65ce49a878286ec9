// The readers and writers behind the tools; the command's test covers the single pass.
#include "archive/archive_tar.h"

#include <cstring>
#include <iterator>

#include "archive/archive_testing.h"
#include "archive/tar_writer.h"
#include "selftest/tap.h"

namespace {

// Parts that are a single dot and a closing slash are dropped, so "./" leaves an empty name that
// is still accepted. Two dots are refused only as a whole part, which is why "a..b" stays.
constexpr struct {
  const char *name, *clean;  // null: refused
} names[] = {
    {"./a/./b/", "a/b"}, {"./", ""},          {"a..b", "a..b"},  {"", nullptr},
    {"/a", nullptr},     {"a/../b", nullptr}, {"a\\b", nullptr}, {"C:a", nullptr},
};

int unpack(const char* path, uint64_t limit = 0) {
  const dovrik_arena_scope_t arena;
  dovrik_tar_t* tar;
  int rc = dovrik_tar_open_limited(path, arena, limit, &tar);
  if (rc == 0) rc = dovrik_tar_extract_all(tar, "out", 1, 0);
  // Runs after a failed open too, where tar is null.
  dovrik_tar_close(tar);
  return rc;
}

}  // namespace

int test_archive_tar() {
  constexpr const char* archives[] = {"t.tar",   "t.tar.gz", "t.tar.bz2",
                                      "t.tar.Z", "t.tar.xz", "t.tar.zst"};
  // 8 names, 6 archives and the 3 checks after them make 17.
  dovrik_test_plan(std::size(names) + std::size(archives) + 3);
  for (const auto& c : names) {
    std::string clean;
    const bool taken = dovrik_archive_clean_name(c.name, &clean);
    dovrik_test_ok(c.clean ? taken && clean == c.clean : !taken, c.name);
  }
  dovrik_test_archive_tree();
  for (const char* path : archives) {
    dovrik_tar_writer_t writer;
    // The suffix picks the compression. The tree must come back identical, and `out` is removed so
    // that the next archive can't pass on old files.
    dovrik_test_ok(dovrik_tar_writer_open_auto(&writer, path) == 0 &&
                       dovrik_tar_add_path(&writer, "d", "d") == 0 &&
                       dovrik_tar_writer_finalize(&writer) == 0 && unpack(path) == 0 &&
                       dovrik_test_sh("diff -r d out/d && rm -r out"),
                   path);
  }
  // d/text alone is 228894 bytes long, so 100000 is exceeded while listing.
  dovrik_test_ok(unpack("t.tar.gz", 100000) == DOVRIK_ERR_ARCHIVE_LIMIT,
                 "the limit counts what comes out");
  dovrik_test_damage("t.tar.gz");
  // The damage shows in the listing pass, before the destination is opened, so not even the folder
  // exists.
  dovrik_test_ok(unpack("t.tar.gz") != 0 && !dovrik_test_sh("ls out"),
                 "nothing comes of a damaged one");
  dovrik_test_sh("cp t.tar old");
  {
    // Leaves the scope without being finalized: the old archive must survive, with no temporary
    // file beside it.
    dovrik_tar_writer_t writer;
    dovrik_tar_writer_open_auto(&writer, "t.tar");
    dovrik_tar_add_path(&writer, "d", "other");
  }
  dovrik_test_ok(dovrik_test_sh("cmp t.tar old && ! ls -A | grep tmp"),
                 "an unfinished writer leaves nothing");
  return dovrik_test_done();
}
