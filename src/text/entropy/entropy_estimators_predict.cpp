// The estimators that predict each sample from those before it. Three of them keep several
// predictors and follow the one that has been right most often. The estimate comes from the share
// of right predictions or from their longest run, whichever shows less entropy.
#include <algorithm>
#include <bit>
#include <cmath>

#include "text/entropy/entropy_estimators.h"
#include "text/entropy/entropy_statistics.h"

namespace {

using samples_t = std::span<const uint8_t>;

constexpr size_t too_few = 9, most_samples = 100'000;
constexpr size_t longest_context = 16;

samples_t samples_of(const dovrik_entropy_source_t& source) {
  return source.samples.first(std::min(source.samples.size(), most_samples));
}

struct tally_t {
  int correct = 0, run = 0, longest_run = 0;

  void add(bool right) {
    correct += right;
    run = right ? run + 1 : 0;
    longest_run = std::max(longest_run, run);
  }
};

// A tie goes to whoever scored last.
template <size_t count>
struct scoreboard_t {
  int scores[count] = {};
  size_t winner = 0;

  void score(size_t predictor) {
    if (++scores[predictor] >= scores[winner]) winner = predictor;
  }
};

// The chance of a right prediction at which `n` of them hold no longer run in 99 cases of 100.
double dovrik_entropy_p_local(int longest_run, int n) {
  if (longest_run <= 0) return 0;
  const double r = longest_run + 1;
  return dovrik_entropy_bisect(0, 0.9999999999, 1e-15, [&](double p) {
    const double q = 1 - p;
    double x = 1;
    for (int i = 0; i < 10; i++) x = 1 + q * dovrik_math_pow(p, r) * dovrik_math_pow(x, r + 1);
    const double no_such_run = (1 - p * x) / (q * (r + 1 - r * x)) * dovrik_math_pow(x, -(n + 1.0));
    return !(std::isfinite(no_such_run) && no_such_run >= 0.99);
  });
}

double dovrik_entropy_predictor_finish(const tally_t& tally, int n, size_t k,
                                       dovrik_entropy_details_t::predictor_t* found) {
  *found = {};
  if (n <= 1) return 0;
  found->longest_run = tally.longest_run;
  found->p_global = double(tally.correct) / n;
  found->p_global_upper = tally.correct ? dovrik_entropy_proportion_upper(found->p_global, n)
                                        : 1 - dovrik_math_pow(0.01, 1.0 / n);
  const double p = std::max(found->p_global_upper, 1.0 / double(k));
  const double p_local = p < 1 ? dovrik_entropy_p_local(tally.longest_run, n) : 0;
  if (p_local > p) found->p_local = p_local;
  return -dovrik_math_log2(std::max(p, p_local));
}

// The most common of the last `size` samples; of several, the one seen last.
class window_t {
 public:
  window_t(samples_t samples, size_t size) : size(size), samples_(samples) {
    for (size_t at = 0; at < std::min(size, samples.size()); at++) add(at);
  }

  void slide_to(size_t at) {
    const uint8_t dropped = samples_[at - size];
    rank_[dropped] -= one;
    // Only the loss of the leader can let a symbol lead that has not just come.
    if (dropped == mode && dropped != samples_[at] && rank_[mode] / one <= size / 2)
      mode = uint8_t(std::max_element(rank_, rank_ + 256) - rank_);
    add(at);
  }

  const size_t size;
  uint8_t mode = 0;

 private:
  static constexpr uint32_t one = std::bit_ceil(most_samples);

  void add(size_t at) {
    uint32_t& rank = rank_[samples_[at]];
    rank = rank / one * one + one + uint32_t(at);
    if (rank >= rank_[mode]) mode = samples_[at];
  }

  samples_t samples_;
  uint32_t rank_[256] = {};  // the count times `one`, plus the last place
};

// What has followed each context of up to 16 samples. All tuples are numbered beforehand, so that a
// context with its follower is just a tuple that is one longer, and no table is searched later.
class contexts_t {
 public:
  struct follower_t {
    int count = 0;  // 0: the context is not known
    uint8_t symbol = 0;
  };

  explicit contexts_t(samples_t samples) : samples_(samples) {
    numbers_[0].resize(samples.size() + 1);
    for (size_t length = 1; length <= longest_context + 1; length++) number_tuples(length);
  }

  // The most common follower of the `length` samples before `at`; of several, the largest.
  follower_t best(size_t length, size_t at) const { return best_[length][numbers_[length][at]]; }

  // Notes that the sample at `at` followed them.
  void follower_add(size_t length, size_t at) {
    const int count = ++counts_[length + 1][numbers_[length + 1][at + 1]];
    follower_t& best = best_[length][numbers_[length][at]];
    if (count > best.count || (count == best.count && samples_[at] > best.symbol))
      best = {count, samples_[at]};
  }

 private:
  // A tuple is the shorter one that ends where it does, and one sample before that.
  void number_tuples(size_t length) {
    struct slot_t {
      uint32_t key, number;  // key 0: empty
    };
    std::vector<slot_t> table(std::bit_ceil(2 * samples_.size()));
    numbers_[length].resize(samples_.size() + 1);
    uint32_t count = 0;
    for (size_t end = length; end <= samples_.size(); end++) {
      const uint32_t key = (numbers_[length - 1][end] << 8 | samples_[end - length]) + 1;
      size_t at = (key * 0x9e3779b97f4a7c15u) >> 40;
      while (table[at &= table.size() - 1].key && table[at].key != key) at++;
      if (!table[at].key) table[at] = {key, count++};
      numbers_[length][end] = table[at].number;
    }
    counts_[length].resize(count);
    best_[length].resize(count);
  }

  samples_t samples_;
  // By length, then by the place behind the tuple or by its number.
  std::vector<uint32_t> numbers_[longest_context + 2];
  std::vector<int> counts_[longest_context + 2];
  std::vector<follower_t> best_[longest_context + 2];
};

}  // namespace

double dovrik_entropy_est_multimcw(dovrik_entropy_source_t& source,
                                   dovrik_entropy_details_t& details) {
  const samples_t samples = samples_of(source);
  window_t windows[] = {{samples, 63}, {samples, 255}, {samples, 1023}, {samples, 4095}};
  const size_t first = windows[0].size;
  if (samples.size() <= too_few) return 0;
  if (samples.size() <= first) return dovrik_math_log2(double(source.k));
  scoreboard_t<std::size(windows)> board;
  tally_t tally;
  for (size_t at = first; at < samples.size(); at++) {
    tally.add(windows[board.winner].mode == samples[at]);
    for (size_t i = 0; i < std::size(windows) && windows[i].size <= at; i++) {
      if (windows[i].mode == samples[at]) board.score(i);
      windows[i].slide_to(at);
    }
  }
  return dovrik_entropy_predictor_finish(tally, int(samples.size() - first), source.k,
                                         &details.multimcw);
}

double dovrik_entropy_est_lag(dovrik_entropy_source_t& source, dovrik_entropy_details_t& details) {
  constexpr size_t lags = 128;
  const samples_t samples = samples_of(source);
  if (samples.size() <= too_few) return 0;
  scoreboard_t<lags> board;  // lag 1 first
  tally_t tally;
  for (size_t at = 1; at < samples.size(); at++) {
    tally.add(samples[at - 1 - board.winner] == samples[at]);
    for (size_t i = 0; i < std::min(at, lags); i++)
      if (samples[at - 1 - i] == samples[at]) board.score(i);
  }
  return dovrik_entropy_predictor_finish(tally, int(samples.size() - 1), source.k, &details.lag);
}

double dovrik_entropy_est_multimmc(dovrik_entropy_source_t& source,
                                   dovrik_entropy_details_t& details) {
  const samples_t samples = samples_of(source);
  if (samples.size() <= too_few) return 0;
  contexts_t contexts(samples);
  scoreboard_t<longest_context> board;  // order 1 first
  tally_t tally;
  for (size_t at = 1; at < samples.size(); at++) {
    const size_t trusted = board.winner + 1;
    for (size_t order = 1; order <= std::min(at, longest_context); order++) {
      if (const auto best = contexts.best(order, at); best.count) {
        if (order == trusted) tally.add(best.symbol == samples[at]);
        if (best.symbol == samples[at]) board.score(order - 1);
      }
      contexts.follower_add(order, at);
    }
  }
  return dovrik_entropy_predictor_finish(tally, int(samples.size() - 2), source.k,
                                         &details.multimmc);
}

double dovrik_entropy_est_lz78y(dovrik_entropy_source_t& source,
                                dovrik_entropy_details_t& details) {
  const samples_t samples = samples_of(source);
  contexts_t contexts(samples);
  size_t room = 65536;  // of the dictionary
  tally_t tally;
  for (size_t at = longest_context; at < samples.size(); at++) {
    contexts_t::follower_t prediction;
    for (size_t length = longest_context; length > 0; length--) {
      const auto best = contexts.best(length, at);
      if (!best.count && !room) continue;
      room -= !best.count;
      if (best.count > prediction.count) prediction = best;
      contexts.follower_add(length, at);
    }
    tally.add(prediction.count && prediction.symbol == samples[at]);
  }
  return dovrik_entropy_predictor_finish(tally, int(samples.size()) - int(longest_context + 1),
                                         source.k, &details.lz78y);
}
