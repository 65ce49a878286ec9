// text/diff_hunk.h — applies hunks to a text.
//
// Lines end with LF here; a CR before it belongs to the line. Results are 0 or one of the
// DOVRIK_ERR_DIFF_ codes; texts that come out are NUL-terminated in the arena and set only on
// success.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "text/diff.h"

// The last hunk fits near its stated line and at the end of the text, and has less context behind
// its change than before it, which may mean either.
enum { DOVRIK_ERR_DIFF_AMBIGUOUS = -1025 };

struct dovrik_diff_misfit_t {
  int32_t hunk;       // its index
  int32_t places[2];  // when it is ambiguous, the first lines of both
};

// Applies all hunks, in order and without overlap, or none; *misfit (may be NULL) then tells of the
// one that failed. Made for diffs that are written by hand, often without the context behind a
// change, or without the text's byte order mark.
int dovrik_diff_apply(const char* text, size_t len, const dovrik_diff_result_t* diff,
                      dovrik_arena_t* arena, char** out_text, size_t* out_len,
                      dovrik_diff_misfit_t* misfit = nullptr);

// Applies one hunk at the fitting place nearest to its stated one. Context lines keep the bytes
// they have in the text. `loose` leaves blanks at both ends of lines out of the comparison.
int dovrik_diff_apply_hunk_ex(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                              int loose, dovrik_arena_t* arena, char** out_text, size_t* out_len);
int dovrik_diff_apply_hunk(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                           dovrik_arena_t* arena, char** out_text, size_t* out_len);

// Writes a conflict block at the hunk's stated place: the text's own lines, then the hunk's new
// ones, between markers with the two labels (NULL: none).
int dovrik_diff_merge_hunk(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                           const char* first_label, const char* second_label, dovrik_arena_t* arena,
                           char** out_text, size_t* out_len);

// ---- The two steps of the above, for callers with rules of their own: place every hunk, then
// write the text once.

struct dovrik_diff_place_t {
  const dovrik_diff_hunk_t* hunk;
  int32_t line;          // first line of the text that the hunk covers
  int32_t count;         // how many it covers, without the context behind its last change
  bool other_line_ends;  // the text fits but for its CRs: new lines take the text's line ends
  bool conflict;         // write a conflict block instead of the new lines
};

// Lines of context at the ends of a hunk.
struct dovrik_diff_margins_t {
  int32_t leading = 0, trailing = 0;

  explicit dovrik_diff_margins_t(const dovrik_diff_hunk_t& hunk);
};

// Where a hunk may begin.
struct dovrik_diff_window_t {
  int32_t first = 0, last = INT32_MAX;
  int64_t wanted = 0;
};

// Finds the fitting place in the window that is nearest to the wanted line. `lines` come from
// dovrik_diff_split_text. The end of the place before is the first line for the next hunk, and what
// it lay away from its hunk's old_start is to be added to the next one's.
int dovrik_diff_place_hunk(const dovrik_diff_lines_t* lines, const dovrik_diff_hunk_t* hunk,
                           int loose, dovrik_diff_window_t window, dovrik_diff_place_t* out);

// A text as pieces of others, so that a large one need not be put together to be written out.
// None of them is empty.
using dovrik_diff_pieces_t = std::vector<std::string_view>;

// The text with all places changed, in pieces of the old text, the hunks and the labels, which are
// those of conflict blocks. The places must be in order and not overlap.
dovrik_diff_pieces_t dovrik_diff_change_places(const dovrik_diff_lines_t& lines,
                                               std::span<const dovrik_diff_place_t> places,
                                               const char* first_label = nullptr,
                                               const char* second_label = nullptr);

int dovrik_diff_join(const dovrik_diff_pieces_t& pieces, dovrik_arena_t* arena, char** out_text,
                     size_t* out_len);

// dovrik_diff_split_text with the results of this module.
int dovrik_diff_split_or_fail(const char* text, size_t len, dovrik_arena_t* arena,
                              dovrik_diff_lines_t* lines);
