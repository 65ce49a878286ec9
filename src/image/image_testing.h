// image/image_testing.h — for the tests of codecs: pictures to try, and results as plain text.
#pragma once

#include <string>

#include "image/image_common.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

// Ramps with `noise` levels of disorder, the same every time.
inline std::string dovrik_test_pixels(uint32_t width, uint32_t height, int channels, int noise) {
  std::string pixels;
  uint32_t state = 1;
  for (uint32_t i = 0; i < width * height; i++)
    for (int c = 0; c < channels; c++) {
      state = state * 1664525 + 1013904223;
      pixels += static_cast<char>(i % width * (c + 1) + i / width + (state >> 16) % noise);
    }
  return pixels;
}

inline dovrik_image_t dovrik_test_image(uint32_t width, uint32_t height, int channels,
                                        const std::string& pixels) {
  return dovrik_image_view(width, height, channels,
                           reinterpret_cast<const uint8_t*>(pixels.data()));
}

inline std::string dovrik_test_pixels_of(const dovrik_image_t& image) {
  return {reinterpret_cast<const char*>(image.pixels), image.size()};
}

// The pixels, or "CODE REASON".
inline std::string dovrik_test_decode(dovrik_image_decoder_t* decode, std::string_view file) {
  const dovrik_arena_scope_t arena;
  dovrik_image_input_t in = {file};
  dovrik_image_t image;
  const int rc = decode(&in, arena, &image);
  return rc ? std::to_string(rc) + " " + in.reason : dovrik_test_pixels_of(image);
}

// The file, or "CODE".
inline std::string dovrik_test_encode(dovrik_image_encoder_t* encode, const dovrik_image_t& image,
                                      int quality = 85) {
  dovrik_buffer_t file;
  const int rc = encode(image, quality, &file);
  return rc ? std::to_string(rc) : std::string(file.view());
}

// What a command makes of the file "in", complaints included.
inline std::string dovrik_test_peer(const std::string& command, std::string_view input) {
  int code;
  dovrik_test_write_file("./in", input);
  return dovrik_test_shell("exec 2>&1; " + command, &code);
}

inline bool dovrik_test_has_peer(const std::string& program) {
  return !dovrik_test_peer("command -v " + program, "").empty();
}
