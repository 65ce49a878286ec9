// pdf/text/pdf_accent.h — accents that a file draws over or under a letter, as TeX often does.
#pragma once

#include <string>
#include <string_view>

// The combining mark for a text that is an accent on its own, such as U+0301 for "´"; else 0.
char32_t dovrik_pdf_accent(std::string_view text);

// Puts the mark on the last character: "e" becomes "é". False, and no change, when that is no Latin
// letter.
bool dovrik_pdf_add_accent(std::string* text, char32_t mark);
