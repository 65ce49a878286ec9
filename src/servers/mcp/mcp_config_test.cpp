/*
 * Runs the public functions on the real file under HOME and compares its exact text, so the order
 * and the survival of members are tested along with the values. The first group builds on one
 * server step by step, the second replaces the file with content of other kinds, and the third
 * starts again from a link without a target. The first group has to run first, as it expects to
 * find no servers.
 */
#include "servers/mcp/mcp_config.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/arena.h"
#include "platform/fileio.h"
#include "platform/teamwork.h"
#include "selftest/tap.h"

namespace {

using config_t = dovrik_mcp_server_config_t;

// The result of the read is ignored, so a missing file compares as empty text.
std::string stored() {
  std::string text;
  dovrik_fileio_read_text(dovrik_mcp_config_path().c_str(), 1 << 20, &text);
  return text;
}

void store(std::string_view text) {
  dovrik_test_write_file(dovrik_mcp_config_path(), text);
}

// Gives the errno as the value, so that many refusals fit into one condition.
int add(const config_t& record) {
  return dovrik_mcp_config_add(&record) == 0 ? 0 : errno;
}

int edit(const char* name, const config_t& changes) {
  return dovrik_mcp_config_edit(name, &changes) == 0 ? 0 : errno;
}

void test_changes(dovrik_arena_t* arena) {
  // `broken` has a lone carriage return, which must be refused just like a newline.
  const char *pattern = "read_*", *key = "TOKEN", *value = "t", *broken = "Bearer x\rEvil: 1";
  struct stat status;
  // The text is compared as a whole: members stand in the order in which they were set, and lists
  // without entries leave none behind.
  dovrik_test_ok(add({.name = "a",
                      .command = "echo hi",
                      .timeout_ms = 5,
                      .include = &pattern,
                      .include_count = 1,
                      .env_names = &key,
                      .env_values = &value,
                      .env_count = 1}) == 0 &&
                     stored() == R"({"servers":[{"name":"a","command":"echo hi","timeout_ms":5,)"
                                 R"("include":["read_*"],"env":{"TOKEN":"t"}}]})" &&
                     stat(dovrik_mcp_config_path().c_str(), &status) == 0 &&
                     (status.st_mode & 0777) == 0600,
                 "the first server makes a private file");
  // Kept to show that none of the refused changes below reached the file.
  const std::string before = stored();
  dovrik_test_ok(add({.name = "a", .command = "x"}) == EEXIST && add({.name = "b"}) == EINVAL &&
                     add({.name = "", .command = "x"}) == EINVAL &&
                     add({.name = "b", .command = "x", .url = "http://x"}) == EINVAL &&
                     add({.name = "b", .command = "x\ny"}) == EINVAL &&
                     add({.name = "b",
                          .url = "http://x",
                          .header_names = &key,
                          .header_values = &broken,
                          .header_count = 1}) == EINVAL &&
                     edit("a", {.url = "http://x"}) == EINVAL && edit("b", {}) == ENOENT &&
                     dovrik_mcp_config_remove("b") == -1 && errno == ENOENT && stored() == before,
                 "what is refused changes nothing");
  config_t found;
  // The command is removed with "" and so loads as null. The variable wasn't mentioned and must
  // still be there.
  dovrik_test_ok(edit("a", {.command = "", .url = "http://x"}) == 0 &&
                     dovrik_mcp_config_find_loaded(arena, "a", &found) == 0 && !found.command &&
                     strcmp(found.url, "http://x") == 0 && found.env_count == 1,
                 "a server changes its transport and keeps its lists");
  // Has 16 patterns once the empty pieces are gone: read_* and the letters b to p. read_* is
  // already stored, so the merged list has 16 and not 17, and the next new pattern is one too
  // many.
  const auto sixteen = dovrik_mcp_config_split(arena, ",read_* b,,c\td e f g h i j k l m n o p,");
  size_t count = 0;
  dovrik_test_ok(dovrik_mcp_config_extend_filter("a", true, sixteen, &count) == 0 && count == 16 &&
                     dovrik_mcp_config_extend_filter("a", true, {&key, 1}, &count) == -1 &&
                     errno == E2BIG,
                 "patterns merge once each, and a 17th is refused");
}

void test_foreign_content(dovrik_arena_t* arena) {
  std::string many;
  // 40 servers and "a" make 41 usable ones, while 7 and "half" don't count.
  for (int i = 0; i < 40; i++) many += R"(,{"name":"s)" + std::to_string(i) + R"(","url":"u"})";
  // Builds the file around a given "env", so the expected text differs from the stored one there
  // and nowhere else.
  const auto file = [&](const char* env) {
    return R"({"mine":[1.5],"servers":[7,{"name":"half"},{"note":"n","name":"a","command":"c","env":)" +
           (env + ("}" + many)) + "]}";
  };
  store(file(R"({"A":"1","B":"2","PORT":80})"));
  config_t changes;
  dovrik_mcp_config_add_assignment(arena, "A=x=y", &changes);
  // A is replaced in its place, B comes back through the merge, and PORT is kept because its value
  // is a number.
  dovrik_test_ok(dovrik_mcp_config_extend(arena, "a", &changes, nullptr) == 0 &&
                     stored() == file(R"({"A":"x=y","B":"2","PORT":80})"),
                 "unknown members, skipped entries and servers beyond 32 stay");
  dovrik_test_ok(add({.name = "z", .command = "x"}) == ENOMEM, "a 33rd server is refused");
  // Broken JSON ends the change at the read, before anything is written.
  store("{\"servers\":[");
  dovrik_test_ok(add({.name = "z", .command = "x"}) == EIO && stored() == "{\"servers\":[",
                 "a file that does not parse is not overwritten");
}

void test_writers(dovrik_arena_t* arena) {
  const std::string path = dovrik_mcp_config_path();
  unlink(path.c_str());
  // The target doesn't exist yet, so the first writer has to create it through the link.
  const bool linked = symlink("elsewhere.json", path.c_str()) == 0;
  // Six writers add the names "0" to "5". The temporary string lasts until the call of add() has
  // returned.
  dovrik_side_by_side(6,
                      [](size_t i) { add({.name = std::to_string(i).c_str(), .command = "x"}); });
  config_t records[DOVRIK_MCP_CONFIG_MAX];
  size_t count = 0;
  struct stat status;
  // Six added and one removed leave 5, and a lost write would give fewer. lstat looks at the link
  // itself, where stat would follow it.
  dovrik_test_ok(linked && dovrik_mcp_config_remove("3") == 0 &&
                     dovrik_mcp_config_load_all(arena, records, std::size(records), &count) == 0 &&
                     count == 5 && lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode),
                 "writers at the same time lose nothing, and a link stays one");
}

}  // namespace

int test_mcp_config() {
  dovrik_test_plan(9);
  const dovrik_arena_scope_t arena;
  test_changes(arena);
  test_foreign_content(arena);
  test_writers(arena);
  // In the first URL the password is "p@s/s": it runs from the first colon to the last "@" of the
  // word. "h:80" has no "@" and "u@h" no colon, so both stay as they are.
  dovrik_test_ok(
      dovrik_mcp_config_masked("x 'pg://me:p@s/s@db:5/a?password=z&b' http://h:80/p ssh://u@h") ==
          "x 'pg://me:***@db:5/a?password=***&b' http://h:80/p ssh://u@h",
      "passwords in URLs are masked");
  return dovrik_test_done();
}
