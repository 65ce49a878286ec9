// base/random.h — random bytes and short random identifiers. Safe from any thread.
#pragma once

#include <cstddef>

// Fills `buf` with bytes from the kernel's random source, fit for keys and secrets. Returns 0; -1
// for a null buffer; -5 when the kernel has no randomness to give, and then `buf` must not be used.
int dovrik_random_strong(void* buf, size_t len);

// Writes `len` random lower-case hexadecimal digits and a NUL, to tell requests and files apart.
// Never fails, and is therefore not for secrets: without kernel randomness the digits are
// guessable.
void dovrik_random_id_hex(char* out, size_t len);
