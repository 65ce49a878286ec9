// text/entropy/entropy_statistics.h — the distributions that estimates and tests are judged by.
#pragma once

#include <cstddef>

#include "base/math.h"

// The upper end of the 99 % confidence interval of a share `p` seen in `n` samples.
double dovrik_entropy_proportion_upper(double p, size_t n);

// The chance of `least` or more hits in `n` tries of chance `p` each.
double dovrik_entropy_binomial_tail(size_t n, size_t least, double p);

// The regularised upper incomplete gamma function Q(a, x).
double dovrik_entropy_gamma_q(double a, double x);

// What a chi-square variable exceeds with the chance `alpha`; -1 for arguments out of range.
double dovrik_entropy_chisq_critical(double df, double alpha);

// Where `too_high`, which is false up to some point and true from there on, changes.
template <class F>
double dovrik_entropy_bisect(double low, double high, double precision, F too_high) {
  for (int round = 0; round < 100 && high - low >= precision; round++) {
    const double middle = (low + high) / 2;
    (too_high(middle) ? high : low) = middle;
  }
  return (low + high) / 2;
}
