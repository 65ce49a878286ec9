// The decoder. A lossless WebP is up to four transforms and then the pixels that they left:
// literals, copies of earlier pixels and hits in a small cache of colours, under prefix codes that
// may change from tile to tile. The transforms' own parameters are pictures coded the same way.
// Codes are read by table, and all transforms are undone in the one block of pixels.
#include "image/image_webp.h"

#include <cerrno>
#include <vector>

#include "base/io_interrupt.h"
#include "compress/huffman.h"
#include "image/webp_format.h"

using namespace dovrik_webp;

namespace {

constexpr auto order = dovrik_bit_order_t::low_first;
using reader_t = dovrik_bit_reader_t<order>;

constexpr int max_code_length = 15, max_cache_bits = 11;
// The green alphabet is 256 green values, then the length prefixes, then one symbol for each cache
// slot.
constexpr uint32_t first_cache_symbol = 256 + length_symbols;

// The 120 nearest earlier pixels have the shortest distance codes.
struct neighbour_t {
  int left, up;
};
// Distance code n is entry n - 1. The candidates are 8 on the same row and 16 on each of the 7
// rows above, 8 + 112 = 120; a negative `left` lies to the right.
constexpr auto neighbours = [] {
  std::array<neighbour_t, 120> all = {};
  size_t count = 0;
  for (int up = 0; up <= 7; up++)
    for (int left = up ? -7 : 1; left <= 8; left++) all[count++] = {left, up};
  // Nearest first; among equals the higher row, then the one further left. So code 1 is straight
  // up, 2 is the left neighbour, 3 is up and left and 4 up and right.
  const auto rank = [](neighbour_t n) {
    return std::array{n.left * n.left + n.up * n.up, -n.up, -n.left};
  };
  std::sort(all.begin(), all.end(),
            [&](neighbour_t a, neighbour_t b) { return rank(a) < rank(b); });
  return all;
}();

struct code_t {
  const uint32_t* table;
  int root_bits;  // 0 for a lone symbol, which takes no bits

  // Codes are complete, so any bits are a symbol.
  [[gnu::always_inline]] uint32_t read(reader_t& bits) const {
    return dovrik_huffman_decode(bits, table, root_bits);
  }
};

struct group_t {
  code_t green, red, blue, alpha, distance;
};

// A picture with one pixel for each tile of another.
struct tile_map_t {
  // The default shift takes every coordinate to 0, as no side exceeds 2^size_bits, so the whole
  // picture is one tile.
  uint32_t bits = size_bits, across = 1, down = 1;
  uint32_t* pixels = nullptr;

  const uint32_t* row(size_t y) const { return pixels + (y >> bits) * across; }
};

struct transform_t {
  uint32_t kind, width;  // of the picture once this is undone
  tile_map_t map;        // for a palette: its packing and its 256 colours
};

// How the pixels of one picture are coded.
struct coding_t {
  uint32_t cache_bits = 0;
  tile_map_t map;  // indexes into `groups`
  group_t* groups = nullptr;
};

// Prefixes 0 to 3 stand for 1 to 4. Larger ones give the top two bits and how many more follow:
// prefix 10 has 4 extra bits and a base of 2 << 4, which makes 33 to 48. The result is never 0.
[[gnu::always_inline]] inline uint32_t read_number(reader_t& bits, uint32_t prefix) {
  if (prefix < 4) return prefix + 1;
  const int extra = (prefix - 2) >> 1;
  return ((2 + (prefix & 1)) << extra) + bits.read(extra) + 1;
}

// Codes above 120 are plain distances plus 120. With a width of 100, code 4 (one up, one right) is
// 99 pixels back; with a width of 1 it would be 0, hence the floor of 1.
size_t distance_of(uint32_t code, int width) {
  if (code > neighbours.size()) return code - neighbours.size();
  return std::max(1, neighbours[code - 1].left + neighbours[code - 1].up * width);
}

// Works on a copy of the reader and moves the caller's on only after success. Each value in the
// map must have its group, and `pixels` needs room for the whole picture.
int read_pixels(reader_t* reader, const coding_t& coding, uint32_t width, uint32_t height,
                uint32_t* pixels) {
  reader_t bits = *reader;
  uint32_t cache[1 << max_cache_bits] = {};
  const uint32_t cache_bits = coding.cache_bits, tile_bits = coding.map.bits;
  const auto remember = [&](uint32_t pixel) {
    // The top bits of the product choose the slot. Without a cache the shift would be by 32, which
    // is undefined, so the test is needed.
    if (cache_bits) cache[pixel * 0x1E35A7BD >> (32 - cache_bits)] = pixel;
  };
  uint32_t *at = pixels, *const end = pixels + size_t{width} * height;
  for (uint32_t y = 0; y < height; y++) {
    if (dovrik_is_interrupted()) return -EINTR;
    uint32_t* const row = pixels + size_t{y} * width;
    // A copy may run past the end of a row, or over several; the rows it covered are then skipped
    // here and the next begins in mid-row.
    while (at < row + width) {
      const uint32_t tile = (at - row) >> tile_bits;
      const group_t& group = coding.groups[coding.map.row(y)[tile]];
      for (const uint32_t* stop = row + std::min(width, (tile + 1) << tile_bits); at < stop;) {
        const uint32_t symbol = group.green.read(bits);
        if (symbol < 256) {
          const uint32_t red = group.red.read(bits), blue = group.blue.read(bits);
          remember(*at++ = group.alpha.read(bits) << 24 | red << 16 | symbol << 8 | blue);
        } else if (symbol >= first_cache_symbol) {
          remember(*at++ = cache[symbol - first_cache_symbol]);
        } else {
          const ptrdiff_t length = read_number(bits, symbol - 256);
          const ptrdiff_t back = distance_of(read_number(bits, group.distance.read(bits)), width);
          // Checked before the first write: a copy can't start before the picture or run beyond
          // its end.
          if (back > at - pixels || length > end - at) return DOVRIK_ERR_WEBP_DATA;
          // One by one and forwards, as source and target may overlap: 1 back with a length of 5
          // repeats the last pixel five times.
          for (const uint32_t* last = at + length; at < last; at++) remember(*at = at[-back]);
        }
      }
    }
    if (bits.overrun()) return DOVRIK_ERR_WEBP_DATA;
  }
  *reader = bits;
  return 0;
}

struct decoder_t {
  reader_t bits;
  dovrik_arena_t* scratch;

  // With `code` NULL the lengths are only checked.
  int build(std::span<const uint8_t> lengths, code_t* code) {
    uint32_t used = 0, space = 0, last = 0;
    int longest = 0;
    for (uint32_t symbol = 0; symbol < lengths.size(); symbol++) {
      if (!lengths[symbol]) continue;
      used++, last = symbol;
      space += 1u << (max_code_length - lengths[symbol]);
      longest = std::max<int>(longest, lengths[symbol]);
    }
    if (used != 1 && space != 1u << max_code_length) return DOVRIK_ERR_WEBP_DATA;
    if (!code) return 0;
    const int root_bits = used == 1 ? 0 : std::clamp(longest, 5, 9);
    const size_t size = used == 1 ? 1 : dovrik_huffman_table_size(used, root_bits, longest);
    auto* table = static_cast<uint32_t*>(dovrik_arena_push(scratch, size * sizeof(uint32_t)));
    if (!table) return DOVRIK_ERR_IMAGE_NOMEM;
    *code = {table, root_bits};
    // For a lone symbol this is the whole table: the symbol in the upper half, no bits to take.
    table[0] = last << 16;
    return used == 1 || dovrik_huffman_build(lengths, nullptr, order, root_bits, {table, size})
               ? 0
               : DOVRIK_ERR_WEBP_DATA;
  }

  int read_lengths(std::span<uint8_t> lengths) {
    uint8_t own_lengths[std::size(length_order)] = {};
    for (uint32_t i = 0, count = 4 + bits.read(4); i < count; i++)
      own_lengths[length_order[i]] = bits.read(3);
    code_t code;
    if (const int rc = build(own_lengths, &code)) return rc;
    // This limits how many symbols are read, not how many lengths they fill; a run counts once.
    // Lengths not reached stay 0 from the caller's clearing.
    size_t symbols = bits.read(1) ? 2 + bits.read(2 + 2 * bits.read(3)) : lengths.size();
    if (symbols > lengths.size()) return DOVRIK_ERR_WEBP_DATA;
    // A repeat that comes before any non-zero length repeats 8.
    uint8_t previous = 8;
    for (size_t at = 0; at < lengths.size() && symbols > 0; symbols--) {
      const uint32_t symbol = code.read(bits);
      if (symbol < 16) {
        lengths[at++] = symbol;
        if (symbol) previous = symbol;
        continue;
      }
      // Symbol 16 repeats the previous length 3 to 6 times, 17 gives 3 to 10 zeros and 18 gives 11
      // to 138.
      const size_t count = symbol == 18 ? 11 + bits.read(7) : 3 + bits.read(symbol - 14);
      if (count > lengths.size() - at) return DOVRIK_ERR_WEBP_DATA;
      memset(&lengths[at], symbol == 16 ? previous : 0, count);
      at += count;
    }
    return 0;
  }

  int read_code(size_t symbols, code_t* code) {
    uint8_t lengths[first_cache_symbol + (1 << max_cache_bits)];
    memset(lengths, 0, symbols);
    if (bits.read(1)) {
      const bool two = bits.read(1);
      // The first symbol has 1 or 8 bits, the second 8. An 8-bit number fits in `lengths` even
      // where the alphabet is smaller; `build` sees only the alphabet.
      lengths[bits.read(bits.read(1) ? 8 : 1)] = 1;
      if (two) lengths[bits.read(8)] = 1;
    } else if (const int rc = read_lengths({lengths, symbols})) {
      return rc;
    }
    return bits.overrun() ? DOVRIK_ERR_WEBP_DATA : build({lengths, symbols}, code);
  }

  // Also turns the map's pixels into group numbers.
  int read_groups(coding_t* coding) {
    std::vector<bool> used;
    for (uint32_t& pixel :
         std::span(coding->map.pixels, size_t{coding->map.across} * coding->map.down)) {
      pixel = pixel >> 8 & 0xFFFF;
      if (pixel >= used.size()) used.resize(pixel + 1);
      used[pixel] = true;
    }
    coding->groups = dovrik_arena_array<group_t>(scratch, used.size());
    if (!coding->groups) return DOVRIK_ERR_IMAGE_NOMEM;
    const size_t greens = first_cache_symbol + (coding->cache_bits ? 1 << coding->cache_bits : 0);
    for (size_t i = 0; i < used.size(); i++) {
      group_t& g = coding->groups[i];
      const std::pair<code_t*, size_t> codes[] = {{&g.green, greens},
                                                  {&g.red, 256},
                                                  {&g.blue, 256},
                                                  {&g.alpha, 256},
                                                  {&g.distance, distance_symbols}};
      for (const auto& [code, symbols] : codes)
        if (const int rc = read_code(symbols, used[i] ? code : nullptr)) return rc;
    }
    return 0;
  }

  // Maps and palettes come back here with `is_main` false, which bars them from having a map of
  // their own, so the recursion ends after one level.
  int read_picture(uint32_t width, uint32_t height, bool is_main, uint32_t* pixels) {
    coding_t coding;
    if (bits.read(1)) {
      coding.cache_bits = bits.read(4);
      if (coding.cache_bits < 1 || coding.cache_bits > max_cache_bits)
        return DOVRIK_ERR_WEBP_FORMAT;
    }
    uint32_t only_group = 0;
    coding.map.pixels = &only_group;
    if (is_main && bits.read(1))
      if (const int rc = read_map(width, height, &coding.map)) return rc;
    if (const int rc = read_groups(&coding)) return rc;
    return read_pixels(&bits, coding, width, height, pixels);
  }

  uint32_t* allocate(size_t pixels) const {
    return static_cast<uint32_t*>(dovrik_arena_push(scratch, pixels * sizeof(uint32_t)));
  }

  int read_map(uint32_t width, uint32_t height, tile_map_t* map) {
    map->bits = 2 + bits.read(3);
    map->across = tiles(width, map->bits);
    map->down = tiles(height, map->bits);
    map->pixels = allocate(size_t{map->across} * map->down);
    return map->pixels ? read_picture(map->across, map->down, false, map->pixels)
                       : DOVRIK_ERR_IMAGE_NOMEM;
  }

  int read_palette(tile_map_t* palette) {
    const uint32_t count = bits.read(8) + 1;
    uint32_t* colours = palette->pixels = dovrik_arena_array<uint32_t>(scratch, 256);
    if (!colours) return DOVRIK_ERR_IMAGE_NOMEM;
    if (const int rc = read_picture(count, 1, false, colours)) return rc;
    // Stored as differences from the colour before, so this must run upwards.
    for (uint32_t i = 1; i < count; i++) colours[i] = add(colours[i], colours[i - 1]);
    palette->bits = packing_bits(count);
    return 0;
  }

  // A palette narrows *width.
  int read_transforms(uint32_t* width, uint32_t height, std::vector<transform_t>* transforms) {
    // A 1 bit announces each transform. Kinds can't repeat, so there are at most four.
    for (uint32_t seen = 0; bits.read(1);) {
      transform_t t = {bits.read(2), *width, {}};
      if (seen >> t.kind & 1) return DOVRIK_ERR_WEBP_FORMAT;
      seen |= 1 << t.kind;
      if (t.kind == INDEXING) {
        if (const int rc = read_palette(&t.map)) return rc;
        *width = tiles(*width, t.map.bits);
      } else if (t.kind != SUBTRACT_GREEN) {
        if (const int rc = read_map(*width, height, &t.map)) return rc;
      }
      transforms->push_back(t);
    }
    return bits.overrun() ? DOVRIK_ERR_WEBP_FORMAT : 0;
  }
};

void undo_predictor(const transform_t& t, uint32_t y, uint32_t* row) {
  // With no row above, the first pixel is relative to opaque black and the rest use mode 1,
  // whatever the map says.
  if (y == 0) {
    row[0] = add(row[0], opaque_black);
    return restore_run<1>(row + 1, row, t.width - 1);
  }
  const uint32_t *top = row - t.width, *modes = t.map.row(y);
  row[0] = add(row[0], top[0]);
  for (uint32_t x = 1, stop; x < t.width; x = stop) {
    stop = std::min(t.width, ((x >> t.map.bits) + 1) << t.map.bits);
    restore_runs[modes[x >> t.map.bits] >> 8 & 15](row + x, top + x, stop - x);
  }
}

void undo_colour(const transform_t& t, uint32_t y, uint32_t* row) {
  for (uint32_t tile = 0, x = 0; tile < t.map.across; tile++) {
    const uint32_t factors = t.map.row(y)[tile], stop = std::min(t.width, (tile + 1) << t.map.bits);
    for (; x < stop; x++) {
      // Red is restored first because its share in blue is taken from the restored value.
      const uint32_t pixel = row[x], red = (pixel >> 16) + colour_share(factors, pixel >> 8);
      row[x] = with_red_and_blue(
          pixel, red,
          pixel + colour_share(factors >> 8, pixel >> 8) + colour_share(factors >> 16, red));
    }
  }
}

// The picture grows in place, so this goes from its end to its start.
void undo_indexing(const transform_t& t, uint32_t y, uint32_t* pixels) {
  const uint32_t packing = t.map.bits, index_bits = 8 >> packing;
  const uint32_t* from = pixels + size_t{y} * tiles(t.width, packing);
  uint32_t* to = pixels + size_t{y} * t.width;
  // With a packing of 2, pixel 5 is in packed pixel 1, bits 2 and 3 of its green byte. Target
  // positions never lie before their source, so going backwards overwrites only what has been
  // read.
  for (uint32_t x = t.width; x-- > 0;)
    to[x] = t.map.pixels[from[x >> packing] >> (8 + x * index_bits % 8) & ((1 << index_bits) - 1)];
}

int undo(const transform_t& t, uint32_t height, uint32_t* pixels) {
  for (uint32_t y = 0; y < height; y++) {
    if (dovrik_is_interrupted()) return -EINTR;
    uint32_t* row = pixels + size_t{y} * t.width;
    if (t.kind == PREDICTOR) undo_predictor(t, y, row);
    if (t.kind == COLOUR) undo_colour(t, y, row);
    if (t.kind == INDEXING) undo_indexing(t, height - 1 - y, pixels);
    if (t.kind == SUBTRACT_GREEN)
      for (uint32_t& pixel : std::span(row, t.width))
        pixel = add(pixel, green_in_red_and_blue(pixel));
  }
  return 0;
}

void store_pixels(const uint32_t* pixels, const dovrik_image_t& image) {
  const size_t last = image.pixel_count() - 1, channels = image.channels;
  uint8_t *to = image.pixels, rgba[4];
  // Each store writes four bytes, and with 3 channels the fourth is overwritten by the next pixel;
  // the last pixel goes through `rgba` to stay inside the image. 0xFF102030 rotates to 0x102030FF,
  // so the bytes are 10 20 30 FF.
  for (size_t i = 0; i < last; i++, to += channels) dovrik_store_be32(to, std::rotl(pixels[i], 8));
  dovrik_store_be32(rgba, std::rotl(pixels[last], 8));
  memcpy(to, rgba, channels);
}

int find_stream(dovrik_image_input_t* in, std::string_view* stream) {
  if (dovrik_image_probe(in->data(), in->size()) != DOVRIK_IMAGE_FORMAT_WEBP)
    return in->refuse(DOVRIK_ERR_WEBP_SIGNATURE);
  for (size_t at = 12; at + 8 <= in->size();) {
    const std::string_view tag = in->bytes.substr(at, 4);
    const size_t size = dovrik_load_le32(in->data() + at + 4);
    if (size > in->size() - at - 8) break;
    if (tag == "VP8 ") return in->refuse(DOVRIK_ERR_WEBP_LOSSY);
    if (tag == "ANMF") return in->refuse(DOVRIK_ERR_WEBP_FORMAT, "animated WebP is not supported");
    if (tag == "VP8L") {
      *stream = in->bytes.substr(at + 8, size);
      return 0;
    }
    // Chunks are padded to an even size: 5 bytes of data take 8 + 5 + 1 = 14.
    at += 8 + size + size % 2;
  }
  return in->refuse(DOVRIK_ERR_WEBP_FORMAT);
}

}  // namespace

int dovrik_image_webp_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                    dovrik_image_t* out) {
  std::string_view stream;
  if (const int rc = find_stream(in, &stream)) return rc;
  const dovrik_arena_scope_t scratch;
  dovrik_source_t source = dovrik_source_from_memory(stream.data(), stream.size());
  decoder_t decoder = {{&source}, scratch};
  reader_t& bits = decoder.bits;
  const uint32_t mark = bits.read(8), width = bits.read(size_bits) + 1,
                 height = bits.read(size_bits) + 1;
  const uint32_t alpha_hint = bits.read(1), version = bits.read(3);
  if (mark != signature || version != 0 || bits.overrun())
    return in->refuse(DOVRIK_ERR_WEBP_FORMAT);
  if (const int rc = in->check_size(width, height, DOVRIK_ERR_WEBP_FORMAT)) return rc;
  const size_t count = size_t{width} * height;
  // Sized for the full width: a palette's narrower picture is widened in this same block.
  uint32_t* pixels = scratch ? decoder.allocate(count) : nullptr;
  if (!pixels) return in->refuse(DOVRIK_ERR_IMAGE_NOMEM);

  std::vector<transform_t> transforms;
  uint32_t coded_width = width;
  int rc = decoder.read_transforms(&coded_width, height, &transforms);
  if (rc == 0) rc = decoder.read_picture(coded_width, height, true, pixels);
  // The transform read last is undone first.
  for (; rc == 0 && !transforms.empty(); transforms.pop_back())
    rc = undo(transforms.back(), height, pixels);
  if (rc) return in->refuse(rc);

  // Alpha is the top byte, so a pixel that isn't opaque compares below opaque black. Without the
  // hint, alpha is dropped.
  const bool has_alpha = alpha_hint && std::any_of(pixels, pixels + count,
                                                   [](uint32_t p) { return p < opaque_black; });
  rc = dovrik_image_create(width, height, has_alpha ? 4 : 3, arena, out);
  if (rc) return in->refuse(rc);
  store_pixels(pixels, *out);
  return 0;
}

int dovrik_image_webp_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                             uint32_t* height, uint32_t* channels, uint8_t** pixels) {
  const int rc = dovrik_image_decode_file_with(dovrik_image_webp_decode_memory, path, arena, width,
                                               height, channels, pixels);
  // Codes between DOVRIK_ERR_WEBP_SIGNATURE and 0 become -EIO, but for -EINVAL and -EINTR.
  const bool is_system_error =
      rc < 0 && rc > DOVRIK_ERR_WEBP_SIGNATURE && rc != -EINVAL && rc != -EINTR;
  return is_system_error ? -EIO : rc;
}
