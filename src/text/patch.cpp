// All hunks are placed in the old text first and the new text is written once, so the work grows
// with the size of the file plus the distances that hunks have moved.
#include "text/patch.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "platform/fileio.h"
#include "text/patch_header.h"

namespace {

using hunks_t = std::vector<dovrik_diff_hunk_t>;

// Context counts as old and as new, so both counts shrink by what is dropped: 7 lines from 10 on,
// less one at each end, are 5 from 11 on. The lines are shared with the original hunk, not copied.
dovrik_diff_hunk_t without_context(dovrik_diff_hunk_t hunk, int32_t leading, int32_t trailing) {
  hunk.lines += leading;
  hunk.line_count -= leading + trailing;
  hunk.old_start += leading;
  hunk.new_start += leading;
  hunk.old_count -= leading + trailing;
  hunk.new_count -= leading + trailing;
  return hunk;
}

// More fuzz than this changes nothing.
int32_t most_fuzz(const dovrik_diff_hunk_t& hunk, int fuzz) {
  const dovrik_diff_margins_t margins(hunk);
  // place_with() relies on this limit: with more fuzz it would drop changed lines along with the
  // context.
  return std::clamp(fuzz, 0, std::max(margins.leading, margins.trailing));
}

// Gives every hunk its place behind that of the one before, where GNU patch would put it.
class placer_t {
 public:
  placer_t(const dovrik_diff_lines_t& lines, int loose) : lines_(lines), loose_(loose) {}

  // Tries the exact fit first, then one line of fuzz more each time. Only a missing match leads to
  // another try. A hunk that fails leaves the state for the next one as it was.
  int place(const dovrik_diff_hunk_t& hunk, int fuzz) {
    int rc = DOVRIK_ERR_DIFF_NO_MATCH;
    for (int32_t i = 0; i <= most_fuzz(hunk, fuzz) && rc == DOVRIK_ERR_DIFF_NO_MATCH; i++)
      rc = place_with(hunk, i);
    return rc;
  }

  // Passes over `fuzz` lines at the end that has more context, and at the other over what it then
  // has more than that. One that still has less is where the file begins or ends; it begins only
  // where the hunk states line 1.
  int place_with(const dovrik_diff_hunk_t& hunk, int32_t fuzz) {
    if (dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
    const dovrik_diff_margins_t margins(hunk);
    // With 3 lines of context in front, 1 behind and a fuzz of 1, the surplus is -2: leading
    // becomes 1, so one line is dropped, and trailing -1, so the hunk has to end where the file
    // ends.
    const int32_t surplus = fuzz - std::max(margins.leading, margins.trailing);
    const int32_t leading = margins.leading + surplus, trailing = margins.trailing + surplus;
    const int32_t dropped = std::max(leading, 0);
    const dovrik_diff_hunk_t rest = without_context(hunk, dropped, std::max(trailing, 0));
    // Dropped lines still need room behind the hunk before, hence the later first place.
    dovrik_diff_window_t window = {.first = from_ + dropped,
                                   .wanted = int64_t{rest.old_start} + offset_};
    if (leading < 0 && hunk.old_start == 0) window.last = 0;
    if (trailing < 0) window.first = std::max(window.first, lines_.count - rest.old_count);
    dovrik_diff_place_t found;
    if (const int rc = dovrik_diff_place_hunk(&lines_, &rest, loose_, window, &found)) return rc;
    // Later hunks are expected to have moved as far: found at 13 instead of 10, this one makes the
    // next look for its 40 at 43.
    offset_ = found.line - rest.old_start;
    add(found);
    return 0;
  }

  void place_as_conflict(const dovrik_diff_hunk_t& hunk) {
    // Nothing fitted, so the hunk goes where it was expected, but not before the end of the last
    // one nor behind the file. It covers only as many old lines as are left.
    const int32_t line =
        int32_t(std::clamp<int64_t>(int64_t{hunk.old_start} + offset_, from_, lines_.count));
    add({&hunk, line, std::min(hunk.old_count, lines_.count - line), false, true});
  }

  const std::vector<dovrik_diff_place_t>& places() const { return places_; }

 private:
  void add(dovrik_diff_place_t place) {
    place.hunk = &placed_.emplace_back(*place.hunk);
    places_.push_back(place);
    from_ = place.line + place.count;
  }

  const dovrik_diff_lines_t& lines_;
  const int loose_;
  int32_t from_ = 0, offset_ = 0;
  // Copies, since the hunk that place_with() cuts down ends with that call. A deque, because
  // places_ points to its elements and a growing vector would move them.
  std::deque<dovrik_diff_hunk_t> placed_;
  std::vector<dovrik_diff_place_t> places_;
};

// The lines lie on two stacks with the place of the last command between them: a script that works
// from one end to the other moves each line once.
int run_ed_script(const dovrik_diff_lines_t& lines, const hunks_t& commands, hunks_t* rejected,
                  dovrik_diff_pieces_t* out) {
  std::vector<dovrik_diff_line_t> above, below;
  auto shift = [](auto* from, auto* to) {
    to->push_back(from->back());
    from->pop_back();
  };
  for (int32_t i = 0; i < lines.count; i++)
    above.push_back({0, lines.line[i], size_t(lines.len[i]), !dovrik_diff_has_newline(&lines, i)});
  for (const dovrik_diff_hunk_t& command : commands) {
    if (dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
    // Commands count the lines as earlier commands left them. One that reaches past the end is set
    // aside and changes nothing.
    const size_t end = size_t(command.old_start) + size_t(command.old_count);
    if (end > above.size() + below.size()) {
      rejected->push_back(command);
      continue;
    }
    while (above.size() > end) shift(&above, &below);
    while (above.size() < end) shift(&below, &above);
    // For 2 old lines from 4 on, `above` now holds 6; cutting it to 4 removes them, and the new
    // lines go on top.
    above.resize(size_t(command.old_start));
    above.insert(above.end(), command.lines, command.lines + command.line_count);
  }
  above.insert(above.end(), below.rbegin(), below.rend());
  for (const dovrik_diff_line_t& line : above) {
    if (line.len > 0) out->emplace_back(line.text, line.len);
    // A missing newline is kept only at the very end; a line that now has others behind it gets
    // one.
    if (!line.no_newline || &line != &above.back()) out->push_back("\n");
  }
  return 0;
}

// Starts are stored from 0 and written from 1, except that an empty range names the line before
// it: 4 with a count of 2 gives "5,2", with 1 just "5", with 0 "4,0".
std::string range_text(char sign, int32_t start, int32_t count) {
  std::string text = sign + std::to_string(int64_t{start} + (count > 0));
  return count == 1 ? text : text + "," + std::to_string(count);
}

}  // namespace

const char* dovrik_patch_strip_path(const char* path, int n) {
  if (!path) return nullptr;
  // A negative `n` never reaches 0, so all directories go. Slashes in a row count as one: "a//b/c"
  // less 1 is "b/c". When there are fewer than `n`, the last part stays.
  for (; n != 0; n -= n > 0) {
    const char* slash = strchr(path, '/');
    if (!slash) break;
    path = slash + strspn(slash, "/");
  }
  return path;
}

// The sum of both ops less one of them is the other. The lines are changed in place, so any copy
// of the hunk that shares them changes too.
void dovrik_patch_reverse_hunk(dovrik_diff_hunk_t* hunk) {
  if (!hunk) return;
  std::swap(hunk->old_start, hunk->new_start);
  std::swap(hunk->old_count, hunk->new_count);
  for (int32_t i = 0; i < hunk->line_count; i++) {
    int32_t& op = hunk->lines[i].op;
    if (op != DOVRIK_DIFF_CONTEXT) op = DOVRIK_DIFF_DELETE + DOVRIK_DIFF_INSERT - op;
  }
}

void dovrik_patch_reverse_file(dovrik_patch_file_t* file) {
  if (!file) return;
  // Such a script doesn't hold the text it deletes, so it can't be turned round; the mark makes
  // applying it fail.
  if (file->format == DOVRIK_PATCH_ED) file->unsupported = "reversed ed script";
  std::swap(file->old_name, file->new_name);
  std::swap(file->is_new_file, file->is_deleted_file);
  for (int32_t i = 0; i < file->hunk_count; i++) dovrik_patch_reverse_hunk(&file->hunks[i]);
}

int dovrik_patch_apply(const char* text, size_t len, const dovrik_patch_file_t* file, int fuzz,
                       int loose, int merge, const char* merge_label, dovrik_arena_t* arena,
                       char** out_text, size_t* out_len, dovrik_diff_result_t* rejects,
                       int32_t* conflicts) {
  if (!text || !file || !arena || !out_text || !out_len) return DOVRIK_ERR_DIFF_ARGS;
  *out_text = nullptr;
  *out_len = 0;
  const dovrik_arena_scope_t scratch;
  dovrik_diff_lines_t lines;
  if (const int rc = dovrik_diff_split_or_fail(text, len, scratch, &lines)) return rc;
  dovrik_diff_pieces_t pieces;
  const int rc = dovrik_patch_apply_to_lines(lines, file, fuzz, loose, merge, merge_label, arena,
                                             &pieces, rejects, conflicts);
  // When some or all hunks are rejected there is still a text to hand out, so only other errors
  // end here. An error in joining takes precedence over the 1 or the missing match.
  if (rc < 0 && rc != DOVRIK_ERR_DIFF_NO_MATCH) return rc;
  return dovrik_diff_join(pieces, arena, out_text, out_len) ?: rc;
}

int dovrik_patch_apply_to_lines(const dovrik_diff_lines_t& lines, const dovrik_patch_file_t* file,
                                int fuzz, int loose, int merge, const char* merge_label,
                                dovrik_arena_t* arena, dovrik_diff_pieces_t* out,
                                dovrik_diff_result_t* rejects, int32_t* conflicts) {
  out->clear();
  if (rejects) *rejects = {};
  if (conflicts) *conflicts = 0;
  if (file->unsupported) return DOVRIK_ERR_DIFF_UNSUPPORTED;
  hunks_t hunks(file->hunks, file->hunks + file->hunk_count), rejected;
  if (file->format == DOVRIK_PATCH_ED) {
    if (const int rc = run_ed_script(lines, hunks, &rejected, out)) return rc;
  } else {
    // The placer only moves forward, so hunks have to come in the order of their old lines. The
    // sort works on a copy and leaves the patch as it was.
    std::stable_sort(hunks.begin(), hunks.end(),
                     [](const auto& a, const auto& b) { return a.old_start < b.old_start; });
    placer_t placer(lines, loose);
    for (const dovrik_diff_hunk_t& hunk : hunks) {
      const int rc = placer.place(hunk, fuzz);
      if (rc == 0) continue;
      if (rc != DOVRIK_ERR_DIFF_NO_MATCH) return rc;
      if (!merge) {
        rejected.push_back(hunk);
        continue;
      }
      // With `merge` a hunk never counts as rejected, so the result is 0 even with conflicts.
      placer.place_as_conflict(hunk);
      if (conflicts) ++*conflicts;
    }
    *out = dovrik_diff_change_places(lines, placer.places(),
                                     merge_label ? merge_label : file->new_name, file->new_name);
  }
  if (rejected.empty()) return 0;
  if (rejects) {
    // The list moves to the arena, but its lines are still those of `file`, which must live as
    // long.
    auto* copy = dovrik_arena_array<dovrik_diff_hunk_t>(arena, rejected.size());
    if (!copy) return DOVRIK_ERR_DIFF_NO_MEMORY;
    std::copy(rejected.begin(), rejected.end(), copy);
    *rejects = {file->old_name, file->new_name, copy, int32_t(rejected.size()), false, 0, 0};
  }
  return rejected.size() == hunks.size() ? DOVRIK_ERR_DIFF_NO_MATCH : 1;
}

bool dovrik_patch_looks_applied(const dovrik_diff_lines_t& lines, const dovrik_patch_file_t* file,
                                int fuzz, int loose) {
  if (file->hunk_count == 0 || file->format == DOVRIK_PATCH_ED) return false;
  const dovrik_diff_hunk_t& hunk = file->hunks[0];
  if (file->is_deleted_file && hunk.new_count == 0) return false;  // nothing fits anywhere
  // Reversing changes the lines in place, so it gets its own; otherwise the patch itself would be
  // turned round.
  std::vector<dovrik_diff_line_t> own(hunk.lines, hunk.lines + hunk.line_count);
  dovrik_diff_hunk_t reversed = hunk;
  reversed.lines = own.data();
  dovrik_patch_reverse_hunk(&reversed);
  // Only the first hunk is tried, each time on a fresh placer. Forward goes first: a patch that
  // still fits with no more fuzz isn't taken for applied.
  for (int32_t i = 0; i <= most_fuzz(hunk, fuzz); i++) {
    if (placer_t(lines, loose).place_with(hunk, i) == 0) return false;
    if (placer_t(lines, loose).place_with(reversed, i) == 0) return true;
  }
  return false;
}

char* dovrik_patch_format_rejects(const dovrik_patch_file_t* names,
                                  const dovrik_diff_result_t* rejected, dovrik_arena_t* arena,
                                  size_t* out_len) {
  if (!names || !rejected || rejected->hunk_count == 0) return nullptr;
  dovrik_buffer_t out;
  if (names->old_name && names->new_name)
    out.append("--- " + dovrik_patch_quote_name(names->old_name) + "\n+++ " +
               dovrik_patch_quote_name(names->new_name) + "\n");
  for (int32_t h = 0; h < rejected->hunk_count; h++) {
    const dovrik_diff_hunk_t& hunk = rejected->hunks[h];
    out.append("@@ " + range_text('-', hunk.old_start, hunk.old_count) + " " +
               range_text('+', hunk.new_start, hunk.new_count) + " @@\n");
    for (int32_t i = 0; i < hunk.line_count; i++) {
      const dovrik_diff_line_t& line = hunk.lines[i];
      // Indexes by op, so context, deletion and insertion have to be 0, 1 and 2.
      out.append(" -+"[line.op]);
      out.append({line.text, line.len});
      out.append(line.no_newline ? "\n\\ No newline at end of file\n" : "\n");
    }
  }
  char* text = out.copy_to(arena);
  if (text && out_len) *out_len = out.size();
  return text;
}

int dovrik_patch_write_atomic(const char* path, const char* data, size_t len) {
  char resolved[PATH_MAX];
  if (path && realpath(path, resolved)) path = resolved;  // a link stays one
  dovrik_atomic_writer_t writer;
  if (const int rc = dovrik_atomic_writer_open(&writer, path)) return rc;
  struct stat old;
  // fchmod() pays no heed to the umask, so a new file's 0644 has to be cut by it here. An existing
  // file keeps its permission bits.
  const mode_t mode = stat(path, &old) == 0 ? old.st_mode & 0777 : 0644 & ~dovrik_fileio_umask();
  if (fchmod(fileno(writer.file), mode) != 0) {
    const int rc = -errno;
    dovrik_atomic_writer_abort(&writer);
    return rc;
  }
  if (len > 0) fwrite(data, 1, len, writer.file);  // the commit notices a failure
  return dovrik_atomic_writer_commit(&writer, false);
}

int dovrik_patch_apply_file(const char* path, const char* patch_text, int strip,
                            dovrik_arena_t* arena, char** out_message) {
  if (!path || !patch_text || !arena) return DOVRIK_ERR_DIFF_ARGS;
  auto say = [&](int rc, const char* what, bool with_reason = false) {
    if (out_message)
      *out_message = dovrik_arena_sprintf(arena, "%s %s%s%s", what, path, with_reason ? ": " : "",
                                          with_reason ? strerror(-rc) : "");
    return rc;
  };
  if (out_message) *out_message = nullptr;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return DOVRIK_ERR_DIFF_NO_MEMORY;
  dovrik_patch_set_t set;
  if (const int rc = dovrik_patch_parse(patch_text, DOVRIK_PATCH_AUTO, scratch, &set)) return rc;
  const auto* file = std::find_if(set.files, set.files + set.count, [&](const auto& section) {
    const char* name = section.is_new_file ? section.new_name : section.old_name;
    return name && strcmp(dovrik_patch_strip_path(name, strip), path) == 0;
  });
  if (file == set.files + set.count)
    return say(DOVRIK_ERR_DIFF_NO_MATCH, "no patch section found for");

  struct stat there;
  // lstat() also finds a link that points nowhere, which stat() would report as missing.
  if (file->is_new_file && lstat(path, &there) == 0) return say(-EEXIST, "cannot write", true);
  size_t len = 0;
  const char* text = file->is_new_file ? "" : dovrik_diff_read_file(path, scratch, &len);
  if (!text) return say(errno ? -errno : -EIO, "cannot read", true);
  char* patched;
  int rc = dovrik_patch_apply(text, len, file, 2, 0, 0, nullptr, scratch, &patched, &len, nullptr);
  // A 1, for some hunks rejected, becomes a failure here, so the file is written only when all of
  // them fit.
  if (rc != 0) return say(rc < 0 ? rc : DOVRIK_ERR_DIFF_NO_MATCH, "patch failed for");
  // A file with text left after its deletion is written back, not removed.
  if (file->is_deleted_file && len == 0)
    return unlink(path) == 0 ? say(0, "removed") : say(-errno, "cannot write", true);
  rc = dovrik_patch_write_atomic(path, patched, len);
  return rc == 0 ? say(0, "patched") : say(rc, "cannot write", true);
}
