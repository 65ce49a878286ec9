// packs/web/web_results.h — the results of a web search: read from what the services answer, and
// worded for the model.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_json_t;

struct dovrik_web_result_t {
  std::optional<std::string> title;
  std::string url, snippet;
};

// Up to `max` results (0: 10) of DuckDuckGo's HTML page. *attempted counts the anchors that were
// looked at, usable or not. Takes linear time.
std::vector<dovrik_web_result_t> dovrik_web_search_parse_ddg(std::string_view html, size_t max,
                                                             size_t* attempted);

// The same for a JSON array of objects with "title", "url" and `snippet_key`.
std::vector<dovrik_web_result_t> dovrik_web_search_parse_rows(const dovrik_json_t& rows,
                                                              const char* snippet_key, size_t max);

// Both cut snippets to 200 bytes.
std::string dovrik_web_search_format_text(std::string_view query, const char* provider,
                                          std::span<const dovrik_web_result_t> results);
std::string dovrik_web_search_format_json(std::string_view query, const char* provider,
                                          std::span<const dovrik_web_result_t> results);
