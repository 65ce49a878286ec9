// image/image_webp.h — lossless WebP (RFC 9649). Reads all of that format as 3 channels, or 4 when
// a pixel is not opaque; writes 1 to 4 channels and ignores the quality. image_common.h explains
// the operations.
#pragma once

#include "image/image_common.h"

dovrik_image_decoder_t dovrik_image_webp_decode_memory;
dovrik_image_encoder_t dovrik_image_webp_encode_memory;

int dovrik_image_webp_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                             uint32_t* height, uint32_t* channels, uint8_t** pixels);
int dovrik_image_webp_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                             int quality, const uint8_t* pixels);
