// needs: p7zip-full
#include "archive/archive_7z.h"

#include <iterator>

#include "archive/archive_testing.h"
#include "selftest/tap.h"

namespace {

// Clears both first, since 7z would add to an archive that is there, and old output could pass for
// new. `words` may end the 7z command with a semicolon and go on.
bool make(const std::string& words) {
  return dovrik_test_sh("rm -rf t.7z out; LC_ALL=C.UTF-8 7z a t.7z " + words);
}

// A max_entries of 0 sets no limit on members.
int unpack(uint64_t max_bytes = UINT64_MAX) {
  const dovrik_arena_scope_t arena;
  dovrik_7z_t* archive;
  int rc = dovrik_7z_open("t.7z", arena, &archive);
  if (rc == 0) rc = dovrik_7z_extract_all_limited(archive, "out", 1, 0, max_bytes);
  dovrik_7z_close(archive);
  return rc;
}

constexpr const char* kinds[] = {"d",          "-ms=off -mhc=off d", "-m0=lzma d",
                                 "-m0=copy d", "-m0=deflate d",      "-m0=bzip2 d"};
// The filter before lzma makes two coders in one folder, which the header parser refuses.
constexpr const char* unsupported[] = {"-m0=ppmd d", "-m0=bcj -m1=lzma d", "-psecret d",
                                       "-psecret -mhe d"};

}  // namespace

int test_archive_7z() {
  if (!dovrik_test_sh("7z i")) return dovrik_test_skip_all("7z is missing");
  dovrik_test_plan(std::size(kinds) + std::size(unsupported) + 2);
  dovrik_test_archive_tree();
  for (const char* words : kinds)
    dovrik_test_ok(make(words) && unpack() == 0 && dovrik_test_sh("diff -r d out/d"), words);
  for (const char* words : unsupported)
    dovrik_test_ok(make(words) && unpack() == DOVRIK_ERR_ARCHIVE_METHOD, words);
  dovrik_test_ok(make("d") && unpack(1000) == DOVRIK_ERR_ARCHIVE_LIMIT, "the limit of bytes");

  // The file put there differs from the packed one, so that a kept file can be told from a
  // replaced one.
  make("d/sub/noise; mkdir -p out/d/sub; cp d/text out/d/sub/noise");
  dovrik_test_damage("t.7z");
  dovrik_test_ok(
      unpack() != 0 && dovrik_test_sh("cmp d/text out/d/sub/noise && ! ls -A out/d/sub | grep tmp"),
      "a damaged member replaces nothing");
  return dovrik_test_done();
}
