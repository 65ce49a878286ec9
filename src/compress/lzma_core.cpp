// LZMA is LZ77 whose every bit is range-coded with an adaptive probability of its own.
//
// Bits that decide what comes next are branches. Bits that only make up a number cannot be
// predicted, so they are decoded with masks, and both probabilities that the next bit might need
// are loaded before this one is known. The input is padded, so no bit asks whether there is any
// left.
#include "compress/lzma_core.h"

#include <algorithm>
#include <cstring>

#include "base/byte_order.h"
#include "compress/match_copy.h"

#define ALWAYS_INLINE [[gnu::always_inline]] inline

namespace {

using decoder_t = dovrik_compress_lzma_decoder_t;

constexpr size_t piece_size = 256 << 10;
constexpr uint32_t first_state_after_match = 7;
constexpr uint32_t end_marker_distance = 0xFFFFFFFF;

struct range_decoder_t {
  const uint8_t* input;
  uint32_t range, code;

  ALWAYS_INLINE void normalize() {
    if (range >= 1u << 24) return;
    range <<= 8;
    code = code << 8 | *input++;
  }

  ALWAYS_INLINE bool decision(uint16_t& model) {
    normalize();
    const uint32_t p = model, bound = (range >> 11) * p;
    if (code < bound) {
      range = bound;
      model = static_cast<uint16_t>(p + ((2048 - p) >> 5));
      return false;
    }
    range -= bound, code -= bound;
    model = static_cast<uint16_t>(p - (p >> 5));
    return true;
  }

  // All ones for a 1. `p` is the value of `model`.
  ALWAYS_INLINE uint32_t mask(uint16_t& model, uint32_t p) {
    normalize();
    const uint32_t bound = (range >> 11) * p;
    const auto zero = static_cast<uint32_t>((uint64_t{code} - bound) >> 32);
    range = (range - bound) + ((2 * bound - range) & zero);
    code -= bound & ~zero;
    model = static_cast<uint16_t>(p - (static_cast<int32_t>(p - (zero & (2048 - 31))) >> 5));
    return ~zero;
  }

  // A number, highest bit first, each bit modelled by those before it.
  template <int bits>
  ALWAYS_INLINE uint32_t tree(uint16_t* models) {
    uint32_t node = 1, p = models[1];
#pragma GCC unroll 8
    for (int i = 1; i < bits; i++) {
      const uint32_t left = models[2 * node], right = models[2 * node + 1];
      const uint32_t one = mask(models[node], p);
      node = 2 * node - one;
      p = left ^ ((left ^ right) & one);
    }
    return 2 * node - mask(models[node], p) - (1u << bits);
  }

  // The same, lowest bit first.
  ALWAYS_INLINE uint32_t reverse_tree(uint16_t* models, uint32_t bits) {
    uint32_t value = 0;
#pragma GCC unroll 4
    for (uint32_t i = 0, node = 1; i < bits; i++) {
      const uint32_t one = mask(models[node], models[node]);
      node = 2 * node - one;
      value |= one & 1u << i;
    }
    return value;
  }

  ALWAYS_INLINE uint32_t unmodelled(uint32_t bits) {
    uint32_t value = 0;
    do {
      normalize();
      range >>= 1;
      const uint32_t one = code >= range;
      code = std::min(code, code - range);
      value = 2 * value + one;
    } while (--bits);
    return value;
  }

  // After a match, the byte that would have continued it chooses the models until a bit differs.
  ALWAYS_INLINE uint32_t literal_unlike(uint16_t* models, uint32_t byte) {
    uint32_t node = 1, alike = 0x100;
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) {
      byte <<= 1;
      const uint32_t expected = byte & alike;
      uint16_t& model = models[alike + expected + node];
      const uint32_t one = mask(model, model);
      node = 2 * node - one;
      alike &= ~(expected ^ one);
    }
    return node & 0xFF;
  }

  // Less the shortest, which is 2.
  ALWAYS_INLINE uint32_t length(decoder_t::length_model_t& model, uint32_t phase) {
    if (!decision(model.choice)) return tree<3>(model.low[phase]);
    if (!decision(model.choice2)) return 8 + tree<3>(model.middle[phase]);
    return 16 + tree<8>(model.high);
  }

  // Less one.
  ALWAYS_INLINE uint32_t distance(decoder_t& d, uint32_t length) {
    const uint32_t slot = tree<6>(d.models.slots[std::min(length, 3u)]);
    if (slot < 4) return slot;
    const uint32_t bits = slot / 2 - 1, base = (2 | (slot & 1)) << bits;
    if (slot < 14) return base + reverse_tree(d.models.near_bits + base - slot, bits);
    const uint32_t high = unmodelled(bits - 4) << 4;
    return base + high + reverse_tree(d.models.align_bits, 4);
  }

  // Moves the chosen one of the latest distances to the front; it is not the first.
  ALWAYS_INLINE void older_rep(decoder_t& d, uint32_t state) {
    uint32_t* const reps = d.reps;
    uint32_t chosen = reps[1];
    if (decision(d.models.is_not_rep1[state])) {
      chosen = reps[2];
      if (decision(d.models.is_not_rep2[state])) std::swap(chosen, reps[3]);
      reps[2] = reps[1];
    }
    reps[1] = reps[0];
    reps[0] = chosen;
  }
};

ALWAYS_INLINE size_t back_from(const decoder_t& d, size_t at, size_t distance) {
  return at - distance + (distance > at ? d.window_size : 0);
}

// Copies a match of which the source may wrap around the window's end.
void copy_carefully(decoder_t& d, size_t at, size_t len) {
  const size_t distance = size_t{d.reps[0]} + 1;
  if (distance > at) {
    const size_t n = std::min(len, distance - at);
    memmove(d.window + at, d.window + back_from(d, at, distance), n);
    at += n, len -= n;
  }
  if (len) dovrik_match_copy_exact(d.window + at, distance, len);
}

}  // namespace

bool decoder_t::set_dictionary(dovrik_arena_t* arena, uint32_t size) {
  // A multiple of 16 keeps the position's low bits right; the surplus is what a copy may spoil.
  const size_t needed = (std::max<size_t>(size, piece_size) + 2 * dovrik_match_slack) / 16 * 16;
  if (needed > window_size) {
    // A stream of ever larger dictionaries must not leave all of them behind.
    const size_t chosen = window ? dovrik_compress_lzma_max_dict + 2 * dovrik_match_slack : needed;
    void* memory = dovrik_arena_push(arena, chosen + dovrik_match_slack);
    if (!memory) return false;
    window = static_cast<uint8_t*>(memory), window_size = chosen;
  }
  props.dict_size = size;
  position = 0, wrapped = false;
  return true;
}

void decoder_t::reset_models() {
  const size_t unused = (16 - (1u << (props.lc + props.lp))) * sizeof models.literals[0];
  std::fill_n(reinterpret_cast<uint16_t*>(&models), (sizeof models - unused) / 2, 1024);
  std::fill_n(reps, 4, 0);
  state = pending = 0;
  end_marker = false;
}

void decoder_t::start(const uint8_t* data) {
  range = 0xFFFFFFFF;
  code = dovrik_load_be32(data + 1);
  input = data + 5;
}

uint8_t* decoder_t::make_room(uint64_t* len) {
  if (position == window_size) position = 0, wrapped = true;
  *len = std::min<uint64_t>({*len, piece_size, window_size - position});
  return window + position;
}

int decoder_t::run(const uint8_t* input_end, size_t len) {
  assert(position + len <= window_size);
  range_decoder_t rc{input, range, code};
  uint8_t* const out = window;
  const size_t stop = position + len;
  const uint32_t phase_mask = (1u << props.pb) - 1, lc = props.lc;
  const uint32_t literal_mask = (0x100u << props.lp) - (0x100u >> lc);
  size_t at = position;
  uint32_t now = state;

  const auto copy = [&](size_t wanted) {
    const size_t n = std::min(wanted, stop - at);
    copy_carefully(*this, at, n);
    at += n;
    pending = static_cast<uint32_t>(wanted - n);
  };
  if (pending) copy(pending);

  while (at < stop && rc.input <= input_end) {
    const uint32_t phase = at & phase_mask;
    if (!rc.decision(models.is_match[now][phase])) {
      const uint32_t before = at ? out[at - 1] : wrapped ? out[window_size - 1] : 0;
      uint16_t* const literal = models.literals[((at << 8 | before) & literal_mask) << lc >> 8];
      if (now < first_state_after_match) {
        out[at] = static_cast<uint8_t>(rc.tree<8>(literal));
        now -= std::min(now, 3u);
      } else {
        out[at] = static_cast<uint8_t>(
            rc.literal_unlike(literal, out[back_from(*this, at, size_t{reps[0]} + 1)]));
        now -= now < 10 ? 3 : 6;
      }
      at++;
      continue;
    }
    const bool after_literal = now < first_state_after_match;
    size_t length = 1;
    if (!rc.decision(models.is_rep[now])) {
      const uint32_t coded = rc.length(models.match_length, phase);
      reps[3] = reps[2], reps[2] = reps[1], reps[1] = reps[0];
      reps[0] = rc.distance(*this, coded);
      length = coded + 2;
      now = after_literal ? 7 : 10;
    } else {
      const bool older = rc.decision(models.is_not_rep0[now]);
      if (older) rc.older_rep(*this, now);
      if (older || rc.decision(models.is_long_rep0[now][phase]))
        length = rc.length(models.rep_length, phase) + 2;
      now = !after_literal ? 11 : length > 1 ? 8 : 9;
    }
    const size_t back = reps[0];
    if (back >= props.dict_size || (back >= at && !wrapped)) [[unlikely]] {
      end_marker = back == end_marker_distance;
      if (end_marker) break;
      input = rc.input;
      return DOVRIK_ERR_LZMA_DISTANCE;
    }
    if (back < at && length <= stop - at) [[likely]] {
      dovrik_match_copy(out + at, back + 1, length);
      at += length;
    } else {
      copy(length);
    }
  }
  rc.normalize();
  input = rc.input, range = rc.range, code = rc.code;
  position = at, state = now;
  return 0;
}
