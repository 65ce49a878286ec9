/*
 * Runs web_search against a loopback server that plays the search service and sends a canned
 * answer. Each row of the table sets at most one environment variable, and holds compares parts of
 * the request sent and of the result. It also looks for the key in the result and in everything
 * written to stderr. Local addresses are allowed only after the first check, which needs them
 * refused.
 */
#include "packs/web/web_search.h"

#include <cstring>
#include <utility>

#include "base/env.h"
#include "net/http.h"
#include "net/loopback.h"
#include "net/netpolicy.h"
#include "selftest/tap.h"

namespace {

// The text that must turn up neither in a result nor in the log, whatever the case is about.
constexpr const char* key = "s3cret";

struct case_t {
  const char* what;
  const char *variable, *value;  // may be NULL
  std::string arguments, answer;
  // An empty part matches anything, even a request that was never sent, so cases refused before
  // connecting leave it empty.
  std::string request, result;  // parts of them; "!" leads an error
  int status = 200;
};

// Plays one case from setting the variable to unsetting it, and is true when nothing leaked and
// all parts match.
bool holds(const case_t& c) {
  std::string request, result;
  if (c.variable) dovrik_env_set(c.variable, c.value);
  // What the client says at its most talkative.
  char* log = nullptr;
  size_t log_size = 0;
  // Sends stderr into memory for the run and keeps the real stream in own.
  FILE* const own = std::exchange(stderr, open_memstream(&log, &log_size));
  {
    // The inner block ends the server before the log is closed and read. request is declared
    // outside it because the server's callback writes there.
    const dovrik_loopback_t server([&](int fd) {
      request = dovrik_loopback_request(fd);
      // The reply gives no length, so the body lasts until the connection closes.
      dovrik_loopback_send(fd, "HTTP/1.1 " + std::to_string(c.status) + " X\r\n\r\n" + c.answer);
    });
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(c.arguments, arena, &args);
    char* text = nullptr;
    const std::string origin = "http://127.0.0.1:" + std::to_string(server.port());
    if (dovrik_web_search_run({args, arena, nullptr, &text}, origin.c_str()) != 0) result = "!";
    // The text is added after failures too, so each path through the run must have set it.
    result += text;
  }
  // Puts the real stderr back, and closes the memory stream. log is complete only after that, and
  // is then ours to free.
  fclose(std::exchange(stderr, own));
  const bool leaks = strstr(log, key) || result.find(key) != result.npos;
  free(log);
  if (c.variable) dovrik_env_unset(c.variable);
  // The last test compares success with success: an error whose words happen to contain the
  // expected part still fails the case.
  return !leaks && request.find(c.request) != request.npos &&
         result.find(c.result) != result.npos &&
         result.starts_with('!') == c.result.starts_with('!');
}

std::string times(size_t count, const char* piece) {
  std::string text;
  while (count--) text += piece;
  return text;
}

}  // namespace

int test_web_search() {
  const std::string query = R"({"query":"a b"})";
  const std::string page =
      R"(<a class="result__a">broken</a><a class="result__a" href="//r/l/?uddg=https%3A%2F%2Fa&amp;rut=1">Al<b>pha</b> &amp; co</a>)"
      R"(<a href="//b/" class="result__a">Beta</a><a class="result__snippet" href="x">of <b>b</b></a>)";
  // The long query is 512 letters of two bytes, exactly the 1024 allowed. Its snippet has 301
  // bytes: "x" and 99 letters make 199, and one more would pass 200, so the cut falls before it.
  // The broken anchors are 60000 times 17 bytes, about a megabyte.
  const case_t cases[] = {
      {"a result without a snippet leaves the next one alone", nullptr, nullptr, query, page,
       "\r\n\r\nq=a%20b",
       "Search: a b (provider: ddg, 2 results)\n\n1. Al pha  & co\n   https://a\n\n2. Beta\n   "
       "https://b/\n   of  b \n\n"},
      {"as JSON, and no more than asked", nullptr, nullptr,
       R"({"query":"q","format":"json","max_results":1})", page, "POST /html/ ",
       R"({"query":"q","provider":"ddg","count":1,"results":[{"title":"Al pha  & co","url":"https://a","snippet":""}]})"},
      {"a short page without results", nullptr, nullptr, query, "<p>", "", "(no results)"},
      {"a long one", nullptr, nullptr, query, times(400, "<p>"), "",
       "!web_search: DuckDuckGo response contains no"},
      {"one that says so", nullptr, nullptr, query,
       times(400, "<p>") + R"(<div class="result results_links result--no-result">)", "",
       "(no results)"},
      {"a check against robots", nullptr, nullptr, query,
       times(400, "<p>") + R"(<form id="challenge-form">)", "",
       "!web_search: DuckDuckGo asks for a check against robots. Try provider=brave"},
      {"a megabyte of broken anchors", nullptr, nullptr, query,
       times(60000, R"(class="result__a")"), "",
       "!web_search: DuckDuckGo returned result__a anchors"},
      {"the whole of a long query", "BRAVE_API_KEY", key, R"({"query":")" + times(512, "é") + "\"}",
       R"({"web":{"results":[{"url":"u","description":"x)" + times(150, "é") + "\"}]}}",
       "?q=" + times(512, "%C3%A9") + "&count=10 HTTP",
       "1 result)\n\n1. (untitled)\n   u\n   x" + times(99, "é") + "…\n"},
      {"a key goes out and does not come back", "TAVILY_API_KEY", key, query,
       R"({"results":[{"title":"s3cret","url":"u","content":"c"}]})",
       "Authorization: Bearer s3cret\r\n", "1. [key]\n   u\n   c"},
      {"nor in a refusal", "TAVILY_API_KEY", key, query, "bad key s3cret",
       R"({"query":"a b","max_results":10,"search_depth":"basic"})", "!HTTP 401 for", 401},
      {"an answer of another shape", "BRAVE_API_KEY", key, query, "{}", "Token: s3cret\r\n",
       "!web_search failed"},
      {"a key with a line end", "BRAVE_API_KEY", "s3cret\r\nX: y", query, "", "",
       "!web_search: BRAVE_API_KEY holds a control"},
      {"a provider without its key", "DOVRIK_WEB_SEARCH_PROVIDER", "tavily", query, "", "",
       "!web_search: TAVILY_API_KEY is not set"},
      {"an unknown provider", "DOVRIK_WEB_SEARCH_PROVIDER", "x", query, "", "",
       "!DOVRIK_WEB_SEARCH_PROVIDER has invalid value: x"},
      {"a blank query", nullptr, nullptr, R"({"query":" \n"})", "", "", "!'query' must contain"},
  };
  // Values from the surrounding environment would change the automatic choice, and with it the
  // expected provider.
  for (const char* name : {"TAVILY_API_KEY", "BRAVE_API_KEY", "DOVRIK_WEB_SEARCH_PROVIDER"})
    dovrik_env_unset(name);
  dovrik_test_plan(std::size(cases) + 1);
  // Must run while local addresses are still refused, so it stands before the table and accounts
  // for the extra one in the plan.
  dovrik_test_ok(holds({"", nullptr, nullptr, query, page, "", "!web_search: refused to connect"}),
                 "a service at a private address is refused");
  dovrik_netpolicy_set_allow_local(true);
  // Turned up so that a key printed by the client would show in the captured log.
  dovrik_http_set_verbose(2);
  for (const case_t& c : cases) dovrik_test_ok(holds(c), c.what);
  dovrik_http_set_verbose(0);
  dovrik_netpolicy_set_allow_local(false);
  return dovrik_test_done();
}
