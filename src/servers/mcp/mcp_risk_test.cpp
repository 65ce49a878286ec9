/*
 * Runs a table of server, tool and description triples through dovrik_mcp_classify_risk and
 * compares the returned level and the destructive flag with the expected ones. The plan takes its
 * size from the table, so a new row needs no other edit.
 */
#include "servers/mcp/mcp_risk.h"

#include "selftest/tap.h"

int test_mcp_risk() {
  static constexpr struct {
    const char *why, *server, *tool, *description;
    int risk;
  } cases[] = {
      {"a privileged name beats a harmless description", "", "admin_panel", "lists (read-only)", 3},
      {"the server's name weighs on its tools", "shell", "run", "", 3},
      {"the higher of both names holds", "payment", "exec_query", "", 3},
      {"a destructive server", "payment", "do", "", 2},
      {"case does not count", nullptr, "DELETE_THING", nullptr, 2},
      {"a word between others", "", "get-email.x", "", 2},
      {"a long word inside a description", "", "manage", "Removes it.", 2},
      {"a description never makes a tool privileged", "", "touch", "Requires admin rights", 2},
      {"words glued to others", "payments", "sendgrid_clearbit_post2", "", 1},
      {"short words in a description", "", "query", "Executes, drops and clears.", 1},
      {"no tool name", "shell", "", "delete things", 1},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    // Starts as the opposite of what the row expects, so a classifier that leaves the flag
    // unwritten fails: a row with risk 1 starts at true and wants false, one with 2 or 3 starts at
    // false and wants true.
    bool destructive = c.risk == 1;
    const int risk = dovrik_mcp_classify_risk(c.server, c.tool, c.description, &destructive);
    dovrik_test_ok(risk == c.risk && destructive == (risk > 1), c.why);
  }
  return dovrik_test_done();
}
