/*
 * Compares the block sort with its plain definition: sort every rotation as a string, take the
 * last bytes, find the block again. The inputs run from all short blocks of two letters to long
 * texts, and each goes through the same comparison.
 */
#include "compress/block_sort.h"

#include "compress/codec_testing.h"
#include "selftest/tap.h"

namespace {

bool agrees_with_plain_sort(const std::string& block) {
  const std::string twice = block + block;
  std::vector<std::string_view> rotations;
  for (size_t i = 0; i < block.size(); i++) rotations.emplace_back(&twice[i], block.size());
  std::sort(rotations.begin(), rotations.end());
  std::string want;
  for (const std::string_view rotation : rotations) want += rotation.back();

  std::vector<uint8_t> got(block.begin(), block.end());
  std::vector<int32_t> scratch(dovrik_block_sort_scratch(block.size()));
  const uint32_t origin = dovrik_block_sort(got.data(), got.size(), scratch.data());
  // Compares contents, not places: the rotations of "abab" at 0 and 2 are equal, and either may be
  // the origin.
  return std::string(got.begin(), got.end()) == want && rotations[origin] == block;
}

}  // namespace

int test_block_sort() {
  bool all = true;
  for (unsigned number = 2; number < 1 << 13; number++) {
    std::string block;
    // The binary digits below the leading 1, lowest first: 6 is 110 and gives "ab"; 8191 gives
    // twelve letters.
    for (unsigned rest = number; rest > 1; rest /= 2) block += rest & 1 ? 'b' : 'a';
    all &= agrees_with_plain_sort(block);
  }
  dovrik_test_ok(all, "every block of up to twelve times two letters");

  std::string fibonacci = "ab";
  for (std::string before = "a"; fibonacci.size() < 5000; fibonacci.swap(before))
    before = fibonacci + before;
  dovrik_test_ok(agrees_with_plain_sort(fibonacci), "a text that makes the sort go deepest");
  dovrik_test_ok(agrees_with_plain_sort(dovrik_codec_testing::prose(20000)) &&
                     agrees_with_plain_sort(dovrik_codec_testing::noise(20000)),
                 "text and noise");
  return dovrik_test_done();
}
