#include "text/likeness.h"

#include <algorithm>
#include <cassert>
#include <cctype>
#include <cstdlib>
#include <memory>
#include <new>
#include <utility>

#include "base/io_interrupt.h"

namespace {

using place_t = dovrik_match_place_t;

enum { no_memory_rc = -1, interrupted_rc = -4 };

// Compares one pattern with many texts, byte after byte. A column of the usual table is kept as the
// steps between its cells, one bit each for up and down, so that 64 cells take a few operations
// (Myers 1999, in the form for long patterns by Hyyrö).
class distance_meter_t {
 public:
  bool open(std::string_view pattern) {
    assert(!pattern.empty());
    size_ = pattern.size();
    blocks_ = (size_ + 63) / 64;
    equal_.reset(new (std::nothrow) uint64_t[blocks_ * 256]());
    up_.reset(new (std::nothrow) uint64_t[blocks_]);
    down_.reset(new (std::nothrow) uint64_t[blocks_]);
    if (!equal_ || !up_ || !down_) return false;
    for (size_t i = 0; i < size_; i++)
      equal_[static_cast<unsigned char>(pattern[i]) * blocks_ + i / 64] |= uint64_t{1} << i % 64;
    restart();
    return true;
  }

  void restart() {
    std::fill_n(up_.get(), blocks_, ~uint64_t{0});
    std::fill_n(down_.get(), blocks_, 0);
    distance_ = static_cast<int64_t>(size_);
  }

  // Takes the next byte of the text; the distance between the pattern and the text so far.
  int64_t add(char c) {
    const uint64_t* equal = &equal_[static_cast<unsigned char>(c) * blocks_];
    uint64_t step_up = 1, step_down = 0;  // between this column and the one before, above the block
    for (size_t b = 0; b < blocks_; b++) {
      const uint64_t up = up_[b], down = down_[b];
      const uint64_t match = equal[b] | step_down;
      const uint64_t diagonal = (((match & up) + up) ^ up) | match;
      uint64_t right_up = down | ~(diagonal | up);
      uint64_t right_down = up & diagonal;
      const size_t last = b + 1 == blocks_ ? (size_ - 1) % 64 : 63;
      const uint64_t out_up = right_up >> last & 1, out_down = right_down >> last & 1;
      right_up = right_up << 1 | step_up;
      right_down = right_down << 1 | step_down;
      up_[b] = right_down | ~(equal[b] | down | right_up);
      down_[b] = right_up & (equal[b] | down);
      step_up = out_up;
      step_down = out_down;
    }
    return distance_ += static_cast<int64_t>(step_up) - static_cast<int64_t>(step_down);
  }

 private:
  size_t size_ = 0, blocks_ = 0;
  std::unique_ptr<uint64_t[]> equal_, up_, down_;
  int64_t distance_ = 0;
};

auto rank(const place_t& place) {  // lower is better
  return std::pair(place.distance, place.cuts_word);
}

bool cuts_character(std::string_view text, size_t start, size_t end) {
  auto inside = [&](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
  return inside(start) || inside(end);
}

// Whether the needle ends with a word, or begins with one, that goes on beyond the place.
bool cuts_word(std::string_view text, size_t start, size_t end, std::string_view needle) {
  auto word = [](char c) {
    return c == '_' || (c & 0x80) || isalnum(static_cast<unsigned char>(c));
  };
  auto inside = [&](size_t at) { return word(text[at - 1]) && word(text[at]); };
  return (word(needle.front()) && start > 0 && inside(start)) ||
         (word(needle.back()) && end < text.size() && inside(end));
}

// Whether the needle's first or last two letters stand in the text the other way round, one of them
// outside the place: the distance counts a swap as two slips, and leaving a letter out as one. So
// it does with a letter beyond ASCII, of several bytes, that stands there for a plain one.
bool swaps_edge(std::string_view text, const place_t& place, std::string_view needle) {
  const size_t n = needle.size();
  if (n < 2) return false;
  const std::string_view found = text.substr(place.start, place.end - place.start);
  const auto is_beyond_ascii = [&](size_t at) { return at < text.size() && (text[at] & 0x80); };
  if ((found.front() != needle.front() && is_beyond_ascii(place.start - 1)) ||
      (found.back() != needle.back() && is_beyond_ascii(place.end)))
    return true;
  const char head[] = {needle[1], needle[0], 0}, tail[] = {needle[n - 1], needle[n - 2], 0};
  return (place.start > 0 && !found.starts_with(needle.substr(0, 2)) &&
          text.substr(place.start - 1).starts_with(head)) ||
         (place.end < text.size() && !found.ends_with(needle.substr(n - 2)) &&
          text.substr(0, place.end + 1).ends_with(tail));
}

// Finds every place that is like enough, the best one from each start.
int pick_places(std::string_view text, size_t from, std::string_view needle, int threshold,
                dovrik_match_places_t* out) {
  distance_meter_t meter;
  if (!meter.open(needle)) return no_memory_rc;
  const int64_t size = static_cast<int64_t>(needle.size());
  const int64_t allowed = size - (threshold * size + 99) / 100;
  int64_t best = size;
  for (size_t start = from; start < text.size(); start++) {
    if (dovrik_is_interrupted()) return interrupted_rc;
    meter.restart();
    const size_t widest =
        std::min(static_cast<size_t>(size + std::max<int64_t>(allowed, 0)), text.size() - start);
    place_t pick{0, 0, size, true, false};
    for (size_t width = 1; width <= widest; width++) {
      const int64_t distance = meter.add(text[start + width - 1]);
      // Each further byte can bring the two nearer by one at most.
      const int64_t least = distance - static_cast<int64_t>(widest - width);
      if (least > allowed && least >= best) break;
      const size_t end = start + width;
      if (distance > pick.distance || cuts_character(text, start, end)) continue;
      const place_t other{start, end, distance, cuts_word(text, start, end, needle), true};
      if (rank(other) < rank(pick))
        pick = other;
      else if (rank(other) == rank(pick))
        pick.certain = false;
    }
    best = std::min(best, pick.distance);
    if (pick.distance <= allowed && pick.distance < size) out->found.push_back(pick);
  }
  out->score = static_cast<int>((size - best) * 100 / size);
  return 0;
}

// Of places that overlap only the best one counts. It is certain when no other is as good.
void drop_overlaps(std::string_view text, std::string_view needle, dovrik_match_places_t* out) {
  std::vector<place_t>& picks = out->found;
  std::stable_sort(picks.begin(), picks.end(),
                   [](const place_t& a, const place_t& b) { return rank(a) < rank(b); });
  std::vector<place_t*> owners(text.size());
  std::vector<place_t> kept;
  kept.reserve(picks.size());
  for (const place_t& pick : picks) {
    bool free = true;
    for (size_t at = pick.start; at < pick.end; at++) {
      if (!owners[at]) continue;
      free = false;
      if (rank(*owners[at]) == rank(pick)) owners[at]->certain = false;
    }
    if (!free) continue;
    kept.push_back(pick);
    std::fill(owners.begin() + static_cast<ptrdiff_t>(pick.start),
              owners.begin() + static_cast<ptrdiff_t>(pick.end), &kept.back());
  }
  picks = std::move(kept);
  if (picks.empty()) return;
  for (place_t& pick : picks)
    pick.certain = (pick.distance == 0 || (pick.certain && !swaps_edge(text, pick, needle))) &&
                   !pick.cuts_word;
  const size_t best_start = picks[0].start;
  std::sort(picks.begin(), picks.end(),
            [](const place_t& a, const place_t& b) { return a.start < b.start; });
  while (picks[out->best].start != best_start) out->best++;
}

}  // namespace

int dovrik_match_edit_distance(const char* a, size_t a_len, const char* b, size_t b_len) {
  if (a_len == 0 || b_len == 0) return static_cast<int>(a_len + b_len);
  distance_meter_t meter;
  if (!meter.open({a, a_len})) return no_memory_rc;
  int64_t distance = 0;
  for (size_t i = 0; i < b_len; i++) {
    if (dovrik_is_interrupted()) return interrupted_rc;
    distance = meter.add(b[i]);
  }
  return static_cast<int>(distance);
}

int dovrik_match_name_distance(std::string_view typed, std::string_view name) {
  constexpr size_t max = 64;
  const std::string_view a = typed.substr(0, max), b = name.substr(0, max);
  // Three rows of the table: the one that is filled, and the two before it.
  int rows[3][max + 1] = {};
  for (size_t j = 0; j <= b.size(); j++) rows[0][j] = static_cast<int>(j);
  for (size_t i = 1; i <= a.size(); i++) {
    int* const row = rows[i % 3];
    const int *above = rows[(i + 2) % 3], *second = rows[(i + 1) % 3];
    row[0] = static_cast<int>(i);
    for (size_t j = 1; j <= b.size(); j++) {
      row[j] = std::min({above[j] + 1, row[j - 1] + 1, above[j - 1] + (a[i - 1] != b[j - 1])});
      if (i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1])
        row[j] = std::min(row[j], second[j - 2] + 1);
    }
  }
  const size_t rest = std::max(typed.size(), max) - std::max(name.size(), max);
  return rows[a.size() % 3][b.size()] + std::abs(static_cast<int>(rest));
}

int dovrik_match_find_places(std::string_view text, size_t from, std::string_view needle,
                             int threshold, dovrik_match_places_t* out) {
  *out = {};
  const int rc = pick_places(text, from, needle, threshold, out);
  if (rc == 0) drop_overlaps(text, needle, out);
  return rc;
}
