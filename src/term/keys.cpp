/*
 * Turns terminal bytes into keys and acts on interrupt keys while raw mode is on. Bytes are read
 * into a key buffer, decoded, and handed to the watch record; keys drained this way are also noted
 * as dropped, since the question logic judges by the latest keys whether a new one can be meant as
 * an answer. A decoder result of 0 asks for more bytes, and its callers decide when to stop
 * waiting. Settings changes come in pairs: enter and leave, suspend and resume, push and pop. The
 * question state has a lock; the other state here has none.
 */
#include "term/keys.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <iterator>
#include <mutex>
#include <string_view>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "term/term_state.h"
#include "term/terminal.h"

namespace {

constexpr char esc = 27;
constexpr uint32_t ctrl_z = 26;
// Must stay well below the size of a key buffer: at most 63 bytes of an unfinished sequence remain
// there, which leaves 65 of 128 for the next read.
constexpr size_t longest_sequence = 64;
constexpr uint32_t last_character = 0x10FFFF;

// --- Decoding ---

struct code_t {
  int from;
  uint32_t to;
};

template <size_t N>
uint32_t look_up(const code_t (&table)[N], int from, uint32_t otherwise) {
  for (const code_t& entry : table)
    if (entry.from == from) return entry.to;
  return otherwise;
}

// Final letters of "\e[…" and "\eO…".
constexpr code_t letter_codes[] = {
    {'A', DOVRIK_KEY_UP},        {'B', DOVRIK_KEY_DOWN}, {'C', DOVRIK_KEY_RIGHT},
    {'D', DOVRIK_KEY_LEFT},      {'H', DOVRIK_KEY_HOME}, {'F', DOVRIK_KEY_END},
    {'Z', DOVRIK_KEY_SHIFT_TAB},
};

// Numbers of "\e[…~".
constexpr code_t number_codes[] = {
    {1, DOVRIK_KEY_HOME},        {2, DOVRIK_KEY_INSERT},  {3, DOVRIK_KEY_DELETE},
    {4, DOVRIK_KEY_END},         {5, DOVRIK_KEY_PAGE_UP}, {6, DOVRIK_KEY_PAGE_DOWN},
    {7, DOVRIK_KEY_HOME},        {8, DOVRIK_KEY_END},     {200, DOVRIK_KEY_PASTE_BEGIN},
    {201, DOVRIK_KEY_PASTE_END},
};

// The keypad as the extended protocol numbers it.
constexpr code_t keypad_codes[] = {
    {57414, '\r'},
    {57417, DOVRIK_KEY_LEFT},
    {57418, DOVRIK_KEY_RIGHT},
    {57419, DOVRIK_KEY_UP},
    {57420, DOVRIK_KEY_DOWN},
    {57421, DOVRIK_KEY_PAGE_UP},
    {57422, DOVRIK_KEY_PAGE_DOWN},
    {57423, DOVRIK_KEY_HOME},
    {57424, DOVRIK_KEY_END},
    {57425, DOVRIK_KEY_INSERT},
    {57426, DOVRIK_KEY_DELETE},
};

// Brings a key of the extended protocols into the classic form: Ctrl-C becomes byte 3.
dovrik_term_key_t classic_key(int code, int mods) {
  // Comes first, so that a key without a character can't pass for a code point further down.
  if (code >= 57344 && code <= 63743)  // private use: keys without a character
    return {look_up(keypad_codes, code, DOVRIK_KEY_UNKNOWN), mods};
  if (code == '\t' && (mods & DOVRIK_MOD_SHIFT))
    return {DOVRIK_KEY_SHIFT_TAB, mods & ~DOVRIK_MOD_SHIFT};
  // Keeping the low five bits gives the control byte: 'c' is 99, and 99 & 31 is 3. Ctrl leaves the
  // modifiers because the code now expresses it; Alt and Shift stay.
  if ((mods & DOVRIK_MOD_CTRL) && code >= '@' && code < 127)
    return {static_cast<uint32_t>(code & 31), mods & ~DOVRIK_MOD_CTRL};
  if (code < 0 || code > 0x10FFFF) return {DOVRIK_KEY_UNKNOWN, mods};
  if (mods == DOVRIK_MOD_SHIFT && code > ' ' && code < 127)
    return {static_cast<uint32_t>(toupper(code)), 0};
  return {static_cast<uint32_t>(code), mods};
}

// `body` is what stands between "\e[" and the final byte.
dovrik_term_key_t decode_csi(std::string_view body, char final) {
  int params[3] = {};
  size_t index = 0;
  bool extra = false;  // behind a colon: details of the extended protocol that don't matter here
  for (const char c : body) {
    if (c == ';') {
      index++;
      extra = false;
    } else if (c == ':') {
      extra = true;
    } else if (c < '0' || c > '9') {
      // Private markers such as '?' or '<' end up here: the sequence is complete, but it is no
      // key.
      return {DOVRIK_KEY_UNKNOWN, 0};
    } else if (!extra && index < std::size(params) && params[index] < 1'000'000) {
      params[index] = params[index] * 10 + (c - '0');
    }
  }
  // One more than the bits; those above belong to the lock keys.
  const int mods = params[1] > 0 ? (params[1] - 1) & 7 : 0;
  // "\e[99;5u" arrives as 99 and 5; 5 - 1 is the Ctrl bit, and the result is byte 3.
  if (final == 'u') return classic_key(params[0], mods);
  // The other extended form has the key in third place: "\e[27;5;99~" is Ctrl-C too.
  if (final == '~' && params[0] == 27) return classic_key(params[2], mods);
  if (final == '~') return {look_up(number_codes, params[0], DOVRIK_KEY_UNKNOWN), mods};
  return {look_up(letter_codes, final, DOVRIK_KEY_UNKNOWN), mods};
}

size_t decode_character(std::string_view bytes, dovrik_term_key_t* key) {
  const auto lead = static_cast<unsigned char>(bytes[0]);
  // Length by lead byte. Bytes that can't start a character count as 1, so they are never waited
  // on.
  const size_t expected = lead < 0xC2 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF5 ? 4 : 1;
  const auto is_tail = [](char c) { return (c & 0xC0) == 0x80; };
  // Waits only while the bytes so far can still become a character: E2 82 lacks its third byte,
  // but E2 41 is broken already and goes to the decoder at once. `bytes` must not be empty.
  if (bytes.size() < expected && std::all_of(bytes.begin() + 1, bytes.end(), is_tail)) return 0;
  key->mods = 0;
  return dovrik_utf8_decode(bytes.data(), bytes.size(), &key->code);
}

// --- Questions ---

constexpr int unread_ms = 300;   // nobody has read a question sooner
constexpr int ending_ms = 800;   // the Enter behind a "y" may take as long
constexpr int typing_ms = 1500;  // a slow typist's "pass" has its "a" 1 s before the end

// Guards the time of the question and the typed keys. It is also held while the hook runs, so a
// hook that calls back into the question functions would block forever.
std::mutex g_question_lock;
int64_t g_asked_ms;  // when the question came up; 0: every key answers it
struct {
  uint32_t code;
  int64_t ms;
} g_typed[2];  // the last key, and the last other one
void (*g_asked_hook)(bool asked);

void note_typed(uint32_t code, int64_t ms) {
  if (code > last_character) return;
  // A repeated key only renews its time, so the second entry remains the last different key: after
  // "yy" and Enter the two are Enter and 'y'. Callers hold the lock.
  if (code != g_typed[0].code) g_typed[1] = g_typed[0];
  g_typed[0] = {code, ms};
}

// --- Raw mode ---

bool g_raw_active, g_raw_suspended;
// Settings from before raw mode; meaningful while `g_raw_active` is set.
termios g_saved;
dovrik_term_keywatch_t g_watch;
dovrik_term_keybuf_t g_pending[2];  // unfinished keys of standard input and the extra input

void (*g_poll_hook)(void*);
void* g_poll_hook_user;

// `valid` is false when the settings couldn't be read; the pop then has none to put back.
struct saved_mode_t {
  termios settings;
  bool valid;
};
saved_mode_t g_modes[8];
int g_depth;

// On Linux the main thread's id equals the process id.
bool on_main_thread() {
  return gettid() == getpid();
}

// Not through stdout: its other readers (the web mirror) have no use for it.
void change_keyboard(int difference) {
  // The state is changed last, so it counts a switch only when the terminal is one that gets the
  // bytes.
  if (!dovrik_term_caps()->kitty_keyboard || dovrik_term_is_dumb() || !isatty(STDOUT_FILENO) ||
      !dovrik_term_state_add(DOVRIK_TERM_STATE_KEYBOARD, difference))
    return;
  const std::string_view bytes =
      difference > 0 ? dovrik_term_state_keyboard_on() : "\x1b[<1u\x1b[>4;0m";
  while (write(STDOUT_FILENO, bytes.data(), bytes.size()) < 0 && errno == EINTR) {
  }
}

void apply_raw() {
  termios raw = g_saved;
  raw.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
  // Makes a read return at once, with 0 bytes when nothing was typed.
  raw.c_cc[VMIN] = raw.c_cc[VTIME] = 0;
  dovrik_term_state_apply(&raw, 0);
  change_keyboard(1);
}

// Makes a key of the unfinished sequence that decoding stopped at.
size_t give_up(std::string_view bytes, dovrik_term_key_t* key) {
  *key = {DOVRIK_KEY_UNKNOWN, 0};
  // A cut "\e[" goes as a whole, or its parameters would come out as typed characters. Otherwise
  // one byte is taken and the rest is decoded anew: "\eO" gives Esc, then 'O'.
  if (bytes.starts_with("\x1b[")) return bytes.size();
  key->code = static_cast<unsigned char>(bytes[0]);
  return 1;
}

// `bytes` start with the key. ESC and a character may be an Alt key as well as two keys of an
// impatient user: it interrupts.
void act_on_key(const dovrik_term_keywatch_t& watch, const char* bytes,
                const dovrik_term_key_t& key) {
  // An Alt key reported by an extended protocol starts with "\e[" and is unambiguous, so it
  // doesn't interrupt. The second byte is looked at only for Alt keys, which have one.
  const bool escaped = bytes[0] == esc && (key.mods & DOVRIK_MOD_ALT) && bytes[1] != '[';
  if (key.code == DOVRIK_KEY_SHIFT_TAB && watch.toggle) watch.toggle(watch.user);
  if ((key.code == 3 || key.code == esc || escaped) && watch.cancel)
    dovrik_flag_set(watch.cancel, 1);
}

// Acts on all keys that an input has. A paste is read to its end: whoever reads next would take the
// rest for typing, and each of its lines for a prompt.
void drain(dovrik_term_keybuf_t* buf, int fd) {
  constexpr int paste_gap_ms = 250;
  for (bool pasting = false, fed = true;
       fed && !dovrik_is_interrupted() && !dovrik_term_state_given_back();) {
    pollfd input = {fd, POLLIN, 0};
    // Inside a paste the poll waits up to 250 ms for more, so a paste whose end mark never comes
    // ends at the first longer gap. Keys are taken out below even when nothing was read, which
    // lets an ESC that has waited long enough become the Esc key.
    fed = poll(&input, 1, pasting ? paste_gap_ms : 0) > 0 && dovrik_term_keybuf_read(buf, fd) > 0;
    for (dovrik_term_key_t key;;) {
      // Copied first, because taking the key out moves the buffer's bytes.
      const char start[2] = {buf->bytes[0], buf->bytes[1]};
      if (!dovrik_term_keybuf_next(buf, DOVRIK_KEY_WAIT_MS, &key)) break;
      if (key.code == DOVRIK_KEY_PASTE_BEGIN || key.code == DOVRIK_KEY_PASTE_END)
        pasting = key.code == DOVRIK_KEY_PASTE_BEGIN;
      else if (!pasting)
        act_on_key(g_watch, start, key);
      dovrik_term_dropped(key.code);
    }
  }
}

}  // namespace

size_t dovrik_term_key_decode(const char* bytes, size_t length, dovrik_term_key_t* key) {
  const std::string_view in(bytes, length);
  if (length == 0) return 0;
  if (in[0] != esc) return decode_character(in, key);
  if (length == 1) return 0;
  if (in[1] == '[') {
    // Here the second '[' would pass for the final byte, and the 'A' of "\e[[A" would be left over
    // as typing.
    if (in.starts_with("\x1b[[")) {  // function keys of the Linux console
      *key = {DOVRIK_KEY_UNKNOWN, 0};
      return length < 4 ? 0 : 4;
    }
    size_t end = 2;
    while (end < length && in[end] >= 0x20 && in[end] < 0x40) end++;
    if (end == length && length < longest_sequence) return 0;
    *key = {DOVRIK_KEY_UNKNOWN, 0};
    // The byte that broke the sequence off isn't taken: of "\e[1\r" three bytes go, and Enter is
    // the next key.
    if (end == length || in[end] < 0x40 || in[end] == 127) return end;  // broken off
    *key = decode_csi(in.substr(2, end - 2), in[end]);
    return end + 1;
  }
  if (in[1] == 'O') {
    if (length == 2) return 0;
    const uint32_t code = look_up(letter_codes, in[2], DOVRIK_KEY_UNKNOWN);
    // 'P' to 'S' are F1 to F4: swallowed whole, though they mean nothing here. Any other letter
    // falls through and makes "\eO" an Alt-O.
    if (code != DOVRIK_KEY_UNKNOWN || (in[2] >= 'P' && in[2] <= 'S')) {
      *key = {code, 0};
      return 3;
    }
  }
  // Only the first ESC is taken, since the second may begin a sequence: "\e\e[A" is Esc, then Up.
  if (in[1] == esc) {
    *key = {esc, 0};
    return 1;
  }
  const size_t n = decode_character(in.substr(1), key);
  key->mods |= DOVRIK_MOD_ALT;
  return n == 0 ? 0 : n + 1;
}

int dovrik_term_keybuf_read(dovrik_term_keybuf_t* buf, int fd, size_t most) {
  const size_t room = std::min(most, sizeof buf->bytes - buf->length);
  ssize_t n;
  while ((n = read(fd, buf->bytes + buf->length, room)) < 0 && errno == EINTR) {
  }
  // Without new bytes the time stamp stays, so the wait for the rest of a sequence isn't
  // prolonged.
  if (n <= 0) return static_cast<int>(n);
  buf->length += static_cast<size_t>(n);
  buf->touched_ms = dovrik_platform_monotonic_ms();
  buf->of_terminal = fd == STDIN_FILENO;
  return static_cast<int>(n);
}

int dovrik_term_keybuf_next(dovrik_term_keybuf_t* buf, int wait_ms, dovrik_term_key_t* key) {
  if (buf->length == 0) return 0;
  size_t taken = dovrik_term_key_decode(buf->bytes, buf->length, key);
  if (taken == 0) {
    if (dovrik_platform_monotonic_ms() - buf->touched_ms < wait_ms) return 0;
    taken = give_up({buf->bytes, buf->length}, key);
  }
  assert(taken > 0 && taken <= buf->length);
  buf->length -= taken;
  memmove(buf->bytes, buf->bytes + taken, buf->length);
  // The key has left the buffer already, so it isn't found again after the program continues.
  // Signal 0 as the target means the whole process group.
  if (key->code == ctrl_z && buf->of_terminal) {
    kill(0, SIGTSTP);
    key->code = DOVRIK_KEY_UNKNOWN;
  }
  return 1;
}

void dovrik_term_keywatch_scan(const dovrik_term_keywatch_t* watch, const char* bytes,
                               size_t length) {
  if (!watch) return;
  while (length > 0) {
    dovrik_term_key_t key;
    size_t taken = dovrik_term_key_decode(bytes, length, &key);
    // There is no later call to complete the key, so an unfinished one is given up without a wait;
    // this also makes each round take at least one byte.
    if (taken == 0) taken = give_up({bytes, length}, &key);
    act_on_key(*watch, bytes, key);
    bytes += taken;
    length -= taken;
  }
}

int dovrik_term_keywatch_feed(const dovrik_term_keywatch_t* watch, const char* bytes,
                              size_t length) {
  if (!bytes || length == 0) return 1;
  dovrik_term_keywatch_scan(watch, bytes, length);
  return 0;
}

int dovrik_term_raw_enter(const dovrik_term_keywatch_t* watch) {
  if (g_raw_active) return 0;
  if (!isatty(STDIN_FILENO)) return -1030;
  if (tcgetattr(STDIN_FILENO, &g_saved) != 0) return -1031;
  g_watch = watch ? *watch : dovrik_term_keywatch_t{};
  // Bytes left from an earlier raw period must not join the first new key.
  g_pending[0].length = g_pending[1].length = 0;
  g_raw_active = true;
  g_raw_suspended = false;
  // Balanced by the release in leave; suspend and resume keep the hold.
  dovrik_term_state_hold_settings();
  apply_raw();
  dovrik_term_ticker_set_raw(1);
  return 0;
}

void dovrik_term_raw_leave() {
  if (!g_raw_active) return;
  // A suspend has switched the keyboard back already; doing it twice would upset the count.
  if (!g_raw_suspended) change_keyboard(-1);
  dovrik_term_state_release_settings(&g_saved);
  g_raw_active = g_raw_suspended = false;
  dovrik_term_ticker_set_raw(0);
  const std::lock_guard hold(g_question_lock);
  if (g_asked_hook) g_asked_hook(false);
}

void dovrik_term_raw_suspend() {
  if (!g_raw_active || g_raw_suspended) return;
  g_raw_suspended = true;
  change_keyboard(-1);
  dovrik_term_state_apply(&g_saved, 0);
}

void dovrik_term_raw_resume() {
  if (!g_raw_active || !g_raw_suspended) return;
  g_raw_suspended = false;
  g_pending[0].length = 0;  // what others read in between is gone
  apply_raw();
}

int dovrik_term_raw_active(dovrik_term_keywatch_t* out) {
  if (g_raw_active && out) *out = g_watch;
  return g_raw_active;
}

void dovrik_term_drain_input() {
  if (!g_raw_active || g_raw_suspended || dovrik_term_state_given_back()) return;
  // Each input has its own buffer, so halves of sequences from the two can't mix.
  drain(&g_pending[0], STDIN_FILENO);
  if (g_watch.extra_fd > 0) drain(&g_pending[1], g_watch.extra_fd);
}

void dovrik_term_asked() {
  const std::lock_guard hold(g_question_lock);
  // Outside raw mode somebody awaits the question, and 0 lets every key answer.
  g_asked_ms = g_raw_active ? dovrik_platform_monotonic_ms() : 0;
  if (g_raw_active && g_asked_hook) g_asked_hook(true);
}

void dovrik_term_set_asked_hook(void (*hook)(bool asked)) {
  g_asked_hook = hook;
}

int dovrik_term_answers(uint32_t code) {
  const std::lock_guard hold(g_question_lock);
  const bool is_text = code >= ' ' || code == '\r' || code == '\n' || code == '\t';
  const int64_t now = dovrik_platform_monotonic_ms();
  if (code == DOVRIK_KEY_UP || code == DOVRIK_KEY_DOWN)  // who moves in a list types no prompt
    for (auto& key : g_typed) key.ms = std::min(key.ms, now - typing_ms + unread_ms);
  if (g_asked_ms == 0 || !is_text || code > last_character) return 1;
  const bool is_unread = now - g_asked_ms < unread_ms;
  bool is_early = is_unread;
  // Both noted keys have to be old enough. With 'p' dropped at 0 ms, a 'y' at 1000 ms is early, as
  // 1000 < 1500; the same 'p' again would need only 300 ms.
  for (const auto& key : g_typed)  // who has pressed Enter types no more
    is_early |= now - key.ms < (key.code == code || key.code < ' ' ? unread_ms : typing_ms);
  // The first accepted key settles the question, and later ones pass at the early return above.
  if (!is_early) g_asked_ms = 0;
  // An answer holds other keys back as well, but not for so long.
  note_typed(code, is_early ? now : now - typing_ms + ending_ms);
  return is_unread ? -1 : !is_early;
}

void dovrik_term_dropped(uint32_t code) {
  const std::lock_guard hold(g_question_lock);
  note_typed(code, dovrik_platform_monotonic_ms());
}

void dovrik_term_poll() {
  if (!on_main_thread()) return;
  dovrik_term_drain_input();
  dovrik_term_drain_resize();
  dovrik_term_run_poll_hook();
}

void dovrik_term_run_poll_hook() {
  if (g_poll_hook) g_poll_hook(g_poll_hook_user);
}

void dovrik_term_set_poll_hook(void (*hook)(void* user), void* user) {
  g_poll_hook = hook;
  g_poll_hook_user = user;
}

int dovrik_term_mode_push(const termios* settings) {
  if (g_depth == static_cast<int>(std::size(g_modes))) return -1;
  saved_mode_t& mode = g_modes[g_depth];
  mode.valid = tcgetattr(STDIN_FILENO, &mode.settings) == 0;
  // Taken before the settings change; when that fails, the release with null undoes the hold and
  // the depth stays as it was.
  dovrik_term_state_hold_settings();
  if (settings && dovrik_term_state_apply(settings, 1) != 0) {
    dovrik_term_state_release_settings(nullptr);
    return -1;
  }
  g_depth++;
  return 0;
}

void dovrik_term_mode_pop() {
  // A pop without a push does nothing, so the index can't go below 0.
  if (g_depth == 0) return;
  g_depth--;
  dovrik_term_state_release_settings(g_modes[g_depth].valid ? &g_modes[g_depth].settings : nullptr);
}

int dovrik_term_mode_depth() {
  return g_depth;
}
