// image/image_jpeg.h — baseline JPEG in one scan, without restart markers; 1 or 3 channels both
// ways. Any subsampling is read, none is written. Quality is 1 to 100; other values count as the
// nearer end. image_common.h explains the operations.
#pragma once

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_jpeg_decode_memory;
dovrik_image_encoder_t dovrik_image_jpeg_encode_memory;

int dovrik_image_jpeg_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                             uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_jpeg_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                             int quality, const uint8_t* pixels);
