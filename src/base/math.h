// base/math.h — the double-precision functions that estimators, pictures and pages share. Each is
// its namesake of the C library, errno included, and safe from any thread.
#pragma once

#include <cmath>
#include <limits>

// clang-format off
inline double dovrik_math_sqrt(double x) { return std::sqrt(x); }
inline double dovrik_math_pow(double x, double y) { return std::pow(x, y); }
inline double dovrik_math_exp(double x) { return std::exp(x); }
inline double dovrik_math_log(double x) { return std::log(x); }
inline double dovrik_math_log2(double x) { return std::log2(x); }
inline double dovrik_math_log10(double x) { return std::log10(x); }
inline double dovrik_math_log1p(double x) { return std::log1p(x); }
inline double dovrik_math_tgamma(double x) { return std::tgamma(x); }
inline double dovrik_math_fabs(double x) { return std::fabs(x); }
inline double dovrik_math_floor(double x) { return std::floor(x); }
inline double dovrik_math_ceil(double x) { return std::ceil(x); }
inline double dovrik_math_trunc(double x) { return std::trunc(x); }
inline double dovrik_math_round(double x) { return std::round(x); }
inline double dovrik_math_fmod(double x, double y) { return std::fmod(x, y); }
inline double dovrik_math_nan() { return std::numeric_limits<double>::quiet_NaN(); }
inline double dovrik_math_inf() { return std::numeric_limits<double>::infinity(); }
// clang-format on

inline double dovrik_math_lgamma(double x) {
  int sign;  // lgamma would leave it in a variable that all threads share
  return lgamma_r(x, &sign);
}
