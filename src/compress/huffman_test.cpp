/*
 * Checks lengths, codes and decoding tables against each other and against small cases worked out
 * by hand. The round trip derives the codes and the table separately from the same lengths, so
 * symbols only come back in order if both number them alike.
 */
#include "compress/huffman.h"

#include <algorithm>
#include <vector>

#include "selftest/tap.h"

namespace {

// Writes every symbol that has a code and reads them back.
template <dovrik_bit_order_t order>
bool round_trip(const std::vector<uint8_t>& lengths, int root_bits) {
  std::vector<uint32_t> codes(lengths.size());
  dovrik_huffman_codes(lengths, order, codes.data());
  // Three bytes hold the longest code, which has 20 bits.
  std::vector<uint8_t> coded(3 * lengths.size() + 9);
  dovrik_bit_writer_t<order> writer{coded.data()};
  for (size_t i = 0; i < lengths.size(); i++)
    if (lengths[i]) writer.write(codes[i], lengths[i]);
  writer.align();

  std::vector<uint32_t> table(dovrik_huffman_table_size(lengths.size(), root_bits, 20));
  if (!dovrik_huffman_build(lengths, nullptr, order, root_bits, table)) return false;
  dovrik_source_t source = dovrik_source_from_memory(coded.data(), writer.next - coded.data());
  dovrik_bit_reader_t<order> reader{&source};
  for (size_t i = 0; i < lengths.size(); i++)
    if (lengths[i] && dovrik_huffman_decode(reader, table.data(), root_bits) != int(i))
      return false;
  // Only the padding of the last byte may be left over.
  return !reader.overrun() && !reader.has(8);
}

}  // namespace

int test_huffman() {
  constexpr auto low = dovrik_bit_order_t::low_first, high = dovrik_bit_order_t::high_first;
  uint8_t small[5];
  dovrik_huffman_lengths(std::vector<uint32_t>{1, 0, 8, 2, 1}, 15, small);
  dovrik_test_ok(std::vector<int>(small, small + 5) == std::vector{3, 0, 1, 2, 3},
                 "frequent symbols get short codes, absent ones none");

  std::vector<uint32_t> steep{1, 1};  // Fibonacci numbers make the deepest tree
  while (steep.size() < 40) steep.push_back(steep.back() + steep.end()[-2]);
  // The added ones make 300 symbols, more than 2^8, so 9 is the tightest limit that can hold them.
  steep.resize(300, 1);
  for (const int limit : {9, 15, 20}) {
    std::vector<uint8_t> lengths(steep.size());
    dovrik_huffman_lengths(steep, limit, lengths.data());
    bool sound = *std::max_element(lengths.begin(), lengths.end()) <= limit;
    // With limit 9, a root of 10 holds every code in the first table, while a root of 6 needs
    // second tables.
    for (const int root : {6, 10})
      sound &= round_trip<low>(lengths, root) && round_trip<high>(lengths, root);
    dovrik_test_ok(sound, "a limited code is read back in both orders");
  }

  uint32_t table[dovrik_huffman_table_size(3, 5, 8)];
  // The two codes of one bit already use up all the space, so there is none for a third.
  dovrik_test_ok(!dovrik_huffman_build(std::vector<uint8_t>{1, 1, 8}, nullptr, low, 5, table),
                 "too many codes are refused");
  bool invalid = dovrik_huffman_build(std::vector<uint8_t>{1, 0, 8}, nullptr, high, 5, table);
  // The codes are 0 and 10000000. 0xFF begins with 11111, a gap in the first table; 0x81 begins
  // with 10000, which is a link, and its last bits 001 meet a gap in the second.
  for (const char* no_code : {"\xFF", "\x81"}) {
    dovrik_source_t source = dovrik_source_from_memory(no_code, 1);
    dovrik_bit_reader_t<high> reader{&source};
    invalid &= dovrik_huffman_decode(reader, table, 5) == -1;
  }
  dovrik_test_ok(invalid, "the gaps of an incomplete code are no symbols");
  return dovrik_test_done();
}
