// base/utf8.h — decode, check, repair, cut and measure UTF-8 text, independent of the locale.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// The byte order mark that some files begin with. It stands before the text and is none of it.
inline constexpr std::string_view DOVRIK_UTF8_MARK = "\xEF\xBB\xBF";

// Reads the code point at `p`, looking at no more than `maxlen` bytes. Returns its length (1..4)
// and stores it in *cp (may be NULL). Malformed input takes one byte and yields that byte's value:
// a length of 1 with *cp >= 0x80 marks it. 0 for NULL or maxlen 0.
size_t dovrik_utf8_decode(const char* p, size_t maxlen, uint32_t* cp);

// Writes a code point to `out` (room for 4 bytes, no NUL) and returns its length. Surrogates and
// values above U+10FFFF become U+FFFD. 0 for a NULL `out`.
size_t dovrik_utf8_encode(uint32_t cp, char* out);

// 1 when the text is well-formed (also when empty), else 0.
int dovrik_utf8_valid(std::string_view text);

bool dovrik_utf8_is_ascii(std::string_view text);

// Number of code points; each malformed byte counts as one.
size_t dovrik_utf8_strlen(std::string_view text);

// Heap copy with U+FFFD in place of each malformed byte; the caller frees it. NULL for NULL or when
// memory runs out.
char* dovrik_utf8_fix_alloc(const char* s);

// Removes malformed bytes in place and returns the new length.
size_t dovrik_utf8_fix_inplace(char* s);

// Puts "?" in place of each malformed byte, so that a loss shows. Returns the length.
size_t dovrik_utf8_mask(char* s);

// Length of the longest prefix of at most `cap` bytes that does not end inside a character.
size_t dovrik_utf8_safe_len_n(const char* s, size_t len, size_t cap);
size_t dovrik_utf8_safe_len(const char* s, size_t cap);

// Cuts the string there, in place, and returns its new length.
size_t dovrik_utf8_truncate_safe(char* s, size_t cap);

// Copies the whole characters that fit into `cap` bytes (at least 1), with a NUL behind them.
void dovrik_utf8_copy(char* out, size_t cap, std::string_view text);

// Columns of text. Emoji count one column here; what is drawn on a terminal is measured with
// dovrik_term_wcwidth.
int dovrik_utf8_is_wide(uint32_t cp);
int dovrik_utf8_is_combining(uint32_t cp);
int dovrik_utf8_cp_width(uint32_t cp);  // 0 combining, 2 wide, else 1

// Counts the code points and columns of the first `nbytes` bytes or up to the NUL, whichever comes
// first. Either result may be NULL.
void dovrik_utf8_chrpos(const char* s, size_t nbytes, size_t* chars, int* width);
