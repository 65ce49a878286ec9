// image/image_png.h — PNG of eight bits, without palette and interlacing; 1 to 4 channels both
// ways. A transparent colour becomes an alpha channel. image_common.h explains the operations.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_png_decode_memory;
dovrik_image_encoder_t dovrik_image_png_encode_memory;

int dovrik_image_png_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_png_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels);

// What filter 4 predicts a byte to be, from its three neighbours. PDF streams use it too.
inline int dovrik_png_paeth(int left, int above, int corner) {
  const int from_left = abs(above - corner), from_above = abs(left - corner);
  const int from_corner = abs(left + above - 2 * corner);
  const int nearer = from_above < from_left ? above : left;
  return from_corner < std::min(from_left, from_above) ? corner : nearer;
}
