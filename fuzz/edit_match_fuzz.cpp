// Two bytes of options, what is searched, a NUL and a text: an edit changes what the search has
// found, and nothing else. Expressions stay out: AddressSanitizer lets regexec take no text that
// lacks a NUL.
#include "base/arena.h"
#include "base/split.h"
#include "fuzz.h"
#include "text/edit_match.h"

// Runs the search, then a single replacement and a replacement of all matches with the same
// options. The single one is compared with an edit made here by hand from the offset and length
// found. The other only has to run to its end.
DOVRIK_FUZZ(input) {
  if (input.size() < 3 || input.size() > 400) return;
  const auto how = static_cast<uint8_t>(input[0]), where = static_cast<uint8_t>(input[1]);
  input.remove_prefix(2);
  const std::string_view needle = dovrik_take_until(&input, '\0'), text = input, with = "<new>";
  const auto mode = how & 1 ? DOVRIK_MATCH_FUZZY : DOVRIK_MATCH_EXACT;
  // Bits 2 and 3 of how pick at most one of three normalizations: 4 whitespace, 8 indentation, 12
  // Unicode.
  const dovrik_match_options_t options = {
      .case_sensitive = (how & 2) == 0,
      .ignore_whitespace = (how & 12) == 4,
      .ignore_indent = (how & 12) == 8,
      .normalize_unicode = (how & 12) == 12,
      .normalize_crlf = (how & 32) == 0,
      .normalize_escape = (how & 64) != 0,
      .fuzzy_threshold = how & 128 ? 60 : 0,
      .regex_flags = nullptr,
  };
  const dovrik_match_location_t location = {
      .line_start = where & 3,
      .line_end = where & 12 ? (where & 3) + (where >> 2 & 3) : 0,
      .after_marker = where & 16 ? "a" : nullptr,
      .before_marker = where & 32 ? "b" : nullptr,
      .nth_occurrence = where >> 6};

  const dovrik_arena_scope_t arena;
  dovrik_match_result_t found;
  const int rc = dovrik_match_find(arena, text.data(), text.size(), needle.data(), needle.size(),
                                   mode, &options, &location, &found);
  const auto replace = [&](bool all, std::string* result) {
    dovrik_match_out_t out = {};
    const int count =
        dovrik_match_replace(arena, text.data(), text.size(), needle.data(), needle.size(),
                             with.data(), with.size(), mode, &options, &location, all, &out);
    if (count >= 0) result->assign(out.data, out.len);
    free(out.data);
    return count;
  };
  std::string one, all;
  const int replaced = replace(false, &one);
  replace(true, &all);
  if (rc != 0 || replaced < 0) return;
  dovrik_fuzz_require(replaced == found.found);
  std::string expected(text);
  // Without a match, expected stays the text itself, so the edit must hand that back.
  if (found.found) expected.replace(found.offset, found.length, with);
  dovrik_fuzz_require(one == expected);
}
