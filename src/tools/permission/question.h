// tools/permission/question.h — what every question to the user needs: the terminal for itself, and
// an answer by the picker or by a typed line.
#pragma once

#include <span>

#include "term/picker.h"

// Whoever asks the user something holds the terminal meanwhile; other threads, and other runs of
// the same job, wait for their turn.
class dovrik_tools_question_t {
 public:
  dovrik_tools_question_t();
  ~dovrik_tools_question_t();
  dovrik_tools_question_t(const dovrik_tools_question_t&) = delete;
  dovrik_tools_question_t& operator=(const dovrik_tools_question_t&) = delete;

  // False when the thread was interrupted while it waited: ask nothing then.
  explicit operator bool() const { return held_; }

 private:
  bool held_;
};

// Can this thread show the list picker? Otherwise it asks with a typed line.
bool dovrik_tools_can_pick();

// Reads one typed line to its end and returns the letter that it consists of (also twice), the
// shortcut of the choice whose label begins with that word, a line feed for an empty line, else
// 'n'. The default when the time is up (0: no limit); 'n' when interrupted and at the end of input.
int dovrik_tools_prompt_key(std::span<const dovrik_picker_item_t> choices, int timeout_ms,
                            int default_key);
