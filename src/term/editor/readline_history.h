// term/editor/readline_history.h — the lines that the user entered, in this run and in others.
//
// The file holds one entry a line, with "\\" for a backslash and "\n" for a line feed. Every run
// appends to it as it goes, so none loses another's lines. Trouble with it is no reason to bother
// the user: all failures are silent.
#pragma once

#include <deque>
#include <string>
#include <string_view>

inline constexpr size_t DOVRIK_READLINE_HISTORY_MAX = 1000;

struct dovrik_readline_history_t {
  std::string path;                 // "": in memory only
  std::deque<std::string> entries;  // oldest first; valid UTF-8
};

// Takes the lines of a file's content; damaged ones are skipped.
void dovrik_readline_history_parse(dovrik_readline_history_t* history, std::string_view content);
void dovrik_readline_history_load(dovrik_readline_history_t* history);

// Adds an entry, to the file as well. Not an empty one, nor the last one again.
void dovrik_readline_history_add(dovrik_readline_history_t* history, std::string_view text);

// Cuts the file down to its newest entries.
void dovrik_readline_history_save(const dovrik_readline_history_t* history);
