/*
 * Turns a search service's answer into a list of results, and such a list into the tool's output.
 * One parser scrapes an HTML page, the other reads JSON rows; both drop NULs and repair UTF-8, so
 * either formatter can take the list from either parser. A missing title stays distinct from an
 * empty one until it is formatted, and snippets are shortened only then.
 */
#include "packs/web/web_results.h"

#include <algorithm>

#include "base/json_scan.h"
#include "base/url_escape.h"
#include "base/utf8.h"
#include "text/html_text.h"

namespace {

using view_t = std::string_view;

constexpr view_t anchor_mark = R"(class="result__a")";
constexpr view_t snippet_mark = R"(class="result__snippet")";
constexpr size_t max_snippet = 200;
// The fixed words take 31 bytes and the "…" of a clipped query 3, so 210 + 34 = 244, which leaves
// 11 for the provider and the count.
constexpr size_t max_shown_query = 210;  // the head line then fits 255 bytes

// What stands between the first `open` and the `close` after it.
std::optional<view_t> between(view_t text, view_t open, view_t close) {
  const size_t start = text.find(open);
  if (start == text.npos) return {};
  text.remove_prefix(start + open.size());
  const size_t end = text.find(close);
  return end == text.npos ? std::optional<view_t>() : text.substr(0, end);
}

// Without what would end or spoil the tool's result.
std::string sound(std::string text) {
  // NULs must go first: the repair gets only a pointer, so it would stop at the first one and the
  // resize would cut off the rest.
  std::erase(text, '\0');
  text.resize(dovrik_utf8_fix_inplace(text.data()));
  return text;
}

std::string plain(view_t html) {
  std::string text;
  for (size_t i = 0; i < html.size(); i++) {
    text += html[i] == '<' || !html[i] ? ' ' : html[i];
    // An unclosed tag swallows the rest. Without std::min, i would be npos, wrap to 0 on the
    // increment and start the loop over.
    if (html[i] == '<') i = std::min(html.find('>', i), html.size());
  }
  // Decoded only after the tags are gone, so that &lt;b&gt; survives as the text <b>. Decoding
  // shortens the text in place, hence the c_str() below, which ends at the new terminator.
  dovrik_web_decode_entities(text.data());
  return sound(text.c_str());
}

// Most links lead to the service's own redirector, which names the target.
std::string target_of(view_t href) {
  const size_t at = href.find("uddg=");
  if (at == href.npos) return (href.starts_with("//") ? "https:" : "") + std::string(href);
  // Cut at the & before decoding, so that an encoded %26 stays part of the target: uddg=a%2Fb&x=1
  // gives a/b.
  href.remove_prefix(at + 5);
  return dovrik_web_url_decode(href.substr(0, href.find('&')), nullptr);
}

// `piece` reaches from the start of the anchor to the next one; its class stands at `mark`.
std::optional<dovrik_web_result_t> parse_result(view_t piece, size_t mark) {
  const std::optional<view_t> title = between(piece.substr(mark), ">", "</a>");
  if (!title) return {};
  // `title` is a view into `piece`, so the pointers give its offset. Searching for href up to
  // there finds it on either side of the class.
  const auto title_at = static_cast<size_t>(title->data() - piece.data());
  const std::optional<view_t> href = between(piece.substr(0, title_at), "href=\"", "\"");
  if (!href) return {};
  // With no snippet this is the end of `piece`, and the result gets an empty one instead of its
  // neighbour's.
  const size_t snippet = std::min(piece.find(snippet_mark, title_at + title->size()), piece.size());
  return {{plain(*title), sound(target_of(*href)),
           plain(between(piece.substr(snippet), ">", "</a>").value_or(""))}};
}

std::string clipped(view_t text, size_t max) {
  if (text.size() <= max) return std::string(text);
  return std::string(text.substr(0, dovrik_utf8_safe_len_n(text.data(), text.size(), max))) + "…";
}

}  // namespace

std::vector<dovrik_web_result_t> dovrik_web_search_parse_ddg(view_t html, size_t max,
                                                             size_t* attempted) {
  std::vector<dovrik_web_result_t> results;
  *attempted = 0;
  // A `max` of 0 means 10. `attempted` also counts anchors that could not be parsed, so a caller
  // can tell them from a page without any.
  for (size_t mark;
       results.size() < (max ? max : 10) && (mark = html.find(anchor_mark)) != html.npos;) {
    ++*attempted;
    const size_t bracket = html.rfind('<', mark);
    const size_t start = bracket == html.npos ? 0 : bracket;
    const size_t next = html.find(anchor_mark, mark + 1);
    if (auto result = parse_result(html.substr(start, next - start), mark - start))
      results.push_back(std::move(*result));
    html.remove_prefix(mark + 1);
  }
  return results;
}

std::vector<dovrik_web_result_t> dovrik_web_search_parse_rows(const dovrik_json_t& rows,
                                                              const char* snippet_key, size_t max) {
  std::vector<dovrik_web_result_t> results;
  // Here a `max` of 0 gives no rows, unlike in the HTML parser.
  for (size_t i = 0; i < max && dovrik_json_array_get(&rows, i); i++) {
    const auto text = [&](const char* key) -> std::optional<std::string> {
      const dovrik_json_t* value = dovrik_json_object_get(dovrik_json_array_get(&rows, i), key);
      if (!dovrik_json_str(value, nullptr)) return {};
      return sound({value->string.bytes, value->string.length});
    };
    results.push_back({text("title"), text("url").value_or(""), text(snippet_key).value_or("")});
  }
  return results;
}

std::string dovrik_web_search_format_text(view_t query, const char* provider,
                                          std::span<const dovrik_web_result_t> results) {
  std::string out = "Search: " + clipped(sound(std::string(query)), max_shown_query) +
                    " (provider: " + provider + ", " + std::to_string(results.size()) +
                    (results.size() == 1 ? " result)\n\n" : " results)\n\n");
  if (results.empty()) out += "(no results)\n";
  size_t number = 0;
  for (const dovrik_web_result_t& result : results) {
    out += std::to_string(++number) + ". " + result.title.value_or("(untitled)") + "\n   " +
           result.url;
    if (!result.snippet.empty()) out += "\n   " + clipped(result.snippet, max_snippet);
    out += "\n\n";
  }
  return out;
}

std::string dovrik_web_search_format_json(view_t query, const char* provider,
                                          std::span<const dovrik_web_result_t> results) {
  std::string out = R"({"query":)";
  dovrik_json_append_quoted(out, query);
  dovrik_json_append_quoted(out += R"(,"provider":)", provider);
  out += R"(,"count":)" + std::to_string(results.size()) + R"(,"results":[)";
  for (const dovrik_web_result_t& result : results) {
    // Only the first element shares the address of data(), so commas stand between results and an
    // empty list gives [].
    if (&result != results.data()) out += ',';
    dovrik_json_append_quoted(out += R"({"title":)", result.title.value_or(""));
    dovrik_json_append_quoted(out += R"(,"url":)", result.url);
    dovrik_json_append_quoted(out += R"(,"snippet":)", clipped(result.snippet, max_snippet));
    out += '}';
  }
  return out + "]}";
}
