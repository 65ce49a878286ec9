/*
 * Puts the handler between a test server and an application played by a lambda on a loopback
 * socket. For each case the application reads the request, answers with fixed output, and the
 * reply must begin and end as the table says. The request seen in the last case is then searched
 * for the parameters it should carry.
 */
#include "httpd/httpd_fcgi.h"

#include <iterator>

#include "httpd/fcgi_records.h"
#include "httpd/httpd_testing.h"
#include "selftest/tap.h"

using namespace std::literals;

namespace {

constexpr char request[] =
    "POST /a.php?q=1 HTTP/1.1\r\nHost: h\r\nProxy: evil\r\nContent-Length: 4\r\n\r\nform";

constexpr struct {
  const char *what, *output;
  bool ends;
  const char *status, *end;
} cases[] = {
    {"a page", "Status: 201 Made\r\nX: y\r\n\r\nb", true, "201", "1\r\nb\r\n0\r\n\r\n"},
    {"the first empty line ends the head", "X: y\n\n\r\n\r\n", true, "200", "1\r\n\n\r\n0\r\n\r\n"},
    {"a body that breaks off does not look whole", "X: y\r\n\r\nb", false, "200", "1\r\nb\r\n"},
    {"no head", "X: y\r\n", true, "502", ""},
};

// Reads up to the empty record that ends a request's input.
std::string read_request(int fd) {
  std::string request;
  // The empty input record: version 1, type 5, request 1, length 0. The suffix s keeps the zeros,
  // where a C string would end at the first.
  for (char byte; !request.ends_with("\1\5\0\1\0\0\0\0"s) && recv(fd, &byte, 1, 0) == 1;)
    request += byte;
  return request;
}

}  // namespace

int test_httpd_fcgi() {
  dovrik_test_plan(std::size(cases) + 1);
  dovrik_httpd_config_t config;
  dovrik_httpd_config_default(&config);
  // With the default of 0 the connection would carry one request and the streamed body would go
  // without chunks, which the expected ends contain.
  config.keepalive_timeout_ms = 120000;
  std::string seen;
  for (const auto& c : cases) {
    const dovrik_loopback_t application([&](int fd) {
      seen = read_request(fd);
      std::string records;
      // One record for each byte makes the reader join lines across records and gives each body
      // byte its own chunk.
      for (const char& byte : std::string_view(c.output))
        dovrik_fcgi_write_record(&records, DOVRIK_FCGI_STDOUT, {&byte, 1});
      if (c.ends) dovrik_fcgi_write_record(&records, DOVRIK_FCGI_END_REQUEST, std::string(8, '\0'));
      dovrik_loopback_send(fd, records);
    });
    const std::string address = ":" + std::to_string(application.port());
    dovrik_fcgi_backend_t backend = {address.c_str(), "/www", 0, 0};
    const dovrik_test_httpd_t server(&config, dovrik_httpd_fastcgi_handler, &backend);
    const std::string reply = server.ask(request);
    const bool good = reply.starts_with("HTTP/1.1 "s + c.status) && reply.ends_with(c.end);
    if (!good) printf("# %s\n", reply.c_str());
    dovrik_test_ok(good, c.what);
  }
  const auto has = [&](const char* part) { return seen.find(part) != seen.npos; };
  // The parameters hold a name directly followed by its value, hence QUERY_STRINGq=1.
  dovrik_test_ok(has("SCRIPT_FILENAME/www/a.php") && has("QUERY_STRINGq=1") && has("SERVER_PORT") &&
                     has("form") && !has("evil"),
                 "the application learns of the request, but of no proxy");
  return dovrik_test_done();
}
