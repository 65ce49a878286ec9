// Four lanes each take every fourth word of the data; at the end they are folded into one, and the
// bytes that fill no whole stripe are mixed in. The two widths differ only in that last step.
#include "compress/xxhash.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/byte_order.h"

namespace {

template <class Word>
constexpr std::array<Word, 5> primes = {2654435761, 2246822519, 3266489917, 668265263, 374761393};
// The values above fit 32 bits; the 64-bit width needs five of its own, in the same places, so
// that `mixed` and `folded` can index either table.
template <>
constexpr std::array<uint64_t, 5> primes<uint64_t> = {0x9E3779B185EBCA87, 0xC2B2AE3D27D4EB4F,
                                                      0x165667B19E3779F9, 0x85EBCA77C2B2AE63,
                                                      0x27D4EB2F165667C5};

// One round of a lane. The unsigned arithmetic wraps at the word's width, and the result depends
// on that.
template <class Word>
Word mixed(Word lane, Word word) {
  return std::rotl(lane + word * primes<Word>[1], sizeof(Word) == 4 ? 13 : 31) * primes<Word>[0];
}

template <class Word>
Word folded(const Word* lanes) {
  return std::rotl(lanes[0], 1) + std::rotl(lanes[1], 7) + std::rotl(lanes[2], 12) +
         std::rotl(lanes[3], 18);
}

}  // namespace

template <class Word>
dovrik_xxhash_t<Word>::dovrik_xxhash_t()
    : lanes_{primes<Word>[0] + primes<Word>[1], primes<Word>[1], 0, 0 - primes<Word>[0]} {}

// What waits in tail_ is counted by total_ % stripe alone. With 32-bit words a stripe is 16 bytes:
// after 10 bytes, adding 30 puts 6 into the tail, takes that stripe, then one more straight from
// `data`, and keeps 8.
template <class Word>
void dovrik_xxhash_t<Word>::add(const uint8_t* data, size_t len) {
  const size_t held = total_ % stripe;
  total_ += len;
  if (held) {
    const size_t n = std::min(len, stripe - held);
    std::copy_n(data, n, tail_ + held);
    if (held + n < stripe) return;
    add_stripes(tail_, 1);
    data += n, len -= n;
  }
  add_stripes(data, len / stripe);
  // Older bytes may remain behind the new ones; value() reads only the first total_ % stripe.
  std::copy_n(data + len / stripe * stripe, len % stripe, tail_);
}

template <class Word>
void dovrik_xxhash_t<Word>::add_stripes(const uint8_t* data, size_t count) {
  Word a = lanes_[0], b = lanes_[1], c = lanes_[2], d = lanes_[3];
  const auto take = [&](Word& lane) {
    lane = mixed<Word>(lane, sizeof(Word) == 4 ? dovrik_load_le32(data) : dovrik_load_le64(data));
    data += sizeof(Word);
    asm("" : "+r"(lane));  // as one vector, the four lanes are slower
  };
  for (; count > 0; count--) take(a), take(b), take(c), take(d);
  lanes_[0] = a, lanes_[1] = b, lanes_[2] = c, lanes_[3] = d;
}

// Changes no member, so more data can be added afterwards and value() asked again.
template <>
uint32_t dovrik_xxh32_t::value() const {
  const auto [p1, p2, p3, p4, p5] = primes<uint32_t>;
  // Below one stripe the lanes still hold their starting values, so p5 takes their place. The
  // length counts modulo 2^32.
  uint32_t h = (total_ < stripe ? p5 : folded(lanes_)) + static_cast<uint32_t>(total_);
  const uint8_t *at = tail_, *const end = tail_ + total_ % stripe;
  for (; end - at >= 4; at += 4) h = std::rotl(h + dovrik_load_le32(at) * p3, 17) * p4;
  for (; at < end; at++) h = std::rotl(h + *at * p5, 11) * p1;
  h = (h ^ h >> 15) * p2;
  h = (h ^ h >> 13) * p3;
  return h ^ h >> 16;
}

template <>
uint64_t dovrik_xxh64_t::value() const {
  const auto [p1, p2, p3, p4, p5] = primes<uint64_t>;
  uint64_t h = folded(lanes_);
  for (const uint64_t lane : lanes_) h = (h ^ mixed<uint64_t>(0, lane)) * p1 + p4;
  h = (total_ < stripe ? p5 : h) + total_;
  // A tail of 15 bytes goes in as one word of 8, one of 4 and three single bytes.
  const uint8_t *at = tail_, *const end = tail_ + total_ % stripe;
  for (; end - at >= 8; at += 8)
    h = std::rotl(h ^ mixed<uint64_t>(0, dovrik_load_le64(at)), 27) * p1 + p4;
  for (; end - at >= 4; at += 4) h = std::rotl(h ^ dovrik_load_le32(at) * p1, 23) * p2 + p3;
  for (; at < end; at++) h = std::rotl(h ^ *at * p5, 11) * p1;
  h = (h ^ h >> 33) * p2;
  h = (h ^ h >> 29) * p3;
  return h ^ h >> 32;
}

// The template's bodies stand only in this file, so both widths must be instantiated here for
// others to link.
template class dovrik_xxhash_t<uint32_t>;
template class dovrik_xxhash_t<uint64_t>;
