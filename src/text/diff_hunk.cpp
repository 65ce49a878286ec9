/*
 * Fits the hunks of a diff into a text and builds the changed text, in two steps. Placing looks
 * for the lines a hunk expects, nearest to where it should be. Writing then walks the text once
 * and gathers views of kept lines, new lines and markers, which are copied only when they are
 * joined. The entry points differ in how they place: all hunks in order, one hunk alone, or one at
 * its stated line without a search, as a conflict. The views point into the text, the hunks and
 * the labels, so these must outlive the pieces.
 */
#include "text/diff_hunk.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/split.h"
#include "base/utf8.h"

namespace {

// ---- Placing

std::string_view without_cr(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

struct comparison_t {
  bool loose;
  bool any_line_end;

  // The CR has to go before the comparison because it is part of the line: with `any_line_end`,
  // `a\r` equals `a`. Only one is taken off.
  bool equal(std::string_view a, std::string_view b) const {
    if (any_line_end) {
      a = without_cr(a);
      b = without_cr(b);
    }
    return loose ? dovrik_trimmed(a) == dovrik_trimmed(b) : a == b;
  }
};

std::string_view line_at(const dovrik_diff_lines_t& lines, int32_t i) {
  return {lines.line[i], static_cast<size_t>(lines.len[i])};
}

// The bytes of whole lines, with their line ends.
std::string_view span(const dovrik_diff_lines_t& lines, int32_t from, int32_t to) {
  // Also keeps `to - 1` from becoming -1 when nothing is asked for at the start of the text.
  if (from >= to) return {};
  const char* end = lines.line[to - 1] + lines.len[to - 1];
  // A line's length leaves its LF out, so the last one is added here; those in between are covered
  // because the lines lie one behind the other in the text.
  if (dovrik_diff_has_newline(&lines, to - 1)) end++;
  return {lines.line[from], static_cast<size_t>(end - lines.line[from])};
}

// Number of the hunk's lines up to its last change. The context behind is only there to be found:
// the next hunk may show it again.
int32_t changed_end(const dovrik_diff_hunk_t& hunk) {
  // For the lines ` a`, `-b`, `+X`, ` c` this goes from 4 to 3.
  int32_t end = hunk.line_count;
  while (end > 0 && hunk.lines[end - 1].op == DOVRIK_DIFF_CONTEXT) end--;
  return end;
}

// ---- Writing

class writer_t {
 public:
  // The first line decides for the whole text; an empty text gets LF. Only a reference to the
  // lines is kept, so they must outlive the writer.
  explicit writer_t(const dovrik_diff_lines_t& lines)
      : lines_(lines),
        newline_(lines.count > 0 && line_at(lines, 0).ends_with('\r') ? "\r\n" : "\n") {}

  void copy(int32_t from, int32_t to) { put(span(lines_, from, to)); }

  void replace(const dovrik_diff_place_t& place) {
    const int32_t end = changed_end(*place.hunk);
    int32_t at = place.line;
    for (int32_t i = 0; i < end; i++) {
      const dovrik_diff_line_t& line = place.hunk->lines[i];
      if (line.op == DOVRIK_DIFF_CONTEXT) copy(at, at + 1);
      if (line.op != DOVRIK_DIFF_INSERT) {
        at++;
        continue;
      }
      std::string_view text(line.text, line.len);
      // Takes the diff's CR off before the text's line end is added. Otherwise a CR LF diff would
      // bring CRs into an LF text, or double them. When the text fits as it is, a CR is already
      // part of the line and LF is enough.
      if (place.other_line_ends) text = without_cr(text);
      begin_line();
      add(text);
      if (!line.no_newline) add(place.other_line_ends ? newline_ : "\n");
    }
  }

  // Goes through the whole hunk, with the context behind the last change, because the place of a
  // conflict covers all old lines. Each line gets an LF, even one marked as having no newline, so
  // that the next marker starts on a line of its own.
  void conflict(const dovrik_diff_place_t& place, const char* first, const char* second) {
    marker("<<<<<<< ", first);
    copy(place.line, place.line + place.count);
    marker("=======", nullptr);
    for (int32_t i = 0; i < place.hunk->line_count; i++) {
      const dovrik_diff_line_t& line = place.hunk->lines[i];
      if (line.op == DOVRIK_DIFF_DELETE) continue;
      add({line.text, line.len});
      add("\n");
    }
    marker(">>>>>>> ", second);
  }

  dovrik_diff_pieces_t finish() { return std::move(out_); }

 private:
  // A line without newline that turns out not to be the last one gets it after all.
  void begin_line() {
    // Reading the last byte relies on `add` never storing an empty piece.
    if (!out_.empty() && out_.back().back() != '\n') add(newline_);
  }

  void add(std::string_view piece) {
    if (!piece.empty()) out_.push_back(piece);
  }

  void put(std::string_view lines) {
    if (lines.empty()) return;
    begin_line();
    add(lines);
  }

  void marker(const char* text, const char* label) {
    begin_line();
    add(text);
    if (label) add(label);
    add("\n");
  }

  const dovrik_diff_lines_t& lines_;
  const std::string_view newline_;  // what the text ends its lines with
  dovrik_diff_pieces_t out_;
};

}  // namespace

dovrik_diff_margins_t::dovrik_diff_margins_t(const dovrik_diff_hunk_t& hunk) {
  const int32_t n = hunk.line_count;
  while (leading < n && hunk.lines[leading].op == DOVRIK_DIFF_CONTEXT) leading++;
  // Counts only what `leading` has left over: in a hunk of nothing but context, `trailing` stays
  // 0.
  while (leading + trailing < n && hunk.lines[n - 1 - trailing].op == DOVRIK_DIFF_CONTEXT)
    trailing++;
}

int dovrik_diff_place_hunk(const dovrik_diff_lines_t* lines, const dovrik_diff_hunk_t* hunk,
                           int loose, dovrik_diff_window_t window, dovrik_diff_place_t* out) {
  if (!lines || !hunk || !out || window.first < 0 || hunk->old_start < 0)
    return DOVRIK_ERR_DIFF_ARGS;
  // What the text has to contain: context and deleted lines. All of them are compared, but
  // `covered` counts only those up to the last change, and that is what the place reports.
  std::vector<std::string_view> old_side;
  int32_t covered = 0;
  const int32_t changed = changed_end(*hunk);
  for (int32_t i = 0; i < hunk->line_count; i++) {
    if (hunk->lines[i].op == DOVRIK_DIFF_INSERT) continue;
    old_side.push_back({hunk->lines[i].text, hunk->lines[i].len});
    if (i < changed) covered++;
  }
  const int32_t count = static_cast<int32_t>(old_side.size());
  // The last line at which the old side still fits into the text. It is negative when the text is
  // shorter than that, which ends in no match.
  const int32_t first = window.first, last = std::min(window.last, lines->count - count);
  if (first > last) return DOVRIK_ERR_DIFF_NO_MATCH;
  const int32_t wanted = static_cast<int32_t>(std::clamp<int64_t>(window.wanted, first, last));
  if (count == 0) {
    // Nothing to look for. Without old lines a hunk that has counted some is damaged.
    if (hunk->old_count != 0) return DOVRIK_ERR_DIFF_NO_MATCH;
    *out = {hunk, wanted, 0, false, false};
    return 0;
  }
  // The whole window is searched for an exact fit first, so one far away wins over a nearer one
  // that differs in its CRs.
  for (const bool any_line_end : {false, true}) {
    const comparison_t comparison{loose != 0, any_line_end};
    auto fits = [&](int32_t at) {
      // The search runs on to the farther end of the window and so passes the nearer one; such
      // lines must not be read.
      if (at < first || at > last) return false;
      for (int32_t i = 0; i < count; i++)
        if (!comparison.equal(line_at(*lines, at + i), old_side[static_cast<size_t>(i)]))
          return false;
      return true;
    };
    const int32_t furthest = std::max(wanted - first, last - wanted);
    for (int32_t distance = 0; distance <= furthest; distance++) {
      if (distance % 1000 == 0 && dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
      // At equal distance the later place wins. With `a` at 0, 3 and 8 and 4 wanted, distance 1
      // tries 5, then finds 3.
      for (const int32_t at : {wanted + distance, wanted - distance}) {
        if (!fits(at)) continue;
        *out = {hunk, at, covered, any_line_end, false};
        return 0;
      }
    }
  }
  return DOVRIK_ERR_DIFF_NO_MATCH;
}

dovrik_diff_pieces_t dovrik_diff_change_places(const dovrik_diff_lines_t& lines,
                                               std::span<const dovrik_diff_place_t> places,
                                               const char* first_label, const char* second_label) {
  writer_t writer(lines);
  int32_t at = 0;
  for (const dovrik_diff_place_t& place : places) {
    writer.copy(at, place.line);
    if (place.conflict) {
      writer.conflict(place, first_label, second_label);
    } else {
      writer.replace(place);
    }
    // Deleted lines are dropped by going on behind the place; what the place doesn't cover is
    // copied by the next round or after the loop.
    at = place.line + place.count;
  }
  writer.copy(at, lines.count);
  return writer.finish();
}

int dovrik_diff_join(const dovrik_diff_pieces_t& pieces, dovrik_arena_t* arena, char** out_text,
                     size_t* out_len) {
  size_t len = 0;
  for (const std::string_view piece : pieces) len += piece.size();
  // One byte more for the NUL, which `out_len` doesn't count.
  char* const text = static_cast<char*>(dovrik_arena_push(arena, len + 1));
  if (!text) return DOVRIK_ERR_DIFF_NO_MEMORY;
  char* end = text;
  for (const std::string_view piece : pieces) end = std::copy(piece.begin(), piece.end(), end);
  *end = 0;
  *out_text = text;
  *out_len = len;
  return 0;
}

int dovrik_diff_split_or_fail(const char* text, size_t len, dovrik_arena_t* arena,
                              dovrik_diff_lines_t* lines) {
  if (dovrik_diff_split_text(text, len, arena, lines) == 0) return 0;
  // The split only tells that it failed, so the interrupt is asked for afterwards; anything else
  // is reported as lack of memory.
  return dovrik_is_interrupted() ? DOVRIK_ERR_DIFF_INTERRUPTED : DOVRIK_ERR_DIFF_NO_MEMORY;
}

namespace {

bool has_mark(const dovrik_diff_hunk_t& hunk) {
  return std::any_of(hunk.lines, hunk.lines + hunk.line_count, [](const dovrik_diff_line_t& line) {
    return std::string_view(line.text, line.len).starts_with(DOVRIK_UTF8_MARK);
  });
}

// Whoever writes a diff by hand leaves the context behind a change out anywhere, a program only at
// the end of a file.
bool fits_at_end_too(const dovrik_diff_lines_t& lines, const dovrik_diff_place_t& place) {
  const dovrik_diff_margins_t margins(*place.hunk);
  // Where the hunk would begin if its old lines closed the text. For 5 lines and 2 old ones that
  // is 3, and the window allows no other place.
  const int32_t end = lines.count - place.hunk->old_count;
  dovrik_diff_place_t other;
  return margins.trailing < margins.leading && place.line < end &&
         dovrik_diff_place_hunk(&lines, place.hunk, 0, {end, end, end}, &other) == 0;
}

}  // namespace

int dovrik_diff_apply(const char* text, size_t len, const dovrik_diff_result_t* diff,
                      dovrik_arena_t* arena, char** out_text, size_t* out_len,
                      dovrik_diff_misfit_t* misfit) {
  if (!text || !diff || !arena || !out_text || !out_len) return DOVRIK_ERR_DIFF_ARGS;
  *out_text = nullptr;
  *out_len = 0;
  const dovrik_arena_scope_t scratch;
  std::string_view mark = DOVRIK_UTF8_MARK;
  if (!std::string_view(text, len).starts_with(mark) ||
      (diff->hunk_count > 0 && has_mark(diff->hunks[0])))
    mark = {};
  dovrik_diff_lines_t lines;
  if (const int rc =
          dovrik_diff_split_or_fail(text + mark.size(), len - mark.size(), scratch, &lines))
    return rc;
  // The elements start out zeroed, so `place.line` can be read for the misfit even when no place
  // was found.
  std::vector<dovrik_diff_place_t> places(static_cast<size_t>(diff->hunk_count));
  int32_t from = 0, offset = 0;
  for (int32_t i = 0; i < diff->hunk_count; i++) {
    const dovrik_diff_hunk_t& hunk = diff->hunks[i];
    dovrik_diff_place_t& place = places[static_cast<size_t>(i)];
    // A hunk stated for index 0 but found at 2 makes the offset 2, so that one stated for index 3
    // is wanted at 5. Added in 64 bits, the sum can't overflow.
    const dovrik_diff_window_t window = {.first = from, .wanted = int64_t{hunk.old_start} + offset};
    int rc = dovrik_diff_place_hunk(&lines, &hunk, 0, window, &place);
    if (rc == 0 && i + 1 == diff->hunk_count && fits_at_end_too(lines, place))
      rc = DOVRIK_ERR_DIFF_AMBIGUOUS;
    if (rc != 0) {
      if (misfit) *misfit = {i, {place.line, lines.count - hunk.old_count}};
      return rc;
    }
    // Leaves out the context behind the last change, so the next hunk may begin with those lines.
    from = place.line + place.count;
    offset = place.line - hunk.old_start;
  }
  // Reached only when every hunk has its place, which is what makes it all or none.
  dovrik_diff_pieces_t pieces = dovrik_diff_change_places(lines, places);
  // A text that has become empty doesn't get its mark back.
  if (!pieces.empty() && !mark.empty()) pieces.insert(pieces.begin(), mark);
  return dovrik_diff_join(pieces, arena, out_text, out_len);
}

// Searches the whole text and takes the nearest fit without asking whether the end would fit too.
// A byte order mark counts as part of the first line here.
int dovrik_diff_apply_hunk_ex(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                              int loose, dovrik_arena_t* arena, char** out_text, size_t* out_len) {
  if (!text || !hunk || !arena || !out_text || !out_len) return DOVRIK_ERR_DIFF_ARGS;
  *out_text = nullptr;
  *out_len = 0;
  const dovrik_arena_scope_t scratch;
  dovrik_diff_lines_t lines;
  dovrik_diff_place_t place;
  int rc = dovrik_diff_split_or_fail(text, len, scratch, &lines);
  if (rc == 0)
    rc = dovrik_diff_place_hunk(&lines, hunk, loose, {.wanted = hunk->old_start}, &place);
  if (rc != 0) return rc;
  return dovrik_diff_join(dovrik_diff_change_places(lines, {&place, 1}), arena, out_text, out_len);
}

int dovrik_diff_apply_hunk(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                           dovrik_arena_t* arena, char** out_text, size_t* out_len) {
  return dovrik_diff_apply_hunk_ex(text, len, hunk, 0, arena, out_text, out_len);
}

int dovrik_diff_merge_hunk(const char* text, size_t len, const dovrik_diff_hunk_t* hunk,
                           const char* first_label, const char* second_label, dovrik_arena_t* arena,
                           char** out_text, size_t* out_len) {
  if (!text || !hunk || !arena || !out_text || !out_len) return DOVRIK_ERR_DIFF_ARGS;
  *out_text = nullptr;
  *out_len = 0;
  const dovrik_arena_scope_t scratch;
  dovrik_diff_lines_t lines;
  if (const int rc = dovrik_diff_split_or_fail(text, len, scratch, &lines); rc != 0) return rc;
  const int32_t start = std::clamp(hunk->old_start, 0, lines.count);
  const int32_t count = std::clamp(hunk->old_count, 0, lines.count - start);
  const dovrik_diff_place_t place{hunk, start, count, false, true};
  return dovrik_diff_join(dovrik_diff_change_places(lines, {&place, 1}, first_label, second_label),
                          arena, out_text, out_len);
}
