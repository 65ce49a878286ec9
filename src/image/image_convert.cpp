/*
 * Turns a picture of one format into another, on files or in memory. Both conversions run a
 * pipeline_t, which holds the current picture in an arena of its own and swaps it for a new one at
 * each step. The target size is checked before anything is decoded; then come channels, filter,
 * resizing, palette and encoding, in that order. Formats are served through one table of codecs,
 * and callers must rule out a format without a row before they index it.
 */
#include "image/image_convert.h"

#include <cerrno>
#include <memory>

#include "base/hex.h"
#include "image/image_bmp.h"
#include "image/image_channels.h"
#include "image/image_gif.h"
#include "image/image_jpeg.h"
#include "image/image_png.h"
#include "image/image_webp.h"

namespace {

// Indexed by dovrik_image_format_t, so the rows must keep the order of that enum. UNKNOWN has an
// empty row and SVG lies past the end; neither may be looked up.
constexpr struct {
  dovrik_image_decoder_t* decode;
  dovrik_image_encoder_t* encode;
  // What finish() reports when the encoder answers -22; where it is null, the code's own text is
  // used.
  const char* too_large;
} codecs[] = {
    {},
    {dovrik_image_png_decode_memory, dovrik_image_png_encode_memory, nullptr},
    {dovrik_image_jpeg_decode_memory, dovrik_image_jpeg_encode_memory,
     "JPEG holds at most 65535 pixels a side"},
    {dovrik_image_bmp_decode_memory, dovrik_image_bmp_encode_memory, nullptr},
    {dovrik_image_gif_decode_memory, dovrik_image_gif_encode_memory,
     "GIF holds at most 65535 pixels a side"},
    {dovrik_image_webp_decode_memory, dovrik_image_webp_encode_memory,
     "WebP holds at most 16384 pixels a side"},
};

// The channels to go on with; 0 when the format holds nothing that will do.
int choose_channels(int format, int present, int wanted) {
  // A wish from 1 to 4 counts, otherwise what the picture has, and both are cut to what the format
  // holds: 4 asked of a format with at most 3 gives 3.
  const int most = dovrik_image_max_channels(format);
  const int channels = std::min(wanted >= 1 && wanted <= 4 ? wanted : present, most);
  if (dovrik_image_can_encode(format, channels)) return channels;
  // Only without a wish is another count picked. Gray with alpha goes to GIF as RGB, while one
  // channel asked of GIF is an error.
  if (wanted != 0 || most == 0) return 0;
  return dovrik_image_can_encode(format, 1) ? 1 : 3;
}

// Owns one picture: image_ points into arena_, so the two may only change together, which is what
// step() is for.
class pipeline_t {
 public:
  const char* reason = nullptr;  // where a step knows more than its code says

  explicit pipeline_t(const dovrik_image_convert_opts_t& opts) : opts_(opts) {}

  // Replaces the picture by what `make(arena, out)` makes, and frees the old one.
  template <class F>
  int step(F make) {
    // The old arena has to live until `make` is done, because `make` reads the old pixels while it
    // fills the new arena.
    auto arena = std::make_unique<dovrik_arena_scope_t>();
    if (!*arena) return DOVRIK_ERR_IMAGE_NOMEM;
    // image_ is also what most steps read, so `make` may write it only once it has succeeded.
    // After a failure the new arena goes and the old picture is still whole.
    if (const int rc = make(*arena, &image_)) return rc;
    // Frees the old picture, now that image_ points into the new arena.
    arena_ = std::move(arena);
    return 0;
  }

  int check_target() {
    if (!resizes()) return 0;
    // Negative sizes count as set in resizes() and are refused here. The product starts from a
    // 64-bit 1, as 65536 * 65536 would not fit in 32 bits.
    if (opts_.width > 0 && opts_.height > 0 &&
        uint64_t{1} * opts_.width * opts_.height <= dovrik_image_max_pixels)
      return 0;
    reason = "a picture has from 1 to 2^28 pixels";
    return -EINVAL;
  }

  // All that follows the decoding.
  int finish(int format, dovrik_buffer_t* out) {
    // UNKNOWN and SVG must leave here, before the format is used as an index into codecs.
    if (format == DOVRIK_IMAGE_FORMAT_UNKNOWN) {
      reason = "the output's name tells no format";
      return DOVRIK_ERR_IMAGE_FORMAT;
    }
    if (format == DOVRIK_IMAGE_FORMAT_SVG) return DOVRIK_ERR_IMAGE_NO_ENCODER;
    const int channels = choose_channels(format, image_.channels, opts_.channels);
    int rc = channels ? set_channels(channels) : DOVRIK_ERR_IMAGE_CHANNELS;
    if (rc == 0 && opts_.filter) rc = filter();
    if (rc == 0 && resizes()) rc = resize();
    // Last of the changes to the pixels, because resizing can blend neighbours into colours that
    // the palette does not have.
    if (rc == 0 && opts_.palette_colors > 0) rc = reduce_colours();
    if (rc) return rc;
    rc = dovrik_image_encode_memory(format, opts_.quality, &image_, out);
    // A -22 from here is taken to mean a side too long for the format.
    if (rc == -EINVAL) reason = codecs[format].too_large;
    return rc;
  }

 private:
  // One size alone, or sizes without a method, resize nothing.
  bool resizes() const { return opts_.resize_method && opts_.width && opts_.height; }

  int set_channels(int channels) {
    if (channels == image_.channels) return 0;
    const uint8_t* rgb = opts_.background;
    return step([&](dovrik_arena_t* arena, dovrik_image_t* out) {
      // The general conversion would leave alpha out without blending. drop_alpha lets the
      // background show, so a transparent black pixel turns white with the default one.
      if (image_.channels == 2 && channels == 1)
        return dovrik_image_drop_alpha(&image_, rgb[0], rgb[1], rgb[2], arena, out);
      return dovrik_image_convert_channels(&image_, channels, rgb[0], rgb[1], rgb[2], arena, out);
    });
  }

  int filter() {
    return step([&](dovrik_arena_t* arena, dovrik_image_t* out) {
      return dovrik_image_filter_apply(&image_, opts_.filter, arena, out, opts_.filter_param);
    });
  }

  int resize() {
    return step([&](dovrik_arena_t* arena, dovrik_image_t* out) {
      return dovrik_image_resize(&image_, opts_.width, opts_.height, opts_.resize_method, arena,
                                 out);
    });
  }

  int reduce_colours() {
    // Alpha is blended into the background before the colours are counted.
    if (const int rc = set_channels(3)) return rc;
    const int rc = step([&](dovrik_arena_t* arena, dovrik_image_t* out) {
      return dovrik_image_quantize(&image_, opts_.palette_colors, opts_.dither, arena, out);
    });
    if (rc) return rc;
    // Indexes are expanded to RGB again for the encoder. The palette is in the arena of the step
    // before, which lives until this one is done.
    return step([&](dovrik_arena_t* arena, dovrik_image_t* out) {
      return dovrik_image_deindex(&image_, arena, out);
    });
  }

  // A copy, since dovrik_image_convert() may pass a temporary that ends with the constructor call.
  const dovrik_image_convert_opts_t opts_;
  std::unique_ptr<dovrik_arena_scope_t> arena_;
  dovrik_image_t image_ = {};
};

}  // namespace

bool dovrik_image_parse_color(std::string_view text, uint8_t rgb[3]) {
  if (text.starts_with('#')) text.remove_prefix(1);
  // All six digits are checked before the first write, so `rgb` keeps its value on failure.
  // "#ff8000" gives 15 * 16 + 15 = 255, then 128 and 0.
  if (text.size() != 6 ||
      std::any_of(text.begin(), text.end(), [](char c) { return dovrik_hex_digit(c) < 0; }))
    return false;
  for (int i = 0; i < 3; i++)
    rgb[i] = dovrik_hex_digit(text[2 * i]) * 16 + dovrik_hex_digit(text[2 * i + 1]);
  return true;
}

int dovrik_image_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                               dovrik_image_t* out) {
  const int format = dovrik_image_probe(in->data(), in->size());
  if (dovrik_image_can_decode(format)) return codecs[format].decode(in, arena, out);
  return in->refuse(format == DOVRIK_IMAGE_FORMAT_SVG ? DOVRIK_ERR_IMAGE_NO_DECODER
                                                      : DOVRIK_ERR_IMAGE_FORMAT);
}

int dovrik_image_decode(const char* path, dovrik_arena_t* arena, dovrik_image_t* out,
                        const char** reason) {
  if (!path || !arena || !out) return -EINVAL;
  // Holds the bytes of the file only until the return; the pixels go to the caller's arena.
  const dovrik_arena_scope_t scratch;
  dovrik_image_input_t in;
  // What is no picture is refused by its first bytes, however large it is.
  const size_t max = dovrik_image_can_decode(dovrik_image_probe_file(path)) ? SIZE_MAX : 256;
  int rc = dovrik_image_read_file(path, scratch, &in.bytes, max);
  // A file that can't be read gets the same code as one that is no picture, but the reason keeps
  // the system's words.
  rc = rc ? in.refuse(DOVRIK_ERR_IMAGE_FORMAT, dovrik_image_error_text(rc))
          : dovrik_image_decode_memory(&in, arena, out);
  if (rc && reason) *reason = in.reason;
  return rc;
}

int dovrik_image_encode_memory(int format, int quality, const dovrik_image_t* image,
                               dovrik_buffer_t* out) {
  if (!image || !image->pixels || !out) return -EINVAL;
  if (format == DOVRIK_IMAGE_FORMAT_UNKNOWN || format == DOVRIK_IMAGE_FORMAT_SVG)
    return DOVRIK_ERR_IMAGE_NO_ENCODER;
  if (!dovrik_image_can_encode(format, image->channels)) return DOVRIK_ERR_IMAGE_CHANNELS;
  return codecs[format].encode(*image, quality, out);
}

int dovrik_image_encode(const char* path, int format, int quality, const dovrik_image_t* image) {
  if (!path) return -EINVAL;
  dovrik_buffer_t file;
  // The file is encoded whole in memory first, so a failure here leaves what is at `path`
  // untouched.
  const int rc = dovrik_image_encode_memory(format, quality, image, &file);
  return rc ? rc : dovrik_image_write_file(path, file.view(), format, nullptr);
}

int dovrik_image_convert(const char* input, const char* output,
                         const dovrik_image_convert_opts_t* opts, dovrik_arena_t* arena,
                         const char** reason) {
  pipeline_t pipeline(opts ? *opts : dovrik_image_convert_opts_t{});
  const int format = opts && opts->format ? opts->format : dovrik_image_format_from_ext(output);
  dovrik_buffer_t file;
  int rc = input && output && arena ? pipeline.check_target() : -EINVAL;
  // The picture goes to the pipeline's own arena, not to `arena`, so that the next step can free
  // it.
  if (rc == 0)
    rc = pipeline.step([&](dovrik_arena_t* own, dovrik_image_t* image) {
      return dovrik_image_decode(input, own, image, &pipeline.reason);
    });
  if (rc == 0) rc = pipeline.finish(format, &file);
  // The input has been read and the result encoded by now, which is why both paths may be the
  // same.
  if (rc == 0) rc = dovrik_image_write_file(output, file.view(), format, &pipeline.reason);
  if (rc && reason) *reason = pipeline.reason ? pipeline.reason : dovrik_image_error_text(rc);
  return rc;
}

int dovrik_image_convert_memory(dovrik_image_input_t* in, const dovrik_image_convert_opts_t& opts,
                                dovrik_buffer_t* out) {
  pipeline_t pipeline(opts);
  if (const int rc = pipeline.check_target()) return in->refuse(rc, pipeline.reason);
  int rc = pipeline.step([&](dovrik_arena_t* own, dovrik_image_t* image) {
    return dovrik_image_decode_memory(in, own, image);
  });
  // The decoder's reason is kept. If none was left, as when the step got no arena, refuse() puts
  // in the code's text.
  if (rc) return in->refuse(rc, in->reason);
  rc = pipeline.finish(opts.format, out);
  return rc ? in->refuse(rc, pipeline.reason) : 0;
}
