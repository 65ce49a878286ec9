// api/api_failure.h — the failures that only the user can cure: an address that is wrong, has moved
// or expects TLS, a missing key, a server out of reach. Each is told on standard error with what to
// do about it.
#pragma once

#include <string>

#include "api/api_exchange.h"

struct dovrik_url_t;

// An address that no request can go to; it may be NULL.
void dovrik_api_failure_report_base(const char* api_base);

// What came of an attempt.
struct dovrik_api_attempt_t {
  const dovrik_api_config_t* config;
  const dovrik_api_exchange_t* exchange;
  const dovrik_url_t& url;  // the base URL
  const char* path;         // what was asked for there
  int rc;
  const dovrik_api_reply_t& reply;
  bool received;  // something of a 2xx body
};

// Both return 0 where they had nothing to report, else the code to give up with.
//
// An answer that shows a wrong address or a missing key. `was_retried`: it refused the key before.
int dovrik_api_failure_report_answer(const dovrik_api_attempt_t& attempt, bool was_retried);
// A connection that broke off because the server expects TLS, which another connection shows.
int dovrik_api_failure_report_tls(const dovrik_api_attempt_t& attempt);

// Why there was no connection; "" when there was one.
std::string dovrik_api_failure_report_unreachable(const dovrik_api_attempt_t& attempt);
