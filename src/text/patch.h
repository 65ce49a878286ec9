// text/patch.h — reads patches of several files in four formats and applies them, forgivingly.
//
// Lines end with LF; a CR before it belongs to the line. What comes out lives in the caller's
// arena. Failures are the DOVRIK_ERR_DIFF_ codes unless said otherwise.
#pragma once

#include <string_view>

#include "text/diff_hunk.h"

enum {
  DOVRIK_PATCH_AUTO = 0,
  DOVRIK_PATCH_UNIFIED = 1,
  DOVRIK_PATCH_CONTEXT = 2,
  DOVRIK_PATCH_NORMAL = 3,
  DOVRIK_PATCH_ED = 4
};

enum { DOVRIK_ERR_DIFF_UNSUPPORTED = -1024 };

// What a patch says about one file.
struct dovrik_patch_file_t {
  const char* old_name;  // whole, without git's quotes; NULL in normal diffs and ed scripts
  const char* new_name;
  dovrik_diff_hunk_t* hunks;  // those of an ed script hold only the new lines
  int32_t hunk_count;         // 0 also for git's empty files and changes of mode
  bool is_new_file;           // by "/dev/null", by git's word, or as `diff -N` marks it
  bool is_deleted_file;
  bool sets_mode;  // git asks for other permission bits than a plain file has or had
  int format;
  // NULL, or what the section is when no change of lines can do it justice: "rename", "copy",
  // "link", "binary file", "reversed ed script". Such a section can't be applied.
  const char* unsupported;
};

struct dovrik_patch_set_t {
  dovrik_patch_file_t* files;
  int32_t count;
};

// ---- Reading

// The format of the first complete header or command; DOVRIK_PATCH_AUTO when there is none.
int dovrik_patch_detect_format(std::string_view text);

// Reads all sections and passes over the text around them. A hunk with fewer lines than it has
// announced, with more changes or without numbers is malformed, and so is a mix of unified and
// context sections. Normal diffs and ed scripts give one section at most.
int dovrik_patch_parse(std::string_view text, int format, dovrik_arena_t* arena,
                       dovrik_patch_set_t* out);

// Reads the unified diff of exactly one file. Passes over what stands in front of it, and behind
// its hunks over text that can't be a change or begin another file: that is malformed. Labels lose
// a leading "a/" or "b/".
int dovrik_diff_parse_unified(const char* text, dovrik_arena_t* arena, dovrik_diff_result_t* out);

// The path behind its first `n` components, at least its last one; that alone for n < 0.
const char* dovrik_patch_strip_path(const char* path, int n);

// Exchange the old and the new side.
void dovrik_patch_reverse_hunk(dovrik_diff_hunk_t* hunk);
void dovrik_patch_reverse_file(dovrik_patch_file_t* file);

// ---- Applying

// Places the hunks from the top down by the rules of GNU patch, each as near as possible to where
// it is expected. One that does not fit may give up `fuzz` lines of context at either end. One that
// has less context behind its change than before it, by more than the fuzz, fits only at the end of
// the text. `loose` leaves blanks at the ends of lines out of the comparison. A hunk that fits
// nowhere goes to `rejects` (may be NULL), or with `merge` becomes a conflict block and counts
// toward `conflicts` (may be NULL). Ed scripts go by line number, in their own order.
//
// 0 when no hunk was rejected, 1 when some were, DOVRIK_ERR_DIFF_NO_MATCH when all were: in these
// three cases *out_text is the patched text.
int dovrik_patch_apply(const char* text, size_t len, const dovrik_patch_file_t* file, int fuzz,
                       int loose, int merge, const char* merge_label, dovrik_arena_t* arena,
                       char** out_text, size_t* out_len, dovrik_diff_result_t* rejects,
                       int32_t* conflicts = nullptr);

// The same for a text that dovrik_diff_split_text has split, and without a copy of it: the pieces
// point into it, the section and the label.
int dovrik_patch_apply_to_lines(const dovrik_diff_lines_t& lines, const dovrik_patch_file_t* file,
                                int fuzz, int loose, int merge, const char* merge_label,
                                dovrik_arena_t* arena, dovrik_diff_pieces_t* out,
                                dovrik_diff_result_t* rejects, int32_t* conflicts);

// Tells whether the first hunk fits in reverse with less fuzz than as it stands.
bool dovrik_patch_looks_applied(const dovrik_diff_lines_t& lines, const dovrik_patch_file_t* file,
                                int fuzz, int loose);

// The text of a reject file, a unified diff. NULL without rejected hunks or memory.
char* dovrik_patch_format_rejects(const dovrik_patch_file_t* names,
                                  const dovrik_diff_result_t* rejected, dovrik_arena_t* arena,
                                  size_t* out_len = nullptr);

// ---- Files

// Replaces the file whole and keeps its permission bits. 0 or a negative errno.
int dovrik_patch_write_atomic(const char* path, const char* data, size_t len);

// Applies the first section that names `path` after stripping, with fuzz 2: all of it, or nothing.
// Also fails with a negative errno. *out_message (may be NULL) words the outcome; it stays NULL
// when the patch can't be read.
int dovrik_patch_apply_file(const char* path, const char* patch_text, int strip,
                            dovrik_arena_t* arena, char** out_message);
