// The encoder: every component at full size, with the example tables of ITU-T T.81, Annex K. It
// works on strips of eight rows and visits only the coefficients that are not zero.
#include <bit>
#include <cerrno>
#include <span>
#include <vector>

#include "base/io_interrupt.h"
#include "compress/huffman.h"
#include "image/image_jpeg.h"
#include "image/jpeg_kernels.h"

namespace {

using writer_t = dovrik_bit_writer_t<dovrik_bit_order_t::high_first>;

// clang-format off
constexpr uint8_t base_steps[2][64] = {
    {16, 11, 10, 16, 24,  40,  51,  61,     12, 12, 14, 19, 26,  58,  60,  55,
     14, 13, 16, 24, 40,  57,  69,  56,     14, 17, 22, 29, 51,  87,  80,  62,
     18, 22, 37, 56, 68,  109, 103, 77,     24, 35, 55, 64, 81,  104, 113, 92,
     49, 64, 78, 87, 103, 121, 120, 101,    72, 92, 95, 98, 112, 100, 103, 99},
    {17, 18, 24, 47, 99,  99,  99,  99,     18, 21, 26, 66, 99,  99,  99,  99,
     24, 26, 56, 99, 99,  99,  99,  99,     47, 66, 99, 99, 99,  99,  99,  99,
     99, 99, 99, 99, 99,  99,  99,  99,     99, 99, 99, 99, 99,  99,  99,  99,
     99, 99, 99, 99, 99,  99,  99,  99,     99, 99, 99, 99, 99,  99,  99,  99}};

// How many codes have 1 to 16 bits.
constexpr uint8_t dc_counts[2][16] = {{0, 1, 5, 1, 1, 1, 1, 1, 1}, {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}};
constexpr uint8_t ac_counts[2][16] = {{0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125},
                                      {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119}};

// The AC symbols of fewer than 16 bits, by length. All others follow in rising order.
constexpr uint8_t short_luma_symbols[] = {
    0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13, 0x51, 0x61,
    0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42, 0xB1, 0xC1, 0x15, 0x52,
    0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82};
constexpr uint8_t short_chroma_symbols[] = {
    0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61,
    0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33,
    0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1};
// clang-format on

using segment_t = std::vector<uint8_t>;

struct code_t {
  // By symbol, with room for the number that follows the code.
  uint32_t words[256];
  uint8_t lengths[256];

  // Also describes the code in `segment`.
  void define(uint8_t slot, const uint8_t* counts, const segment_t& symbols, segment_t* segment) {
    segment->push_back(slot);
    segment->insert(segment->end(), counts, counts + 16);
    segment->insert(segment->end(), symbols.begin(), symbols.end());
    segment_t widths;
    for (int width = 1; width <= 16; width++) widths.insert(widths.end(), counts[width - 1], width);
    uint32_t codes[256];
    dovrik_huffman_codes(widths, dovrik_bit_order_t::high_first, codes);
    for (size_t i = 0; const int symbol : symbols) {
      words[symbol] = codes[i] << (symbol & 15);
      lengths[symbol] = widths[i++] + (symbol & 15);
    }
  }

  [[gnu::always_inline]] void write(writer_t& bits, int run, int32_t number) const {
    const int size = std::bit_width(2u * abs(number) + 1) - 1, symbol = run << 4 | size;
    bits.write(words[symbol] | ((number + (number >> 31)) & ((1 << size) - 1)), lengths[symbol]);
  }
};

// What luma, or both chroma components, are coded with.
struct tables_t {
  uint32_t reciprocals[64];
  code_t dc, ac;

  void define_steps(uint8_t slot, int quality, segment_t* segment) {
    quality = std::clamp(quality, 1, 100);
    const int scale = quality < 50 ? 5000 / quality : 200 - 2 * quality;
    segment->push_back(slot);
    for (const int place : dovrik_jpeg_zigzag) {
      const int step =
          std::clamp((base_steps[slot][place % 8 * 8 + place / 8] * scale + 50) / 100, 1, 255);
      segment->push_back(step);
      reciprocals[place] = (65536 + step - 1) / step;
    }
  }

  void define_codes(uint8_t slot, segment_t* segment) {
    dc.define(slot, dc_counts[slot], {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, segment);
    using list_t = std::span<const uint8_t>;
    const list_t first = slot ? list_t(short_chroma_symbols) : list_t(short_luma_symbols);
    segment_t symbols(first.begin(), first.end());
    for (int symbol = 0; symbol < 256; symbol++)
      if (symbol % 16 >= 1 && symbol % 16 <= 10 && !memchr(first.data(), symbol, first.size()))
        symbols.push_back(symbol);
    ac.define(0x10 | slot, ac_counts[slot], symbols, segment);
  }
};

void write_segment(dovrik_buffer_t* out, uint8_t marker, const segment_t& content) {
  uint8_t head[4] = {0xFF, marker};
  dovrik_store_be16(head + 2, content.size() + 2);
  dovrik_image_append(out, head, sizeof head);
  dovrik_image_append(out, content.data(), content.size());
}

void write_headers(const dovrik_image_t& image, int quality, tables_t* tables,
                   dovrik_buffer_t* out) {
  const uint8_t count = image.channels;
  segment_t steps, codes, frame = {8, 0, 0, 0, 0, count}, scan = {count};
  for (uint8_t slot = 0; slot < (count == 1 ? 1 : 2); slot++) {
    tables[slot].define_steps(slot, quality, &steps);
    tables[slot].define_codes(slot, &codes);
  }
  dovrik_store_be16(&frame[1], image.height);
  dovrik_store_be16(&frame[3], image.width);
  for (int id = 1; id <= count; id++) {
    for (const int byte : {id, 0x11, id > 1 ? 1 : 0}) frame.push_back(byte);
    for (const int byte : {id, id > 1 ? 0x11 : 0}) scan.push_back(byte);
  }
  for (const int byte : {0, 63, 0}) scan.push_back(byte);
  out->append("\xff\xd8");
  write_segment(out, DOVRIK_JPEG_APP0, {'J', 'F', 'I', 'F', 0, 1, 1, 0, 0, 1, 0, 1, 0, 0});
  write_segment(out, DOVRIK_JPEG_DQT, steps);
  write_segment(out, DOVRIK_JPEG_SOF0, frame);
  write_segment(out, DOVRIK_JPEG_DHT, codes);
  write_segment(out, DOVRIK_JPEG_SOS, scan);
}

[[gnu::always_inline]] inline void write_block(writer_t& bits, const tables_t& tables,
                                               const int32_t* block, uint64_t used,
                                               int32_t* predictor) {
  tables.dc.write(bits, 0, block[0] - *predictor);
  *predictor = block[0];
  int last = 0;
  for (used &= ~uint64_t{1}; used; used &= used - 1) {
    const int k = std::countr_zero(used);
    int run = k - last - 1;
    for (; run >= 16; run -= 16) tables.ac.write(bits, 15, 0);
    tables.ac.write(bits, run, block[k]);
    last = k;
  }
  if (last < 63) tables.ac.write(bits, 0, 0);
}

// A zero behind each 0xFF tells data from markers.
void write_stuffed(const uint8_t* from, const uint8_t* end, dovrik_buffer_t* out) {
  while (const auto* mark = static_cast<const uint8_t*>(memchr(from, 0xFF, end - from))) {
    dovrik_image_append(out, from, mark + 1 - from);
    out->append('\0');
    from = mark + 1;
  }
  dovrik_image_append(out, from, end - from);
}

// Eight rows of each component, one component after the other. The edges of the picture repeat.
void load_strip(const dovrik_image_t& image, uint32_t top, uint8_t* strip, size_t stride) {
  const size_t plane = 8 * stride;
  for (uint32_t y = top; y < top + 8; y++, strip += stride) {
    const uint8_t* row = image.row(std::min(y, image.height - 1));
    if (image.channels == 1)
      memcpy(strip, row, image.width);
    else
      dovrik_jpeg_kernels().from_rgb(row, strip, strip + plane, strip + 2 * plane, image.width);
    for (int c = 0; c < image.channels; c++) {
      uint8_t* edge = strip + c * plane + image.width;
      memset(edge, edge[-1], stride - image.width);
    }
  }
}

}  // namespace

int dovrik_image_jpeg_encode_memory(const dovrik_image_t& image, int quality,
                                    dovrik_buffer_t* out) {
  if (!dovrik_image_is_sound(&image) || image.channels % 2 == 0 || image.width > UINT16_MAX ||
      image.height > UINT16_MAX)
    return -EINVAL;
  tables_t tables[2];
  write_headers(image, quality, tables, out);

  const size_t stride = (image.width + 7) / 8 * 8;
  std::vector<uint8_t> strip(stride * 8 * image.channels);
  std::vector<uint8_t> coded(strip.size() * 4 + 16);  // a coefficient takes 26 bits at most
  const auto forward = dovrik_jpeg_kernels().forward;
  writer_t bits;
  int32_t predictors[3] = {}, block[64];
  for (uint32_t top = 0; top < image.height; top += 8) {
    if (dovrik_is_interrupted()) return -EINTR;
    load_strip(image, top, strip.data(), stride);
    bits.next = coded.data();
    for (size_t x = 0; x < stride; x += 8) {
      for (int c = 0; c < image.channels; c++) {
        const tables_t& own = tables[c > 0];
        const uint64_t used = forward(&strip[c * 8 * stride + x], stride, own.reciprocals, block);
        write_block(bits, own, block, used, &predictors[c]);
      }
    }
    if (top + 8 >= image.height && bits.count) bits.write(0xFF >> bits.count, 8 - bits.count);
    write_stuffed(coded.data(), bits.next, out);
  }
  out->append("\xff\xd9");
  return out->failed() ? DOVRIK_ERR_JPEG_WRITE : 0;
}

int dovrik_image_jpeg_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                             int quality, const uint8_t* pixels) {
  return dovrik_image_encode_file_with(dovrik_image_jpeg_encode_memory, DOVRIK_IMAGE_FORMAT_JPEG,
                                       path, dovrik_image_view(width, height, channels, pixels),
                                       quality);
}
