// Any page gives results that can be worded as sound JSON.
#include "base/json.h"
#include "base/utf8.h"
#include "fuzz.h"
#include "packs/web/web_results.h"

DOVRIK_FUZZ(input) {
  size_t attempted = 0;
  const auto results = dovrik_web_search_parse_ddg(input, 3, &attempted);
  const std::string json = dovrik_web_search_format_json("q", "ddg", results);
  dovrik_fuzz_require(results.size() <= 3 && results.size() <= attempted);
  dovrik_fuzz_require(dovrik_json_is_valid(json) && dovrik_utf8_valid(json));
}
