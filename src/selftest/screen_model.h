// selftest/screen_model.h — what a user sees after a program wrote to a terminal.
#pragma once

#include <string>
#include <string_view>

// Replays the bytes on a terminal of that size. Returns the lines from the first that scrolled off
// down to the last that isn't empty, without colours, blanks at their ends removed. The sequence
// "\e[8;ROWS;COLUMNSt" among the bytes stands for the user who changes the window's size.
std::string dovrik_test_screen(std::string_view bytes, int rows, int cols);

// What the terminal then answers to "\e[6n", the question for its cursor.
std::string dovrik_test_cursor_report(std::string_view bytes, int rows, int cols);
