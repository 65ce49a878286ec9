// base/fnv1a.h — FNV-1a hashes for tables and keys; not against an adversary.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t DOVRIK_FNV1A32_BASIS = 0x811C9DC5u;
inline constexpr uint64_t DOVRIK_FNV1A64_BASIS = 0xCBF29CE484222325u;

// Continue from `seed` (the basis above to start). 0 for NULL data with a length.
uint32_t dovrik_fnv1a32(uint32_t seed, const void* data, size_t len);
uint64_t dovrik_fnv1a64(uint64_t seed, const void* data, size_t len);

// Streaming forms; the context is the running hash itself.
void dovrik_fnv1a32_init(uint32_t* ctx, uint32_t seed);
void dovrik_fnv1a32_update(uint32_t* ctx, const void* data, size_t len);
uint32_t dovrik_fnv1a32_final(const uint32_t* ctx);

void dovrik_fnv1a64_init(uint64_t* ctx, uint64_t seed);
void dovrik_fnv1a64_update(uint64_t* ctx, const void* data, size_t len);
uint64_t dovrik_fnv1a64_final(const uint64_t* ctx);
