// The permutation test. Shuffling IID samples changes nothing about them, so no statistic of the
// samples may lie at the very edge of what their shuffles give. Statistics are whole numbers, or
// multiples of them, so that ties are exact.
#include "text/entropy/entropy_iid.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "compress/compress_bzip2.h"

namespace {

using values_t = std::span<const uint8_t>;

// The 32-bit sum in covariance relies on this limit: 10000 * 255 * 255 is 650,250,000.
constexpr size_t most_samples = 10000;

// xoshiro256**, seeded by splitmix64.
class generator_t {
 public:
  explicit generator_t(uint64_t seed) {
    for (uint64_t& word : s_) {
      uint64_t z = seed += 0x9e3779b97f4a7c15;
      z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9;
      z = (z ^ z >> 27) * 0x94d049bb133111eb;
      word = z ^ z >> 31;
    }
  }

  // Each place, from the back, swaps with one at or before it, itself included. The span must not
  // be empty, or size() - 1 wraps.
  void shuffle(std::span<uint8_t> values) {
    for (size_t i = values.size() - 1; i > 0; i--)
      std::swap(values[i], values[(next() >> 11) % (i + 1)]);
  }

 private:
  uint64_t next() {
    const uint64_t result = std::rotl(s_[1] * 5, 7) * 9, shifted = s_[1] << 17;
    s_[2] ^= s_[0];
    s_[3] ^= s_[1];
    s_[1] ^= s_[2];
    s_[0] ^= s_[3];
    s_[2] ^= shifted;
    s_[3] = std::rotl(s_[3], 45);
    return result;
  }

  uint64_t s_[4];
};

// ---- The statistics, on at least 125 values

int64_t sum_of(values_t x) {
  return std::accumulate(x.begin(), x.end(), int64_t{0});
}

double excursion(values_t x) {
  const int64_t total = sum_of(x), n = x.size();
  int64_t drift = 0, farthest = 0;
  // Each step is n times the distance from the mean, which keeps the drift whole. The values 1 2
  // 6, with sum 9, drift to -6, -9 and 0, so the result is 9, three times the true 3.
  for (const uint8_t value : x) farthest = std::max(farthest, std::abs(drift += n * value - total));
  return double(farthest);
}

struct runs_t {
  int count = 0, longest = 1;
};

runs_t directional_runs(values_t x) {
  runs_t runs;
  for (int direction = 0, length = 1, i = 1; i < int(x.size()); i++) {
    const int step = (x[i] > x[i - 1]) - (x[i] < x[i - 1]);
    // An equal pair sets length back to 1 but keeps the direction, so a climb that resumes after
    // it opens no new run: 1 2 3 3 4 2 gives 2 runs, the longest 2.
    length = step && step == direction ? length + 1 : 1;
    runs = {runs.count + (step && step != direction), std::max(runs.longest, length)};
    if (step) direction = step;
  }
  return runs;
}

double increases_or_decreases(values_t x) {
  int up = 0, down = 0;
  for (size_t i = 1; i < x.size(); i++) up += x[i] > x[i - 1], down += x[i] < x[i - 1];
  return std::max(up, down);
}

double dovrik_entropy_median(values_t x) {
  size_t up_to[256] = {};
  for (const uint8_t value : x) up_to[value]++;
  std::partial_sum(up_to, up_to + 256, up_to);
  // up_to[v] holds how many values are at most v, so the first entry above n belongs to the nth
  // smallest, counted from 0. For 1 1 2 4, places 1 and 2 hold 1 and 2, hence a median of 1.5.
  const auto nth = [&](size_t n) { return std::upper_bound(up_to, up_to + 256, n) - up_to; };
  return double(nth((x.size() - 1) / 2) + nth(x.size() / 2)) / 2;
}

runs_t median_runs(values_t x) {
  const int median = int(dovrik_entropy_median(x));  // whole values compare alike with x.5 and x
  runs_t runs = {1, 1};
  for (int length = 1, i = 1; i < int(x.size()); i++) {
    // A value equal to the median counts with the lower side. 1 3 3 2 is compared with 2, which
    // gives 3 runs, the longest 2.
    const bool turns = (x[i] > median) != (x[i - 1] > median);
    length = turns ? 1 : length + 1;
    runs = {runs.count + turns, std::max(runs.longest, length)};
  }
  return runs;
}

struct collisions_t {
  double mean, longest;
};

// The lengths of the stretches that end with their first repeated value.
collisions_t collisions(values_t x) {
  size_t seen_in[256] = {}, stretch = 1, start = 0, longest = 0;
  for (size_t i = 0; i < x.size(); i++) {
    // A mark is good only for the stretch whose number it holds, so a new stretch needs no
    // clearing of the table. Numbers start at 1 because 0 means not seen. 3 1 3 1 1 splits into
    // lengths 3 and 2.
    if (std::exchange(seen_in[x[i]], stretch) != stretch) continue;
    longest = std::max(longest, i + 1 - start);
    start = i + 1;
    stretch++;
  }
  // start is the total length of the closed stretches; an unclosed tail is left out. Without any
  // repeat the mean is the whole size and longest stays 0.
  return {start ? double(start) / double(stretch - 1) : double(x.size()), double(longest)};
}

template <size_t lag>
double periodicity(values_t x) {
  int equal = 0;
  for (size_t i = lag; i < x.size(); i++) equal += x[i] == x[i - lag];
  return equal;
}

// Without the factor and the summand that all shuffles share.
template <size_t lag>
double covariance(values_t x) {
  uint32_t products = 0;
  static_assert(most_samples * 255 * 255 <= UINT32_MAX);
  for (size_t i = lag; i < x.size(); i++) products += x[i] * x[i - lag];
  // In the sum of (x[i] - mean)(x[i - lag] - mean) each value meets the mean twice, except the
  // first and last `lag` ones, which do so once. Times n, the part that a shuffle can change is n
  // * products + sum * ends.
  const int64_t ends = sum_of(x.first(lag)) + sum_of(x.last(lag));
  return double(int64_t(x.size()) * products + sum_of(x) * ends);
}

double compressed_size(values_t x) {
  std::string text;
  for (const uint8_t value : x) text.append(std::to_string(value)).push_back(' ');
  text.pop_back();
  const dovrik_arena_scope_t scratch;
  uint8_t* packed;
  size_t size = text.size();
  dovrik_compress_bzip2_compress_block(text.data(), text.size(), scratch, &packed, &size);
  return double(size);
}

// Single bits tell most statistics too little.
enum conversion_t { AS_THEY_ARE, ONES_IN_8, NUMBER_OF_4 };

// for_bits has an effect only on binary input. The rows run from the top until one fails.
constexpr struct {
  conversion_t for_bits;
  double (*of)(values_t x);
} statistics[] = {
    {AS_THEY_ARE, excursion},
    {ONES_IN_8, [](values_t x) { return double(directional_runs(x).count); }},
    {ONES_IN_8, [](values_t x) { return double(directional_runs(x).longest); }},
    {ONES_IN_8, increases_or_decreases},
    {ONES_IN_8, [](values_t x) { return double(median_runs(x).count); }},
    {ONES_IN_8, [](values_t x) { return double(median_runs(x).longest); }},
    {NUMBER_OF_4, [](values_t x) { return collisions(x).mean; }},
    {NUMBER_OF_4, [](values_t x) { return collisions(x).longest; }},
    {ONES_IN_8, periodicity<1>},
    {ONES_IN_8, periodicity<2>},
    {ONES_IN_8, periodicity<8>},
    {ONES_IN_8, periodicity<16>},
    {ONES_IN_8, periodicity<32>},
    {ONES_IN_8, covariance<1>},
    {ONES_IN_8, covariance<2>},
    {ONES_IN_8, covariance<8>},
    {ONES_IN_8, covariance<16>},
    {ONES_IN_8, covariance<32>},
    {AS_THEY_ARE, compressed_size},
};

std::vector<uint8_t> converted(values_t samples, conversion_t conversion) {
  const size_t width = conversion == ONES_IN_8 ? 8 : conversion == NUMBER_OF_4 ? 4 : 1;
  std::vector<uint8_t> values(samples.size() / width);
  // The bits 1011 0010 become 4 as ONES_IN_8, or 11 and 2 as NUMBER_OF_4, first bit highest.
  // Samples at the end that do not fill a value are dropped.
  for (size_t i = 0; i < values.size(); i++)
    for (const uint8_t sample : samples.subspan(i * width, width))
      values[i] = (conversion == NUMBER_OF_4 ? 2 * values[i] : values[i]) + sample;
  return values;
}

bool is_ordinary(double (*statistic)(values_t), const std::vector<uint8_t>& values,
                 int permutations) {
  constexpr int edge = 5;
  const double own = statistic(values);
  // The fixed seed makes the verdict repeatable for the same samples and permutations.
  generator_t generator(42);
  std::vector<uint8_t> shuffled;
  for (int not_below = 0, not_above = 0; permutations-- > 0 && !dovrik_is_interrupted();) {
    generator.shuffle(shuffled = values);
    const double other = statistic(shuffled);
    // A tie counts on both sides, so a statistic that no shuffle changes passes after 6 of them.
    // Running out of permutations, or an interrupt, ends in false.
    not_below += other >= own;
    not_above += other <= own;
    if (not_below > edge && not_above > edge) return true;  // no further shuffle changes that
  }
  return false;
}

}  // namespace

dovrik_entropy_iid_verdict_t dovrik_entropy_iid_run(std::span<const uint8_t> samples,
                                                    int permutations) {
  const values_t first = samples.first(std::min(samples.size(), most_samples));
  // Judged on these first samples alone, whereas dovrik_entropy_iid_chisq decides anew over all of
  // them.
  const bool bits = *std::max_element(first.begin(), first.end()) <= 1;
  dovrik_entropy_iid_verdict_t verdict;
  for (const auto& statistic : statistics) {
    const auto values = converted(first, bits ? statistic.for_bits : AS_THEY_ARE);
    if (!verdict.note(is_ordinary(statistic.of, values, std::clamp(permutations, 100, 100000))))
      return verdict;
  }
  dovrik_entropy_iid_chisq(samples, &verdict);
  return verdict;
}
