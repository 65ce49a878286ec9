#include "text/diff_hunk.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/split.h"

namespace {

// ---- Reading

bool skip(std::string_view* at, char c) {
  if (at->empty() || at->front() != c) return false;
  at->remove_prefix(1);
  return true;
}

bool read_number(std::string_view* at, int32_t* out) {
  int64_t value = 0;
  size_t n = 0;
  for (; n < at->size() && isdigit(static_cast<unsigned char>((*at)[n])); n++) {
    value = value * 10 + ((*at)[n] - '0');
    if (value > INT32_MAX) return false;
  }
  at->remove_prefix(n);
  *out = static_cast<int32_t>(value);
  return n > 0;
}

// "-12,3": start and count, which is 1 when it is missing. An empty range names the line before it.
bool read_range(std::string_view* at, char sign, int32_t* start, int32_t* count) {
  while (skip(at, ' ')) continue;
  *count = 1;
  if (!skip(at, sign) || !read_number(at, start) || (skip(at, ',') && !read_number(at, count)))
    return false;
  if (*count > 0 && --*start < 0) return false;
  return *start <= INT32_MAX - *count;
}

class parser_t {
 public:
  // `text` is the arena's own copy: lines are cut out of it in place.
  parser_t(char* text, size_t len, dovrik_arena_t* arena, dovrik_diff_result_t* out)
      : text_(text), len_(len), arena_(arena), out_(out) {}

  int run() {
    const std::string_view all(text_, len_);
    size_t hunks = all.starts_with("@@");
    for (size_t at = 0; (at = all.find("\n@@", at)) != all.npos; at++) hunks++;
    const size_t lines = static_cast<size_t>(std::count(all.begin(), all.end(), '\n')) + 1;
    if (hunks == 0) return read_lines();
    if (lines > INT32_MAX) return DOVRIK_ERR_DIFF_NO_MEMORY;
    out_->hunks = dovrik_arena_array<dovrik_diff_hunk_t>(arena_, hunks);
    next_ = dovrik_arena_array<dovrik_diff_line_t>(arena_, lines);
    if (!out_->hunks || !next_) return DOVRIK_ERR_DIFF_NO_MEMORY;
    return read_lines();
  }

 private:
  int read_lines() {
    for (size_t at = 0; at < len_;) {
      if (dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
      char* line = text_ + at;
      char* end = static_cast<char*>(memchr(line, '\n', len_ - at));
      if (!end) end = text_ + len_;
      *end = 0;
      at = static_cast<size_t>(end - text_) + 1;
      if (!read_line({line, static_cast<size_t>(end - line)})) return DOVRIK_ERR_DIFF_MALFORMED;
    }
    return old_left_ || new_left_ ? DOVRIK_ERR_DIFF_MALFORMED : 0;
  }

  bool read_line(std::string_view line) {
    // "\ No newline at end of file", in the language of whoever ran diff.
    if (line.starts_with("\\ ")) {
      if (!hunk_ || hunk_->line_count == 0) return false;
      next_[-1].no_newline = true;
      return true;
    }
    const bool blank = line.empty() || line == "\r";
    const bool change = !line.empty() && strchr(" -+", line[0]);
    if (old_left_ || new_left_) {
      // Editors take the blank off an empty context line.
      if (blank) return add(DOVRIK_DIFF_CONTEXT, line);
      if (!change) return false;
      return add(line[0] == ' '   ? DOVRIK_DIFF_CONTEXT
                 : line[0] == '-' ? DOVRIK_DIFF_DELETE
                                  : DOVRIK_DIFF_INSERT,
                 line.substr(1));
    }
    if (line.starts_with("@@")) return begin_hunk(line.substr(2));
    // More lines than the header has promised, or a second file.
    if (hunk_) return !change && !line.starts_with("diff --git ");
    if (out_->new_label) return blank;  // behind the names comes a hunk
    if (line.starts_with("--- ")) return read_label(line, &out_->old_label);
    if (line.starts_with("+++ ")) return read_label(line, &out_->new_label);
    return true;
  }

  bool begin_hunk(std::string_view line) {
    dovrik_diff_hunk_t hunk{};
    if (!read_range(&line, '-', &hunk.old_start, &hunk.old_count) ||
        !read_range(&line, '+', &hunk.new_start, &hunk.new_count))
      return false;
    old_left_ = hunk.old_count;
    new_left_ = hunk.new_count;
    hunk.lines = next_;
    hunk_ = &out_->hunks[out_->hunk_count++];
    *hunk_ = hunk;
    return true;
  }

  bool add(int32_t op, std::string_view text) {
    if (op != DOVRIK_DIFF_INSERT && --old_left_ < 0) return false;
    if (op != DOVRIK_DIFF_DELETE && --new_left_ < 0) return false;
    *next_++ = {op, text.data(), text.size(), false};
    hunk_->line_count++;
    return true;
  }

  bool read_label(std::string_view line, const char** label) {
    if (*label) return true;
    std::string_view name = line.substr(4, line.find_first_of("\t\r") - 4);
    if (name.size() > 2 && (name.starts_with("a/") || name.starts_with("b/")))
      name.remove_prefix(2);
    *label = dovrik_arena_strndup(arena_, name.data(), name.size());
    return *label != nullptr;
  }

  char* const text_;
  const size_t len_;
  dovrik_arena_t* const arena_;
  dovrik_diff_result_t* const out_;
  dovrik_diff_hunk_t* hunk_ = nullptr;
  dovrik_diff_line_t* next_ = nullptr;
  int32_t old_left_ = 0, new_left_ = 0;  // lines that the current hunk still lacks
};

// ---- Placing

std::string_view without_cr(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

struct comparison_t {
  bool loose;
  bool any_line_end;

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
  if (from >= to) return {};
  const char* end = lines.line[to - 1] + lines.len[to - 1];
  if (dovrik_diff_has_newline(&lines, to - 1)) end++;
  return {lines.line[from], static_cast<size_t>(end - lines.line[from])};
}

// Number of the hunk's lines up to its last change. The context behind is only there to be found:
// the next hunk may show it again.
int32_t changed_end(const dovrik_diff_hunk_t& hunk) {
  int32_t end = hunk.line_count;
  while (end > 0 && hunk.lines[end - 1].op == DOVRIK_DIFF_CONTEXT) end--;
  return end;
}

// ---- Writing

class writer_t {
 public:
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
      if (place.other_line_ends) text = without_cr(text);
      begin_line();
      add(text);
      if (!line.no_newline) add(place.other_line_ends ? newline_ : "\n");
    }
  }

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

int dovrik_diff_parse_unified(const char* text, dovrik_arena_t* arena, dovrik_diff_result_t* out) {
  if (!text || !arena || !out) return DOVRIK_ERR_DIFF_ARGS;
  *out = {};
  char* copy = dovrik_arena_strdup(arena, text);
  if (!copy) return DOVRIK_ERR_DIFF_NO_MEMORY;
  dovrik_diff_result_t result{};
  const int rc = parser_t(copy, strlen(copy), arena, &result).run();
  if (rc == 0) *out = result;
  return rc;
}

dovrik_diff_margins_t::dovrik_diff_margins_t(const dovrik_diff_hunk_t& hunk) {
  const int32_t n = hunk.line_count;
  while (leading < n && hunk.lines[leading].op == DOVRIK_DIFF_CONTEXT) leading++;
  while (leading + trailing < n && hunk.lines[n - 1 - trailing].op == DOVRIK_DIFF_CONTEXT)
    trailing++;
}

int dovrik_diff_place_hunk(const dovrik_diff_lines_t* lines, const dovrik_diff_hunk_t* hunk,
                           int loose, dovrik_diff_window_t window, dovrik_diff_place_t* out) {
  if (!lines || !hunk || !out || window.first < 0 || hunk->old_start < 0)
    return DOVRIK_ERR_DIFF_ARGS;
  std::vector<std::string_view> old_side;
  int32_t covered = 0;
  const int32_t changed = changed_end(*hunk);
  for (int32_t i = 0; i < hunk->line_count; i++) {
    if (hunk->lines[i].op == DOVRIK_DIFF_INSERT) continue;
    old_side.push_back({hunk->lines[i].text, hunk->lines[i].len});
    if (i < changed) covered++;
  }
  const int32_t count = static_cast<int32_t>(old_side.size());
  const int32_t first = window.first, last = std::min(window.last, lines->count - count);
  if (first > last) return DOVRIK_ERR_DIFF_NO_MATCH;
  const int32_t wanted = static_cast<int32_t>(std::clamp<int64_t>(window.wanted, first, last));
  if (count == 0) {
    // Nothing to look for. Without old lines a hunk that has counted some is damaged.
    if (hunk->old_count != 0) return DOVRIK_ERR_DIFF_NO_MATCH;
    *out = {hunk, wanted, 0, false, false};
    return 0;
  }
  for (const bool any_line_end : {false, true}) {
    const comparison_t comparison{loose != 0, any_line_end};
    auto fits = [&](int32_t at) {
      if (at < first || at > last) return false;
      for (int32_t i = 0; i < count; i++)
        if (!comparison.equal(line_at(*lines, at + i), old_side[static_cast<size_t>(i)]))
          return false;
      return true;
    };
    const int32_t furthest = std::max(wanted - first, last - wanted);
    for (int32_t distance = 0; distance <= furthest; distance++) {
      if (distance % 1000 == 0 && dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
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
    at = place.line + place.count;
  }
  writer.copy(at, lines.count);
  return writer.finish();
}

int dovrik_diff_join(const dovrik_diff_pieces_t& pieces, dovrik_arena_t* arena, char** out_text,
                     size_t* out_len) {
  size_t len = 0;
  for (const std::string_view piece : pieces) len += piece.size();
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
  return dovrik_is_interrupted() ? DOVRIK_ERR_DIFF_INTERRUPTED : DOVRIK_ERR_DIFF_NO_MEMORY;
}

namespace {

// Whoever writes a diff by hand leaves the context behind a change out anywhere, a program only at
// the end of a file.
bool fits_at_end_too(const dovrik_diff_lines_t& lines, const dovrik_diff_place_t& place) {
  const dovrik_diff_margins_t margins(*place.hunk);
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
  dovrik_diff_lines_t lines;
  if (const int rc = dovrik_diff_split_or_fail(text, len, scratch, &lines); rc != 0) return rc;
  std::vector<dovrik_diff_place_t> places(static_cast<size_t>(diff->hunk_count));
  int32_t from = 0, offset = 0;
  for (int32_t i = 0; i < diff->hunk_count; i++) {
    const dovrik_diff_hunk_t& hunk = diff->hunks[i];
    dovrik_diff_place_t& place = places[static_cast<size_t>(i)];
    const dovrik_diff_window_t window = {.first = from, .wanted = int64_t{hunk.old_start} + offset};
    int rc = dovrik_diff_place_hunk(&lines, &hunk, 0, window, &place);
    if (rc == 0 && i + 1 == diff->hunk_count && fits_at_end_too(lines, place))
      rc = DOVRIK_ERR_DIFF_AMBIGUOUS;
    if (rc != 0) {
      if (misfit) *misfit = {i, {place.line, lines.count - hunk.old_count}};
      return rc;
    }
    from = place.line + place.count;
    offset = place.line - hunk.old_start;
  }
  return dovrik_diff_join(dovrik_diff_change_places(lines, places), arena, out_text, out_len);
}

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
