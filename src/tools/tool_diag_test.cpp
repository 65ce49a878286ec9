/*
 * Checks the texts of the failure reports word by word, and the small helpers behind them. A
 * presenter that collects its lines in a string shows what the user would see, while `message`
 * holds what goes to the model. Most reports run without a context, which drops the progress lines
 * but leaves the message. `message` is overwritten by each report, so it must be checked before
 * the next one.
 */
#include "tools/tool_diag.h"

#include <cstring>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"
#include "term/presenter.h"

namespace {

// `user` is the string that presenter.user points to; it must outlive the reports.
void keep_line(const char* text, size_t length, int, void* user) {
  static_cast<std::string*>(user)->append(text, length).append("\n");
}

}  // namespace

int test_tool_diag() {
  dovrik_test_plan(12);
  dovrik_arena_scope_t arena;
  std::string lines;
  dovrik_presenter_t presenter = {};
  presenter.tool_line = keep_line;
  presenter.user = &lines;
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &presenter;
  const char* next_tool = nullptr;
  ctx.next_tool = &next_tool;
  const char* message = nullptr;

  const std::string text = "aab\nsecond line\naaab aaaac\n";
  diag_not_found(&ctx, arena, "edits[0]", "old_string", "a.c", "aaaaXYZ", 7, text.data(),
                 text.size(), &message);
  dovrik_test_ok(strcmp(message,
                        "edits[0]: 'old_string' not found in a.c (closest match: 57% at "
                        "line 3)") == 0 &&
                     next_tool && strcmp(next_tool, "read_file") == 0,
                 "the longest beginning that occurs is found, and the model sent to read there");
  dovrik_test_ok(lines ==
                     "edits[0]: not found in a.c\n  old_string: aaaaXYZ\n"
                     "  closest match: 57% at line 3\n",
                 "and shown to the user");
  diag_not_found(nullptr, arena, nullptr, nullptr, nullptr, "x", 1, "", 0, &message);
  dovrik_test_ok(strstr(message, "'needle'") && strstr(message, "0%"), "defaults, an empty file");

  // Returns a copy, because the next call replaces `message`, and two results are compared in one
  // check.
  const auto says = [&](const char* needle, const std::string& hay) -> std::string {
    diag_not_found(nullptr, arena, "e", "old_string", "a.c", needle, strlen(needle), hay.data(),
                   hay.size(), &message);
    return message;
  };
  const std::string tabs = "if (a) {\n\n}\nif (a) {\n\treturn\tb;\n}\n";
  dovrik_test_ok(
      says("if (a) {\n    return b;\n", tabs) ==
              "e: 'old_string' not found in a.c (closest match: 60% at line 4). Line 4 "
              "differs in white space alone. There stands:\nif (a) {\n\treturn\tb;" &&
          says("4: if (a) {\n5: \treturn\tb;", tabs)
              .ends_with("at line 4). The lines of 'old_string' begin with line numbers, which are "
                         "not in the file: leave them out"),
      "other white space and copied line numbers are named");
  // The report ends behind the percentage, as no mistake is looked for when the needle occurs in
  // full.
  dovrik_test_ok(says("a\tb", "1\na\tb").ends_with("(closest match: 100% at line 2)"),
                 "nothing is wrong with a text that is there");

  // Each of the three calls needs another search: a typographic apostrophe, a backslash and an "n"
  // where the file has a line break, and two swapped letters.
  const std::string quotes = "x\nputs(\"it\u2019s\\n\");\nreturn count;\n";
  dovrik_test_ok(
      says("puts(\"it's\\n\");", quotes)
              .ends_with("Line 2 is nearly the same. There stands:\nputs(\"it\u2019s\\n\");") &&
          says("x\\nputs(", quotes)
              .ends_with("Line 1 is nearly the same. There stands:\nx\nputs(") &&
          says("return cuont;", quotes).ends_with("There stands:\nreturn count;"),
      "so is the text that a slip has missed");

  // A scan from every position would take minutes here.
  const std::string needle = std::string(500'000, 'a') + "b", hay(2'000'000, 'a');
  // Without an arena the message is the fixed text, so this checks the time and that path at once.
  diag_not_found(nullptr, nullptr, nullptr, nullptr, nullptr, needle.data(), needle.size(),
                 hay.data(), hay.size(), &message);
  dovrik_test_ok(strcmp(message, "needle not found") == 0, "large inputs take linear time");

  diag_ambiguous(nullptr, arena, "edit_file", "old_string", "a", "foo", 3, "foo\nfoo\nbar\nfoo\n",
                 16, &message);
  dovrik_test_ok(strstr(message, "matches 3 times") && strstr(message, "widen the context"),
                 "an ambiguous text is counted");

  const char* const valid[] = {"file_path", "edits", "dry_run"};
  // "file_pat" lacks one letter, and a name of 8 letters may be 2 edits away.
  diag_unknown_key(nullptr, arena, "multi_edit", "file_pat", valid, 3, &message);
  dovrik_test_ok(strcmp(message,
                        "multi_edit: unknown argument 'file_pat'; did you mean 'file_path'? "
                        "(valid: file_path, edits, dry_run)") == 0,
                 "the nearest argument name is suggested");
  // Only two names are passed, so dry_run is missing from the list.
  diag_unknown_key(nullptr, arena, nullptr, "completely_unrelated", valid, 2, &message);
  dovrik_test_ok(strcmp(message,
                        "(tool): unknown argument 'completely_unrelated' (valid: file_path, "
                        "edits)") == 0,
                 "a far one is not");

  // The first pair needs five added bytes, the second two replaced and one added.
  dovrik_test_ok(edit_distance("path", "file_path") == 5 && edit_distance("kitten", "sitting") == 3,
                 "edit distance");
  char preview[64];
  dovrik_tools_diag_preview(preview, hay.data(), hay.size());
  // 60 bytes of text and the three of "…"; with the closing zero that is the whole buffer.
  dovrik_test_ok(strlen(preview) == 63 && strstr(preview, "…"), "previews fit their buffer");
  return dovrik_test_done();
}
