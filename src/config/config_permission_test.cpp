/*
 * Checks permission rules on their way from config text to loaded records, and the helpers around
 * them. A table of single config lines is written to a scratch file, loaded and compared field by
 * field. After it come appending a rule, escaping a pattern, the builtin rules and the gate
 * timers. The steps share the file "config" in the working directory, so a step that loads it
 * first writes the text it needs.
 */
#include "config/config_permission.h"

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "base/fnmatch.h"
#include "config/config.h"
#include "config/config_store.h"
#include "platform/fileio.h"
#include "selftest/tap.h"

namespace {

// The table expects one rule or none from a line, so a write has to replace what the file held
// before.
void write(const std::string& text) {
  dovrik_fileio_write_buf("config", text.data(), text.size(), false);
}

}  // namespace

int test_config_permission() {
  // With 3000 bytes in the pattern, the row shows that a long line arrives whole instead of cut.
  const std::string long_pattern(3000, 'x');
  const std::string long_line = "permission.bash." + long_pattern + " = deny";
  // The row with ~/x expects /home/me/x, so HOME must be set before that line is loaded.
  setenv("HOME", "/home/me", 1);
  const struct {
    const char *line, *tool, *pattern;  // a null tool: no rule
    // As the rows pair them: 0 allow, 1 deny, 2 ask, 3 must_ask, and 4 where the decision can't be
    // read, as with "Allow" or a missing "=". A key misspelt "permision" makes a rule when it
    // denies, but none when it allows.
    int decision;
    bool is_group;
  } lines[] = {
      {"permission.bash.git * = allow", "bash", "git *", 0, true},
      {"permission.write_file./tmp/* = allow\r", "write_file", "/tmp/*", 0, false},
      {"permission.bash = deny", "bash", "*", 1, true},
      {"permission.read_file = deny", "read_file", "*", 1, false},
      {"permission.mcp:files.* = must_ask", "mcp:files", "*", 3, true},
      {"permission.read.~/x = ask", "read", "/home/me/x", 2, true},
      {"permission.bash.ls = Allow", "bash", "ls", 4, true},
      {"permission.bash.touch * = deny  # never", "bash", "touch *", 4, true},
      {long_line.c_str(), "bash", long_pattern.c_str(), 1, true},
      {"permission.write_file.gate_timeout_ms = 5", "write_file", "gate_timeout_ms", 4, false},
      {"permission.bash.gate_timeout_ms = 5", nullptr, nullptr, 0, false},
      {"  permission.bash.ls\t=deny ", "bash", "ls", 1, true},
      {"permission.bash. = allow", nullptr, nullptr, 0, false},
      {"permission..ls = allow", nullptr, nullptr, 0, false},
      {"permission.bash.ls", "bash", "ls", 4, true},
      {"permission.bash.touch * deny", "bash", "touch *", 4, true},
      {"permission.bash.touch *: deny", "bash", "touch *", 4, true},
      {"permission.bash deny", "bash", "*", 4, true},
      {"permission.Bash.LS = allow", "bash", "LS", 0, true},
      {"permision.bash.ls = deny", "bash", "ls", 1, true},
      {"permision.bash.ls = allow", nullptr, nullptr, 0, false},
      {"#permission.bash.ls = deny", nullptr, nullptr, 0, false},
  };
  // The 9 stands for the checks after the table; adding one there means raising it.
  dovrik_test_plan(static_cast<int>(std::size(lines)) + 9);
  for (const auto& l : lines) {
    write(l.line);
    dovrik_perm_rule_t* rules;
    size_t count;
    dovrik_config_load_permissions("config", &rules, &count);
    // The count is tested before rules is read, since a line may yield no rule. The name is cut to
    // 60 characters because one line is longer than 3000.
    dovrik_test_ok(l.tool ? count == 1 && strcmp(rules->tool, l.tool) == 0 &&
                                strcmp(rules->pattern, l.pattern) == 0 &&
                                rules->decision == l.decision && rules->is_group == l.is_group
                          : count == 0,
                   std::string(l.line).substr(0, 60).c_str());
    dovrik_config_free_permissions(rules);
  }

  // The text has no final newline, so a rule appended as is would run on from "model = a".
  write("[provider p]\nmodel = a");
  dovrik_test_ok(dovrik_config_append_permission("config", "bash", "ls", 1) == 0,
                 "a rule is added");
  std::string text;
  dovrik_config_read_text("config", &text);
  dovrik_test_ok(text == "[provider p]\nmodel = a\npermission.bash.ls = deny\n",
                 "an unfinished line is ended first");
  const std::string category(64, 'c');
  // Each of these would be misread on loading, for example "=" would end the key early and
  // "gate_x" has the prefix of the timers. One accepted call fails the whole check.
  dovrik_test_ok(dovrik_config_append_permission("config", "bash", "a=b", 0) != 0 &&
                     dovrik_config_append_permission("config", "bash", "a\nb", 0) != 0 &&
                     dovrik_config_append_permission("config", "bash", "ls ", 0) != 0 &&
                     dovrik_config_append_permission("config", "bash", "gate_x", 0) != 0 &&
                     dovrik_config_append_permission("config", category.c_str(), "a", 0) != 0 &&
                     dovrik_config_append_permission("no/folder", "bash", "a", 0) != 0,
                 "what no line can hold is refused");

  char pattern[64];
  dovrik_config_escape_pattern("~rm [a]*.\\o?", pattern, sizeof(pattern));
  // The second text has b and c where the star and the question mark stood, so it must not match
  // once both are literal.
  dovrik_test_ok(dovrik_fnmatch(pattern, "~rm [a]*.\\o?", 0) == 0 &&
                     dovrik_fnmatch(pattern, "~rm [a]b.\\oc", 0) != 0,
                 "an escaped pattern matches only its own text");
  // Two escaped stars need at least four bytes and the terminator a fifth, so a size of 4 must be
  // refused.
  dovrik_test_ok(dovrik_config_escape_pattern("**", pattern, 4) != 0, "it must fit");

  size_t count, multi_edits = 0;
  const dovrik_perm_rule_t* builtin = dovrik_config_builtin_rules(&count);
  for (size_t i = 0; i < count; i++)
    multi_edits += strcmp(builtin[i].tool, "multi_edit") == 0 && builtin[i].pattern[0] &&
                   builtin[i].decision == DOVRIK_PERM_DECISION_MUST_ASK;
  // Both counts are exact: adding or removing a builtin rule means changing them here.
  dovrik_test_ok(count == 80 && multi_edits == 8, "credential files always ask");

  write(
      "gate_timeout_ms = 5000\npermission.read.gate_ro_timeout_ms = 0\n"
      "permission.read.gate_timeout_default = no\npermission.bash.gate_timeout_ms = 60000\n"
      "permission.bash.gate_timeout_ms = -5\n");
  dovrik_config_t config;
  dovrik_config_load_file("config", &config);
  const auto timers_are = [&](const char* group, int ro, int other, int approves) {
    int a, b, c;
    dovrik_config_gate_timeouts(&config.gates, group, &a, &b, &c);
    return a == ro && b == other && c == approves;
  };
  // The 0 and the "no" come from the group's own lines, the 5000 from the global one.
  dovrik_test_ok(timers_are("read", 0, 5000, 0), "the timers of one group combine");
  // The later -5 leaves 60000 standing, and 8000 is what applies when no line sets the read-only
  // timer.
  dovrik_test_ok(timers_are("bash", 8000, 60000, 1), "a negative timer changes nothing");
  dovrik_test_ok(timers_are("ghost", 8000, 5000, 1) && timers_are(nullptr, 8000, 5000, 1),
                 "other groups have the global timers");
  return dovrik_test_done();
}
