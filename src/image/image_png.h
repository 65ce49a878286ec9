// image/image_png.h — PNG of eight bits, without palette and interlacing; 1 to 4 channels both
// ways. A transparent colour becomes an alpha channel. image_common.h explains the operations.
#pragma once

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_png_decode_memory;
dovrik_image_encoder_t dovrik_image_png_encode_memory;

int dovrik_image_png_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_png_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels);
