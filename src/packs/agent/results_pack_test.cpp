// Results that are too long for the conversation, the way a model gets at them.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"
#include "tools/tool_testing.h"

namespace {

// Stores one text and keeps its id, so that a test can call the tools on it. The arena lives as
// long as the fixture, and each call overwrites result.
struct fixture_t {
  dovrik_arena_scope_t arena;
  dovrik_tool_result_t result = {};
  std::string id;

  // Puts a text into the store.
  explicit fixture_t(std::string text) {
    // Sixteen hex digits and the closing zero byte.
    char digits[17] = "";
    // This pointer is good only while the constructor runs, since text is its parameter. Before
    // that ends, the spill has put a text with the marker in its place, from which the id is read.
    result.content = text.data();
    dovrik_tools_spill_result(&result, arena);
    dovrik_test_parse_spill_marker(result.content, digits, nullptr);
    id = digits;
  }
  // What is passed as more begins with a comma, since it follows the id inside the object; an
  // empty string asks with the id alone. The tools get no context here.
  std::string call(const char* tool, const std::string& more) {
    const std::string args = "{\"id\":\"" + id + "\"" + more + "}";
    return dovrik_test_tool_call(&result, tool, args.c_str(), arena, nullptr)->content;
  }
};

bool contains(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

std::string sample() {
  std::string text;
  for (int i = 1; i <= 3000; i++)
    text += "line " + std::to_string(i) + (i % 1000 ? " — ok\n" : " Failed\n");
  return text;
}

// Follows the offsets as the headers give them.
void test_paging() {
  const std::string text = sample();
  fixture_t f(text);
  std::string read;
  int pages = 0;
  // Not zero, so that the loop starts. It ends at a page without a truncation marker, at an empty
  // page or after ten pages, so a tool that makes no progress cannot hang the test.
  size_t bytes = 1;
  for (bool more = true; more && bytes && pages < 10; pages++) {
    const std::string page =
        f.call("read_tool_result", ",\"offset\":" + std::to_string(read.size()));
    size_t offset = 0, total = 0;
    // Cleared before the header is parsed: if sscanf does not get that far, the zero ends the loop
    // instead of the count of the page before.
    bytes = 0;
    sscanf(page.c_str(), "[dovrik-tool-result-read: id=%*s offset=%zu bytes=%zu total=%zu]",
           &offset, &bytes, &total);
    if (offset != read.size() || total != text.size()) break;
    // Takes exactly the bytes the header promises, starting behind its line, which leaves the
    // marker at the end out of the text.
    read += page.substr(page.find('\n') + 1, bytes);
    more = contains(page, "\n[dovrik-truncated: kind=output captured=");
  }
  // The 49893 bytes need three full pages of 16384 and a fourth for the rest, so the integer
  // division plus one gives 4.
  dovrik_test_ok(read == text && pages == int(text.size() / 16384 + 1),
                 "whole pages lead through the text, however long they are");

  // "—" begins at byte 7: a page that would end within it ends before it.
  const std::string cut = f.call("read_tool_result", ",\"max_bytes\":9");
  dovrik_test_ok(contains(cut, " offset=0 bytes=7 ") && contains(cut, "]\nline 1 \n[dovrik-"),
                 "a page ends between characters");
  const std::string end = f.call("read_tool_result", ",\"offset\":" + std::to_string(text.size()));
  dovrik_test_ok(end.ends_with(" bytes=0 total=" + std::to_string(text.size()) + "]\n"),
                 "there is nothing behind the end");

  // The same text is stored once more through the fixture. The cast is needed because content is
  // not const; text lives to the end of the test.
  f.result.content = const_cast<char*>(text.c_str());
  dovrik_tools_spill_result(&f.result, f.arena);
  const char* tail = dovrik_test_read_result_tail(f.arena, nullptr, &f.result);
  dovrik_test_ok(contains(tail, " bytes=12000 ") && std::string(tail).ends_with("3000 Failed\n"),
                 "the end in one piece");
}

void test_search() {
  fixture_t f(sample());
  // The arguments go behind the id, and the answer must contain the given part. The arguments also
  // serve as the name of the check.
  const struct {
    const char *args, *answer;
  } cases[] = {
      {R"(,"query":"Failed")",
       " query=\"Failed\" matches=3]\n1000:line 1000 Failed\n2000:line 2000 Failed\n"
       "3000:line 3000 Failed\n"},
      {R"(,"query":"failed")", " matches=0]\n(no matches)\n"},
      {R"(,"query":"FAILED","case_sensitive":false,"max_results":1)",
       " matches=3 shown=1]\n1000:line 1000 Failed\n\n[dovrik-truncated: kind=matches captured=1 "
       "total=3 hint=\"raise max_results or use a more specific query\"]"},
      {R"(,"query":"")", "schema_validation_failed"},
  };
  for (const auto& c : cases)
    dovrik_test_ok(contains(f.call("search_tool_result", c.args), c.answer), c.args);

  // The word stands in each of the 3000 lines, but the room runs out before 1000 of them are
  // shown. That is why the hint must not advise raising max_results.
  const std::string much = f.call("search_tool_result", R"(,"query":"line","max_results":1000)");
  dovrik_test_ok(much.size() > 15000 && much.size() <= DOVRIK_TOOL_RESULT_MAX &&
                     contains(much, " matches=3000 shown=") &&
                     contains(much, "hint=\"use a more specific query\"]"),
                 "what is found fits the conversation");

  std::transform(f.id.begin(), f.id.end(), f.id.begin(), toupper);
  dovrik_test_ok(contains(f.call("search_tool_result", R"(,"query":"Failed")"), "matches=3"),
                 "an id in capitals");
  // Empties the store of this result, so it has to come after the searches that need it. Both
  // tools must then tell that the result is gone.
  dovrik_tools_results_prune(-1);
  const bool gone = contains(f.call("search_tool_result", R"(,"query":"x")"), "was evicted");
  dovrik_test_ok(gone && contains(f.call("read_tool_result", ""), "was evicted"),
                 "a result that was removed");
}

// Of a text without line ends, the surroundings of the match and the way to read on from there.
void test_endless_line() {
  std::string text(30000, 'A');
  // Replaces as many characters as the needle has, 11, so the text keeps its 30000 bytes and the
  // match starts at 20000.
  text.replace(20000, 11, "needle-line");
  fixture_t f(text);
  const std::string found = f.call("search_tool_result", R"(,"query":"needle-line")");
  // The excerpt starts 100 bytes before the match, hence 19900. The bound of 700 leaves room for
  // 500 bytes of the line and the header.
  dovrik_test_ok(found.size() < 700 && contains(found, "\n1:…AAAA") &&
                     contains(found, "Aneedle-lineA") && contains(found, "A… [offset=19900]\n"),
                 "an endless line");
}

}  // namespace

int test_results_pack() {
  // The checks of paging, search and endless line, in this order; a new check has to be added to
  // its number.
  dovrik_test_plan(4 + 7 + 1);
  dovrik_tools_register_builtins();
  test_paging();
  test_search();
  test_endless_line();
  dovrik_tools_results_prune(-1);
  return dovrik_test_done();
}
