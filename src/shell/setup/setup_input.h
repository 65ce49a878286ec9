// shell/setup/setup_input.h — the questions that wizards ask. `extra_fd` is a second source of
// keys, -1 for none.
#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "term/picker.h"

// Asks for a line, which comes without blanks around it and without control characters. One of
// `size` bytes or more is cut, with a warning. False for Esc, Ctrl-C and the end of the input.
bool dovrik_setup_read_line(const std::string& prompt, std::string* line, size_t size, bool echo,
                            int extra_fd);

// Asks "label [present]: " and puts the answer, unless it is empty, into the field. `none` stands
// in the brackets for an empty field.
bool dovrik_setup_ask_field(const char* label, const char* none, std::span<char> field,
                            int extra_fd);

// Asks "question [y/N]: ". 1 yes, 0 no, -1 cancelled.
int dovrik_setup_confirm(const std::string& question, int extra_fd);

// The index of the chosen item, else a code of term/picker.h; the user is told when there is no
// terminal to show the list on.
int dovrik_setup_pick(const char* title, const char* hint,
                      std::span<const dovrik_picker_item_t> items, int initial, int extra_fd);

// Hints of pickers.
inline constexpr char DOVRIK_SETUP_HINT[] = "↑↓/jk move · Enter select · q/Esc cancel";
inline constexpr char DOVRIK_SETUP_HINT_NUMBERS[] = "↑↓/jk move · number or Enter · q/Esc cancel";
