// image/image_channels.h — changes the number of channels, and reduces colours to a palette.
//
// Each makes a new picture in the arena from one of 1 to 4 channels. `r`, `g` and `b` are the
// background that shows through where alpha goes away.
#pragma once

#include "image/image_common.h"

using dovrik_image_blend_t = int(const dovrik_image_t* image, int r, int g, int b,
                                 dovrik_arena_t* arena, dovrik_image_t* out);

dovrik_image_blend_t dovrik_image_composite_alpha;  // to RGB
dovrik_image_blend_t dovrik_image_drop_alpha;       // to gray or RGB, whichever it was
dovrik_image_blend_t dovrik_image_to_luminance;     // to gray; gray with alpha just loses the alpha

// A picture that has alpha is copied.
int dovrik_image_add_alpha(const dovrik_image_t* image, int alpha, dovrik_arena_t* arena,
                           dovrik_image_t* out);

// To 1 channel as dovrik_image_to_luminance, to 3 as dovrik_image_composite_alpha. 2 and 4 keep the
// alpha or make it opaque.
int dovrik_image_convert_channels(const dovrik_image_t* image, int channels, int r, int g, int b,
                                  dovrik_arena_t* arena, dovrik_image_t* out);

// Indexes into the largest uniform cube of at most `max_colors` (2 to 256, else
// DOVRIK_ERR_IMAGE_PALETTE); below 8, into that many grays. `dither` spreads the error as Floyd and
// Steinberg do. Takes 3 or 4 channels (else DOVRIK_ERR_IMAGE_CHANNELS) and ignores alpha.
int dovrik_image_quantize(const dovrik_image_t* image, int max_colors, bool dither,
                          dovrik_arena_t* arena, dovrik_image_t* out);

// Back to RGB. An index beyond the palette counts as 0.
int dovrik_image_deindex(const dovrik_image_t* image, dovrik_arena_t* arena, dovrik_image_t* out);
