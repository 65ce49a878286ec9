// image/image_colorspace.h — RGB to and from YCbCr (JFIF), CMYK (no profile), HSV, HSL and Lab
// (sRGB, D65). Hue runs from 0 to 255 for the whole circle, L* from 0 to 255; Cb, Cr, a* and b* are
// neutral at 128.
//
// Each makes a new picture in the arena. Of the source only the number of channels is checked: -22.
#pragma once

#include "image/image_common.h"

using dovrik_image_conversion_t = int(const dovrik_image_t* image, dovrik_arena_t* arena,
                                      dovrik_image_t* out);

dovrik_image_conversion_t dovrik_image_rgb_to_ycbcr, dovrik_image_ycbcr_to_rgb;
dovrik_image_conversion_t dovrik_image_rgb_to_cmyk, dovrik_image_cmyk_to_rgb;
dovrik_image_conversion_t dovrik_image_rgb_to_hsv, dovrik_image_hsv_to_rgb;
dovrik_image_conversion_t dovrik_image_rgb_to_hsl, dovrik_image_hsl_to_rgb;
dovrik_image_conversion_t dovrik_image_rgb_to_lab, dovrik_image_lab_to_rgb;
