/*
 * Finds pipe tables in markdown text and redraws them as boxes that fit a given number of columns;
 * other text is passed on in source order. scanner_t cuts the text into lines and reports the
 * ranges that form tables. For each range dovrik_md_parse_table cleans and measures the cells, fit
 * settles the column widths, and draw_table builds one string. dovrik_md_render runs these steps
 * table by table. Lines and cells are views into the scanned text until cleaner_t copies what is
 * shown, so that text must outlive the scanner.
 */
#include "term/markdown_table.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <string>
#include <string_view>
#include <vector>

#include "base/split.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

constexpr int min_column = 3;
constexpr int min_width = 20;
constexpr size_t max_link_part = 4096;  // bytes of a label or target; keeps "[[[[…" linear

// An unset variable doesn't switch anything off, and neither does a spelling outside the list,
// such as "Off".
bool dovrik_md_is_off_value(const char* value) {
  if (!value) return false;
  for (const std::string_view off : {"0", "false", "FALSE", "off", "OFF", "no", "NO"})
    if (off == value) return true;
  return false;
}

// Whether terminals disagree on the width: emoji made of several characters.
bool is_composed(std::string_view text) {
  // The first three bytes of U+1F3FB are common to all five skin tones, so one search finds them
  // all. Other signs from U+1F3C0 to U+1F3FF match too, which merely costs a cursor move in
  // draw_row.
  for (const std::string_view part : {"\u200d", "\ufe0f", "\U0001f3fb"})
    if (text.find(part.substr(0, 3)) != std::string_view::npos) return true;
  return false;
}

// The columns that a line takes at most: a sign may become wide when it is shown as an emoji.
int most_columns(std::string_view line) {
  int columns = dovrik_text_columns(line);
  for (size_t i = 0; (i = line.find("\ufe0f", i)) != std::string_view::npos; i++) columns++;
  return columns;
}

// The columns of the widest part between any of these separators.
int widest_part(std::string_view text, const char* separators) {
  int widest = 0;
  while (!text.empty()) {
    const std::string_view part = text.substr(0, text.find_first_of(separators));
    widest = std::max(widest, most_columns(part));
    // The separator goes along with the part; the minimum covers the last part, which has none
    // behind it.
    text.remove_prefix(std::min(part.size() + 1, text.size()));
  }
  return widest;
}

// --- Finding tables ---

// The cells of a line, cut at each "|" that is neither escaped nor in a code span. Fewer than two
// cells make no row.
std::vector<std::string_view> dovrik_md_split_cells(std::string_view line) {
  line = dovrik_trimmed(line, DOVRIK_WHITE_SPACE);
  if (line.starts_with('|')) line.remove_prefix(1);
  // An escaped pipe at the end is text of the last cell, so it must not be taken for the outer
  // border.
  if (line.ends_with('|') && !line.ends_with("\\|")) line.remove_suffix(1);
  std::vector<std::string_view> cells;
  size_t start = 0;
  for (size_t i = 0; i < line.size(); i++) {
    if (line[i] == '\\') {
      i++;
    } else if (line[i] == '`') {
      // Jumping over the span makes three cells of "a | `x|y` | b". A failed search means that no
      // backtick follows, so it fails at most once per line and the loop stays linear.
      const size_t end = line.find('`', i + 1);
      if (end != std::string_view::npos) i = end;
    } else if (line[i] == '|') {
      cells.push_back(line.substr(start, i - start));
      start = i + 1;
    }
  }
  cells.push_back(line.substr(start));
  return cells;
}

// The alignment that a cell of the row below the header asks for: 'l', 'c' or 'r'; 0 when it is no
// such cell.
char alignment(std::string_view cell) {
  cell = dovrik_trimmed(cell, DOVRIK_WHITE_SPACE);
  // A lone ":" would count as left and right mark at once, and the length of the dashes would wrap
  // below zero.
  if (cell.size() < 3) return 0;
  const bool left = cell.starts_with(':'), right = cell.ends_with(':');
  const std::string_view dashes = cell.substr(left, cell.size() - left - right);
  if (dashes.empty() || dashes.find_first_not_of('-') != std::string_view::npos) return 0;
  // ":---" and "---" give 'l', "---:" gives 'r' and ":-:" gives 'c'.
  return left && right ? 'c' : right ? 'r' : 'l';
}

// Walks through the tables of a text.
class scanner_t {
 public:
  explicit scanner_t(std::string_view text) {
    while (!text.empty()) {
      // Each line keeps its line feed, so the lines join up without gaps and the end of a table's
      // last line is where the following text starts.
      const size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
      lines.push_back(text.substr(0, length));
      text.remove_prefix(length);
    }
  }

  // The next table is lines[first] up to lines[end].
  bool next() {
    for (first = end; first < lines.size(); first++) {
      // in_code has to come first: it must see these lines in order, since even one that is
      // skipped as a header can open or close a fence.
      if (in_code(lines[first]) || first < no_table_before_) continue;
      end = table_end(first);
      if (end > first) return true;
    }
    return false;
  }

  std::vector<std::string_view> lines;
  size_t first = 0, end = 0;

 private:
  // Follows the fences of code blocks; they count as code.
  bool in_code(std::string_view line) {
    line = dovrik_trimmed(line, DOVRIK_WHITE_SPACE);
    if (!fence_.empty()) {
      // A fence ends at a line of the same character that is at least as long: "````" closes
      // "```", but "~~~" or "``` x" doesn't.
      const bool ends =
          line.starts_with(fence_) && line.find_first_not_of(fence_[0]) == std::string_view::npos;
      if (ends) fence_ = {};
      return true;
    }
    if (line.starts_with("```") || line.starts_with("~~~"))
      fence_ = line.substr(0, line.find_first_not_of(line[0]));
    return !fence_.empty();
  }

  // Returns `header` itself when no table starts there, otherwise the line behind the last row. A
  // header and its row of marks are enough; a table without further rows ends at header + 2.
  size_t table_end(size_t header) {
    if (header + 1 >= lines.size() || lines[header].find('|') == std::string_view::npos)
      return header;
    const auto marks = dovrik_md_split_cells(lines[header + 1]);
    if (marks.size() < 2 || !std::all_of(marks.begin(), marks.end(), alignment)) return header;
    if (dovrik_md_split_cells(lines[header]).size() != marks.size()) return header;
    size_t line = header + 2;
    for (; line < lines.size() && lines[line].find('|') != std::string_view::npos; line++) {
      const size_t count = dovrik_md_split_cells(lines[line]).size();
      // A line such as "| x" holds a pipe but only one cell. It ends the table, whereas a row of
      // two or more cells in the wrong number makes the whole table void.
      if (count < 2) break;
      if (count != marks.size()) {
        no_table_before_ = line;  // all that could start up to here would meet this row, too
        return header;
      }
    }
    return line;
  }

  std::string_view fence_;  // that opened the block
  size_t no_table_before_ = 0;
};

// --- Cells ---

// The part of `text` between the bracket at `open` and its partner; the end in *end, npos when
// there is none.
std::string_view bracketed(std::string_view text, size_t open, char closing, size_t* end) {
  *end = std::string_view::npos;
  const char opening = text[open];
  int depth = 0;
  for (size_t i = open; i < std::min(text.size(), open + max_link_part); i++) {
    // Backslashes hide the next character in labels only; in a target they are ordinary
    // characters.
    if (text[i] == '\\' && closing == ']') {
      i++;
    } else if (text[i] == opening) {
      depth++;
    } else if (text[i] == closing && --depth == 0) {
      *end = i;
      return text.substr(open + 1, i - open - 1);
    }
  }
  return {};
}

// Length of a line-break tag at the start of `text`, 0 when there is none.
size_t break_tag(std::string_view text) {
  // Setting bit 32 turns ASCII capitals into small letters, so "<BR>" counts as well.
  if (text.size() < 4 || text[0] != '<' || (text[1] | 32) != 'b' || (text[2] | 32) != 'r') return 0;
  size_t i = text.find_first_not_of(' ', 3);
  // In "<br />" the first search stops at the slash, index 4, and the second at ">", index 5,
  // which gives length 6. A search that finds nothing yields npos and fails the size checks.
  if (i < text.size() && text[i] == '/') i = text.find_first_not_of(' ', i + 1);
  return i < text.size() && text[i] == '>' ? i + 1 : 0;
}

// Turns the source of a cell into what is shown: no markers, links as their labels, breaks as line
// feeds.
class cleaner_t {
 public:
  std::string out;

  // link calls this again for a label, so markers that are open outside the label are still open
  // inside it.
  void add(std::string_view text) {
    for (size_t i = 0; i < text.size();) i += piece(text, i);
  }

 private:
  // Handles what stands at `i` and returns its length.
  size_t piece(std::string_view text, size_t i) {
    const char c = text[i];
    const std::string_view rest = text.substr(i);
    if (rest.starts_with("\\|")) {
      out += '|';
      return 2;
    }
    if (c == '`') return code(rest);
    if (c == '[' || rest.starts_with("![")) {
      // Length 0 means no complete link. Then the bracket is written below like an ordinary
      // character, and the text behind it is handled piece by piece.
      if (const size_t length = link(rest, c == '!')) return length;
    } else if (c == '<') {
      if (const size_t length = break_tag(rest)) {
        out += '\n';
        return length;
      }
    } else if (c == '*' || c == '_' || c == '~') {
      return marker(text, i);
    } else if (c == '\x1b') {
      // Escape sequences of the source are left out, as they could restyle the box or move the
      // cursor within it.
      return dovrik_term_escape_length(rest.data(), rest.size());
    }
    // Bytes from 128 on belong to UTF-8 characters. The cast keeps them, since a signed char would
    // make them negative and drop them with the control characters.
    if (c == '\t')
      out += ' ';
    else if (static_cast<unsigned char>(c) >= ' ' && c != 127)
      out += c;
    return 1;
  }

  size_t code(std::string_view rest) {
    const size_t end = rest.find('`', 1);
    if (end == std::string_view::npos) return 1;
    // Markers in a span are copied as text, so "**raw**" keeps its stars. Of "\|" only the pipe is
    // shown.
    for (size_t i = 1; i < end; i++)
      if (static_cast<unsigned char>(rest[i]) >= ' ' && !rest.substr(i).starts_with("\\|"))
        out += rest[i];
    return end + 1;
  }

  // Writes nothing and returns 0 unless a closed label is followed at once by a closed target. The
  // target is only checked for its end; what is shown comes from the label.
  size_t link(std::string_view rest, size_t start) {
    size_t label_end, target_end;
    const std::string_view label = bracketed(rest, start, ']', &label_end);
    if (label_end == std::string_view::npos || !rest.substr(label_end + 1).starts_with('('))
      return 0;
    bracketed(rest, label_end + 1, ')', &target_end);
    if (target_end == std::string_view::npos) return 0;
    std::string plain;
    for (size_t i = 0; i < label.size(); i++)
      if (label[i] != '\\' || i + 1 == label.size() || !strchr("[]", label[i + 1]))
        plain += label[i];
    // Limits the recursion: links nested up to four deep have their labels cleaned, and a deeper
    // label is written with its markers.
    if (depth_++ < 4)
      add(plain);
    else
      out += plain;
    depth_--;
    return target_end + 1;
  }

  size_t marker(std::string_view text, size_t i) {
    const char c = text[i];
    // Special names are copied whole before their underscores could be taken for markers.
    if (const size_t name = dovrik_text_special_name(text.substr(i))) {
      out.append(text, i, name);
      return name;
    }
    const size_t length = i + 1 < text.size() && text[i + 1] == c ? 2 : 1;
    // Underscores between word characters are text, as in "g_config_dir".
    const bool in_word = c == '_' && i > 0 && dovrik_text_is_word(text[i - 1]) &&
                         i + length < text.size() && dovrik_text_is_word(text[i + length]);
    if (c != '_' && length == 2) return pair(text, i);
    bool& open = c == '*' ? star_open_ : underscore_open_;
    // In "_i_" the first underscore goes because closes finds the second, and the flag is set; the
    // second goes because the flag is set, and clears it. A "__" outside a word goes without any
    // flag, and a single "~" stays.
    const bool drop = !in_word && (length == 2 || (c != '~' && (open || closes(text, i))));
    if (drop && length == 1) open = !open;
    if (!drop) out.append(text, i, length);
    return length;
  }

  // Two "*" or "~".
  size_t pair(std::string_view text, size_t i) {
    bool& open = text[i] == '*' ? strong_ : strike_;
    const char previous = i > 0 ? text[i - 1] : ' ';
    // An open pair is closed by the next one whatever surrounds it; only an opening pair has to
    // pass the check, or it is written as text.
    if (open || dovrik_text_opens_style(previous, text.substr(i + 2)))
      open = !open;
    else
      out.append(text, i, 2);
    return 2;
  }

  // Whether a single marker at `i` has a partner behind it.
  bool closes(std::string_view text, size_t i) {
    const char c = text[i];
    // Remembers where a search ran to the end in vain. Markers further on skip theirs, so a long
    // run of them without partners doesn't cost a full scan each.
    size_t& none_from = c == '*' ? no_star_from_ : no_underscore_from_;
    if (i >= none_from || i + 1 == text.size() || text[i + 1] == ' ') return false;
    // Starting at i + 2 leaves at least one character between the markers. A partner may not
    // follow a blank or its own kind, and an underscore may not stand before a word character.
    for (size_t at = text.find(c, i + 2); at != std::string_view::npos; at = text.find(c, at + 1))
      if (text[at - 1] != ' ' && text[at - 1] != c &&
          (c == '*' || at + 1 == text.size() || !dovrik_text_is_word(text[at + 1])))
        return true;
    none_from = i;
    return false;
  }

  bool strong_ = false, strike_ = false, star_open_ = false, underscore_open_ = false;
  size_t no_star_from_ = std::string_view::npos, no_underscore_from_ = std::string_view::npos;
  int depth_ = 0;
};

std::string dovrik_md_clean_cell(std::string_view source) {
  cleaner_t cleaner;
  cleaner.add(dovrik_trimmed(source, DOVRIK_WHITE_SPACE));
  // A member isn't moved by a plain return; without the move the text would be copied.
  return std::move(cleaner.out);
}

// --- Drawing ---

struct table_t {
  std::vector<std::vector<std::string>> rows;  // the header first
  std::string aligns;
  std::vector<int> widths;
  std::vector<int> words;  // the widest word of each column
};

table_t dovrik_md_parse_table(const scanner_t& scan) {
  table_t table;
  // The row of marks fixes the number of columns. table_end has let through only rows with as many
  // cells, which keeps the indexes below in range.
  for (const std::string_view cell : dovrik_md_split_cells(scan.lines[scan.first + 1]))
    table.aligns += alignment(cell);
  table.widths.assign(table.aligns.size(), min_column);
  table.words = table.widths;
  for (size_t line = scan.first; line < scan.end; line++) {
    if (line == scan.first + 1) continue;
    std::vector<std::string>& row = table.rows.emplace_back();
    for (const std::string_view source : dovrik_md_split_cells(scan.lines[line])) {
      // row.size() is the index of the cell about to be added, so these references must be taken
      // before emplace_back.
      int &width = table.widths[row.size()], &word = table.words[row.size()];
      const std::string& cell = row.emplace_back(dovrik_md_clean_cell(source));
      width = std::max(width, widest_part(cell, "\n"));
      word = std::max(word, widest_part(cell, " \n"));
    }
  }
  return table;
}

// Makes the columns fit; false when they can't. Words stay whole in a column that takes no more
// than an equal share for them.
bool fit(table_t* table, int width) {
  std::vector<int>& widths = table->widths;
  const int count = static_cast<int>(widths.size());
  // Each column costs a border and two blanks, and one more border closes the row: two columns in
  // a width of 22 leave 15.
  const int available = width - (3 * count + 1);
  const int64_t natural = std::accumulate(widths.begin(), widths.end(), int64_t{0});
  if (width < min_width || available < min_column * count) return false;
  if (natural <= available) return true;
  int sum = 0;
  for (size_t i = 0; i < widths.size(); i++) {
    // Capped at an equal share, the minimums can't add up to more than `available`, so the loop
    // below comes to an end.
    table->words[i] = std::min(table->words[i], available / count);
    // With 15 available, widths 6 and 25 and longest words 6 and 13, the minimums are 6 and 7 and
    // the shares 2 and 12. That gives 6 + 12 = 18, and the loop takes 3 from the second column: 6
    // and 9.
    const auto share = static_cast<int>(widths[i] * int64_t{available} / natural);
    sum += widths[i] = std::max(table->words[i], share);
  }
  while (sum > available)
    for (size_t i = 0; i < widths.size() && sum > available; i++)
      if (widths[i] > table->words[i]) widths[i]--, sum--;
  // Shares are rounded down, so some columns may be left over; the last column takes them.
  widths.back() += available - sum;
  assert(std::accumulate(widths.begin(), widths.end(), 0) == available);
  return true;
}

// The lines of a cell, wrapped to its width.
std::vector<std::string_view> dovrik_md_wrap_cell(std::string_view text, int width) {
  std::vector<std::string_view> rows;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    const auto wrapped = dovrik_text_wrap(dovrik_trimmed(line, DOVRIK_WHITE_SPACE), width);
    rows.insert(rows.end(), wrapped.begin(), wrapped.end());
    // An empty line between two breaks still takes a row. An empty cell yields no rows at all,
    // which draw_row makes up for with a height of at least 1.
    if (wrapped.empty()) rows.emplace_back();
    text.remove_prefix(std::min(line.size() + 1, text.size()));
  }
  return rows;
}

void draw_rule(const std::vector<int>& widths, const char* left, const char* middle,
               const char* right, std::string* out) {
  for (size_t i = 0; i < widths.size(); i++) {
    *out += i == 0 ? left : middle;
    // Two more than the width, for the blanks on both sides of the text.
    for (int n = widths[i] + 2; n > 0; n--) *out += "─";
  }
  out->append(right) += '\n';
}

void draw_row(const table_t& table, size_t index, bool on_terminal, std::string* out) {
  std::vector<std::vector<std::string_view>> cells;
  size_t height = 1;
  for (size_t i = 0; i < table.widths.size(); i++) {
    cells.push_back(dovrik_md_wrap_cell(table.rows[index][i], table.widths[i]));
    height = std::max(height, cells.back().size());
  }
  for (size_t line = 0; line < height; line++) {
    *out += "│";
    // The terminal column of the latest border, counted from 1; it assumes that the table starts
    // at the left edge.
    int border = 1;
    for (size_t i = 0; i < cells.size(); i++) {
      const std::string_view text = line < cells[i].size() ? cells[i][line] : std::string_view();
      const char align = index == 0 ? 'c' : table.aligns[i];
      const auto blanks = static_cast<size_t>(std::max(0, table.widths[i] - most_columns(text)));
      // When the blanks are odd in number, the greater half goes behind a centred text: 5 blanks
      // give 2 before and 3 behind.
      const size_t before = align == 'r' ? blanks : align == 'c' ? blanks / 2 : 0;
      out->append(before + 1, ' ').append(text).append(blanks - before + 1, ' ');
      border += table.widths[i] + 3;
      // The terminal may have moved by fewer columns than were counted, so the cursor is set to
      // where the border belongs.
      if (on_terminal && is_composed(text)) out->append("\x1b[" + std::to_string(border) + "G");
      *out += "│";
    }
    *out += '\n';
  }
}

std::string draw_table(const table_t& table, bool on_terminal) {
  std::string out;
  draw_rule(table.widths, "┌", "┬", "┐", &out);
  for (size_t i = 0; i < table.rows.size(); i++) {
    if (i > 0) draw_rule(table.widths, "├", "┼", "┤", &out);
    draw_row(table, i, on_terminal, &out);
  }
  draw_rule(table.widths, "└", "┴", "┘", &out);
  return out;
}

}  // namespace

bool dovrik_md_enabled() {
  return !dovrik_md_is_off_value(getenv("DOVRIK_MARKDOWN_RENDER")) &&
         !dovrik_md_is_off_value(getenv("DOVRIK_MARKDOWN_TABLES"));
}

size_t dovrik_md_find_table(const char* text, size_t length, size_t from) {
  if (!text || !dovrik_md_enabled()) return length;
  // The scan starts at the top even when `from` is further on, because earlier fences decide what
  // is code. Width plays no part here, so dovrik_md_render may still leave a table undrawn that
  // this finds.
  scanner_t scan({text, length});
  while (scan.next()) {
    const auto start = static_cast<size_t>(scan.lines[scan.first].data() - text);
    if (start >= from) return start;
  }
  return length;
}

int dovrik_md_has_table(const char* text, size_t length) {
  return dovrik_md_find_table(text, length, 0) < length;
}

void dovrik_md_render(const char* text, size_t length, int width, FILE* stream, int styled,
                      dovrik_md_write_fn write, dovrik_md_inline_fn write_inline, void* context,
                      int* rows, int* col) {
  if (width < 1) width = 80;
  int total = 0, column = 0;
  // Every byte of output passes through here, so that rows and column are counted across all
  // pieces, even when nobody takes the bytes.
  const auto put = [&](std::string_view bytes, bool outside) {
    if (bytes.empty()) return;
    int added = 0;
    dovrik_term_text_metrics(bytes.data(), bytes.size(), width, column, &added, &column);
    total += added;
    if (outside && write_inline)
      write_inline(context, bytes.data(), bytes.size(), stream, styled);
    else if (write)
      write(context, bytes.data(), bytes.size(), stream);
    else if (stream)
      dovrik_out_write(stream, bytes.data(), bytes.size());
  };

  // Glyphs are replaced before anything is measured, so the widths hold for what is really
  // written. The string must stay unchanged from here on: `rest` and the scanner's lines point
  // into it.
  const std::string source = dovrik_out_glyphs(stream, {text ? text : "", text ? length : 0});
  std::string_view rest = source;  // not written yet
  if (dovrik_md_enabled()) {
    scanner_t scan(rest);
    while (scan.next()) {
      table_t table = dovrik_md_parse_table(scan);
      // `rest` stays where it is, so a table that doesn't fit goes out as source with the text
      // that follows.
      if (!fit(&table, width)) continue;
      const auto start = static_cast<size_t>(scan.lines[scan.first].data() - rest.data());
      put(rest.substr(0, start), true);
      put(dovrik_out_glyphs(stream, draw_table(table, styled)), false);
      const std::string_view last = scan.lines[scan.end - 1];
      rest = {last.data() + last.size(), source.data() + source.size()};
    }
  }
  put(rest, true);
  if (rows) *rows = total;
  if (col) *col = column;
}
