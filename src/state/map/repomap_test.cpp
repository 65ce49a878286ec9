// needs: universal-ctags
#include "state/map/repomap.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "selftest/tap.h"
#include "state/map/ctags.h"
#include "state/session.h"
#include "tools/permission/tool_permission.h"

namespace {

bool has(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

// The definition takes one line, so its line number is one more than the newlines in `above`.
void define(const std::string& path, const std::string& name, const std::string& above = "") {
  dovrik_test_write_file(path, above + "int " + name + "(void) { return 0; }\n");
}

struct fixture_t {
  dovrik_arena_scope_t arena;
  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  dovrik_tool_ctx_t ctx = {};

  ~fixture_t() { dovrik_session_free(session); }
  std::string map(const char* query, int tokens = 0, const char* rows = nullptr) {
    // Null turns into "(null)", which keeps an interrupted search apart from an empty map and
    // std::string from being built out of null.
    return dovrik_session_repomap(session, arena, query, tokens, rows, &ctx) ?: "(null)";
  }
};

void ranks(fixture_t& f) {
  for (int i = 100; i < 400; i++)
    define("many/send" + std::to_string(i) + ".c", "send_" + std::to_string(i));
  define("z/y/x/deep.c", "send", "int send(void);\n");
  define("net/small.c", "Other");
  const std::string found = f.map("send", 100);
  // The budget of 100 tokens is held to 400 bytes, four to a token.
  dovrik_test_ok(found.starts_with("z/y/x/deep.c:\n  2 function send\nmany/") &&
                     found.size() <= 400 && has(found, "[left out:"),
                 "the very name comes first, and the budget holds");
  dovrik_test_ok(f.map("small") == "net/small.c:\n  1 function Other\n" &&
                     f.map("OTHER") == f.map("small") && f.map("absent").empty(),
                 "paths count, case doesn't");
  const std::string overview = f.map(nullptr, 200);
  dovrik_test_ok(
      has(overview, "net/small.c:") && has(overview, "deep.c:") && has(overview, "[left out:"),
      "one large folder does not fill the overview");
  // Only the first row may show: the second names a path outside the tree, and the third has no
  // tabs.
  dovrik_test_ok(
      f.map("absent", 0, "net/small.c\t7\t1\t13\tfuzzy\n/etc/x.c\t1\t1\t12\tno\nbroken") ==
          "net/small.c:\n  7 symbol fuzzy\n",
      "what a language server knows of the tree is shown");
  // The added newline changes the size too, so the cached entry fails to match even if both writes
  // got the same time.
  define("net/small.c", "Other", "\n");
  dovrik_test_ok(has(f.map("other"), "2 function Other"), "a changed file is read again");
}

void leaves_out(fixture_t& f) {
  for (const char* path : {"gen/a.c", "lib/b.gen.c", "denied/c.c", "vendor/d.c"})
    define(path, "hidden");
  dovrik_test_write_file(".gitignore", "/gen\n");
  dovrik_test_write_file("lib/.gitignore", "*.gen.c\n");
  // The length is given because a C string would end at the leading NUL: 2 bytes and the 15 of the
  // definition.
  dovrik_test_write_file("binary.c", std::string("\0\nint hidden() {}", 17));
  const bool made = mkfifo("pipe.c", 0600) == 0 && symlink("gen/a.c", "link.c") == 0;
  // Static, because the context keeps a pointer to it that is still used after this function
  // returns.
  static dovrik_perm_table_t rules;
  dovrik_tools_perm_rule_add(&rules, "read_file", "denied/*", DOVRIK_PERM_DECISION_DENY);
  f.ctx.perm.session_rules = &rules;
  // The one folder is vendor, and this must run before .git exists.
  dovrik_test_ok(has(f.map("hidden"), "[not searched: 1 folders") &&
                     !*dovrik_repomap_for_prompt(f.arena, &f.ctx),
                 "without git, folders go by their names and the prompt has no map");
  // From here on git's rules decide for a search. None of them names vendor, so its file now
  // appears.
  dovrik_test_write_file(".git/HEAD", "");
  dovrik_test_ok(made && f.map("hidden") == "vendor/d.c:\n  1 function hidden\n",
                 "ignored, denied and binary files, pipes and links stay out");
  // Here vendor/d.c must be absent as well, though the search above has just shown it.
  const std::string prompt = dovrik_repomap_for_prompt(f.arena, &f.ctx);
  dovrik_test_ok(has(prompt, "function Other") && !has(prompt, "hidden") && prompt.size() <= 4000,
                 "also of the prompt's map");

  std::string openings;
  for (int i = 0; i < 200000; i++) openings += "huge(\n";
  define("large.c", "huge", std::string(20 << 20, 'h') + "\n" + openings);
  dovrik_test_ok(f.map("huge") == "large.c:\n  200002 function huge\n",
                 "a file of 20 MB is searched");
  int flag = 1;
  const dovrik_interrupt_scope_t interrupt(&flag);
  dovrik_test_ok(f.map("send") == "(null)", "an interrupted search is no empty map");
}

void refines(fixture_t& f) {
  const char* name = "ctags sees through comments, and obeys neither the project nor a file's name";
  if (!dovrik_ctags_available()) return dovrik_test_skip(name, "Universal Ctags is not installed");
  dovrik_test_write_file(".ctags.d/evil.ctags", "-o written\n--exclude=*.c\n");
  define("-f.c", "probe_real", "/*\nint probe_gone() {}\n*/\n");
  dovrik_test_ok(
      f.map("probe") == "-f.c:\n  4 function probe_real\n" && access("written", F_OK) != 0, name);
}

}  // namespace

int test_repomap() {
  // The steps share one folder and session, so the empty map has to be asked for first, and later
  // steps still see earlier files.
  fixture_t f;
  dovrik_tools_project_forget();
  dovrik_test_plan(12);
  dovrik_test_ok(f.map(nullptr).empty(), "an empty folder has an empty map");
  ranks(f);
  leaves_out(f);
  refines(f);
  dovrik_tools_project_forget();
  return dovrik_test_done();
}
