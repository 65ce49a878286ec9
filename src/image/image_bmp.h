// image/image_bmp.h — BMP. Reads 8 bits (also run-length coded) and 24 bits as 3 channels, 32 bits
// as 4; writes 1, 3 or 4 channels. image_common.h explains the operations.
#pragma once

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_bmp_decode_memory;
dovrik_image_encoder_t dovrik_image_bmp_encode_memory;

int dovrik_image_bmp_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_bmp_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels);
