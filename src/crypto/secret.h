// crypto/secret.h — handling bytes that must not leak through timing or linger in memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Compares all `len` bytes, wherever the first difference lies.
inline bool dovrik_secret_equal(const uint8_t* a, const uint8_t* b, size_t len) {
  unsigned difference = 0;
  for (size_t i = 0; i < len; i++) {
    difference |= a[i] ^ b[i];
    asm("" : "+r"(difference));  // keeps the compiler from leaving early
  }
  return difference == 0;
}

// All ones for true, zero for false; the compiler can't turn its use back into a branch.
inline uint64_t dovrik_secret_mask(bool condition) {
  uint64_t mask = -uint64_t(condition);
  asm("" : "+r"(mask));
  return mask;
}

// Zeroes a record or an array, also right before its life ends.
template <class T>
void dovrik_secret_wipe(T& secret) {
  explicit_bzero(&secret, sizeof secret);
}
