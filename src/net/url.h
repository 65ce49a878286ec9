// net/url.h — splits an absolute http:// or https:// URL into what a connection needs.
#pragma once

#include <cstdint>

constexpr int DOVRIK_ERR_URL_SCHEME = -1103;    // not "http://" or "https://", lower case
constexpr int DOVRIK_ERR_URL_HOST = -1104;      // empty, over-long or malformed
constexpr int DOVRIK_ERR_URL_PORT = -1105;      // not a number from 1 to 65535
constexpr int DOVRIK_ERR_URL_PATH = -1106;      // 1024 bytes or more
constexpr int DOVRIK_ERR_URL_USERINFO = -1107;  // credentials before the host
constexpr int DOVRIK_ERR_URL_ARG = -1108;       // NULL argument

struct dovrik_url_t {
  char host[256];   // an IPv6 literal without its brackets
  char path[1024];  // "/" when absent; query and fragment as they stand in the URL
  uint16_t port;    // 443 or 80 unless given
  int use_tls;      // 1 for https
};

// Returns 0 or one of the codes above; after a failure *out holds nothing to rely on.
int dovrik_url_parse(const char* url, dovrik_url_t* out);
