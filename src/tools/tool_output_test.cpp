#include "tools/tool_output.h"

#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"

using namespace std::string_view_literals;

namespace {

constexpr struct {
  std::string_view in, out;
} terminal_texts[] = {
    {"a\33[2Jb\33[10;1Hc\33[2Kd"sv, "a^[2Jb^[10;1Hc^[2Kd"sv},
    {"\33[31mred\33[0m\33[Hjump"sv, "\33[31mred\33[0m^[Hjump"sv},
    {"x\0337y\0338z"sv, "x^7y^8z"sv},
    {"a\33]0;title\7b"sv, "a^]0;titleb"sv},
    {"a\33]0;t\33\\b"sv, "a^]0;tb"sv},
    {"a\0\177b"sv, "a ?b"sv},
    {"tab\tline\r\n한 é"sv, "tab\tline\r\n한 é"sv},
    {"a\xC2\x9B"
     "2Jb\x9B"
     "c"sv,
     "a?2Jb?c"sv},  // the one-character form of ESC [
    {"end\33"sv, "end^"sv},
    {"end\33[12"sv, "end^["sv},
    {"\33[3\33mx"sv, "\33[3?mx"sv},
};

constexpr struct {
  const char *json, *line;
  size_t cap;
} summaries[] = {
    {R"({"timeout":1,"command":"ls\n-la"})", "ls -la", 64},
    {R"({"command":"","path":"src"})", "src", 64},
    {R"({"env":{"command":"ls"},"comm\u0061nd":"rm x","command":"id"})", "rm x", 64},
    {R"({"command":"make ch)", "make ch", 64},
    {"{\n\"n\":1}", "{ \"n\":1}", 64},
    {R"({"n":"한국어한국어"})", R"({"n":"한…)", 14},
    {"{}", "…", 4},
    {"{}", "", 3},
};

}  // namespace

int test_tool_output() {
  dovrik_test_plan(std::size(terminal_texts) + std::size(summaries) + 6);
  for (const auto& c : terminal_texts) {
    std::string text(c.in);
    size_t len = text.size();
    dovrik_tools_sanitize_terminal(text.data(), &len);
    text.resize(len);
    dovrik_test_ok(text == c.out, "a text that can't drive the terminal");
  }
  for (const auto& c : summaries) {
    char out[64];
    dovrik_tools_arg_summary(out, c.cap, c.json);
    dovrik_test_ok(strcmp(out, c.line) == 0, *c.line ? c.line : "no room");
  }

  std::string bytes(100, 'x');
  auto binary = [&] {
    return dovrik_tools_looks_binary(reinterpret_cast<const unsigned char*>(bytes.data()),
                                     bytes.size());
  };
  memset(bytes.data(), 1, 30);
  const bool at_limit = binary();
  bytes[30] = 2;
  const bool above = binary();
  bytes = std::string(600, 'x') + '\0';
  dovrik_test_ok(!at_limit && above && !binary(), "binary data is told by its first 512 bytes");

  dovrik_arena_scope_t arena;
  const std::string data(300, '\xff');
  const char* preview = dovrik_tools_binary_preview(
      reinterpret_cast<const unsigned char*>(data.data()), data.size(), arena);
  dovrik_test_ok(dovrik_test_count_substr(preview, "\n") == 18 &&
                     strstr(preview, "000000f0  ff ff ff ff ff ff ff ff  ff") &&
                     strstr(preview, "[44 more bytes truncated]\n"),
                 "a preview shows 16 rows and tells the rest");

  const char* marker = dovrik_tools_truncation_marker(arena, "results", 3, 9, "raise max_results");
  dovrik_test_ok(strcmp(marker,
                        "[dovrik-truncated: kind=results captured=3 total=9 "
                        "hint=\"raise max_results\"]") == 0 &&
                     strcmp(dovrik_tools_truncation_marker(arena, nullptr, 3, 0, ""),
                            "[dovrik-truncated: kind=output captured=3 total=unknown]") == 0,
                 "truncation markers");
  dovrik_test_ok(
      !strcmp(dovrik_tools_marker_kind("x\n[dovrik-truncated: kind=line bytes=2000]\ny\n"), "line"),
      "a marker is recognised");
  dovrik_test_ok(!dovrik_tools_marker_kind("x [dovrik-truncated: kind=line]") &&
                     !dovrik_tools_marker_kind("[dovrik-truncated: kind=other]"),
                 "what only looks like one is not");
  dovrik_test_ok(dovrik_tools_command_on_path("sh") && dovrik_tools_command_on_path("/bin/sh") &&
                     !dovrik_tools_command_on_path("no-such-program") &&
                     !dovrik_tools_command_on_path(""),
                 "programs on PATH");
  return dovrik_test_done();
}
