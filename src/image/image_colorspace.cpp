/*
 * Converts pictures between RGB and five other colour spaces, one pixel at a time. Each public
 * function hands convert a formula, the channel count it needs and the colour space of the result.
 * convert runs the formula over the picture through dovrik_image_map and clamps what it returns,
 * so formulas may overshoot a byte. They share one signature of four integers, and those for three
 * channels ignore the last.
 */
#include "image/image_colorspace.h"

#include <array>

#include "base/math.h"
#include "image/image_pixels.h"

namespace {

using pixel_t = std::array<int, 4>;  // clamped when it is stored

// The weights are scaled by 256, and adding 128 rounds the shift. Those of Y sum to 256 and those
// of Cb and Cr to 0, so grays stay neutral. Pure red gives 77, 85 and 256, where the clamp is
// needed.
pixel_t to_ycbcr(int r, int g, int b, int) {
  return {(77 * r + 150 * g + 29 * b + 128) >> 8, ((-43 * r - 85 * g + 128 * b + 128) >> 8) + 128,
          ((128 * r - 107 * g - 21 * b + 128) >> 8) + 128};
}

// The factors are scaled by 256 too, 359 being 1.402. Red stored as 77, 85, 255 comes back as 255,
// 1, 1.
pixel_t from_ycbcr(int y, int cb, int cr, int) {
  cb -= 128, cr -= 128;
  return {y + ((359 * cr + 128) >> 8), y - ((88 * cb + 183 * cr + 128) >> 8),
          y + ((453 * cb + 128) >> 8)};
}

pixel_t to_cmyk(int r, int g, int b, int) {
  // The scale is 255 * 255 / high, and 0 for black, which avoids dividing by zero and leaves only
  // black ink. 200, 100, 50 has a scale of 325 and gives 0, 127, 191, 55.
  const int high = std::max({r, g, b}), scale = high ? 65025 / high : 0;
  return {(high - r) * scale / 255, (high - g) * scale / 255, (high - b) * scale / 255, 255 - high};
}

pixel_t from_cmyk(int c, int m, int y, int k) {
  return {(255 - c) * (255 - k) / 255, (255 - m) * (255 - k) / 255, (255 - y) * (255 - k) / 255};
}

int hue(int r, int g, int b) {
  // Grays have no hue and return 0 before the division by span.
  const int high = std::max({r, g, b}), span = high - std::min({r, g, b});
  if (span == 0) return 0;
  // The highest channel picks the base angle and the other two move it by up to 60 degrees. Red
  // wins ties, then green.
  const int degrees = r == high   ? (g - b) * 60 / span
                      : g == high ? (b - r) * 60 / span + 120
                                  : (r - g) * 60 / span + 240;
  // Only the red case can be negative: magenta is -60, becomes 300 and is stored as 212.
  return (degrees < 0 ? degrees + 360 : degrees) * 255 / 360;
}

pixel_t to_hsv(int r, int g, int b, int) {
  const int high = std::max({r, g, b}), span = high - std::min({r, g, b});
  return {hue(r, g, b), high ? span * 255 / high : 0, high};
}

pixel_t from_hsv(int h, int s, int v, int) {
  const int degrees = h * 360 / 255, rest = degrees % 60;
  // p is the lowest channel, q falls and t rises within the sector of 60 degrees.
  const int p = v * (255 - s) / 255, q = v * (255 - s * rest / 60) / 255,
            t = v * (255 - s * (60 - rest) / 60) / 255;
  const pixel_t sectors[] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
  // Hue 255 is 360 degrees, sector 6, which the remainder turns back into sector 0.
  return sectors[degrees / 60 % 6];
}

pixel_t to_hsl(int r, int g, int b, int) {
  const int high = std::max({r, g, b}), low = std::min({r, g, b}), sum = high + low;
  // Testing for equal channels also keeps black and white from dividing by 0. 200, 100, 50 has a
  // sum of 250, so its saturation is 150 * 255 / 250 = 153 and its lightness 125.
  return {hue(r, g, b), high == low ? 0 : (high - low) * 255 / (sum < 256 ? sum : 510 - sum),
          sum >> 1};
}

int to_byte(double fraction) {
  return static_cast<int>(fraction * 255 + 0.5);
}

pixel_t from_hsl(int h, int s, int l, int) {
  // Finds the highest channel again; the lowest is 2 * l - high. Saturation 153 and lightness 125
  // give 200 and 50.
  const int high = l < 128 ? l * (255 + s) / 255 : l + s - l * s / 255;
  const double p = (2 * l - high) / 255.0, q = high / 255.0, turn = h * 360 / 255 / 360.0;
  const auto channel = [&](double t) {
    // Brings the angle back into one turn after the shift by a third.
    t += t < 0 ? 1 : t > 1 ? -1 : 0;
    // Over one turn a channel climbs for a sixth, stays at q until a half, falls until two thirds
    // and then rests at p.
    if (t < 1.0 / 6) return to_byte(p + (q - p) * 6 * t);
    if (t < 1.0 / 2) return to_byte(q);
    return to_byte(t < 2.0 / 3 ? p + (q - p) * (2.0 / 3 - t) * 6 : p);
  };
  return {channel(turn + 1.0 / 3), channel(turn), channel(turn - 1.0 / 3)};
}

// The white point is scaled to a Y of 1, so only x and z are divided by it. knee is where the cube
// root gives way to a straight line, measured after the root; to_lab therefore compares with its
// cube.
constexpr double white_x = 0.95047, white_z = 1.08883, knee = 6.0 / 29;

pixel_t to_lab(int red, int green, int blue, int) {
  const auto linear = [](double c) {
    return c <= 0.04045 ? c / 12.92 : dovrik_math_pow((c + 0.055) / 1.055, 2.4);
  };
  const auto f = [](double t) {
    return t > knee * knee * knee ? dovrik_math_pow(t, 1.0 / 3) : t / (3 * knee * knee) + 4.0 / 29;
  };
  const double r = linear(red / 255.0), g = linear(green / 255.0), b = linear(blue / 255.0);
  const double x = f((0.4124 * r + 0.3576 * g + 0.1805 * b) / white_x);
  const double y = f(0.2126 * r + 0.7152 * g + 0.0722 * b);
  const double z = f((0.0193 * r + 0.1192 * g + 0.9505 * b) / white_z);
  // Of the 128.5, 128 moves neutral to the middle of the byte and 0.5 rounds.
  return {to_byte((116 * y - 16) / 100), static_cast<int>(500 * (x - y) + 128.5),
          static_cast<int>(200 * (y - z) + 128.5)};
}

pixel_t from_lab(int l, int a, int b, int) {
  const auto g = [](double t) { return t > knee ? t * t * t : 3 * knee * knee * (t - 4.0 / 29); };
  const auto encoded = [](double v) {
    // Many Lab values lie outside what RGB can show, so the linear value is limited before the
    // power is taken.
    v = std::clamp(v, 0.0, 1.0);
    return to_byte(v <= 0.0031308 ? v * 12.92 : 1.055 * dovrik_math_pow(v, 1 / 2.4) - 0.055);
  };
  // Undoes the scaling of L* to a byte. For 0 this is 16 / 116, or 4 / 29, where g gives 0.
  const double fy = (l * 100.0 / 255 + 16) / 116;
  const double x = white_x * g((a - 128) / 500.0 + fy), y = g(fy),
               z = white_z * g(fy - (b - 128) / 200.0);
  return {encoded(3.2406 * x - 1.5372 * y - 0.4986 * z),
          encoded(-0.9689 * x + 1.8758 * y + 0.0415 * z),
          encoded(0.0557 * x - 0.2040 * y + 1.0570 * z)};
}

int convert(const dovrik_image_t* image, int channels, pixel_t (*formula)(int, int, int, int),
            int colorspace, dovrik_arena_t* arena, dovrik_image_t* out) {
  // image is read here, so null must be caught before the mapping.
  if (!image || image->channels != channels) return -EINVAL;
  const int count = dovrik_image_cs_channels(colorspace);
  return dovrik_image_map(image, colorspace, arena, out, [=](const uint8_t* from, uint8_t* to) {
    // With three channels the fourth argument repeats the third, which avoids reading past the
    // pixel.
    const pixel_t pixel = formula(from[0], from[1], from[2], from[channels - 1]);
    for (int c = 0; c < count; c++) to[c] = dovrik_image_clamp(pixel[c]);
  });
}

}  // namespace

int dovrik_image_rgb_to_ycbcr(const dovrik_image_t* image, dovrik_arena_t* arena,
                              dovrik_image_t* out) {
  return convert(image, 3, to_ycbcr, DOVRIK_IMAGE_CS_YCBCR, arena, out);
}

int dovrik_image_ycbcr_to_rgb(const dovrik_image_t* image, dovrik_arena_t* arena,
                              dovrik_image_t* out) {
  return convert(image, 3, from_ycbcr, DOVRIK_IMAGE_CS_RGB, arena, out);
}

int dovrik_image_rgb_to_cmyk(const dovrik_image_t* image, dovrik_arena_t* arena,
                             dovrik_image_t* out) {
  return convert(image, 3, to_cmyk, DOVRIK_IMAGE_CS_CMYK, arena, out);
}

int dovrik_image_cmyk_to_rgb(const dovrik_image_t* image, dovrik_arena_t* arena,
                             dovrik_image_t* out) {
  // Any four channels pass, so an RGBA picture would have its alpha read as black ink.
  return convert(image, 4, from_cmyk, DOVRIK_IMAGE_CS_RGB, arena, out);
}

int dovrik_image_rgb_to_hsv(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, to_hsv, DOVRIK_IMAGE_CS_HSV, arena, out);
}

int dovrik_image_hsv_to_rgb(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, from_hsv, DOVRIK_IMAGE_CS_RGB, arena, out);
}

int dovrik_image_rgb_to_hsl(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, to_hsl, DOVRIK_IMAGE_CS_HSL, arena, out);
}

int dovrik_image_hsl_to_rgb(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, from_hsl, DOVRIK_IMAGE_CS_RGB, arena, out);
}

int dovrik_image_rgb_to_lab(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, to_lab, DOVRIK_IMAGE_CS_LAB, arena, out);
}

int dovrik_image_lab_to_rgb(const dovrik_image_t* image, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  return convert(image, 3, from_lab, DOVRIK_IMAGE_CS_RGB, arena, out);
}
