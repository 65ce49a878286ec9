// image/image_gif.h — GIF. Reads the first frame on its screen as 3 channels, or 4 when it has a
// transparent colour or leaves some of the screen free. Writes 3 or 4 channels with a fixed palette
// and ignores alpha. image_common.h explains the operations.
#pragma once

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_gif_decode_memory;
dovrik_image_encoder_t dovrik_image_gif_encode_memory;

int dovrik_image_gif_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_gif_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels);

// Decodes `count` indexes. `data` starts at the byte with the minimum code size, which sub-blocks
// follow. DOVRIK_ERR_GIF_LZW for a wrong code and for data that ends before the last index.
int dovrik_image_gif_lzw_decode(const uint8_t* data, size_t len, uint8_t* indexes, size_t count);

// Writes the bare codes for a minimum code size of 8. 2 * count + 256 bytes are always enough;
// DOVRIK_ERR_GIF_WRITE when `capacity` is not.
int dovrik_image_gif_lzw_encode(const uint8_t* indexes, size_t count, uint8_t* out, size_t capacity,
                                size_t* out_len);
