// term/foreign_text.h — brings text of models and tools to the screen: first a filter takes away
// what could drive a terminal, then the styler turns inline markdown into styles.
//
// Both take a text in pieces and carry what a piece leaves open. All zero is a fresh state.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct dovrik_text_filter_t {
  bool colors;    // lets colour sequences through
  bool verbatim;  // takes away escape sequences alone, for text that a program reads
  int state;
  size_t held_length;
  char held[64];  // the beginning of a colour sequence or a character
};

// Appends what is left of `text` to `out`: printable characters, tabs, line feeds.
void dovrik_text_filter(dovrik_text_filter_t* filter, std::string_view text, std::string* out);

// The same for a text that is complete.
std::string dovrik_text_filtered(std::string_view text, bool colors);

// Does the character show as nothing, or move or reorder what is around it? Tabs and line feeds
// count.
bool dovrik_text_is_invisible(uint32_t cp);

// For text that the user is asked to judge, where nothing may be hidden: invisible characters are
// named, as "<U+001B>". The CR of a line end just goes.
std::string dovrik_text_spelled_out(std::string_view text);

struct dovrik_text_style_t {
  bool strong;       // **
  bool underlined;   // __
  bool emphasis;     // _
  bool strike;       // ~~
  size_t code;       // ` or a fence: the number of characters that opened it
  char fence;        // the character of the fence, 0 for a code span
  bool block;        // the line of the opening fence is over
  bool mid_line;     // the line shows something
  char previous;     // last character
  std::string held;  // markers at the end of a piece; the next character tells what they mean
};

// The escape sequences that bring the style into force; an answer is bold where nothing is marked.
std::string dovrik_text_style_escape(const dovrik_text_style_t& style);

// Appends `text` to `out` with styles in place of its markers. Code stays as it is; of a fence only
// what stands behind it is shown. `last`: the text ends here.
void dovrik_text_style(dovrik_text_style_t* style, std::string_view text, bool last,
                       std::string* out);
