// A BMP file is two headers, a palette when pixels have eight bits, and rows that are padded to
// four bytes and usually stored from the bottom up, blue first.
#include "image/image_bmp.h"

#include <cerrno>

#include "base/byte_order.h"
#include "base/io_interrupt.h"

namespace {

constexpr size_t file_header_size = 14, info_header_size = 40;
constexpr size_t headers_size = file_header_size + info_header_size;

// Offsets from the start of the file. The last field read ends at byte 50, inside the 54 bytes
// that the decoder asks for before it reads one.
enum field_t {
  FILE_SIZE = 2,
  DATA_OFFSET = 10,
  INFO_SIZE = 14,
  WIDTH = 18,
  HEIGHT = 22,
  PLANES = 26,
  DEPTH = 28,
  COMPRESSION = 30,
  DATA_SIZE = 34,
  COLOURS = 46
};
// The order counts: read_headers compares these values to find what a depth allows.
enum compression_t { PLAIN, RLE8, RLE4, BIT_FIELDS };

// Rounds up to a multiple of four: 5 pixels of 3 bytes are 15 and take 16. The 64-bit width keeps
// the product from wrapping at 32 bits.
uint64_t stride_of(uint64_t width, int bytes_per_pixel) {
  return (width * bytes_per_pixel + 3) / 4 * 4;
}

// Copies a row of 3 or 4 channels and exchanges red and blue.
void copy_swapped(const uint8_t* from, uint8_t* to, size_t size, int channels) {
  // Carries green and alpha over; the loop then sets the other two from the source. The buffers
  // must not overlap, and size must be a multiple of channels.
  memcpy(to, from, size);
  for (size_t i = 0; i < size; i += channels) to[i] = from[i + 2], to[i + 2] = from[i];
}

// The palette is held red first and starts out zero, so an index beyond the colours in the file
// gives black.
struct layout_t {
  uint32_t width, height, depth, compression, offset;
  bool top_down;
  uint8_t palette[256][3] = {};

  void expand(const uint8_t* indexes, uint8_t* rgb) const {
    for (size_t x = 0; x < width; x++) memcpy(rgb + 3 * x, palette[indexes[x]], 3);
  }
};

int read_headers(dovrik_image_input_t* in, layout_t* bmp) {
  constexpr int code = DOVRIK_ERR_BMP_FORMAT;
  const auto field = [&](field_t at) { return dovrik_load_le32(in->data() + at); };
  // Widened to 64 bits, so that the lowest 32-bit height, -2147483648, can be negated below. A
  // negative height means that the rows run from the top down.
  const int64_t width = static_cast<int32_t>(field(WIDTH)),
                height = static_cast<int32_t>(field(HEIGHT));
  if (field(INFO_SIZE) < info_header_size)
    return in->refuse(code, "BMP with a short header is not supported");
  // PLANES and DEPTH have 16 bits each but are read as 32, hence the masks.
  if ((field(PLANES) & 0xFFFF) != 1 || width <= 0 || height == 0) return in->refuse(code);
  bmp->width = width;
  bmp->height = std::abs(height);
  bmp->top_down = height < 0;
  bmp->depth = field(DEPTH) & 0xFFFF;
  bmp->compression = field(COMPRESSION);
  bmp->offset = field(DATA_OFFSET);
  if (bmp->compression == RLE4) return in->refuse(code, "BMP with RLE4 is not supported");
  if (bmp->compression == BIT_FIELDS)
    return in->refuse(code, "BMP with bit fields is not supported");
  if (bmp->depth != 8 && bmp->depth != 24 && bmp->depth != 32)
    return in->refuse(code, "BMP of other than 8, 24 or 32 bits is not supported");
  // Run lengths go with 8 bits only; other depths must be plain. Unknown values above BIT_FIELDS
  // end here too.
  if (bmp->compression > (bmp->depth == 8 ? RLE8 : PLAIN))
    return in->refuse(code, "this compression of BMP is not supported");
  if (bmp->depth == 8) {
    // A count of 0 stands for the full 256. The palette follows the info header at its stated
    // size, which may exceed 40: with 40 and 256 colours the file must reach byte 54 + 1024 =
    // 1078.
    const uint64_t colours = field(COLOURS) ? field(COLOURS) : 256,
                   start = file_header_size + field(INFO_SIZE);
    if (colours > 256 || start + 4 * colours > in->size()) return in->refuse(code);
    for (size_t i = 0; i < colours; i++)
      copy_swapped(in->data() + start + 4 * i, bmp->palette[i], 3, 3);
  }
  if (const int rc = in->check_size(bmp->width, bmp->height, code)) return rc;
  // Plain rows can be measured in advance, padding included. For run lengths only the offset is
  // checked here, and unpack_runs watches the end of the data itself.
  const uint64_t plain_size =
      bmp->compression == PLAIN ? stride_of(width, bmp->depth / 8) * bmp->height : 0;
  return bmp->offset + plain_size > in->size() ? in->refuse(DOVRIK_ERR_BMP_TRUNCATED) : 0;
}

// Turns run-length data into plain rows. Some writers code the rows' padding too.
bool unpack_runs(const uint8_t* from, const uint8_t* end, const layout_t& bmp, uint8_t* rows) {
  // Rows are bounded by the stride, not the width, which lets coded padding through.
  const uint64_t stride = stride_of(bmp.width, 1);
  for (uint64_t x = 0, y = 0; from < end;) {
    if (end - from < 2) return false;
    const int run = from[0], value = from[1];
    from += 2;
    // A pair 3, 7 stands for three pixels of value 7. A pair 0, 3 means that three literal pixels
    // follow.
    if (run || value > 2) {
      const int count = run ? run : value;
      // Checked before the write, because row ends and jumps move the position without a check of
      // their own.
      if (y >= bmp.height || x + count > stride || (!run && end - from < count)) return false;
      if (run) {
        memset(rows + y * stride + x, value, count);
      } else {
        memcpy(rows + y * stride + x, from, count);
        // Literal pixels are padded to an even count, so 3 take 4 bytes. The pad byte may be
        // absent at the very end of the data.
        from += std::min<ptrdiff_t>(count + count % 2, end - from);
      }
      x += count;
    } else if (value == 0) {  // end of the row
      x = 0, y++;
    } else if (value == 1) {  // end of the picture
      break;
    } else {  // a jump
      if (end - from < 2) return false;
      x += *from++;
      y += *from++;
    }
  }
  // Data that stops without an end mark is accepted as well.
  return true;
}

// Most writers leave the fourth byte zero and mean nothing by it.
void mend_unused_alpha(const dovrik_image_t& image) {
  // One alpha byte other than zero shows that the channel is in use, and then even its zeros stay.
  // Otherwise the whole picture would be transparent.
  const size_t size = image.size();
  for (size_t i = 3; i < size; i += 4)
    if (image.pixels[i]) return;
  for (size_t i = 3; i < size; i += 4) image.pixels[i] = 255;
}

}  // namespace

int dovrik_image_bmp_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                   dovrik_image_t* out) {
  if (in->size() < headers_size || !in->bytes.starts_with("BM"))
    return in->refuse(DOVRIK_ERR_BMP_SIGNATURE);
  layout_t bmp;
  if (const int rc = read_headers(in, &bmp)) return rc;
  const size_t stride = stride_of(bmp.width, bmp.depth / 8);
  const uint8_t* rows = in->data() + bmp.offset;
  // Declared outside the block below, as the unpacked rows are read until the end of the loop.
  const dovrik_arena_scope_t scratch;
  if (bmp.compression == RLE8) {
    uint8_t* unpacked =
        scratch ? dovrik_arena_array<uint8_t>(scratch, stride * bmp.height) : nullptr;
    if (!unpacked) return in->refuse(-ENOMEM);
    if (!unpack_runs(rows, in->data() + in->size(), bmp, unpacked))
      return in->refuse(DOVRIK_ERR_BMP_RLE);
    rows = unpacked;
    // Unpacked rows count from the bottom, whatever the sign of the height.
    bmp.top_down = false;
  }
  dovrik_image_t image;
  if (dovrik_image_create(bmp.width, bmp.height, bmp.depth == 32 ? 4 : 3, arena, &image))
    return in->refuse(-ENOMEM);
  for (uint32_t y = 0; y < bmp.height; y++, rows += stride) {
    if (dovrik_is_interrupted()) return in->refuse(-EINTR);
    // With a height of 3 and rows stored bottom up, the first row of the file becomes row 2.
    uint8_t* to = image.row(bmp.top_down ? y : bmp.height - 1 - y);
    if (bmp.depth == 8)
      bmp.expand(rows, to);
    else
      copy_swapped(rows, to, image.row_size(), image.channels);
  }
  if (image.channels == 4) mend_unused_alpha(image);
  *out = image;
  return 0;
}

int dovrik_image_bmp_encode_memory(const dovrik_image_t& image, int, dovrik_buffer_t* out) {
  // Within the limit on pixels no file reaches the 4 GiB that the header can state.
  if (!dovrik_image_is_sound(&image) || image.channels == 2) return -EINVAL;
  const bool gray = image.channels == 1;
  // Gray has no depth of its own here: it is written as 8-bit indexes into a palette of 256 grays,
  // which moves the pixels from byte 54 to 1078.
  const size_t stride = stride_of(image.width, image.channels),
               offset = headers_size + (gray ? 1024 : 0);
  // The zeros count too: compression 0 is PLAIN, and a colour count of 0 means 256.
  uint8_t head[headers_size + 1024] = {'B', 'M'};
  // Two by two pixels of 3 channels have a stride of 8, so the file takes 54 + 16 = 70 bytes.
  dovrik_store_le32(head + FILE_SIZE, offset + stride * image.height);
  dovrik_store_le32(head + DATA_OFFSET, offset);
  dovrik_store_le32(head + INFO_SIZE, info_header_size);
  dovrik_store_le32(head + WIDTH, image.width);
  dovrik_store_le32(head + HEIGHT, image.height);
  dovrik_store_le16(head + PLANES, 1);
  dovrik_store_le16(head + DEPTH, 8 * image.channels);
  dovrik_store_le32(head + DATA_SIZE, stride * image.height);
  // Filled for colour pictures too, but the append stops at offset, which leaves the palette out
  // for them.
  for (int i = 0; i < 256; i++) memset(head + headers_size + 4 * i, i, 3);
  dovrik_image_append(out, head, offset);

  const dovrik_arena_scope_t scratch;
  uint8_t* row = scratch ? dovrik_arena_array<uint8_t>(scratch, stride) : nullptr;
  if (!row) return -ENOMEM;
  // A positive height promises rows from the bottom up. The test comes before the decrement, so
  // the unsigned y ends after row 0 without wrapping into the body.
  for (uint32_t y = image.height; y-- > 0;) {
    if (dovrik_is_interrupted()) return -EINTR;
    if (gray)
      memcpy(row, image.row(y), image.width);
    else
      copy_swapped(image.row(y), row, image.row_size(), image.channels);
    dovrik_image_append(out, row, stride);
  }
  // The appends are not checked one by one; a failure among them is reported here.
  return out->failed() ? -ENOMEM : 0;
}

int dovrik_image_bmp_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels) {
  return dovrik_image_decode_file_with(dovrik_image_bmp_decode_memory, path, arena, width, height,
                                       channels, pixels);
}

int dovrik_image_bmp_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels) {
  return dovrik_image_encode_file_with(dovrik_image_bmp_encode_memory, DOVRIK_IMAGE_FORMAT_BMP,
                                       path, dovrik_image_view(width, height, channels, pixels), 0);
}
