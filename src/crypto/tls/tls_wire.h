// crypto/tls/tls_wire.h — numbers as TLS writes them: big-endian, in 1 to 8 bytes.
#pragma once

#include <cstdint>

inline constexpr uint16_t dovrik_tls_version = 0x0303;

inline uint64_t dovrik_tls_get(const uint8_t* at, int size) {
  uint64_t value = 0;
  while (size-- > 0) value = value << 8 | *at++;
  return value;
}

// Returns the place behind the number.
inline uint8_t* dovrik_tls_put(uint8_t* at, int size, uint64_t value) {
  while (size-- > 0) *at++ = uint8_t(value >> 8 * size);
  return at;
}
