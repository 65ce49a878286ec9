// image/image_convert.h — any format to any other: decode, channels, filter, resize, palette,
// encode.
//
// Where `reason` is given, a failure leaves static words there that a user can act on.
#pragma once

#include "image/image_common.h"
#include "image/image_filter.h"

struct dovrik_image_convert_opts_t {
  int32_t format = 0;         // 0: by the output's extension
  int32_t channels = 0;       // 0: those of the input, as far as the format holds them
  int32_t resize_method = 0;  // needs both sizes
  int32_t width = 0, height = 0;
  int32_t quality = 85;
  uint8_t background[3] = {255, 255, 255};  // shows through wherever alpha goes away
  int32_t filter = 0;
  double filter_param = 0;
  int32_t palette_colors = 0;  // above 0: the result is RGB of at most so many colours
  bool dither = false;
};

// Reads "rrggbb" or "#rrggbb"; `rgb` is written only on success.
bool dovrik_image_parse_color(std::string_view text, uint8_t rgb[3]);

// Decode whatever the first bytes announce. DOVRIK_ERR_IMAGE_FORMAT for other bytes and for a file
// that can't be read, DOVRIK_ERR_IMAGE_NO_DECODER for SVG.
dovrik_image_decoder_t dovrik_image_decode_memory;
int dovrik_image_decode(const char* path, dovrik_arena_t* arena, dovrik_image_t* out,
                        const char** reason = nullptr);

// DOVRIK_ERR_IMAGE_NO_ENCODER for no format and SVG, DOVRIK_ERR_IMAGE_CHANNELS.
int dovrik_image_encode_memory(int format, int quality, const dovrik_image_t* image,
                               dovrik_buffer_t* out);
int dovrik_image_encode(const char* path, int format, int quality, const dovrik_image_t* image);

// The whole road; `opts` may be NULL, and the paths may be the same. No more than two pictures
// exist at a time, and none stays in `arena`.
int dovrik_image_convert(const char* input, const char* output,
                         const dovrik_image_convert_opts_t* opts, dovrik_arena_t* arena,
                         const char** reason = nullptr);

// The same in memory, where `opts` must name the format. The reason is left in `in`.
int dovrik_image_convert_memory(dovrik_image_input_t* in, const dovrik_image_convert_opts_t& opts,
                                dovrik_buffer_t* out);
