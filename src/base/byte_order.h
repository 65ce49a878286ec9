// base/byte_order.h — numbers in memory, lowest byte first (le) or highest first (be), at any
// alignment.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// Converts between the processor's order and `order`, either way.
template <std::endian order, class T>
constexpr T dovrik_in_order(T value) {
  if constexpr (order == std::endian::native) return value;
  if constexpr (sizeof(T) == 2) return __builtin_bswap16(value);
  if constexpr (sizeof(T) == 4) return __builtin_bswap32(value);
  return static_cast<T>(__builtin_bswap64(value));
}

// Defines dovrik_load_le16(from), dovrik_store_le16(to, value) and their like.
#define DOVRIK_BYTE_ORDER(name, order, type)              \
  inline type dovrik_load_##name(const void* from) {      \
    type value;                                           \
    memcpy(&value, from, sizeof value);                   \
    return dovrik_in_order<std::endian::order>(value);    \
  }                                                       \
  inline void dovrik_store_##name(void* to, type value) { \
    value = dovrik_in_order<std::endian::order>(value);   \
    memcpy(to, &value, sizeof value);                     \
  }
DOVRIK_BYTE_ORDER(le16, little, uint16_t)
DOVRIK_BYTE_ORDER(le32, little, uint32_t)
DOVRIK_BYTE_ORDER(le64, little, uint64_t)
DOVRIK_BYTE_ORDER(be16, big, uint16_t)
DOVRIK_BYTE_ORDER(be32, big, uint32_t)
DOVRIK_BYTE_ORDER(be64, big, uint64_t)
#undef DOVRIK_BYTE_ORDER
