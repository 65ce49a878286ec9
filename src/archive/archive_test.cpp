/*
 * Checks which member names are accepted for a destination, then what a destination does with
 * links, failing members and held-back files. The name cases only ask about paths, while the later
 * steps share one destination object and the folder "d". Each step relies on the tree that the one
 * before left behind, so their order matters.
 */
#include "archive/archive.h"

#include <unistd.h>

#include <climits>

#include "archive/archive_dest.h"
#include "archive/archive_testing.h"

int test_archive() {
  const auto shell = dovrik_test_sh;
  char here[PATH_MAX];
  const std::string absolute = getcwd(here, sizeof here), long_name(PATH_MAX, 'n');
  // Neither folder exists. The first destination is accepted since it is absolute and only has
  // missing parts; the second is refused because d/f is a regular file.
  const std::string missing = absolute + "/new/deeper", below_file = absolute + "/d/f/x";
  const struct {
    const char *name, *destination;
    int safe;
  } cases[] = {
      {"plain/payload.txt", "d", 1},
      {"./a/./b/", "d", 1},
      {"./", "d", 1},
      {"f", "d", 1},
      {"link", "d", 1},
      {"no-such-name", "/", 1},
      {"a", missing.c_str(), 1},
      {"a", "relative/missing", 0},
      {"a", below_file.c_str(), 0},
      {"link/", "d", 0},
      {"link/payload.txt", "d", 0},
      {"f/x", "d", 0},
      {"sub/../../x", "d", 0},
      {"/etc/passwd", "d", 0},
      {"a//b", "d", 0},
      {"a\\b", "d", 0},
      {"c:x", "d", 0},
      {"", "d", 0},
      {long_name.c_str(), "d", 0},
  };
  // 19 names and the 5 checks on the destination below make 24.
  dovrik_test_plan(std::size(cases) + 5);
  // "sub/up" is a link to d/f, there to be refused as the target of a hard link. The mode 600 is
  // looked for after the commit.
  shell(
      "mkdir -p d/sub && echo old > d/f && chmod 600 d/f && ln -s sub d/link && ln -s ../f "
      "d/sub/up");
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_archive_path_is_safe(c.name, c.destination) == c.safe,
                   ("the name \"" + std::string(c.name).substr(0, 30) + '"').c_str());

  const auto good = [](dovrik_sink_t* out) { return dovrik_sink_write(out, "new\n", 4); };
  // Writes its four bytes and then turns the 0 into -1, so the failure comes after data has
  // already gone out.
  const auto bad = [&](dovrik_sink_t* out) { return good(out) - 1; };
  constexpr int unsafe = DOVRIK_ERR_ARCHIVE_UNSAFE_PATH;
  dovrik_archive_dest_t dest(true);
  dest.open("d");
  dovrik_test_ok(dest.add_file("link/x", good) == unsafe && dest.add_folder("link") == unsafe &&
                     dest.add_hard_link("h", "link/x") == unsafe &&
                     dest.add_hard_link("h", "../x") == unsafe &&
                     dest.add_hard_link("h", "sub/up") == unsafe &&
                     dest.add_symlink("s", "sub/../..") == unsafe && shell("test ! -e d/sub/x"),
                 "nothing goes through a link or upwards");
  // xargs joins the listing into one line, in which "g" or a leftover temporary file would show.
  dovrik_test_ok(dest.add_file("f", bad) == -1 && dest.add_file("g", bad) == -1 &&
                     shell("grep -q old d/f && test \"$(ls -A d | xargs)\" = 'f link sub'"),
                 "a member that fails leaves nothing and keeps the old file");

  // While d/f still reads "old", the hard link h must already lead to the new, held-back content
  // of f.
  const auto add_three = [&] {
    return !dest.add_file("f", good) && !dest.add_hard_link("h", "./f") &&
           !dest.add_file("f2", good) && shell("grep -q old d/f && grep -q new d/h");
  };
  dest.hold_back();
  dovrik_test_ok(add_three(), "what is held back replaces nothing yet");
  dest.discard(true);
  dovrik_test_ok(shell("test \"$(ls -A d | xargs)\" = 'f link sub'"), "and can be discarded");
  // hold_back() is not called again: add_three() would fail on a replaced d/f, so holding back
  // must outlast the discard. `-ef` tests that both names are one file.
  dovrik_test_ok(add_three() && dest.commit() == 0 &&
                     shell("test d/f -ef d/h && test $(stat -c %a d/f) = 600 && "
                           "test \"$(ls -A d | xargs)\" = 'f f2 h link sub'"),
                 "or committed, with its hard links and the old file's mode");
  return dovrik_test_done();
}
