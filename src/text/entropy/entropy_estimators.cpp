// The estimators that count. Each bounds the chance p of the likeliest sample and gives -log2(p).
#include "text/entropy/entropy_estimators.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "compress/block_sort.h"
#include "text/entropy/entropy_statistics.h"

namespace {

using samples_t = std::span<const uint8_t>;

constexpr double not_binary = 8;
constexpr double almost_one = 0.9999999999;

bool has_other_than_bits(samples_t samples) {
  return std::any_of(samples.begin(), samples.end(), [](uint8_t sample) { return sample > 1; });
}

struct moments_t {
  double count = 0, sum = 0, squares = 0;

  void add(double value) { count++, sum += value, squares += value * value; }
  double mean() const { return sum / count; }
  double stddev() const {
    return dovrik_math_sqrt(std::max(0.0, (squares - sum * mean()) / (count - 1)));
  }
  double mean_lower(double stddev) const {
    return mean() - Z_99 * stddev / dovrik_math_sqrt(count);
  }
};

// Collisions of bits take 2 + 2p(1 - p) samples on average.
double dovrik_entropy_collision_solver(double mean_lower) {
  // Solving the mean for the larger p gives 0.5 + sqrt(1.25 - mean / 2). A mean of 2.32 gives 0.5
  // + sqrt(0.09) = 0.8, and 2 + 2 * 0.8 * 0.2 is 2.32 again. The mean peaks at 2.5, for p = 0.5;
  // far beyond that the root would be of a negative number.
  if (mean_lower >= 2.5) return 0.5;
  return std::min(almost_one, 0.5 + dovrik_math_sqrt(1.25 - 0.5 * mean_lower));
}

constexpr size_t block_bits = 6, training_blocks = 1000;

// The share of Maurer's statistic that a symbol of chance z is expected to bring.
double dovrik_entropy_maurer_g(size_t blocks, double z) {
  double total = 0, inner = 0, power = 1;  // (1 - z)^(t - 1)
  size_t t = 1;
  for (; t <= blocks && power > 1e-30; t++, power *= 1 - z) {
    // A symbol at block t that has not come before counts as distance t, with chance z(1 - z)^(t -
    // 1). A shorter distance needs the symbol at both ends, hence another factor z; inner collects
    // those for all distances below t, so that one pass replaces a double sum.
    const double term = dovrik_math_log2(double(t)) * z * power;
    if (t > training_blocks) total += inner + term;
    inner += term * z;
  }
  // Once power is negligible, each remaining block adds the same inner. With 5000 blocks, a stop
  // at t = 2301 leaves 2700 of them, and a stop at t = 601 leaves 4000, as training blocks do not
  // score.
  total += inner * double(blocks - std::max(t - 1, training_blocks));
  return total / double(blocks - training_blocks);
}

double dovrik_entropy_compression_solver(size_t blocks, double mean_lower) {
  constexpr double others = (1 << block_bits) - 1;
  // The model is one block value of chance p and 63 others that share the rest evenly. The search
  // starts at 1/64, where all are alike. The expected mean falls as p grows, so the condition
  // turns true once p is too large.
  return dovrik_entropy_bisect(1 / (others + 1), almost_one, 1e-12, [&](double p) {
    return dovrik_entropy_maurer_g(blocks, p) +
               others * dovrik_entropy_maurer_g(blocks, (1 - p) / others) <
           mean_lower;
  });
}

// ---- Tuples

constexpr size_t tuple_samples = 1'000'000;
constexpr uint32_t often = 35;

// What each suffix shares with the one before it in their order (Kasai and others).
std::vector<uint32_t> dovrik_entropy_lcp_array(samples_t text, std::span<const int32_t> order) {
  std::vector<uint32_t> rank(text.size()), lcp(text.size());
  for (size_t i = 0; i < text.size(); i++) rank[order[i]] = i;
  // Moving one place on in the text loses at most one shared sample, so the comparison resumes
  // from there and the whole pass stays linear.
  for (size_t at = 0, shared = 0; at<text.size(); at++, shared -= shared> 0) {
    // The first suffix in order has no neighbour before it, and its entry stays 0. shared is
    // already 0 here: a remainder above 0 would mean that a smaller suffix exists.
    if (rank[at] == 0) continue;
    const size_t other = order[rank[at] - 1];
    while (std::max(at, other) + shared < text.size() && text[at + shared] == text[other + shared])
      shared++;
    lcp[rank[at]] = shared;
  }
  return lcp;
}

// Suffixes that begin with the same tuple are neighbours. From the longest length down, such groups
// only ever join, so that one pass serves all lengths.
dovrik_entropy_tuples_t count_tuples(samples_t text) {
  std::vector<int32_t> order(dovrik_block_sort_scratch(text.size()));
  dovrik_suffix_sort(text.data(), text.size(), order.data());
  const std::vector<uint32_t> lcp = dovrik_entropy_lcp_array(text, order);
  const size_t longest = *std::max_element(lcp.begin(), lcp.end());

  std::vector<uint32_t> first(longest + 1), next(text.size());  // the joints of each length
  // Threads the joints of equal lcp into a list whose head is in first. Place 0 is never a joint,
  // so 0 can end a list.
  for (size_t i = 1; i < text.size(); i++) next[i] = std::exchange(first[lcp[i]], i);
  std::vector<uint32_t> other_end(text.size());  // known at both ends of each group
  std::iota(other_end.begin(), other_end.end(), 0);
  dovrik_entropy_tuples_t tuples = {std::vector<uint32_t>(longest + 1),
                                    std::vector<uint64_t>(longest + 1)};
  uint32_t most = 1;
  uint64_t pairs = 0;
  for (size_t length = longest; length > 0; length--) {
    // For "banana" the lcp is 0 1 3 0 0 2. Length 3 joins places 1 and 2, which makes 1 pair.
    // Length 2 joins 4 and 5, 2 pairs so far. Length 1 joins place 0 to the group of 1 and 2; that
    // adds 2 pairs to make 4, and most becomes 3.
    for (uint32_t joint = first[length]; joint; joint = next[joint]) {
      const uint32_t left = other_end[joint - 1], right = other_end[joint];
      other_end[left] = right;
      other_end[right] = left;
      pairs += uint64_t(joint - left) * (right - joint + 1);
      most = std::max(most, right - left + 1);
    }
    tuples.most[length] = most;
    tuples.pairs[length] = pairs;
  }
  return tuples;
}

samples_t tuple_text(const dovrik_entropy_source_t& source) {
  return source.samples.first(std::min(source.samples.size(), tuple_samples));
}

// The counts belong to the samples as they were at the first call; a later change of
// source.samples would leave them stale.
const dovrik_entropy_tuples_t& tuples_of(dovrik_entropy_source_t& source) {
  if (!source.tuples) source.tuples = count_tuples(tuple_text(source));
  return *source.tuples;
}

// The first length at which no tuple is common.
size_t first_rare(const dovrik_entropy_tuples_t& tuples) {
  // If most is 400, 90, 36 and 20 for lengths 1 to 4, this gives 4: t-tuple scores 1 to 3 and LRS
  // starts at 4. If every length is common, it gives longest + 1.
  size_t length = 1;
  while (length < tuples.most.size() && tuples.most[length] >= often) length++;
  return length;
}

bool is_constant(samples_t samples) {
  return std::equal(samples.begin() + 1, samples.end(), samples.begin());
}

}  // namespace

double dovrik_entropy_est_mcv(dovrik_entropy_source_t& source, dovrik_entropy_details_t& details) {
  uint64_t counts[256] = {};
  for (const uint8_t sample : source.samples) counts[sample]++;
  const uint64_t most = *std::max_element(counts, counts + 256);
  const double p = double(most) / double(source.samples.size());
  details.mcv = {most, p, dovrik_entropy_proportion_upper(p, source.samples.size())};
  return -dovrik_math_log2(details.mcv.p_upper);
}

double dovrik_entropy_est_collision(dovrik_entropy_source_t& source,
                                    dovrik_entropy_details_t& details) {
  const samples_t bits = source.samples;
  details.collision = {has_other_than_bits(bits), 0, 0, 0};
  if (details.collision.binary_only) return not_binary;
  moments_t times;
  for (size_t at = 0; at + 1 < bits.size();) {
    // After two unlike bits the third must equal one of them, so its value need not be read. The
    // bits 0 1 1 0 0 give times 3 and 2. A stretch that would run past the end is left out.
    const size_t time = bits[at] == bits[at + 1] ? 2 : 3;
    if ((at += time) <= bits.size()) times.add(double(time));
  }
  if (times.count < 2) return 0;
  details.collision = {0, times.mean(), times.stddev(), times.mean_lower(times.stddev())};
  return -dovrik_math_log2(dovrik_entropy_collision_solver(details.collision.mean_lower));
}

double dovrik_entropy_est_markov(dovrik_entropy_source_t& source,
                                 dovrik_entropy_details_t& details) {
  const samples_t bits = source.samples;
  details.markov = {};
  if (bits.size() < 3) return 0;
  // This must come before the counting, as the samples index a 2 by 2 table.
  if ((details.markov.binary_only = has_other_than_bits(bits))) return not_binary;
  uint64_t steps[2][2] = {};
  for (size_t i = 1; i < bits.size(); i++) steps[bits[i - 1]][bits[i]]++;
  const auto changes = [&](int from) {
    return double(steps[from][!from]) /
           double(std::max<uint64_t>(1, steps[from][0] + steps[from][1]));
  };
  const double p1 = double(bits[0] + steps[0][1] + steps[1][1]) / double(bits.size()), p0 = 1 - p1;
  const double p01 = changes(0), p10 = changes(1), p00 = 1 - p01, p11 = 1 - p10;
  details.markov = {0, p0, p1, p00, p01, p10, p11};
  const auto pow = dovrik_math_pow;
  // The likeliest 128 bits are all alike, alternating, or one bit and then 127 of the other. Each
  // product has one start and 127 steps. Fair bits give 2^-128 for all six, hence 1 bit a sample.
  const double likeliest_128 =
      std::max({p0 * pow(p00, 127), p0 * pow(p01, 64) * pow(p10, 63), p0 * p01 * pow(p11, 126),
                p1 * p10 * pow(p00, 126), p1 * pow(p10, 64) * pow(p01, 63), p1 * pow(p11, 127)});
  return std::min(1.0, -dovrik_math_log2(likeliest_128) / 128);
}

double dovrik_entropy_est_compression(dovrik_entropy_source_t& source,
                                      dovrik_entropy_details_t& details) {
  const samples_t bits = source.samples;
  const size_t blocks = bits.size() / block_bits;
  details.compression = {has_other_than_bits(bits), 0, 0, 0};
  if (details.compression.binary_only || blocks < training_blocks + 2) return not_binary;
  size_t last_seen[1 << block_bits] = {};
  moments_t distances;
  for (size_t block = 1; block <= blocks; block++) {
    unsigned value = 0;
    for (const uint8_t bit : bits.subspan((block - 1) * block_bits, block_bits))
      value = value << 1 | bit;
    // Blocks count from 1 and 0 means not seen, so a first occurrence has its own block number as
    // distance, just as dovrik_entropy_maurer_g reckons.
    const size_t distance = block - std::exchange(last_seen[value], block);
    if (block > training_blocks) distances.add(dovrik_math_log2(double(distance)));
  }
  const double stddev = 0.5907 * distances.stddev();  // the distances depend on each other
  details.compression = {0, distances.mean(), stddev, distances.mean_lower(stddev)};
  const double p = dovrik_entropy_compression_solver(blocks, details.compression.mean_lower);
  return std::min(1.0, -dovrik_math_log2(p) / block_bits);
}

double dovrik_entropy_est_t_tuple(dovrik_entropy_source_t& source,
                                  dovrik_entropy_details_t& details) {
  auto& found = details.t_tuple = {};
  if (source.samples.size() <= 2) return 0;
  if (is_constant(source.samples)) return found = {0, 1, 1}, 0;
  const size_t n = tuple_text(source).size();
  const dovrik_entropy_tuples_t& tuples = tuples_of(source);
  found.t = int(first_rare(tuples) - 1);
  if (found.t == 0) return dovrik_math_log2(double(source.k));
  for (int length = 1; length <= found.t; length++) {
    // The root turns the share of a tuple into a chance per sample: 90 of 1000 places at length 2
    // give 0.09, and so 0.3.
    const double share = tuples.most[length] / double(n - length + 1);
    found.p_hat = std::max(found.p_hat, dovrik_math_pow(share, 1.0 / length));
  }
  found.p_upper = dovrik_entropy_proportion_upper(found.p_hat, n);
  return -dovrik_math_log2(found.p_upper);
}

double dovrik_entropy_est_lrs(dovrik_entropy_source_t& source, dovrik_entropy_details_t& details) {
  constexpr size_t lengths_scored = 50000;
  auto& found = details.lrs = {};
  if (source.samples.size() <= 7) return 0;
  if (is_constant(source.samples)) return found = {0, 0, 1, 1}, 0;
  const size_t n = tuple_text(source).size();
  const dovrik_entropy_tuples_t& tuples = tuples_of(source);
  const size_t shortest = first_rare(tuples), longest = tuples.most.size() - 1;
  if (longest) found = {int(shortest), int(longest), 0, 0};
  // Either nothing repeats, with longest 0 and shortest 1, or even the longest repeat is common.
  if (shortest > longest) return dovrik_math_log2(double(source.k));
  double p = 0;
  for (size_t length = shortest; length <= std::min(longest, shortest + lengths_scored); length++) {
    const double places = double(n - length + 1);
    // The chance that two places hold the same tuple. With 101 samples and length 2 there are 100
    // places and 4950 pairs of them; 198 equal pairs give 0.04, or 0.2 a sample. A repeat has at
    // least two places, so the divisor is not 0.
    const double collision = double(tuples.pairs[length]) / (places * (places - 1) / 2);
    const double per_sample = dovrik_math_pow(collision, 1.0 / double(length));
    // U moves to the length that scores best, the shortest on a tie. p_hat keeps the chance for
    // the whole tuple, while p is per sample and feeds the bound.
    if (per_sample > p) p = per_sample, found.U = int(length), found.p_hat = collision;
  }
  found.p_upper = dovrik_entropy_proportion_upper(p, n);
  return -dovrik_math_log2(found.p_upper);
}
