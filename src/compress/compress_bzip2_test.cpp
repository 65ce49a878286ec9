// needs: bzip2
#include "compress/compress_bzip2.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

namespace {

// The level is a template argument so that writer<9> is a plain function of arena and sink, as the
// checks take it.
template <int level>
dovrik_sink_t* writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_compress_bzip2_writer(arena, out, level);
}

// In the stream of "a", 4 bytes of header and 6 of magic precede the block's checksum at 10; at 14
// come the bit for randomised and 24 bits of origin. A 1 in byte 16 makes the origin 2, in a block
// of one byte.
void check_damage() {
  const std::string good = encode(writer<9>, "a");
  const auto changed = [&](size_t at, char to) { return std::string(good).replace(at, 1, 1, to); };
  const struct {
    const char* name;
    std::string input;
    result_t want;
  } cases[] = {
      {"all streams are decoded, and zeros may follow", good + good + '\0', {0, "aa"}},
      {"nothing else may", good + "x", {DOVRIK_ERR_COMPRESS_TRAILING}},
      {"a wrong magic", changed(2, '0'), {DOVRIK_ERR_BZIP2_MAGIC}},
      {"a wrong level", changed(3, '0'), {DOVRIK_ERR_BZIP2_BLOCKSIZE}},
      {"a wrong checksum of a block", changed(10, 0), {DOVRIK_ERR_BZIP2_CRC}},
      {"a wrong checksum of the stream", changed(good.size() - 2, 0), {DOVRIK_ERR_BZIP2_CRC}},
      {"a randomised block", changed(14, '\x80'), {DOVRIK_ERR_BZIP2_DATA}},
      {"an origin outside the block", changed(16, 1), {DOVRIK_ERR_BZIP2_BWT}},
      {"a block larger than its level",
       encode(writer<2>, noise(100001)).replace(3, 1, "1"),
       {DOVRIK_ERR_BZIP2_DATA}},
  };
  for (const auto& c : cases)
    dovrik_test_ok(decode(dovrik_compress_bzip2_reader, c.input, 1) == c.want &&
                       one_shot(dovrik_compress_bzip2_decompress, c.input) == c.want,
                   c.name);
}

void check_single_blocks() {
  const std::string plain = prose(2000);
  const std::string stream = one_shot(dovrik_compress_bzip2_compress_block, plain).bytes;
  dovrik_arena_scope_t arena;
  dovrik_compress_bzip2_encoder_t* encoder;
  dovrik_compress_bzip2_decoder_t* decoder;
  dovrik_compress_bzip2_encoder_alloc(9, arena, &encoder);
  dovrik_compress_bzip2_decoder_alloc(arena, &decoder);
  std::string block(4000, 0), back(2000, 0);
  size_t len = 0, produced;
  dovrik_compress_bzip2_encode_block(encoder, arena, plain.data(), 2000, block.data(), 4000, &len);
  // The block equals the stream behind its 4-byte header, save for the last byte, which may hold
  // padding where the stream goes on. The decoder gets the header in a call of its own and keeps
  // its state for the next.
  dovrik_test_ok(
      len > 100 && stream.compare(4, len - 1, block, 0, len - 1) == 0 &&
          dovrik_compress_bzip2_decode(decoder, "BZh9", 4, back.data(), 2000, &produced) == 0 &&
          dovrik_compress_bzip2_decode(decoder, block.data(), len, back.data(), 2000, &produced) ==
              0 &&
          back == plain,
      "a block is written and read apart from its stream");
  // The decoder still expects the rest of the first stream; only after a reset can it take one
  // with its own header.
  dovrik_compress_bzip2_decoder_reset(decoder);
  dovrik_test_ok(
      into_buffer(dovrik_compress_bzip2_decode, decoder, stream, 2000) == result_t{0, plain},
      "a reset gives up the stream that was begun");
  dovrik_test_ok(
      one_shot(dovrik_compress_bzip2_compress_block, std::string(900001, 0)).rc == -EINVAL,
      "one block has its limit");
}

}  // namespace

int test_compress_bzip2() {
  constexpr auto reader = dovrik_compress_bzip2_reader;
  check_round_trips(writer<1>, reader);
  check_cuts(reader, encode(writer<9>, prose(300)));
  check_damage();
  check_single_blocks();
  // Level 0 counts as 6, hence the digit; no block follows, just the end magic and a checksum of
  // 0.
  dovrik_test_ok(encode(writer<0>, "") == bytes("'BZh6' 17 72 45 38 50 90 00 00 00 00"),
                 "the stream of nothing");

  std::string fours, pairs;
  // With its count each group of four takes five places, 300,000 in all, against 100,000 in a
  // level 1 block. Shifts of 0 to 4 bytes move the first block's end through all five.
  for (int i = 0; i < 60000; i++) fours.append(4, static_cast<char>(i));
  // 900,000 bytes with period 2 fill a level 9 block to the last place.
  for (int i = 0; i < 450000; i++) pairs += "ab";
  bool back = decode(reader, encode(writer<9>, pairs)).bytes == pairs;
  for (const char* shift : {"", "x", "xy", "xyz", "wxyz"})
    back &= decode(reader, encode(writer<1>, shift + fours)).bytes == shift + fours;
  dovrik_test_ok(back, "a periodic block, and runs that straddle the end of a block");
  check_peer_writes("bzip2 -9", reader);
  check_peer_reads("bzip2 -d", writer<3>);
  return dovrik_test_done();
}
