/*
 * Does signed integer arithmetic on records of 32-bit limbs with a fixed capacity. The exported
 * functions check pointers, signs and sizes, then hand the work to helpers that mostly treat
 * magnitudes and signs apart. Arithmetic results are built in local storage and stored last
 * through `assign`, which restores the form the header asks for; that is what lets a result be one
 * of the operands. Remainders and inverses rest on `divide`, while most powers to an odd modulus
 * use Montgomery arithmetic in 64-bit words.
 */
#include "crypto/pubkey/bignum.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "base/hex.h"
#include "crypto/pubkey/montgomery.h"

namespace {

using bn_t = dovrik_bn_t;
constexpr size_t max_limbs = dovrik_bn_max_limbs;

// Limbs at and above `used` may hold leftovers, since `dovrik_bn_init` does not clear them, so
// they have to read as 0 here.
uint32_t limb(const bn_t& a, size_t i) {
  return i < a.used ? a.limbs[i] : 0;
}

// `count` may exceed the capacity as long as the surplus high limbs are 0. Trimming keeps the
// highest limb nonzero, and a value trimmed to nothing loses its sign, so no negative zero is
// stored.
void assign(bn_t* r, const uint32_t* limbs, size_t count, bool neg) {
  while (count > 0 && limbs[count - 1] == 0) count--;
  memmove(r->limbs, limbs, 4 * count);
  r->used = count;
  r->neg = neg && count > 0;
}

int compare_magnitudes(const bn_t& a, const bn_t& b) {
  for (size_t i = std::max(a.used, b.used); i-- > 0;)
    if (limb(a, i) != limb(b, i)) return limb(a, i) < limb(b, i) ? -1 : 1;
  return 0;
}

// Equal signs add the magnitudes; different signs take the smaller from the larger, which cannot
// end in a borrow, and the result has the sign of the larger. For 3 + (-5) b leads, so 5 - 3 is
// stored with b's sign: -2.
int signed_sum(bn_t* r, const bn_t& a, const bn_t& b, bool b_neg) {
  const bool adding = bool(a.neg) == b_neg, a_leads = compare_magnitudes(a, b) >= 0;
  const bn_t &large = a_leads ? a : b, &small = a_leads ? b : a;
  if (adding && small.used > 0 && large.used == max_limbs) return DOVRIK_ERR_BN_OVERFLOW;
  uint32_t sum[max_limbs + 1];
  int64_t carry = 0;
  for (size_t i = 0; i <= large.used; i++, carry >>= 32) {
    // When subtracting, the arithmetic shift makes a borrow a carry of -1: for 2^32 - 1 the low
    // limb becomes ffffffff and the next one 1 - 1 = 0.
    carry += limb(large, i) + (adding ? 1 : -1) * int64_t(limb(small, i));
    sum[i] = uint32_t(carry);
  }
  assign(r, sum, large.used + 1, a_leads ? a.neg : b_neg);
  return 0;
}

// Writes a.used + b.used limbs.
void multiply(uint32_t* out, const bn_t& a, const bn_t& b) {
  // Only the lowest a.used limbs need clearing, because each pass of the outer loop writes the one
  // limb above them that the next pass reads.
  std::fill_n(out, a.used, 0);
  for (size_t j = 0; j < b.used; j++) {
    uint64_t carry = 0;
    for (size_t i = 0; i < a.used; i++, carry >>= 32)
      out[i + j] = uint32_t(carry += uint64_t(a.limbs[i]) * b.limbs[j] + out[i + j]);
    out[a.used + j] = uint32_t(carry);
  }
}

// Writes count + 1 limbs.
void shift_left(uint32_t* out, const uint32_t* in, size_t count, int bits) {
  uint64_t carry = 0;
  for (size_t i = 0; i < count; i++, carry >>= 32)
    out[i] = uint32_t(carry |= uint64_t(in[i]) << bits);
  out[count] = uint32_t(carry);
}

// One step of Knuth's algorithm D: takes the largest multiple of v[0..n) from u[0..n].
uint32_t next_quotient_limb(uint32_t* u, const uint32_t* v, size_t n) {
  const uint64_t top = uint64_t(u[n]) << 32 | u[n - 1];
  // The guess comes from the top limbs alone. Since u[1..n] is below v, the true digit fits 32
  // bits, so capping the guess loses nothing.
  uint64_t guess = std::min<uint64_t>(top / v[n - 1], UINT32_MAX), carry = 0;
  int64_t borrow = 0;
  for (size_t i = 0; i < n; i++, carry >>= 32, borrow >>= 32) {
    carry += guess * v[i];
    u[i] = uint32_t(borrow += int64_t(u[i]) - uint32_t(carry));
  }
  // The highest bit of v is set, so the guess is at most 2 too large.
  for (borrow += u[n] - int64_t(carry); borrow < 0; borrow += carry, guess--) {
    carry = 0;
    for (size_t i = 0; i < n; i++, carry >>= 32) u[i] = uint32_t(carry += uint64_t(u[i]) + v[i]);
  }
  u[n] = 0;
  return uint32_t(guess);
}

// Divides a magnitude; `q` and `rem` may be NULL.
void divide(bn_t* q, bn_t* rem, const uint32_t* a, size_t count, bool a_neg, const bn_t& b) {
  const size_t n = b.used, steps = count >= n ? count - n + 1 : 0;
  assert(n > 0 && count <= 2 * max_limbs && (!q || steps <= max_limbs));
  // Shifting both numbers until the divisor's top bit is set keeps the quotient and bounds the
  // error of each guess; a top limb of 1 shifts by 31. The remainder is shifted back below.
  const int shift = std::countl_zero(b.limbs[n - 1]);
  uint32_t u[2 * max_limbs + 1] = {}, v[max_limbs + 1], quotient[2 * max_limbs];
  shift_left(u, a, count, shift);
  shift_left(v, b.limbs, n, shift);
  for (size_t j = steps; j-- > 0;) quotient[j] = next_quotient_limb(u + j, v, n);
  for (size_t i = 0; i < n; i++) u[i] = uint32_t((uint64_t(u[i + 1]) << 32 | u[i]) >> shift);
  // `b` may be `q`: its sign is read for the argument before `assign` writes. The quotient is
  // negative when the signs differ and the remainder follows the dividend, so -7 / 5 gives -1 and
  // -2.
  if (q) assign(q, quotient, steps, a_neg != bool(b.neg));
  if (rem) assign(rem, u, n, a_neg);
}

// Of the magnitudes.
void multiply_mod(bn_t* r, const bn_t& a, const bn_t& b, const bn_t& m) {
  uint32_t product[2 * max_limbs];
  multiply(product, a, b);
  divide(nullptr, r, product, a.used + b.used, false, m);
}

int check_modulus(const bn_t& m) {
  return m.used == 0 ? DOVRIK_ERR_BN_DIV_ZERO : m.neg ? DOVRIK_ERR_BN_NEGATIVE : 0;
}

// Needs an odd m above 1, a base below m and an exponent above 0; both callers see to that. `r`
// may be an operand, as all are copied into words first.
void power_odd(bn_t* r, const bn_t& base, const bn_t& exp, const bn_t& m) {
  using ring_t = dovrik_montgomery_t<max_limbs / 2, false>;
  auto words = [](const bn_t& a) {
    ring_t::value_t value;
    dovrik_bn_to_words(&a, value.data(), value.size());
    return value;
  };
  const ring_t ring(words(m), (m.used + 1) / 2);
  ring_t::value_t x = words(base);
  ring.enter(x, x);
  ring.pow(x, x, words(exp), dovrik_bn_bit_len(&exp));
  ring.leave(x, x);
  dovrik_bn_from_words(r, x.data(), ring.limbs());
}

bool bit(const bn_t& a, size_t i) {
  return limb(a, i / 32) >> i % 32 & 1;
}

bool small_prime(uint32_t n) {
  for (uint64_t divisor = 2; divisor * divisor <= n; divisor++)
    if (n % divisor == 0) return false;
  return n > 1;
}

}  // namespace

void dovrik_bn_init(bn_t* r) {
  r->used = 0;
  r->neg = 0;
}
void dovrik_bn_zero(bn_t* r) {
  dovrik_bn_init(r);
}
void dovrik_bn_set_u32(bn_t* r, uint32_t v) {
  assign(r, &v, 1, false);
}
void dovrik_bn_copy(bn_t* r, const bn_t* a) {
  assign(r, a->limbs, a->used, a->neg);
}

void dovrik_bn_from_words(bn_t* r, const uint64_t* words, size_t count) {
  assert(2 * count <= max_limbs);
  for (size_t i = 0; i < 2 * count; i++) r->limbs[i] = uint32_t(words[i / 2] >> i % 2 * 32);
  assign(r, r->limbs, 2 * count, false);
}

void dovrik_bn_to_words(const bn_t* a, uint64_t* words, size_t count) {
  assert(a->used <= 2 * count);
  for (size_t i = 0; i < count; i++)
    words[i] = uint64_t(limb(*a, 2 * i + 1)) << 32 | limb(*a, 2 * i);
}

int dovrik_bn_from_bytes(bn_t* r, const uint8_t* data, size_t len) {
  if (!r || (!data && len > 0)) return -EINVAL;
  while (len > 0 && *data == 0) data++, len--;
  if (len > dovrik_bn_max_bytes) return DOVRIK_ERR_BN_OVERFLOW;
  uint32_t limbs[max_limbs] = {};
  for (size_t i = 0; i < len; i++) limbs[i / 4] |= uint32_t(data[len - 1 - i]) << i % 4 * 8;
  assign(r, limbs, (len + 3) / 4, false);
  return 0;
}

int dovrik_bn_to_bytes(const bn_t* a, uint8_t* out, size_t len) {
  if (!a || !out) return -EINVAL;
  if (a->neg) return DOVRIK_ERR_BN_NEGATIVE;
  if (dovrik_bn_byte_len(a) > len) return DOVRIK_ERR_BN_OVERFLOW;
  for (size_t i = 0; i < len; i++) out[len - 1 - i] = uint8_t(limb(*a, i / 4) >> i % 4 * 8);
  return 0;
}

int dovrik_bn_from_hex(bn_t* r, const char* text) {
  if (r) dovrik_bn_zero(r);
  if (!r || !text) return -EINVAL;
  const bool neg = *text == '-';
  std::string_view digits = text + neg;
  if (digits.starts_with("0x") || digits.starts_with("0X")) digits.remove_prefix(2);
  if (digits.empty() || digits.find_first_not_of("0123456789abcdefABCDEF") != digits.npos)
    return -EINVAL;
  while (digits.starts_with('0')) digits.remove_prefix(1);
  if (digits.size() > 8 * max_limbs) return DOVRIK_ERR_BN_OVERFLOW;
  uint32_t limbs[max_limbs] = {};
  for (size_t i = 0; i < digits.size(); i++)
    limbs[i / 8] |= uint32_t(dovrik_hex_digit(digits[digits.size() - 1 - i])) << i % 8 * 4;
  assign(r, limbs, max_limbs, neg);
  return 0;
}

int dovrik_bn_to_hex(const bn_t* a, char* buf, size_t size) {
  if (!a || !buf) return -EINVAL;
  // Counts 8 digits for the top limb even if it prints fewer: -100000000a has two limbs and asks
  // for 18 bytes, though it takes 12. The 2 is for "0" and its NUL.
  if (size < std::max<size_t>(2, 8 * a->used + 1 + a->neg)) return -ENOMEM;
  size_t i = a->used ? a->used - 1 : 0;
  size_t at = snprintf(buf, size, "%s%x", a->neg ? "-" : "", limb(*a, i));
  while (i-- > 0) at += snprintf(buf + at, size - at, "%08x", a->limbs[i]);
  return 0;
}

size_t dovrik_bn_bit_len(const bn_t* a) {
  return a && a->used ? 32 * a->used - std::countl_zero(a->limbs[a->used - 1]) : 0;
}
size_t dovrik_bn_byte_len(const bn_t* a) {
  return (dovrik_bn_bit_len(a) + 7) / 8;
}
int dovrik_bn_is_zero(const bn_t* a) {
  return a && a->used == 0;
}
int dovrik_bn_is_one(const bn_t* a) {
  return dovrik_bn_cmp_u32(a, 1) == 0;
}

int dovrik_bn_cmp(const bn_t* a, const bn_t* b) {
  if (!a || !b) return -EINVAL;
  return (a->neg ? -1 : 1) * (a->neg != b->neg ? 1 : compare_magnitudes(*a, *b));
}

int dovrik_bn_cmp_u32(const bn_t* a, uint32_t v) {
  if (!a) return -EINVAL;
  return a->neg ? -1 : a->used > 1 ? 1 : (limb(*a, 0) > v) - (limb(*a, 0) < v);
}

int dovrik_bn_add(bn_t* r, const bn_t* a, const bn_t* b) {
  return r && a && b ? signed_sum(r, *a, *b, b->neg) : -EINVAL;
}

int dovrik_bn_sub(bn_t* r, const bn_t* a, const bn_t* b) {
  return r && a && b ? signed_sum(r, *a, *b, !b->neg) : -EINVAL;
}

int dovrik_bn_mul(bn_t* r, const bn_t* a, const bn_t* b) {
  if (!r || !a || !b) return -EINVAL;
  // Looks at limb counts only, so a number of full size times 1 is refused although the product
  // would fit.
  if (a->used + b->used > max_limbs) return DOVRIK_ERR_BN_OVERFLOW;
  uint32_t product[max_limbs];
  multiply(product, *a, *b);
  assign(r, product, a->used + b->used, a->neg != b->neg);
  return 0;
}

int dovrik_bn_divmod(bn_t* q, bn_t* rem, const bn_t* a, const bn_t* b) {
  if (!a || !b) return -EINVAL;
  if (b->used == 0) return DOVRIK_ERR_BN_DIV_ZERO;
  if (!q && !rem) return 0;
  if (a->used == max_limbs && b->used > 1 && compare_magnitudes(*a, *b) >= 0)
    return DOVRIK_ERR_BN_OVERFLOW;
  divide(q, rem, a->limbs, a->used, a->neg, *b);
  return 0;
}

int dovrik_bn_mod(bn_t* r, const bn_t* a, const bn_t* m) {
  if (!r || !a || !m) return -EINVAL;
  if (const int rc = check_modulus(*m)) return rc;
  // `r` may be `m`, which is still needed after the division, so the remainder goes to a local
  // first. For -7 modulo 5 it is -2, and adding m gives 3.
  bn_t rest;
  divide(nullptr, &rest, a->limbs, a->used, a->neg, *m);
  if (rest.neg) return dovrik_bn_add(r, &rest, m);
  dovrik_bn_copy(r, &rest);
  return 0;
}

int dovrik_bn_modpow(bn_t* r, const bn_t* base, const bn_t* exp, const bn_t* m) {
  if (!r || !base || !exp || !m) return -EINVAL;
  if (base->neg || exp->neg) return DOVRIK_ERR_BN_NEGATIVE;
  bn_t reduced, x;
  if (const int rc = dovrik_bn_mod(&reduced, base, m)) return rc;
  dovrik_bn_set_u32(&x, !dovrik_bn_is_one(m));
  if (bit(*m, 0) && x.used > 0 && exp->used > 0) {
    power_odd(r, reduced, *exp, *m);
    return 0;
  }
  // Square and multiply from the highest bit: for the exponent 5, binary 101, x goes from 1 to b,
  // b^2 and b^5. Even moduli come here, and so do m = 1 and the exponent 0.
  for (size_t i = dovrik_bn_bit_len(exp); i-- > 0;) {
    multiply_mod(&x, x, x, *m);
    if (bit(*exp, i)) multiply_mod(&x, x, reduced, *m);
  }
  dovrik_bn_copy(r, &x);
  return 0;
}

int dovrik_bn_gcd(bn_t* r, const bn_t* a, const bn_t* b) {
  if (!r || !a || !b) return -EINVAL;
  bn_t x = *a, y = *b;
  // Euclid's steps on magnitudes: (12, 18) becomes (18, 12), (12, 6) and (6, 0). A smaller x is
  // merely swapped by the first step; two zeros give 0.
  for (; y.used > 0; std::swap(x, y)) divide(nullptr, &x, x.limbs, x.used, false, y);
  assign(r, x.limbs, x.used, false);
  return 0;
}

int dovrik_bn_modinv(bn_t* r, const bn_t* a, const bn_t* m) {
  if (!r || !a || !m) return -EINVAL;
  if (a->neg) return DOVRIK_ERR_BN_NEGATIVE;
  if (const int rc = check_modulus(*m)) return rc;
  bn_t x = *a, y = *m, x_factor, y_factor, step;  // x = x_factor * a modulo m, and so for y
  dovrik_bn_set_u32(&x_factor, 1);
  dovrik_bn_zero(&y_factor);
  // Euclid's algorithm with a factor carried along. For a = 3 and m = 7 the pairs (x, x_factor)
  // run (3, 1), (7, 0), (3, 1), (1, 5), and 3 * 5 = 15 is 1 modulo 7.
  for (; y.used > 0; std::swap(x, y), std::swap(x_factor, y_factor)) {
    divide(&step, &x, x.limbs, x.used, false, y);
    multiply_mod(&step, step, y_factor, *m);
    dovrik_bn_sub(&x_factor, &x_factor, &step);
    dovrik_bn_mod(&x_factor, &x_factor, m);
  }
  // The last x is the greatest common divisor, and an inverse exists only when it is 1. `r` is
  // first written here, as it may be `m`.
  return dovrik_bn_is_one(&x) ? dovrik_bn_mod(r, &x_factor, m) : DOVRIK_ERR_BN_NO_INVERSE;
}

int dovrik_bn_miller_rabin(const bn_t* n, int rounds, dovrik_bn_rand_fn rand, void* ctx) {
  if (!n || !rand || rounds < 1) return -EINVAL;
  if (n->neg) return DOVRIK_ERR_BN_NEGATIVE;
  if (n->used <= 1) return small_prime(limb(*n, 0));
  if (!bit(*n, 0)) return 0;
  uint8_t bytes[512];
  const size_t len = dovrik_bn_byte_len(n);
  if (len > sizeof bytes) return DOVRIK_ERR_BN_OVERFLOW;

  bn_t two, minus_one = *n, range, odd_part, x;
  dovrik_bn_set_u32(&two, 2);
  minus_one.limbs[0]--;
  dovrik_bn_sub(&range, &minus_one, &two);
  size_t twos = 0;
  for (odd_part = minus_one; !bit(odd_part, 0); twos++)
    dovrik_bn_divmod(&odd_part, nullptr, &odd_part, &two);
  while (rounds-- > 0) {
    if (rand(ctx, bytes, len) != 0) return -EIO;
    dovrik_bn_from_bytes(&x, bytes, len);
    // x modulo n - 3, plus 2, lies in 2 to n - 2, leaving out 1 and n - 1, which pass for every
    // odd n.
    dovrik_bn_mod(&x, &x, &range);
    dovrik_bn_add(&x, &x, &two);
    power_odd(&x, x, odd_part, *n);
    if (dovrik_bn_is_one(&x)) continue;
    // A prime n reaches 1 only through n - 1, so x has to be 1 at once or n - 1 within twos - 1
    // squarings; anything else proves n composite.
    for (size_t i = 1; i < twos && dovrik_bn_cmp(&x, &minus_one) != 0; i++)
      multiply_mod(&x, x, x, *n);
    if (dovrik_bn_cmp(&x, &minus_one) != 0) return 0;
  }
  return 1;
}
