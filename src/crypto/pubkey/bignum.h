// crypto/pubkey/bignum.h — signed integers of up to 8320 bits, as plain records.
//
// Operations return 0, -22 for a null pointer, or a code below. A result may be an operand, and
// stays as it was on failure. Nothing is allocated, and nothing here is constant-time.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_BN_OVERFLOW = -1040;  // of the capacity or of a buffer
inline constexpr int DOVRIK_ERR_BN_DIV_ZERO = -1041;
inline constexpr int DOVRIK_ERR_BN_NO_INVERSE = -1042;
inline constexpr int DOVRIK_ERR_BN_NEGATIVE = -1043;

inline constexpr size_t dovrik_bn_max_limbs = 260, dovrik_bn_max_bytes = 4 * dovrik_bn_max_limbs;

struct dovrik_bn_t {
  uint32_t limbs[dovrik_bn_max_limbs];  // the magnitude, lowest first
  uint64_t used;                        // 0 for zero; the highest limb in use is not 0
  int neg;                              // never set for zero
};

void dovrik_bn_init(dovrik_bn_t* r);
void dovrik_bn_zero(dovrik_bn_t* r);
void dovrik_bn_set_u32(dovrik_bn_t* r, uint32_t v);
void dovrik_bn_copy(dovrik_bn_t* r, const dovrik_bn_t* a);

// Unsigned and big-endian. `to_bytes` writes exactly `len` bytes.
int dovrik_bn_from_bytes(dovrik_bn_t* r, const uint8_t* data, size_t len);
int dovrik_bn_to_bytes(const dovrik_bn_t* a, uint8_t* out, size_t len);

// Reads an optional "-", an optional "0x" and digits; -22 for anything else. A failure leaves 0.
int dovrik_bn_from_hex(dovrik_bn_t* r, const char* text);
// Lower case. -12 unless `size` has room for 8 digits a limb, the sign and the NUL.
int dovrik_bn_to_hex(const dovrik_bn_t* a, char* buf, size_t size);

// From and to `count` limbs of 64 bits, as montgomery.h takes them. The magnitude must fit.
void dovrik_bn_from_words(dovrik_bn_t* r, const uint64_t* words, size_t count);
void dovrik_bn_to_words(const dovrik_bn_t* a, uint64_t* words, size_t count);

// All four give 0 for NULL.
size_t dovrik_bn_bit_len(const dovrik_bn_t* a);
size_t dovrik_bn_byte_len(const dovrik_bn_t* a);
int dovrik_bn_is_zero(const dovrik_bn_t* a);
int dovrik_bn_is_one(const dovrik_bn_t* a);

// -1, 0 or 1.
int dovrik_bn_cmp(const dovrik_bn_t* a, const dovrik_bn_t* b);
int dovrik_bn_cmp_u32(const dovrik_bn_t* a, uint32_t v);

// These overflow as soon as the result might need more limbs than there are.
int dovrik_bn_add(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* b);
int dovrik_bn_sub(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* b);
int dovrik_bn_mul(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* b);

// Rounds toward zero; `q` and `rem` may be NULL. A dividend of all 260 limbs overflows unless the
// divisor has one limb or is larger.
int dovrik_bn_divmod(dovrik_bn_t* q, dovrik_bn_t* rem, const dovrik_bn_t* a, const dovrik_bn_t* b);

// These take a positive modulus of any size and give a result in [0, m). `modpow` and `modinv` take
// no negative operands.
int dovrik_bn_mod(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* m);
int dovrik_bn_modpow(dovrik_bn_t* r, const dovrik_bn_t* base, const dovrik_bn_t* exp,
                     const dovrik_bn_t* m);
int dovrik_bn_modinv(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* m);

int dovrik_bn_gcd(dovrik_bn_t* r, const dovrik_bn_t* a, const dovrik_bn_t* b);

// Fills `buf` with random bytes and returns 0.
using dovrik_bn_rand_fn = int (*)(void* ctx, uint8_t* buf, size_t len);

// 1 for a probable prime, 0 for a composite, which passes each round with a chance of at most 1/4.
// -22 without a round, -5 when `rand` fails, overflow above 4096 bits.
int dovrik_bn_miller_rabin(const dovrik_bn_t* n, int rounds, dovrik_bn_rand_fn rand, void* ctx);
