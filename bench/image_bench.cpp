// The picture codecs beside the usual libraries, and imgconvert beside ImageMagick, on a photo of
// 2560 × 1920.
// needs: mate-backgrounds imagemagick webp libpng-dev libgif-dev libwebp-dev libturbojpeg0-dev
// links: png gif webp turbojpeg
#include <gif_lib.h>
#include <png.h>
#include <turbojpeg.h>
#include <webp/decode.h>
#include <webp/encode.h>

#include <ctime>
#include <vector>

#include "bench.h"
#include "image/image_convert.h"

namespace {

// The decoders' buffers are sized for this picture, so another one would need other numbers there.
const std::string photo = "/usr/share/backgrounds/mate/nature/Wood.jpg";

// The least processor time of some runs of `work`, which tells whether it succeeded.
template <class F>
double seconds(F work, int runs = 3) {
  double least = 1e9;
  while (runs-- > 0) {
    const clock_t start = clock();
    if (!work()) abort();
    // clock counts the processor time of the whole process, so reading the picture's file into
    // memory is left out where it happens before the call.
    least = std::min(least, static_cast<double>(clock() - start) / CLOCKS_PER_SEC);
  }
  return least;
}

template <class F>
void decoding(const std::string& path, const char* peer, F theirs) {
  const dovrik_arena_scope_t arena;
  dovrik_image_input_t in;
  // The file is read once, ahead of the timing, and our decoder works on the bytes in memory.
  if (dovrik_image_read_file(path.c_str(), arena, &in.bytes)) abort();
  const double ours = seconds([&] {
    dovrik_image_t image;
    // The arena is a temporary that ends with this statement, so the image must not be used after
    // it.
    return dovrik_image_decode_memory(&in, dovrik_arena_scope_t(), &image) == 0;
  });
  // The row is named after the extension: "a.png" gives "decode png".
  dovrik_bench_row("decode " + path.substr(path.rfind('.') + 1), peer, ours,
                   seconds([&] { return theirs(in.data(), in.size()); }));
}

// The peer's time comes in ready measured, since each library needs its own call.
void encoding(int format, const dovrik_image_t& image, const char* peer, double theirs) {
  const double ours = seconds([&] {
    dovrik_buffer_t file;
    return dovrik_image_encode_memory(format, 85, &image, &file) == 0;
  });
  dovrik_bench_row(std::string("encode ") + dovrik_image_format_name(format), peer, ours, theirs);
}

// libpng wants the structure zeroed apart from its version. When reading, begin_read fills in the
// size and format from the file, which is why the decoder can pass zeros.
png_image blank_png(uint32_t width, uint32_t height) {
  png_image png = {};
  png.version = PNG_IMAGE_VERSION;
  png.width = width, png.height = height, png.format = PNG_FORMAT_RGB;
  return png;
}

// The parameters are there to fit `decoding`; the picture is read from a.gif in the current
// folder.
bool giflib_decode(const uint8_t*, size_t) {
  GifFileType* file = DGifOpenFileName("a.gif", nullptr);
  return file && DGifSlurp(file) && DGifCloseFile(file, nullptr);
}

// With our palette.
bool giflib_encode(const dovrik_image_t& image) {
  // All entries are zero, since the compressor works on the indices and not on the colours behind
  // them.
  const GifColorType colours[256] = {};
  ColorMapObject* map = GifMakeMapObject(256, colours);
  GifFileType* file = EGifOpenFileName("b.gif", false, nullptr);
  EGifPutScreenDesc(file, image.width, image.height, 8, 0, map);
  EGifPutImageDesc(file, 0, 0, image.width, image.height, false, nullptr);
  std::vector<uint8_t> row(image.width);
  for (const uint8_t* p = image.pixels; p < image.row(image.height);) {
    // Packs a pixel into three bits of red, three of green and two of blue: (200, 100, 50) gives
    // 192 | 12 | 0 = 204. p runs straight through the picture, so its rows must follow each other
    // without a gap.
    for (uint8_t& index : row) index = (p[0] & 0xE0) | (p[1] >> 5 << 2) | p[2] >> 6, p += 3;
    EGifPutLine(file, row.data(), row.size());
  }
  GifFreeMapObject(map);
  return EGifCloseFile(file, nullptr);
}

}  // namespace

DOVRIK_BENCH(decoders) {
  // The three conversions run side by side, and wait holds the shell until they are done, since
  // the files are read next.
  dovrik_bench_shell("convert " + photo + " a.png & convert " + photo +
                     " a.gif & cwebp -quiet -lossless " + photo + " -o a.webp; wait");
  // Wraps a decoder so that each call gets a buffer of 2560 * 1920 * 3 = 14,745,600 bytes from an
  // arena of its own. Allocating it is thus part of the measured time.
  const auto with_room = [](auto decode) {
    return [=](const uint8_t* data, size_t size) {
      const dovrik_arena_scope_t arena;
      return decode(data, size, static_cast<uint8_t*>(dovrik_arena_push(arena, 2560 * 1920 * 3)));
    };
  };
  decoding("a.png", "libpng", with_room([](const uint8_t* data, size_t size, uint8_t* rgb) {
             png_image png = blank_png(0, 0);
             return png_image_begin_read_from_memory(&png, data, size) &&
                    png_image_finish_read(&png, nullptr, rgb, 0, nullptr);
           }));
  // Made once and kept out of the timing. The lambda copies the handle, so it can be destroyed as
  // soon as the row is done.
  const tjhandle jpeg = tjInitDecompress();
  decoding(photo, "libjpeg-turbo", with_room([=](const uint8_t* data, size_t size, uint8_t* rgb) {
             // Zeros for width, pitch and height mean the picture's own size with rows packed
             // tightly.
             return tjDecompress2(jpeg, data, size, rgb, 0, 0, 0, TJPF_RGB, TJFLAG_FASTUPSAMPLE) ==
                    0;
           }));
  tjDestroy(jpeg);
  decoding("a.gif", "giflib", giflib_decode);
  decoding("a.webp", "libwebp", with_room([](const uint8_t* data, size_t size, uint8_t* rgb) {
             return WebPDecodeRGBInto(data, size, rgb, 2560 * 1920 * 3, 2560 * 3) != nullptr;
           }));
}

DOVRIK_BENCH(encoders) {
  const dovrik_arena_scope_t arena;
  dovrik_image_t image;
  if (dovrik_image_decode(photo.c_str(), arena, &image)) abort();
  const uint32_t width = image.width, height = image.height;
  // Measured in a single run, as is the lossless WebP below, while the other peers get the best of
  // three.
  encoding(DOVRIK_IMAGE_FORMAT_PNG, image, "libpng",
           seconds(
               [&] {
                 png_image png = blank_png(width, height);
                 return png_image_write_to_file(&png, "b.png", 0, image.pixels, 0, nullptr);
               },
               1));
  encoding(DOVRIK_IMAGE_FORMAT_JPEG, image, "libjpeg-turbo", seconds([&] {
             const tjhandle jpeg = tjInitCompress();
             // A null buffer of size 0 lets TurboJPEG allocate the output, which is why tjFree has
             // to release it.
             uint8_t* file = nullptr;
             unsigned long size = 0;
             const int rc = tjCompress2(jpeg, image.pixels, width, 0, height, TJPF_RGB, &file,
                                        &size, TJSAMP_444, 85, TJFLAG_ACCURATEDCT);
             tjFree(file);
             // tjDestroy comes first in the condition, so the handle is released even when
             // compressing failed.
             return tjDestroy(jpeg) == 0 && rc == 0;
           }));
  encoding(DOVRIK_IMAGE_FORMAT_GIF, image, "giflib", seconds([&] { return giflib_encode(image); }));
  encoding(DOVRIK_IMAGE_FORMAT_WEBP, image, "libwebp",
           seconds(
               [&] {
                 uint8_t* file = nullptr;
                 // The encoder allocates the output and returns its size, with 0 for a failure.
                 const size_t size =
                     WebPEncodeLosslessRGB(image.pixels, width, height, image.row_size(), &file);
                 WebPFree(file);
                 return size > 0;
               },
               1));
}

DOVRIK_BENCH(imgconvert) {
  // Both commands are given the same target size and write to different names, so neither
  // overwrites the other's result.
  dovrik_bench_commands("imgconvert, resized", "ImageMagick",
                        "dovrik imgconvert " + photo + " -w 1600 -h 1200 -o a.jpg",
                        "convert " + photo + " -interpolative-resize 1600x1200 -quality 85 b.jpg",
                        {.runs = 3, .processor_time = true});
}
