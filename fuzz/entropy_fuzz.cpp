// Every estimate of a short input is finite and not negative. The first byte is the alphabet.
#include <cmath>
#include <vector>

#include "fuzz.h"
#include "text/entropy/entropy.h"

DOVRIK_FUZZ(input) {
  if (input.empty()) return;
  const size_t k = uint8_t(input[0]) + 1;
  std::vector<uint8_t> samples;
  for (const uint8_t byte : input.substr(1)) samples.push_back(byte % k);
  for (int index = 0; index < DOVRIK_ENTROPY_ESTIMATORS; index++) {
    const double h = dovrik_entropy_estimate_one(samples.data(), samples.size(), k, index, nullptr);
    dovrik_fuzz_require(std::isfinite(h) && !std::signbit(h) && h <= 8);
  }
}
