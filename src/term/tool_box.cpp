/*
 * Builds the header, body rows, footer and prompt of a tool's box as strings and prints nothing
 * itself. The width decides between three shapes: a full frame, a compact one without right
 * border, and a plain indented header and footer below narrow_width. Names and summaries are cut
 * to fit, while body text runs through rows_t, which wraps it and carries its colours from row to
 * row. The numbers subtracted from the width are the columns of the fixed frame parts, so they
 * must change together with the strings.
 */
#include "term/tool_box.h"

#include <algorithm>

#include "base/utf8.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

constexpr int narrow_width = 24;  // below it a box is an indented list

// Passes no colours on, so names and summaries can't disturb the styles of the frame.
std::string fit(std::string_view text, int columns) {
  return dovrik_text_fit(stderr, text, false, columns);
}

const char* style(const dovrik_tool_box_t& box, const char* escape) {
  return box.styled ? escape : "";
}

std::string border(const dovrik_tool_box_t& box) {
  if (!box.styled) return "";
  // The reset comes first so that colours of the text before don't run into the border.
  std::string escape = dovrik_style_reset();
  if (box.kind < 1 || box.kind > 3) return escape + dovrik_style_dim();
  constexpr int colors[] = {6, 3, 1};
  return escape.append(dovrik_style_fg(colors[box.kind - 1])) + dovrik_style_bold();
}

// Gives at least one dash, also for a count of 0 or less.
std::string dashes(int count) {
  std::string out;
  for (int i = 0; i < std::max(1, count); i++) out += "─";
  return out;
}

// Lays text out in the rows of a box.
class rows_t {
 public:
  // A full frame takes 4 columns, "│ " and " │", so width 80 leaves 76; without the right border
  // 78 are left. Very small widths still leave 1. Rows of the second stream get no reset behind
  // the border, which is why their text keeps its style.
  rows_t(const dovrik_tool_box_t& box, bool second_stream)
      : bordered_(!box.compact && box.width >= narrow_width),
        room_(bordered_ ? box.width - 4 : std::max(box.width, 3) - 2),
        border_(border(box)),
        reset_(style(box, dovrik_style_reset())),
        start_(border_ + "│ " + (second_stream ? "" : reset_)) {
    out = start_;
  }

  void add(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
      const char c = text[i];
      if (c == '\x1b') {
        const size_t n = dovrik_term_escape_length(&text[i], text.size() - i);
        color(text.substr(i, n));
        i += n;
      } else if (c == '\n') {
        next_row();
        i++;
      } else if (c == '\t') {
        tab();
        i++;
      } else {
        uint32_t cp = 0;
        const size_t n = dovrik_utf8_decode(&text[i], text.size() - i, &cp);
        // The break is made before a character that doesn't fit, not behind a full row, so text
        // that fills a row exactly opens no empty one.
        character(text.substr(i, n), dovrik_term_codepoint_width(cp));
        i += n;
      }
    }
  }

  void end_row() {
    if (!colors_.empty()) out += reset_;
    // Pads up to the right border. column_ must not exceed room_ here, or the cast would turn a
    // negative number into a huge count; a bordered room has at least 20 columns, so a character
    // always fits after a break.
    if (bordered_) out.append(static_cast<size_t>(room_ - column_), ' ').append(border_) += " │";
    out.append(reset_) += '\n';
    column_ = 0;
  }

  std::string out;

 private:
  void next_row() {
    end_row();
    out.append(start_).append(colors_);
  }

  void character(std::string_view bytes, int width) {
    if (column_ + width > room_) {
      if (column_ == 0) return;
      next_row();
    }
    out += bytes;
    column_ += width;
  }

  // Tab stops count from the edge of the box, two columns to the left of the text.
  void tab() {
    // At column 0 this gives 8 - 2 = 6 blanks, at column 6 it gives 8. A tab that doesn't fit
    // moves to the next row and starts there from column 0 again.
    int blanks = 8 - (column_ + 2) % 8;
    if (column_ + blanks > room_) {
      next_row();
      blanks = std::min(6, room_);
    }
    out.append(static_cast<size_t>(blanks), ' ');
    column_ += blanks;
  }

  // Colours go on in the next row, behind its border.
  void color(std::string_view escape) {
    out += escape;
    // Both forms of a full reset empty the list. It is also emptied once it has passed 64 bytes,
    // so that endless colour changes don't make each new row longer; the newest escape is then
    // kept alone.
    if (escape == "\x1b[0m" || escape == "\x1b[m" || colors_.size() > 64) colors_.clear();
    if (escape != "\x1b[0m" && escape != "\x1b[m") colors_ += escape;
  }

  // The constructor computes room_ from bordered_ and start_ from border_ and reset_, so these
  // must stay declared in this order.
  bool bordered_;
  int room_;
  std::string border_, reset_, start_, colors_;
  int column_ = 0;
};

}  // namespace

std::string dovrik_tool_box_header(const dovrik_tool_box_t& box, std::string_view name,
                                   std::string_view summary) {
  const std::string edge = border(box), reset = style(box, dovrik_style_reset()),
                    bold = style(box, dovrik_style_bold());
  const bool narrow = box.width < narrow_width, bordered = !narrow && !box.compact;
  // The 8 and the 10 below leave room for the frame and one dash when the title or the argument is
  // as long as allowed.
  const std::string title = fit(name, box.width - (bordered ? 8 : 4));
  const int used = dovrik_text_columns(title) + (bordered ? 10 : 6);
  std::string argument;
  if (!narrow && !summary.empty() && box.width > used) argument = fit(summary, box.width - used);

  std::string out = edge + (narrow ? "  ■ " : "╭─■ ") + reset + bold + title + reset;
  if (!bordered) {
    if (!argument.empty()) out += edge + "  " + argument + reset;
  } else {
    out += edge + (argument.empty() ? " " : "  " + argument + " ") + "■";
    const int separator = argument.empty() ? 0 : 2;
    // With width 40, title "read" and argument "a.txt" this draws 40 - 4 - 2 - 5 - 7 = 22 dashes,
    // and the row has 4 + 4 + 2 + 5 + 1 + 1 + 22 + 1 = 40 columns.
    out += dashes(box.width - dovrik_text_columns(title) - separator -
                  dovrik_text_columns(argument) - 7) +
           "╮" + reset;
  }
  return dovrik_out_glyphs(stderr, out) + "\n";
}

std::string dovrik_tool_box_line(const dovrik_tool_box_t& box, std::string_view text,
                                 bool second_stream) {
  rows_t rows(box, second_stream);
  // Glyphs are adapted before the text is laid out, so that rows_t counts the columns really
  // printed. The second pass below is for the border characters added since.
  rows.add(dovrik_out_glyphs(stderr, dovrik_text_filtered(text, box.styled)));
  rows.end_row();
  return dovrik_out_glyphs(stderr, rows.out);
}

std::string dovrik_tool_box_footer(const dovrik_tool_box_t& box, bool ok,
                                   std::string_view summary) {
  const std::string edge = border(box), reset = style(box, dovrik_style_reset()),
                    dim = style(box, dovrik_style_dim());
  const bool narrow = box.width < narrow_width, bordered = !narrow && !box.compact;
  std::string mark =
      reset + style(box, dovrik_style_bold()) + style(box, dovrik_style_fg(ok ? 2 : 1));
  mark += (ok ? "✓ done" : "✗ failed") + reset;
  // The columns of "✓ done" and "✗ failed"; they must follow these words.
  const int mark_width = ok ? 6 : 8;
  // Takes off the frame and the 3 columns of " · ". At width 40 with "✓ done", 40 - 6 - 11 leaves
  // 23 columns for the summary.
  const int room = box.width - mark_width - (narrow ? 5 : bordered ? 11 : 7);
  std::string text;
  if (!summary.empty() && room > 0) text = " · " + fit(summary, room);

  std::string out = edge + (narrow ? "  " : "╰─▶ ") + mark + dim + text;
  if (bordered) {
    out += " " + edge + "◀";
    out += dashes(box.width - mark_width - dovrik_text_columns(text) - 7) + "╯";
  }
  return dovrik_out_glyphs(stderr, out + reset) + "\n";
}

std::string dovrik_tool_box_prompt(const dovrik_tool_box_t& box, int seconds_left) {
  std::string out = border(box) + "│ " + style(box, dovrik_style_reset()) + "> ";
  // With 30 seconds the row begins "│ > [30s] ".
  if (seconds_left > 0) out += "[" + std::to_string(seconds_left) + "s] ";
  return dovrik_out_glyphs(stderr, out);
}
