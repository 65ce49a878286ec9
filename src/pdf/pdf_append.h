// pdf/pdf_append.h — adds formatted and escaped text to a string.
#pragma once

#include <string>
#include <string_view>

void dovrik_pdf_buf_appendf(std::string* out, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Safe as the text of an element, and as an attribute in double quotes.
void dovrik_pdf_append_html(std::string* out, std::string_view text);
