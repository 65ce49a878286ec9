// term/editor/readline.h — the line editor of the conversation: several lines, history, search,
// completion, pastes, and a suggestion that Tab or Right accepts. Main thread only.
//
// readline_keys changes the record, readline_picture draws it, and this module ties both to the
// terminal.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "term/editor/readline_history.h"
#include "term/editor/readline_picture.h"

// All words that `word`, the end of `line` up to the cursor, can become; valid UTF-8.
using dovrik_readline_complete_fn = std::vector<std::string> (*)(std::string_view line,
                                                                 std::string_view word);

struct dovrik_readline_t {
  // The owner's to set.
  dovrik_readline_history_t history;
  dovrik_readline_complete_fn complete = nullptr;
  const char* (*cycle_mode)() = nullptr;  // Shift-Tab; returns a word that shows for a second
  void (*redraw_hook)() = nullptr;        // the screen was erased below the text
  int* interrupt_flag = nullptr;          // ends a read; a Ctrl-C that is no signal sets it
  int extra_fd = -1;                      // a second source of keys
  std::string suggestion;                 // shown while the text is empty, for one read
  bool redraw_pending = false;            // somebody erased what stood behind the cursor

  // The line.
  std::string text;         // valid UTF-8
  size_t cursor = 0;        // at the start of a character
  bool from_extra = false;  // the last key came from the second source
  std::string prompt;
  bool continued = false;  // by a backslash: the prompt is another one
  std::string kill_buffer;
  int history_index = -1;             // from the newest entry; -1: not browsing
  std::map<int, std::string> drafts;  // by that index: what browsing and searching have left
  bool searching = false;
  std::string query;
  int match_index = -1;
  bool listed = false;  // the last key was a Tab that listed words
  std::string badge;
  int64_t badge_until_ms = 0;

  // The terminal.
  struct input_t {
    std::string bytes;  // no whole key yet, or behind the end of the last line
    int64_t touched_ms = 0;
    bool in_paste = false;
    size_t searched = 0;  // bytes of a paste that don't hold its end
  } inputs[2];
  int columns = 80, rows = 24;
  dovrik_readline_picture_t picture;
  std::string out;      // waits to be written with the next drawing
  bool erased = false;  // that will erase the screen's end
};

// Whether lines are edited. Else, with a "dumb" terminal or none, they are read as they come.
bool dovrik_readline_edits();

// Reads a line, which may hold line feeds. False at the end of the input and when interrupted; the
// cursor then stays behind the text.
bool dovrik_readline_read(dovrik_readline_t* editor, std::string_view prompt, std::string* line);

// Draws the line that was just read again, as a block with a background.
void dovrik_readline_highlight(const dovrik_readline_t* editor);
