/*
 * Turns the bytes of an input into keys and applies them to the editor's record: text, cursor,
 * history position, search and completion. dovrik_readline_feed cuts keys and pastes off the
 * waiting bytes until a key ends the read or only a beginning is left, and `quiet` says that no
 * more is expected soon. Each key goes through dovrik_readline_handle_key, which tries search,
 * plain characters, word keys, motions, changes and commands in that order. Nothing is written to
 * the terminal here: bells, lists and drawings gather in `out` for the caller to flush. The text
 * stays valid UTF-8 and the cursor at the start of a character.
 */
#include "term/editor/readline_keys.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "base/utf8.h"
#include "platform/shim.h"
#include "term/text_layout.h"

namespace {

using editor_t = dovrik_readline_t;
using result_t = dovrik_readline_result_t;

constexpr result_t goes_on = DOVRIK_READLINE_GOES_ON;
constexpr size_t npos = std::string::npos;
constexpr uint32_t esc = 27, del = 127;
constexpr int badge_ms = 1000;

// The terminal sends a letter with Ctrl as its low five bits: `R` is 82, so Ctrl-R is 18. Hence
// Ctrl-H is 8, which is handled together with 127.
constexpr uint32_t ctrl(char letter) {
  return letter & 31;
}

bool is_character(const dovrik_term_key_t& key) {
  return key.code >= ' ' && key.code != del && key.code <= 0x10FFFF &&
         !(key.mods & (DOVRIK_MOD_ALT | DOVRIK_MOD_CTRL));
}

std::string encoded(uint32_t code) {
  char bytes[4];
  return {bytes, dovrik_utf8_encode(code, bytes)};
}

// Drawing and moving by rows both need the prompt that is really shown, since its width decides
// where the text wraps.
std::string prompt_of(const editor_t* e) {
  if (e->searching) return "(reverse-i-search `" + e->query + "'): ";
  return e->continued ? "  > " : e->prompt;
}

// --- Places in the text ---

size_t before(std::string_view text, size_t at) {
  // Steps back over continuation bytes: in `aé`, from 3 to 1. At 0 it stays there.
  while (at > 0 && (text[--at] & 0xC0) == 0x80) {
  }
  return at;
}

size_t char_right(const editor_t* e) {
  return e->cursor +
         dovrik_utf8_decode(e->text.data() + e->cursor, e->text.size() - e->cursor, nullptr);
}

// Behind the last of `stops` before `at`.
size_t back_to(const editor_t* e, size_t at, const char* stops) {
  // When no stop is found, npos + 1 wraps to 0, the start of the text.
  return at == 0 ? 0 : e->text.find_last_of(stops, at - 1) + 1;
}

size_t line_end(const editor_t* e) {
  return std::min(e->text.find('\n', e->cursor), e->text.size());
}

size_t word_left(const editor_t* e) {
  // Blanks are skipped but line feeds are not: from the end of `ab cd  ` this gives 5, and the
  // word starts at 3. Right behind a line feed neither search moves, so one character is stepped
  // over instead.
  const size_t at = e->cursor == 0 ? 0 : e->text.find_last_not_of(" \t", e->cursor - 1) + 1;
  const size_t start = back_to(e, at, " \t\n");
  return start == e->cursor ? before(e->text, start) : start;
}

size_t word_right(const editor_t* e) {
  // If only blanks follow, the inner search gives npos, the outer one too, and the cursor goes to
  // the end. At a line feed the search ends where it began, so that byte is stepped over.
  const size_t end = e->text.find_first_of(" \t\n", e->text.find_first_not_of(" \t", e->cursor));
  return end == e->cursor ? end + 1 : std::min(end, e->text.size());
}

// --- Changes ---

void replace(editor_t* e, size_t from, size_t to, std::string_view text) {
  e->text.replace(from, to - from, text);
  // The cursor lands behind the new text, so recalled lines are edited from their end.
  e->cursor = from + text.size();
}

void insert(editor_t* e, std::string_view text) {
  replace(e, e->cursor, e->cursor, text);
}

void set_text(editor_t* e, std::string_view text) {
  replace(e, 0, e->text.size(), text);
}

void kill(editor_t* e, size_t from, size_t to) {
  // An empty range must not wipe out what was killed before.
  if (from == to) return;
  e->kill_buffer = e->text.substr(from, to - from);
  replace(e, from, to, "");
}

bool accept_suggestion(editor_t* e) {
  if (!e->text.empty() || e->suggestion.empty()) return false;
  insert(e, std::exchange(e->suggestion, {}));
  return true;
}

// Line ends of every kind become line feeds; bytes that are no text can't be sent.
void insert_paste(editor_t* e, std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  for (size_t i = 0; i < bytes.size();) {
    uint32_t cp = static_cast<unsigned char>(bytes[i]);
    // A length of 1 for a byte from 0x80 up means that it is malformed; it becomes U+FFFD, which
    // keeps the text valid.
    const size_t n = cp < 0x80 ? 1 : dovrik_utf8_decode(&bytes[i], bytes.size() - i, &cp);
    if (cp >= 0x80)
      text += encoded(n == 1 ? 0xFFFD : cp);
    else if (cp != 0 && !(cp == '\n' && i > 0 && bytes[i - 1] == '\r'))
      text += cp == '\r' ? '\n' : bytes[i];
    i += n;
  }
  insert(e, text);
}

// --- History ---

const std::string& entry(const editor_t* e, int index) {
  // Index 0 is the newest entry. The index must be below entry_count and not -1, which stands for
  // the line being written.
  return e->history.entries.rbegin()[index];
}

int entry_count(const editor_t* e) {
  return static_cast<int>(e->history.entries.size());
}

void dovrik_readline_history_step(editor_t* e, int step) {
  const int index = e->history_index + step;
  if (index < -1 || index >= entry_count(e)) return;
  e->suggestion.clear();
  e->continued = false;
  // The text is stored under the old index before that changes, so edits to a recalled entry and
  // the unsent line survive browsing. It also means that -1 has a draft by the time it is reached
  // again, and `entry` is not asked for it.
  e->drafts[e->history_index] = e->text;
  e->history_index = index;
  const auto draft = e->drafts.find(index);
  set_text(e, draft != e->drafts.end() ? draft->second : entry(e, index));
}

// One row up or down in the same column of the text; beyond its rows lies the history.
void move_vertically(editor_t* e, int step) {
  const std::string prompt = prompt_of(e);
  const int indent = dovrik_text_columns(prompt);
  dovrik_readline_place_t at = dovrik_readline_layout(prompt, e->text, e->cursor, e->columns);
  // Only row 0 begins with the prompt. With a prompt of 2 columns, column 5 there is column 3 of
  // the text, and Down goes to column 3 of row 1; Up adds the 2 again.
  if (at.row == 0) at.col = std::max(0, at.col - indent);
  at.row += step;
  if (at.row == 0) at.col += indent;
  // No place means that the row lies outside the text. The sign turns round because Up, a step of
  // -1 in rows, leads to older entries, whose index is higher.
  const size_t found = dovrik_readline_pos_at_visual(prompt, e->text, e->columns, at);
  if (found == npos)
    dovrik_readline_history_step(e, -step);
  else
    e->cursor = found;
}

bool search_from(editor_t* e, int index) {
  while (index < entry_count(e) && entry(e, index).find(e->query) == npos) index++;
  // Without a match the text and the last match stay as they are, and the bell sounds.
  if (index >= entry_count(e)) {
    e->out += '\a';
    return false;
  }
  e->match_index = index;
  set_text(e, entry(e, index));
  return true;
}

void begin_search(editor_t* e) {
  e->suggestion.clear();
  e->query.clear();
  e->searching = true;
  e->match_index = -1;
  // Kept so that Ctrl-G or Escape can bring the text back after matches have replaced it.
  e->drafts[e->history_index] = e->text;
}

void dovrik_readline_reverse_search(editor_t* e, const dovrik_term_key_t& key) {
  const auto shorten = [e] { e->query.resize(before(e->query, e->query.size())); };
  if (is_character(key)) {
    e->query += encoded(key.code);
    // A character that leads to no match is taken out of the query again, so the query shown still
    // fits the text.
    if (!search_from(e, 0)) shorten();
  } else if (key.code == ctrl('R')) {
    // Starts behind the current match; before the first one that is -1 + 1, the newest entry.
    search_from(e, e->match_index + 1);
  } else if (key.code == ctrl('H') || key.code == del) {
    shorten();
    search_from(e, 0);
  } else {
    // Any other key ends the search and does nothing else: Enter keeps the match, and a second
    // Enter accepts it. The match becomes the place in the history from which arrows go on.
    if (key.code == ctrl('G') || key.code == esc)
      set_text(e, e->drafts[e->history_index]);
    else if (e->match_index >= 0)
      e->history_index = e->match_index;
    e->searching = false;
  }
}

// --- Completion ---

void list_words(editor_t* e, const std::vector<std::string>& words, bool again) {
  constexpr size_t few = 5, many = 100;
  const size_t cursor = e->cursor;
  // A last drawing moves the cursor to the end of the text, so that the list comes below it; the
  // place is put back afterwards. The picture is then forgotten, for the next one is drawn under
  // the list.
  dovrik_readline_draw(e, true);
  e->cursor = cursor;
  e->picture.forget();
  e->out += "\r\n";
  // With 30 words the first Tab lists them all, and a second one in a row only says `30 matches`.
  // With 150 the first lists 100 and the number.
  const size_t shown = again && words.size() > few ? 0 : std::min(words.size(), many);
  for (size_t i = 0; i < shown; i++)
    e->out += "  " + dovrik_text_line(stdout, words[i], false) + "\r\n";
  if (shown < words.size()) e->out += "  " + std::to_string(words.size()) + " matches\r\n";
  e->listed = true;
}

void complete(editor_t* e, bool again) {
  if (!e->complete) return;
  const size_t start = back_to(e, e->cursor, " \t\n");
  const std::string_view line = std::string_view(e->text).substr(0, e->cursor);
  std::vector<std::string> words = e->complete(line, line.substr(start));
  if (words.empty()) return;
  std::sort(words.begin(), words.end());
  const std::string &first = words.front(), &last = words.back();
  // In sorted order, what the first and the last word share at their start is shared by those
  // between. It is compared by bytes, so it may end inside a character: é and è have the first
  // byte in common.
  const auto differ = std::mismatch(first.begin(), first.end(), last.begin(), last.end()).first;
  const size_t common = dovrik_utf8_safe_len_n(first.data(), first.size(),
                                               static_cast<size_t>(differ - first.begin()));
  // For `main.c` and `make`, `m` becomes `ma`; from `ma` nothing can be added, so the words are
  // listed. A single word is put in whatever its length.
  if (words.size() == 1 || common > e->cursor - start)
    replace(e, start, e->cursor, first.substr(0, common));
  else
    list_words(e, words, again);
}

// --- Keys ---

// What every key leaves behind.
void check([[maybe_unused]] const editor_t* e) {
  assert(dovrik_utf8_valid(e->text));
  // At the end of the text this reads the string's terminating null, which passes.
  assert(e->cursor <= e->text.size() && (e->text[e->cursor] & 0xC0) != 0x80);
  assert(e->history_index >= -1 && e->history_index < entry_count(e));
  assert(!e->searching || (e->match_index >= -1 && e->match_index < entry_count(e)));
}

result_t enter(editor_t* e) {
  // Only a backslash at the very end, with the cursor behind it, continues the line. One byte
  // replaces another, so the cursor still stands at the end.
  if (e->cursor < e->text.size() || !e->text.ends_with('\\')) return DOVRIK_READLINE_ACCEPTED;
  e->text.back() = '\n';
  e->continued = true;
  return goes_on;
}

// Keys with Alt, and arrows with Ctrl.
void handle_word_key(editor_t* e, uint32_t code) {
  if (code == 'b' || code == DOVRIK_KEY_LEFT) e->cursor = word_left(e);
  if (code == 'f' || code == DOVRIK_KEY_RIGHT) e->cursor = word_right(e);
  if (code == 'd') kill(e, e->cursor, word_right(e));
  if (code == '\r' || code == '\n') insert(e, "\n");
}

// False for other keys.
bool handle_motion(editor_t* e, uint32_t code) {
  // When Right accepts a suggestion, its branch is not taken and the result is false; that does no
  // harm, as the later handlers have no case for Right.
  if (code == ctrl('A') || code == DOVRIK_KEY_HOME)
    e->cursor = back_to(e, e->cursor, "\n");
  else if (code == ctrl('E') || code == DOVRIK_KEY_END)
    e->cursor = line_end(e);
  else if (code == ctrl('B') || code == DOVRIK_KEY_LEFT)
    e->cursor = before(e->text, e->cursor);
  else if (code == ctrl('F') || (code == DOVRIK_KEY_RIGHT && !accept_suggestion(e)))
    e->cursor = char_right(e);
  else if (code == DOVRIK_KEY_UP || code == DOVRIK_KEY_DOWN)
    move_vertically(e, code == DOVRIK_KEY_UP ? -1 : 1);
  else if (code == ctrl('P') || code == ctrl('N'))
    dovrik_readline_history_step(e, code == ctrl('P') ? 1 : -1);
  else
    return false;
  return true;
}

bool handle_change(editor_t* e, uint32_t code) {
  // Ctrl-K at the end of a line takes the line feed itself, because char_right is then greater
  // than line_end, and so joins two lines. Ctrl-D comes here only with some text, since it ends
  // the read otherwise.
  if (code == ctrl('H') || code == del)
    replace(e, before(e->text, e->cursor), e->cursor, "");
  else if (code == ctrl('D') || code == DOVRIK_KEY_DELETE)
    replace(e, e->cursor, char_right(e), "");
  else if (code == ctrl('K'))
    kill(e, e->cursor, std::max(line_end(e), char_right(e)));
  else if (code == ctrl('U'))
    kill(e, back_to(e, e->cursor, "\n"), e->cursor);
  else if (code == ctrl('W'))
    kill(e, word_left(e), e->cursor);
  else if (code == ctrl('Y'))
    insert(e, e->kill_buffer);
  else
    return false;
  return true;
}

result_t handle_command(editor_t* e, uint32_t code, bool listed) {
  switch (code) {
    case '\r':
    case '\n':
      return enter(e);
    case '\t':
      if (!accept_suggestion(e)) complete(e, listed);
      break;
    case ctrl('L'):
      // Since the screen is wiped, the picture must be forgotten too, or the next drawing would
      // build on rows that are gone. `erased` makes the reader call the redraw hook after the
      // flush.
      e->out += "\x1b[J\x1b[H\x1b[2J";
      e->picture.forget();
      e->erased = true;
      break;
    case ctrl('O'):
      if (e->text.empty()) {
        set_text(e, "/last");
        return DOVRIK_READLINE_SHORTCUT;
      }
      e->out += '\a';
      break;
    case ctrl('R'):
      begin_search(e);
      break;
    case esc:
      if (e->text.empty()) e->out += '\a';
      e->suggestion.clear();
      e->continued = false;
      // While browsing, Escape returns to the unsent line; a second one clears that.
      set_text(e, std::exchange(e->history_index, -1) < 0 ? "" : e->drafts[-1]);
      break;
    case DOVRIK_KEY_SHIFT_TAB:
      if (!e->cycle_mode) break;
      e->badge = std::string(" [") + e->cycle_mode() + "]";
      e->badge_until_ms = dovrik_platform_monotonic_ms() + badge_ms;
  }
  return goes_on;
}

// Takes pasted bytes off `rest`. False when the paste goes on.
bool take_paste(editor_t* e, editor_t::input_t* input, std::string_view* rest, bool quiet) {
  constexpr std::string_view end_mark = "\x1b[201~";
  size_t end = rest->find(end_mark, input->searched);
  input->in_paste = end == npos;
  input->searched = 0;
  if (input->in_paste && !quiet) {
    // The mark may be split between two reads, so the last 6 bytes are searched again: after 1000
    // bytes without it, the next search starts at 994.
    input->searched = rest->size() - std::min(rest->size(), end_mark.size());
    return false;
  }
  if (input->in_paste) {  // all but what the next bytes may complete
    // A quiet input still shows what was pasted so far. Held back are the beginning of an end
    // mark, a CR whose LF may follow, and a last character that may be incomplete.
    end = rest->rfind('\x1b');
    if (end == npos || !end_mark.starts_with(rest->substr(end)))
      end = !rest->empty() && (rest->back() == '\r' || rest->back() & 0x80)
                ? before(*rest, rest->size())
                : rest->size();
  }
  insert_paste(e, rest->substr(0, end));
  rest->remove_prefix(end + (input->in_paste ? 0 : end_mark.size()));
  return !input->in_paste;
}

// Takes a key off `rest`. False when that holds only the beginning of one.
bool take_key(std::string_view* rest, bool quiet, dovrik_term_key_t* key) {
  size_t taken = dovrik_term_key_decode(rest->data(), rest->size(), key);
  // Once nothing more is expected, a lone ESC byte is the Escape key. Any other unfinished
  // sequence is dropped whole as an unknown key, so that it can't block the input.
  if (taken == 0 && quiet && !rest->empty()) {
    *key = {*rest == "\x1b" ? esc : +DOVRIK_KEY_UNKNOWN, 0};
    taken = rest->size();
  }
  assert(taken <= rest->size());
  rest->remove_prefix(taken);
  return taken > 0;
}

bool is_interrupt(std::string_view bytes) {
  // Works on its own copy of the view, so the caller's bytes stay untaken when the answer is no.
  dovrik_term_key_t key;
  return take_key(&bytes, false, &key) && bytes.empty() && key.code == ctrl('C');
}

}  // namespace

void dovrik_readline_reset(editor_t* e, std::string_view prompt) {
  set_text(e, "");
  e->prompt = prompt;
  e->drafts.clear();
  e->badge.clear();
  e->history_index = -1;
  e->continued = e->searching = e->listed = e->redraw_pending = false;
  e->picture.forget();
  // Keys typed ahead stay for the new line, but a paste left unfinished is dropped with its bytes.
  for (editor_t::input_t& input : e->inputs)
    if (input.in_paste) input = {};
}

result_t dovrik_readline_handle_key(editor_t* e, dovrik_term_key_t key) {
  // Only a Tab that directly follows a listing counts as repeated; another key in between resets
  // this.
  const bool listed = std::exchange(e->listed, false);
  const bool arrow = key.code == DOVRIK_KEY_LEFT || key.code == DOVRIK_KEY_RIGHT;
  e->badge.clear();
  // These two come before the search, which would otherwise swallow them.
  if (key.code == ctrl('C')) return DOVRIK_READLINE_INTERRUPTED;
  if (key.code == ctrl('Z')) return DOVRIK_READLINE_SUSPENDED;
  if (e->searching)  // takes all other keys
    dovrik_readline_reverse_search(e, key);
  else if (is_character(key))
    insert(e, encoded(key.code));
  else if ((key.mods & DOVRIK_MOD_ALT) || (arrow && (key.mods & DOVRIK_MOD_CTRL)))
    handle_word_key(e, key.code);
  else if (key.code == ctrl('D') && e->text.empty())
    return DOVRIK_READLINE_ENDED;
  else if (!handle_motion(e, key.code) && !handle_change(e, key.code))
    return handle_command(e, key.code, listed);
  return goes_on;
}

result_t dovrik_readline_feed(editor_t* e, editor_t::input_t* input, bool quiet) {
  std::string_view rest = input->bytes;
  // The way out of a paste whose end never came.
  if (input->in_paste && quiet && is_interrupt(rest)) return DOVRIK_READLINE_INTERRUPTED;
  result_t result = goes_on;
  for (dovrik_term_key_t key; result == goes_on;) {
    // A paste that the previous key began is taken first, so its bytes are not read as keys. The
    // loop stops after a key that ends the read, and what lies behind it waits for the next line.
    if (input->in_paste && !take_paste(e, input, &rest, quiet)) break;
    if (!take_key(&rest, quiet, &key)) break;
    input->in_paste = key.code == DOVRIK_KEY_PASTE_BEGIN;
    result = dovrik_readline_handle_key(e, key);
    check(e);
  }
  // `rest` points into these bytes, so they may be erased only after the loop.
  input->bytes.erase(0, input->bytes.size() - rest.size());
  return result;
}

void dovrik_readline_draw(editor_t* e, bool last) {
  if (last) e->cursor = e->text.size();
  if (!e->badge.empty() && dovrik_platform_monotonic_ms() >= e->badge_until_ms) e->badge.clear();
  // The badge goes before the suggestion, and a last drawing shows neither, so that what remains
  // on the screen is just the entered text.
  const std::string_view ghost = last                ? std::string_view()
                                 : !e->badge.empty() ? std::string_view(e->badge)
                                 : e->text.empty()   ? std::string_view(e->suggestion)
                                                     : std::string_view();
  e->out += e->picture.draw({prompt_of(e), e->text, e->cursor, ghost, e->columns, e->rows});
}

void dovrik_readline_unroll(editor_t* e) {
  e->out += e->picture.unroll({prompt_of(e), e->text, e->cursor, {}, e->columns, e->rows});
}
