// text/html_text.h — what there is to read in an HTML or XML page. All of it takes linear time.
#pragma once

#include <cstddef>
#include <string_view>

class dovrik_buffer_t;

// Appends the page without comments, scripts and styles. A tag counts as a blank, and of a run of
// blanks and line ends only the first stays. The text is never longer than the page.
void dovrik_html_to_text(std::string_view html, dovrik_buffer_t* out);

// Reads the entity whose "&" stands just before `text`: lt, gt, amp, quot, apos, nbsp (a plain
// blank) or the number of an ASCII character. Returns its length with the ";", or 0 for none.
size_t dovrik_web_entity_decode(std::string_view text, char* out);

// Decodes all such entities of a string in place.
void dovrik_web_decode_entities(char* s);
