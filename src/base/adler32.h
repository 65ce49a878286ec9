// base/adler32.h — Adler-32, the checksum of the zlib format, in one call or in pieces.
#pragma once

#include <cstddef>
#include <cstdint>

// Continues from `adler` (1 to start). 0 for NULL data with a length.
uint32_t dovrik_adler32(uint32_t adler, const void* data, size_t len);

struct dovrik_adler32_ctx_t {
  uint32_t a;  // sum of the bytes
  uint32_t b;  // sum of the sums
};

void dovrik_adler32_init(dovrik_adler32_ctx_t* ctx, uint32_t start);  // 1 to start
void dovrik_adler32_update(dovrik_adler32_ctx_t* ctx, const void* data, size_t len);
uint32_t dovrik_adler32_final(const dovrik_adler32_ctx_t* ctx);
