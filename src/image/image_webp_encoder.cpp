// The encoder takes one of two fixed routes and weighs nothing: a palette for up to 256 colours,
// else the three other transforms with parameters that follow from a tile's number. Pixels are
// written as literals under one set of Huffman codes.
#include <cerrno>
#include <vector>

#include "base/io_interrupt.h"
#include "compress/huffman.h"
#include "image/image_webp.h"
#include "image/webp_format.h"

using namespace dovrik_webp;

namespace {

constexpr auto order = dovrik_bit_order_t::low_first;
using writer_t = dovrik_bit_writer_t<order>;

constexpr uint32_t tile_bits = 3, max_side = 1 << size_bits;
// Without a cache the alphabet ends with the length prefixes, which never occur here but are still
// part of it.
constexpr size_t green_symbols = 256 + length_symbols;

void load_row(const dovrik_image_t& image, uint32_t y, uint32_t* to) {
  const uint8_t* from = image.row(y);
  const int channels = image.channels;
  for (uint32_t x = 0, width = image.width; x < width; x++, from += channels) {
    // An even number of channels ends with alpha; one or three are opaque. Grey is copied to all
    // three colours: 0x80 * 0x10101 is 0x808080.
    const uint32_t alpha = channels % 2 ? 255 : from[channels - 1];
    to[x] =
        alpha << 24 | (channels < 3 ? from[0] * 0x10101 : from[0] << 16 | from[1] << 8 | from[2]);
  }
}

// A hash table with linear probing. At most 256 of the 4096 slots are ever filled, so a search
// always reaches an empty one; 0 marks those, which is why slots hold the index plus one.
class palette_t {
 public:
  std::vector<uint32_t> colours;  // in the order in which they came

  // The colour's index; a new one is added. -1 when there is no room for it.
  int find(uint32_t colour) {
    size_t slot = colour * 0x9E3779B1 >> (32 - slot_bits);
    for (; slots_[slot]; slot = (slot + 1) % std::size(slots_))
      if (colours[slots_[slot] - 1] == colour) return slots_[slot] - 1;
    // A colour already known is found above even when the palette is full.
    if (colours.size() == 256) return -1;
    colours.push_back(colour);
    slots_[slot] = colours.size();
    return slots_[slot] - 1;
  }

 private:
  static constexpr int slot_bits = 12;
  uint16_t slots_[1 << slot_bits] = {};  // an index plus one
};

// Used in order: fill `counts`, `assign`, describe the code in the stream, then `write`.
struct code_t {
  uint32_t counts[green_symbols] = {}, words[green_symbols];
  uint8_t lengths[green_symbols];

  void assign(size_t symbols, int limit) {
    dovrik_huffman_lengths({counts, symbols}, limit, lengths);
    dovrik_huffman_codes({lengths, symbols}, order, words);
  }

  std::vector<uint32_t> used() const {
    std::vector<uint32_t> symbols;
    for (uint32_t symbol = 0; symbol < green_symbols; symbol++)
      if (counts[symbol]) symbols.push_back(symbol);
    return symbols;
  }

  // Once it is described, a lone symbol takes no bits.
  void silence_lone_symbol() {
    // The decoder reads nothing for such a symbol, so bits written for it would shift all that
    // follows.
    if (const std::vector<uint32_t> symbols = used(); symbols.size() == 1)
      words[symbols[0]] = lengths[symbols[0]] = 0;
  }

  // The parameter type cuts a shifted pixel down to its low byte, so callers needn't mask.
  void write(writer_t& bits, uint8_t symbol) const { bits.write(words[symbol], lengths[symbol]); }
};

// A packed row of indexes is kept as its green bytes only.
uint32_t argb(uint8_t green) {
  return opaque_black | green << 8;
}
uint32_t argb(uint32_t pixel) {
  return pixel;
}

// Bits go through `bits_` into `pending_`, and `hand_on` moves them to `stream`. An object is for
// one `run`, and the image must outlive it.
class encoder_t {
 public:
  dovrik_buffer_t stream;

  explicit encoder_t(const dovrik_image_t& image) : image_(image) {}

  int run() {
    bits_.write(signature, 8);
    bits_.write(image_.width - 1, size_bits);
    bits_.write(image_.height - 1, size_bits);
    bits_.write(image_.channels % 2 == 0, 4);  // the alpha hint, and version 0
    // With too many colours this returns before it has written a bit, so the other route can go on
    // from the same place.
    int rc = write_with_palette();
    if (rc == too_many_colours) rc = write_with_transforms();
    bits_.align();
    hand_on();
    return rc == 0 && stream.failed() ? -ENOMEM : rc;
  }

 private:
  static constexpr int too_many_colours = 1;

  void hand_on() {
    dovrik_image_append(&stream, pending_.data(), bits_.next - pending_.data());
    bits_.next = pending_.data();
  }

  // A code's lengths, 0 to 15, are symbols of a second code, `own`, whose lengths are limited to 7
  // because each is written in 3 bits.
  void write_lengths(const code_t& code, size_t symbols) {
    code_t own;
    for (size_t i = 0; i < symbols; i++) own.counts[code.lengths[i]]++;
    // Zeros at the end of the order are left out, down to the minimum of four.
    size_t count = std::size(length_order);
    own.assign(count, 7);
    while (count > 4 && !own.lengths[length_order[count - 1]]) count--;
    bits_.write(count - 4, 4);
    for (size_t i = 0; i < count; i++) bits_.write(own.lengths[length_order[i]], 3);
    bits_.write(0, 1);  // every symbol's length follows
    own.silence_lone_symbol();
    for (size_t i = 0; i < symbols; i++) own.write(bits_, code.lengths[i]);
  }

  void write_code(code_t* code, size_t symbols) {
    code->assign(symbols, 15);
    const std::vector<uint32_t> used = code->used();
    bits_.write(used.size() <= 2, 1);
    if (used.size() > 2) return write_lengths(*code, symbols);
    // Nothing is ever counted for distances, yet the decoder refuses an empty code, so symbol 0 is
    // described as a lone one.
    const uint32_t first = used.empty() ? 0 : used[0];
    bits_.write(used.size() == 2, 1);
    // Symbols 0 and 1 fit in 1 bit, others take 8. For 1 and 7 the bits are: two symbols, narrow,
    // 1, then 7 in 8 bits.
    bits_.write(first >= 2, 1);
    bits_.write(first, first >= 2 ? 8 : 1);
    if (used.size() == 2) bits_.write(used[1], 8);
    code->silence_lone_symbol();
  }

  template <class T>
  int write_picture(std::span<const T> pixels, bool is_main) {
    bits_.write(0, is_main ? 3 : 1);  // no cache; also no more transforms, and one group of codes
    code_t green, red, blue, alpha, distance;
    for (const T stored : pixels) {
      const uint32_t p = argb(stored);
      green.counts[p >> 8 & 255]++, red.counts[p >> 16 & 255]++, blue.counts[p & 255]++,
          alpha.counts[p >> 24]++;
    }
    write_code(&green, green_symbols);
    for (code_t* code : {&red, &blue, &alpha}) write_code(code, 256);
    write_code(&distance, distance_symbols);
    for (size_t at = 0; at < pixels.size(); at += piece) {
      if (dovrik_is_interrupted()) return -EINTR;
      // Empties the buffer before each piece: 4096 pixels of 60 bits are 30720 bytes, and it holds
      // 32768.
      hand_on();
      writer_t bits = bits_;
      for (const T stored : pixels.subspan(at, std::min(piece, pixels.size() - at))) {
        const uint32_t p = argb(stored);
        green.write(bits, p >> 8), red.write(bits, p >> 16), blue.write(bits, p),
            alpha.write(bits, p >> 24);
      }
      bits_ = bits;
    }
    hand_on();
    return 0;
  }

  void begin_transform(transform_kind_t kind) {
    // The lowest bit says that a transform follows, the two above name it; the decoder adds 2 to
    // the tile size it reads.
    bits_.write(kind << 1 | 1, 3);
    if (kind == PREDICTOR || kind == COLOUR) bits_.write(tile_bits - 2, 3);
  }

  int write_with_palette() {
    const dovrik_arena_scope_t scratch;
    dovrik_image_t indexes;
    if (dovrik_image_create(image_.width, image_.height, 1, scratch, &indexes)) return -ENOMEM;
    palette_t palette;
    std::vector<uint32_t> row(image_.width);
    uint8_t* to = indexes.pixels;
    for (uint32_t y = 0; y < image_.height; y++) {
      if (dovrik_is_interrupted()) return -EINTR;
      load_row(image_, y, row.data());
      for (const uint32_t pixel : row) {
        const int index = palette.find(pixel);
        if (index < 0) return too_many_colours;
        *to++ = index;
      }
    }
    std::vector<uint32_t>& colours = palette.colours;
    const size_t packed = pack(indexes, packing_bits(colours.size()));
    // Backwards, so that each colour is compared with its unchanged predecessor: 10, 13, 20 become
    // 10, 3, 7.
    for (size_t i = colours.size(); i-- > 1;) colours[i] = subtract(colours[i], colours[i - 1]);
    begin_transform(INDEXING);
    bits_.write(colours.size() - 1, 8);
    if (const int rc = write_picture<uint32_t>(colours, false)) return rc;
    return write_picture<uint8_t>({indexes.pixels, packed}, true);
  }

  // Joins 2^bits indexes into one byte, in place. Returns how many bytes that leaves.
  static size_t pack(const dovrik_image_t& indexes, uint32_t bits) {
    if (bits == 0) return indexes.size();
    uint8_t* to = indexes.pixels;
    for (uint32_t y = 0; y < indexes.height; y++) {
      const uint8_t* row = indexes.row(y);
      for (uint32_t x = 0; x < indexes.width;) {
        // Each row starts a new byte, lowest bits first: with `bits` at 2, the indexes 1, 2, 3, 0
        // give 1 + 8 + 48 = 57.
        uint32_t byte = 0;
        for (int shift = 0; shift < 8 && x < indexes.width; shift += 8 >> bits)
          byte |= row[x++] << shift;
        *to++ = byte;
      }
    }
    return to - indexes.pixels;
  }

  // Leaves in row `y` what the predictor and the colour transform can't foresee.
  void transform_row(uint32_t y, uint32_t* row, const uint32_t* modes,
                     const uint32_t* factors) const {
    const uint32_t width = image_.width;
    if (y == 0) residual_run<1>(row + 1, row, width - 1);
    // From right to left, a tile at a time, as the predictors need the original pixels on the
    // left. With a width of 20 the runs start at 16, 8 and 1.
    for (uint32_t stop = width, x; y > 0 && stop > 1; stop = x) {
      x = std::max(1u, (stop - 1) >> tile_bits << tile_bits);
      residual_runs[modes[x >> tile_bits] >> 8 & 15](row + x, row - width + x, stop - x);
    }
    // Last, because the prediction of the second pixel reads this one.
    row[0] = subtract(row[0], y ? *(row - width) : opaque_black);
    for (uint32_t x = 0; x < width; x++) {
      const uint32_t p = row[x], f = factors[x >> tile_bits];
      // Both shares in blue use the original green and red, which the decoder has back by then.
      row[x] = with_red_and_blue(p, (p >> 16) - colour_share(f, p >> 8),
                                 p - colour_share(f >> 8, p >> 8) - colour_share(f >> 16, p >> 16));
    }
  }

  int write_with_transforms() {
    const dovrik_arena_scope_t scratch;
    const size_t width = image_.width, across = tiles(width, tile_bits);
    const size_t count = image_.pixel_count(),
                 tile_count = across * tiles(image_.height, tile_bits);
    auto* pixels = static_cast<uint32_t*>(
        scratch ? dovrik_arena_push(scratch, (count + 2 * tile_count) * sizeof(uint32_t))
                : nullptr);
    if (!pixels) return -ENOMEM;
    uint32_t *modes = pixels + count, *factors = modes + tile_count;
    for (uint32_t t = 0; t < tile_count; t++) {
      // The mode goes into the green byte, where the decoder looks for it: tile 15 gets mode 1.
      // The factors of tile 2 are 0xFF0A060E.
      modes[t] = opaque_black | t % 14 << 8;
      factors[t] = opaque_black | (5 * t & 255) << 16 | (3 * t & 255) << 8 | (7 * t & 255);
    }
    for (uint32_t y = 0; y < image_.height; y++) {
      load_row(image_, y, pixels + y * width);
      for (uint32_t& p : std::span(pixels + y * width, width))
        p = subtract(p, green_in_red_and_blue(p));
    }
    // From the bottom up, as each row is predicted from the one above, which must still be
    // unchanged.
    for (uint32_t y = image_.height; y-- > 0;) {
      if (dovrik_is_interrupted()) return -EINTR;
      const size_t first = (y >> tile_bits) * across;
      transform_row(y, pixels + y * width, modes + first, factors + first);
    }
    // Listed in the order in which they were applied, since the decoder undoes them from last to
    // first.
    begin_transform(SUBTRACT_GREEN);
    begin_transform(PREDICTOR);
    if (const int rc = write_picture<uint32_t>({modes, tile_count}, false)) return rc;
    begin_transform(COLOUR);
    if (const int rc = write_picture<uint32_t>({factors, tile_count}, false)) return rc;
    return write_picture<uint32_t>({pixels, count}, true);
  }

  static constexpr size_t piece = 4096;  // pixels, of at most 60 bits each

  const dovrik_image_t& image_;
  // Must stay declared before `bits_`, which starts with a pointer into it.
  std::vector<uint8_t> pending_ = std::vector<uint8_t>(8 * piece);
  writer_t bits_ = {pending_.data()};
};

}  // namespace

int dovrik_image_webp_encode_memory(const dovrik_image_t& image, int, dovrik_buffer_t* out) {
  if (!dovrik_image_is_sound(&image) || image.width > max_side || image.height > max_side)
    return -EINVAL;
  encoder_t encoder(image);
  if (const int rc = encoder.run()) return rc;
  const size_t size = encoder.stream.size();
  char head[] = "RIFF....WEBPVP8L....";
  // Counts all after its own 8 bytes, padding included: a stream of 5 bytes gives 5 + 1 + 12 = 18.
  // The chunk's own size below leaves the padding out.
  dovrik_store_le32(head + 4, size + size % 2 + 12);
  dovrik_store_le32(head + 16, size);
  dovrik_image_append(out, head, sizeof head - 1);
  out->append(encoder.stream.view());
  out->append(size % 2, '\0');
  return out->failed() ? -ENOMEM : 0;
}

int dovrik_image_webp_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                             int quality, const uint8_t* pixels) {
  return dovrik_image_encode_file_with(dovrik_image_webp_encode_memory, DOVRIK_IMAGE_FORMAT_WEBP,
                                       path, dovrik_image_view(width, height, channels, pixels),
                                       quality);
}
