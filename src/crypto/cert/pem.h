// crypto/cert/pem.h — bytes as base64 between a BEGIN and an END line (RFC 7468).
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/arena.h"

inline constexpr int DOVRIK_ERR_PEM_NO_BLOCK = -1087;  // no BEGIN line, or no END line
inline constexpr int DOVRIK_ERR_PEM_ARMOR = -1088;     // a label is empty or not closed
inline constexpr int DOVRIK_ERR_PEM_LABEL = -1089;     // the two labels differ
inline constexpr int DOVRIK_ERR_PEM_BASE64 = -1090;

// Decodes the first block of `text` into the arena; what stands around it is ignored. `out_len` and
// `out_label` may be NULL. Returns 0, -22 for a null argument, -12, or a code above, and then *out
// is NULL and *out_len SIZE_MAX.
int dovrik_pem_decode(const char* text, dovrik_arena_t* arena, uint8_t** out, size_t* out_len,
                      char** out_label);

// A block with lines of 64 characters, in the arena. NULL for a null argument or without memory.
char* dovrik_pem_encode(const char* label, const void* data, size_t len, dovrik_arena_t* arena);
