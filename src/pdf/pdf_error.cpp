/*
 * Keeps the last failure's code and reason for each thread, so callers need to pass on only the
 * code. dovrik_pdf_fail stores both, and dovrik_pdf_reason gives the stored text back while the
 * code still matches.
 */
#include "pdf/pdf_error.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/utf8.h"

namespace {

thread_local int last_code;
thread_local char last_reason[320];

constexpr struct {
  int code;
  const char* words;
} general_words[] = {
    {DOVRIK_ERR_PDF_HEADER, "not a PDF file"},
    {DOVRIK_ERR_PDF_XREF, "the cross-reference is missing or damaged"},
    {DOVRIK_ERR_PDF_OBJECT, "an object is missing or damaged"},
    {DOVRIK_ERR_PDF_STREAM, "a stream is damaged"},
    {DOVRIK_ERR_PDF_TRUNCATED, "the file ends early"},
    {DOVRIK_ERR_PDF_UNSUPPORTED, "the file uses something that is not supported"},
    {DOVRIK_ERR_PDF_ENCRYPTED, "the file is encrypted"},
    {DOVRIK_ERR_PDF_PASSWORD, "the password is wrong"},
    {DOVRIK_ERR_PDF_NOT_ENCRYPTED, "the file is not encrypted"},
    {-EINTR, "interrupted"},
};

// Works in place: each unfit byte becomes one "?", so the length stays. Characters above 0x7f take
// at least two bytes in UTF-8, so a length of 1 there marks a broken byte.
void make_printable(char* text) {
  for (size_t left = strlen(text); left;) {
    uint32_t cp = 0;
    const size_t len = dovrik_utf8_decode(text, left, &cp);
    if (cp < 0x20 || (cp >= 0x7f && (cp < 0xa0 || len == 1))) memset(text, '?', len);
    text += len;
    left -= len;
  }
}

}  // namespace

int dovrik_pdf_fail(int code, const char* format, ...) {
  char reason[sizeof last_reason];  // an argument may be the last reason
  va_list args;
  va_start(args, format);
  vsnprintf(reason, sizeof reason, format, args);
  va_end(args);
  // Comes after vsnprintf has cut the reason to 319 bytes, as the cut may split a character.
  make_printable(reason);
  strcpy(last_reason, reason);
  return last_code = code;
}

const char* dovrik_pdf_reason(int code) {
  if (code != 0 && code == last_code) return last_reason;
  for (const auto& row : general_words)
    if (row.code == code) return row.words;
  // Codes from -199 to -1 are taken as negative errno values.
  return code < 0 && code > -200 ? strerror(-code) : "the operation failed";
}
