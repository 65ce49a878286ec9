// crypto/cipher/aes_engine.h — the loops over whole blocks beneath aes.h, once for each kind of
// processor. Private to the AES modules.
#pragma once

#include "crypto/cipher/aes.h"

struct dovrik_aes_engine_t {
  // `start` is the IV or the first counter block; it is read before `out` is written.
  using mode_fn = void (*)(const dovrik_aes_ctx_t& ctx, const uint8_t start[16], const uint8_t* in,
                           uint8_t* out, size_t blocks);
  mode_fn cbc_encrypt, cbc_decrypt, ctr;
  // For the key schedule: SubBytes and InvMixColumns of one little-endian column.
  uint32_t (*substitute)(uint32_t column), (*unmix)(uint32_t column);
};

extern const dovrik_aes_engine_t dovrik_aes_portable_engine;

// NULL where the processor lacks the AES instructions.
const dovrik_aes_engine_t* dovrik_aes_x86_engine();

// Fills the key schedules of a context whose `rounds` and `encrypt` are set.
void dovrik_aes_expand_key(const dovrik_aes_engine_t& engine, dovrik_aes_ctx_t* ctx,
                           const uint8_t* key);
