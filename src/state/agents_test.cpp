/*
 * Writes real agent files below the home directory and the working directory, then reads them back
 * through dovrik_agent_load and dovrik_agent_list. The checks share one arena and build on each
 * other: files written for one stay for the later ones, so their order matters.
 */
#include "state/agents.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"

namespace {

// A null text fails the check instead of reaching the comparison.
bool is(const char* text, std::string_view expected) {
  return text && text == expected;
}

// Builds "name:scope " for each entry in list order, so one comparison covers selection, scope and
// order. The list may be read even when `rc` is -1.
std::string listed(dovrik_arena_t* arena, int* rc) {
  dovrik_agent_t* agents;
  size_t count;
  *rc = dovrik_agent_list(nullptr, arena, &agents, &count);
  std::string names;
  for (size_t i = 0; i < count; i++)
    names += std::string(agents[i].name) + ":" + agents[i].scope + " ";
  return names;
}

}  // namespace

int test_agents() {
  const dovrik_arena_scope_t arena;
  const dovrik_test_quiet_t quiet;
  const std::string home = getenv("HOME"), user = home + "/.config/dovrik/agents/";
  const std::string project = ".dovrik/agents/";
  dovrik_test_plan(7);

  // CRLF ends, mixed spacing and upper case are deliberate; "Read" must arrive as the tool
  // read_file.
  dovrik_test_write_file(
      project + "audit/AGENT.md",
      "---\r\ndescription: Looks \033]0;x\aclosely\r\nmodel: small\r\n"
      "tools: [Read, glob,bash]\r\nmax_rounds: 7\r\npriority: 2\r\nhidden: yes\r\n"
      "depth_limit: 1\r\n---\r\nBe thorough.\n");
  dovrik_test_write_file(user + "audit.md", "the user's");
  // 4294967297 is 2^32 + 1: cut to 32 bits it would pass as 1, so the check below expects the
  // default 100.
  dovrik_test_write_file(user + "reviewer.md", "---\ntools:\nmax_rounds: 4294967297\n---\nMine");
  dovrik_test_write_file(user + "README.md", "no agent");

  dovrik_agent_t agent = {};
  dovrik_test_ok(dovrik_agent_load("audit", ".", arena, &agent) == 0 &&
                     is(agent.description, "Looks closely") && is(agent.model, "small") &&
                     agent.tool_count == 3 && is(agent.tools[0], "read_file") &&
                     is(agent.tools[2], "bash") && agent.max_rounds == 7 && agent.hidden &&
                     agent.depth_limit == 1 && is(agent.body, "Be thorough.\n"),
                 "the project's agent comes first, with its head and without escape sequences");
  dovrik_test_ok(dovrik_agent_load("reviewer", nullptr, arena, &agent) == 0 &&
                     is(agent.body, "Mine") && !agent.tools && !agent.model &&
                     agent.max_rounds == 100 && agent.depth_limit == 3,
                 "the user's comes before the built-in one; empty and bad values are defaults");
  dovrik_test_ok(dovrik_agent_load("../audit", ".", arena, &agent) == -EINVAL &&
                     dovrik_agent_load("nobody", ".", arena, &agent) == -ENOENT,
                 "bad and unknown names");
  int rc;
  // "audit" leads with priority 2, the others share 10 and go by name. README.md must not appear.
  const std::string sound = "audit:project explorer:built-in reviewer:global ";
  dovrik_test_ok(listed(arena, &rc) == sound && rc == 0, "every name once, by priority");

  dovrik_test_write_file(home + "/key.pem", "SECRET");
  // The explicit length keeps the null byte, at which a plain literal would end.
  dovrik_test_write_file(project + "binary.md", std::string_view("\0\1", 2));
  const bool made = symlink((home + "/key.pem").c_str(), (project + "key.md").c_str()) == 0 &&
                    mkfifo((project + "pipe.md").c_str(), 0600) == 0;
  dovrik_test_ok(made && listed(arena, &rc) == sound && rc == -1,
                 "credentials, pipes and binary files are skipped, and the result says so");

  // 70 names more than the three above make 73, beyond the 64 that fit.
  for (int i = 100; i < 170; i++)
    dovrik_test_write_file(user + "n" + std::to_string(i) + ".md", "x");
  dovrik_agent_t* agents;
  size_t count;
  dovrik_test_ok(dovrik_agent_list(nullptr, arena, &agents, &count) == -1 &&
                     count == DOVRIK_AGENTS_MAX && listed(arena, &rc).find("n169") == sound.npos,
                 "the list ends at 64");
  dovrik_test_ok(dovrik_agent_load("n169", ".", arena, &agent) == 0, "the others still run");
  return dovrik_test_done();
}
