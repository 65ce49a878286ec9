#include "cli/serve_files.h"

#include <sys/stat.h>

#include <climits>
#include <iterator>

#include "httpd/httpd_testing.h"
#include "selftest/tap.h"

namespace {

// The file is larger than all that sockets hold.
void stalled_downloads(char* root) {
  constexpr size_t size = 32 << 20;
  dovrik_test_write_file("www/huge", "");
  if (truncate("www/huge", size) != 0) return;
  dovrik_httpd_config_t config;
  dovrik_httpd_config_default(&config);
  config.threads = 1;
  const dovrik_test_httpd_t server(&config, dovrik_cli_serve_static_handler, root);
  dovrik_test_client_t stalled(server.port(), "GET /huge HTTP/1.0\r\n\r\n");
  dovrik_test_ok(
      stalled.gets("\r\n\r\n") && server.ask("GET /in HTTP/1.0\r\n\r\n").ends_with("index"),
      "a download that stands still holds no thread");
  const std::string& reply = stalled.until();
  dovrik_test_ok(reply.size() == reply.find("\r\n\r\n") + 4 + size, "and goes on where it stood");
}

}  // namespace

int test_serve_files() {
  char here[PATH_MAX];
  const std::string large(300000, 'x');
  dovrik_test_write_file("www/sub/index.html", "index");
  dovrik_test_write_file("www/large", large);
  dovrik_test_write_file("www-private/secret", "secret");
  if (!realpath("www", here) || symlink("../www-private", "www/out") != 0 ||
      symlink("sub/index.html", "www/in") != 0 || mkfifo("www/pipe", 0600) != 0)
    return 1;
  const struct {
    std::string root, line, status, end = "";
  } cases[] = {
      {here, "GET /sub", "200", "index"},
      {here, "GET /in", "200", "index"},
      {here, "GET /large", "200", large},
      {here, "GET /out/secret", "403"},
      {here, "GET /out/none", "403"},
      {here, "GET /out/secret/x", "403"},
      {here, "GET /in/x", "404"},
      {here, "GET /pipe", "404"},
      {here, "GET /", "404"},
      {here, "DELETE /large", "405"},
      {"/", "GET " + std::string(here) + "/in", "200", "index"},
  };
  dovrik_test_plan(std::size(cases) + 2);
  for (auto c : cases) {
    const std::string reply =
        dovrik_test_httpd_t(nullptr, dovrik_cli_serve_static_handler, c.root.data())
            .ask(c.line + " HTTP/1.0\r\n\r\n");
    dovrik_test_ok(reply.starts_with("HTTP/1.1 " + c.status) && reply.ends_with(c.end),
                   c.line.c_str());
  }
  stalled_downloads(here);
  return dovrik_test_done();
}
