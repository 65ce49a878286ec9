// base/hex.h — bytes as hexadecimal text.
#pragma once

#include <cstddef>
#include <cstdint>

// Writes two lower-case digits a byte and a NUL: 2 * len + 1 characters.
inline void dovrik_hex_encode(const uint8_t* bytes, size_t len, char* out) {
  for (size_t i = 0; i < len; i++) {
    *out++ = "0123456789abcdef"[bytes[i] >> 4];
    *out++ = "0123456789abcdef"[bytes[i] & 15];
  }
  *out = 0;
}

// The value of a digit in either case, -1 for any other character.
inline int dovrik_hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const int letter = (c | 0x20) - 'a';
  return letter >= 0 && letter < 6 ? letter + 10 : -1;
}
