/*
 * Both functions add to the end of `out`; formatted text goes through a 256-byte stack buffer, and
 * a result that doesn't fit is formatted again, straight into the grown string.
 */
#include "pdf/pdf_append.h"

#include <cstdarg>
#include <cstdio>

void dovrik_pdf_buf_appendf(std::string* out, const char* format, ...) {
  char brief[256];
  va_list args;
  va_start(args, format);
  const int len = vsnprintf(brief, sizeof brief, format, args);
  va_end(args);
  if (len < 0) return;
  if (static_cast<size_t>(len) < sizeof brief) {
    out->append(brief, len);
    return;
  }
  const size_t start = out->size();
  out->resize(start + len);
  // The first pass used up `args`, so the list is started anew. The extra byte lets the end mark
  // fall on the string's own.
  va_start(args, format);
  vsnprintf(out->data() + start, len + size_t{1}, format, args);
  va_end(args);
}

void dovrik_pdf_append_html(std::string* out, std::string_view text) {
  for (const char& c : text) {
    const char* entity = c == '<'   ? "&lt;"
                         : c == '>' ? "&gt;"
                         : c == '&' ? "&amp;"
                         : c == '"' ? "&quot;"
                                    : nullptr;
    *out += entity ? entity : std::string_view(&c, 1);
  }
}
