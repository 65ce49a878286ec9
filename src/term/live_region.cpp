#include "term/live_region.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "term/cell_output.h"
#include "term/editor/readline_layout.h"
#include "term/foreign_text.h"
#include "term/markdown_table.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/term_state.h"
#include "term/terminal.h"
#include "term/tool_box.h"

namespace {

enum kind_t {
  ASSISTANT,
  REASONING,
  BOX_HEADER,
  BOX_LINE,
  BOX_FOOTER,
  INFO,
  WARNING,
  ERROR,
  STATISTICS,
  SEPARATOR
};

constexpr size_t nowhere = static_cast<size_t>(-1);

struct block_t {
  kind_t kind;
  std::string text = {};
  std::string name = {};  // of a tool
  int box_kind = 0;
  bool flag = false;    // a line of a second stream, a footer of a tool that succeeded
  bool closed = false;  // no more text joins it
  size_t mark = 0;      // bytes of the mark before reasoning
  int rows = 0;         // that the cursor moved down while it was written
  // Text: where it can still be reached on the screen (the start of a line; nowhere until the next
  // one begins), and from where on its tables are drawn.
  size_t reach = 0;
  size_t tables = nowhere;
};

struct line_t {
  size_t start;
  int row;
};

// Where the cursor stands once all that was given to write is on the screen.
struct pen_t {
  int columns;  // of the terminal
  int column = 0;
  int line = 0;              // columns before it in its line, as if nothing ever wrapped
  bool joined = false;       // the last character joins the next one to itself
  bool moved = false;        // down, by what is to be written next
  std::string held = {};     // fills the row, and waits for the next character
  bool row_is_full = false;  // on the screen: the cursor waits behind it
};

// What the text that arrives now leaves open. Only the last block can grow.
struct stream_t {
  dovrik_text_filter_t filter = {};
  dovrik_text_style_t style = {};
  std::vector<line_t> lines;  // those within reach
  size_t written = 0;         // inactive: bytes on the screen; the rest may become a table
  bool bars = false;          // active: there is a "|" in the last line or in this one
};

}  // namespace

struct dovrik_lr_t {
  std::vector<block_t> blocks;
  size_t reach;  // earlier blocks are drawn for good
  stream_t stream;
  bool active, interactive, compact;
  bool resize_pending;
  int64_t resized_ms, written_ms;
  int stops;
  bool
      rows_unsure;  // others wrote meanwhile, or the region when the size may have been new already
  int box_kind;
  pen_t pen;
  int height;  // of the terminal
  int min_rows;
  bool gathers;  // what it writes, for a dovrik_lr_gather_t
  std::string gathered;
  timespec turn_start;
  dovrik_output_t* output;
};

dovrik_lr_t* dovrik_lr_current;

namespace {

// Notices of other threads wait here until the main one comes to where they can stand.
std::mutex g_notices_lock;
std::string g_notices;
int g_regions;  // that will show them

// Terminals tell a new size up to this much later, some while the user still drags.
constexpr int late_ms = 300;

constexpr dovrik_screen_widget_ops_t widget = {[](void* user) {
  auto* lr = static_cast<dovrik_lr_t*>(user);
  lr->resized_ms = dovrik_platform_monotonic_ms();
  lr->rows_unsure |=
      lr->resized_ms - lr->written_ms < late_ms || lr->stops != dovrik_term_state_stops();
  lr->resize_pending = true;
}};

// --- Writing ---

// Boxes are seen on standard error also when the answer goes to a file.
int terminal_columns() {
  const int columns = dovrik_term_columns();
  if (columns > 0) return columns;
  winsize size = {};
  return ioctl(STDERR_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0 ? size.ws_col : 80;
}

void take_size(dovrik_lr_t* lr) {
  lr->pen.columns = terminal_columns();
  lr->height = dovrik_term_height();
}

int rows_available(const dovrik_lr_t* lr) {
  return lr->height - lr->min_rows;
}

// By which the blocks from `first` on moved the cursor down.
int rows_from(const dovrik_lr_t* lr, size_t first) {
  int rows = 0;
  for (size_t i = first; i < lr->blocks.size(); i++) rows += lr->blocks[i].rows;
  return rows;
}

bool is_styled(const dovrik_lr_t* lr) {
  return lr->active && dovrik_term_has_color();
}

// Whether the answer goes to a terminal, not to a program or a file.
bool is_on_terminal(const dovrik_lr_t* lr) {
  return lr->active || (!lr->output && dovrik_term_stream_is_tty(stdout));
}

// Reasoning is no part of what a program reads from standard output.
FILE* stream_of(const dovrik_lr_t* lr, kind_t kind) {
  return kind == ASSISTANT || (kind == REASONING && is_on_terminal(lr)) ? stdout : stderr;
}

// Moves the pen over bytes and returns the rows that it goes down. Terminals disagree on the
// width of characters that are joined into one picture: all but the first count nothing here, since
// a row too few leaves a stale line, but a row too many erases what isn't ours.
int follow(pen_t* pen, std::string_view bytes) {
  constexpr std::string_view joiner = "\u200d", skin_tone = "\U0001f3fb";
  std::string fewer;
  if (pen->joined || bytes.find(joiner) != std::string_view::npos ||
      bytes.find(skin_tone.substr(0, 3)) != std::string_view::npos) {
    for (size_t i = 0; i < bytes.size();) {
      uint32_t cp = 0;
      const size_t n = dovrik_utf8_decode(&bytes[i], bytes.size() - i, &cp);
      if (!pen->joined && (cp < 0x1F3FB || cp > 0x1F3FF)) fewer.append(bytes, i, n);
      pen->joined = cp == 0x200D;
      i += n;
    }
    bytes = fewer;
  }
  int rows = 0;
  dovrik_term_text_metrics(bytes.data(), bytes.size(), pen->columns, pen->column, &rows,
                           &pen->column);
  dovrik_term_text_metrics(bytes.data(), bytes.size(), INT_MAX / 2, pen->line, nullptr, &pen->line);
  pen->moved |= rows > 0;
  return rows;
}

// Moves the pen over bytes of a block.
void advance(dovrik_lr_t* lr, block_t& block, std::string_view bytes) {
  const int rows = follow(&lr->pen, bytes);
  if (block.reach != nowhere) block.rows += rows;
}

struct moving_t {
  size_t first_end = 0, last_start = 0;
};

// The characters that move the cursor: where the first one ends and the last one starts.
moving_t moving_characters(std::string_view bytes) {
  moving_t found;
  for (size_t i = 0; i < bytes.size();) {
    const dovrik_readline_cell_t cell = dovrik_readline_cell(bytes.substr(i), true);
    if (cell.width > 0 || bytes[i] == '\n') {
      if (found.first_end == 0) found.first_end = i + cell.length;
      found.last_start = i;
    }
    i += cell.length;
  }
  return found;
}

// Beside a footer the character that fills a row is written with the next one: not every terminal
// puts a cursor back that waits behind a full row.
void write_above_bottom(pen_t* pen, FILE* stream, std::string_view bytes, bool fills_row) {
  const moving_t moving = moving_characters(bytes);
  std::string_view now = bytes.substr(0, fills_row ? moving.last_start : bytes.size());
  pen->held = bytes.substr(now.size());
  const dovrik_spinner_pause pause(stream);
  if (std::exchange(pen->row_is_full, false)) {
    dovrik_out_frame(now.substr(0, moving.first_end));
    now.remove_prefix(std::min(moving.first_end, now.size()));
  }
  dovrik_out_frame(pen->moved ? dovrik_screen_carry_bottom(now) : now);
}

void write(dovrik_lr_t* lr, FILE* stream, std::string_view bytes) {
  if (bytes.empty()) return;
  if (lr->output) {
    const auto slot = stream == stdout ? lr->output->write_raw : lr->output->write_err;
    if (slot) slot(lr->output, bytes.data(), bytes.size());
    return;
  }
  std::string piece;
  if (lr->gathers) {
    constexpr size_t enough = 64 << 10;  // who listens in keeps a megabyte
    if ((lr->gathered += bytes).size() < enough) return;
    bytes = piece = std::exchange(lr->gathered, {});
  }
  lr->written_ms = dovrik_platform_monotonic_ms();
  if (stream == stderr) dovrik_out_flush(stdout);
  pen_t& pen = lr->pen;
  const std::string all = std::exchange(pen.held, {}).append(bytes);
  const bool fills_row = pen.column >= pen.columns;
  if (lr->active && dovrik_term_reserved_rows() > 0) {
    write_above_bottom(&pen, stream, all, fills_row);
  } else {
    dovrik_out_write(stream, all.data(), all.size());
    pen.row_is_full = fills_row;
  }
  pen.moved = false;
  dovrik_screen_note_line(pen.line - !pen.held.empty());
  // The last byte may belong to a style behind the end of the line.
  dovrik_flag_set(dovrik_out_midline_flag(stream), pen.column > 0);
  if (stream == stdout) dovrik_out_flush(stdout);
}

void put(dovrik_lr_t* lr, block_t& block, std::string_view bytes) {
  advance(lr, block, bytes);
  write(lr, stream_of(lr, block.kind), bytes);
}

// --- What blocks look like ---

int box_width(int columns) {
  const char* wish = getenv("DOVRIK_BOX_WIDTH");
  const long wished = wish ? strtol(wish, nullptr, 10) : 0;
  if (wished >= 40) return static_cast<int>(std::min(wished, 120L));
  const int margin = std::max(0, dovrik_term_columns() - dovrik_term_content_width());
  return std::clamp(columns - margin, 1, 120);
}

struct styled_text_t {
  std::string out;
  dovrik_text_style_t style;
};

// The style that is in force where a line of an answer starts.
dovrik_text_style_t style_at(std::string_view text, size_t start) {
  dovrik_text_style_t style = {};
  std::string above;
  dovrik_text_style(&style, text.substr(0, start), false, &above);
  return style;
}

// An answer from `start` on, with styles in place of markers, and from `tables` on with tables in
// place of their source.
std::string answer(std::string_view text, size_t start, size_t tables, int width) {
  const auto source = [](void* to, const char* bytes, size_t length, FILE*, int) {
    auto* t = static_cast<styled_text_t*>(to);
    dovrik_text_style(&t->style, {bytes, length}, false, &t->out);
  };
  const auto table = [](void* to, const char* bytes, size_t length, FILE*) {
    static_cast<styled_text_t*>(to)->out.append(bytes, length);
  };
  styled_text_t result = {"", style_at(text, start)};
  result.out = dovrik_text_style_escape(result.style);
  tables = std::min(tables, text.size());
  source(&result, text.data() + start, tables - start, stdout, 1);
  dovrik_md_render(text.data() + tables, text.size() - tables, width, stdout, 1, table, source,
                   &result, nullptr, nullptr);
  dovrik_text_style(&result.style, "", true, &result.out);
  return result.out + dovrik_style_reset();
}

// The mark in magenta, the text dim. The reset at the end comes when the block is closed.
std::string reasoning(const dovrik_lr_t* lr, const block_t& block) {
  const std::string_view text = std::string_view(block.text).substr(block.reach);
  if (!is_styled(lr)) return std::string(text);
  std::string out;
  const size_t mark = block.reach == 0 ? block.mark : 0;
  if (mark) out.append(dovrik_style_fg(5)).append(text, 0, mark).append(dovrik_style_reset());
  return out.append(dovrik_style_dim()).append(text, mark);
}

std::string paragraph(const dovrik_lr_t* lr, const block_t& block) {
  if (!is_styled(lr)) return block.text;
  const bool loud = block.kind == WARNING || block.kind == ERROR;
  std::string out = loud ? dovrik_style_bold() : dovrik_style_dim();
  if (loud) out += dovrik_style_fg(block.kind == WARNING ? 3 : 1);
  return out + block.text + dovrik_style_reset();
}

std::string compose(const dovrik_lr_t* lr, const block_t& block, int columns) {
  const int width = box_width(columns);
  const dovrik_tool_box_t box = {width, is_styled(lr), lr->compact, block.box_kind};
  switch (block.kind) {
    case ASSISTANT:
      return answer(block.text, block.reach, block.tables, width);
    case REASONING:
      return reasoning(lr, block) + (is_styled(lr) ? dovrik_style_reset() : "");
    case BOX_HEADER:
      return dovrik_tool_box_header(box, block.name, block.text);
    case BOX_LINE:
      return dovrik_tool_box_line(box, block.text, block.flag);
    case BOX_FOOTER:
      return dovrik_tool_box_footer(box, block.flag, block.text);
    case SEPARATOR:
      return "\n";
    default:
      return paragraph(lr, block);
  }
}

// --- Going back ---

// Keeps the ticker from drawing a spinner into the middle of a redraw.
class no_spinner_t {
 public:
  no_spinner_t() : spinner_(dovrik_term_set_active_spinner(nullptr)) {}
  ~no_spinner_t() { dovrik_term_set_active_spinner(spinner_); }
  no_spinner_t(const no_spinner_t&) = delete;
  no_spinner_t& operator=(const no_spinner_t&) = delete;

 private:
  dovrik_spinner_t* spinner_;
};

// Goes to the start of the row that many rows up and empties the screen from there on. What follows
// appears at once, with end_redraw.
void begin_redraw(dovrik_lr_t* lr, int rows) {
  lr->pen = {lr->pen.columns};
  if (lr->output && lr->output->reflow_begin) {
    lr->output->reflow_begin(lr->output, rows);
    return;
  }
  dovrik_out_flush(stdout);
  dovrik_term_sync_begin(stderr);
  dovrik_style_put_reset(stderr);  // emptied rows take on the background that is in force
  if (rows > 0)
    dovrik_term_cursor_prev_line_if(stderr, rows, 1);
  else
    fputc('\r', stderr);
  dovrik_term_erase_below_if(stderr, 1);
}

void end_redraw(dovrik_lr_t* lr) {
  dovrik_screen_repaint_bottom();
  if (!lr->output || !lr->output->reflow_begin)
    dovrik_term_sync_end(stderr);
  else if (lr->output->reflow_end)
    lr->output->reflow_end(lr->output);
}

// The last block, when it is text that still grows.
block_t* open_text(dovrik_lr_t* lr) {
  return lr->blocks.empty() || lr->blocks.back().closed ? nullptr : &lr->blocks.back();
}

// Leaves all that is on the screen as it is, for good: it has scrolled off, or nobody knows any
// more how many rows it takes.
void settle(dovrik_lr_t* lr) {
  lr->reach = lr->blocks.size();
  if (block_t* block = open_text(lr)) {
    lr->reach--;
    block->rows = 0;
    lr->stream.lines.clear();
    block->reach = nowhere;
    if (!block->text.ends_with('\n')) return;
    block->reach = block->text.size();
    lr->stream.lines.push_back({block->reach, 0});
  }
}

// --- Text as it arrives ---

// Filters `text` into the last block. Returns where it starts there.
size_t take_text(dovrik_lr_t* lr, block_t& block, std::string_view text) {
  std::string fresh;
  dovrik_text_filter(&lr->stream.filter, text, &fresh);
  const size_t start = block.text.size();
  block.text += dovrik_out_glyphs(stream_of(lr, block.kind), fresh);
  return start;
}

// Writes the end of the last block's text, from `start` on.
void put_text(dovrik_lr_t* lr, block_t& block, size_t start) {
  const std::string_view text = block.text;
  std::string out;
  for (size_t i = start; i < text.size();) {
    const size_t end = std::min(text.find('\n', i), text.size() - 1) + 1;
    const size_t before = out.size();
    if (block.kind == ASSISTANT && lr->active)
      dovrik_text_style(&lr->stream.style, text.substr(i, end - i), false, &out);
    else
      out += text.substr(i, end - i);
    advance(lr, block, std::string_view(out).substr(before));
    i = end;
    if (text[end - 1] != '\n') break;
    if (block.reach == nowhere) block.reach = end;
    lr->stream.lines.push_back({end, block.rows});
  }
  lr->stream.written = text.size();
  write(lr, stream_of(lr, block.kind), out);
}

// Starts to write a text block, or to write it again. Its style stays in force until close_text.
void start_text(dovrik_lr_t* lr, block_t& block) {
  lr->stream.style = style_at(block.text, block.reach);
  lr->stream.lines = {{block.reach, 0}};
  if (is_styled(lr)) dovrik_term_state_set(DOVRIK_TERM_STATE_STYLE, 1);
  if (block.kind == REASONING)
    put(lr, block, reasoning(lr, block));
  else if (lr->active)
    put(lr, block, dovrik_text_style_escape(lr->stream.style));
}

void add(dovrik_lr_t* lr, block_t block);

block_t& text_block(dovrik_lr_t* lr, kind_t kind) {
  if (block_t* block = open_text(lr)) return *block;
  if (!lr->blocks.empty() && lr->blocks.back().kind == BOX_FOOTER) add(lr, {SEPARATOR});
  block_t& block = lr->blocks.emplace_back(block_t{kind});
  lr->stream = {};
  lr->stream.filter.colors = is_styled(lr);
  lr->stream.filter.verbatim = kind == ASSISTANT && !is_on_terminal(lr);
  if (kind == REASONING && lr->interactive) {
    block.text = dovrik_out_glyphs(stream_of(lr, kind), "◆ r: ");
    block.mark = block.text.size();
  }
  start_text(lr, block);
  return block;
}

// Puts tables in the place of their source, from the first one on that is still on the screen and
// leaves room for all that follows.
bool draw_tables(dovrik_lr_t* lr, block_t& block) {
  const std::string_view text = block.text;
  const std::vector<line_t>& lines = lr->stream.lines;
  auto line = std::find_if(lines.begin(), lines.end(), [&](const line_t& l) {
    return block.rows - l.row <= rows_available(lr);
  });
  for (; line != lines.end(); ++line) {
    const size_t table = dovrik_md_find_table(text.data(), text.size(), line->start);
    line = std::find_if(line, lines.end(), [&](const line_t& l) { return l.start == table; });
    if (table == text.size() || line == lines.end()) return false;
    const std::string drawn = answer(text, table, table, box_width(lr->pen.columns));
    pen_t pen = {lr->pen.columns};
    if (follow(&pen, drawn) > rows_available(lr)) continue;
    const no_spinner_t no_spinner;
    begin_redraw(lr, block.rows - line->row);
    block.rows = line->row;
    block.tables = std::min(block.tables, table);
    put(lr, block, drawn);
    end_redraw(lr);
    return true;
  }
  return false;
}

// After a line of an answer that goes on: draws a table that has ended, before it scrolls away.
void end_line(dovrik_lr_t* lr, block_t& block) {
  const std::string_view text = block.text;
  const size_t start = text.size() < 2 ? 0 : text.rfind('\n', text.size() - 2) + 1;
  lr->stream.bars = text.find('|', start) != text.npos;
  if (lr->stream.bars || !draw_tables(lr, block)) return;
  lr->stream.lines = {{text.size(), block.rows}};
  put(lr, block, dovrik_text_style_escape(lr->stream.style));
}

// Writes what was held back because it might become a table.
void put_held_text(dovrik_lr_t* lr, block_t& block) {
  const std::string_view text = block.text, before = text.substr(0, lr->stream.written);
  if (before.size() == text.size()) return;
  std::string drawn;
  const auto append = [](void* to, const char* bytes, size_t length, FILE*) {
    static_cast<std::string*>(to)->append(bytes, length);
  };
  // Files look the same whatever terminal they were written at.
  const int width = box_width(is_on_terminal(lr) ? lr->pen.columns : 80);
  dovrik_md_render(text.data(), text.size(), width, stdout, 0, append, nullptr, &drawn, nullptr,
                   nullptr);
  // A table whose first cells are written already stays as it is.
  const std::string_view all = drawn.starts_with(before) ? drawn : text;
  put(lr, block, all.substr(before.size()));
}

// Goes on behind what stands on the screen now.
void leave_picture(dovrik_lr_t* lr) {
  lr->rows_unsure = false;
  lr->stops = dovrik_term_state_stops();
  take_size(lr);
  settle(lr);
  if (!lr->active) return;
  // A terminal that cuts its lines leaves the cursor in its column; others move it with the text.
  pen_t& pen = lr->pen;
  pen.column = !dovrik_screen_rewraps() ? std::min(pen.column, pen.columns)
               : pen.line > 0           ? (pen.line - 1) % pen.columns + 1
                                        : 0;
  pen.row_is_full = pen.column == pen.columns && pen.held.empty();
  block_t* block = open_text(lr);
  if (!block || !is_styled(lr)) return;
  put(lr, *block,
      block->kind == ASSISTANT ? dovrik_text_style_escape(lr->stream.style) : dovrik_style_dim());
}

// What every change leaves to the next one.
void check([[maybe_unused]] dovrik_lr_t* lr) {
  [[maybe_unused]] const pen_t& pen = lr->pen;
  [[maybe_unused]] const std::vector<line_t>& lines = lr->stream.lines;
  assert(lr->output || lr->gathers || !pen.moved);
  assert(pen.held.empty() || !pen.row_is_full);
  assert(lr->reach <= lr->blocks.size());
  if ([[maybe_unused]] const block_t* block = open_text(lr)) {
    assert(lines.empty() == (block->reach == nowhere));
    assert(lines.empty() || lines.back().start <= block->text.size());
    assert(lines.empty() || lines.back().row <= block->rows);
  } else {
    assert(pen.column == 0);
  }
}

// For moments when text is to be written: it can't wait until the size has settled.
void catch_up(dovrik_lr_t* lr) {
  check(lr);
  dovrik_term_drain_resize();  // what nobody has looked at yet makes the counted rows wrong
  if (std::exchange(lr->resize_pending, false)) leave_picture(lr);
}

void close_text(dovrik_lr_t* lr) {
  block_t* block = open_text(lr);
  if (!block) return;
  catch_up(lr);
  block->closed = true;
  std::string end;
  if (block->kind == ASSISTANT && lr->active) dovrik_text_style(&lr->stream.style, "", true, &end);
  if (is_styled(lr)) end += dovrik_style_reset();
  put(lr, *block, end);
  dovrik_term_state_set(DOVRIK_TERM_STATE_STYLE, 0);
  if (block->kind == ASSISTANT && !lr->active) put_held_text(lr, *block);

  if (!block->text.ends_with('\n')) block->text += '\n';
  const bool drawn = block->kind == ASSISTANT && lr->active && draw_tables(lr, *block);
  if (!drawn && lr->pen.column > 0) put(lr, *block, "\n");
  if (block->reach == nowhere) settle(lr);
}

void receive(dovrik_lr_t* lr, kind_t kind, const char* text) {
  if (!lr || !text || !*text) return;
  catch_up(lr);
  if (const block_t* block = open_text(lr); block && block->kind != kind) close_text(lr);
  block_t& block = text_block(lr, kind);
  std::string_view rest = text;
  if (kind == ASSISTANT && lr->active && dovrik_md_enabled()) {
    lr->stream.bars |= rest.find('|') != rest.npos;
    for (size_t end; lr->stream.bars && (end = rest.find('\n') + 1) > 0; rest.remove_prefix(end)) {
      put_text(lr, block, take_text(lr, block, rest.substr(0, end)));
      end_line(lr, block);
      lr->stream.bars |= rest.find('|', end) != rest.npos;
    }
  }
  const size_t start = take_text(lr, block, rest);
  if (kind == ASSISTANT && !lr->active) {
    const bool holds = lr->stream.written < start;
    if (holds || (block.text.find('|', start) != std::string::npos && dovrik_md_enabled())) return;
  }
  put_text(lr, block, start);
}

// --- Whole blocks ---

void add(dovrik_lr_t* lr, block_t block) {
  catch_up(lr);
  close_text(lr);
  block.closed = true;
  const std::string drawn = compose(lr, block, lr->pen.columns);
  put(lr, lr->blocks.emplace_back(std::move(block)), drawn);
}

void message(dovrik_lr_t* lr, kind_t kind, const char* text) {
  if (!lr || !text) return;
  block_t block = {kind};
  block.text = dovrik_out_glyphs(stderr, dovrik_text_filtered(text, is_styled(lr)));
  if (!block.text.ends_with('\n')) block.text += '\n';
  add(lr, std::move(block));
}

void show_notices(dovrik_lr_t* lr) {
  const kind_t last = lr->blocks.empty() ? SEPARATOR : lr->blocks.back().kind;
  if (open_text(lr) || last == BOX_HEADER || last == BOX_LINE) return;
  std::string text;
  {
    const std::lock_guard lock(g_notices_lock);
    text.swap(g_notices);
  }
  if (!text.empty()) message(lr, INFO, text.c_str());
}

// Text that can't be taken back would read like the beginning of what follows it.
void mark_as_void(dovrik_lr_t* lr, size_t from) {
  const bool held_back = !lr->active && open_text(lr) && lr->stream.written == 0;
  const std::span dropped(&lr->blocks[from], lr->blocks.size() - from - held_back);
  const auto text = std::find_if(dropped.rbegin(), dropped.rend(), [](const block_t& block) {
    return block.kind == ASSISTANT || block.kind == REASONING;
  });
  if (text == dropped.rend()) return;
  const std::string reset = is_styled(lr) ? dovrik_style_reset() : "";
  const std::string line_end = lr->pen.column > 0 ? "\n" : "";
  put(lr, *text,
      reset + line_end + (is_styled(lr) ? dovrik_style_dim() : "") +
          "[The answer broke off and starts again:]\n" + reset);
}

// The text with blanks where tabs were: a terminal that wraps its lines anew keeps their width.
std::string without_tabs(std::string_view text, int columns) {
  std::string out;
  pen_t pen = {columns};
  for (;;) {
    const size_t tab = std::min(text.find('\t'), text.size());
    out.append(text, 0, tab);
    if (tab == text.size()) return out;
    follow(&pen, text.substr(0, tab));
    const int before = pen.column;
    follow(&pen, "\t");
    out.append(static_cast<size_t>(pen.column - before), ' ');
    text.remove_prefix(tab + 1);
  }
}

// How far up a redraw for the present width starts; -1 when the picture has to stay. Lines that
// have become too long are wrapped by one terminal and cut by the next: where they start is then
// anybody's guess. Shorter ones are counted as joined again, which goes up the least.
int rows_to_redraw(dovrik_lr_t* lr, int old_columns) {
  int was = 0, now = 0;
  const int rows = rows_from(lr, lr->reach);
  if (rows > rows_available(lr)) return -1;
  for (size_t i = lr->reach; i < lr->blocks.size(); i++) {
    block_t& block = lr->blocks[i];
    if (block.reach == nowhere) return -1;
    pen_t old_pen = {lr->pen.columns}, pen = old_pen;
    was += follow(&old_pen, without_tabs(compose(lr, block, old_columns), old_columns));
    if (block.kind == ASSISTANT && block.closed)
      block.tables = dovrik_md_find_table(block.text.data(), block.text.size(), block.reach);
    now += follow(&pen, compose(lr, block, lr->pen.columns));
    if (was > rows || now > rows_available(lr)) return -1;
  }
  return was;
}

// Draws all blocks within reach for the present size, `up` rows above.
void redraw(dovrik_lr_t* lr, int up) {
  const no_spinner_t no_spinner;
  if ((!lr->output || !lr->output->reflow_begin) && dovrik_term_reserved_rows() == 0) {
    dovrik_out_flush(stdout);
    dovrik_term_cursor_save(stderr);
    dovrik_term_scroll_region_reset(stderr);
    dovrik_term_cursor_restore(stderr);
  }
  begin_redraw(lr, up);
  for (size_t i = lr->reach; i < lr->blocks.size(); i++) {
    block_t& block = lr->blocks[i];
    block.rows = 0;
    if (block.closed) {
      put(lr, block, compose(lr, block, lr->pen.columns));
    } else {
      start_text(lr, block);
      if (block.kind == ASSISTANT) put_text(lr, block, block.reach);
    }
  }
  end_redraw(lr);
}

}  // namespace

dovrik_lr_t* dovrik_lr_alloc() {
  auto* lr = new (std::nothrow) dovrik_lr_t{};
  if (!lr) return nullptr;
  lr->min_rows = 3;
  take_size(lr);
  dovrik_screen_register(&widget, lr);
  const std::lock_guard lock(g_notices_lock);
  g_regions++;
  return lr;
}

void dovrik_lr_free(dovrik_lr_t* lr) {
  if (!lr) return;
  dovrik_screen_unregister(&widget, lr);
  delete lr;
  const std::lock_guard lock(g_notices_lock);
  if (--g_regions > 0) return;
  dovrik_out_puts(stderr, g_notices.c_str());
  g_notices.clear();
}

void dovrik_lr_set_active(dovrik_lr_t* lr, int on) {
  if (lr) lr->active = on && !dovrik_term_is_dumb();
}
int dovrik_lr_is_active(const dovrik_lr_t* lr) {
  return lr && lr->active;
}
void dovrik_lr_set_interactive(dovrik_lr_t* lr, int on) {
  if (lr) lr->interactive = on;
}
int dovrik_lr_is_interactive(const dovrik_lr_t* lr) {
  return lr && lr->interactive;
}
void dovrik_lr_set_compact(dovrik_lr_t* lr, int on) {
  if (lr) lr->compact = on;
}
void dovrik_lr_set_output(dovrik_lr_t* lr, dovrik_output_t* output) {
  if (lr) lr->output = output;
}
void dovrik_lr_set_min_rows(dovrik_lr_t* lr, int rows) {
  if (lr) lr->min_rows = std::max(3, rows);
}

void dovrik_lr_turn_begin(dovrik_lr_t* lr) {
  if (!lr) return;
  lr->blocks.clear();
  lr->stream = {};
  lr->reach = 0;
  lr->pen = {};
  lr->box_kind = 0;
  lr->resize_pending = lr->rows_unsure = false;
  lr->stops = dovrik_term_state_stops();
  dovrik_screen_note_line(0);
  take_size(lr);
  dovrik_clock_now(&lr->turn_start);
}

void dovrik_lr_assistant_chunk(dovrik_lr_t* lr, const char* text) {
  receive(lr, ASSISTANT, text);
}
void dovrik_lr_reasoning_chunk(dovrik_lr_t* lr, const char* text) {
  receive(lr, REASONING, text);
}
void dovrik_lr_assistant_end(dovrik_lr_t* lr) {
  if (lr) close_text(lr);
}
void dovrik_lr_reasoning_end(dovrik_lr_t* lr) {
  if (const block_t* block = lr ? open_text(lr) : nullptr; block && block->kind == REASONING)
    close_text(lr);
}

void dovrik_lr_box_begin(dovrik_lr_t* lr, const char* name, const char* summary, int kind) {
  if (!lr) return;
  lr->box_kind = kind;
  add(lr, {BOX_HEADER, summary ? summary : "", name ? name : "", kind});
}

void dovrik_lr_box_line(dovrik_lr_t* lr, const char* text, size_t length, int stream) {
  if (!lr) return;
  std::string_view line(text ? text : "", text ? length : 0);
  while (line.ends_with('\r')) line.remove_suffix(1);
  // A line that was written over itself, as progress is, has its last state.
  if (line.find('\n') == line.npos) line.remove_prefix(line.rfind('\r') + 1);
  add(lr, {BOX_LINE, std::string(line), "", lr->box_kind, stream != 0});
}

void dovrik_lr_diff_line(dovrik_lr_t* lr, const char* text, size_t length, int kind) {
  static constexpr const char* (*styles[])() = {
      dovrik_style_theme_dim,      dovrik_style_theme_added,       dovrik_style_theme_removed,
      dovrik_style_theme_cyan,     dovrik_style_theme_success,     dovrik_style_theme_error,
      dovrik_style_theme_cyan_alt, dovrik_style_theme_bold_yellow, dovrik_style_theme_green,
  };
  if (!lr || !text || length == 0) return;
  const bool known = kind >= 0 && kind < static_cast<int>(std::size(styles));
  const std::string line = (known ? styles[kind]() : "") + std::string(text, length) +
                           (known ? dovrik_style_reset() : "");
  add(lr, {BOX_LINE, line, "", lr->box_kind});  // a CR in it is the file's, and no progress
}

dovrik_lr_gather_t::dovrik_lr_gather_t(dovrik_lr_t* lr) : lr_(lr) {
  if (!lr) return;
  close_text(lr);  // which may go to another stream
  lr->gathers = true;
}

dovrik_lr_gather_t::~dovrik_lr_gather_t() {
  if (!lr_) return;
  lr_->gathers = false;
  write(lr_, stderr, std::exchange(lr_->gathered, {}));
}

void dovrik_lr_box_input_prompt(dovrik_lr_t* lr, int seconds_left) {
  if (!lr) return;
  const dovrik_tool_box_t box = {0, is_styled(lr), lr->compact, lr->box_kind};
  write(lr, stderr, dovrik_tool_box_prompt(box, seconds_left));
}

void dovrik_lr_box_finish(dovrik_lr_t* lr, int ok, long, const char* summary) {
  if (!lr) return;
  add(lr, {BOX_FOOTER, summary ? summary : "", "", lr->box_kind, ok != 0});
  lr->box_kind = 0;
}

void dovrik_lr_info(dovrik_lr_t* lr, const char* text) {
  message(lr, INFO, text);
}
void dovrik_lr_warning(dovrik_lr_t* lr, const char* text) {
  message(lr, WARNING, text);
}
void dovrik_lr_error(dovrik_lr_t* lr, const char* text) {
  message(lr, ERROR, text);
}
void dovrik_lr_separator(dovrik_lr_t* lr) {
  if (lr) add(lr, {SEPARATOR});
}

void dovrik_lr_notice(const char* text) {
  if (gettid() == getpid() && dovrik_lr_current) return dovrik_lr_info(dovrik_lr_current, text);
  const std::lock_guard lock(g_notices_lock);
  if (g_regions > 0 && gettid() != getpid())
    g_notices += text;
  else
    dovrik_out_puts(stderr, text);
}

void dovrik_lr_turn_summary(dovrik_lr_t* lr, int tokens_in, int tokens_out, int tokens_reasoning,
                            int rounds, int tokens_cached) {
  if (!lr || !lr->interactive || (tokens_in < 1 && tokens_out < 1 && tokens_reasoning < 1)) return;
  double seconds = 0;
  if (lr->turn_start.tv_sec || lr->turn_start.tv_nsec) {
    timespec now;
    dovrik_clock_now(&now);
    seconds = static_cast<double>(now.tv_sec - lr->turn_start.tv_sec) +
              static_cast<double>(now.tv_nsec - lr->turn_start.tv_nsec) / 1e9;
  }
  const double speed = tokens_out > 0 && seconds > 0 ? tokens_out / seconds : 0;
  tm local = {};
  char date[32] = "", rest[96];
  dovrik_time_strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S",
                       dovrik_time_localtime(dovrik_time_now(), &local));
  snprintf(rest, sizeof rest, " +%.1fs @%.1f tok/s] %s", seconds, speed, date);

  std::string text = "◇ ";
  if (rounds > 0) text += "r" + std::to_string(rounds) + " ";
  text += "[↑" + std::to_string(tokens_in) + " ↓" + std::to_string(tokens_out);
  if (tokens_cached > 0) text += " c:" + std::to_string(tokens_cached);
  if (tokens_reasoning > 0) text += " r:" + std::to_string(tokens_reasoning);
  add(lr, {SEPARATOR});
  message(lr, STATISTICS, (text + rest).c_str());
}

size_t dovrik_lr_block_count(const dovrik_lr_t* lr) {
  return lr ? lr->blocks.size() : 0;
}

void dovrik_lr_truncate(dovrik_lr_t* lr, size_t count) {
  if (!lr || count >= lr->blocks.size()) return;
  catch_up(lr);
  const auto dropped = lr->blocks.begin() + static_cast<ptrdiff_t>(count);
  const int rows = rows_from(lr, count);
  const bool reachable =
      lr->active && count >= lr->reach && dropped->reach == 0 && rows <= rows_available(lr);
  if (!reachable) mark_as_void(lr, count);
  lr->blocks.erase(dropped, lr->blocks.end());
  if (!reachable) {
    settle(lr);
    return;
  }
  const no_spinner_t no_spinner;
  begin_redraw(lr, rows);
  end_redraw(lr);
}

int dovrik_lr_total_rows(const dovrik_lr_t* lr) {
  return lr ? rows_from(lr, lr->reach) : 0;
}

bool dovrik_lr_row_is_full(const dovrik_lr_t* lr) {
  return lr && lr->pen.row_is_full;
}

void dovrik_lr_mark_resize(dovrik_lr_t* lr) {
  if (lr) lr->resize_pending = lr->rows_unsure = true;
}

int dovrik_lr_handle_resize(dovrik_lr_t* lr) {
  if (!lr) return DOVRIK_ERR_LR_INACTIVE;
  show_notices(lr);
  dovrik_term_drain_resize();  // what nobody has looked at yet makes the counted rows wrong
  if (!lr->resize_pending || dovrik_platform_monotonic_ms() - lr->resized_ms < late_ms) return 2;
  // The news stays: the first text will take the new size.
  if (lr->active && lr->blocks.empty()) return DOVRIK_ERR_LR_EMPTY;
  lr->resize_pending = false;
  if (!lr->active) return DOVRIK_ERR_LR_INACTIVE;

  const int old_columns = lr->pen.columns;
  take_size(lr);
  const int up = lr->rows_unsure ? -1 : rows_to_redraw(lr, old_columns);
  if (up < 0) {
    leave_picture(lr);
    return 1;
  }
  redraw(lr, up);
  return 0;
}

int dovrik_lr_box_width() {
  return box_width(terminal_columns());
}
