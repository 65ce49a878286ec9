#include "base/fnv1a.h"

namespace {

template <class T, T prime>
T hash(T state, const void* data, size_t len) {
  const auto* p = static_cast<const unsigned char*>(data);
  for (size_t i = 0; i < len; i++) state = (state ^ p[i]) * prime;
  return state;
}

constexpr auto hash32 = hash<uint32_t, 0x01000193>;
constexpr auto hash64 = hash<uint64_t, 0x100000001B3>;

}  // namespace

uint32_t dovrik_fnv1a32(uint32_t seed, const void* data, size_t len) {
  return !data && len > 0 ? 0 : hash32(seed, data, len);
}

uint64_t dovrik_fnv1a64(uint64_t seed, const void* data, size_t len) {
  return !data && len > 0 ? 0 : hash64(seed, data, len);
}

void dovrik_fnv1a32_init(uint32_t* ctx, uint32_t seed) {
  if (ctx) *ctx = seed;
}

void dovrik_fnv1a32_update(uint32_t* ctx, const void* data, size_t len) {
  if (ctx && data) *ctx = hash32(*ctx, data, len);
}

uint32_t dovrik_fnv1a32_final(const uint32_t* ctx) {
  return ctx ? *ctx : 0;
}

void dovrik_fnv1a64_init(uint64_t* ctx, uint64_t seed) {
  if (ctx) *ctx = seed;
}

void dovrik_fnv1a64_update(uint64_t* ctx, const void* data, size_t len) {
  if (ctx && data) *ctx = hash64(*ctx, data, len);
}

uint64_t dovrik_fnv1a64_final(const uint64_t* ctx) {
  return ctx ? *ctx : 0;
}
