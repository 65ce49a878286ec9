/*
 * Sends tiny pictures through real files and compares what comes back. check_formats() writes and
 * reads one picture with each listed format's own file functions. The table in
 * test_image_convert() then drives the whole conversion: a two-pixel PNG is written, converted and
 * decoded again, and the first error on the way takes the place of the pixels. The files go to the
 * current directory, which must not hold the "b." files beforehand.
 */
#include "image/image_convert.h"

#include "image/image_bmp.h"
#include "image/image_gif.h"
#include "image/image_jpeg.h"
#include "image/image_testing.h"
#include "image/image_webp.h"

using namespace std::string_literals;

namespace {

// Each format's own way to a file and back.
constexpr struct {
  const char* path;
  // The signature of BMP serves for all. JPEG and WebP take a quality as well, so lambdas without
  // captures fill it in and still convert to this pointer.
  decltype(&dovrik_image_bmp_encode) encode;
  decltype(&dovrik_image_bmp_decode) decode;
} formats[] = {
    {"b.bmp", dovrik_image_bmp_encode, dovrik_image_bmp_decode},
    {"b.gif", dovrik_image_gif_encode, dovrik_image_gif_decode},
    {"b.jpg",
     [](auto path, auto width, auto height, auto channels, auto pixels) {
       return dovrik_image_jpeg_encode(path, width, height, channels, 100, pixels);
     },
     dovrik_image_jpeg_decode},
    {"b.webp",
     [](auto path, auto width, auto height, auto channels, auto pixels) {
       return dovrik_image_webp_encode(path, width, height, channels, 100, pixels);
     },
     dovrik_image_webp_decode},
};

void check_formats() {
  const dovrik_arena_scope_t arena;
  // A black row above a white one, so that rows in the wrong order would show.
  const std::string black_and_white = std::string(9, 0) + std::string(9, '\xff');
  // Lossy coding and small palettes shift values a little: GIF gives 252 for 255, a difference of
  // 3.
  const auto near = [](uint8_t a, uint8_t b) { return abs(a - b) < 4; };
  for (const auto& format : formats) {
    uint32_t width, height, channels;
    uint8_t* pixels;
    const auto decode = [&] {
      return format.decode(format.path, arena, &width, &height, &channels, &pixels);
    };
    // The first decode() must fail for want of a file, which shows that the later one reads what
    // was just written. The sizes and pixels are looked at only after a decode that succeeded.
    dovrik_test_ok(decode() < 0 &&
                       format.encode(format.path, 3, 2, 3,
                                     dovrik_test_image(3, 2, 3, black_and_white).pixels) == 0 &&
                       decode() == 0 && width == 3 && height == 2 && channels == 3 &&
                       std::equal(black_and_white.begin(), black_and_white.end(), pixels, near),
                   format.path);
  }
}

}  // namespace

int test_image_convert() {
  const struct {
    const char *what, *output;
    int channels;  // of the two pixels
    // Strings with zero bytes need the suffix s, or they would end at the first zero.
    std::string pixels;
    dovrik_image_convert_opts_t opts;
    // The pixels read back, or the error code in decimal. With a palette after resizing, 0 and 255
    // stretched to three pixels are 0, 128, 255, and two colours make that 0, 255, 255. Writing to
    // /dev/full fails as on a full disk.
    std::string result;
  } cases[] = {
      {"gray with alpha to gray", "a.png", 2, "\0\0\0\xff"s, {.channels = 1}, "\xff\0"s},
      {"gray with alpha to GIF", "a.gif", 2, "\0\0\0\xff"s, {}, "\xfc\xfc\xff\0\0\0"s},
      {"alpha to GIF",
       "a.gif",
       4,
       "\0\0\0\0\0\0\0\xff"s,
       {.background = {255, 0, 0}},
       "\xfc\0\0\0\0\0"s},
      {"alpha to a palette",
       "a.webp",
       4,
       "\0\0\0\0\0\0\0\xff"s,
       {.palette_colors = 8},
       "\xc0\xc0\xc0@@@"},
      {"the palette comes after the resizing",
       "a.bmp",
       1,
       "\0\xff"s,
       {.resize_method = 2, .width = 3, .height = 1, .palette_colors = 2},
       "\0\0\0"s + std::string(6, '\xff')},
      {"four channels asked of JPEG",
       "a.jpg",
       1,
       "\0\0"s,
       {.channels = 4, .quality = 100, .filter = 1},
       std::string(6, '\xff')},
      {"in place; one size resizes nothing",
       "in.png",
       1,
       "ab",
       {.resize_method = 1, .width = 8},
       "ab"},
      {"one channel asked of GIF", "a.gif", 1, "ab", {.channels = 1}, "-1211"},
      {"too wide for GIF",
       "a.gif",
       1,
       "ab",
       {.resize_method = 1, .width = 65536, .height = 1},
       "-22"},
      {"too many pixels",
       "a.png",
       1,
       "ab",
       {.resize_method = 1, .width = 65536, .height = 65536},
       "-22"},
      {"one colour", "a.png", 1, "ab", {.palette_colors = 1}, "-1218"},
      {"no format", "a.xyz", 1, "ab", {}, "-1213"},
      {"SVG", "a.svg", 1, "ab", {}, "-1214"},
      {"a full disk", "/dev/full", 1, "ab", {.format = DOVRIK_IMAGE_FORMAT_BMP}, "-1179"},
  };
  dovrik_test_plan(std::size(cases) + std::size(formats));
  check_formats();
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_image_t image = dovrik_test_image(2, 1, c.channels, c.pixels);
    int rc = dovrik_image_encode("in.png", DOVRIK_IMAGE_FORMAT_PNG, 0, &image);
    // Every case reads the same in.png, written anew just before, because one of them converts
    // that file in place.
    if (rc == 0) rc = dovrik_image_convert("in.png", c.output, &c.opts, arena);
    if (rc == 0) rc = dovrik_image_decode(c.output, arena, &image);
    dovrik_test_ok((rc ? std::to_string(rc) : dovrik_test_pixels_of(image)) == c.result, c.what);
  }
  return dovrik_test_done();
}
