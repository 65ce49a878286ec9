/*
 * Asks one of three search services and answers with its results as text or JSON.
 * dovrik_web_search_run checks the arguments, picks a row of the provider table and fills a
 * search_t, the state that the later steps share. read_key must come before the provider's ask
 * function, which puts the key into its request. That function sends the request through
 * dovrik_web_search_http, which gathers the answer, and then turns the answer into results. A step
 * that fails has already given its answer to the call, so its nonzero code is just passed up.
 */
#include "packs/web/web_search.h"

#include <algorithm>

#include "base/env.h"
#include "base/json_scan.h"
#include "base/strutils.h"
#include "base/url_escape.h"
#include "packs/web/web_connect.h"
#include "packs/web/web_results.h"
#include "packs/web/web_tools.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using view_t = std::string_view;

constexpr int bad_argument = DOVRIK_ERR_TOOL_SCHEMA;
// In bytes, not characters: 512 two-byte letters fill it exactly.
constexpr size_t max_query = 1024;
// 16 MiB. It is checked after a piece was added, so the text can run past it by part of that piece
// before the transfer stops.
constexpr size_t max_answer = 16 << 20;

// Needed ahead of provider_t, whose function pointer takes a search_t, which in turn refers to a
// provider_t.
struct search_t;

struct provider_t {
  // origin stands apart from path so that a caller can replace the host and keep the path.
  const char *name, *origin, *path;
  const char* key_variable;  // NULL when it needs none
  int (*ask)(search_t& search);
};

// Steps return 0 or the result of the call.
struct search_t {
  const dovrik_pack_call_t& call;
  const provider_t& provider;
  std::string url;  // without the query
  // A view into the call's arguments, which must outlive the search.
  view_t query;
  // From 1 to 20, as worked out in dovrik_web_search_run.
  size_t max;
  // Stays empty for a provider without a key_variable.
  std::string key = {};
  std::string answer = {};
  std::vector<dovrik_web_result_t> results = {};

  int read_key();
  int dovrik_web_search_http(const std::string& parameters, const std::string& headers,
                             const char* content_type = nullptr, view_t body = {});
  int read_rows(const char* section, const char* snippet_key);
};

// Leaves the key in the search, or refuses before any connection is made. A provider that was
// named outright can get here without its key; the automatic choice has already skipped such a
// one.
int search_t::read_key() {
  const char* variable = provider.key_variable;
  if (!variable) return 0;
  if (!dovrik_is_set(dovrik_env_get(variable)))
    return call.answer(bad_argument, "web_search: %s is not set (required for provider=%s)",
                       variable, provider.name);
  key = dovrik_env_get(variable);
  // The key goes into a header line, where a line end would start a further header. The unsigned
  // parameter matters: with a signed char, bytes from 0x80 up would be negative and count as
  // control characters.
  if (std::any_of(key.begin(), key.end(), [](unsigned char c) { return c < ' ' || c == 0x7f; }))
    return call.answer(bad_argument, "web_search: %s holds a control character", variable);
  return 0;
}

// A POST when there is a content type. The answer is streamed because the client's verbose mode
// prints whole ones, and a service may well repeat a key that it rejects.
int search_t::dovrik_web_search_http(const std::string& parameters, const std::string& headers,
                                     const char* content_type, view_t body) {
  dovrik_web_link_t link;
  if (const int rc = dovrik_web_connect(call, "web_search", url, &link)) return rc;
  // Captures nothing, so that it converts to the plain function pointer that the client takes. The
  // string to fill comes through user.
  const auto gather = [](const void* data, size_t len, void* user) {
    std::string& text = *static_cast<std::string*>(user);
    text.append(static_cast<const char*>(data), len);
    return text.size() > max_answer ? DOVRIK_ERR_HTTP_TOO_LARGE : 0;
  };
  // The parameters follow the path directly, so they bring their own "?", as in
  // /res/v1/web/search?q=a%20b&count=10.
  const std::string target = link.url.path + parameters;
  int status = 0;
  const int rc = dovrik_http_stream(link.conn.get(),
                                    {.method = content_type ? "POST" : "GET",
                                     .path = target.c_str(),
                                     .content_type = content_type,
                                     .body = body.data(),
                                     .len = body.size(),
                                     .extra_headers = headers.c_str()},
                                    {.status = &status}, gather, &answer);
  if (rc == 0) return 0;
  // Names the status and the address, but quotes nothing of the body, which may repeat the key.
  // url holds no query either.
  if (rc == DOVRIK_ERR_HTTP_STATUS) return call.answer(-1, "HTTP %d for %s", status, url.c_str());
  return call.answer(-1, "HTTP request failed (rc=%d) for %s: %s", rc, url.c_str(),
                     dovrik_web_reason(rc));
}

// key must not be empty: an empty one is found at every position, and since each step also
// lengthens the text, the loop would not end. The two providers that reach this through read_rows
// both name a key variable.
void hide(std::string& text, const std::string& key) {
  constexpr view_t mask = "[key]";
  // The search goes on behind the mask. Otherwise a key that occurs in "[key]" itself would be
  // found again without end.
  for (size_t at = 0; (at = text.find(key, at)) != text.npos; at += mask.size())
    text.replace(at, key.size(), mask);
}

// The array "results" of the answer, or of its member `section`.
int search_t::read_rows(const char* section, const char* snippet_key) {
  // The parsed tree lives in this arena and is gone on return. The results hold strings of their
  // own.
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* root = nullptr;
  dovrik_json_parse(answer, scratch, &root);
  // Without a section the list is looked up in the root, as in {"results":[…]}; with "web" it is
  // {"web":{"results":[…]}}.
  const dovrik_json_t* rows =
      dovrik_json_object_get(section ? dovrik_json_object_get(root, section) : root, "results");
  if (!rows || rows->type != DOVRIK_JSON_ARRAY)
    return call.answer(-1, "web_search failed: the answer holds no list of results");
  results = dovrik_web_search_parse_rows(*rows, snippet_key, max);
  // Done on the parsed strings, where a key that JSON spelled with escapes is plain again, and
  // before the snippets are cut, which could leave part of a key that no longer matches.
  for (dovrik_web_result_t& result : results) {
    if (result.title) hide(*result.title, key);
    hide(result.url, key);
    hide(result.snippet, key);
  }
  return 0;
}

// For "a b" and 10 the body is {"query":"a b","max_results":10,"search_depth":"basic"}. The query
// is quoted as JSON, so quotation marks in it cannot end the string.
int dovrik_web_search_tavily(search_t& s) {
  std::string body = R"({"query":)";
  dovrik_json_append_quoted(body, s.query);
  body += R"(,"max_results":)" + std::to_string(s.max) + R"(,"search_depth":"basic"})";
  const int rc = s.dovrik_web_search_http("", "Authorization: Bearer " + s.key + "\r\n",
                                          "application/json", body);
  return rc ? rc : s.read_rows(nullptr, "content");
}

int dovrik_web_search_brave(search_t& s) {
  if (s.key.size() > 452) return s.call.answer(-1, "Brave API key too long");
  // No content type is passed, so this is a GET and the query has to be URL-encoded into the
  // address.
  const int rc = s.dovrik_web_search_http(
      "?q=" + dovrik_web_url_encode(s.query) + "&count=" + std::to_string(s.max),
      "Accept: application/json\r\nX-Subscription-Token: " + s.key + "\r\n");
  return rc ? rc : s.read_rows("web", "description");
}

// Posts the query as a form and reads an HTML page. An empty list can mean that nothing was found
// or that the page was not understood, and the checks below tell these apart.
int dovrik_web_search_ddg(search_t& s) {
  if (const int rc = s.dovrik_web_search_http(
          "", "User-Agent: dovrik/web_search\r\nAccept: text/html\r\n",
          "application/x-www-form-urlencoded", "q=" + dovrik_web_url_encode(s.query)))
    return rc;
  size_t attempted = 0;
  s.results = dovrik_web_search_parse_ddg(s.answer, s.max, &attempted);
  const auto shows = [&s](const char* mark) { return s.answer.find(mark) != s.answer.npos; };
  if (!s.results.empty() || shows("result--no-result")) return 0;
  // The marks are tried from the most specific to the vaguest: a robot check, then anchors that
  // gave no result, then a page of 1024 bytes or more without any anchor mark. A shorter page
  // without marks passes as an empty result.
  const char* fault = nullptr;
  if (shows("challenge-form"))
    fault = "asks for a check against robots";
  else if (attempted)
    fault =
        "returned result__a anchors but none parsed into a (href, title) pair — its sub-marker "
        "layout may have changed";
  else if (s.answer.size() > 1023 && !shows("result__a"))
    fault = "response contains no result__a markers — its HTML layout may have changed";
  if (!fault) return 0;
  return s.call.answer(-1,
                       "web_search: DuckDuckGo %s. Try provider=brave (BRAVE_API_KEY) or "
                       "provider=tavily (TAVILY_API_KEY).",
                       fault);
}

// In the order of the automatic choice.
constexpr provider_t providers[] = {
    {"tavily", "https://api.tavily.com", "/search", "TAVILY_API_KEY", dovrik_web_search_tavily},
    {"brave", "https://api.search.brave.com", "/res/v1/web/search", "BRAVE_API_KEY",
     dovrik_web_search_brave},
    {"ddg", "https://html.duckduckgo.com", "/html/", nullptr, dovrik_web_search_ddg},
};

// The argument goes before the environment variable, and "auto" comes last. An empty argument
// counts as none.
const char* provider_name(const dovrik_json_t* args) {
  const char* name = dovrik_tools_arg_str(args, "provider");
  if (!*name) name = dovrik_env_get("DOVRIK_WEB_SEARCH_PROVIDER");
  return dovrik_is_set(name) ? name : "auto";
}

// NULL for an unknown name.
const provider_t* dovrik_web_search_provider_parse(view_t name) {
  for (const provider_t& provider : providers) {
    // Matters for "auto" alone. A provider asked for by name is returned even without its key, so
    // that read_key can name the missing variable. "auto" always finds one, as the last row needs
    // no key.
    const bool usable =
        !provider.key_variable || dovrik_is_set(dovrik_env_get(provider.key_variable));
    if (name == provider.name || (name == "auto" && usable)) return &provider;
  }
  return nullptr;
}

// Uses the same choice as the run, so the address listed is the one that the tool would ask. An
// unknown provider adds nothing; the run refuses it.
void list_service(const dovrik_json_t* args, dovrik_touches_t* out) {
  if (const provider_t* provider = dovrik_web_search_provider_parse(provider_name(args)))
    out->add(DOVRIK_TOUCH_CONNECT, std::string(provider->origin) + provider->path);
}

int dovrik_tool_web_search(const dovrik_pack_call_t& call) {
  return dovrik_web_search_run(call, nullptr);
}

const dovrik_tool_def_t tool = {
    .name = "web_search",
    .description =
        "Search the web. Provider auto-detection: TAVILY_API_KEY > BRAVE_API_KEY > DuckDuckGo HTML "
        "(no key required). Override with provider=ddg|brave|tavily or DOVRIK_WEB_SEARCH_PROVIDER "
        "env. Subject to network policy (--no-network, DOVRIK_WEB_ALLOWED_HOSTS).",
    .parameters_schema =
        R"({"type":"object","additionalProperties":false,"properties":{)"
        R"("query":{"type":"string","description":"Search query"},)"
        R"("max_results":{"type":"integer","minimum":1,"maximum":20, "description":"Maximum )"
        R"j(results to return (default 10)"},)j"
        R"("provider":{"type":"string","enum":["auto","ddg","brave","tavily"], )"
        R"("description":"Override default provider (default auto: TAVILY_API_KEY > )"
        R"j(BRAVE_API_KEY > ddg)"},)j"
        R"("format":{"type":"string","enum":["text","json"],"description":"'text' (default) is )"
        R"(a human-readable, provider-independent layout; 'json' returns the normalised object )"
        R"({query, provider, count, results:[{title,url,snippet}]}"},)"
        R"("timeout_ms":{"type":"integer","description":"Connect/read timeout in milliseconds )"
        R"j((1000-600000, default 600000)"})j"
        R"(},"required":["query"]})",
    .handler = dovrik_pack_handler<dovrik_tool_web_search>,
    .state = NETWORK,
    .brief = {"Search the web.", "query"},
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "web",
    .touches = {.list = list_service}};

}  // namespace

int dovrik_web_search_run(const dovrik_pack_call_t& call, const char* origin) {
  const view_t query = dovrik_pack_text(call.args, "query");
  if (query.empty()) return call.missing("query");
  if (query.find_first_not_of(" \t\r\n") == query.npos)
    return call.answer(bad_argument, "'query' must contain non-whitespace text");
  if (query.size() > max_query) return call.answer(bad_argument, "'query' exceeds 1024 byte limit");
  const provider_t* provider = dovrik_web_search_provider_parse(provider_name(call.args));
  // Tells where the bad name came from. A nonempty argument was the one used, so it is blamed;
  // otherwise the name came from the environment variable.
  if (!provider && *call.str("provider"))
    return call.answer(bad_argument, "invalid 'provider' (must be auto|ddg|brave|tavily)");
  if (!provider)
    return call.answer(bad_argument, "DOVRIK_WEB_SEARCH_PROVIDER has invalid value: %s",
                       provider_name(call.args));
  const view_t format = call.str("format");
  if (!format.empty() && format != "text" && format != "json")
    return call.answer(bad_argument, "invalid 'format' (must be 'text' or 'json')");
  // A missing, zero or negative number gives 10 results, and 50 gives 20.
  const int asked = dovrik_tools_arg_int(call.args, "max_results", 0);

  search_t search = {call, *provider,
                     std::string(origin ? origin : provider->origin) + provider->path, query,
                     static_cast<size_t>(asked > 0 ? std::min(asked, 20) : 10)};
  if (const int rc = search.read_key()) return rc;
  if (const int rc = provider->ask(search)) return rc;
  const auto word =
      format == "json" ? dovrik_web_search_format_json : dovrik_web_search_format_text;
  // The text goes through "%s" because titles and snippets may hold percent signs. The temporary
  // string lives until answer has returned.
  return call.answer(0, "%s", word(query, provider->name, search.results).c_str());
}

int dovrik_tools_register_web_search() {
  return dovrik_tools_register_all(&tool, 1);
}
