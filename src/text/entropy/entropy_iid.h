// text/entropy/entropy_iid.h — the tests of SP 800-90B, 5: could these samples be independent and
// identically distributed?
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr size_t DOVRIK_ENTROPY_IID_MIN = 1000;  // samples

struct dovrik_entropy_iid_verdict_t {
  int total = 0, passed = 0;  // they could when all have passed; the first failure ends the tests

  bool note(bool pass) { return total++, passed += pass, pass; }
};

// 19 statistics of the first 10,000 samples, each against up to `permutations` (100 to 100,000)
// shuffles of them; then two chi-square tests on all. Worthless after an interrupt.
dovrik_entropy_iid_verdict_t dovrik_entropy_iid_run(std::span<const uint8_t> samples,
                                                    int permutations);

// The second half alone (entropy_iid_chisq.cpp).
void dovrik_entropy_iid_chisq(std::span<const uint8_t> samples,
                              dovrik_entropy_iid_verdict_t* verdict);
