// text/entropy/entropy.h — the min-entropy of a noise source by NIST SP 800-90B.
//
// A sample is one byte, below the size k of the alphabet; 0 and sizes above 256 mean 256. Samples
// that pass the tests for being independent and identically distributed (IID, entropy_iid.h) are
// judged by their most common value alone, others by the least of ten estimates
// (entropy_estimators.h). The same input always gives the same result. An interrupt of the thread
// ends the work with -4.
#pragma once

#include <cstddef>
#include <cstdint>

enum { DOVRIK_ERR_ENTROPY_INSUFFICIENT_DATA = -1090 };

inline constexpr double Z_99 = 2.575829303548901;  // the normal distribution's 0.995 quantile

enum : uint32_t {
  DOVRIK_ENTROPY_NON_IID = 1,  // the tracks that an estimator runs on
  DOVRIK_ENTROPY_IID = 2,
  DOVRIK_ENTROPY_BINARY_ONLY = 4,
};

inline constexpr int DOVRIK_ENTROPY_ESTIMATORS = 10;

struct dovrik_entropy_options_t {
  bool run_iid = true;  // where there are 1000 samples
  int permutations = 10000;
  uint32_t mask = 0;  // a bit for each estimator, by its index; 0: all
};

struct dovrik_entropy_result_t {
  int iid_passed, iid_total;
  bool iid;  // the verdict, and with it the track
  struct row_t {
    const char* name;
    double h;  // bits a sample
    bool applicable;
    uint32_t flags;
  } rows[DOVRIK_ENTROPY_ESTIMATORS];  // of the chosen estimators on the track
  int nrows;
  double min_H;  // 0 when no estimator ran
  double total_bits;
};

// What the estimators found on their way, by the standard's names.
struct dovrik_entropy_details_t {
  struct {
    uint64_t max_freq;
    double p_hat, p_upper;
  } mcv;
  struct {
    int binary_only;  // 1: it met a sample above 1 and gave up
    double mean, stddev, mean_lower;
  } collision;
  struct {
    int binary_only;
    double P0, P1, P00, P01, P10, P11;
  } markov;
  struct {
    int binary_only;
    double mean_log, stddev_log, mean_lower;
  } compression;
  struct {
    int t;
    double p_hat, p_upper;
  } t_tuple;
  struct {
    int U, V;
    double p_hat, p_upper;
  } lrs;
  struct predictor_t {
    double p_global, p_global_upper, p_local;
    int longest_run;
  } multimcw, lag, multimmc, lz78y;
};

// The index of "mcv", "collision", "markov", "compression", "t-tuple", "lrs", "multimcw", "lag",
// "multimmc" or "lz78y"; else -1.
int dovrik_entropy_estimator_find(const char* name);

// One estimate in bits a sample; 0 for bad arguments. `details` may be null, here and below.
double dovrik_entropy_estimate_one(const uint8_t* samples, size_t n, size_t k, int index,
                                   dovrik_entropy_details_t* details);

// 0, -22, -4, or -1090 for fewer than 2 samples. `options` may be null.
int dovrik_entropy_assess(const uint8_t* samples, size_t n, size_t k,
                          const dovrik_entropy_options_t* options, dovrik_entropy_result_t* result,
                          dovrik_entropy_details_t* details);

// The same codes; it takes 1000 samples.
int dovrik_entropy_iid_test(const uint8_t* samples, size_t n, int permutations, bool* iid);

// The sanity check on a matrix with one row a restart: fails when a symbol is more common in a row
// or column than a source of `h` bits a sample can explain. 0, -22 or -4.
int dovrik_entropy_restart_test(const uint8_t* matrix, size_t rows, size_t cols, size_t k, double h,
                                bool* passed);
