// text/regex.h — the one place where POSIX regular expressions are compiled and run.
//
// Texts are bytes with an explicit length; NUL bytes in them are ordinary. Offsets count from the
// start of the text that was passed, never from the start offset. Results and messages live in the
// caller's arena. Every output that is given is cleared first. A compiled expression is only read,
// so threads may share it.
#pragma once

#include <cstddef>
#include <string_view>

struct dovrik_arena_t;
struct dovrik_regex_t;

// All false is the basic syntax. NULL in place of a record means extended alone.
struct dovrik_regex_options_t {
  bool extended;
  bool icase;
  bool newline;  // "^" and "$" also match at line ends; "." and negated sets don't match a newline
  bool nosub;    // only tell whether the text matches: don't ask for spans
  // Letters beyond ASCII are letters, not bytes; for texts of valid UTF-8. Then `newline` is about
  // "^" and "$" alone. Some machines can't do it: see dovrik_regex_doubt.
  bool utf8 = false;
};

// Span 0 is the whole match, span n group n. A group that took no part is {0, 0, false}.
struct dovrik_regex_span_t {
  size_t start;
  size_t end;
  bool matched;
};

enum {
  DOVRIK_ERR_REGEX_NO_MATCH = -1010,
  DOVRIK_ERR_REGEX_INTERRUPTED = -4,
  DOVRIK_ERR_REGEX_EXEC = -5,  // the engine gave up, usually for lack of memory
  DOVRIK_ERR_REGEX_NO_MEMORY = -12,
  DOVRIK_ERR_REGEX_INVALID = -22,  // bad argument or pattern
  DOVRIK_ERR_REGEX_OVERFLOW = -75
};

// Compiles a pattern. The caller frees *out. On failure *out_msg tells why; arena and out_msg may
// be NULL. Patterns that nest or repeat so much that the engine would exhaust the stack or the
// memory are refused like other invalid ones.
int dovrik_regex_compile(dovrik_regex_t** out, dovrik_arena_t* arena, const char* pattern,
                         const dovrik_regex_options_t* options, const char** out_msg);
void dovrik_regex_free(dovrik_regex_t* regex);  // NULL is fine

// The same as GNU's grep and sed read a pattern: it may be empty or hold NUL bytes, and "." matches
// NUL. `lenient` takes misplaced operators for themselves, as grep does. NULL with the reason in
// *why. For one thread at a time.
dovrik_regex_t* dovrik_regex_compile_gnu(std::string_view pattern,
                                         const dovrik_regex_options_t& options, bool lenient,
                                         const char** why);

// Does a pattern of the extended syntax hold references like "\1"? Matching those can take years,
// and nothing interrupts it: run them in a child (dovrik_platform_run_isolated).
bool dovrik_regex_refers_back(std::string_view pattern);

size_t dovrik_regex_groups(const dovrik_regex_t* regex);

// The length of the longest match that begins at `start` and ends at `stop` or before; SIZE_MAX
// when there is none.
size_t dovrik_regex_longest_at(const dovrik_regex_t* regex, std::string_view text, size_t start,
                               size_t stop);

// Finds the leftmost match in text[start, len). What stands before `start` is seen as context: "^"
// and "\<" match there only when they would in the whole text. `spans` (may be NULL) gets
// max_spans entries, *out_count (may be NULL) how many of them matched, or 1 without spans.
// 0, or DOVRIK_ERR_REGEX_NO_MATCH, or another negative code.
int dovrik_regex_exec(const dovrik_regex_t* regex, const char* text, size_t len, size_t start,
                      dovrik_regex_span_t* spans, size_t max_spans, size_t* out_count,
                      const char** out_msg, dovrik_arena_t* arena);

// 1 when the expression matches anywhere in the text, else 0, also on errors.
int dovrik_regex_match(const dovrik_regex_t* regex, const char* text, size_t len);

// Lists up to max_matches successive matches. *out_spans gets spans_per_match entries for each, one
// match after the other. No match at all is a success with a count of 0 and no spans.
int dovrik_regex_find_all(const dovrik_regex_t* regex, const char* text, size_t len,
                          size_t max_matches, size_t spans_per_match, dovrik_arena_t* arena,
                          dovrik_regex_span_t** out_spans, size_t* out_count, const char** out_msg);

// Where the search behind a match goes on: an empty one makes no progress, so a letter further.
size_t dovrik_regex_next(std::string_view text, const dovrik_regex_span_t& match);

// Why a match must not be replaced, or NULL: where letters beyond ASCII are read as bytes it may
// take one or its word apart.
const char* dovrik_regex_doubt(const dovrik_regex_t* regex, std::string_view text,
                               const dovrik_regex_span_t& match);

// Copy of a text with a backslash before every byte that the extended syntax gives a meaning, and
// before "-". NULL when memory runs out.
char* dovrik_regex_escape_ere(dovrik_arena_t* arena, const char* text, size_t len);

// Replaces the first match, or with replace_all every match up to max_replacements (0: no limit).
// With `expand` the template knows "&" and "\0" for the match, "\1" to "\9" for groups, "\n", "\t",
// "\U" and "\L" for upper and lower case up to "\E", "\u" and "\l" for the next byte alone, and a
// backslash before any other byte for that byte; without it the template is inserted as it is.
// *out_text is NUL-terminated, *out_count (may be NULL) the number of replacements.
int dovrik_regex_replace(const dovrik_regex_t* regex, const char* text, size_t len,
                         const char* template_text, size_t template_len, int expand,
                         bool replace_all, size_t max_replacements, dovrik_arena_t* arena,
                         char** out_text, size_t* out_len, size_t* out_count, const char** out_msg);
