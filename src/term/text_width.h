// term/text_width.h — how many columns a text takes on the terminal.
#pragma once

#include <cstddef>
#include <cstdint>

// Display columns of a printable code point: wide characters and emoji 2, combining and zero-width
// ones 0, ambiguous ones as the user says, else 1. Independent of the locale.
int dovrik_term_wcwidth(uint32_t codepoint);

// The same for any code point: control characters count 0.
int dovrik_term_codepoint_width(uint32_t codepoint);

// Length of the escape sequence that `text` starts with; `length` when its end is missing.
size_t dovrik_term_escape_length(const char* text, size_t length);

// Measures `length` bytes printed from `start_column` on a terminal `width` columns wide (below 1:
// 80). Gives the rows added and the final column; a full row leaves the column equal to the width,
// as terminals wrap only when the next character comes. Escape sequences take no room.
void dovrik_term_text_metrics(const char* text, size_t length, int width, int start_column,
                              int* rows, int* col);

// Copies `src` as one line of fewer than `max_columns` columns, control characters as blanks, with
// "…" behind it when it was cut. Always terminated unless `cap` is 0. Returns the bytes written.
size_t dovrik_term_str_summarize(char* dst, size_t cap, const char* src, int max_columns);
