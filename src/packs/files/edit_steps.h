// packs/files/edit_steps.h — what the tools that edit existing files have in common.
#pragma once

#include <sys/stat.h>

#include <string>

#include "base/buffer.h"
#include "packs/pack_call.h"
#include "text/edit_match.h"

inline constexpr size_t DOVRIK_EDIT_MAX_FILE = size_t{1} << 30;

// Why the file must not be edited before it was read, or NULL. One that has changed since is fine:
// the edit itself must still fit.
const char* dovrik_edit_unread(const dovrik_tool_ctx_t* ctx, const char* path);

// For calls that edit several files: adds such a file, as `name`, with its reason to *list, so that
// one refusal names them all.
void dovrik_edit_list_unread(const dovrik_tool_ctx_t* ctx, const char* path,
                             const std::string& name, std::string* list);

// Before a call replaces a text that the model doesn't know: the diff for its answer, or why there
// is none. "" when the file has this very content.
const char* dovrik_edit_lost_diff(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                  const char* path, const struct stat& old,
                                  std::string_view content);

// Before a file is removed or replaced by another: what the answer says when somebody has changed
// it since the model read it, with the text that goes. "" otherwise.
const char* dovrik_edit_parting_text(const dovrik_pack_call_t& call, const char* path);

// A step for one file, which finds what forbids an edit without looking into the file. A dry run
// may preview an unread file: *warning is then the line to begin its answer with.
int dovrik_edit_check_file(const dovrik_pack_call_t& call, const char* tool, const char* path,
                           const char** warning);

// A file's text on its way through edits. Each step frees the text of the one before.
class dovrik_edit_draft_t {
 public:
  enum outcome_t { done, bad_mode, match_failed, not_found, ambiguous, replacement_failed };

  dovrik_buffer_t original;
  struct stat seen;
  int replacements = 0;
  // Of the last step:
  int matches = 0, code = 0;
  std::string message;  // why it failed; where an ambiguous text first stands

  ~dovrik_edit_draft_t() { free(edited_.data); }

  int load(const dovrik_pack_call_t& call, const char* path);  // 0, or the call's result

  // `edit` has "old_string", "new_string", "replace_all", "match_mode" and the members below.
  outcome_t apply(const dovrik_json_t* edit);

  // After not_found: says where the edit's text comes closest, and shows that to `ctx` (may be
  // NULL).
  const char* nearest_miss(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                           const std::string& label, const char* path,
                           const dovrik_json_t* edit) const;

  std::string_view text() const {
    return replacements ? std::string_view(edited_.data, edited_.len) : original.view();
  }

 private:
  dovrik_match_out_t edited_ = {};
  std::string_view elsewhere_;  // the edit's text, where only its location leaves it out
};

// For previews: shows the user the diff between the file and a text. False when it can't.
bool dovrik_edit_show_change(const dovrik_tool_ctx_t* ctx, const char* path,
                             std::string_view after);

// The members "match_options" and "location" of a schema.
// clang-format off
#define DOVRIK_EDIT_MATCH_SCHEMA \
  R"json("match_options":{"type":"object","additionalProperties":false,"properties":{)json" \
  R"json("case_sensitive":{"type":"boolean","default":true},)json" \
  R"json("ignore_whitespace":{"type":"boolean","default":false},)json" \
  R"json("ignore_indent":{"type":"boolean","default":false},)json" \
  R"json("normalize_unicode":{"type":"boolean","default":false},)json" \
  R"json("normalize_crlf":{"type":"boolean","default":true},)json" \
  R"json("normalize_escape":{"type":"boolean","default":false},)json" \
  R"json("fuzzy_threshold":{"type":"integer","minimum":50,"maximum":100,"default":85},)json" \
  R"json("regex_flags":{"type":"string","default":"","description":"POSIX ERE flags: 'i' (case-insensitive), 'm' (multi-line, ^/$ match line boundaries)"}}},)json" \
  R"json("location":{"type":"object","additionalProperties":false,"properties":{)json" \
  R"json("line_start":{"type":"integer","minimum":1},)json" \
  R"json("line_end":{"type":"integer","minimum":1},)json" \
  R"json("after_marker":{"type":"string"},)json" \
  R"json("before_marker":{"type":"string"},)json" \
  R"json("nth_occurrence":{"type":"integer","minimum":1}}})json"
// clang-format on
