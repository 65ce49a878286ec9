// text/diff_format.h — writes differences in the classic formats.
//
// Each writer returns a NUL-terminated text in the arena: "" for equal texts, NULL when memory runs
// out or the thread is interrupted. `old_lines` and `new_lines` are those the result was computed
// from; context needs the old ones. Negative `context` means 3 lines. Lines may hold NUL bytes:
// *out_len tells where the text ends.
#pragma once

#include "text/diff.h"

struct dovrik_regex_t;

struct dovrik_diff_format_opts_t {
  int32_t tab_width;     // write tabs as blanks up to the next multiple; 0 and less: as they are
  bool minimal;          // not used by the writers
  bool show_c_function;  // head each block with the nearest line above that may begin a function
  const dovrik_regex_t* function_line = nullptr;  // or that matches this
};

// `old_lines`, `new_lines` and `opts` may be NULL.
char* dovrik_diff_format_unified(const dovrik_diff_result_t* result,
                                 const dovrik_diff_lines_t* old_lines,
                                 const dovrik_diff_lines_t* new_lines, int context,
                                 const dovrik_diff_format_opts_t* opts, dovrik_arena_t* arena,
                                 size_t* out_len = nullptr);
char* dovrik_diff_format_context(const dovrik_diff_result_t* result,
                                 const dovrik_diff_lines_t* old_lines,
                                 const dovrik_diff_lines_t* new_lines, int context,
                                 const dovrik_diff_format_opts_t* opts, dovrik_arena_t* arena,
                                 size_t* out_len = nullptr);

char* dovrik_diff_format_normal(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                                size_t* out_len = nullptr, int32_t tab_width = 0);
char* dovrik_diff_format_ed(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                            size_t* out_len = nullptr);
char* dovrik_diff_format_rcs(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                             size_t* out_len = nullptr);

// Both texts merged, with preprocessor conditionals on `macro` around what differs.
char* dovrik_diff_format_ifdef(const dovrik_diff_result_t* result,
                               const dovrik_diff_lines_t* old_lines, const char* macro,
                               dovrik_arena_t* arena, size_t* out_len = nullptr);

// Both texts merged by the formats of GNU diff, each of which may be NULL; that for changes then
// stands in for the old and the new one. In group formats "%<",
// "%>" and "%=" are the old, new and common lines; in line formats "%L" is the line with its
// newline, if it has one, and "%l" without it. Lines without a format all end with a newline.
char* dovrik_diff_format_groups(const dovrik_diff_result_t* result,
                                const dovrik_diff_lines_t* old_lines,
                                const dovrik_diff_lines_t* new_lines, const char* old_group,
                                const char* new_group, const char* changed_group,
                                const char* unchanged_group, const char* line, const char* old_line,
                                const char* new_line, const char* unchanged_line,
                                dovrik_arena_t* arena, size_t* out_len = nullptr);

// ---- From two texts or files in one call, "" when they are equal

// A preview: carriage returns are part of the lines unless all lines of both texts end alike.
char* dovrik_diff_unified(const char* old_text, const char* new_text, const char* old_label,
                          const char* new_label, int context, dovrik_arena_t* arena);
char* dovrik_diff_normal(const char* old_text, const char* new_text, dovrik_arena_t* arena);

// With the paths as labels and the files' times. NULL also when the files are equal.
char* dovrik_diff_files_unified(const char* old_path, const char* new_path, int context,
                                dovrik_arena_t* arena);
