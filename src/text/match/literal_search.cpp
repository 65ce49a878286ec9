// A few needles are found by two rare bytes of each, compared at sixteen places at once; only where
// both fit is the needle itself compared. Many needles form a trie, whose edges lie in one hash
// table, and a bit for the hash of each needle's first bytes keeps most places out of it.
#include "text/match/literal_search.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/byte_count.h"
#include "base/strutils.h"

namespace {

// Has to be a power of two: the probes are padded to one, and find has a loop for each size up to
// this.
constexpr size_t max_probes = 8;
constexpr int prefix_bits = 20;

using bytes_t = dovrik_bytes16_t;
using words_t = uint64_t __attribute__((vector_size(16)));
static_assert(std::endian::native == std::endian::little);

// Higher for bytes that prose and source code have less of.
size_t rarity(char byte) {
  // The index is the score: a space gets 0, "h" 19. For a byte that isn't listed find returns
  // npos, which min turns into the highest score, the list's length.
  constexpr std::string_view by_frequency = " etianrso_lcd\n\tupmfh*,gb)(.y/vw;k-E=T0ISARNCLO1x";
  return std::min(by_frequency.find(byte), by_frequency.size());
}

// Adding 1 keeps the key of node 0 and byte 0 apart from 0, which marks a free slot.
uint64_t edge_key(size_t node, char byte) {
  return (uint64_t{node} << 8 | uint8_t(byte)) + 1;
}

}  // namespace

dovrik_literal_search_t::dovrik_literal_search_t(std::vector<std::string> needles, bool icase)
    : icase_(icase) {
  size_t total = 0;
  for (std::string& needle : needles) {
    if (icase) std::transform(needle.begin(), needle.end(), needle.begin(), dovrik_ascii_lower);
    shortest_ = std::min(shortest_, needle.size());
    total += needle.size();
  }
  if (needles.size() <= max_probes) {
    // Longest first, so that longest_prefix can return the first needle that fits.
    std::sort(needles.begin(), needles.end(),
              [](const std::string& a, const std::string& b) { return a.size() > b.size(); });
    needles_ = std::move(needles);
    // probes_ stays empty here, which find would take for the trie; it therefore answers both
    // cases before it looks at probes_.
    if (shortest_ == 0 || needles_.empty()) return;
    for (const std::string& needle : needles_) {
      probes_.push_back(probe_of(needle));
      reach_ = std::max({reach_, probes_.back().offset[0], probes_.back().offset[1]});
    }
    // Pads with copies of the last probe, so 3 needles get 4 probes and 5 get 8. A copy only finds
    // the same places again.
    probes_.resize(std::bit_ceil(probes_.size()), probe_t(probes_.back()));
    return;
  }
  // Only bytes that every needle has may count in the hash: a shortest needle of 2 gives 0xFFFF.
  // The case for 4 and more avoids a shift by 32, which is undefined.
  prefix_mask_ = shortest_ >= 4 ? ~0u : (1u << 8 * shortest_) - 1;
  prefixes_.resize(size_t{1} << (prefix_bits - 6));
  // Each needle byte adds at most one edge, so some slots stay free, and slot_of needs one to end
  // its search for a missing key. 100 bytes ask for 127 slots and get 128, a power of two as its
  // mask requires.
  edges_.resize(std::bit_ceil(total + total / 4 + 2));
  for (const std::string& needle : needles) {
    const uint32_t hash = prefix_hash(needle.data(), needle.size());
    prefixes_[hash / 64] |= uint64_t{1} << hash % 64;
    add_to_trie(needle);
  }
}

dovrik_literal_search_t::probe_t dovrik_literal_search_t::probe_of(
    const std::string& needle) const {
  probe_t probe = {};
  for (size_t i = 1; i < needle.size(); i++)
    if (rarity(needle[i]) > rarity(needle[probe.offset[0]])) probe.offset[0] = i;
  // The second probe starts at another byte than the first, if there is one. For "the", the first
  // is "h" at 1 and the second stays "t" at 0, as "e" is more common.
  probe.offset[1] = probe.offset[0] ? 0 : needle.size() - 1;
  for (size_t i = 0; i < needle.size(); i++)
    if (i != probe.offset[0] && rarity(needle[i]) > rarity(needle[probe.offset[1]]))
      probe.offset[1] = i;
  for (const int i : {0, 1}) {
    probe.byte[i] = needle[probe.offset[i]];
    // Needles are already in small letters, so setting 0x20 in the text's byte makes "K" (0x4B)
    // equal to "k" (0x6B). Other bytes must be equal as they are.
    probe.mask[i] = icase_ && probe.byte[i] >= 'a' && probe.byte[i] <= 'z' ? 0x20 : 0;
  }
  return probe;
}

uint32_t dovrik_literal_search_t::prefix_hash(const char* at, size_t available) const {
  uint32_t bytes = 0;
  available >= 4 ? memcpy(&bytes, at, 4) : memcpy(&bytes, at, available);
  // Setting 0x20 everywhere also merges some bytes that aren't letters. That costs a needless
  // comparison but no match, since needles and text are hashed alike and longest_prefix decides.
  return ((bytes | (icase_ ? 0x20202020 : 0)) & prefix_mask_) * 0x9E3779B1u >> (32 - prefix_bits);
}

// Where the edge is, or else belongs. The node that an edge leads to is its slot plus 1.
size_t dovrik_literal_search_t::slot_of(uint64_t key) const {
  for (size_t at = key * 0x9E3779B97F4A7C15u >> 32;; at++) {
    const size_t slot = at & (edges_.size() - 1);
    if (edges_[slot].key == key || edges_[slot].key == 0) return slot;
  }
}

void dovrik_literal_search_t::add_to_trie(const std::string& needle) {
  size_t node = 0;
  for (const char byte : needle) {
    const uint64_t key = edge_key(node, byte);
    // Needles that begin alike find the same slots and so share edges. Node 0 is the root, which
    // is why nodes are slots plus 1.
    node = slot_of(key) + 1;
    edges_[node - 1].key = key;
  }
  if (node) edges_[node - 1].ends_needle = 1;
}

size_t dovrik_literal_search_t::longest_prefix(std::string_view text) const {
  const auto folded = [](char small, char any) { return small == dovrik_ascii_lower(any); };
  for (const std::string& needle : needles_)
    if (icase_ ? needle.size() <= text.size() &&
                     std::equal(needle.begin(), needle.end(), text.begin(), folded)
               : text.starts_with(needle))
      return needle.size();
  size_t longest = shortest_ == 0 ? 0 : none;
  for (size_t i = 0, node = 0; i < text.size() && !edges_.empty(); i++) {
    node = slot_of(edge_key(node, icase_ ? dovrik_ascii_lower(text[i]) : text[i])) + 1;
    if (!edges_[node - 1].key) break;
    // Goes on after a hit, as a longer needle may follow: with "ab" and "abcd" in the trie, "abcx"
    // gives 2.
    if (edges_[node - 1].ends_needle) longest = i + 1;
  }
  return longest;
}

template <size_t count>
size_t dovrik_literal_search_t::find_by_probes(std::string_view text, size_t from) const {
  struct {
    const char* text;
    bytes_t byte, mask;
  } wide[2 * count];
  size_t at = from;
  // Keeps the loads inside the text, even at the farthest probe offset, and the subtraction for
  // `last` from wrapping. Shorter texts go to the loop at the end.
  if (text.size() - from >= reach_ + 16) {
    for (size_t i = 0; i < 2 * count; i++) {
      const probe_t& probe = probes_[i / 2];
      wide[i] = {text.data() + probe.offset[i % 2], bytes_t{} + probe.byte[i % 2],
                 bytes_t{} + probe.mask[i % 2]};
    }
    const auto fits = [&](size_t i) {
      return words_t((dovrik_bytes16_load(wide[i].text + at) | wide[i].mask) == wide[i].byte);
    };
    for (const size_t last = text.size() - reach_ - 16; at <= last; at += 16) {
      words_t hits = {};
#pragma GCC unroll 8
      for (size_t i = 0; i < count; i++) hits |= fits(2 * i) & fits(2 * i + 1);
      if (__builtin_expect(!(hits[0] | hits[1]), 1)) continue;
      for (const int half : {0, 1})
        for (uint64_t bits = hits[half] & 0x0101010101010101; bits; bits &= bits - 1) {
          // One bit is left per byte, so bit 24 of the second half means place at + 8 + 3. Lowest
          // bits come first, and with them the leftmost place, given little-endian order.
          const size_t place = at + 8 * half + std::countr_zero(bits) / 8;
          if (longest_prefix(text.substr(place)) != none) return place;
        }
    }
  }
  for (; at + shortest_ <= text.size(); at++)
    for (size_t i = 0; i < count; i++) {
      const probe_t& probe = probes_[i];
      const size_t place = at + probe.offset[0];
      // The bound is set by the shortest needle, so the probe of a longer one can lie behind the
      // text.
      if (place < text.size() && (uint8_t(text[place]) | probe.mask[0]) == probe.byte[0] &&
          longest_prefix(text.substr(at)) != none)
        return at;
    }
  return none;
}

size_t dovrik_literal_search_t::find_by_prefixes(std::string_view text, size_t from) const {
  for (size_t at = from; at + shortest_ <= text.size(); at++) {
    const uint32_t hash = prefix_hash(text.data() + at, text.size() - at);
    if (prefixes_[hash / 64] >> hash % 64 & 1 && longest_prefix(text.substr(at)) != none) return at;
  }
  return none;
}

size_t dovrik_literal_search_t::find(std::string_view text, size_t from) const {
  if (from > text.size() || shortest_ == none) return none;
  if (shortest_ == 0) return from;
  switch (probes_.size()) {
    case 0:
      return find_by_prefixes(text, from);
    case 1:
      // A letter that ignores case stands for two bytes, which text.find can't look for at once.
      return shortest_ == 1 && !probes_[0].mask[0] ? text.find(needles_[0][0], from)
                                                   : find_by_probes<1>(text, from);
    case 2:
      return find_by_probes<2>(text, from);
    case 4:
      return find_by_probes<4>(text, from);
    default:
      return find_by_probes<max_probes>(text, from);
  }
}
