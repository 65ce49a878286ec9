// image/image_filter.h — filters that look at one pixel at a time, and resizing. Each makes a new
// picture in the arena.
#pragma once

#include "image/image_common.h"

enum dovrik_image_filter_t : int32_t {  // and its parameter
  DOVRIK_IMAGE_FILTER_NONE,
  DOVRIK_IMAGE_FILTER_INVERT,
  DOVRIK_IMAGE_FILTER_GRAYSCALE,  // 1 BT.709, 2 the average, else BT.601
  DOVRIK_IMAGE_FILTER_SEPIA,
  DOVRIK_IMAGE_FILTER_GAMMA,       // the exponent, 0.1 to 10
  DOVRIK_IMAGE_FILTER_BRIGHTNESS,  // -255 to 255
  DOVRIK_IMAGE_FILTER_CONTRAST,    // -255 to 255
  DOVRIK_IMAGE_FILTER_THRESHOLD,   // the least luma that turns white, 0 to 255
};

const char* dovrik_image_filter_name(int filter);                       // "none" for unknown ones
dovrik_image_filter_t dovrik_image_filter_from_name(const char* name);  // any case; else NONE

// Alpha stays as it is. DOVRIK_ERR_IMAGE_FILTER for no filter, or a parameter out of its range.
int dovrik_image_filter_apply(const dovrik_image_t* image, int filter, dovrik_arena_t* arena,
                              dovrik_image_t* out, double parameter);

enum dovrik_image_resize_t : int32_t {
  DOVRIK_IMAGE_RESIZE_NONE,
  DOVRIK_IMAGE_RESIZE_NEAREST,
  DOVRIK_IMAGE_RESIZE_BILINEAR,  // corners land on corners
};

// All channels are treated alike, and a palette is shared with the source. The same size is copied;
// for another, an unknown method is DOVRIK_ERR_IMAGE_RESIZE.
int dovrik_image_resize(const dovrik_image_t* image, uint32_t width, uint32_t height, int method,
                        dovrik_arena_t* arena, dovrik_image_t* out);
