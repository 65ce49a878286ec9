/*
 * Runs gathering and change detection against real files. It writes both configuration files,
 * renders the merged records as one string to compare, and then rewrites and deletes the JSON file
 * to see each change reported a single time. File times are set by hand, so the outcome doesn't
 * depend on the clock.
 */
#include "servers/mcp/mcp_loader.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/arena.h"
#include "config/config_file.h"
#include "servers/mcp/mcp_testing.h"

namespace {

std::string gathered() {
  // The records point into this arena, so all that is needed is copied into the text before it
  // goes.
  const dovrik_arena_scope_t arena;
  std::string text;
  for (const dovrik_mcp_server_config_t& s : dovrik_mcp_loader_gather(arena)) {
    // Gathering drops records with neither command nor url, so one of the two is there.
    text += s.name + std::string("=") + (s.command ?: s.url) + " " + std::to_string(s.timeout_ms);
    for (size_t i = 0; i < s.include_count; i++) text.append(" +").append(s.include[i]);
    for (size_t i = 0; i < s.env_count; i++)
      text.append(" $").append(s.env_names[i]).append("=").append(s.env_values[i]);
    for (size_t i = 0; i < s.header_count; i++)
      text.append(" ").append(s.header_names[i]).append(":").append(s.header_values[i]);
    text += ";";
  }
  return text;
}

void store_at(const std::string& text, long nanoseconds) {
  const std::string path = dovrik_mcp_config_path();
  dovrik_test_write_file(path, text);
  const timespec times[] = {{1, 0}, {1, nanoseconds}};
  utimensat(AT_FDCWD, path.c_str(), times, 0);
}

bool changes_once() {
  // The second call proves that the first one used the change up.
  return dovrik_mcp_loader_mtime_changed() && !dovrik_mcp_loader_mtime_changed();
}

}  // namespace

int test_mcp_loader() {
  dovrik_test_plan(5);
  const dovrik_mcp_test_complaints_t complaints;
  dovrik_mcp_loader_mtime_changed();
  store_at(
      std::string(100000, ' ') +
          R"({"servers":[{"name":"a","command":"old","timeout_ms":7.9,"include":["j",""]},)"
          R"({"command":"nameless"},{"name":"a","url":"","command":"older","env":{"K":"1"}}]})",
      1000);
  dovrik_test_write_file(dovrik_config_path(),
                         "# mcp.server.no = x\n"
                         " mcp.server.w.url = http://w\r\n"
                         "mcp.server.w.header.X-Key = a=b\n"
                         "mcp.server.w.timeout_ms = 99999999999999999999\n"
                         "mcp.server.a = new  \n"
                         "mcp.server.a.timeout_ms = 5s\n"
                         "mcp.server.a.include = p, 'q, r' \"\" s # t\n"
                         "mcp.server.ghost.env.K = v\n");
  // For "a", 7.9 becomes 7 and "5s" leaves it so, while the quoted "q, r" stays one pattern and
  // the empty item vanishes. For "w", the twenty digits end at 600000. "ghost" has only a variable
  // and is dropped.
  dovrik_test_ok(gathered() == "a=new 7 +j +p +q, r +s $K=1;w=http://w 600000 X-Key:a=b;",
                 "lines of the configuration override mcp.json and add to its lists");
  dovrik_test_ok(complaints.has("server 2 is ignored"), "an unusable entry is told");
  store_at("{1", 1000);
  // With the JSON unusable, the order follows the lines, where "w" comes before "a". The gathering
  // must run first, as it causes the complaint.
  dovrik_test_ok(gathered().starts_with("w=") && complaints.has("mcp.json is ignored"),
                 "and so is a file that does not parse");
  // Gathering doesn't touch the stamp, so the file written since the first call still counts as a
  // change.
  const bool made = changes_once();
  store_at("{2", 2000);
  dovrik_test_ok(made && changes_once(), "a change within the same second is noticed, once");
  unlink(dovrik_mcp_config_path().c_str());
  dovrik_test_ok(changes_once(), "so is a deletion");
  return dovrik_test_done();
}
