/*
 * Runs tables of tool calls against a small loopback HTTP server and checks their output and the
 * files they leave. `serve` picks its answer by path, and the tables pair those paths with an
 * expected outcome. Order matters: `closed` runs while local addresses are still refused, the
 * other tables after they are allowed. Cases share one project directory, permission table and
 * HTTP cache, so some build on what earlier ones stored, saved or approved.
 */
#include <memory>

#include "base/io_interrupt.h"
#include "net/http_cache.h"
#include "net/loopback.h"
#include "net/netpolicy.h"
#include "packs/pack_testing.h"
#include "packs/web/web_connect.h"

namespace {

int interrupt_flag;

void reply(int fd, const std::string& head, const std::string& body = "") {
  dovrik_loopback_send(fd, "HTTP/1.1 " + head + "\r\nContent-Length: " +
                               std::to_string(body.size()) + "\r\n\r\n" + body);
}

void serve(int fd) {
  const std::string request = dovrik_loopback_request(fd);
  // The path stands between the first two spaces: "GET /a HTTP/1.1" gives start 4 and "/a". An
  // empty request has no space, npos + 1 wraps to 0, and the empty path gets the 404 below.
  const size_t start = request.find(' ') + 1;
  const std::string path = request.substr(start, request.find(' ', start) - start);
  const auto has = [&](const char* text) { return request.find(text) != request.npos; };
  // Dropping the four characters of "/to/" leaves the Location: /to///localhost:1/ redirects to
  // //localhost:1/, a host without a scheme.
  if (path.starts_with("/to/")) return reply(fd, "302 Found\r\nLocation: " + path.substr(4));
  // First of two relative hops: ?p replaces only the query, then ../x leads from /a/b?p to
  // /a/../x. The client has to send those dots unresolved, since a plain /x gets the 404.
  if (path == "/a/b?q") return reply(fd, "307 Again\r\nLocation: ?p");
  if (path == "/a/b?p") return reply(fd, "301 Moved\r\nLocation: ../x");
  if (path == "/loop") return reply(fd, "302 Found\r\nLocation: /loop");
  if (path == "/echo" || path == "/a/../x") return reply(fd, "200 OK", request);
  if (path == "/html") return reply(fd, "200 OK\r\nContent-Type: text/html", "<p>a&amp;<b>é</b>");
  // Byte 0x80 is the euro sign in windows-1252 but a control character in ISO-8859-1. The case
  // wants "€é", so the label must be read as windows-1252.
  if (path == "/latin")
    return reply(fd, "200 OK\r\nContent-Type: text/html; charset=ISO-8859-1", "<i>\x80\xE9");
  if (path == "/packed") return reply(fd, "200 OK\r\nContent-Encoding: gzip", "\x1f\x8b");
  if (path == "/fault") return reply(fd, "422 No\r\nContent-Type: text/html", "<p>no &lt;id>");
  if (path == "/nul") return reply(fd, "200 OK", std::string("ab\0\xFF", 4));
  if (path == "/tag" && has("If-None-Match: v1")) return reply(fd, "304 Same");
  // A Range request gets a different body, so a part wrongly put in the cache would show up in the
  // later cases that expect "whole".
  if (path == "/tag") return reply(fd, "200 OK\r\nETag: v1", has("Range") ? "part" : "whole");
  if (path == "/203") return reply(fd, "203 Copy\r\nETag: v1", "copy");
  // The head never ends, yet a byte arrives every 80 ms for about 2.4 s. A 1000 ms timeout that
  // measured only silence would not fire, so the head needs a bound on its total time.
  if (path == "/drip") {
    dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nX: ");
    for (int i = 0; i < 30; i++) {
      usleep(80'000);
      dovrik_loopback_send(fd, "x");
    }
    return;
  }
  if (path != "/short" && path != "/slow" && path != "/endless") return reply(fd, "404 No");
  // Promises 16 bytes and sends one. /short stops there; /slow adds 15 at 80 ms each, about 1200
  // ms, which outlasts its 1000 ms timeout without ever being silent that long.
  dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 16\r\n\r\nx");
  for (int i = 0; i < 15 && path == "/slow"; i++) {
    usleep(80'000);
    dovrik_loopback_send(fd, "x");
  }
  if (path != "/endless") return;
  // Raised only after the head and one body byte are sent, so the interrupt meets a download that
  // is still 15 bytes short.
  dovrik_flag_set(&interrupt_flag, 1);
  dovrik_loopback_linger(fd);
}

// In arguments "@" stands for the server.
constexpr dovrik_pack_case_t closed[] = {
    {"loopback", "", "web_fetch", R"({"url":"@/html"})", "!refused to connect to private"},
    {"also for a download", "", "web_save", R"({"url":"@/html","save_to_path":"f"})",
     "!refused to connect to private", R"sh([ -z "$(ls -A)" ])sh"},
    {"and its dry run", "", "web_save", R"({"url":"@/","save_to_path":"f","dry_run":true})",
     "!refused to connect to private"},
    {"an unknown name is no private one", "", "web_fetch", R"({"url":"http://a..b/"})",
     "!the name does not resolve"},
    {"another scheme", "", "web_fetch", R"({"url":"ftp://a/"})", "!invalid URL (must be http://"},
    {"credentials", "", "web_fetch", R"({"url":"http://u:p\u0040a/"})",
     "!invalid URL (credentials"},
    {"a NUL in the URL", "", "web_fetch", R"({"url":"@/\u0000x"})", "!invalid URL (blanks"},
};

// The /tag cases must keep their order: those that must not store come first, then a plain GET
// stores, the next is confirmed by a 304 and still shows "whole", and the bypass gets a 200 again.
// /html reduces to "a& é ", 6 bytes because é takes two; a cap of 4 would split the é, so 3 bytes
// are kept.
constexpr dovrik_pack_case_t fetches[] = {
    {"HTML is reduced", "", "web_fetch", R"({"url":"@/html"})", "a& é "},
    {"a cut lies between characters", "", "web_fetch",
     R"({"url":"@/html","max_bytes":4,"format":"json"})",
     R"("truncated":true,"cache":"miss","body":"a& "})"},
    {"and is marked in a text", "", "web_fetch", R"({"url":"@/html","max_bytes":4})",
     "a& \n[dovrik-truncated: kind=output captured=3 total=6"},
    {"a text that ends at a NUL", "", "web_fetch", R"({"url":"@/nul"})", "use web_save"},
    {"binary as JSON", "", "web_fetch", R"({"url":"@/nul","format":"json"})", R"("body_bytes":4})"},
    {"headers and body go out", "", "web_fetch",
     R"({"url":"@/echo","method":"PUT","body":"{}","headers":{"host":"x","accept":"a/b","Transfer-Encoding":"chunked"}})",
     "web_fetch\r\naccept: a/b\r\nContent-Type: application/json\r\nContent-Length: 2\r\n"},
    {"no header is smuggled", "", "web_fetch", R"({"url":"@/echo","headers":{"a":"b\r\nc: d"}})",
     "!header-injection"},
    {"nor a second Host", "", "web_fetch", R"({"url":"@/echo","headers":{"Host ":"b"}})",
     "!a blank"},
    {"no redirect is followed, but told", "", "web_fetch", R"({"url":"@/a/b?q"})",
     "!/a/b?q, which leads to http://127.0.0.1:"},
    {"so is the reason of a refusal", "", "web_fetch", R"({"url":"@/fault"})", "!/fault: no <id>"},
    {"a page in an old character set", "", "web_fetch", R"({"url":"@/latin"})", "€é"},
    {"a packed body is no text", "", "web_fetch", R"({"url":"@/packed"})", "!packed (gzip)"},
    {"a closed port, in words", "", "web_fetch", R"({"url":"http://127.0.0.1:1/"})",
     "!Connection refused"},
    {"HEAD is not cached", "", "web_fetch", R"({"url":"@/tag","method":"HEAD","cache_info":true})",
     "-cache"},
    {"nor a GET with headers", "", "web_fetch",
     R"({"url":"@/tag","headers":{"Range":"x"},"cache_info":true})", "-cache"},
    {"nor another status than 200", "", "web_fetch", R"({"url":"@/203","cache_info":true})",
     "-stored"},
    {"a plain GET is", "", "web_fetch", R"({"url":"@/tag","cache_info":true})", "stored]\nwhole"},
    {"and comes back", "", "web_fetch", R"({"url":"@/tag","cache_info":true})",
     "modified)]\nwhole"},
    {"unless it is bypassed", "", "web_fetch", R"({"url":"@/tag","no_cache":true,"format":"json"})",
     R"("status":200)"},
};

// Requires f to be the only name in the directory as well as unchanged, so a leftover partial file
// fails the case too.
constexpr const char* untouched = R"sh(is f old && [ "$(ls -A)" = f ])sh";
constexpr dovrik_pack_case_t saves[] = {
    {"a dry run", "printf old > f; chmod 700 f", "web_save",
     R"({"url":"http://[::1]:1","save_to_path":"f","dry_run":true})",
     "would GET http://[::1]:1/ → /", untouched},
    {"an error status", "", "web_save", R"({"url":"@/no","save_to_path":"f"})", "!HTTP 404",
     untouched},
    {"a body that ends early", "", "web_save", R"({"url":"@/short","save_to_path":"f"})",
     "!ended early", untouched},
    {"one over the cap", "", "web_save", R"({"url":"@/nul","save_to_path":"f","max_bytes":3})",
     "!max_bytes_exceeded cap=3 captured=3 content_length=4", untouched},
    {"a circle", "", "web_save", R"({"url":"@/loop","save_to_path":"f"})", "!too many redirects",
     untouched},
    {"a redirect to another scheme", "", "web_save",
     R"({"url":"@/to/file:///etc/passwd","save_to_path":"f"})", "!invalid redirect Location",
     untouched},
    {"a redirect to a denied host", "", "web_save",
     R"({"url":"@/to///localhost:1/","save_to_path":"f"})", "!do not let a redirect", untouched},
    {"exactly the cap; the mode stays", "", "web_save",
     R"({"url":"@/nul","save_to_path":"f","max_bytes":4})", R"(/f","status":200,"size":4})",
     R"(is f 'ab\0\377' && [ -x f ])"},
    {"a rule for one host opens no other", "", "web_save",
     R"({"url":"@/to///other.test/","save_to_path":"f3"})", "!which nobody has approved",
     "[ ! -e f3 ]", DOVRIK_PERMISSION_MODE_ASK},
    {"but the same host's redirects", "", "web_save", R"({"url":"@/a/b?q","save_to_path":"f2"})",
     R"("redirects":2)", "rm f2", DOVRIK_PERMISSION_MODE_ASK},
    {"relative redirects", "", "web_save", R"({"url":"@/a/b?q","save_to_path":"g"})",
     R"("redirects":2)", "grep -q '^GET /a/../x' g && [ ! -x g ]"},
    {"the timeout bounds silence only", "", "web_save",
     R"({"url":"@/slow","save_to_path":"g","timeout_ms":1000})", R"("size":16)"},
    {"but not for the head", "", "web_save",
     R"({"url":"@/drip","save_to_path":"h","timeout_ms":1000})", "!timed out", "[ ! -e h ]"},
    {"no secret is overwritten", "mkdir -p ~/.ssh; ln -s ~/.ssh/id_rsa key", "web_save",
     R"({"url":"@/nul","save_to_path":"key"})", "!permission denied", "[ ! -e key ]"},
    {"nor a pipe", "mkfifo pipe", "web_save", R"({"url":"@/nul","save_to_path":"pipe"})",
     "!not a regular file", "[ -p pipe ]"},
};

void run(dovrik_pack_project_t& project, uint16_t port, std::span<const dovrik_pack_case_t> cases) {
  for (dovrik_pack_case_t c : cases) {
    std::string arguments = c.arguments;
    if (const size_t at = arguments.find('@'); at != arguments.npos)
      arguments.replace(at, 1, "http://127.0.0.1:" + std::to_string(port));
    c.arguments = arguments.c_str();
    project.run({&c, 1});
  }
}

void check_policy(dovrik_pack_project_t& project) {
  // The reason is checked too, because a call to a.test could also fail for an unrelated cause.
  const auto refuses = [&](const char* tool, const char* arguments, const char* reason) {
    const std::string got = project.call(tool, arguments);
    return got.starts_with('!') && got.find(reason) != got.npos;
  };
  const auto all_refuse = [&](const char* reason) {
    return refuses("web_fetch", R"({"url":"http://a.test/"})", reason) &&
           refuses("web_save", R"({"url":"http://a.test/","save_to_path":"f"})", reason) &&
           refuses("web_search", R"({"query":"q","provider":"ddg"})", reason);
  };
  dovrik_web_set_policy(1, nullptr, 0);
  dovrik_test_ok(all_refuse("network access is disabled"), "the network can be switched off");
  dovrik_web_set_policy(0, "*.example.org", 0);
  dovrik_test_ok(all_refuse("not in allowlist"), "the allowlist holds");
  // The policy outlasts this function; left in place, the allowlist would refuse the later
  // loopback calls.
  dovrik_web_set_policy(0, nullptr, 0);
}

void check_approvals(dovrik_pack_project_t& project) {
  const auto decide = [&](const char* tool, const char* arguments) {
    return project.decide(tool, arguments, DOVRIK_PERMISSION_MODE_ASK);
  };
  // The URL is remembered for both tools, yet only the plain fetch may use it: a DELETE and a save
  // still have to ask.
  for (const char* tool : {"web_fetch", "web_save"})
    dovrik_tools_remember_approval(&project.ctx, tool, "http://a.test/", false);
  dovrik_test_ok(decide("web_fetch", R"({"url":"http://a.test/"})") == 0 &&
                     decide("web_fetch", R"({"url":"http://a.test/","method":"DELETE"})") == ASK &&
                     decide("web_save", R"({"url":"http://a.test/","save_to_path":"z"})") == ASK,
                 "an approved URL covers neither other methods nor a destination");
  // The form that the program itself recommends.
  dovrik_tools_perm_rule_add(project.ctx.perm.session_rules, "web_save", "web:127.0.0.1",
                             DOVRIK_PERM_DECISION_ALLOW);
  dovrik_tools_perm_rule_add(project.ctx.perm.session_rules, "write_file", "*",
                             DOVRIK_PERM_DECISION_ALLOW);
  dovrik_test_ok(
      project.decide("web_search", R"({"query":"q"})", DOVRIK_PERMISSION_MODE_PLAN) == 0 &&
          decide("web_search", R"({"query":"q"})") == 0,
      "a search needs no approval");
}

}  // namespace

int test_web_pack() {
  dovrik_pack_project_t project;
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  project.ctx.perm.session_rules = rules.get();
  // The saves case with a redirect to a denied host builds on this rule, although that case calls
  // web_save.
  dovrik_tools_perm_rule_add(rules.get(), "web_fetch", "web:localhost", DOVRIK_PERM_DECISION_DENY);
  const dovrik_loopback_t server(serve);
  // Each table case counts as one test; the 6 are two in check_policy, two in check_approvals and
  // two here.
  dovrik_test_plan(std::size(closed) + std::size(fetches) + std::size(saves) + 6);
  run(project, server.port(), closed);
  // Must be checked before the later tables, which do connect. Zero shows that the refusal comes
  // before any connection.
  dovrik_test_ok(server.accepted() == 0, "a private address gets no connection");
  check_policy(project);
  check_approvals(project);

  dovrik_netpolicy_set_allow_local(true);
  dovrik_http_cache_global_init(4, 4096);
  run(project, server.port(), fetches);
  run(project, server.port(), saves);
  const dovrik_interrupt_scope_t scope(&interrupt_flag);
  const std::string got =
      project.call("web_save", R"({"save_to_path":"h","url":"http://127.0.0.1:)" +
                                   std::to_string(server.port()) + "/endless\"}");
  dovrik_flag_set(&interrupt_flag, 0);
  // Files from `saves` are still here, so only h itself and names containing dovrik_ are looked
  // for. grep fails when it finds neither, and ! turns that into success.
  dovrik_test_ok(
      got.find("interrupted") != got.npos && project.shell("! ls -A | grep -E '^h$|dovrik_'"),
      "an interrupted download leaves nothing");
  dovrik_http_cache_global_cleanup();
  dovrik_netpolicy_set_allow_local(false);
  return dovrik_test_done();
}
