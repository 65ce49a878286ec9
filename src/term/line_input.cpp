/*
 * Reads one line a byte at a time into a buffer that grows, so that input behind the line stays
 * with the system. On a terminal, read_terminal sets the mode and edit_line polls, feeds the bytes
 * to key decoders and hands the keys to an editor_t, which changes the buffer and the screen
 * together until a key yields a result. Other input goes through a plain loop without editing.
 * Both loops wait in short slices, so that an interrupt or the end of the time is noticed while
 * nothing arrives.
 */
#include "term/line_input.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "platform/signals.h"
#include "term/countdown.h"
#include "term/output.h"
#include "term/terminal.h"

namespace {

bool cancelled() {
  return dovrik_is_interrupted() || dovrik_flag_get(&dovrik_interrupted);
}

constexpr int slice_ms = 100;
// Must differ from 0 and from the negative codes, since edit_line returns whatever else handle
// gives it.
constexpr int reading = 1;  // no result yet

// Puts `text` in place of `removed` bytes. False when memory runs out.
bool replace(dovrik_line_buf_t* buf, size_t at, size_t removed, std::string_view text) {
  assert(at + removed <= buf->len);
  // The 1 is for the NUL. With 4095 bytes in 4096, one more needs 4097, so the buffer doubles to
  // 8192. An empty buffer gets its first memory here even for an empty text.
  if (buf->len + text.size() + 1 > buf->cap) {
    size_t cap = buf->cap ? 2 * buf->cap : 4096;
    while (buf->len + text.size() + 1 > cap) cap *= 2;
    char* data = static_cast<char*>(realloc(buf->data, cap));
    // After a failed realloc the old block is still valid and still in `buf`, so the caller can
    // free it as usual.
    if (!data) return false;
    buf->data = data;
    buf->cap = cap;
  }
  // The tail moves first, or a longer text would overwrite its beginning. The two places may
  // overlap, hence memmove.
  memmove(buf->data + at + text.size(), buf->data + at + removed, buf->len - at - removed);
  memcpy(buf->data + at, text.data(), text.size());
  // The difference may wrap below zero, but the unsigned sum comes out right: 5 bytes less 2 for
  // an empty text gives 3.
  buf->len += text.size() - removed;
  buf->data[buf->len] = '\0';
  return true;
}

// Drops all that was typed in favour of the fallback. Without one the buffer keeps what it has.
int take_fallback(dovrik_line_buf_t* buf, const char* fallback) {
  if (!fallback) return DOVRIK_LINE_TIMEOUT;
  return replace(buf, 0, buf->len, fallback) ? 0 : DOVRIK_LINE_FAILED;
}

// How long to wait until something else is due: at most a slice, 0 once the time is up.
int next_wait(dovrik_countdown_t* countdown) {
  return countdown->tick() ? 0 : countdown->wait_ms(slice_ms);
}

// Text as it is echoed: each control character is a blank.
struct shown_t {
  std::string text;
  int columns = 0;

  // A blank has a known width of one column, which a tab has not: "a\tb" is shown as "a b" and
  // counts 3. Moves and redraws rely on this count matching the screen.
  explicit shown_t(std::string_view raw) {
    while (!raw.empty()) {
      uint32_t cp = 0;
      const size_t n = dovrik_utf8_decode(raw.data(), raw.size(), &cp);
      const bool control = cp < ' ' || (cp >= 127 && cp < 160);
      text += control ? " " : std::string(raw.substr(0, n));
      columns += control ? 1 : std::max(0, dovrik_term_codepoint_width(cp));
      raw.remove_prefix(n);
    }
  }
};

// The line on the terminal, drawn on standard error from where the cursor was.
class editor_t {
 public:
  editor_t(dovrik_line_buf_t* buf, const char* fallback, bool secret)
      : buf_(buf), fallback_(fallback), secret_(secret) {}

  int handle(const dovrik_term_key_t& key);

 private:
  std::string_view text(size_t from, size_t to) const {
    return to > from ? std::string_view(buf_->data + from, to - from) : std::string_view();
  }
  void echo(std::string_view bytes) const {
    // Cursor moves and redraws come through here too, so a secret doesn't even show its length.
    // The line end still has to move the terminal on.
    if (secret_ && bytes != "\n") return;
    dovrik_out_write(stderr, bytes.data(), bytes.size());
    dovrik_out_flush(stderr);
  }
  int columns(size_t from, size_t to) const { return shown_t(text(from, to)).columns; }

  // Steps back over UTF-8 continuation bytes to the start of the character: behind the three bytes
  // of "가" it goes from 3 to 0. At 0 it stays there.
  size_t left() const {
    size_t at = cursor_;
    while (at > 0 && (buf_->data[--at] & 0xC0) == 0x80) {
    }
    return at;
  }
  // Callers make sure that something follows the cursor; an empty buffer may have no data to
  // decode.
  size_t right() const {
    return cursor_ + dovrik_utf8_decode(buf_->data + cursor_, buf_->len - cursor_, nullptr);
  }
  bool is_space(size_t at) const { return strchr(" \t\n\v\f\r", buf_->data[at]) != nullptr; }
  // Blanks first, then the word before them: from the end of "one two  " it goes from 9 over 7 to
  // 4.
  size_t word_left() const {
    size_t at = cursor_;
    while (at > 0 && is_space(at - 1)) at--;
    while (at > 0 && !is_space(at - 1)) at--;
    return at;
  }
  size_t word_right() const {
    size_t at = cursor_;
    while (at < buf_->len && is_space(at)) at++;
    while (at < buf_->len && !is_space(at)) at++;
    return at;
  }

  void move(size_t to) {
    assert(to <= buf_->len && cursor_ <= buf_->len);
    // One backspace for each column, not for each byte: "가" takes three bytes but two columns.
    if (to < cursor_) echo(std::string(size_t(columns(to, cursor_)), '\b'));
    // Going left makes this range empty, so n is 0. That must not be sent, as terminals take a
    // count of 0 for 1.
    const int n = columns(cursor_, std::max(to, cursor_));
    if (n > 0) echo("\33[" + std::to_string(n) + "C");
    cursor_ = to;
  }

  // Draws what follows the cursor again, and blanks where `gone` columns have been.
  void redraw_tail(int gone) {
    const shown_t tail(text(cursor_, buf_->len));
    // Ends with the terminal's cursor back at cursor_. Once the "a" of "abc" is gone, this writes
    // "bc", one blank and three backspaces.
    echo(tail.text + std::string(size_t(gone), ' ') +
         std::string(size_t(gone + tail.columns), '\b'));
  }

  bool insert(std::string_view bytes) {
    if (!replace(buf_, cursor_, 0, bytes)) return false;
    echo(shown_t(bytes).text);
    cursor_ += bytes.size();
    if (cursor_ < buf_->len) redraw_tail(0);
    return true;
  }

  void erase(size_t from, size_t to) {
    if (from == to) return;
    // Measured while the bytes are still there; move needs the old text as well, so replace comes
    // last.
    const int gone = columns(from, to);
    move(from);
    // Can't run out of memory: the buffer already has room for these bytes and the NUL.
    replace(buf_, from, to - from, "");
    redraw_tail(gone);
  }

  int cancel() {
    echo("\n");
    return DOVRIK_LINE_CANCELLED;
  }

  int handle_word(uint32_t code);

  dovrik_line_buf_t* buf_;
  const char* fallback_;
  bool secret_;
  // A byte offset from 0 to the buffer's length, at the start of a character.
  size_t cursor_ = 0;
  bool pasting_ = false;
};

// Keys with Alt, and arrows with Alt or Ctrl.
int editor_t::handle_word(uint32_t code) {
  switch (code) {
    case 8:
    case 127:
      erase(word_left(), cursor_);
      break;
    case 'b':
    case 'B':
    case DOVRIK_KEY_LEFT:
      move(word_left());
      break;
    case 'f':
    case 'F':
    case DOVRIK_KEY_RIGHT:
      move(word_right());
      break;
    case 'd':
    case 'D':
      erase(cursor_, word_right());
      break;
  }
  // Other keys with Alt are dropped, so that Alt-x doesn't leave an x in the line.
  return reading;
}

int editor_t::handle(const dovrik_term_key_t& key) {
  // Ctrl-C as a plain byte from the terminal becomes a signal, as ISIG is on. It gets here as a
  // key when it comes as an escape sequence or from the extra input.
  if (key.code == 3 || key.code == 27) return cancel();
  const bool arrow = key.code == DOVRIK_KEY_LEFT || key.code == DOVRIK_KEY_RIGHT;
  if ((key.mods & DOVRIK_MOD_ALT) || (arrow && (key.mods & DOVRIK_MOD_CTRL)))
    return handle_word(key.code);
  switch (key.code) {
    case '\n':
    case '\r':
      // A pasted line end doesn't submit, so text of several lines becomes one line.
      if (pasting_) return insert(" ") ? reading : DOVRIK_LINE_FAILED;
      // An Enter that belongs to something begun before the question is swallowed; the text stays
      // and editing goes on.
      if (dovrik_term_answers(key.code) <= 0) break;
      echo("\n");
      return buf_->len == 0 && fallback_ ? take_fallback(buf_, fallback_) : 0;
    case 4:  // Ctrl-D
      if (buf_->len == 0) return cancel();
      [[fallthrough]];
    case DOVRIK_KEY_DELETE:
      if (cursor_ < buf_->len) erase(cursor_, right());
      break;
    case 8:
    case 127:
      erase(left(), cursor_);
      break;
    case 1:
    case DOVRIK_KEY_HOME:
      move(0);
      break;
    case 5:
    case DOVRIK_KEY_END:
      move(buf_->len);
      break;
    case 2:
    case DOVRIK_KEY_LEFT:
      move(left());
      break;
    case 6:
    case DOVRIK_KEY_RIGHT:
      if (cursor_ < buf_->len) move(right());
      break;
    case 11:  // Ctrl-K
      erase(cursor_, buf_->len);
      break;
    case 21:  // Ctrl-U
      erase(0, cursor_);
      break;
    case 23:  // Ctrl-W
      erase(word_left(), cursor_);
      break;
    case DOVRIK_KEY_PASTE_BEGIN:
    case DOVRIK_KEY_PASTE_END:
      pasting_ = key.code == DOVRIK_KEY_PASTE_BEGIN;
      break;
    default: {
      // Drops control codes except the tab, codes beyond Unicode and characters with Ctrl.
      if ((key.code < ' ' && key.code != '\t') || key.code > 0x10FFFF ||
          (key.mods & DOVRIK_MOD_CTRL))
        break;
      dovrik_term_answers(key.code);  // stands anyway, but Enter waits if this was begun before
      char bytes[4];
      if (!insert({bytes, dovrik_utf8_encode(key.code, bytes)})) return DOVRIK_LINE_FAILED;
    }
  }
  return reading;
}

int edit_line(dovrik_line_buf_t* buf, dovrik_countdown_t countdown, const char* fallback,
              int extra_fd, bool secret) {
  editor_t editor(buf, fallback, secret);
  // Kept apart so that half an escape sequence from one input isn't continued by bytes of the
  // other.
  dovrik_term_keybuf_t keys[2] = {};  // of the terminal and of the extra input
  dovrik_term_asked();
  for (;;) {
    if (cancelled()) return DOVRIK_LINE_CANCELLED;
    int wait_ms = next_wait(&countdown);
    if (wait_ms == 0) return take_fallback(buf, fallback);
    // A lone Esc looks like the start of a sequence until some time has passed, so the decoders
    // are asked again soon.
    if (keys[0].length || keys[1].length) wait_ms = std::min(wait_ms, 10);  // perhaps an Esc
    pollfd inputs[] = {{STDIN_FILENO, POLLIN, 0}, {extra_fd, POLLIN, 0}};
    const int ready = poll(inputs, extra_fd > 0 ? 2 : 1, wait_ms);
    if (ready < 0 && errno != EINTR) return DOVRIK_LINE_FAILED;
    // Nothing arrived or a signal came. The screen is left to the main thread, whose thread id
    // equals the process id.
    if (ready <= 0 && gettid() == getpid()) {
      dovrik_term_drain_resize();
      dovrik_term_run_poll_hook();
    }
    // One byte only: what follows the line is for whoever reads next.
    if (ready > 0 && extra_fd > 0 && inputs[1].revents) {
      // Goes first when both inputs are ready; poll reports the terminal again on the next turn.
      if (dovrik_term_keybuf_read(&keys[1], extra_fd, 1) != 1)
        extra_fd = -1;  // the terminal goes on without it
    } else if (ready > 0 && dovrik_term_keybuf_read(&keys[0], STDIN_FILENO, 1) != 1) {
      return DOVRIK_LINE_FAILED;
    }
    // Runs also when no byte came, which is how a waiting Esc gets out.
    for (auto& pending : keys)
      for (dovrik_term_key_t key; dovrik_term_keybuf_next(&pending, DOVRIK_KEY_WAIT_MS, &key);)
        if (const int result = editor.handle(key); result != reading) return result;
  }
}

// What is pushed here is popped in reverse order after edit_line, whatever its result. The early
// returns come before anything is in force.
int read_terminal(dovrik_line_buf_t* buf, int timeout_ms, const char* fallback, int extra_fd,
                  bool secret) {
  dovrik_term_keywatch_t watch = {};
  const bool raw = dovrik_term_raw_active(&watch);
  if (extra_fd <= 0) extra_fd = watch.extra_fd;
  termios settings;
  if (tcgetattr(STDIN_FILENO, &settings) != 0) return DOVRIK_LINE_FAILED;
  settings.c_lflag &= ~tcflag_t(ICANON | ECHO);
  settings.c_lflag |= ISIG;
  // read returns at once with what there is; the waiting is done by poll alone.
  settings.c_cc[VMIN] = settings.c_cc[VTIME] = 0;
  if (dovrik_term_mode_push(&settings) != 0) return DOVRIK_LINE_FAILED;
  if (!raw) {
    dovrik_term_kitty_keyboard_push(stdout);
    dovrik_out_flush(stdout);
  }
  const int result = edit_line(buf, dovrik_countdown_t(timeout_ms), fallback, extra_fd, secret);
  if (!raw) {
    dovrik_term_kitty_keyboard_pop(stdout);
    dovrik_out_flush(stdout);
  }
  dovrik_term_mode_pop();
  // The turn that asked ends as well.
  if (result == DOVRIK_LINE_CANCELLED && watch.cancel) dovrik_flag_set(watch.cancel, 1);
  return result;
}

}  // namespace

int dovrik_tools_read_line_stdin_ex(dovrik_line_buf_t* buf, int timeout_ms, const char* fallback,
                                    int extra_fd) {
  if (dovrik_platform_is_tty(STDIN_FILENO) == 1)
    return read_terminal(buf, timeout_ms, fallback, extra_fd, false);
  const int result = dovrik_tools_read_plain_line(buf, timeout_ms);
  // A plain line times out only before its first byte, so the fallback replaces nothing typed. A
  // failure passes through without it.
  if (result == DOVRIK_LINE_TIMEOUT || (result == 0 && buf->len == 0 && fallback))
    return take_fallback(buf, fallback);
  return result;
}

int dovrik_tools_read_secret_line(dovrik_line_buf_t* buf, int extra_fd) {
  return dovrik_platform_is_tty(STDIN_FILENO) == 1 ? read_terminal(buf, 0, nullptr, extra_fd, true)
                                                   : dovrik_tools_read_plain_line(buf, 0);
}

int dovrik_tools_read_plain_line(dovrik_line_buf_t* buf, int timeout_ms) {
  dovrik_countdown_t countdown(timeout_ms);
  for (bool started = false;;) {
    if (cancelled()) return DOVRIK_LINE_CANCELLED;
    // Once a byte is there the wait is a full slice and can't be 0, so a slow writer may finish
    // its line.
    const int wait_ms = started ? slice_ms : next_wait(&countdown);
    if (wait_ms == 0) return DOVRIK_LINE_TIMEOUT;
    pollfd input = {STDIN_FILENO, POLLIN, 0};
    const int ready = poll(&input, 1, wait_ms);
    if (ready < 0 && errno != EINTR) return DOVRIK_LINE_FAILED;
    if (ready <= 0) {
      dovrik_term_poll();
      continue;
    }
    char byte;
    const ssize_t n = read(STDIN_FILENO, &byte, 1);
    if (n < 0 && errno == EINTR) continue;
    // End of input fails even behind half a line, which stays in the buffer.
    if (n != 1) return DOVRIK_LINE_FAILED;
    started = true;
    if (byte == '\n') {
      // Takes one CR off, so "hi\r\n" gives "hi".
      if (buf->len && buf->data[buf->len - 1] == '\r') replace(buf, buf->len - 1, 1, "");
      return 0;
    }
    if (!replace(buf, buf->len, 0, {&byte, 1})) return DOVRIK_LINE_FAILED;
  }
}
