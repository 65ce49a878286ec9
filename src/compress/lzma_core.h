// compress/lzma_core.h — the LZMA decoder proper, which LZMA and LZMA2 streams drive.
#pragma once

#include "compress/compress_lzma.h"

struct dovrik_compress_lzma_decoder_t {
  // `run` may read this far beyond the end of its input.
  static constexpr size_t input_slack = 32;

  dovrik_compress_lzma_props_t props;

  // Output and history in one ring, somewhat larger than the dictionary.
  uint8_t* window = nullptr;
  size_t window_size = 0;
  size_t position = 0;
  bool wrapped = false;

  const uint8_t* input;
  uint32_t range, code;
  uint32_t state, reps[4];  // the latest distances, less one
  uint32_t pending;         // bytes left of a match
  bool end_marker;

  struct length_model_t {
    uint16_t choice, choice2;
    uint16_t low[16][8], middle[16][8], high[256];
  };
  struct {
    uint16_t is_match[12][16], is_long_rep0[12][16];
    uint16_t is_rep[12], is_not_rep0[12], is_not_rep1[12], is_not_rep2[12];
    uint16_t slots[4][64], near_bits[128], align_bits[16];
    length_model_t match_length, rep_length;
    uint16_t literals[16][0x300];
  } models;

  // Sets the dictionary's size and empties the history. False when memory runs out.
  bool set_dictionary(dovrik_arena_t* arena, uint32_t size);
  void reset_models();

  // Starts the range decoder on five bytes.
  void start(const uint8_t* data);

  // Where the next output goes. Lowers *len to what may go there in one piece.
  uint8_t* make_room(uint64_t* len);

  // Decodes until `len` bytes (from make_room) are out, the end marker came, or `input` is beyond
  // `input_end`; a symbol that begins there or before needs at most input_slack bytes.
  int run(const uint8_t* input_end, size_t len);
};
