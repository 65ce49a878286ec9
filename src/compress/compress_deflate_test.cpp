/*
 * Checks the raw DEFLATE reader, writer and one-shot calls against short hand-made streams, round
 * trips and generated text, then the decoder that works on the caller's buffers. One packed text
 * serves both the one-shot and the stepwise checks. A single decoder runs the later checks in
 * turn, so each of them resets it first.
 */
#include "compress/compress_deflate.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

namespace {

template <int level>
dovrik_sink_t* writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_compress_deflate_writer(arena, out, level);
}

// Decodes with at most so many new bytes of input and of room a call.
result_t in_steps(dovrik_compress_deflate_decoder_t* decoder, const std::string& packed,
                  size_t input_step, size_t room) {
  dovrik_compress_deflate_decoder_reset(decoder);
  result_t result;
  std::string piece(room, 0);
  // `known` is how much input the decoder may see: nothing at first, then a step more whenever it
  // asks. Damage has the same code as a lack of input, so the loop feeds the rest and returns that
  // code once `packed` is used up.
  for (size_t position = 0, known = 0;;) {
    size_t produced;
    result.rc = dovrik_compress_deflate_decode(decoder, packed.data(), known, piece.data(), room,
                                               &produced, &position);
    result.bytes.append(piece, 0, produced);
    if (result.rc == DOVRIK_ERR_DEFLATE_DATA && known < packed.size())
      known = std::min(packed.size(), known + input_step);
    else if (result.rc != DOVRIK_ERR_COMPRESS_FULL)
      return result;
  }
}

}  // namespace

int test_compress_deflate() {
  constexpr auto reader = dovrik_compress_deflate_reader;
  // Bits are read lowest first. 03 02 00 is a final block in the fixed code, then 0000001 for
  // length 3 and 00000 for distance 1, with no byte written yet to copy.
  static constexpr case_t cases[] = {
      {"a stored block", "01 05 00 FA FF 'Hello'", 0, "Hello"},
      {"a match that overlaps itself", "4B 04 02 00", 0, "aaaa"},
      {"a stored block whose two sizes differ", "01 05 00 FA FE 'Hello'", DOVRIK_ERR_DEFLATE_DATA},
      {"block type 3", "07 00", DOVRIK_ERR_DEFLATE_DATA},
      {"a match before the start", "03 02 00", DOVRIK_ERR_DEFLATE_DISTANCE},
      {"the same with input to spare", "03 02 00 '0123456789012345678901234567890123456789'",
       DOVRIK_ERR_DEFLATE_DISTANCE},
      {"distance code 30", "4B 04 3E 00", DOVRIK_ERR_DEFLATE_DISTANCE},
      {"length code 286", "1B 03 00", DOVRIK_ERR_DEFLATE_LENGTH},
      {"too many codes in a header", "05 00 92 04", DOVRIK_ERR_DEFLATE_HUFFMAN},
      {"a repeat of no length", "05 00 02 24 00", DOVRIK_ERR_DEFLATE_HUFFMAN},
  };
  check_cases(reader, cases);
  check_round_trips(writer<0>, reader);
  check_round_trips(writer<1>, reader);
  check_round_trips(writer<9>, reader);
  check_cuts(reader, encode(writer<6>, prose(500)));

  dovrik_test_ok(one_shot(dovrik_compress_deflate_compress, "").bytes == bytes("01 00 00 FF FF") &&
                     one_shot(dovrik_compress_deflate_compress, "Hello, DEFLATE!").bytes ==
                         bytes("01 0F 00 F0 FF 'Hello, DEFLATE!'"),
                 "short inputs are stored");
  // Stored pieces hold up to 65535 bytes and cost 5 each: 25 for each of the two blocks of 256 KiB
  // and 10 for the rest, 60 in all.
  dovrik_test_ok(encode(writer<6>, noise(600000)).size() < 600100, "noise does not grow");

  const std::string plain = prose(400000);
  const std::string packed = one_shot(dovrik_compress_deflate_compress, plain).bytes;
  size_t consumed = 0;
  dovrik_test_ok(packed.size() < plain.size() / 2 &&
                     one_shot(dovrik_compress_deflate_decompress, packed + noise(99), &consumed) ==
                         result_t{0, plain} &&
                     consumed == packed.size(),
                 "text shrinks, and the end of its stream is found to the byte");

  dovrik_arena_scope_t arena;
  dovrik_compress_deflate_decoder_t* decoder;
  dovrik_compress_deflate_decoder_alloc(arena, &decoder);
  dovrik_test_ok(in_steps(decoder, packed, 1, 1) == result_t{0, plain} &&
                     in_steps(decoder, packed, 1000, 700) == result_t{0, plain} &&
                     in_steps(decoder, packed, 1 << 20, plain.size()) == result_t{0, plain},
                 "decoding goes on exactly where input or room ran out");
  // Behind each bad header of type 3 stands a valid empty final block, from the second byte in one
  // and the fourth bit in the other. A decoder that went on past the damage could end with 0.
  dovrik_test_ok(
      in_steps(decoder, bytes("06 01 00 00 FF FF"), 1, 9).rc == DOVRIK_ERR_DEFLATE_DATA &&
          in_steps(decoder, bytes("1E 00"), 1, 9).rc == DOVRIK_ERR_DEFLATE_DATA,
      "damage is not forgotten when more input comes");

  const std::string stream = bytes("4B 04 02 00");
  char out[9];
  size_t produced, position = 1;
  uint32_t left;
  int left_count;
  dovrik_compress_deflate_decoder_reset(decoder);
  // The count of 8 covers 4B, the byte that `position` has passed; the F above it must have no
  // effect. The stream uses 30 of its 32 bits, which leaves two.
  dovrik_compress_deflate_decoder_set_bits(decoder, 0xF4B, 8);
  const int rc = dovrik_compress_deflate_decode(decoder, stream.data(), stream.size(), out,
                                                sizeof out, &produced, &position);
  dovrik_compress_deflate_decoder_get_bits(decoder, &left, &left_count);
  dovrik_test_ok(rc == 0 && std::string(out, produced) == "aaaa" && position == 4 && left == 0 &&
                     left_count == 2,
                 "bits that the caller has taken already come first");
  return dovrik_test_done();
}
