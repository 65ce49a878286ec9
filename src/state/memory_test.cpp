/*
 * Drives the memory store on real files and reports twelve checks: five from round_trip(), one
 * from writers() and six from links(). They run in that order and share what is on disk: writers()
 * counts on the one global memory that round_trip() leaves, while links() clears the project's
 * folder before each case.
 */
#include "state/memory.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "base/arena.h"
#include "platform/fileio.h"
#include "selftest/tap.h"
#include "tools/permission/tool_paths.h"

namespace {

constexpr int project = DOVRIK_SCOPE_PROJECT, global = DOVRIK_SCOPE_GLOBAL;

// A file that can't be read gives "(none)", which differs from an empty one and makes a comparison
// fail.
std::string content(const std::string& path) {
  std::string text;
  return dovrik_fileio_read_text(path.c_str(), 1 << 20, &text) == 0 ? text : "(none)";
}

void round_trip(dovrik_arena_t* arena) {
  dovrik_memory_entry_t entry = {};
  dovrik_test_ok(!dovrik_memory_read_index(arena) &&
                     dovrik_memory_delete_named(project, nullptr, "a") == -ENOENT &&
                     access(".dovrik", F_OK) != 0,
                 "an empty store has no index, and looking makes no folder");
  // Has neither a link nor a last line feed: it must survive every change, and the first line
  // added must not be glued to it.
  dovrik_test_write_file(".dovrik/memories/MEMORY.md", "# By hand");
  dovrik_memory_write(project, "user", "a", "old", "first");
  // The link to user/a.md inside the description is bait: rewriting or deleting "a" must leave
  // this line alone.
  dovrik_memory_write(project, "feedback", "b", "see [a](user/a.md)", "other");
  // The line break tries to slip a second "type:" into the head, and the "---" in the body must
  // not be taken for the end of the head.
  dovrik_memory_write(project, "user", "a", "new\ntype: x", "second\n---\n");
  dovrik_memory_write(global, "reference", "c", nullptr, "mine");
  dovrik_test_ok(std::string(dovrik_memory_read_index(arena)) ==
                     "[global]\n- [c](reference/c.md)\n[project]\n# By hand\n"
                     "- [a](user/a.md) — new type: x\n- [b](feedback/b.md) — see [a](user/a.md)",
                 "overwriting replaces the memory's own line and no other");
  dovrik_test_ok(dovrik_memory_read_named(project, nullptr, "a", arena, &entry) == 0 &&
                     std::string(entry.body) == "second\n---\n" &&
                     std::string(entry.type) == "user",
                 "it is read back");
  dovrik_test_ok(dovrik_memory_delete_named(project, nullptr, "a") == 0 &&
                     dovrik_memory_read_named(project, "user", "a", arena, &entry) == -ENOENT &&
                     content(".dovrik/memories/MEMORY.md") ==
                         "# By hand\n- [b](feedback/b.md) — see [a](user/a.md)\n",
                 "deleting takes file and line");
  // 65281 bytes and the 256 kept for the head make 65537, one more than 64 KiB.
  dovrik_test_ok(
      dovrik_memory_write(project, "user", "../x", "", "") == -EINVAL &&
          dovrik_memory_write(project, "..", "x", "", "") == -EINVAL &&
          dovrik_memory_write(project, "user", "x", "", std::string(65281, 'x').c_str()) == -EFBIG,
      "bad names, types and sizes");
}

void writers(dovrik_arena_t* arena) {
  std::vector<std::thread> threads;
  // Each thread gets its own copy of `i`, which the loop goes on changing.
  for (int i = 0; i < 8; i++)
    threads.emplace_back([i] {
      for (const char* name : {"m", "n"})
        dovrik_memory_write(global, "user", (name + std::to_string(i)).c_str(), "d", "b");
    });
  for (std::thread& thread : threads) thread.join();
  dovrik_memory_entry_t* entries;
  size_t count = 0;
  // Eight threads with two names each make 16, and "c" from round_trip() is the 17th. The files
  // and the index lines are counted separately, since a lost update would show in the index only.
  dovrik_test_ok(
      dovrik_memory_list(global, arena, &entries, &count) == 0 && count == 17 &&
          dovrik_test_count_substr(dovrik_memory_scope_index(global, arena), "- [") == 17,
      "writers side by side lose no line");
}

void links(dovrik_arena_t* arena, const std::string& home) {
  const std::string outside = home + "/outside";
  // `link` is the path to be replaced by a link, `target` what it points to below the outside
  // folder, and `victim` the file a write would hit if it followed. With .dovrik linked, user/a.md
  // would land in outside/memories/user/a.md.
  const struct {
    const char *link, *target, *victim;
  } cases[] = {
      {".dovrik", "", "/memories/user/a.md"},
      {".dovrik/memories", "", "/user/a.md"},
      {".dovrik/memories/user", "", "/a.md"},
      {".dovrik/memories/user/a.md", "/key.pem", "/key.pem"},
      {".dovrik/memories/MEMORY.md", "/key.pem", "/key.pem"},
  };
  for (const auto& c : cases) {
    dovrik_test_rm_rf(".dovrik");
    // Writing the file and removing it again leaves its parent folders, which symlink() needs.
    dovrik_test_write_file(c.link, "");
    unlink(c.link);
    dovrik_test_write_file(outside + c.victim, "keep");
    dovrik_memory_entry_t entry;
    const bool refused = symlink((outside + c.target).c_str(), c.link) == 0 &&
                         dovrik_memory_write(project, "user", "a", "", "x") == -ELOOP;
    // Reading is checked only where the link stands for a file; for linked folders the refused
    // write is what counts.
    const bool hidden =
        !*c.target || (!dovrik_memory_scope_index(project, arena) &&
                       dovrik_memory_read_named(project, "user", "a", arena, &entry) == -ENOENT);
    // The result doesn't matter here; the victim's content below shows whether the deletion went
    // through the link.
    dovrik_memory_delete_named(project, "user", "a");
    dovrik_test_ok(refused && hidden && content(outside + c.victim) == "keep", c.link);
  }
  dovrik_test_rm_rf(".dovrik");
  dovrik_memory_entry_t* entries;
  size_t count;
  const bool is_empty = dovrik_memory_list(project, arena, &entries, &count) == 0 && count == 0;
  // The link points to itself, so entering it fails with ELOOP and not with the ENOENT of a store
  // that isn't there yet.
  dovrik_test_ok(is_empty && mkdir(".dovrik", 0700) == 0 &&
                     symlink("memories", ".dovrik/memories") == 0 &&
                     dovrik_memory_list(project, arena, &entries, &count) == -ELOOP,
                 "a folder that can't be entered does not look empty");
}

}  // namespace

int test_memory() {
  const dovrik_arena_scope_t arena;
  const dovrik_test_quiet_t quiet;
  dovrik_test_plan(12);
  // A "work" folder left over makes mkdir() fail and ends the test, as round_trip() starts from a
  // project without a store.
  if (mkdir("work", 0700) != 0 || chdir("work") != 0) return 1;
  dovrik_tools_project_forget();
  round_trip(arena);
  writers(arena);
  // HOME has to be set: the pointer goes straight into a std::string, which can't be made from
  // null.
  links(arena, getenv("HOME"));
  dovrik_tools_project_forget();
  return dovrik_test_done();
}
