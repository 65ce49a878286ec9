/*
 * Turns a computed difference into text in the classic output styles. Each writer appends to a
 * local buffer and ends in finish, which copies it into the caller's arena. The unified and
 * context writers pull blocks of hunks and context from one reader, the ifdef and group writers
 * walk the whole old text through merge, and the others go over the hunks directly. Loops stop
 * early on an interrupt, and finish asks again so that a cut-off text comes back as NULL. The
 * one-call functions split and compare in scratch memory first.
 */
#include "text/diff_format.h"

#include <sys/stat.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "text/regex.h"

namespace {

constexpr int default_context = 3;
constexpr size_t max_function_line = 80;
constexpr std::string_view no_newline_marker = "\\ No newline at end of file\n";

// Ends every writer: the text, or NULL when it is not complete.
char* finish(const dovrik_buffer_t& out, dovrik_arena_t* arena, size_t* out_len) {
  // The length is set even when the check below makes the result NULL, so the pointer has to be
  // tested before the length is used.
  if (out_len) *out_len = out.size();
  // Writers leave their loops silently on an interrupt. This check turns their partial text into
  // NULL, and it relies on the interrupt still being set.
  return dovrik_is_interrupted() ? nullptr : out.copy_to(arena);
}

// For short numeric pieces only. snprintf returns the length it needed, and that many bytes are
// taken from `text`, so a result must stay below 128 bytes. The longest use, a unified block head
// with four int32_t values, needs at most 55; labels and lines go through append instead.
template <class... Args>
void print(dovrik_buffer_t& out, const char* format, Args... args) {
  char text[128];
  const int n = snprintf(text, sizeof text, format, args...);
  out.append({text, static_cast<size_t>(n)});
}

// The record borrows the line from the split text, where no NUL follows it, so it must be read by
// its length.
dovrik_diff_line_t context_line(const dovrik_diff_lines_t& lines, int32_t i) {
  return {DOVRIK_DIFF_CONTEXT, lines.line[i], static_cast<size_t>(lines.len[i]),
          !dovrik_diff_has_newline(&lines, i)};
}

// Columns count bytes from the start of `text`. With a width of 8, the tab in "ab\tc" stands at
// column 2 and becomes 6 blanks, so that "c" lands in column 8; a tab already at column 8 becomes
// 8 blanks.
void put_expanded(dovrik_buffer_t& out, std::string_view text, int32_t tab_width) {
  if (tab_width <= 0) return out.append(text);
  const size_t width = static_cast<size_t>(tab_width);
  size_t column = 0;
  for (const char c : text) {
    const size_t step = c == '\t' ? width - column % width : 1;
    if (c == '\t') {
      out.append(step, ' ');
    } else {
      out.append(c);
    }
    column += step;
  }
}

// The prefix is written before columns are counted, so tab stops are relative to the line itself.
// A newline is written even for a last line that has none, and the marker behind it tells a reader
// so.
void put_line(dovrik_buffer_t& out, std::string_view prefix, const dovrik_diff_line_t& line,
              int32_t tab_width = 0) {
  out.append(prefix);
  put_expanded(out, {line.text, line.len}, tab_width);
  out.append('\n');
  if (line.no_newline) out.append(no_newline_marker);
}

void put_label(dovrik_buffer_t& out, std::string_view prefix, const char* label, int64_t mtime) {
  if (!label) return;
  out.append(prefix);
  out.append(label);
  const time_t seconds = static_cast<time_t>(mtime);
  tm local;
  char stamp[32];
  // The stamp is in local time with its zone offset. When the time is 0 or cannot be converted,
  // the label stands alone, without the tab.
  if (mtime != 0 && localtime_r(&seconds, &local) &&
      strftime(stamp, sizeof stamp, "%Y-%m-%d %H:%M:%S %z", &local) > 0) {
    out.append('\t');
    out.append(stamp);
  }
  out.append('\n');
}

// ---- Unified and context format

// One or more hunks with the context around and between them.
struct block_t {
  // Starts count from 0. The counts include context lines and are only right once
  // block_reader_t::next has gone over `lines`.
  int32_t old_start, old_count;
  int32_t new_start, new_count;
  std::vector<dovrik_diff_line_t> lines;
};

// Cuts a result into blocks. Hunks whose context touches share one, as the readers of such diffs
// demand.
class block_reader_t {
 public:
  // Without the old lines there is nothing to take context from, so it is forced to 0; otherwise
  // the gap test in next would join hunks and leave out the lines between them.
  block_reader_t(const dovrik_diff_result_t& result, const dovrik_diff_lines_t* old_lines,
                 int context)
      : result_(result),
        old_lines_(old_lines),
        context_(!old_lines    ? 0
                 : context < 0 ? default_context
                               : context) {}

  // Collects the next block and moves at_ behind its last hunk. False means no hunks are left or
  // the thread is interrupted; the caller cannot tell which, and finish sorts it out.
  bool next(block_t* block) {
    if (at_ >= result_.hunk_count || dovrik_is_interrupted()) return false;
    const dovrik_diff_hunk_t& first = result_.hunks[at_];
    // Both starts move back by the same number of lines, as context is the same on both sides.
    // With context 3, a hunk at old 10 and new 12 starts its block at 7 and 9; a hunk at old 1
    // moves back by 1 only.
    const int32_t start = static_cast<int32_t>(std::max<int64_t>(first.old_start - context_, 0));
    // Not below 0 where a deletion in the context was filtered out.
    *block = {start, 0, std::max(first.new_start - (first.old_start - start), 0), 0, {}};
    add_context(block, start, first.old_start);
    for (;;) {
      const dovrik_diff_hunk_t& hunk = result_.hunks[at_++];
      block->lines.insert(block->lines.end(), hunk.lines, hunk.lines + hunk.line_count);
      const int32_t end = hunk.old_start + hunk.old_count;
      // Number of unchanged old lines up to the next hunk; -1 behind the last hunk ends the block.
      const int64_t gap =
          at_ < result_.hunk_count ? int64_t{result_.hunks[at_].old_start} - end : -1;
      // Each hunk may claim context_ lines of the gap. With context 3, a gap of 6 is filled
      // completely and the block goes on, while a gap of 7 would leave a line out, so the block
      // ends and another one begins.
      if (gap >= 0 && gap <= 2 * context_) {
        add_context(block, end, result_.hunks[at_].old_start);
        continue;
      }
      // Trailing context stops at the end of the old text. It cannot run into the next block,
      // because the gap is known to be larger than two contexts here.
      if (old_lines_)
        add_context(block, end,
                    static_cast<int32_t>(std::min<int64_t>(end + context_, old_lines_->count)));
      break;
    }
    // Counted from the lines themselves, so that the numbers in the block head agree with what is
    // written below it. Context lines count on both sides.
    for (const dovrik_diff_line_t& line : block->lines) {
      block->old_count += line.op != DOVRIK_DIFF_INSERT;
      block->new_count += line.op != DOVRIK_DIFF_DELETE;
    }
    return true;
  }

 private:
  // Takes old lines from `from` up to but not including `to`, and nothing when there are no old
  // lines.
  void add_context(block_t* block, int32_t from, int32_t to) const {
    for (int32_t i = from; old_lines_ && i < to; i++)
      block->lines.push_back(context_line(*old_lines_, i));
  }

  // Held by reference, so the result has to outlive the reader.
  const dovrik_diff_result_t& result_;
  const dovrik_diff_lines_t* const old_lines_;
  // 64 bits wide, so that doubling a huge context or adding it to a line number does not overflow.
  const int64_t context_;
  // The first hunk that is not yet in a block.
  int32_t at_ = 0;
};

// Looks for the line above a block that may name the function around it. Blocks come in order, so
// no line is looked at twice.
class function_finder_t {
 public:
  // Searching is switched off without lines or without a rule to search by. A function_line
  // expression is enough by itself, show_c_function need not be set.
  function_finder_t(const dovrik_diff_lines_t* lines, const dovrik_diff_format_opts_t* opts)
      : lines_(lines ? *lines : dovrik_diff_lines_t{}),
        expression_(opts ? opts->function_line : nullptr),
        wanted_(lines && opts && (opts->show_c_function || expression_)) {}

  // With a blank before it; "" when there is none.
  std::string above(int32_t line) {
    // Goes upwards from the line before the block and stops at the nearest hit. Lines below seen_
    // were covered for an earlier block: if blocks start at 20 and 50, the second search covers 49
    // down to 20 and, without a hit, keeps what the first one found.
    for (int32_t i = line - 1; i >= seen_ && wanted_; i--) {
      if (!may_begin_function(i)) continue;
      // A view into the caller's text, cut to at most max_function_line bytes.
      found_ = {lines_.line[i],
                dovrik_utf8_safe_len_n(lines_.line[i], static_cast<size_t>(lines_.len[i]),
                                       max_function_line)};
      break;
    }
    // This is what makes ascending calls a requirement: a call with a smaller line would get the
    // heading found for a later place.
    seen_ = std::max(seen_, line);
    return found_.empty() ? "" : ' ' + std::string(found_);
  }

 private:
  bool may_begin_function(int32_t i) const {
    const char* text = lines_.line[i];
    // The expression replaces the simple rule below, it does not add to it.
    if (expression_) return dovrik_regex_match(expression_, text, size_t(lines_.len[i]));
    // The length is tested first because an empty line has no first byte of its own. strchr also
    // finds its string's terminator, so a line that starts with a NUL byte is turned down like one
    // that starts with a blank or a brace.
    return lines_.len[i] > 0 && !strchr(" \t{}", *text);
  }

  const dovrik_diff_lines_t lines_;
  const dovrik_regex_t* const expression_;
  const bool wanted_;
  int32_t seen_ = 0;
  std::string_view found_;
};

// One half of a block in context format.
void put_half(dovrik_buffer_t& out, const block_t& block, int32_t op, int32_t tab_width) {
  const std::vector<dovrik_diff_line_t>& lines = block.lines;
  // A side without changes of its own gets no lines, not even context; its range is still written
  // by the caller. A block that only inserts thus shows its context in the new half alone.
  if (std::none_of(lines.begin(), lines.end(), [&](const auto& l) { return l.op == op; })) return;
  for (size_t i = 0; i < lines.size();) {
    size_t end = i;  // of the run of changed lines
    bool both[3] = {};
    // Indexed by op, so the array needs a slot for each of the three values.
    for (; end < lines.size() && lines[end].op != DOVRIK_DIFF_CONTEXT; end++)
      both[lines[end].op] = true;
    if (end == i) {
      put_line(out, "  ", lines[i++], tab_width);
      continue;
    }
    // The whole run decides the mark, including lines that this half leaves out, so both halves
    // agree. Two deletions followed by one insertion give two "! " lines in the old half and one
    // in the new half; a run of deletions alone gives "- ".
    const char* prefix = both[DOVRIK_DIFF_DELETE] && both[DOVRIK_DIFF_INSERT] ? "! "
                         : op == DOVRIK_DIFF_DELETE                           ? "- "
                                                                              : "+ ";
    for (; i < end; i++)
      if (lines[i].op == op) put_line(out, prefix, lines[i], tab_width);
  }
}

// First and last line, 1-based; the last alone for a single line or none.
void put_range(dovrik_buffer_t& out, int32_t start, int32_t count) {
  // Start 4 with count 3 gives "5,7", with count 1 it gives "5", and with count 0 it gives "4",
  // the line before the empty place.
  if (count > 1) print(out, "%d,", start + 1);
  print(out, "%lld", static_cast<long long>(start) + count);
}

// ---- Merged texts

// Calls common(first, last) for the runs of unchanged old lines and changed(hunk) for the hunks.
template <class Common, class Changed>
void merge(const dovrik_diff_result_t& result, const dovrik_diff_lines_t& old_lines, Common common,
           Changed changed) {
  // The first old line not yet handed out. It moves past the deleted lines of each hunk, so the
  // hunks have to come in increasing position and must not overlap.
  int32_t at = 0;
  for (int32_t i = 0; i < result.hunk_count && !dovrik_is_interrupted(); i++) {
    const dovrik_diff_hunk_t& hunk = result.hunks[i];
    if (hunk.old_start > at) common(at, hunk.old_start);
    changed(hunk);
    at = hunk.old_start + hunk.old_count;
  }
  // After an interrupt this still passes on the rest of the old text; finish drops it.
  if (at < old_lines.count) common(at, old_lines.count);
}

template <class Put>
void for_each(const dovrik_diff_hunk_t& hunk, int32_t op, Put put) {
  for (int32_t i = 0; i < hunk.line_count; i++)
    if (hunk.lines[i].op == op) put(hunk.lines[i]);
}

void put_by_format(dovrik_buffer_t& out, const char* format, const dovrik_diff_line_t& line) {
  if (!format) format = "%L";
  for (const char* p = format; *p; p++) {
    // A lone "%" at the end of the format is ordinary text. Testing p[1] also keeps the step to
    // the next character from reaching the terminator.
    if (*p != '%' || !p[1]) {
      out.append(*p);
    } else if (*++p == 'L' || *p == 'l') {
      out.append({line.text, line.len});
      // A last line without newline stays without one, so "%L" reproduces the file's bytes
      // exactly.
      if (*p == 'L' && !line.no_newline) out.append('\n');
    } else {
      // "%%" becomes a single percent sign, while an unknown pair such as "%x" is copied as it
      // stands.
      if (*p != '%') out.append('%');
      out.append(*p);
    }
  }
}

// Copies a group format, calling lines('<'), lines('>') or lines('=') for its parts.
template <class Lines>
void put_group(dovrik_buffer_t& out, const char* format, Lines lines) {
  for (const char* p = format; *p; p++) {
    if (*p != '%' || !p[1]) {
      // The test above has ruled out a NUL behind the percent sign. It matters here because strchr
      // would find the terminator too, and the loop would then run past the end of the format.
      out.append(*p);
    } else if (strchr("<>=", *++p)) {
      lines(*p);
    } else {
      if (*p != '%') out.append('%');
      out.append(*p);
    }
  }
}

}  // namespace

char* dovrik_diff_format_unified(const dovrik_diff_result_t* result,
                                 const dovrik_diff_lines_t* old_lines, const dovrik_diff_lines_t*,
                                 int context, const dovrik_diff_format_opts_t* opts,
                                 dovrik_arena_t* arena, size_t* out_len) {
  if (!result || !arena) return nullptr;
  dovrik_buffer_t out;
  // Equal texts give "" without any labels.
  if (result->hunk_count == 0) return finish(out, arena, out_len);
  put_label(out, "--- ", result->old_label, result->old_mtime);
  put_label(out, "+++ ", result->new_label, result->new_mtime);

  const int32_t tab_width = opts ? opts->tab_width : 0;
  function_finder_t finder(old_lines, opts);
  block_reader_t reader(*result, old_lines, context);
  // The same block is refilled on each round. Its old_start is where the context begins, so the
  // finder looks only at lines above the block.
  for (block_t block; reader.next(&block);) {
    // An empty range names the line before it.
    print(out, "@@ -%d,%d +%d,%d @@", block.old_start + (block.old_count > 0), block.old_count,
          block.new_start + (block.new_count > 0), block.new_count);
    out.append(finder.above(block.old_start));
    out.append('\n');
    // The op values 0, 1 and 2 pick the blank, the minus and the plus sign from this string, so
    // its order depends on that enum.
    for (const dovrik_diff_line_t& line : block.lines)
      put_line(out, std::string_view(" -+").substr(static_cast<size_t>(line.op), 1), line,
               tab_width);
  }
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_context(const dovrik_diff_result_t* result,
                                 const dovrik_diff_lines_t* old_lines, const dovrik_diff_lines_t*,
                                 int context, const dovrik_diff_format_opts_t* opts,
                                 dovrik_arena_t* arena, size_t* out_len) {
  if (!result || !arena) return nullptr;
  dovrik_buffer_t out;
  if (result->hunk_count == 0) return finish(out, arena, out_len);
  put_label(out, "*** ", result->old_label, result->old_mtime);
  put_label(out, "--- ", result->new_label, result->new_mtime);
  const int32_t tab_width = opts ? opts->tab_width : 0;
  function_finder_t finder(old_lines, opts);
  block_reader_t reader(*result, old_lines, context);
  // The two halves are written from the same line list, first with its deletions and then with its
  // insertions. Each half follows its own range line.
  for (block_t block; reader.next(&block);) {
    out.append("***************");
    out.append(finder.above(block.old_start));
    out.append("\n*** ");
    put_range(out, block.old_start, block.old_count);
    out.append(" ****\n");
    put_half(out, block, DOVRIK_DIFF_DELETE, tab_width);
    out.append("--- ");
    put_range(out, block.new_start, block.new_count);
    out.append(" ----\n");
    put_half(out, block, DOVRIK_DIFF_INSERT, tab_width);
  }
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_normal(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                                size_t* out_len, int32_t tab_width) {
  if (!result || !arena) return nullptr;
  dovrik_buffer_t out;
  for (int32_t i = 0; i < result->hunk_count && !dovrik_is_interrupted(); i++) {
    const dovrik_diff_hunk_t& hunk = result->hunks[i];
    put_range(out, hunk.old_start, hunk.old_count);
    out.append(hunk.old_count == 0 ? 'a' : hunk.new_count == 0 ? 'd' : 'c');
    put_range(out, hunk.new_start, hunk.new_count);
    out.append('\n');
    for_each(hunk, DOVRIK_DIFF_DELETE,
             [&](const auto& line) { put_line(out, "< ", line, tab_width); });
    if (hunk.old_count && hunk.new_count) out.append("---\n");
    for_each(hunk, DOVRIK_DIFF_INSERT,
             [&](const auto& line) { put_line(out, "> ", line, tab_width); });
  }
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_ed(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                            size_t* out_len) {
  if (!result || !arena) return nullptr;
  dovrik_buffer_t out;
  // From the last hunk to the first: an ed script is run step by step, and an edit shifts the
  // numbers of all lines below it. Working upwards keeps the old line numbers of the remaining
  // hunks valid.
  for (int32_t i = result->hunk_count - 1; i >= 0 && !dovrik_is_interrupted(); i--) {
    const dovrik_diff_hunk_t& hunk = result->hunks[i];
    put_range(out, hunk.old_start, hunk.old_count);
    out.append(hunk.old_count == 0 ? "a\n" : hunk.new_count == 0 ? "d\n" : "c\n");
    // Whether ed is still taking text after the lines written so far. The hunk's own command opens
    // that state if there are lines to insert.
    bool typing = true;
    for_each(hunk, DOVRIK_DIFF_INSERT, [&](const auto& line) {
      // The line before was a lone dot and closed the input, so a new append behind it is needed.
      // Inserting "x", "." and "y" gives x, "..", ".", "s/.//", a, y and the closing dot.
      if (!typing) out.append("a\n");
      out.append({line.text, line.len});
      // A dot alone would end the text: it is typed twice, and one is taken off again.
      typing = std::string_view(line.text, line.len) != ".";
      out.append(typing ? "\n" : ".\n.\ns/.//\n");
    });
    // A lone dot as the last inserted line has closed the input already, and a pure deletion never
    // opened it.
    if (hunk.new_count && typing) out.append(".\n");
  }
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_rcs(const dovrik_diff_result_t* result, dovrik_arena_t* arena,
                             size_t* out_len) {
  if (!result || !arena) return nullptr;
  dovrik_buffer_t out;
  for (int32_t i = 0; i < result->hunk_count && !dovrik_is_interrupted(); i++) {
    const dovrik_diff_hunk_t& hunk = result->hunks[i];
    if (hunk.old_count) print(out, "d%d %d\n", hunk.old_start + 1, hunk.old_count);
    if (hunk.new_count) print(out, "a%d %d\n", hunk.old_start + hunk.old_count, hunk.new_count);
    // With the default format "%L", a last line without newline ends the output without one as
    // well.
    for_each(hunk, DOVRIK_DIFF_INSERT,
             [&](const auto& line) { put_by_format(out, nullptr, line); });
  }
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_ifdef(const dovrik_diff_result_t* result,
                               const dovrik_diff_lines_t* old_lines, const char* macro,
                               dovrik_arena_t* arena, size_t* out_len) {
  if (!result || !old_lines || !macro || !arena) return nullptr;
  dovrik_buffer_t out;
  if (result->no_change) return finish(out, arena, out_len);
  // Directives need lines of their own, so that every line ends with a newline here.
  auto put = [&](const dovrik_diff_line_t& line) {
    out.append({line.text, line.len});
    out.append('\n');
  };
  auto directive = [&](const char* before, const char* behind) {
    out.append(before);
    out.append(macro);
    out.append(behind);
  };
  // With the macro defined, the preprocessor keeps the new text, without it the old text.
  merge(
      *result, *old_lines,
      [&](int32_t from, int32_t to) {
        for (int32_t i = from; i < to; i++) put(context_line(*old_lines, i));
      },
      [&](const dovrik_diff_hunk_t& hunk) {
        // A hunk with old lines opens with "#ifndef", so its new lines, if there are any, go
        // behind "#else". A pure insertion opens with "#ifdef" and needs no "#else".
        directive(hunk.old_count ? "#ifndef " : "#ifdef ", "\n");
        for_each(hunk, DOVRIK_DIFF_DELETE, put);
        if (hunk.old_count && hunk.new_count) directive("#else /* ", " */\n");
        for_each(hunk, DOVRIK_DIFF_INSERT, put);
        directive(hunk.new_count ? "#endif /* " : "#endif /* ! ", " */\n");
      });
  return finish(out, arena, out_len);
}

char* dovrik_diff_format_groups(const dovrik_diff_result_t* result,
                                const dovrik_diff_lines_t* old_lines, const dovrik_diff_lines_t*,
                                const char* old_group, const char* new_group,
                                const char* changed_group, const char* unchanged_group,
                                const char* line, const char* old_line, const char* new_line,
                                const char* unchanged_line, dovrik_arena_t* arena,
                                size_t* out_len) {
  if (!result || !old_lines || !arena) return nullptr;
  dovrik_buffer_t out;
  // Equal texts give "" unless a format applies to common lines; then the whole text is written
  // through it. Formats for old, new or changed parts do not count, as they would have nothing to
  // work on.
  if (result->no_change && !line && !unchanged_line && !unchanged_group)
    return finish(out, arena, out_len);
  // The format for the part wins over the general one. Only NULL falls through; an empty format is
  // used and writes nothing.
  auto line_format = [&](char part) {
    const char* own = part == '<' ? old_line : part == '>' ? new_line : unchanged_line;
    return own ?: line ?: "%l\n";
  };
  merge(
      *result, *old_lines,
      [&](int32_t from, int32_t to) {
        // Whichever of the three parts the format names, it stands for the common lines here; the
        // part only selects the line format.
        put_group(out, unchanged_group ? unchanged_group : "%=", [&](char part) {
          for (int32_t i = from; i < to; i++)
            put_by_format(out, line_format(part), context_line(*old_lines, i));
        });
      },
      [&](const dovrik_diff_hunk_t& hunk) {
        auto put = [&](const char* format) {
          put_group(out, format, [&](char part) {
            // "%=" selects context lines, and computed hunks hold none, so it writes nothing
            // inside a hunk.
            const int32_t op = part == '<'   ? DOVRIK_DIFF_DELETE
                               : part == '>' ? DOVRIK_DIFF_INSERT
                                             : DOVRIK_DIFF_CONTEXT;
            for_each(hunk, op, [&](const auto& l) { put_by_format(out, line_format(part), l); });
          });
        };
        // A format for changes handles both sides in one go, so the hunk is finished here. Going
        // on would write its lines again through the old and new formats.
        if (hunk.old_count && hunk.new_count && changed_group) return put(changed_group);
        // When both sides have lines, changed_group is NULL here, so it stands in only for pure
        // deletions and pure insertions.
        if (hunk.old_count) put(old_group ?: changed_group ?: "%<");
        if (hunk.new_count) put(new_group ?: changed_group ?: "%>");
      });
  return finish(out, arena, out_len);
}

namespace {

using split_t = int (*)(const char* text, dovrik_arena_t* arena, dovrik_diff_lines_t* out);

// The kinds of line end in a text: LF, CR LF and CR, a bit each.
unsigned line_ends(const char* text) {
  unsigned kinds = 0;
  // Jumps from one line end to the next and stops at the terminating NUL.
  while (*(text += strcspn(text, "\r\n"))) {
    // has_cr doubles as an index: after a CR the next byte is looked at, otherwise the current
    // one. "a\r\nb\n" yields 2 and 1, together 3.
    const bool has_cr = *text == '\r', has_lf = text[has_cr] == '\n';
    kinds |= has_cr && has_lf ? 2 : has_cr ? 4 : 1;
    text += has_cr + has_lf;
  }
  return kinds;
}

// Compares two texts and writes what write(result, old lines) returns.
template <class Write>
char* preview(const char* old_text, const char* new_text, dovrik_arena_t* arena, Write write) {
  // The split lines and the result live in this scope's scratch memory, so `write` has to put its
  // text into the caller's arena before it returns.
  const dovrik_arena_scope_t scratch;
  if (!old_text || !new_text || !arena || !scratch) return nullptr;
  const split_t whole = [](const char* text, dovrik_arena_t* a, dovrik_diff_lines_t* out) {
    return dovrik_diff_split_text(text, strlen(text), a, out);
  };
  // True for exactly one kind of line end in both texts together. "a\r\n" against "a\n" gives 3,
  // two bits, so the CR stays in the line and the difference shows. Texts without any line end
  // give 0 and are split at line feeds too.
  const bool ends_alike = std::has_single_bit(line_ends(old_text) | line_ends(new_text));
  // The second round, always with the exact split, is reached only when the first one finds no
  // change although the bytes differ.
  for (const split_t split : {ends_alike ? split_t{dovrik_diff_split_lines} : whole, whole}) {
    dovrik_diff_lines_t old_lines, new_lines;
    dovrik_diff_result_t result;
    if (split(old_text, scratch, &old_lines) != 0 || split(new_text, scratch, &new_lines) != 0 ||
        dovrik_diff_compute(&old_lines, &new_lines, scratch, &result) != 0)
      return nullptr;
    if (!result.no_change) return write(&result, &old_lines);
    if (strcmp(old_text, new_text) == 0) break;
  }
  return dovrik_arena_strdup(arena, "");
}

}  // namespace

char* dovrik_diff_unified(const char* old_text, const char* new_text, const char* old_label,
                          const char* new_label, int context, dovrik_arena_t* arena) {
  return preview(old_text, new_text, arena,
                 [&](dovrik_diff_result_t* result, const dovrik_diff_lines_t* old_lines) {
                   // The labels are set here because the comparison knows only the texts; either
                   // may be NULL to leave out its header line.
                   result->old_label = old_label;
                   result->new_label = new_label;
                   return dovrik_diff_format_unified(result, old_lines, nullptr, context, nullptr,
                                                     arena);
                 });
}

char* dovrik_diff_normal(const char* old_text, const char* new_text, dovrik_arena_t* arena) {
  return preview(old_text, new_text, arena,
                 [&](const dovrik_diff_result_t* result, const dovrik_diff_lines_t*) {
                   return dovrik_diff_format_normal(result, arena);
                 });
}

char* dovrik_diff_files_unified(const char* old_path, const char* new_path, int context,
                                dovrik_arena_t* arena) {
  const dovrik_arena_scope_t scratch;
  if (!old_path || !new_path || !arena || !scratch) return nullptr;
  // The text goes to scratch memory, as the lines point into it until the writer is done.
  auto read = [&](const char* path, dovrik_diff_lines_t* lines, int64_t* mtime) {
    struct stat st;
    size_t len;
    const char* text = dovrik_diff_read_file(path, scratch, &len);
    if (!text || stat(path, &st) != 0) return false;
    *mtime = st.st_mtime;
    // Splits at line feeds only, so a CR remains part of its line and a file that differs just in
    // line ends shows as changed.
    return dovrik_diff_split_text(text, len, scratch, lines) == 0;
  };
  dovrik_diff_lines_t old_lines, new_lines;
  int64_t old_mtime, new_mtime;
  dovrik_diff_result_t result;
  // The order matters: no_change may be read only after the comparison has filled the result.
  if (!read(old_path, &old_lines, &old_mtime) || !read(new_path, &new_lines, &new_mtime) ||
      dovrik_diff_compute(&old_lines, &new_lines, scratch, &result) != 0 || result.no_change)
    return nullptr;
  result.old_label = old_path;
  result.new_label = new_path;
  result.old_mtime = old_mtime;
  result.new_mtime = new_mtime;
  return dovrik_diff_format_unified(&result, &old_lines, &new_lines, context, nullptr, arena);
}
