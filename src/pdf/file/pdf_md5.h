// pdf/file/pdf_md5.h — the MD5 digest (RFC 1321), from which older encrypted files derive their
// keys. It is broken: use it for nothing else.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_md5_ctx_t {
  uint32_t state[4];
  uint64_t count;  // of bits
  uint8_t buffer[64];
};

void dovrik_md5_init(dovrik_md5_ctx_t* ctx);
void dovrik_md5_update(dovrik_md5_ctx_t* ctx, const void* data, size_t len);
void dovrik_md5_final(dovrik_md5_ctx_t* ctx, uint8_t out[16]);
void dovrik_md5_transform(dovrik_md5_ctx_t* ctx, const uint8_t block[64]);
