// base/crc.h — CRC-16, CRC-32, CRC-32C and CRC-64, in one call or in pieces.
//
// CRC-32, CRC-32C and xz's CRC-64 use the processor's instructions where it has them. The one-shot
// functions return their register unchanged for NULL data.
#pragma once

#include <cstddef>
#include <cstdint>

uint16_t dovrik_crc16_ibm(uint16_t crc, const void* data, size_t len);  // CRC-16/ARC, start with 0
uint16_t dovrik_crc16_x25(uint16_t crc, const void* data, size_t len);  // start with 0xFFFF
uint64_t dovrik_crc64(uint64_t reg, const void* data, size_t len);      // ECMA-182, start with 0

// Start with 0xFFFFFFFF; to go on, pass the complement of the previous result.
uint32_t dovrik_crc32(uint32_t reg, const void* data, size_t len);   // zlib, gzip, PNG
uint32_t dovrik_crc32c(uint32_t reg, const void* data, size_t len);  // Castagnoli

// Start with 0; to go on, pass the previous result.
uint32_t dovrik_crc32_bzip2(uint32_t crc, const void* data, size_t len);  // highest bit first
uint64_t dovrik_crc64_xz(uint64_t crc, const void* data, size_t len);     // lowest bit first

// Streaming forms. init takes the polynomial in normal form, the first register and what the result
// is xored with:
//   CRC-16/ARC 0x8005, 0, 0                 CRC-32  0x04C11DB7, 0xFFFFFFFF, 0xFFFFFFFF
//   CRC-16/X-25 0x1021, 0xFFFF, 0xFFFF      CRC-32C 0x1EDC6F41, 0xFFFFFFFF, 0xFFFFFFFF
//   CRC-64/ECMA-182 0x42F0E1EBA9EA3693, 0, 0
// Other 16- and 32-bit polynomials are not supported: update leaves the register alone. A NULL
// context is ignored and yields 0.
struct dovrik_crc16_ctx_t {
  uint16_t reg;
  uint16_t poly;  // bit-reversed
  uint16_t xorout;
};
struct dovrik_crc32_ctx_t {
  uint32_t reg;
  uint32_t poly;  // bit-reversed
  uint32_t xorout;
};
struct dovrik_crc64_ctx_t {
  uint64_t reg;
  uint64_t poly;
  uint64_t xorout;
};

void dovrik_crc16_init(dovrik_crc16_ctx_t* ctx, uint16_t poly, uint16_t init, uint16_t xorout);
void dovrik_crc16_update(dovrik_crc16_ctx_t* ctx, const void* data, size_t len);
uint16_t dovrik_crc16_final(const dovrik_crc16_ctx_t* ctx);

void dovrik_crc32_init(dovrik_crc32_ctx_t* ctx, uint32_t poly, uint32_t init, uint32_t xorout);
void dovrik_crc32_update(dovrik_crc32_ctx_t* ctx, const void* data, size_t len);
uint32_t dovrik_crc32_final(const dovrik_crc32_ctx_t* ctx);

void dovrik_crc64_init(dovrik_crc64_ctx_t* ctx, uint64_t poly, uint64_t init, uint64_t xorout);
void dovrik_crc64_update(dovrik_crc64_ctx_t* ctx, const void* data, size_t len);
uint64_t dovrik_crc64_final(const dovrik_crc64_ctx_t* ctx);
