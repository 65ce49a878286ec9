/*
 * Lets the user choose one item from a list drawn in place on the terminal, and can let them edit
 * its label. dovrik_picker_run checks and switches the terminal, then picker_t::run opens the
 * list, repeats step() until there is a result and removes the list again. step() waits for input,
 * passes keys to handle() and redraws when something changed. Drawing relies on drawn_ and on the
 * cursor resting at the start of the last drawn row between draws.
 */
#include "term/picker.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "term/countdown.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/term_state.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

// With three or more items this leaves two rows for the header, by header_room().
constexpr int min_rows = 7;
// Must differ from the indices and from the DOVRIK_PICKER codes, or run() would go on after a
// result.
constexpr int waiting = -100;  // no result yet

// Null when nobody wants to know; called with 1 on opening and 0 on closing.
void (*g_notify)(int open);

// The cut may take away the end of a style, so a row with an escape gets a reset of its own and
// can't colour the next one.
std::string fit(std::string_view text, int width) {
  std::string row = dovrik_text_fit(stdout, text, true, width);
  if (row.find('\x1b') != std::string::npos) row += dovrik_style_reset();
  return row;
}

// Appends a text of several lines, each wrapped at blanks where it is wider than the screen.
void wrap(std::string_view text, int width, const char* style, std::vector<std::string>* rows) {
  const auto add = [&](std::string_view row) {
    rows->push_back(style + std::string(row) + dovrik_style_reset());
  };
  // <= lets an empty text give one empty row, and "a\n" give "a" and an empty one. After the last
  // line start is size + 1, which ends the loop.
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const std::string_view source = text.substr(start, end - start);
    start = end + 1;
    const std::string line = dovrik_text_line(stdout, source, true);
    if (dovrik_text_columns(line) <= width) {
      add(line);
      continue;
    }
    const std::string plain = dovrik_text_line(stdout, source, false);
    for (const std::string_view row : dovrik_text_wrap(plain, width)) add(row);
  }
}

class picker_t {
 public:
  // Keeps references to both arguments, so they must outlive the picker. There must be at least
  // one item, as clamp needs a lower bound that isn't above the upper one.
  picker_t(const dovrik_picker_spec_t& spec, const termios& settings)
      : spec_(spec),
        settings_(settings),
        selected_(std::clamp(spec.initial, 0, spec.item_count - 1)),
        countdown_(spec.countdown_ms) {}

  int run() {
    // Tested before open(), so a refusal leaves nothing on the screen.
    if (spec_.whole_header && static_cast<int>(header_rows().size()) > header_room())
      return DOVRIK_PICKER_UNAVAILABLE;
    open();
    int result;
    while ((result = step()) == waiting) {
    }
    close();
    // Codes below 0 skip this, so a cancelled picker leaves the edit buffer untouched.
    if (result >= 0) deliver(result);
    return result;
  }

 private:
  // --- Screen ---

  void open() {
    if (g_notify) g_notify(1);
    fflush(stderr);
    // A running spinner would draw into the list. It is kept here and put back by close().
    spinner_ = dovrik_term_set_active_spinner(nullptr);
    int* flags[] = {dovrik_out_midline_flag(stdout), dovrik_out_midline_flag(stderr)};
    // Standard error counts only if it is a terminal; otherwise its open line isn't on this
    // screen.
    if (dovrik_flag_get(flags[0]) || (isatty(STDERR_FILENO) && dovrik_flag_get(flags[1])))
      dovrik_out_putc(stdout, '\n');
    // One newline serves both streams. The list is written with fwrite, past the flags, and 0
    // remains true because draw() and close() leave the cursor at the start of a row.
    for (int* flag : flags) dovrik_flag_set(flag, 0);
    dovrik_term_cursor_hide(stdout);
    dovrik_screen_register(&widget, this);
    draw();
    dovrik_term_asked();
  }

  void close() {
    dovrik_screen_unregister(&widget, this);
    std::string bytes = to_top();
    // The last row gets no newline, which could scroll the screen or leave the rows that were
    // drawn.
    for (int i = 0; i < drawn_; i++) bytes += i + 1 < drawn_ ? "\x1b[K\n" : "\x1b[K";
    bytes += to_top();
    fwrite(bytes.data(), 1, bytes.size(), stdout);
    dovrik_term_cursor_show(stdout);
    fflush(stdout);
    dovrik_term_set_active_spinner(spinner_);
    if (g_notify) g_notify(0);
    fflush(stdout);
  }

  // From the last drawn row to the start of the first.
  std::string to_top() const {
    // With one row or none there is no movement to write: terminals take a count of 0 as 1 and
    // would go up a row too far.
    return drawn_ > 1 ? "\r\x1b[" + std::to_string(drawn_ - 1) + "A" : "\r";
  }

  std::vector<std::string> header_rows() const {
    // 80 columns where the width is unknown and reported as 0.
    const int width = dovrik_term_content_width() ?: 80;
    std::vector<std::string> rows;
    if (spec_.title) wrap(spec_.title, width, dovrik_style_bold(), &rows);
    for (int i = 0; i < spec_.header_count; i++)
      if (spec_.header[i]) wrap(spec_.header[i], width, "", &rows);
    return rows;
  }

  // The hint, and up to three items with a line for the others, are always there.
  int header_room() const { return dovrik_term_usable_rows() - std::min(spec_.item_count, 3) - 2; }

  std::vector<std::string> layout() {
    const int width = dovrik_term_content_width() ?: 80;
    const int room = dovrik_term_usable_rows();
    std::vector<std::string> rows = header_rows();
    if (static_cast<int>(rows.size()) > header_room()) {
      // At least one row is kept, and its text gives way to a glyph to show that the header was
      // cut.
      rows.resize(static_cast<size_t>(std::max(1, header_room())));
      rows.back() = dovrik_term_glyph(10);
    }
    // The 1 is the row of the hint. With 10 rows, 2 of header and 20 items, left is 7; one of
    // these goes to the count of the others, so 6 items and "14 more" are shown.
    const int left = std::max(1, room - 1 - static_cast<int>(rows.size()));
    window_ = spec_.item_count <= left ? spec_.item_count : std::max(1, left - 1);
    // Scrolls no further than needed: with 6 items in the window and top_ at 0, selecting item 9
    // moves top_ to 4, which shows 4 to 9. The second line pulls the window back when it has
    // grown, so that no rows stay empty after the last item.
    top_ = std::clamp(top_, std::max(0, selected_ - window_ + 1), selected_);
    top_ = std::min(top_, spec_.item_count - window_);
    assert(top_ >= 0 && top_ <= selected_ && selected_ < top_ + window_);
    for (int i = top_; i < top_ + window_; i++) rows.push_back(item_row(i, width));
    if (window_ < spec_.item_count)
      rows.push_back(fit("  " + std::string(dovrik_term_glyph(10)) + " " +
                             std::to_string(spec_.item_count - window_) + " more",
                         width));

    std::string hint = spec_.hint ? spec_.hint : "";
    if (refused_) hint = "Typing is ignored. Pause for two seconds, then answer.";
    if (countdown_.is_on()) {
      // Remembered so that step() redraws once the number of seconds differs.
      seconds_shown_ = countdown_.seconds();
      hint += (hint.empty() ? "[" : " [") + std::to_string(seconds_shown_) + "s]";
    }
    if (!hint.empty()) rows.push_back(dovrik_style_dim() + fit(hint, width) + dovrik_style_reset());
    return rows;
  }

  std::string item_row(int index, int width) const {
    const dovrik_picker_item_t& item = spec_.items[index];
    const bool selected = index == selected_;
    std::string row = selected ? std::string(dovrik_term_glyph(0)) + " " : "  ";
    if (selected && editing_) {
      // The end of the text is where the typing happens.
      std::string_view text = edit_;
      // Takes whole characters off the front, never single bytes of one. The 4 covers the two
      // columns before the text, the underscore and one to spare.
      while (dovrik_text_columns(text) > std::max(1, width - 4)) {
        const size_t n = dovrik_utf8_decode(text.data(), text.size(), nullptr);
        text.remove_prefix(n);
      }
      return fit(row + std::string(text) + "_", width);
    }
    row += item.label ? item.label : "";
    // The dim style isn't ended here, as fit() adds the reset.
    if (item.description && *item.description)
      row += std::string("  ") + dovrik_style_dim() + item.description;
    return selected ? dovrik_style_bold() + fit(row, width) + dovrik_style_reset()
                    : fit(row, width);
  }

  // Row by row, so that nothing below the list is touched.
  void draw() {
    rows_ = layout();
    const int count = static_cast<int>(rows_.size());
    std::string bytes = to_top();
    // Goes on to the old row count to empty rows that are no longer used. After 6 rows, a list of
    // 4 clears two more and then moves up 2, back to its own last row.
    for (int i = 0; i < std::max(count, drawn_); i++) {
      if (i > 0) bytes += '\n';
      bytes += "\x1b[K";
      if (i < count) bytes += rows_[static_cast<size_t>(i)];
      bytes += '\r';
    }
    if (drawn_ > count) bytes += "\x1b[" + std::to_string(drawn_ - count) + "A";
    dovrik_term_sync_begin(stdout);
    fwrite(bytes.data(), 1, bytes.size(), stdout);
    dovrik_term_sync_end(stdout);
    fflush(stdout);
    drawn_ = count;
  }

  static void on_resize(void* user) {
    auto* self = static_cast<picker_t*>(user);
    const int stops = dovrik_term_state_stops(), columns = std::max(1, dovrik_term_columns());
    // The process was stopped and continued since the last call, so the old list is left where it
    // is and drawn_ = 0 makes draw() start at the cursor.
    if (std::exchange(self->stops_, stops) != stops) {
      self->drawn_ = 0;  // the cursor stands below the shell's lines
    } else if (dovrik_screen_rewraps() && self->drawn_ > 0) {
      self->drawn_ = 1;  // the cursor is at the start of the last row
      for (size_t i = 0; i + 1 < self->rows_.size(); i++) {
        const std::string& row = self->rows_[i];
        int more = 0;
        // Counts the rows above the cursor anew. If a row of 60 columns and one of 20 stand above
        // the last and the screen shrinks to 40, they take 2 and 1, drawn_ becomes 4 and to_top()
        // goes up 3.
        dovrik_term_text_metrics(row.data(), row.size(), columns, 0, &more, nullptr);
        self->drawn_ += more + 1;
      }
    }
    self->stale_ = true;
  }
  static constexpr dovrik_screen_widget_ops_t widget = {on_resize};

  // --- Input ---

  int step() {
    if (dovrik_is_interrupted()) return DOVRIK_PICKER_CANCELLED;
    if (countdown_.tick())
      return spec_.countdown_index >= 0 && spec_.countdown_index < spec_.item_count
                 ? spec_.countdown_index
                 : DOVRIK_PICKER_CANCELLED;

    pollfd inputs[2] = {{STDIN_FILENO, POLLIN, 0}, {extra_fd_, POLLIN, 0}};
    // An extra descriptor of 0 or less means none. A signal ends poll with EINTR, which is treated
    // like a timeout so that the next round sees the interrupt.
    const int ready = poll(inputs, extra_fd_ > 0 ? 2 : 1, countdown_.wait_ms(100));
    if (ready < 0 && errno != EINTR) return DOVRIK_PICKER_CANCELLED;
    if (ready <= 0) {
      dovrik_term_state_apply(&settings_, 0);  // another run that ended may have changed them
      dovrik_term_drain_resize();
      dovrik_term_run_poll_hook();
    } else {
      // The end of standard input cancels, while the extra input is merely dropped.
      if (inputs[0].revents && dovrik_term_keybuf_read(&keys_[0], STDIN_FILENO) <= 0)
        return DOVRIK_PICKER_CANCELLED;
      if (extra_fd_ > 0 && inputs[1].revents && dovrik_term_keybuf_read(&keys_[1], extra_fd_) <= 0)
        extra_fd_ = -1;
    }
    // Asked in each round and not just after a read, so a key held back until its wait is over can
    // come out without new bytes.
    for (dovrik_term_keybuf_t& buf : keys_)
      for (dovrik_term_key_t key; dovrik_term_keybuf_next(&buf, DOVRIK_KEY_WAIT_MS, &key);) {
        const int result = handle(key);
        if (result != waiting) return result;
        stale_ = true;
      }
    if (stale_ || (countdown_.is_on() && countdown_.seconds() != seconds_shown_)) {
      stale_ = false;
      draw();
    }
    return waiting;
  }

  int handle(dovrik_term_key_t key) {
    // Esc and a character in one go may look like an Alt key, but must never choose.
    if ((key.mods & DOVRIK_MOD_ALT) && key.code <= 0x10FFFF) key = {27, 0};
    // Above 0 the key counts as an answer. At 0 it is refused, and a printable one brings up the
    // hint about typing. Below 0 it is ignored and changes neither the countdown nor the hint.
    const int answers = dovrik_term_answers(key.code);
    // Enter may still belong to the last answer; any other key tells that the user is there.
    if (answers > 0 || (answers == 0 && key.code >= ' ')) {
      countdown_.stop();
      refused_ = answers == 0;
    }
    if (answers <= 0) return waiting;
    if (key.code == DOVRIK_KEY_PASTE_BEGIN || key.code == DOVRIK_KEY_PASTE_END) {
      pasting_ = key.code == DOVRIK_KEY_PASTE_BEGIN;
      return waiting;
    }
    // Comes before the choice between list and editing, so that it cancels in both.
    if (key.code == 3) {
      dovrik_set_interrupted(1);  // as when the terminal turns the key into a signal
      return DOVRIK_PICKER_CANCELLED;
    }
    return editing_ ? handle_edit(key) : handle_list(key);
  }

  int handle_list(const dovrik_term_key_t& key) {
    const int count = spec_.item_count;
    // Within a paste no letter, digit or Enter may choose, so the keys all become unknown and end
    // in the default case.
    const int code = pasting_ ? DOVRIK_KEY_UNKNOWN : static_cast<int>(key.code);
    // Looked up before digits and movement: an item with the shortcut "q" or "k" takes that key
    // from them.
    if (const int index = dovrik_picker_find_shortcut(spec_.items, count, code); index >= 0)
      return index;
    if (code >= '1' && code <= '9' && code - '1' < count) return code - '1';
    switch (code) {
      case DOVRIK_KEY_UP:
      case 'k':
      case 16:
        // Adding count keeps the value from going negative: from 0 of 5 items it gives 4. Up and
        // down wrap around; the page keys stop at the ends.
        selected_ = (selected_ + count - 1) % count;
        break;
      case DOVRIK_KEY_DOWN:
      case 'j':
      case 14:
        selected_ = (selected_ + 1) % count;
        break;
      case DOVRIK_KEY_HOME:
        selected_ = 0;
        break;
      case DOVRIK_KEY_END:
        selected_ = count - 1;
        break;
      case DOVRIK_KEY_PAGE_UP:
        selected_ = std::max(0, selected_ - window_);
        break;
      case DOVRIK_KEY_PAGE_DOWN:
        selected_ = std::min(count - 1, selected_ + window_);
        break;
      case '\r':
      case '\n':
        return selected_;
      case '\t':
        // Without a buffer to deliver to, or on an item that isn't editable, Tab does nothing.
        if (!spec_.edit_buf || !(spec_.items[selected_].flags & DOVRIK_PICKER_EDITABLE)) break;
        editing_ = true;
        edit_ = label_of(selected_);
        break;
      case 4:  // Ctrl-D
      case 27:
      case 'q':
        return DOVRIK_PICKER_CANCELLED;
      default:  // who types or pastes something else has yet to see the list
        dovrik_term_dropped(key.code);
        dovrik_term_asked();
    }
    return waiting;
  }

  int handle_edit(const dovrik_term_key_t& key) {
    const auto drop_while = [&](auto condition) {
      while (!edit_.empty() && condition(edit_.back())) edit_.pop_back();
    };
    const bool enter = key.code == '\r' || key.code == '\n';
    // The text is picked up by deliver(). An Enter inside a paste becomes a blank below.
    if (enter && !pasting_) return selected_;
    // Leaves the editing but not the list. The text is lost, since Tab starts again from the
    // label.
    if (key.code == 27) {
      editing_ = false;
    } else if (key.code == 127 || key.code == 8) {
      // Removes the continuation bytes and then the first byte: the three bytes of 가 go with one
      // key.
      drop_while([](char c) { return (c & 0xC0) == 0x80; });
      if (!edit_.empty()) edit_.pop_back();
    } else if (key.code == 21) {  // Ctrl-U
      edit_.clear();
    } else if (key.code == 23) {  // Ctrl-W
      // Blanks first, then the word before them: "foo bar  " becomes "foo ".
      drop_while([](char c) { return c == ' '; });
      drop_while([](char c) { return c != ' '; });
    } else if (enter || (key.code >= 32 && key.code <= 0x10FFFF && key.mods == 0)) {
      char bytes[4];
      const size_t n = dovrik_utf8_encode(enter ? ' ' : key.code, bytes);
      // < and not <= leaves a byte for the terminator: a capacity of 8 takes 7 bytes. A character
      // that doesn't fit is dropped whole.
      if (edit_.size() + n < spec_.edit_cap) edit_.append(bytes, n);
    }
    return waiting;
  }

  const char* label_of(int index) const {
    return spec_.items[index].label ? spec_.items[index].label : "";
  }

  // Gives the edited text or, without editing, the label of the chosen item, whether a key or the
  // countdown chose it. The early return also keeps edit_cap - 1 from going below zero.
  void deliver(int index) const {
    if (!spec_.edit_buf || spec_.edit_cap == 0) return;
    const std::string text = editing_ ? edit_ : label_of(index);
    const size_t n = dovrik_utf8_safe_len_n(text.data(), text.size(), spec_.edit_cap - 1);
    memcpy(spec_.edit_buf, text.data(), n);
    spec_.edit_buf[n] = '\0';
  }

  // Must stay ahead of extra_fd_, which is initialised from it; members are initialised in the
  // order of declaration.
  const dovrik_picker_spec_t& spec_;
  const termios& settings_;
  int selected_;
  dovrik_countdown_t countdown_;
  int top_ = 0, window_ = 1;       // items on the screen
  int drawn_ = 0;                  // rows on the screen
  std::vector<std::string> rows_;  // as they were drawn
  int stops_ = dovrik_term_state_stops();
  bool stale_ = false;
  int seconds_shown_ = 0;
  bool editing_ = false, pasting_ = false;
  bool refused_ = false;  // letters, as part of other typing
  std::string edit_;
  int extra_fd_ = spec_.extra_fd;
  // One buffer for each input, so that a key sequence still incomplete in one isn't mixed with
  // bytes of the other.
  dovrik_term_keybuf_t keys_[2] = {};
  dovrik_spinner_t* spinner_ = nullptr;
};

}  // namespace

int dovrik_picker_run(const dovrik_picker_spec_t* spec) {
  if (!spec || !spec->items || spec->item_count <= 0) return DOVRIK_PICKER_NO_ROOM;
  if (!isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO) || dovrik_term_is_dumb())
    return DOVRIK_PICKER_UNAVAILABLE;
  if (dovrik_term_usable_rows() < min_rows) return DOVRIK_PICKER_NO_ROOM;
  termios settings;
  if (tcgetattr(STDIN_FILENO, &settings) != 0) return DOVRIK_PICKER_NO_ROOM;
  // Keys arrive one by one and unechoed, while ISIG lets Ctrl-C still raise its signal. With VMIN
  // and VTIME at 0 a read returns at once, which leaves the waiting to poll.
  settings.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
  settings.c_lflag |= ISIG;
  settings.c_cc[VMIN] = settings.c_cc[VTIME] = 0;
  // From here on there must be exactly one pop. The returns above come before the push and need
  // none.
  if (dovrik_term_mode_push(&settings) != 0) return DOVRIK_PICKER_NO_ROOM;
  const int result = picker_t(*spec, settings).run();
  dovrik_term_mode_pop();
  return result;
}

// Returns the first match regardless of case, or -1. An item with shortcut 0 has none, and keys
// above 127 are kept away from tolower, which takes only the values of an unsigned char and EOF.
int dovrik_picker_find_shortcut(const dovrik_picker_item_t* items, int count, int key) {
  if (key <= 0 || key > 127) return -1;
  for (int i = 0; i < count; i++)
    if (items[i].shortcut && tolower(items[i].shortcut) == tolower(key)) return i;
  return -1;
}

// Replaces the callback set before; null turns the notices off.
void dovrik_picker_set_notify(void (*notify)(int open)) {
  g_notify = notify;
}
