// The five decoders; the first bytes choose one. What decodes must survive lossless WebP.
#include "fuzz.h"
#include "image/image_convert.h"

DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  dovrik_image_input_t in = {input, 1 << 14};
  dovrik_image_t image, again;
  if (dovrik_image_decode_memory(&in, arena, &image)) return dovrik_fuzz_require(in.reason);
  dovrik_buffer_t file;
  dovrik_fuzz_require(!dovrik_image_encode_memory(DOVRIK_IMAGE_FORMAT_WEBP, 0, &image, &file));
  in.bytes = file.view();
  dovrik_fuzz_require(!dovrik_image_decode_memory(&in, arena, &again));
  dovrik_fuzz_require(again.channels != image.channels ||
                      !memcmp(again.pixels, image.pixels, image.size()));
}
