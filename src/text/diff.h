// text/diff.h — line differences between two texts.
//
// One comparison goes: read both files, test them for binary content, split both, compute; with
// comparison options first normalise both sides and compute with dovrik_diff_normalized_equal; then
// filter, and hand the result to a writer of diff_format.h. Results live in the caller's arena,
// scratch memory is gone on return. Line numbers in records start at 0.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;

// Shared by diff.h and diff_hunk.h and by everything that reads patches.
enum {
  DOVRIK_ERR_DIFF_NO_MATCH = -1020,
  DOVRIK_ERR_DIFF_ARGS = -1021,
  DOVRIK_ERR_DIFF_INTERRUPTED = -1022,
  DOVRIK_ERR_DIFF_MALFORMED = -1023,
  DOVRIK_ERR_DIFF_NO_MEMORY = -12
};

// A text split into lines, which point into the text.
struct dovrik_diff_lines_t {
  const char** line;
  int32_t* len;  // without the line end
  int32_t count;
  bool last_line_has_newline;
};

enum { DOVRIK_DIFF_CONTEXT = 0, DOVRIK_DIFF_DELETE = 1, DOVRIK_DIFF_INSERT = 2 };

struct dovrik_diff_line_t {
  int32_t op;
  const char* text;  // NUL-terminated, without the line end
  size_t len;
  bool no_newline;  // the last line of a file that does not end with a newline
};

// Counts are the lines of one side that the hunk covers. When a count is 0, that side's start is
// the number of lines before the place. Computed hunks hold no CONTEXT lines, deletions come first;
// parsed hunks hold all three kinds.
struct dovrik_diff_hunk_t {
  int32_t old_start;
  int32_t old_count;
  int32_t new_start;
  int32_t new_count;
  dovrik_diff_line_t* lines;
  int32_t line_count;
};

struct dovrik_diff_result_t {
  const char* old_label;  // for the headers; NULL: no header line
  const char* new_label;
  dovrik_diff_hunk_t* hunks;  // in increasing position
  int32_t hunk_count;
  bool no_change;
  int64_t old_mtime;  // seconds since the epoch, written behind the labels; 0: none
  int64_t new_mtime;
};

// Tells whether a line ends with a newline; only the last one may not.
inline bool dovrik_diff_has_newline(const dovrik_diff_lines_t* lines, int32_t index) {
  return index + 1 < lines->count || lines->last_line_has_newline;
}

// ---- Input

// Splits at line feeds only: what comparisons need whose result is applied to the file again. NUL
// and CR are bytes like others. 0, or -1 when memory runs out or the thread is interrupted.
int dovrik_diff_split_text(const char* text, size_t len, dovrik_arena_t* arena,
                           dovrik_diff_lines_t* out);

// Splits a NUL-terminated text at LF, CR LF and CR, so that texts compare equal whatever their line
// ends: for previews.
int dovrik_diff_split_lines(const char* text, dovrik_arena_t* arena, dovrik_diff_lines_t* out);

// Reads a whole regular file into the arena, NUL-terminated. NULL with errno on failure.
char* dovrik_diff_read_file(const char* path, dovrik_arena_t* arena, size_t* out_len);

// 1 when there is a NUL byte among the first 8192 bytes.
int dovrik_diff_is_binary(const char* buf, size_t len);

// ---- Comparison. 0, or -1: no memory, interrupted, or more than INT32_MAX lines in both texts
// together. Memory grows with the number of lines, not with the number of changes.

// Finds a short list of changes. A last line without newline differs from the same line with one.
int dovrik_diff_compute(const dovrik_diff_lines_t* old_lines, const dovrik_diff_lines_t* new_lines,
                        dovrik_arena_t* arena, dovrik_diff_result_t* out);

// Non-zero when the two lines count as equal. Must be an equivalence.
using dovrik_diff_line_cmp_fn = int (*)(const dovrik_diff_lines_t* old_lines, int32_t old_index,
                                        const dovrik_diff_lines_t* new_lines, int32_t new_index,
                                        void* user);

// The same with the caller's idea of equal lines. dovrik_diff_normalized_equal is as fast as no
// comparator; others are called for every pair of lines that meets.
int dovrik_diff_compute_cmp(const dovrik_diff_lines_t* old_lines,
                            const dovrik_diff_lines_t* new_lines, dovrik_arena_t* arena,
                            dovrik_diff_result_t* out, dovrik_diff_line_cmp_fn cmp, void* user);

// ---- Comparison options

struct dovrik_diff_normalize_opts_t {
  bool ignore_case;            // ASCII letters
  bool ignore_all_space;       // drop white space
  bool ignore_space_change;    // runs of white space are one blank, none at the line's end
  bool ignore_trailing_space;  // none at the line's end
  bool ignore_tab_expansion;   // tabs are blanks up to the next multiple of 8 columns
  bool strip_trailing_cr;
};

// Normalised copy of one line. Returns its length, or -1 when it does not fit into `cap` with its
// NUL. NULL options copy the line. Tabs are not expanded here.
int dovrik_diff_normalize_line(const char* src, size_t len, char* dst, size_t cap,
                               const dovrik_diff_normalize_opts_t* opts);

// Normalised copies of all lines of a text. 0, or -1 without memory.
int dovrik_diff_compute_normalized(const dovrik_diff_lines_t* lines, dovrik_arena_t* arena,
                                   const dovrik_diff_normalize_opts_t* opts,
                                   const char*** out_texts, int32_t** out_lens);

struct dovrik_diff_norm_lines_t {
  const char** old_texts;
  int32_t* old_lens;
  const char** new_texts;
  int32_t* new_lens;
  // Set it with ignore_all_space, ignore_space_change and ignore_trailing_space: then a missing
  // newline at the end of the file is no difference.
  bool ignore_missing_newline;
};

// The comparator for normalised lines; `user` is a dovrik_diff_norm_lines_t.
int dovrik_diff_normalized_equal(const dovrik_diff_lines_t* old_lines, int32_t old_index,
                                 const dovrik_diff_lines_t* new_lines, int32_t new_index,
                                 void* user);

// ---- Filter

// Non-zero when a changed line (op DELETE or INSERT) is to be ignored.
using dovrik_diff_line_match_fn = int (*)(const char* text, size_t len, void* user, int op);

struct dovrik_diff_filter_opts_t {
  int32_t ignore_blank_lines;
  dovrik_diff_line_match_fn match;  // may be NULL
  void* match_user;
};

// Drops the hunks whose changed lines can all be ignored. The result shares lines and labels with
// `in`. 0, or -1 without memory.
int dovrik_diff_filter(const dovrik_diff_result_t* in, dovrik_arena_t* arena,
                       const dovrik_diff_filter_opts_t* opts, dovrik_diff_result_t* out);
