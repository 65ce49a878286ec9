// Every estimate of a short input is finite and not negative. The first byte is the alphabet.
#include <cmath>
#include <vector>

#include "fuzz.h"
#include "text/entropy/entropy.h"

DOVRIK_FUZZ(input) {
  if (input.size() < 3) return;
  const size_t k = uint8_t(input[0]) + 1;
  std::vector<uint8_t> samples;
  for (const uint8_t byte : input.substr(1)) samples.push_back(byte % k);
  const dovrik_entropy_options_t no_iid = {.run_iid = false};
  dovrik_entropy_result_t result;
  dovrik_fuzz_require(
      dovrik_entropy_assess(samples.data(), samples.size(), k, &no_iid, &result, nullptr) == 0);
  for (const auto& row : result.rows)
    dovrik_fuzz_require(std::isfinite(row.h) && !std::signbit(row.h) && row.h <= 8);
}
