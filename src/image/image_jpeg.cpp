// The decoder. A JPEG file is a row of marked segments with tables and sizes, then a scan: blocks
// of 8 × 8 cosine coefficients, Huffman-coded, in units (MCUs) that cover the same pixels in every
// component. One table look-up gives a coefficient's run, size and length together, and only one
// row of units is held at a time, so samples are still in the cache when they become pixels.
#include "image/image_jpeg.h"

#include <cerrno>
#include <span>

#include "base/io_interrupt.h"
#include "compress/codec_support.h"
#include "compress/huffman.h"
#include "image/jpeg_kernels.h"

namespace {

using bytes_t = std::span<const uint8_t>;
using reader_t = dovrik_bit_reader_t<dovrik_bit_order_t::high_first>;

enum : uint8_t { SOF1 = 0xC1, SOF2 = 0xC2, RST0 = 0xD0, SOI = 0xD8, EOI = 0xD9, APP14 = 0xEE };

constexpr int root_bits = 10;

// An entry drops the code and the number behind it; its value is the symbol.
struct code_table_t {
  bool defined = false;
  uint32_t entries[dovrik_huffman_table_size(256, root_bits, 16)];
};

struct steps_t {
  bool defined = false;
  uint16_t values[64];  // in zig-zag order
};

// `steps`, `dc` and `ac` point into the decoder's tables. `dc` stays null until the scan header
// names the component, which is how a second claim is noticed. `predictor` carries the DC value
// from block to block.
struct component_t {
  uint8_t id, across, down;  // blocks in a unit
  const steps_t* steps;
  const code_table_t *dc, *ac;
  uint32_t predictor;
  uint8_t* strip;  // the samples of one row of units
  size_t stride;
  uint8_t* widened;  // one row at the picture's width
  // The strip row that `widened` was made from, so that lines sharing it are widened once.
  const uint8_t* widened_from;
};

bool is_restart(uint8_t marker) {
  return (marker & 0xF8) == RST0;
}

// Reads a symbol and the signed number that it announces. False for bits that are no code.
[[gnu::always_inline]] inline bool read_number(reader_t& bits, const uint32_t* table,
                                               uint32_t* symbol, uint32_t* number) {
  // A code has up to 16 bits and its number up to 15, so one refill is enough for both.
  bits.need(32);
  uint32_t entry;
  if (!dovrik_huffman_look_up(bits, table, root_bits, &entry)) return false;
  *symbol = entry >> 16;
  // A number of n bits whose first bit is 0 is negative and stored with 2^n - 1 added. With three
  // bits the mask is 7: raw 5 stays 5, raw 2 becomes 2 - 7 = -5. For n = 0 all is 0. Negative
  // numbers wrap in 32 bits, and later sums and products wrap along.
  const uint32_t mask = (1u << (*symbol & 15)) - 1;
  const uint32_t raw = bits.take(entry & 63) & mask;
  *number = raw - (mask & -uint32_t{raw <= mask >> 1});
  return true;
}

// Writes only the coefficients that the data names, so `block` must be all zero on entry. False
// for a wrong code or a run that leads out of the block.
[[gnu::always_inline]] inline bool read_block(reader_t& bits, component_t& component,
                                              uint32_t* block) {
  const uint16_t* steps = component.steps->values;
  const uint32_t* ac = component.ac->entries;
  uint32_t symbol, number;
  // A DC symbol is a size alone; more than 15 would mean a run, which has no place here.
  if (!read_number(bits, component.dc->entries, &symbol, &number) || symbol > 15) return false;
  // The data holds the difference from the component's previous block.
  component.predictor += number;
  block[0] = component.predictor * steps[0];
  for (uint32_t k = 1; k < 64; k++) {
    if (!read_number(bits, ac, &symbol, &number)) return false;
    // The upper half of the symbol is the run of zeros to skip.
    k += symbol >> 4;
    if ((symbol & 15) == 0) {
      // 0xF0 is sixteen zeros: 15 are added above and one by the loop. Symbol 0 ends the block
      // early, and other symbols without a number are wrong.
      if (symbol == 0xF0) continue;
      return symbol == 0;
    }
    // A run can lead from 63 up to 78, past the table and the block.
    if (k > 63) return false;
    block[dovrik_jpeg_zigzag[k]] = number * steps[k];
  }
  return true;
}

struct decoder_t {
  dovrik_image_input_t* in;
  steps_t steps[4];
  code_table_t codes[2][2];  // DC and AC
  component_t components[3];
  // The scan may name the components in another order than the frame; blocks follow the scan,
  // colours the frame.
  component_t* scan_order[3];
  size_t count = 0;  // of components
  uint32_t width = 0, height = 0, max_across = 1, max_down = 1;
  bool jfif = false;
  // -1 until an Adobe segment is met.
  int adobe_transform = -1;

  int bad_marker(const char* why = nullptr) { return in->refuse(DOVRIK_ERR_JPEG_MARKER, why); }

  int read_frame(bytes_t s) {
    if (s.size() < 6) return bad_marker();
    if (s[0] != 8) return bad_marker("JPEG of other than 8 bits is not supported");
    height = dovrik_load_be16(&s[1]);
    width = dovrik_load_be16(&s[3]);
    if (s[5] == 4) return bad_marker("CMYK JPEG is not supported");
    if (s[5] == 2) return bad_marker("JPEG of two components is not supported");
    // Three bytes for each component follow the six fixed ones.
    if ((s[5] != 1 && s[5] != 3) || !width || !height || s.size() < 6 + 3u * s[5])
      return bad_marker();
    count = s[5];
    max_across = max_down = 1;
    for (size_t i = 0; i < count; i++) {
      const uint8_t* field = &s[6 + 3 * i];
      // Starting from zero also clears `dc` and the predictor, on which the scan header and the
      // first block rely.
      component_t& c = components[i] = {};
      c.id = field[0], c.across = field[1] >> 4, c.down = field[1] & 15;
      if (!c.across || !c.down || field[2] > 3) return bad_marker();
      if (count == 1) c.across = c.down = 1;  // alone, a component is not grouped
      // The table itself may come later in the file; the scan header checks that it is there.
      c.steps = &steps[field[2]];
      max_across = std::max<uint32_t>(max_across, c.across);
      max_down = std::max<uint32_t>(max_down, c.down);
    }
    return in->check_size(width, height, DOVRIK_ERR_JPEG_MARKER);
  }

  // One segment may hold several tables, each with a byte for class and slot, 16 counts of codes
  // by length, and the symbols in order of length.
  bool read_codes(bytes_t s) {
    while (!s.empty()) {
      if (s.size() < 17 || (s[0] & 0x0E)) return false;
      uint8_t lengths[256];
      uint32_t payloads[256];
      size_t n = 0;
      for (uint8_t length = 1; length <= 16; length++) {
        for (int i = 0; i < s[length]; i++, n++) {
          if (n == 256 || 17 + n >= s.size()) return false;
          lengths[n] = length;
          // The symbol's lower half is the size of the number behind the code, which is to be
          // dropped with it. Symbol 0x23 gives 0x00230003; after a code of 4 bits its entry drops
          // 7.
          payloads[n] = s[17 + n] << 16 | (s[17 + n] & 15);
        }
      }
      code_table_t& table = codes[s[0] >> 4 != 0][s[0] & 1];
      table.defined = dovrik_huffman_build({lengths, n}, payloads, dovrik_bit_order_t::high_first,
                                           root_bits, table.entries);
      if (!table.defined) return false;
      s = s.subspan(17 + n);
    }
    return true;
  }

  // Also several tables in a row, each of 64 steps in one byte or, if the upper half of its first
  // byte is not 0, in two.
  bool read_steps(bytes_t s) {
    while (!s.empty()) {
      const bool wide = s[0] >> 4;
      const size_t size = wide ? 129 : 65;
      if (s.size() < size || (s[0] & 0x0C)) return false;
      steps_t& table = steps[s[0] & 3];
      for (int k = 0; k < 64; k++)
        table.values[k] = wide ? dovrik_load_be16(&s[1 + 2 * k]) : s[1 + k];
      table.defined = true;
      s = s.subspan(size);
    }
    return true;
  }

  int read_scan_header(bytes_t s) {
    // Before a frame header `count` is 0, so a scan that comes too early is refused here.
    if (s.empty() || s[0] < 1 || s[0] > count || s.size() < 2 + 2u * s[0]) return bad_marker();
    if (s[0] < count) return bad_marker("JPEG in several scans is not supported");
    for (size_t i = 0; i < count; i++) {
      const uint8_t id = s[1 + 2 * i], slots = s[2 + 2 * i];
      // Passing over components that have their tables keeps one from being named twice and
      // another from being left without a strip.
      component_t* c = std::find_if(components, components + count,
                                    [&](const component_t& it) { return it.id == id && !it.dc; });
      if (c == components + count || (slots & 0xEE)) return bad_marker();
      c->dc = &codes[0][slots >> 4];
      c->ac = &codes[1][slots & 1];
      if (!c->dc->defined || !c->ac->defined || !c->steps->defined)
        return in->refuse(DOVRIK_ERR_JPEG_TABLE);
      scan_order[i] = c;
    }
    return 0;
  }

  int read_segment(uint8_t marker, bytes_t s) {
    const std::string_view text(reinterpret_cast<const char*>(s.data()), s.size());
    switch (marker) {
      case DOVRIK_JPEG_SOF0:
        return read_frame(s);
      case DOVRIK_JPEG_DHT:
        return read_codes(s) ? 0 : in->refuse(DOVRIK_ERR_JPEG_TABLE);
      case DOVRIK_JPEG_DQT:
        return read_steps(s) ? 0 : in->refuse(DOVRIK_ERR_JPEG_TABLE);
      case DOVRIK_JPEG_SOS:
        return read_scan_header(s);
      case SOF1:
        return bad_marker("extended JPEG is not supported");
      case SOF2:
        return in->refuse(DOVRIK_ERR_JPEG_PROGRESSIVE);
    }
    // 0xC4 lies in this range too, but it holds Huffman tables and has returned above.
    if (marker > SOF2 && marker < 0xC8)
      return bad_marker("lossless and hierarchical JPEG are not supported");
    if (marker > 0xC8 && marker < RST0) return bad_marker("arithmetic JPEG is not supported");
    if (marker == DOVRIK_JPEG_APP0 && text.starts_with("JFIF")) jfif = true;
    if (marker == APP14 && s.size() >= 12 && text.starts_with("Adobe")) adobe_transform = s[11];
    // Other segments are skipped by their length.
    return 0;
  }

  // Reads up to the scan's data, which is then all that is left.
  int read_headers(bytes_t* rest) {
    for (bytes_t& s = *rest;;) {
      if (s.size() < 2 || s[0] != 0xFF || s[1] == EOI) return bad_marker();
      const uint8_t marker = s[1];
      // A marker may follow any number of 0xFF bytes. Dropping just one leaves the next as a
      // possible start.
      s = s.subspan(marker == 0xFF ? 1 : 2);
      // These markers stand alone, with no length behind them.
      if (marker == 0xFF || marker == SOI || is_restart(marker)) continue;
      const size_t length = s.size() < 2 ? 0 : dovrik_load_be16(s.data());
      // The length counts its own two bytes.
      if (length < 2 || length > s.size()) return bad_marker();
      if (const int rc = read_segment(marker, s.subspan(2, length - 2))) return rc;
      s = s.subspan(length);
      if (marker == DOVRIK_JPEG_SOS) return 0;
    }
  }

  // Asked only for three components. Adobe's 0 decides even beside JFIF; the letters count only
  // when neither segment is there.
  bool holds_rgb() const {
    if (adobe_transform == 0) return true;
    return !jfif && adobe_transform < 0 && components[0].id == 'R' && components[1].id == 'G' &&
           components[2].id == 'B';
  }

  bool read_strip(reader_t* reader, size_t units, const dovrik_jpeg_kernels_t& kernels) {
    // The caller's reader moves on only when the whole row of units could be read.
    reader_t bits = *reader;
    // Cleared once for all blocks, so `inverse` has to leave it zeroed for the next read_block.
    alignas(32) uint32_t block[64] = {};
    for (size_t unit = 0; unit < units; unit++) {
      for (component_t* c : std::span(scan_order, count)) {
        for (size_t y = 0; y < c->down; y++) {
          for (size_t x = 0; x < c->across; x++) {
            if (!read_block(bits, *c, block)) return false;
            // Going down one block is 8 lines of the strip, going right one is 8 samples.
            kernels.inverse(block, c->strip + 8 * (y * c->stride + unit * c->across + x),
                            c->stride);
          }
        }
      }
      if (bits.overrun()) return false;
    }
    *reader = bits;
    return true;
  }

  // Line `y` of the strip with a sample for every pixel.
  const uint8_t* full_row(component_t& c, size_t y) const {
    const uint8_t* row = c.strip + y * c.down / max_down * c.stride;
    if (c.across == max_across) return row;
    uint8_t* wide = c.widened;
    if (y > 0 && c.widened_from == row) return wide;
    c.widened_from = row;
    if (2u * c.across == max_across) {
      // Doubles four samples at a time: 0x44332211 is spread to 0x0044003300220011, and the
      // product puts each byte beside itself. The last store may pass the width by 7 bytes, for
      // which `widened` has 8 spare. The load stays in the strip, whose stride is a multiple of 8.
      for (size_t x = 0, n = width; x < n; x += 8) {
        uint64_t spread = dovrik_load_le32(row + x / 2);
        spread = (spread | spread << 16) & 0x0000FFFF0000FFFF;
        spread = (spread | spread << 8) & 0x00FF00FF00FF00FF;
        dovrik_store_le64(wide + x, spread * 0x101);
      }
    } else {
      // Other ratios pick the sample by division: 2 of 3 gives 0, 0, 1, 2, 2, 3.
      for (uint32_t x = 0; x < width; x++) wide[x] = row[x * c.across / max_across];
    }
    return wide;
  }

  void write_row(size_t y, uint8_t* to, const dovrik_jpeg_kernels_t& kernels) {
    const uint8_t* rows[3] = {};
    for (size_t i = 0; i < count; i++) rows[i] = full_row(components[i], y);
    if (count == 1) {
      memcpy(to, rows[0], width);
    } else if (holds_rgb()) {
      for (size_t x = 0; x < width; x++)
        for (const uint8_t* row : rows) *to++ = row[x];
    } else {
      kernels.to_rgb(rows[0], rows[1], rows[2], to, width);
    }
  }

  int read_scan(dovrik_source_t data, dovrik_arena_t* scratch, const dovrik_image_t& image) {
    // Rounded up, as partial units are stored whole: a width of 17 with two blocks across takes
    // (17 + 15) / 16 = 2.
    const size_t units = (width + 8 * max_across - 1) / (8 * max_across);
    for (component_t& c : std::span(components, count)) {
      c.stride = units * c.across * 8;
      c.strip = dovrik_arena_array<uint8_t>(scratch, c.stride * c.down * 8);
      c.widened = dovrik_arena_array<uint8_t>(scratch, width + 8);
      if (!c.strip || !c.widened) return -ENOMEM;
    }
    const dovrik_jpeg_kernels_t& kernels = dovrik_jpeg_kernels();
    reader_t bits = {&data};
    for (size_t top = 0; top < height; top += 8 * max_down) {
      if (dovrik_is_interrupted()) return -EINTR;
      if (!read_strip(&bits, units, kernels)) return DOVRIK_ERR_JPEG_DATA;
      // The last row of units may reach below the picture; its surplus lines are decoded but not
      // written.
      for (size_t y = 0; y < 8 * max_down && top + y < height; y++)
        write_row(y, image.row(top + y), kernels);
    }
    return 0;
  }
};

// Copies the scan's data without the zero that follows each 0xFF. Returns the marker that ends it.
uint8_t unstuff(bytes_t data, dovrik_buffer_t* out) {
  while (!data.empty()) {
    const auto* mark = static_cast<const uint8_t*>(memchr(data.data(), 0xFF, data.size()));
    const size_t plain = mark ? mark - data.data() : data.size();
    const uint8_t marker = plain + 1 < data.size() ? mark[1] : uint8_t{EOI};
    // For a stuffed zero the 0xFF before it is data and is copied too; before a real marker it is
    // not.
    dovrik_image_append(out, data.data(), plain + (marker == 0));
    if (marker) return marker;
    data = data.subspan(plain + 2);
  }
  return EOI;
}

}  // namespace

int dovrik_image_jpeg_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                    dovrik_image_t* out) {
  if (!in->bytes.starts_with("\xff\xd8")) return in->refuse(DOVRIK_ERR_JPEG_SIGNATURE);
  const dovrik_arena_scope_t scratch;
  decoder_t* decoder = dovrik_codec_new<decoder_t>(scratch);
  if (!decoder) return in->refuse(-ENOMEM);
  decoder->in = in;
  bytes_t rest(in->data(), in->size());
  // The headers' errors were already given to `in` where they arose, so they are passed on as they
  // are.
  if (const int rc = decoder->read_headers(&rest)) return rc;

  dovrik_buffer_t data;
  const uint8_t last_marker = unstuff(rest, &data);
  dovrik_image_t image;
  if (data.failed() ||
      dovrik_image_create(decoder->width, decoder->height, decoder->count, arena, &image))
    return in->refuse(-ENOMEM);
  const int rc = decoder->read_scan(dovrik_source_from_memory(data.view().data(), data.size()),
                                    scratch, image);
  // unstuff() stops at the first restart marker, so the blocks behind it are missing and the scan
  // runs out of data. Naming that cause is more use than calling the data damaged.
  if (rc == DOVRIK_ERR_JPEG_DATA && is_restart(last_marker))
    return in->refuse(rc, "JPEG with restart markers is not supported");
  if (rc) return in->refuse(rc);
  *out = image;
  return 0;
}

int dovrik_image_jpeg_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                             uint32_t* height, uint32_t* channels, uint8_t** pixels) {
  return dovrik_image_decode_file_with(dovrik_image_jpeg_decode_memory, path, arena, width, height,
                                       channels, pixels);
}
