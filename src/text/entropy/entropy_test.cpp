/*
 * Checks the entropy estimators, the IID test, the restart test and the chi-square critical values
 * against fixed expectations. The samples come from a deterministic cipher stream, so the figures
 * can be pinned to four decimals. Three groups of checks run one after the other and report
 * through the TAP helpers, whose plan must equal the number of checks made.
 */
#include "text/entropy/entropy.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include "base/io_interrupt.h"
#include "selftest/tap.h"
#include "text/entropy/entropy_statistics.h"

namespace {

using bytes_t = std::vector<uint8_t>;

// AES-128 in counter mode, key and counter zero; each byte taken modulo k.
bytes_t noise(size_t count, unsigned k = 256) {
  const uint8_t zero[16] = {};
  bytes_t bytes(count);
  int written;
  EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
  EVP_EncryptInit(cipher, EVP_aes_128_ctr(), zero, zero);
  // The buffer starts as zeros and is encrypted in place, which leaves the bare key stream. A
  // shorter request therefore yields a prefix of a longer one.
  EVP_EncryptUpdate(cipher, bytes.data(), &written, bytes.data(), int(count));
  EVP_CIPHER_CTX_free(cipher);
  // 256 leaves the bytes as they are. With k = 20 the values 0 to 15 are slightly likelier than 16
  // to 19, 13 against 12 of the 256 byte values.
  for (uint8_t& byte : bytes) byte %= k;
  return bytes;
}

bytes_t digits(std::string_view text) {
  bytes_t bytes;
  for (const char digit : text) bytes.push_back(digit - '0');
  return bytes;
}

void test_estimates() {
  const bytes_t bytes = noise(10000), bits = noise(10000, 2), same(10000, 1);
  const bytes_t example = digits("01120122010110221021");  // this and the next are the standard's
  const bytes_t example_bits = digits("1000111001010101110011000111001010101110");
  bytes_t periodic(300000);
  // The first 100 bytes of the noise over and over, 3000 times, so a good predictor finds almost
  // nothing new.
  for (size_t i = 0; i < periodic.size(); i++) periodic[i] = bytes[i % 100];
  const struct {
    const char* estimator;
    const bytes_t& samples;
    size_t k;
    // Half a unit of the fourth decimal. The first three figures have three decimals and so get
    // 0.0005.
    double h, within = 0.00005;
  } cases[] = {
      {"mcv", example, 3, 0.536, 0.0005},
      {"collision", example_bits, 2, 0.448, 0.0005},
      {"markov", example_bits, 2, 0.761, 0.0005},
      {"mcv", bytes, 256, 7.0546},
      {"t-tuple", bytes, 256, 7.0546},
      {"lrs", bytes, 256, 7.1492},
      {"multimcw", bytes, 256, 7.4341},
      {"lag", bytes, 256, 7.7094},
      {"multimmc", bytes, 256, 7.5046},
      {"lz78y", bytes, 256, 6.6357},
      {"markov", bits, 2, 0.9754},
      {"compression", bits, 2, 0.6310},
      {"lrs", bits, 2, 0.9332},
      {"multimmc", bits, 2, 0.9661},
      {"lz78y", bits, 2, 0.9637},
      {"collision", bytes, 2, 8},
      {"lag", periodic, 256, 0, 0.001},
      {"t-tuple", periodic, 256, 0, 0.001},
  };
  for (const auto& c : cases) {
    // One bit of the mask selects one estimator, so the minimum over the rows is that estimator's
    // own figure.
    const dovrik_entropy_options_t only = {
        .run_iid = false, .mask = 1u << dovrik_entropy_estimator_find(c.estimator)};
    dovrik_entropy_result_t result = {};
    dovrik_entropy_assess(c.samples.data(), c.samples.size(), c.k, &only, &result, nullptr);
    // Any other number of rows becomes -1, which lies outside the tolerance of each expected
    // figure.
    const double h = result.nrows == 1 ? result.min_H : -1;
    dovrik_test_ok(dovrik_math_fabs(h - c.h) <= c.within,
                   (std::string(c.estimator) + " gives " + std::to_string(h)).c_str());
  }
  dovrik_entropy_details_t details = {};
  const auto alone = [&](const bytes_t& samples, size_t n, int index) {
    return dovrik_entropy_estimate_one(samples.data(), n, 0, index, &details);
  };
  // The order of the operands counts: `details` is shared by the calls, and p_hat is read right
  // after the run over the constant, before the next call can write to it.
  dovrik_test_ok(alone(bytes, bytes.size(), 0) > 7 && alone(same, same.size(), 0) < 0.001 &&
                     details.mcv.p_hat == 1 && alone(bytes, 1, 0) == 0 &&
                     alone(bytes, bytes.size(), DOVRIK_ENTROPY_ESTIMATORS) == 0,
                 "one estimator runs alone");
  dovrik_entropy_result_t result;
  const dovrik_entropy_options_t no_iid = {.run_iid = false};
  dovrik_test_ok(
      dovrik_entropy_assess(same.data(), same.size(), 2, &no_iid, &result, nullptr) == 0 &&
          std::all_of(result.rows, result.rows + 10, [](auto row) { return row.h < 0.001; }),
      "no estimator finds entropy in a constant");
}

bool is_iid(const bytes_t& samples) {
  bool iid = false;
  // True only when the call returns 0 and also sets its flag.
  return dovrik_entropy_iid_test(samples.data(), samples.size(), 1000, &iid) == 0 && iid;
}

void test_iid() {
  bytes_t die = noise(20000, 20), echo = noise(5000), drift = noise(40000, 16);
  // Bytes 8, 28, 48 and so on repeat the one 8 places before: 250 of the 5000.
  for (size_t i = 8; i < echo.size(); i += 20) echo[i] = echo[i - 8];
  // Only the last 5000 of 40000 samples are sorted; the first 35000 stay noise.
  std::sort(drift.end() - 5000, drift.end());
  dovrik_test_ok(is_iid(die) && is_iid(noise(20000, 2)) && is_iid(bytes_t(1000, 7)),
                 "a die, a coin and a constant are IID");
  dovrik_test_ok(!is_iid(echo), "an echo is not");
  dovrik_test_ok(!is_iid(drift), "nor is order beyond the samples that are shuffled");

  // Degrees of freedom and the value for alpha = 0.001. The row with 1001 takes the closed
  // formula, the others the bisection.
  constexpr double critical[][2] = {
      {1, 10.828}, {9, 27.877}, {345, 431.9}, {567, 676.8}, {1001, 1145}};
  dovrik_test_ok(
      std::all_of(std::begin(critical), std::end(critical),
                  [](const auto& row) {
                    return dovrik_math_fabs(dovrik_entropy_chisq_critical(row[0], 0.001) / row[1] -
                                            1) < 0.0005;
                  }),
      "critical values of chi-square");

  dovrik_entropy_result_t result;
  int flag = 1;
  // The flag is already 1 when the scope takes it, so checks that need a full run stand before
  // this line.
  const dovrik_interrupt_scope_t interrupted(&flag);
  dovrik_test_ok(dovrik_entropy_assess(die.data(), die.size(), 0, nullptr, &result, nullptr) == -4,
                 "an interrupted assessment gives no figure");
}

bool restarts_pass(const bytes_t& matrix, size_t rows, size_t k, double h) {
  bool passed = false;
  // The row length follows from the size: 10000 samples in 100 rows make 100 columns, 2000 in 2
  // rows make 1000.
  return dovrik_entropy_restart_test(matrix.data(), rows, matrix.size() / rows, k, h, &passed) ==
             0 &&
         passed;
}

void test_restarts() {
  bytes_t bits = noise(10000, 2);
  dovrik_test_ok(restarts_pass(bits, 100, 2, 0.9) && restarts_pass(noise(2000), 2, 256, 7),
                 "sound restarts pass, also few");
  // Changes at most 100 of the 10000 bits, the first of each row, so the pattern shows down the
  // first column and hardly along the rows.
  for (size_t row = 0; row < 100; row++) bits[100 * row] = 1;
  dovrik_test_ok(!restarts_pass(bits, 100, 2, 0.9), "restarts that all begin alike fail");
}

}  // namespace

int test_entropy() {
  // 18 cases and 2 more checks of estimates, 5 around the IID test, 2 of restarts. A new case or
  // check must raise this number.
  dovrik_test_plan(27);
  test_estimates();
  test_iid();
  test_restarts();
  return dovrik_test_done();
}
