// text/entropy/entropy_estimators.h — the ten estimators of SP 800-90B, 6.3. Each takes at least
// two samples, returns bits a sample and fills its own part of the details.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "text/entropy/entropy.h"

// How the tuples of each length repeat, up to the longest one that does. Entry 0 is unused.
struct dovrik_entropy_tuples_t {
  std::vector<uint32_t> most;   // occurrences of the most common one
  std::vector<uint64_t> pairs;  // of places that hold the same one
};

struct dovrik_entropy_source_t {
  std::span<const uint8_t> samples;
  size_t k;                                            // 1 to 256
  std::optional<dovrik_entropy_tuples_t> tuples = {};  // the first of t-tuple and LRS counts them
};

using dovrik_entropy_estimator_fn = double(dovrik_entropy_source_t& source,
                                           dovrik_entropy_details_t& details);

// entropy_estimators.cpp. The three for bits give 8 for other samples; the two on tuples look at
// the first million.
dovrik_entropy_estimator_fn dovrik_entropy_est_mcv, dovrik_entropy_est_collision,
    dovrik_entropy_est_markov, dovrik_entropy_est_compression, dovrik_entropy_est_t_tuple,
    dovrik_entropy_est_lrs;

// entropy_estimators_predict.cpp. They look at the first 100,000 samples.
dovrik_entropy_estimator_fn dovrik_entropy_est_multimcw, dovrik_entropy_est_lag,
    dovrik_entropy_est_multimmc, dovrik_entropy_est_lz78y;
