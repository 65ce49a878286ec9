/*
 * Checks whether an existing file may be edited, carries its text through a chain of edits and
 * words the answers for those that fail. The file on disk is checked first, then loaded into a
 * draft, where each edit works on the text that the one before left. The draft's methods share
 * that text, the counts and the message of the last failure, so a miss has to be explained before
 * the next edit runs. The edited file is not written here: the draft only holds the new text, and
 * a preview goes through a temporary file.
 */
#include "packs/files/edit_steps.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "base/arena.h"
#include "base/clock.h"
#include "tools/files/change_diff.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/permission/approval.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_diag.h"

namespace {

// Where the text stands, as "lines 2, 4, 6": three places at most.
std::string first_lines(std::string_view text, const dovrik_match_result_t& found) {
  std::string lines = found.count > 1 ? "lines " : "line ";
  // `count` can exceed the places kept in `starts`, so the smaller of the two ends the loop: four
  // matches with three places kept still list three. Two matches on one line name that line twice.
  for (int i = 0; i < std::min<int>(found.count, std::size(found.starts)); i++)
    lines.append(i ? ", " : "")
        .append(std::to_string(line_of_offset(text.data(), text.size(), found.starts[i])));
  return lines;
}

}  // namespace

const char* dovrik_edit_unread(const dovrik_tool_ctx_t* ctx, const char* path) {
  const char* reason = nullptr;
  // Only -1 refuses. Other results of the check, like a missing context, let the edit go on.
  // Callers take NULL as leave to edit, and a refusal also points the model to read_file as its
  // next tool.
  if (!ctx || dovrik_read_paths_check(ctx->read_paths, path, 0, &reason) != -1) return nullptr;
  if (ctx->next_tool) *ctx->next_tool = "read_file";
  return reason;
}

void dovrik_edit_list_unread(const dovrik_tool_ctx_t* ctx, const char* path,
                             const std::string& name, std::string* list) {
  if (const char* reason = dovrik_edit_unread(ctx, path))
    *list += (list->empty() ? "" : "\n") + name + ": " + reason;
}

const char* dovrik_edit_lost_diff(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                  const char* path, const struct stat& old,
                                  std::string_view content) {
  // 4 << 20 is 4194304 bytes, and a file of just that size is still shown. The size comes from the
  // caller's `old`, while the read permission is tested first, because a diff would reveal the old
  // text.
  constexpr off_t max_shown = 4 << 20;  // more would take long, and nobody writes it again by hand
  if (!dovrik_tools_perm_may_read(ctx, path, nullptr)) return "[it may not be read]\n";
  return old.st_size > max_shown ? "[too much to be shown]\n"
                                 : dovrik_tools_preview_change(path, content, arena);
}

const char* dovrik_edit_parting_text(const dovrik_pack_call_t& call, const char* path) {
  struct stat now;
  // lstat, because removing a symbolic link takes no text away: the link is not a regular file and
  // gives "".
  if (!call.ctx || lstat(path, &now) != 0 || !S_ISREG(now.st_mode) ||
      !dovrik_read_paths_is_outdated(call.ctx->read_paths, path, dovrik_clock_ns(now.st_mtim)))
    return "";
  // Comparing with an empty text makes the diff list all that the file holds. It reads the file,
  // so it has to run before the removal.
  return dovrik_arena_sprintf(
             call.arena,
             "\n%s had changed since you read it. Put back what should stay. It held:\n%s", path,
             dovrik_edit_lost_diff(call.ctx, call.arena, path, now, ""))
             ?: "";
}

int dovrik_edit_check_file(const dovrik_pack_call_t& call, const char* tool, const char* path,
                           const char** warning) {
  struct stat status;
  if (stat(path, &status) != 0) return call.answer(-1, "%s: %s", path, strerror(errno));
  if (!S_ISREG(status.st_mode)) return call.answer(-1, "%s: not a regular file", path);
  if (size_t(status.st_size) > DOVRIK_EDIT_MAX_FILE)
    return call.answer(-1, "%s: file too large", path);
  // A reason can only come back when there is a context, so `call.ctx` needs no test of its own
  // further down.
  const char* reason = dovrik_edit_unread(call.ctx, path);
  if (!reason) return 0;
  // *warning is set on this path alone, so the caller must give it a value beforehand.
  if (call.dry_run()) {
    *warning =
        "[dry_run warning] target file was not recorded as read in this session; a real edit "
        "would be rejected until read_file succeeds.\n";
    return 0;
  }
  char hint[512] = "";
  dovrik_read_paths_hint(call.ctx->read_paths, path, hint, sizeof hint);
  return call.answer(-1, "%s: %s: %s (%s)", tool, path, reason, hint);
}

int dovrik_edit_draft_t::load(const dovrik_pack_call_t& call, const char* path) {
  // The limit applies again here, since the file may have grown after it was checked. Failures
  // arrive as negative errno values, hence strerror(-rc).
  const int rc = dovrik_tools_load_file(path, DOVRIK_EDIT_MAX_FILE, &original, &seen);
  if (rc == 0) return 0;
  if (rc == -EFBIG) return call.answer(-1, "%s: file too large", path);
  return call.answer(-1, "%s: %s%s", path, rc == -EIO ? "read error: " : "", strerror(-rc));
}

dovrik_edit_draft_t::outcome_t dovrik_edit_draft_t::apply(const dovrik_json_t* edit) {
  dovrik_match_mode_t mode;
  dovrik_match_options_t options;
  dovrik_match_location_t location;
  if (dovrik_match_mode_parse(dovrik_json_str(dovrik_json_object_get(edit, "match_mode"), nullptr),
                              &mode) != 0)
    return bad_mode;
  dovrik_match_options_parse(edit, &options);
  dovrik_match_location_parse(edit, &location);
  // `now` looks into the draft's present text and is used until the replacement is done, which is
  // why the new text is built in `next` and not in place.
  const std::string_view now = text(), from = dovrik_pack_text(edit, "old_string"),
                         to = dovrik_pack_text(edit, "new_string");
  const bool all = dovrik_pack_flag(edit, "replace_all");
  const dovrik_arena_scope_t scratch;
  dovrik_match_result_t result;
  code = dovrik_match_find(scratch, now.data(), now.size(), from.data(), from.size(), mode,
                           &options, &location, &result);
  if (code != 0) {
    message = result.message ? result.message : "unknown error";
    return match_failed;
  }
  // May be above 0 though nothing was found: with 'nth_occurrence' 5 and three matches it is 3.
  // The second search below overwrites `result` but not this count, which the message needs.
  matches = result.count;
  if (!result.found) {
    const bool is_text = mode != DOVRIK_MATCH_REGEX && mode != DOVRIK_MATCH_FUZZY;
    if (is_text && dovrik_json_object_get(edit, "location") &&
        dovrik_match_find(scratch, now.data(), now.size(), from.data(), from.size(), mode, &options,
                          nullptr, &result) == 0 &&
        result.found) {
      // A view and not a copy, so it lasts only as long as the present text.
      elsewhere_ = now.substr(result.offset, result.length);
      message = matches > 0 ? "'nth_occurrence' asks for more than the " + std::to_string(matches) +
                                  " that 'location' covers"
                            : "'location' leaves it out: it stands in " + first_lines(now, result);
    }
    return not_found;
  }
  // Several matches are fine when all are to be replaced or one is picked by number; 0 means that
  // no number was given.
  if (matches > 1 && !all && location.nth_occurrence == 0) {
    message = first_lines(now, result);
    return ambiguous;
  }
  dovrik_match_out_t next = {};
  const int count =
      dovrik_match_replace(scratch, now.data(), now.size(), from.data(), from.size(), to.data(),
                           to.size(), mode, &options, &location, all, &next);
  if (count > 0) {
    // After the swap `next` holds the text of the step before, which the free below releases; at
    // the first edit that is NULL. The raised `replacements` is what makes text() turn from the
    // original to the edited text.
    std::swap(edited_, next);
    replacements += count;
  }
  free(next.data);
  if (count < 0 && next.message) {
    code = count;
    message = next.message;
    return match_failed;
  }
  // A count of 0, or a negative one without a message, ends as replacement_failed, and the draft
  // keeps its former text.
  return count > 0 ? done : replacement_failed;
}

const char* dovrik_edit_draft_t::nearest_miss(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                              const std::string& label, const char* path,
                                              const dovrik_json_t* edit) const {
  // When only the location ruled the text out, the place where it does stand is the better thing
  // to show, and the message from apply() follows the sentence.
  const std::string_view from =
      elsewhere_.empty() ? dovrik_pack_text(edit, "old_string") : elsewhere_;
  const char* sentence = nullptr;
  diag_not_found(ctx, arena, label.c_str(), "old_string", path, from.data(), from.size(),
                 text().data(), text().size(), &sentence);
  if (elsewhere_.empty()) return sentence;
  return dovrik_arena_sprintf(arena, "%s. %s", sentence, message.c_str());
}

bool dovrik_edit_show_change(const dovrik_tool_ctx_t* ctx, const char* path,
                             std::string_view after) {
  char scratch[DOVRIK_PATH_CAP];
  if (dovrik_tools_approval_temp_file(after.data(), after.size(), scratch, sizeof scratch) != 0)
    return false;
  // The result is kept until the temporary file is gone, so that it is removed whether or not the
  // diff could be shown.
  const int rc = dovrik_tools_approval_print_diff(path, scratch, ctx, path);
  unlink(scratch);
  return rc >= 0;
}
