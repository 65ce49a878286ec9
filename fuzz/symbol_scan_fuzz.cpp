// The scanner of the repository map in every language, and the search that leads it to lines.
#include <algorithm>

#include "base/strutils.h"
#include "fuzz.h"
#include "state/map/map_query.h"
#include "state/map/symbol_scan.h"

DOVRIK_FUZZ(input) {
  for (const char* file : {".c", ".h", ".py", ".go", ".js", ".ts", ".rs", ".java", ".cs", ".rb",
                           ".php", ".swift", ".kt", ".sh"})
    dovrik_symbol_scan(
        *dovrik_symbol_language(file), input, [&](const dovrik_symbol_t& symbol, int) {
          // The name has to be a view into the input itself, within one line; a copy would fail
          // the comparison of the ends.
          dovrik_fuzz_require(!symbol.name.empty() && symbol.name.find('\n') == input.npos &&
                              symbol.name.begin() >= input.begin() &&
                              symbol.name.end() <= input.end());
        });

  // The plain search below runs on a lowered copy, the tested one on the input. Lowering goes byte
  // by byte, so offsets agree in both.
  std::string lower(input);
  std::transform(lower.begin(), lower.end(), lower.begin(), dovrik_ascii_lower);
  const dovrik_map_query_t query("a_B in");
  dovrik_map_query_t::lines_t lines(query, input);
  size_t found;
  for (size_t start = 0, end; start < lower.size(); start = end + 1) {
    // A last line without a newline ends at the end of the text, and the next start then lies past
    // it.
    end = std::min(lower.find('\n', start), lower.size());
    const std::string line = lower.substr(start, end - start);
    // Each line with either word must be reported once, in order, by its start: "x\nin" gives 2,
    // and "in in" a single 0.
    if (line.find("a_b") != line.npos || line.find("in") != line.npos)
      dovrik_fuzz_require(lines.next(&found) && found == start);
  }
  dovrik_fuzz_require(!lines.next(&found));
}
