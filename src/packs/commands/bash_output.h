// packs/commands/bash_output.h — turns what a command printed into text for the model.
#pragma once

#include <cstddef>
#include <string>

// Removes terminal escape sequences in place. buf[*len] must be writable.
void dovrik_bash_strip_ansi(char* buf, size_t* len);

// Makes output safe to show, in place: with DOVRIK_BASH_STRIP_ANSI without its escape sequences,
// otherwise with harmless ones. buf[*len] must be writable.
void dovrik_bash_clean_output(char* buf, size_t* len);

// Cuts every line to 2000 bytes and marks those that were longer.
std::string dovrik_bash_cut_lines(const char* text, size_t len);

// Remembers the end of a stream of any length.
class dovrik_bash_tail_t {
 public:
  void add(const char* data, size_t len);
  // The last 8 KiB as clean text. Where something was left out it begins with a whole line.
  std::string text() const;

 private:
  std::string bytes_;
  bool cut_ = false;
};
