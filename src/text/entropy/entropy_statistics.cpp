/*
 * Computes tail probabilities and critical values in double arithmetic, without shared state. The
 * core is the upper incomplete gamma function, which sums a power series or evaluates a continued
 * fraction depending on how x compares with a + 1. The chi-square critical value is found by
 * bisecting on that function, or from a closed formula when there are more than 1000 degrees of
 * freedom.
 */
#include "text/entropy/entropy_statistics.h"

#include <algorithm>

#include "text/entropy/entropy.h"

namespace {

constexpr int max_steps = 1000;

// P(a, x) and Q(a, x), each without the factor x^a e^-x / Γ(a).
double lower_series(double a, double x) {
  // The first ratio is x / (a + 1), below 1 for the x that reach this series, so the terms shrink
  // from the start.
  double term = 1 / a, sum = term;
  for (int i = 1; i < max_steps && term >= sum * 1e-15; i++) sum += term *= x / (a + i);
  return sum;
}

double upper_fraction(double a, double x) {
  const auto not_zero = [](double v) { return dovrik_math_fabs(v) < 1e-300 ? 1e-300 : v; };
  // Lentz's method: c and d are running ratios whose product refines `value`. As x is at least a +
  // 1 here, the first b is at least 2.
  double b = x + 1 - a, c = 1e300, d = 1 / b, value = d;
  for (int i = 1; i < max_steps; i++) {
    const double numerator = -i * (i - a);
    b += 2;
    d = 1 / not_zero(b + numerator * d);
    c = not_zero(b + numerator / c);
    value *= c * d;
    if (dovrik_math_fabs(c * d - 1) < 1e-15) break;
  }
  return value;
}

// The approximation of Wilson and Hilferty; the normal quantile by Abramowitz and Stegun, 26.2.23.
double critical_for_many(double df, double alpha) {
  const double t = dovrik_math_sqrt(-2 * dovrik_math_log(alpha));
  const double z = t - (2.515517 + t * (0.802853 + t * 0.010328)) /
                           (1 + t * (1.432788 + t * (0.189269 + t * 0.001308)));
  const double v = 2 / (9 * df);
  return df * dovrik_math_pow(1 - v + z * dovrik_math_sqrt(v), 3);
}

}  // namespace

double dovrik_entropy_proportion_upper(double p, size_t n) {
  // One sample would divide by zero, so it gets the widest bound. For p = 0.5 and n = 101 the
  // margin is 0.05 * Z_99.
  return n < 2 ? 1 : std::min(1.0, p + Z_99 * dovrik_math_sqrt(p * (1 - p) / double(n - 1)));
}

double dovrik_entropy_binomial_tail(size_t n, size_t least, double p) {
  if (least == 0 || p >= 1) return 1;
  const auto log_factorial = [](size_t i) { return dovrik_math_lgamma(double(i) + 1); };
  double sum = 0;
  for (size_t hits = least; hits <= n; hits++) {
    const double term = dovrik_math_exp(
        log_factorial(n) - log_factorial(hits) - log_factorial(n - hits) +
        double(hits) * dovrik_math_log(p) + double(n - hits) * dovrik_math_log1p(-p));
    sum += term;
    // Before the mean the terms still grow, so a small one there does not end the sum.
    if (double(hits) > p * double(n) && term <= sum * 1e-12) break;
  }
  return std::min(sum, 1.0);
}

double dovrik_entropy_gamma_q(double a, double x) {
  if (a <= 0 || x <= 0) return 1;
  // In logarithms: Γ(a) alone overflows above 171.
  const double factor = dovrik_math_exp(a * dovrik_math_log(x) - x - dovrik_math_lgamma(a));
  // For a = 1, x = 1 the series gives 1 - 0.632 = 0.368, which is e^-1.
  const double q = x < a + 1 ? 1 - factor * lower_series(a, x) : factor * upper_fraction(a, x);
  return std::clamp(q, 0.0, 1.0);
}

double dovrik_entropy_chisq_critical(double df, double alpha) {
  if (!(df > 0 && alpha > 0 && alpha < 1)) return -1;
  if (df > 1000) return critical_for_many(df, alpha);
  const auto beyond = [&](double x) { return dovrik_entropy_gamma_q(df / 2, x / 2) < alpha; };
  // Mean plus eight standard deviations plus 50; doubled while a tiny alpha still lies further
  // out, since bisection needs `beyond` to hold at the upper end.
  double high = df + 8 * dovrik_math_sqrt(2 * df) + 50;
  for (int i = 0; i < 10 && !beyond(high); i++) high *= 2;
  return dovrik_entropy_bisect(0, high, 1e-10, beyond);
}
