// Rotations sort like suffixes once the block is turned to its smallest rotation, and suffixes are
// sorted by induction (Nong, Zhang and Chan, 2009).
//
// A suffix "falls" when it is greater than the one after it, else it "rises"; a rising suffix after
// a falling one is a "valley". Given the valleys in order, one pass from the left puts all falling
// suffixes in place and one from the right all rising ones. The same two passes, begun with the
// valleys in any order, sort the stretches from one valley to the next; numbering those gives a
// text of at most half the length, whose suffixes are sorted in the same way.
#include "compress/block_sort.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <numeric>

namespace {

// Set in an entry whose predecessor in the text rises.
constexpr int32_t after_rise = INT32_MIN;

template <class T>
struct suffix_sorter_t {
  const T* text;
  int32_t len;
  int32_t alphabet;
  int32_t* order;
  int32_t* scratch;

  int32_t* starts = scratch;  // of each symbol's bucket in `order`, and the end of the last
  int32_t* heads = starts + alphabet + 1;
  int32_t* valleys = heads + alphabet;  // from the end of the text to its start
  int32_t count = 0;                    // of valleys

  void find_buckets_and_valleys() {
    std::fill_n(starts, alphabet + 1, 0);
    starts[text[len - 1] + 1]++;
    int32_t found = 0, next_rises = 0;
    for (int32_t i = len - 2; i >= 0; i--) {
      const int32_t rises = text[i] < text[i + 1] + next_rises;
      starts[text[i] + 1]++;
      valleys[found] = i + 1;
      found += next_rises & ~rises;
      next_rises = rises;
    }
    count = found;
    std::partial_sum(starts, starts + alphabet + 1, starts);
  }

  // With `only_valleys` these end up in order at the end of `order`, and the rest is rubbish.
  template <bool only_valleys>
  void induce() const {
    const T* const t = text;
    int32_t *const sa = order, *const head = heads;
    const int32_t n = len;
    const auto put_falling = [&](int32_t at) {
      const T symbol = t[at];
      sa[head[symbol]++] = at | (-int32_t{t[at - (at > 0)] < symbol} & after_rise);
    };
    std::copy_n(starts, alphabet, head);
    put_falling(n - 1);
    for (int32_t i = 0; i < n; i++) {
      const int32_t entry = sa[i];
      if (entry <= 0) continue;
      if (only_valleys) sa[i] = 0;
      put_falling(entry - 1);
    }
    std::copy_n(starts + 1, alphabet, head);
    for (int32_t i = n - 1, top = n; i >= 0; i--) {
      const int32_t entry = sa[i];
      if (entry >= 0) {
        if (only_valleys) sa[top - 1] = entry, top -= entry > 0;
        continue;
      }
      const int32_t at = (entry & ~after_rise) - 1;
      const T symbol = t[at];
      if (!only_valleys) sa[i] = at + 1;
      sa[--head[symbol]] = at | (-int32_t{(at > 0) & (t[at - (at > 0)] <= symbol)} & after_rise);
    }
  }

  // Gives equal stretches one number, in order[valley / 2], and returns how many numbers there are.
  int32_t number_stretches() const {
    int32_t* const sa = order;
    sa[valleys[0] / 2] = 0;  // the last stretch is like no other
    for (int32_t i = 1; i < count; i++) sa[valleys[i] / 2] = valleys[i - 1] - valleys[i] + 1;
    int32_t number = -1, before = 0, before_len = -1;
    for (const int32_t *next = sa + len - count, *end = sa + len; next < end; next++) {
      const int32_t at = *next, stretch = sa[at / 2];
      number += stretch != before_len || memcmp(text + at, text + before, stretch * sizeof(T));
      sa[at / 2] = number;
      before = at, before_len = stretch;
    }
    return number + 1;
  }

  // Leaves them at the start of `order`.
  void sort_valleys() {
    std::fill_n(order, len, 0);
    std::copy_n(starts + 1, alphabet, heads);
    for (int32_t i = 0, n = count; i < n; i++) order[--heads[text[valleys[i]]]] = valleys[i];
    induce<true>();
    const int32_t numbers = number_stretches(), n = count;
    int32_t* const tail = order + len - n;
    if (numbers == n) {
      std::copy_n(tail, n, order);
      return;
    }
    for (int32_t i = 0; i < n; i++) tail[n - 1 - i] = order[valleys[i] / 2];
    suffix_sorter_t<int32_t>{tail, n, numbers, order, valleys + n}.run();
    for (int32_t i = 0; i < n; i++) order[i] = valleys[n - 1 - order[i]];
  }

  void run() {
    find_buckets_and_valleys();
    if (count > 0) sort_valleys();
    std::fill(order + count, order + len, 0);
    std::copy_n(starts + 1, alphabet, heads);
    for (int32_t i = count - 1; i >= 0; i--) {
      const int32_t at = order[i];
      order[i] = 0;
      order[--heads[text[at]]] = at;
    }
    induce<false>();
  }
};

// Two candidates are compared; the loser is out, and so are the starts within its equal stretch.
uint32_t smallest_rotation(const uint8_t* block, uint32_t len) {
  const auto at = [=](uint32_t i) { return block[i < len ? i : i - len]; };
  uint32_t a = 0, b = 1;
  for (uint32_t equal = 0; a < len && b < len && equal < len;) {
    const uint8_t x = at(a + equal), y = at(b + equal);
    if (x == y) {
      equal++;
      continue;
    }
    (x > y ? a : b) += equal + 1;
    b += a == b;
    equal = 0;
  }
  return std::min(a, b);
}

}  // namespace

uint32_t dovrik_block_sort(uint8_t* block, uint32_t len, int32_t* scratch) {
  assert(len >= 1 && len <= 1u << 28);
  int32_t* const order = scratch;
  auto* const turned = reinterpret_cast<uint8_t*>(order + len) + 1;
  const uint32_t shift = smallest_rotation(block, len);
  std::rotate_copy(block, block + shift, block + len, turned);
  turned[-1] = turned[len - 1];
  suffix_sorter_t<uint8_t>{turned, static_cast<int32_t>(len), 256, order, order + len + len / 4 + 1}
      .run();
  const auto own_start = static_cast<int32_t>((len - shift) % len);
  uint32_t origin = 0;
  for (uint32_t i = 0; i < len; i++) {
    block[i] = turned[order[i] - 1];
    if (order[i] == own_start) origin = i;
  }
  return origin;
}

void dovrik_suffix_sort(const uint8_t* text, uint32_t len, int32_t* scratch) {
  suffix_sorter_t<uint8_t>{text, static_cast<int32_t>(len), 256, scratch, scratch + len}.run();
}
