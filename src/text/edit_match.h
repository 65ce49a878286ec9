// text/edit_match.h — finds the place of an edit in a file's text and builds the edited text.
//
// Callers search first (dovrik_match_find) and refuse the edit when nothing is found, or when the
// text is found more than once and neither replace_all nor nth_occurrence is set; then they replace
// (dovrik_match_replace). Both walk the same matches: what was found is what is replaced.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

struct dovrik_arena_t;
class dovrik_buffer_t;
struct dovrik_json_t;

enum dovrik_match_mode_t {
  DOVRIK_MATCH_EXACT = 0,
  DOVRIK_MATCH_FUZZY = 1,        // allows typing errors
  DOVRIK_MATCH_REGEX = 2,        // text/regex_dialect.h
  DOVRIK_MATCH_LINE_ANCHOR = 3,  // exact, for edits that are placed by a location
};

struct dovrik_match_options_t {
  bool case_sensitive;      // default true
  bool ignore_whitespace;   // runs of blanks match runs of blanks
  bool ignore_indent;       // blanks at line starts don't count
  bool normalize_unicode;   // typographic quotes, dashes and blanks match plain ones
  bool normalize_crlf;      // default true: LF in the needle matches CR LF in the text
  bool normalize_escape;    // "\n", "\r", "\t" and "\\" in the needle mean one byte
  int fuzzy_threshold;      // per cent, default 85; 0 and less mean the default
  const char* regex_flags;  // "i" any case, "m" "^" and "$" match at line ends; default ""
};

// Narrows the search. Zero and NULL mean no limit.
struct dovrik_match_location_t {
  int line_start;  // 1-based
  int line_end;    // inclusive
  const char* after_marker;
  const char* before_marker;
  int nth_occurrence;  // 1-based, within the region
};

struct dovrik_match_result_t {
  bool found;
  size_t offset;  // of the chosen match in the text
  size_t length;
  // Matches in the region. Without nth_occurrence a regular expression stops at the first one, and
  // fuzzy mode counts only those that are as good as the best.
  int count;
  size_t starts[3];     // where the first of them begin in the text
  const char* message;  // why the search failed or could not find anything, or NULL
  int score;            // fuzzy mode: likeness of the best place, per cent
};

// The new text. Starts zeroed; the caller frees `data` with free().
struct dovrik_match_out_t {
  char* data;
  size_t len;
  size_t cap;
  const char* message;  // why an edit was refused that the search let pass, or NULL
};

// Reads the name of a mode; NULL means exact. 0, or -1 for an unknown name.
int dovrik_match_mode_parse(const char* name, dovrik_match_mode_t* out);

// Read the members "match_options" and "location" of a tool call's arguments; strings are borrowed
// from them. Missing members take their defaults. Return `out`, or NULL for a NULL argument.
dovrik_match_options_t* dovrik_match_options_parse(const dovrik_json_t* args,
                                                   dovrik_match_options_t* out);
dovrik_match_location_t* dovrik_match_location_parse(const dovrik_json_t* args,
                                                     dovrik_match_location_t* out);

// Searches `text`. 0 when the search ran, found or not; else a negative code with a message, which
// may live in the arena. `options` and `location` may be NULL. Without nth_occurrence the first
// match is chosen, in fuzzy mode the best one. Where a like text could begin or end at several
// letters, the edit would lose some or leave some over: that is an error, whose message shows what
// stands there. A byte order mark is searched only for a needle that has one.
int dovrik_match_find(dovrik_arena_t* arena, const char* text, size_t text_len, const char* needle,
                      size_t needle_len, dovrik_match_mode_t mode,
                      const dovrik_match_options_t* options,
                      const dovrik_match_location_t* location, dovrik_match_result_t* result);

// Appends the text with the chosen match, or with replace_all every match of the region, replaced.
// The replacement is inserted literally, but in a line that ends in CR LF its line feeds become CR
// LF too. Returns the number of replacements or a negative code, and then `out` holds nothing of
// use. 0 means that nothing matched: callers must not report that as an edit.
int dovrik_match_replace(dovrik_arena_t* arena, const char* text, size_t text_len,
                         const char* needle, size_t needle_len, const char* replacement,
                         size_t replacement_len, dovrik_match_mode_t mode,
                         const dovrik_match_options_t* options,
                         const dovrik_match_location_t* location, bool replace_all,
                         dovrik_match_out_t* out);

// Why `with` must not take the place of `old`, or NULL: bytes that are no UTF-8 are shown as "?" or
// U+FFFD, and who writes such a sign may have copied it.
const char* dovrik_match_lost_bytes(std::string_view old, std::string_view with);

// Appends the text with a CR before every line feed that has none.
void dovrik_match_append_crlf(dovrik_buffer_t* out, std::string_view text);

// The plain character that stands for a typographic blank, dash or quote; others stay.
uint32_t dovrik_match_unicode_fold(uint32_t cp);
