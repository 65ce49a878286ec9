// api/api_retry.h — whether a failed request is worth another attempt, and when.
//
// A loop over attempts calls decide and apply after each of them.
#pragma once

enum dovrik_api_action_t : int {
  DOVRIK_API_DONE = 0,
  DOVRIK_API_AGAIN = 1,
  DOVRIK_API_FAIL = 2,
};

struct dovrik_api_retry_decision_t {
  int action;
  int delay_ms;   // AGAIN: wait so long
  int code;       // FAIL: the result of the request
  int show_body;  // FAIL: 1 to report the server's answer to the user
};

struct dovrik_api_retry_result_t {
  int action;
  int code;
};

// Judges attempt number `attempt` (from 0): `rc` is the result of the HTTP client, `status`,
// `retry_after_secs` and `body` the server's answer (0, 0 and "" without one).
// *auth_retries_left starts at 1 for each request. A retry is announced on standard error.
void dovrik_api_retry_decide(int rc, int status, int retry_after_secs, const char* body,
                             int attempt, int cancelled, int* auth_retries_left,
                             dovrik_api_retry_decision_t* out);

// Waits before a retry, or reports a failure.
dovrik_api_retry_result_t dovrik_api_retry_apply(const dovrik_api_retry_decision_t* decision,
                                                 int status, const char* body,
                                                 const char* request_body);

// The delay after an attempt: base + attempt * step when linear, else base doubled each time; at
// most `cap_ms`, then moved by up to a tenth either way with `jitter`.
int dovrik_api_backoff_ms(int attempt, int base_ms, int cap_ms, int jitter, int linear,
                          int step_ms);

// Sleeps while serving the terminal; an interrupt ends it.
void dovrik_api_sleep_ms(int ms);

// Lets tests take the place of the sleeps; NULL sleeps again.
void dovrik_api_set_sleep(void (*sleep)(int ms));

void dovrik_api_retry_notice(int attempt, int max, int delay_ms, int status, int rc);
