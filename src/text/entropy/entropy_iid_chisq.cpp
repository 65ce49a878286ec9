// The chi-square tests: are neighbouring samples independent, and are all tenths of the samples
// distributed alike?
#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <vector>

#include "text/entropy/entropy_iid.h"
#include "text/entropy/entropy_statistics.h"

namespace {

using samples_t = std::span<const uint8_t>;
using shares_t = std::array<double, 256>;  // of each symbol

constexpr double least_expected = 5;
constexpr size_t parts = 10;

struct test_t {
  double statistic = 0;
  long df = 0;  // below 1: there is nothing to test
};

double deviation(std::span<const double> expected, std::span<const size_t> observed) {
  double sum = 0;
  for (size_t i = 0; i < expected.size(); i++) {
    const double off = double(observed[i]) - expected[i];
    // The expected counts come from the same samples, so a cell that expects 0 has also seen 0;
    // skipping it avoids 0/0.
    if (expected[i] > 0) sum += off * off / expected[i];
  }
  return sum;
}

struct bins_t {
  std::vector<double> expected;
  std::vector<uint32_t> of_cell;
};

// Joins cells, the rarest first, until each bin is expected often enough for the test.
bins_t dovrik_entropy_chisq_bins(std::span<const double> cells) {
  std::vector<uint32_t> order(cells.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return cells[a] < cells[b]; });
  bins_t bins = {{0}, std::vector<uint32_t>(cells.size())};
  for (const uint32_t cell : order) {
    // A bin is opened only when a cell is at hand to fill it. Cells 2 4 1 9 go in the order 1 2 4
    // 9: the first three reach 7, and 9 gets the next bin.
    if (bins.expected.back() >= least_expected) bins.expected.push_back(0);
    bins.expected.back() += cells[cell];
    bins.of_cell[cell] = bins.expected.size() - 1;
  }
  // A last bin short of 5 joins the one before it: cells 3 3 3 make bins of 6 and 3, then one of
  // 9. A lone bin stays, however small.
  if (const uint32_t last = bins.expected.size() - 1;
      last && bins.expected[last] < least_expected) {
    bins.expected[last - 1] += bins.expected[last];
    bins.expected.pop_back();
    std::replace(bins.of_cell.begin(), bins.of_cell.end(), last, last - 1);
  }
  return bins;
}

test_t independence(samples_t samples, const shares_t& shares) {
  const size_t pairs = samples.size() / 2;
  std::vector<double> cells;
  // Cells lie in the order first * 256 + second, the same index that the counting below builds
  // from each pair. Pairs do not overlap, and an odd last sample is left out.
  for (const double first : shares)
    for (const double second : shares) cells.push_back(first * second * double(pairs));
  const bins_t bins = dovrik_entropy_chisq_bins(cells);
  std::vector<size_t> observed(bins.expected.size());
  for (size_t i = 0; i < pairs; i++)
    observed[bins.of_cell[samples[2 * i] << 8 | samples[2 * i + 1]]]++;
  // Bins less 1, less the symbols - 1 shares that were estimated from the samples, comes to bins -
  // symbols. With few bins this can fall below 1.
  const long symbols = std::count_if(shares.begin(), shares.end(), [](double p) { return p > 0; });
  return {deviation(bins.expected, observed), long(observed.size()) - symbols};
}

// Blocks of as many bits as still lets the rarest block be expected often enough.
test_t independence_of_bits(samples_t bits, const shares_t& shares) {
  const double rarer = std::min(shares[0], shares[1]);
  int width = 11;
  // For 100,000 fair bits, width 11 expects 9090 / 2048 = 4.4 of each block, too few, and width 10
  // expects 10000 / 1024 = 9.8. If one of the bits never occurs, width sinks below 2 and nothing
  // is tested.
  while (width >= 2 && double(bits.size() / width) * dovrik_math_pow(rarer, width) < least_expected)
    width--;
  if (width < 2) return {};
  const size_t blocks = bits.size() / width;
  std::vector<size_t> observed(1 << width);
  for (size_t i = 0; i < blocks; i++) {
    unsigned value = 0;
    for (const uint8_t bit : bits.subspan(i * width, width)) value = value << 1 | bit;
    observed[value]++;
  }
  std::vector<double> expected;
  for (unsigned value = 0; value < observed.size(); value++)
    expected.push_back(double(blocks) * dovrik_math_pow(shares[1], std::popcount(value)) *
                       dovrik_math_pow(shares[0], width - std::popcount(value)));
  // One degree goes to the fixed number of blocks and one to the estimated share of ones, so width
  // 10 leaves 1022.
  return {deviation(expected, observed), long(observed.size()) - 2};
}

test_t goodness_of_fit(samples_t samples, shares_t cells, bool bits) {
  const size_t length = samples.size() / parts;
  for (double& cell : cells) cell *= double(length);
  // Two bits keep a bin each, even where one of them expects fewer than 5; joined, they would
  // leave nothing to compare.
  const bool both_bits = bits && cells[0] > 0 && cells[1] > 0;
  const bins_t bins =
      both_bits ? bins_t{{cells[0], cells[1]}, {0, 1}} : dovrik_entropy_chisq_bins(cells);
  // The shares are pooled over all ten parts, which costs one part's worth of freedom: 4 bins give
  // 9 * 3 = 27. A single bin gives 0.
  test_t test = {0, long((parts - 1) * (bins.expected.size() - 1))};
  for (size_t part = 0; part < parts; part++) {
    std::vector<size_t> observed(bins.expected.size());
    for (const uint8_t sample : samples.subspan(part * length, length))
      observed[bins.of_cell[sample]]++;
    test.statistic += deviation(bins.expected, observed);
  }
  return test;
}

}  // namespace

void dovrik_entropy_iid_chisq(std::span<const uint8_t> samples,
                              dovrik_entropy_iid_verdict_t* verdict) {
  size_t counts[256] = {};
  for (const uint8_t sample : samples) counts[sample]++;
  shares_t shares;
  for (size_t i = 0; i < shares.size(); i++) shares[i] = double(counts[i]) / double(samples.size());
  const bool bits = counts[0] + counts[1] == samples.size();
  const auto passes = [&](const test_t& test) {
    // A test without freedom passes but is not noted, so the verdict's total leaves it out.
    return test.df < 1 ||
           verdict->note(test.statistic <= dovrik_entropy_chisq_critical(double(test.df), 0.001));
  };
  if (passes(bits ? independence_of_bits(samples, shares) : independence(samples, shares)))
    passes(goodness_of_fit(samples, shares, bits));
}
