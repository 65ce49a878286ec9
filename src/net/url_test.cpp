/*
 * Checks the URL parser with a table of accepted and rejected URLs, one test per row. The rows
 * cover defaults, IPv6 literals, and the limits of host, port and path.
 */
#include "net/url.h"

#include <cstring>
#include <string>

#include "selftest/tap.h"

int test_url() {
  // 300 characters exceed the 255 that fit in the host field beside its terminator.
  const std::string long_host = "http://" + std::string(300, 'h') + "/";
  // With its slash this path has 1024 characters, one too many for the terminator; the next one
  // has 1023 and just fits.
  const std::string long_path = "http://h/" + std::string(1023, 'p');
  const std::string longest_path = "/" + std::string(1022, 'p');
  const std::string fitting = "http://h" + longest_path;
  // The defaults let a rejected URL's row give just the URL and the code.
  const struct {
    const char* url;
    int rc;
    const char* host = "";
    uint16_t port = 0;
    const char* path = "";
    int use_tls = 0;
  } cases[] = {
      {"http://example.org", 0, "example.org", 80, "/"},
      {"https://example.org/", 0, "example.org", 443, "/", 1},
      {"https://localhost:8443/v1/chat?stream=true#x", 0, "localhost", 8443,
       "/v1/chat?stream=true#x", 1},
      {"https://example.org?key=1", 0, "example.org", 443, "/?key=1", 1},
      {"http://127.0.0.1:8080/health:1/a@b", 0, "127.0.0.1", 8080, "/health:1/a@b"},
      {"http://[::1]:65535/health", 0, "::1", 65535, "/health"},
      {"https://[2001:db8::1]", 0, "2001:db8::1", 443, "/", 1},
      {fitting.c_str(), 0, "h", 80, longest_path.c_str()},
      {"HTTP://h/", DOVRIK_ERR_URL_SCHEME},
      {"//h/", DOVRIK_ERR_URL_SCHEME},
      {"ftp://h/", DOVRIK_ERR_URL_SCHEME},
      {"http:///path", DOVRIK_ERR_URL_HOST},
      {"http://:80/", DOVRIK_ERR_URL_HOST},
      {"http://[::1/", DOVRIK_ERR_URL_HOST},
      {"http://[]:80/", DOVRIK_ERR_URL_HOST},
      {"http://[::1]x/", DOVRIK_ERR_URL_HOST},
      {long_host.c_str(), DOVRIK_ERR_URL_HOST},
      {"http://h:0/", DOVRIK_ERR_URL_PORT},
      {"http://h:65536/", DOVRIK_ERR_URL_PORT},
      {"http://h:-1/", DOVRIK_ERR_URL_PORT},
      {"http://h:80abc/", DOVRIK_ERR_URL_PORT},
      {"http://[::1]:/", DOVRIK_ERR_URL_PORT},
      {long_path.c_str(), DOVRIK_ERR_URL_PATH},
      {"http://user:secret@h/", DOVRIK_ERR_URL_USERINFO},
      {"http://user@h", DOVRIK_ERR_URL_USERINFO},
      {nullptr, DOVRIK_ERR_URL_ARG},
  };
  // The plan follows the table, so a new row needs no other change.
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    dovrik_url_t url;
    const int rc = dovrik_url_parse(c.url, &url);
    dovrik_test_ok(
        rc == c.rc && (rc != 0 || (strcmp(url.host, c.host) == 0 && url.port == c.port &&
                                   strcmp(url.path, c.path) == 0 && url.use_tls == c.use_tls)),
        std::string(c.url ? c.url : "NULL").substr(0, 60).c_str());
  }
  return dovrik_test_done();
}
