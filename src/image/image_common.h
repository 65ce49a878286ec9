// image/image_common.h — what all picture code shares: the record, formats, colour spaces, result
// codes, and the shape of a codec.
//
// Every codec has four operations. Two work in memory, two wrap them for files:
//
//   dovrik_image_input_t in = {bytes};
//   dovrik_image_t image;
//   if (dovrik_image_png_decode_memory(&in, arena, &image)) puts(in.reason);
//   dovrik_buffer_t file;
//   int rc = dovrik_image_jpeg_encode_memory(image, 85, &file);
//
// Pixels live in the caller's arena; scratch memory is gone when a call returns. Results are 0, a
// code below or a negative errno (-22 bad argument, -12 no memory, -4 interrupted). A file is
// replaced only once the new one is whole. Nothing here keeps state, so threads may work side by
// side.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/arena.h"
#include "base/buffer.h"

enum : int {
  DOVRIK_ERR_PNG_SIGNATURE = -1160,
  DOVRIK_ERR_PNG_HEADER = -1161,
  DOVRIK_ERR_PNG_FORMAT = -1162,
  DOVRIK_ERR_PNG_CRC = -1163,
  DOVRIK_ERR_PNG_DATA = -1164,
  DOVRIK_ERR_PNG_WRITE = -1165,

  DOVRIK_ERR_JPEG_SIGNATURE = -1170,
  DOVRIK_ERR_JPEG_MARKER = -1171,
  DOVRIK_ERR_JPEG_TABLE = -1172,
  DOVRIK_ERR_JPEG_DATA = -1173,
  DOVRIK_ERR_JPEG_WRITE = -1174,
  DOVRIK_ERR_JPEG_PROGRESSIVE = -1175,

  DOVRIK_ERR_BMP_SIGNATURE = -1176,
  DOVRIK_ERR_BMP_FORMAT = -1177,
  DOVRIK_ERR_BMP_TRUNCATED = -1178,
  DOVRIK_ERR_BMP_WRITE = -1179,
  DOVRIK_ERR_BMP_RLE = -1180,

  DOVRIK_ERR_GIF_SIGNATURE = -1186,
  DOVRIK_ERR_GIF_FORMAT = -1187,
  DOVRIK_ERR_GIF_WRITE = -1189,
  DOVRIK_ERR_GIF_LZW = -1190,

  DOVRIK_ERR_SVG_FORMAT = -1191,
  DOVRIK_ERR_SVG_PARSE = -1193,

  DOVRIK_ERR_WEBP_SIGNATURE = -1196,
  DOVRIK_ERR_WEBP_FORMAT = -1197,
  DOVRIK_ERR_WEBP_LOSSY = -1198,
  DOVRIK_ERR_WEBP_DATA = -1199,

  DOVRIK_ERR_IMAGE_NO_DECODER = -1210,
  DOVRIK_ERR_IMAGE_CHANNELS = -1211,
  DOVRIK_ERR_IMAGE_RESIZE = -1212,
  DOVRIK_ERR_IMAGE_FORMAT = -1213,
  DOVRIK_ERR_IMAGE_NO_ENCODER = -1214,
  DOVRIK_ERR_IMAGE_NOMEM = -1215,
  DOVRIK_ERR_IMAGE_PALETTE = -1218,
  DOVRIK_ERR_IMAGE_FILTER = -1219,
};

// Words for any of these codes or a negative errno; never NULL.
const char* dovrik_image_error_text(int code);

enum dovrik_image_format_t : int32_t {
  DOVRIK_IMAGE_FORMAT_UNKNOWN,
  DOVRIK_IMAGE_FORMAT_PNG,
  DOVRIK_IMAGE_FORMAT_JPEG,
  DOVRIK_IMAGE_FORMAT_BMP,
  DOVRIK_IMAGE_FORMAT_GIF,
  DOVRIK_IMAGE_FORMAT_WEBP,
  DOVRIK_IMAGE_FORMAT_SVG,
};

enum dovrik_image_colorspace_t : int32_t {
  DOVRIK_IMAGE_CS_UNKNOWN,
  DOVRIK_IMAGE_CS_GRAY,  // these four equal their number of channels
  DOVRIK_IMAGE_CS_GRAY_ALPHA,
  DOVRIK_IMAGE_CS_RGB,
  DOVRIK_IMAGE_CS_RGBA,
  DOVRIK_IMAGE_CS_CMYK,
  DOVRIK_IMAGE_CS_YCBCR,
  DOVRIK_IMAGE_CS_HSV,
  DOVRIK_IMAGE_CS_HSL,
  DOVRIK_IMAGE_CS_LAB,
  DOVRIK_IMAGE_CS_INDEXED,
};

// Eight bits a channel, interleaved, top row first, no padding. Alpha 255 is opaque.
struct dovrik_image_t {
  uint32_t width, height;
  int32_t channels;  // 1 gray, 2 gray and alpha, 3 RGB, 4 RGBA, unless the colour space differs
  int32_t colorspace;
  int32_t bits;
  uint8_t* pixels;
  uint8_t* palette;  // RGB triples, only for DOVRIK_IMAGE_CS_INDEXED
  int32_t palette_size;

  size_t pixel_count() const { return size_t{width} * height; }
  size_t row_size() const { return size_t{width} * channels; }
  size_t size() const { return row_size() * height; }
  uint8_t* row(size_t y) const { return pixels + y * row_size(); }
};

// No picture is larger, neither in a file's header nor as a target.
inline constexpr uint64_t dovrik_image_max_pixels = uint64_t{1} << 28;

// A record for pixels that stay the caller's, to hand to whatever only reads them.
dovrik_image_t dovrik_image_view(uint32_t width, uint32_t height, int channels,
                                 const uint8_t* pixels);

// Is it there, with pixels, 1 to 4 channels and a size from 1 to the limit?
bool dovrik_image_is_sound(const dovrik_image_t* image);

// A picture whose pixels are not set yet. -22 for an unsound size, DOVRIK_ERR_IMAGE_NOMEM.
int dovrik_image_create(uint32_t width, uint32_t height, int channels, dovrik_arena_t* arena,
                        dovrik_image_t* out);

// ---- Formats and colour spaces

// By the first bytes, of which 256 are enough. UNKNOWN also for a file that can't be read.
dovrik_image_format_t dovrik_image_probe(const void* data, size_t len);
dovrik_image_format_t dovrik_image_probe_file(const char* path);

const char* dovrik_image_format_name(int format);
dovrik_image_format_t dovrik_image_format_from_name(const char* name);  // any case; also "jpg"
dovrik_image_format_t dovrik_image_format_from_ext(const char* path);
bool dovrik_image_can_decode(int format);
bool dovrik_image_can_encode(int format, int channels);
int dovrik_image_max_channels(int format);  // what a file of it can really hold

dovrik_image_colorspace_t dovrik_image_cs_from_channels(int channels);
dovrik_image_colorspace_t dovrik_image_cs_from_name(const char* name);  // any case
int dovrik_image_cs_channels(int colorspace);
bool dovrik_image_cs_has_alpha(int colorspace);
const char* dovrik_image_cs_name(int colorspace);  // "gray_alpha"; "unknown" for what is none

// ---- Codecs

// What a decoder reads, and where it says why it gave up.
struct dovrik_image_input_t {
  std::string_view bytes;
  uint64_t max_pixels = dovrik_image_max_pixels;  // may be lowered
  const char* reason = nullptr;  // static; names the variant when a sound file is not supported

  const uint8_t* data() const { return reinterpret_cast<const uint8_t*>(bytes.data()); }
  size_t size() const { return bytes.size(); }

  // Notes the reason, by default the code's own text, and returns the code.
  int refuse(int code, const char* why = nullptr) {
    reason = why ? why : dovrik_image_error_text(code);
    return code;
  }
  // Refuses with `code` a size that is beyond the limit.
  int check_size(uint32_t width, uint32_t height, int code) {
    return uint64_t{width} * height > max_pixels
               ? refuse(code, "pictures of more than 2^28 pixels are not supported")
               : 0;
  }
};

// `out` is written only on success.
using dovrik_image_decoder_t = int(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                   dovrik_image_t* out);

// Appends a whole file to `out`. Only JPEG looks at `quality`. -22 for channels or a size that the
// format can't hold.
using dovrik_image_encoder_t = int(const dovrik_image_t& image, int quality, dovrik_buffer_t* out);

// Reads the first `max` bytes of a regular file into the arena; never waits for a pipe. 0 or a
// negative errno.
int dovrik_image_read_file(const char* path, dovrik_arena_t* arena, std::string_view* out,
                           size_t max = SIZE_MAX);

// Puts the bytes in the file's place, as platform/output_file.h describes. A failure has the code
// that is the format's own, and the system's words in *reason (may be NULL).
int dovrik_image_write_file(const char* path, std::string_view bytes, int format,
                            const char** reason);

// The two file operations of a codec, made from those in memory.
int dovrik_image_decode_file_with(dovrik_image_decoder_t* decode, const char* path,
                                  dovrik_arena_t* arena, uint32_t* width, uint32_t* height,
                                  uint32_t* channels, uint8_t** pixels);
int dovrik_image_encode_file_with(dovrik_image_encoder_t* encode, int format, const char* path,
                                  const dovrik_image_t& image, int quality);

inline void dovrik_image_append(dovrik_buffer_t* out, const void* data, size_t len) {
  out->append({static_cast<const char*>(data), len});
}
