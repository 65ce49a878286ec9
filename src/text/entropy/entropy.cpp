/*
 * Runs a table of min-entropy estimators over byte samples and keeps the smallest estimate,
 * because a source is only as good as its weakest side. An optional test for independence comes
 * first and, when passed in full, narrows the table to the estimators flagged for that track. A
 * separate check compares the rows and columns of a restart matrix with a claimed entropy. Long
 * work polls for an interrupt, and what was computed until then is dropped before it reaches the
 * caller.
 */
#include "text/entropy/entropy.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/io_interrupt.h"
#include "text/entropy/entropy_estimators.h"
#include "text/entropy/entropy_iid.h"
#include "text/entropy/entropy_statistics.h"

namespace {

constexpr uint32_t any = DOVRIK_ENTROPY_NON_IID, bits = any | DOVRIK_ENTROPY_BINARY_ONLY;

// The position is the public index: lookup returns it and the mask is read by it, so 1 << 7
// selects "lag". Moving a row changes what existing masks mean, and a row too few would leave a
// zeroed one with null pointers.
constexpr struct {
  const char* name;
  uint32_t flags;
  dovrik_entropy_estimator_fn* estimate;
} estimators[DOVRIK_ENTROPY_ESTIMATORS] = {
    {"mcv", any | DOVRIK_ENTROPY_IID, dovrik_entropy_est_mcv},
    {"collision", bits, dovrik_entropy_est_collision},
    {"markov", bits, dovrik_entropy_est_markov},
    {"compression", bits, dovrik_entropy_est_compression},
    {"t-tuple", any, dovrik_entropy_est_t_tuple},
    {"lrs", any, dovrik_entropy_est_lrs},
    {"multimcw", any, dovrik_entropy_est_multimcw},
    {"lag", any, dovrik_entropy_est_lag},
    {"multimmc", any, dovrik_entropy_est_multimmc},
    {"lz78y", any, dovrik_entropy_est_lz78y},
};

// 0 and 300 both give 256, 2 stays 2.
size_t alphabet_of(size_t k) {
  return k == 0 || k > 256 ? 256 : k;
}

// The largest count of one symbol in any of `lines` lines of `length` samples.
size_t most_in_a_line(const uint8_t* matrix, size_t lines, size_t line_step, size_t length,
                      size_t step) {
  size_t most = 0;
  // An interrupt leaves a maximum of the lines seen so far; the caller has to ask again before
  // using it.
  for (size_t line = 0; line < lines && !dovrik_is_interrupted(); line++) {
    size_t counts[256] = {};
    // With 4 columns, column 2 is read at 2, 6, 10 and so on: the line step is 1 and the step 4.
    // For rows it is the other way round.
    for (size_t i = 0; i < length; i++)
      most = std::max(most, ++counts[matrix[line * line_step + i * step]]);
  }
  return most;
}

}  // namespace

int dovrik_entropy_estimator_find(const char* name) {
  for (int i = 0; name && i < DOVRIK_ENTROPY_ESTIMATORS; i++)
    if (strcmp(name, estimators[i].name) == 0) return i;
  return -1;
}

// Looks neither at the flags nor at whether an estimator suits the alphabet, unlike the full
// assessment.
double dovrik_entropy_estimate_one(const uint8_t* samples, size_t n, size_t k, int index,
                                   dovrik_entropy_details_t* details) {
  if (!samples || n < 2 || index < 0 || index >= DOVRIK_ENTROPY_ESTIMATORS) return 0;
  dovrik_entropy_source_t source = {{samples, n}, alphabet_of(k)};
  dovrik_entropy_details_t unseen;
  return std::max(0.0, estimators[index].estimate(source, details ? *details : unseen));
}

int dovrik_entropy_assess(const uint8_t* samples, size_t n, size_t k,
                          const dovrik_entropy_options_t* options, dovrik_entropy_result_t* result,
                          dovrik_entropy_details_t* details) {
  if (!samples || !result) return -EINVAL;
  if (n < 2) return DOVRIK_ERR_ENTROPY_INSUFFICIENT_DATA;
  const dovrik_entropy_options_t wanted = options ? *options : dovrik_entropy_options_t{};
  dovrik_entropy_source_t source = {{samples, n}, alphabet_of(k)};
  dovrik_entropy_result_t found = {};
  dovrik_entropy_details_t seen = {};
  // When skipped, the verdict stays false and the full set of estimators applies.
  if (wanted.run_iid && n >= DOVRIK_ENTROPY_IID_MIN) {
    const auto verdict = dovrik_entropy_iid_run(source.samples, wanted.permutations);
    found.iid_passed = verdict.passed;
    found.iid_total = verdict.total;
    found.iid = verdict.passed == verdict.total;
  }
  bool any_ran = false;
  for (int i = 0; i < DOVRIK_ENTROPY_ESTIMATORS && !dovrik_is_interrupted(); i++) {
    const auto& [name, flags, estimate] = estimators[i];
    // On the IID track only "mcv" is left, so a mask without bit 0 then gives no rows and a
    // minimum of 0.
    if ((wanted.mask && !(wanted.mask >> i & 1)) || (found.iid && !(flags & DOVRIK_ENTROPY_IID)))
      continue;
    const bool applicable = source.k <= 2 || !(flags & DOVRIK_ENTROPY_BINARY_ONLY);
    const double h = applicable ? std::max(0.0, estimate(source, seen)) : 0;
    // Estimators that don't suit the alphabet still get a row, with 0 bits, but stay out of the
    // minimum, which they would pull to 0.
    found.rows[found.nrows++] = {name, h, applicable, flags};
    // The minimum starts at 0, so the first applicable estimate must be taken as it is: 6.2 and
    // then 5.8 give 5.8.
    if (applicable && (!any_ran || h < found.min_H)) found.min_H = h;
    any_ran |= applicable;
  }
  // Checked before anything is copied out, so on an error the caller's structures are unchanged.
  if (dovrik_is_interrupted()) return -EINTR;
  found.total_bits = found.min_H * double(n);
  *result = found;
  if (details) *details = seen;
  return 0;
}

int dovrik_entropy_iid_test(const uint8_t* samples, size_t n, int permutations, bool* iid) {
  if (!samples || !iid) return -EINVAL;
  if (n < DOVRIK_ENTROPY_IID_MIN) return DOVRIK_ERR_ENTROPY_INSUFFICIENT_DATA;
  const auto verdict = dovrik_entropy_iid_run({samples, n}, permutations);
  if (dovrik_is_interrupted()) return -EINTR;
  *iid = verdict.passed == verdict.total;
  return 0;
}

int dovrik_entropy_restart_test(const uint8_t* matrix, size_t rows, size_t cols, size_t k, double h,
                                bool* passed) {
  if (!matrix || !passed || !rows || !cols) return -EINVAL;
  const size_t in_row = most_in_a_line(matrix, rows, cols, cols, 1);
  const size_t in_column = most_in_a_line(matrix, cols, 1, rows, cols);
  if (dovrik_is_interrupted()) return -EINTR;
  // One chance in a hundred of failing a sound source, shared among all that was looked at.
  const double alpha = 0.01 / (double(alphabet_of(k)) * double(rows + cols));
  // The likeliest symbol's chance at h bits: 1 bit gives 0.5. A row is judged over `cols` draws, a
  // column over `rows`.
  const double p = dovrik_math_pow(2, -h);
  *passed = dovrik_entropy_binomial_tail(cols, in_row, p) >= alpha &&
            dovrik_entropy_binomial_tail(rows, in_column, p) >= alpha;
  return 0;
}
