/*
 * Translates the numeric codes of the agent loop, the API client and the network layers into text
 * for the user, by way of one constant table and a search through it.
 */
#include "agent/turn_error.h"

#include "agent/harness.h"
#include "api/api.h"
#include "net/http.h"
#include "net/tls.h"

namespace {

// Each row pairs a code with its text. The search takes the first match, so a code must not appear
// twice, or the later row would never be seen. Two codes may share a text, as the two for an
// interruption do, since the transport and the API client each have their own.
constexpr struct {
  int code;
  const char* text;
} errors[] = {
    {DOVRIK_ERR_TLS_HANDSHAKE, "TLS handshake failed (check server SSL config)"},
    {DOVRIK_ERR_TLS_VERIFY,
     "The TLS connection failed (mostly an untrusted certificate, or a server without TLS)"},
    {DOVRIK_ERR_TLS_IO, "TLS I/O error"},
    {DOVRIK_ERR_HTTP_CONNECT, "Cannot connect to API server (check host/port/firewall)"},
    {DOVRIK_ERR_HTTP_DNS, "Cannot resolve hostname (DNS)"},
    {DOVRIK_ERR_HTTP_CONNECT_TIMEOUT, "TCP connect timeout (server did not respond)"},
    {DOVRIK_ERR_HTTP_TRUNCATED, "Connection closed mid-response"},
    {DOVRIK_ERR_HTTP_TOO_LARGE, "Response too large"},
    {DOVRIK_ERR_HTTP_TIMEOUT, "Response idle timeout (server stalled mid-send)"},
    {DOVRIK_ERR_HTTP_INTERRUPTED, "User interrupted"},
    {DOVRIK_ERR_API_INTERRUPTED, "User interrupted"},
    {DOVRIK_ERR_HTTP_EMPTY, "Empty response from server"},
    {DOVRIK_ERR_HTTP_WRITE_TIMEOUT, "Request send timeout (server stalled during upload)"},
    {DOVRIK_ERR_API_REQUEST, "API request failed (the server refused it, or the address is wrong)"},
    {DOVRIK_ERR_API_PARSE, "API response parsing failed"},
    {DOVRIK_ERR_API_AUTH, "Authentication failed (check API key — dovrik setup)"},
    {DOVRIK_ERR_API_RATELIMIT, "Rate limited (retry shortly)"},
    {DOVRIK_ERR_API_SERVER, "API server error (5xx)"},
    {DOVRIK_ERR_API_CONNECT, "Cannot connect to API server (check network/--api-base/firewall)"},
    {DOVRIK_ERR_API_CONTEXT_OVERFLOW, "Context window exceeded (auto-compaction failed)"},
    {DOVRIK_ERR_API_AUTH_EXPIRED, "API token expired"},
    {DOVRIK_ERR_API_QUOTA_EXHAUSTED, "Quota exhausted"},
    {DOVRIK_ERR_API_MODEL_UNAVAIL, "Model not found or not supported (check --model or /models)"},
    {DOVRIK_ERR_API_INVALID_REQUEST, "API rejected the request (schema violation)"},
    {DOVRIK_ERR_API_TIMEOUT, "Network timeout while awaiting response (no server reply)"},
    {DOVRIK_ERR_API_MULTIPART,
     "Multipart content rejected (mutual exclusion, role gate, or unsupported part shape)"},
    {DOVRIK_ERR_API_MODALITY,
     "Model does not support this input modality (set DOVRIK_VISION / DOVRIK_PDF / "
     "DOVRIK_AUDIO_INPUT=on to force, or pick a capable model)"},
    {DOVRIK_ERR_API_BODY_TOO_LARGE,
     "Request body exceeds the 32 MiB cap (typical cause: oversized base64 image)"},
    {DOVRIK_ERR_API_FILTERED, "The provider's content filter stopped the question or the answer"},
    {DOVRIK_ERR_HARNESS_ROUNDS, "Tool round limit exceeded (--max-rounds)"},
    {DOVRIK_ERR_HARNESS_ABORTED, "User callback requested abort"},
    {DOVRIK_ERR_HARNESS_REPEATED, "Same tool repeated — aborted (suspected infinite loop)"},
};

}  // namespace

// Walks the table from the top; it is short, and needs no order. The texts are string literals, so
// they stay valid for the whole run and the caller must not free them.
const char* dovrik_agent_strerror(int code) {
  for (const auto& error : errors)
    if (error.code == code) return error.text;
  // Callers need a text of their own for this case: DOVRIK_ERR_CONTEXT_NOMEM, for one, which
  // dovrik_turn_ask can return, has no row.
  return nullptr;
}
