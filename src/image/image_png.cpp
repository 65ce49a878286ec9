// A PNG file is a row of checksummed chunks. The IDAT chunks together hold one zlib stream of rows,
// each led by a byte that says how its samples were predicted from their neighbours. The stream is
// inflated straight out of the chunks and into the picture, so nothing is held twice.
#include "image/image_png.h"

#include <utility>

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/codec_support.h"
#include "compress/compress_zlib.h"

namespace {

constexpr std::string_view signature = "\x89PNG\r\n\x1a\n";
constexpr size_t chunk_frame = 12;                // length, type and checksum
constexpr uint8_t colour_types[] = {0, 4, 2, 6};  // by channels - 1

struct chunk_t {
  const uint8_t* start;

  size_t length() const { return dovrik_load_be32(start); }
  bool is(const char* type) const { return memcmp(start + 4, type, 4) == 0; }
  const uint8_t* data() const { return start + 8; }
  const uint8_t* end() const { return start + length() + chunk_frame; }
};

struct layout_t {
  uint32_t width = 0, height = 0;
  int channels = 0;                     // as stored; 0 until the header is read
  const uint8_t* key = nullptr;         // the transparent colour, 16 bits a channel
  const uint8_t* first_data = nullptr;  // chunk
};

int read_header(dovrik_image_input_t* in, chunk_t chunk, layout_t* png) {
  if (chunk.length() != 13 || png->channels) return in->refuse(DOVRIK_ERR_PNG_HEADER);
  const uint8_t* field = chunk.data();
  png->width = dovrik_load_be32(field);
  png->height = dovrik_load_be32(field + 4);
  if (!png->width || !png->height) return in->refuse(DOVRIK_ERR_PNG_HEADER);
  for (int channels = 1; channels <= 4; channels++)
    if (field[9] == colour_types[channels - 1]) png->channels = channels;
  constexpr int code = DOVRIK_ERR_PNG_FORMAT;
  if (field[9] == 3) return in->refuse(code, "PNG with a palette is not supported");
  if (field[8] != 8) return in->refuse(code, "PNG of other than 8 bits is not supported");
  if (field[12] == 1) return in->refuse(code, "interlaced PNG is not supported");
  if (!png->channels || field[10] || field[11] || field[12]) return in->refuse(code);
  return in->check_size(png->width, png->height, code);
}

int read_chunks(dovrik_image_input_t* in, layout_t* png) {
  const uint8_t* end = in->data() + in->size();
  for (chunk_t chunk = {in->data() + signature.size()}; end - chunk.start >= 8;
       chunk = {chunk.end()}) {
    if (chunk.length() + chunk_frame > static_cast<size_t>(end - chunk.start))
      return in->refuse(DOVRIK_ERR_PNG_DATA);
    if (dovrik_crc32(~0u, chunk.start + 4, chunk.length() + 4) != dovrik_load_be32(chunk.end() - 4))
      return in->refuse(DOVRIK_ERR_PNG_CRC);
    if (chunk.is("IHDR")) {
      if (const int rc = read_header(in, chunk, png)) return rc;
    } else if (chunk.is("tRNS")) {
      if (png->channels % 2 && chunk.length() == 2u * png->channels) png->key = chunk.data();
    } else if (chunk.is("IDAT") || chunk.is("IEND")) {
      if (!png->channels) return in->refuse(DOVRIK_ERR_PNG_HEADER);
      if (chunk.is("IEND")) return png->first_data ? 0 : in->refuse(DOVRIK_ERR_PNG_DATA);
      if (!png->first_data) png->first_data = chunk.start;
    }
  }
  return in->refuse(png->channels ? DOVRIK_ERR_PNG_DATA : DOVRIK_ERR_PNG_HEADER);
}

// The contents of the IDAT chunks, of a file whose chunks were found sound.
struct data_source_t : dovrik_source_t {
  chunk_t coming;

  int produce() {
    const chunk_t chunk = coming;
    if (chunk.is("IEND")) return 0;
    coming = {chunk.end()};
    return dovrik_source_offer(this, chunk.data(), chunk.is("IDAT") ? chunk.length() : 0);
  }
};

// With the number of channels fixed, each one's neighbours stay in registers.
template <int channels, class F>
void add_predictions(uint8_t* row, const uint8_t* above, size_t size, F predict) {
  int left[channels] = {}, corner[channels] = {};
  for (size_t i = 0; i < size; i += channels) {
#pragma GCC unroll 4
    for (int c = 0; c < channels; c++) {
      const int up = above[i + c];
      left[c] = (row[i + c] + predict(left[c], up, corner[c])) & 255;
      row[i + c] = static_cast<uint8_t>(left[c]);
      corner[c] = up;
    }
  }
}

template <int channels>
bool unfilter(int type, uint8_t* row, const uint8_t* above, size_t size) {
  const auto add = [&](auto predict) { add_predictions<channels>(row, above, size, predict); };
  if (type == 1) add([](int left, int, int) { return left; });
  if (type == 2) add([](int, int up, int) { return up; });
  if (type == 3) add([](int left, int up, int) { return (left + up) >> 1; });
  if (type == 4)
    add([](int left, int up, int corner) { return dovrik_png_paeth(left, up, corner); });
  return type <= 4;
}

// Fills the start of `pixels` with the rows as stored.
int read_rows(const layout_t& png, uint8_t* pixels) {
  static constexpr decltype(&unfilter<1>) unfilters[] = {unfilter<1>, unfilter<2>, unfilter<3>,
                                                         unfilter<4>};
  const dovrik_arena_scope_t scratch;
  auto* chunks = dovrik_source_make<data_source_t>(scratch);
  if (!chunks) return -ENOMEM;
  chunks->coming = {png.first_data};
  dovrik_source_t* rows = dovrik_compress_zlib_reader(scratch, chunks);
  const size_t size = size_t{png.width} * png.channels;
  const uint8_t* above = dovrik_arena_array<uint8_t>(scratch, size);
  if (!rows || !above) return -ENOMEM;
  for (uint32_t y = 0; y < png.height; y++, above = pixels, pixels += size) {
    uint8_t type;
    const bool sound = dovrik_source_read_exact(rows, &type, 1, -EIO) == 0 &&
                       dovrik_source_read_exact(rows, pixels, size, -EIO) == 0 &&
                       unfilters[png.channels - 1](type, pixels, above, size);
    if (dovrik_is_interrupted()) return -EINTR;
    if (!sound) return DOVRIK_ERR_PNG_DATA;
  }
  return dovrik_source_expect_end(rows) ? DOVRIK_ERR_PNG_DATA : 0;
}

// Spreads the pixels in place, from the last one on, to make room for their alpha.
void apply_key(const layout_t& png, const dovrik_image_t& image) {
  for (size_t i = image.pixel_count(); i-- > 0;) {
    const uint8_t* from = image.pixels + i * png.channels;
    uint8_t* to = image.pixels + i * image.channels;
    bool transparent = true;
    for (int c = png.channels; c-- > 0;) {
      transparent &= from[c] == png.key[2 * c + 1];
      to[c] = from[c];
    }
    to[png.channels] = transparent ? 0 : 255;
  }
}

void write_chunk(dovrik_buffer_t* out, const char* type, const void* data, size_t len) {
  uint8_t number[4];
  dovrik_store_be32(number, static_cast<uint32_t>(len));
  dovrik_image_append(out, number, 4);
  out->append(type);
  dovrik_image_append(out, data, len);
  dovrik_store_be32(number, dovrik_crc32(~dovrik_crc32(~0u, type, 4), data, len));
  dovrik_image_append(out, number, 4);
}

}  // namespace

int dovrik_image_png_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                   dovrik_image_t* out) {
  if (!in->bytes.starts_with(signature)) return in->refuse(DOVRIK_ERR_PNG_SIGNATURE);
  layout_t png;
  if (const int rc = read_chunks(in, &png)) return rc;
  dovrik_image_t image;
  if (dovrik_image_create(png.width, png.height, png.channels + (png.key ? 1 : 0), arena, &image))
    return in->refuse(-ENOMEM);
  if (const int rc = read_rows(png, image.pixels)) return in->refuse(rc);
  if (png.key) apply_key(png, image);
  *out = image;
  return 0;
}

int dovrik_image_png_encode_memory(const dovrik_image_t& image, int, dovrik_buffer_t* out) {
  if (!dovrik_image_is_sound(&image)) return -EINVAL;
  const dovrik_arena_scope_t scratch;
  dovrik_heap_sink_t packed;
  dovrik_sink_t* rows = dovrik_compress_zlib_writer(scratch, &packed, 6);
  if (!rows) return -ENOMEM;
  for (uint32_t y = 0; y < image.height; y++) {
    constexpr uint8_t unfiltered = 0;
    dovrik_sink_write(rows, &unfiltered, 1);
    if (const int rc = dovrik_sink_write(rows, image.row(y), image.row_size())) return rc;
  }
  if (const int rc = dovrik_sink_finish(rows)) return rc;

  uint8_t header[13] = {};
  dovrik_store_be32(header, image.width);
  dovrik_store_be32(header + 4, image.height);
  header[8] = 8;
  header[9] = colour_types[image.channels - 1];
  out->append(signature);
  write_chunk(out, "IHDR", header, sizeof header);
  write_chunk(out, "IDAT", packed.bytes.view().data(), packed.bytes.size());
  write_chunk(out, "IEND", "", 0);
  return out->failed() ? -ENOMEM : 0;
}

int dovrik_image_png_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels) {
  return dovrik_image_decode_file_with(dovrik_image_png_decode_memory, path, arena, width, height,
                                       channels, pixels);
}

int dovrik_image_png_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels) {
  return dovrik_image_encode_file_with(dovrik_image_png_encode_memory, DOVRIK_IMAGE_FORMAT_PNG,
                                       path, dovrik_image_view(width, height, channels, pixels), 0);
}
