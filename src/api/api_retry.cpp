/*
 * Turns the outcome of one HTTP attempt into done, again or fail, and then carries that out. A
 * cancelled request fails before anything else is looked at; after that the client's result code
 * decides, HTTP statuses go to after_status, and unexplained breaks go to after_failure. A retry
 * raises the shared count `waiting` and is announced when it is decided, while the sleep and the
 * lowering of the count happen in dovrik_api_retry_apply. So a decision to try again must be
 * applied exactly once, or the count drifts and later delays come out wrong.
 */
#include "api/api_retry.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>

#include "api/api_error.h"
#include "base/io_interrupt.h"
#include "base/random.h"
#include "net/http.h"
#include "net/tls.h"
#include "platform/ui_hooks.h"
#include "term/output.h"

namespace {

constexpr int limit_retries = 5;
constexpr int server_retries = 3;
constexpr int auth_delay_ms = 500;
constexpr int generation_delay_ms = 500;
constexpr int max_server_delay_secs = 60;
constexpr int sleep_slice_ms = 100;

void (*sleep_in_place)(int ms) = nullptr;

std::atomic<int> waiting;  // requests that will be sent again

using decision_t = dovrik_api_retry_decision_t;

decision_t fail(int code, bool show_body = false) {
  return {DOVRIK_API_FAIL, 0, code, show_body};
}

// Commits the caller to a retry: `waiting` stays raised until dovrik_api_retry_apply has slept.
// `max` is only shown in the notice, so callers check their limit before they come here.
decision_t again(int attempt, int max, int delay_ms, int status, int rc) {
  waiting++;
  dovrik_api_retry_notice(attempt, max, delay_ms, status, rc);
  return {DOVRIK_API_AGAIN, delay_ms, 0, 0};
}

// A failing server, or a connection that broke.
decision_t after_failure(int attempt, int status, int rc) {
  // Attempts count from 0: 0, 1 and 2 are repeated after about 3000, 4000 and 5000 ms, and the
  // fourth request is the last.
  if (attempt >= server_retries) {
    if (status == 408) return fail(DOVRIK_ERR_API_TIMEOUT, true);
    // The code alone reads as if the server had answered with an error.
    if (status <= 0)
      dovrik_out_printf(stderr, "[api] The connection broke before a whole answer came (rc %d).\n",
                        rc);
    return fail(DOVRIK_ERR_API_SERVER, status > 0);
  }
  return again(attempt, server_retries, dovrik_api_backoff_ms(attempt, 3000, 8000, 1, 1, 1000),
               status, rc);
}

decision_t after_status(int status, int retry_after_secs, const char* body, int attempt,
                        int* auth_retries_left) {
  // The words come before the status: a quota that is used up is a 429 too, and no wait helps.
  const int code = dovrik_api_classify_error(status, body);
  switch (code) {
    case DOVRIK_ERR_API_CONTEXT_OVERFLOW:
    case DOVRIK_ERR_API_MODALITY:
      return fail(code);
    case DOVRIK_ERR_API_REQUEST:
    case DOVRIK_ERR_API_INVALID_REQUEST:
    case DOVRIK_ERR_API_MODEL_UNAVAIL:
    case DOVRIK_ERR_API_QUOTA_EXHAUSTED:
    case DOVRIK_ERR_API_FILTERED:
      return fail(code, true);
  }
  if (status == 429 || code == DOVRIK_ERR_API_RATELIMIT) {
    // Attempts 0 to 4 are repeated, so a limit that stays costs six requests.
    if (attempt >= limit_retries) return fail(DOVRIK_ERR_API_RATELIMIT);
    // Subagents share a limit. If all came back when the server says, all but one would be refused
    // again, so each lets those go first that wait already.
    const int delay_ms =
        retry_after_secs > 0
            ? std::min(retry_after_secs * (waiting + 1), max_server_delay_secs) * 1000
            : dovrik_api_backoff_ms(attempt, 3000, 32000, 1, 0, 0);
    // The delay was taken before the count goes up, so a request doesn't count itself: with a
    // Retry-After of 1 and two others waiting it is 1 * (2 + 1) * 1000 = 3000 ms. Without the
    // header it is 3000, 6000, 12000 and so on up to 32000, before jitter.
    return again(attempt, limit_retries, delay_ms, status, 0);
  }
  if (status == 408) return after_failure(attempt, status, 0);
  if (status == 401 || status == 403) {
    // This count is separate from `attempt`, so a refused key still gets its retry when other
    // failures came before.
    if (*auth_retries_left <= 0) return fail(code, true);
    --*auth_retries_left;
    return again(attempt, 1, auth_delay_ms, status, 0);
  }
  if (status < 500) {
    if (code != DOVRIK_ERR_API_SERVER) return fail(code);
    // The model wrote what its server can't read. The next time it may do better.
    return attempt == 0 ? again(attempt, 1, generation_delay_ms, status, 0)
                        : fail(DOVRIK_ERR_API_INVALID_REQUEST, true);
  }
  return after_failure(attempt, status, 0);
}

decision_t decide(int rc, int status, int retry_after_secs, const char* body, int attempt,
                  int cancelled, int* auth_retries_left) {
  if (cancelled) return fail(DOVRIK_ERR_API_INTERRUPTED);  // whatever it looks like
  switch (rc) {
    case 0:
      return {DOVRIK_API_DONE, 0, 0, 0};
    case DOVRIK_ERR_HTTP_STATUS:
      return after_status(status, retry_after_secs, body, attempt, auth_retries_left);
    case DOVRIK_ERR_HTTP_INTERRUPTED:
      return fail(DOVRIK_ERR_API_INTERRUPTED);
    case DOVRIK_ERR_HTTP_TIMEOUT:
    case DOVRIK_ERR_HTTP_WRITE_TIMEOUT:
      return fail(DOVRIK_ERR_API_TIMEOUT);
    case DOVRIK_ERR_HTTP_CONNECT:
    case DOVRIK_ERR_HTTP_DNS:
    case DOVRIK_ERR_HTTP_CONNECT_TIMEOUT:
    case DOVRIK_ERR_HTTP_TOO_LARGE:
    case DOVRIK_ERR_TLS_VERIFY:
    case DOVRIK_ERR_STREAM_ABORTED:
      return fail(rc);
    default:
      // The client's own codes are verdicts already.
      if (rc <= DOVRIK_ERR_API_REQUEST && rc >= DOVRIK_ERR_API_FILTERED) return fail(rc);
      return after_failure(attempt, 0, rc);
  }
}

}  // namespace

void dovrik_api_retry_decide(int rc, int status, int retry_after_secs, const char* body,
                             int attempt, int cancelled, int* auth_retries_left,
                             dovrik_api_retry_decision_t* out) {
  *out = decide(rc, status, retry_after_secs, body, attempt, cancelled, auth_retries_left);
}

dovrik_api_retry_result_t dovrik_api_retry_apply(const dovrik_api_retry_decision_t* decision,
                                                 int status, const char* body,
                                                 const char* request_body) {
  if (decision->action == DOVRIK_API_AGAIN) {
    // The count drops after the sleep, so requests that are judged meanwhile still line up behind
    // this one.
    dovrik_api_sleep_ms(decision->delay_ms);
    waiting--;
  }
  if (decision->action != DOVRIK_API_FAIL) return {decision->action, 0};
  if (decision->show_body) dovrik_api_show_error_body(decision->code, status, body, request_body);
  return {DOVRIK_API_FAIL, decision->code};
}

int dovrik_api_backoff_ms(int attempt, int base_ms, int cap_ms, int jitter, int linear,
                          int step_ms) {
  // 64 bits keep the doubling from overflowing before the cap applies; even 3000 << 30 fits.
  const int64_t wanted = linear ? base_ms + int64_t{attempt} * step_ms
                                : int64_t{base_ms} << std::clamp(attempt, 0, 30);
  int64_t delay = std::min<int64_t>(wanted, cap_ms);
  if (jitter && delay >= 10) {
    const int64_t tenth = delay / 10;
    uint32_t random = 0;
    dovrik_random_strong(&random, sizeof random);
    // For a delay of 3000 a tenth is 300, and random % 601 - 300 gives 2700 to 3300. This follows
    // the cap, so 32000 can become 35200.
    delay += random % (2 * tenth + 1) - tenth;
  }
  return static_cast<int>(std::max<int64_t>(delay, 0));
}

void dovrik_api_sleep_ms(int ms) {
  if (sleep_in_place) return sleep_in_place(ms);
  // 250 ms are slept as 100, 100 and 50. The interrupt is checked before each slice, so it waits
  // for one slice at most.
  for (int left = ms; left > 0 && !dovrik_is_interrupted(); left -= sleep_slice_ms) {
    usleep(std::min(left, sleep_slice_ms) * 1000);
    dovrik_platform_ui_poll();
  }
}

void dovrik_api_set_sleep(void (*sleep)(int ms)) {
  sleep_in_place = sleep;
}

void dovrik_api_retry_notice(int attempt, int max, int delay_ms, int status, int rc) {
  char text[96];
  snprintf(text, sizeof text, "[retry %d/%d after %.1fs (%s %d)]\n", attempt + 1, max,
           delay_ms / 1000.0, status > 0 ? "HTTP" : "rc", status > 0 ? status : rc);
  dovrik_platform_notice(text);  // taken back together with the broken reply
}
