// text/context_patch.h — patches between "*** Begin Patch" and "*** End Patch", whose hunks are
// found by their text alone.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Views point into the patch.
struct dovrik_context_patch_op_t {
  enum kind_t { ADD, DELETE, UPDATE } kind;
  std::string path;
  std::string move_path = {};                // of an UPDATE; empty when the file stays
  std::string content = {};                  // of an ADD
  std::vector<std::string_view> hunks = {};  // of an UPDATE: lines with their marks
};

struct dovrik_context_patch_t {
  std::vector<dovrik_context_patch_op_t> ops;
  std::string error;  // empty when the patch is sound
};

dovrik_context_patch_t dovrik_context_patch_parse(std::string_view text);

enum {
  DOVRIK_CONTEXT_HUNK_NOT_FOUND = -1,
  DOVRIK_CONTEXT_HUNK_AMBIGUOUS = -2,
  DOVRIK_CONTEXT_HUNK_CUT_LINE = -3,  // found, but the rest of a line would move to another one
};

// Replaces the one place that holds the hunk's old lines: whole lines, or where there are none
// such, a part of a line, which must stay or be replaced. LF fits CR LF, and new lines end as those
// that they replace. 0, or one of the codes above with what was looked for in *old_block.
int dovrik_tools_context_patch_apply_hunk(std::string* text, std::string_view hunk,
                                          std::string* old_block);
