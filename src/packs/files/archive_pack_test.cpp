// HOME is the working folder here, so .ssh in it holds the user's keys.
#include <cstdio>
#include <iterator>

#include "archive/archive_testing.h"
#include "base/arena.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/tool_testing.h"

namespace {

// In turn; `then` is a line of the shell that must succeed afterwards.
constexpr struct {
  // Runs the archive tools through a table of calls and checks each answer and the files it
  // leaves. The rows share one working folder and build on each other, so their order matters:
  // t.zip is made, listed and extracted, the second extraction must keep the file edited after the
  // first, and a later row packs `out`. The shell script in the test makes the archives with
  // forbidden members beforehand.
  const char *tool, *arguments, *says;
  bool fails = false;
  const char* then = ":";
  // Whether the result must report a change. It is set for the row that extracts "empty" and then
  // fails on "text", where a folder is in the way.
  bool half_done = false;
} calls[] = {
    {"archive_create", R"({"archive_path":"t.zip","source":"d","dry_run":true})", "[dry_run]",
     false, "! ls t.zip"},
    {"archive_create", R"({"archive_path":"t.zip","source":"d"})", "t.zip"},
    {"archive_list", R"({"archive_path":"t.zip"})", "d/sub/noise\n"},
    {"archive_extract", R"({"archive_path":"t.zip","dest_dir":"out"})", "Extracted 7", false,
     "diff -r d out/d && echo mine > out/d/text"},
    {"archive_extract", R"({"archive_path":"t.zip","dest_dir":"out"})", "kept", false,
     "grep mine out/d/text"},
    {"archive_create", R"({"archive_path":"half.zip","source":["d/empty","d/text"]})", "2 sources",
     false, "mkdir -p half/text"},
    {"archive_extract", R"({"archive_path":"half.zip","dest_dir":"half","overwrite":true})",
     "Is a directory", true, "ls half/empty", true},
    {"archive_extract", R"({"archive_path":"t.zip","dest_dir":"no","max_total_bytes":9})",
     "exceeds", true, "! ls no/d"},
    {"archive_create",
     R"({"archive_path":"d/text","source":"out","format":"tar","overwrite":true})",
     "refusing to overwrite", true},
    {"archive_create", R"({"archive_path":"two.tar","source":["d","out/d"]})",
     "archive_create: ", true, "! ls two.tar"},
    {"archive_create", R"({"archive_path":"key.tar","source":["d",".ssh/id_rsa"]})", "denied", true,
     "! ls key.tar"},
    {"archive_create", R"({"archive_path":"all.tar","source":"."})", "Left out", false,
     "! grep SECRET all.tar && ! tar tf all.tar | grep all.tar"},
    {"archive_extract", R"({"archive_path":"evil.tar","dest_dir":".","overwrite":true})",
     "Left out", false, "grep SECRET .ssh/id_rsa && ! ls .git/hooks/pre-commit && ls harmless"},
    {"archive_extract", R"({"archive_path":"linked.tar","dest_dir":".","overwrite":true})",
     "Left out", false, "! grep SECRET copy"},
    {"archive_extract", R"({"archive_path":"up.tar","dest_dir":"out"})", "unsafe member path",
     true},
};

}  // namespace

int test_archive_pack() {
  dovrik_test_plan(std::size(calls));
  dovrik_test_archive_tree();
  // `copy` is linked only after evil.tar is made, so linked.tar alone holds it, as a hard link to
  // the key packed before it. The P option keeps the leading "../" in up.tar, which tar would
  // otherwise strip.
  dovrik_test_sh(
      "mkdir -p .ssh e/.ssh e/.git/hooks; echo SECRET > .ssh/id_rsa; cd e;"
      "touch .ssh/id_rsa .git/hooks/pre-commit harmless; tar cf ../evil.tar .ssh/id_rsa "
      ".git/hooks/* harmless;"
      "ln .ssh/id_rsa copy; tar cf ../linked.tar .ssh/id_rsa copy; tar cPf ../up.tar ../d/empty; "
      "rm -r ../e");
  dovrik_tools_register_builtins();
  dovrik_tool_ctx_t ctx = {};
  // Approval is given for everything, so the rows that are denied show rules that approval doesn't
  // lift.
  ctx.perm.auto_approve = true;
  for (const auto& call : calls) {
    const dovrik_arena_scope_t arena;
    dovrik_tool_result_t result;
    const std::string text =
        dovrik_test_tool_call(&result, call.tool, call.arguments, arena, &ctx)->content;
    // The odd comparison holds when `changed` equals `half_done`. The shell line comes last and
    // runs only if the rest agrees, so a failing row can also upset later rows that need what its
    // line prepares.
    const bool good = result.is_error == call.fails && text.find(call.says) != text.npos &&
                      !result.changed != call.half_done && dovrik_test_sh(call.then);
    if (!good) printf("# %s\n", text.c_str());
    dovrik_test_ok(good, call.arguments);
  }
  return dovrik_test_done();
}
