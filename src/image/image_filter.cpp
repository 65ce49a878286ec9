/*
 * Applies colour filters and resizes pictures, each time into new pixels from the arena. Filters
 * go through map_colours(), which leaves alpha alone: those that mix channels compute every pixel,
 * the others look values up in a table made once per call. Resizing works out for each new row and
 * column which old ones it comes from, and resize_row() copies or blends accordingly. The result
 * record is written last, so it may be the input record itself.
 */
#include "image/image_filter.h"

#include <strings.h>

#include <array>
#include <vector>

#include "base/math.h"
#include "image/image_pixels.h"

namespace {

constexpr double any = std::numeric_limits<double>::infinity();
// Indexed by the filter's number, so the order must match dovrik_image_filter_t. The range of
// "none" runs backwards, from plus to minus infinity, so no parameter fits and applying it is
// refused.
constexpr struct {
  const char* name;
  double low, high;
} filters[] = {{"none", any, -any},     {"invert", -any, any}, {"grayscale", -any, any},
               {"sepia", -any, any},    {"gamma", 0.1, 10},    {"brightness", -255, 255},
               {"contrast", -255, 255}, {"threshold", 0, 255}};

size_t row_of(int filter) {
  // A negative number becomes a huge size_t and so ends at row 0, "none", like one that is too
  // large.
  return static_cast<size_t>(filter) < std::size(filters) ? filter : 0;
}

using rgb_t = std::array<int, 3>;

// `colour` maps red, green and blue; a gray is all three and takes the new red.
template <class F>
int map_colours(const dovrik_image_t* image, dovrik_arena_t* arena, dovrik_image_t* out, F colour) {
  const int channels = image->channels;
  return dovrik_image_map(image, channels, arena, out, [=](const uint8_t* from, uint8_t* to) {
    // Alpha, if there is any, is the last channel. With 1 or 3 channels this copies a colour
    // instead, which the lines below overwrite, so it has to come first.
    to[channels - 1] = from[channels - 1];
    if (channels < 3) {
      to[0] = colour(from[0], from[0], from[0])[0];
    } else {
      const rgb_t rgb = colour(from[0], from[1], from[2]);
      to[0] = rgb[0], to[1] = rgb[1], to[2] = rgb[2];
    }
  });
}

// For the filters that treat each channel by itself.
int curve(int filter, double parameter, int p, int v) {
  switch (filter) {
    case DOVRIK_IMAGE_FILTER_INVERT:
      return 255 - v;
    // Takes the full parameter, as p has lost its fraction: 0.5 would be 0.
    case DOVRIK_IMAGE_FILTER_GAMMA:
      return static_cast<int>(255 * dovrik_math_pow(v / 255.0, parameter) + 0.5);
    case DOVRIK_IMAGE_FILTER_BRIGHTNESS:
      return v + p;
    // The factor is 1 at p = 0 and 0 at -255, where all becomes 128. p stays at or below 255, so
    // 259 - p is at least 4.
    case DOVRIK_IMAGE_FILTER_CONTRAST:
      return static_cast<int>((v - 128) * (259.0 * (p + 255) / (255.0 * (259 - p))) + 128);
  }
  // Sepia on a gray picture ends here and changes nothing.
  return v;
}

// Blue needs no limit: its weights add up to 937, so white gives 238.
rgb_t sepia(int r, int g, int b) {
  return {std::min(255, (393 * r + 769 * g + 189 * b) / 1000),
          std::min(255, (349 * r + 686 * g + 168 * b) / 1000),
          (272 * r + 534 * g + 131 * b) / 1000};
}

int gray(int weights, int r, int g, int b) {
  // For 255, 128, 0 these weights give 146 and the plain average 128.
  if (weights == 1) return (2126 * r + 7152 * g + 722 * b + 5000) / 10000;
  return weights == 2 ? (r + g + b + 1) / 3 : dovrik_image_luma(r, g, b);
}

// Where a new row or column comes from: `share` of the way from one old one to the next.
struct tap_t {
  size_t first, second;
  double share;
};

tap_t tap_of(int method, uint64_t at, uint32_t old_size, uint32_t new_size) {
  // `at` has 64 bits, so the product does not overflow. It is below new_size, so the result stays
  // below old_size.
  if (method == DOVRIK_IMAGE_RESIZE_NEAREST) return {at * old_size / new_size, 0, 0};
  // The first and last new places fall on the first and last old ones: from 2 to 4 they are 0,
  // 1/3, 2/3 and 1. A single new place would divide by zero.
  const double place = new_size == 1 ? 0 : (old_size - 1.0) * at / (new_size - 1);
  // Keeps both neighbours inside the picture; at the far end the last one is its own neighbour.
  const size_t last = old_size - 1, first = std::min(static_cast<size_t>(place), last);
  return {first, std::min(first + 1, last), place - first};
}

template <size_t channels>
void resize_row(int method, const dovrik_image_t& old, tap_t row, const std::vector<tap_t>& columns,
                uint8_t* to) {
  const uint8_t *upper = old.row(row.first), *lower = old.row(row.second);
  for (const tap_t column : columns) {
    const size_t left = column.first * channels, right = column.second * channels;
    if (method == DOVRIK_IMAGE_RESIZE_NEAREST) {
      memcpy(to, upper + left, channels);
    } else {
      for (size_t c = 0; c < channels; c++) {
        // Blends along the upper and the lower row, then between the two; 0.5 rounds.
        const double top = upper[left + c] + (upper[right + c] - upper[left + c]) * column.share;
        const double bottom = lower[left + c] + (lower[right + c] - lower[left + c]) * column.share;
        to[c] = static_cast<uint8_t>(top + (bottom - top) * row.share + 0.5);
      }
    }
    to += channels;
  }
}

// In bands of columns, so that their taps stay few however wide the picture is.
int resample(int method, const dovrik_image_t& old, const dovrik_image_t& image) {
  static constexpr std::array resizers = {resize_row<1>, resize_row<2>, resize_row<3>,
                                          resize_row<4>};
  constexpr size_t band = 4096;
  for (size_t start = 0; start < image.width; start += band) {
    std::vector<tap_t> columns(std::min(band, image.width - start));
    for (size_t i = 0; i < columns.size(); i++)
      columns[i] = tap_of(method, start + i, old.width, image.width);
    for (uint32_t y = 0; y < image.height; y++) {
      // Asked once per row of each band. The half-made picture is dropped, since `out` is not
      // written.
      if (dovrik_is_interrupted()) return -EINTR;
      resizers[image.channels - 1](method, old, tap_of(method, y, old.height, image.height),
                                   columns, image.row(y) + start * image.channels);
    }
  }
  return 0;
}

}  // namespace

const char* dovrik_image_filter_name(int filter) {
  return filters[row_of(filter)].name;
}

dovrik_image_filter_t dovrik_image_filter_from_name(const char* name) {
  for (size_t i = 0; name && i < std::size(filters); i++)
    if (strcasecmp(name, filters[i].name) == 0) return static_cast<dovrik_image_filter_t>(i);
  // An unknown name can't be told from "none" here, but dovrik_image_filter_apply() refuses both.
  return DOVRIK_IMAGE_FILTER_NONE;
}

int dovrik_image_filter_apply(const dovrik_image_t* image, int filter, dovrik_arena_t* arena,
                              dovrik_image_t* out, double parameter) {
  if (!dovrik_image_is_sound(image) || !arena || !out) return -EINVAL;
  const auto& range = filters[row_of(filter)];
  if (!(parameter >= range.low && parameter <= range.high))
    return DOVRIK_ERR_IMAGE_FILTER;  // NaN too
  // Some filters take any parameter, even infinity, which must be limited before it can become an
  // int.
  const int p = static_cast<int>(std::clamp(parameter, -255.0, 255.0));
  if (filter == DOVRIK_IMAGE_FILTER_SEPIA && image->channels >= 3)
    return map_colours(image, arena, out, [](int r, int g, int b) { return sepia(r, g, b); });
  if (filter == DOVRIK_IMAGE_FILTER_GRAYSCALE || filter == DOVRIK_IMAGE_FILTER_THRESHOLD)
    return map_colours(image, arena, out, [=](int r, int g, int b) {
      const int v = filter == DOVRIK_IMAGE_FILTER_GRAYSCALE ? gray(p, r, g, b)
                    : dovrik_image_luma(r, g, b) >= p       ? 255
                                                            : 0;
      return rgb_t{v, v, v};
    });
  uint8_t table[256];
  // curve() may leave the range of a byte: brightness 50 makes 305 of 255, clamped to 255.
  for (int v = 0; v < 256; v++) table[v] = dovrik_image_clamp(curve(filter, parameter, p, v));
  return map_colours(image, arena, out, [&](int r, int g, int b) {
    return rgb_t{table[r], table[g], table[b]};
  });
}

int dovrik_image_resize(const dovrik_image_t* image, uint32_t width, uint32_t height, int method,
                        dovrik_arena_t* arena, dovrik_image_t* out) {
  if (!dovrik_image_is_sound(image) || !out) return -EINVAL;
  dovrik_image_t made;
  if (const int rc = dovrik_image_create(width, height, image->channels, arena, &made)) return rc;
  // At the same size each method would give the same picture, so it is copied, even if the method
  // is unknown.
  if (width == image->width && height == image->height) method = DOVRIK_IMAGE_RESIZE_NEAREST;
  if (method != DOVRIK_IMAGE_RESIZE_NEAREST && method != DOVRIK_IMAGE_RESIZE_BILINEAR)
    return DOVRIK_ERR_IMAGE_RESIZE;
  if (const int rc = resample(method, *image, made)) return rc;
  made.colorspace = image->colorspace;
  // The palette is shared, not copied, so it must live as long as the new picture uses it.
  made.palette = image->palette;
  made.palette_size = image->palette_size;
  *out = made;
  return 0;
}
