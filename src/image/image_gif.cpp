// A GIF file is a screen with frames of palette indexes, LZW-coded and cut into sub-blocks of at
// most 255 bytes. Every string of LZW's table has been written before, so the decoder keeps only
// its place and length and copies it as a whole; the encoder finds strings by hash.
#include "image/image_gif.h"

#include <cerrno>
#include <vector>

#include "base/io_interrupt.h"
#include "compress/bit_io.h"

namespace {

constexpr int max_code_size = 12;
constexpr uint32_t max_codes = 1 << max_code_size;
enum : uint8_t { FRAME = 0x2C, TRAILER = 0x3B, EXTENSION = 0x21, GRAPHIC_CONTROL = 0xF9 };
constexpr uint8_t has_table = 0x80, is_interlaced = 0x40;

struct string_t {
  uint32_t start, length;  // in the output
};

// The string may end with the first byte that this very copy writes.
[[gnu::always_inline]] inline void copy_string(const uint8_t* from, uint8_t* to, size_t length,
                                               size_t room) {
  // The groups of 16 below can write up to 14 bytes past the string's end. Near the end of the
  // output the bytes therefore go one at a time, and what would pass `room` is dropped.
  if (length + 16 > room) {
    for (size_t i = 0; i < std::min(length, room); i++) to[i] = from[i];
    return;
  }
  // The first length - 1 bytes lie before `to`, so no group can change them before they are read.
  // The last one may be to[0] itself and is read only after the groups have written it. Surplus
  // bytes are overwritten by the strings that follow.
  for (size_t i = 0; i + 1 < length; i += 16) memmove(to + i, from + i, 16);
  to[length - 1] = from[length - 1];
}

// Table entries point back into `indexes` and hold no bytes of their own. With a minimum size of
// 2, clear is 4, end is 5, the first string is 6 and codes start at 3 bits.
int read_codes(dovrik_source_t codes, int min_size, uint8_t* indexes, size_t count) {
  dovrik_bit_reader_t<dovrik_bit_order_t::low_first> bits = {&codes};
  const uint32_t clear = 1u << min_size, end = clear + 1;
  string_t strings[max_codes], previous = {};
  uint32_t next = end + 1;
  int size = min_size + 1;
  for (size_t done = 0; done < count;) {
    const uint32_t code = bits.read(size);
    // The loop stops once `count` indexes are there, so an end code met here came too early. One
    // after the last index is not even read.
    if (code == end || bits.overrun()) return DOVRIK_ERR_GIF_LZW;
    if (code == clear) {
      if (dovrik_is_interrupted()) return -EINTR;
      // With no previous string, the code after a clearing makes no entry.
      next = end + 1, size = min_size + 1, previous = {};
      continue;
    }
    // The entry comes before the check of the code, because the code may be the one defined here:
    // the previous string and the byte after it, which the copy below is about to write. After a
    // clearing, codes 1 and 6 put index 1 at place 0, make entry 6 start at 0 with length 2, and
    // so give 1, 1, 1.
    if (previous.length && next < max_codes) {
      strings[next++] = {previous.start, previous.length + 1};
      // When the next free code no longer fits, as 8 does not in 3 bits, the following codes are
      // one bit longer. At 12 bits they stay so until a clearing.
      if (next == 1u << size && size < max_code_size) size++;
    }
    // This also keeps entries of `strings` that were not yet set from being read.
    if (code >= next) return DOVRIK_ERR_GIF_LZW;
    previous = {static_cast<uint32_t>(done), code < clear ? 1 : strings[code].length};
    if (code < clear)
      indexes[done] = code;
    else
      copy_string(indexes + strings[code].start, indexes + done, previous.length, count - done);
    // The last string may carry `done` past `count`; its copy has been cut to fit.
    done += previous.length;
  }
  return 0;
}

// Takes bytes from the front of the file.
struct cursor_t {
  const uint8_t *next, *end;

  // Null when fewer than `count` bytes are left, and then the place does not move.
  const uint8_t* take(size_t count) { return count <= left() ? (next += count) - count : nullptr; }
  size_t left() const { return end - next; }
  // A sub-block is a length byte and that many bytes; length 0 ends the row. False when the file
  // ends first.
  bool skip_sub_blocks() {
    while (const uint8_t* length = take(1)) {
      if (*length == 0) return true;
      if (!take(*length)) break;
    }
    return false;
  }
};

// read() must succeed before the other methods are used: it makes sure of a table and of sizes
// above 0. `table` points into the file's bytes, which have to outlive the frame.
struct frame_t {
  uint32_t screen_width, screen_height, left, top, width, height;
  bool interlaced;
  const uint8_t* table = nullptr;
  size_t colours = 0;
  int transparent = -1;

  // Called for the screen and then for the frame, so a table of the frame's own replaces the
  // common one. Having none is no error yet. The low three flag bits give 2 colours for 0 and 256
  // for 7.
  bool read_table(cursor_t* file, uint8_t flags) {
    if (!(flags & has_table)) return true;
    colours = 2u << (flags & 7);
    table = file->take(3 * colours);
    return table;
  }

  // Reads up to the first frame's data.
  bool read(cursor_t* file) {
    const uint8_t* screen = file->take(13);
    if (!screen || !read_table(file, screen[10])) return false;
    screen_width = dovrik_load_le16(screen + 6);
    screen_height = dovrik_load_le16(screen + 8);
    while (file->left() >= 2 && *file->next != FRAME) {
      const uint8_t* block = file->next;
      if (*block == TRAILER) return false;
      // The index of the transparent colour is the seventh byte, after introducer, label, length,
      // flags and a delay of two bytes. It counts only if the lowest flag is set.
      if (file->left() >= 7 && block[0] == EXTENSION && block[1] == GRAPHIC_CONTROL &&
          (block[3] & 1))
        transparent = block[6];
      file->take(2);
      if (!file->skip_sub_blocks()) return false;
    }
    const uint8_t* place = file->take(10);
    if (!place || !read_table(file, place[9])) return false;
    left = dovrik_load_le16(place + 1), top = dovrik_load_le16(place + 3);
    width = dovrik_load_le16(place + 5), height = dovrik_load_le16(place + 7);
    // A size of 0 becomes the screen's; if that is 0 too, the return below refuses the frame.
    if (!width) width = screen_width;
    if (!height) height = screen_height;
    interlaced = place[9] & is_interlaced;
    // The screen grows until the frame fits, so painting stays inside the picture: a frame of
    // width 1 at left 1 makes a screen of width 1 into one of 2.
    screen_width = std::max(screen_width, left + width);
    screen_height = std::max(screen_height, top + height);
    return width && height && table && file->left();
  }

  // The screen reaches at least to left + width and top + height, so equal sizes also mean that
  // the frame starts in the corner.
  bool fills_screen() const { return width == screen_width && height == screen_height; }

  // Where row `y` stands among the stored ones.
  size_t stored_row(uint32_t y) const {
    if (!interlaced) return y;
    // Interlaced rows are stored as 0, 8, 16…, then 4, 12…, then 2, 6, 10…, then the odd ones. For
    // height 10 and y = 6 the step is 4: three multiples of 4 come before the pass, row 2 is its
    // first, and row 6 is stored at 3 + 1 = 4.
    if (y % 8 == 0) return y / 8;
    const uint32_t step = (y & -y) * 2;  // before this pass came all multiples of its step
    return (height + step - 1) / step + y / step;
  }

  int paint(const uint8_t* indexes, const dovrik_image_t& image) const {
    // Indexes beyond the table stay black, and opaque unless transparent.
    uint8_t rgba[256][4] = {};
    for (size_t i = 0; i < 256; i++) {
      if (i < colours) memcpy(rgba[i], table + 3 * i, 3);
      rgba[i][3] = static_cast<int>(i) == transparent ? 0 : 255;
    }
    // What the frame leaves free becomes transparent black, which takes a picture of 4 channels.
    if (!fills_screen()) memset(image.pixels, 0, image.size());
    const size_t channels = image.channels, last = width - 1;
    for (uint32_t y = 0; y < height; y++) {
      if (dovrik_is_interrupted()) return -EINTR;
      const uint8_t* from = indexes + stored_row(y) * width;
      uint8_t* to = image.row(top + y) + left * channels;
      // Four bytes are copied even for 3 channels, as the next pixel overwrites the surplus one.
      // The row's last pixel has no such neighbour and gets exactly its channels.
      for (size_t x = 0; x < last; x++, to += channels) memcpy(to, rgba[from[x]], 4);
      memcpy(to, rgba[from[last]], channels);
    }
    return 0;
  }
};

void write_headers(const dovrik_image_t& image, dovrik_buffer_t* out) {
  uint8_t screen[13] = {'G', 'I', 'F', '8', '7', 'a', 0, 0, 0, 0, 0xF7}, frame[11] = {FRAME};
  for (uint8_t* size : {screen + 6, frame + 5}) {
    dovrik_store_le16(size, image.width);
    dovrik_store_le16(size + 2, image.height);
  }
  frame[10] = 8;  // the minimum code size
  dovrik_image_append(out, screen, sizeof screen);
  // The index is three bits of red, three of green and two of blue; the encoder's shifts must
  // match. 255 gives 252, 252, 255, and each level shifts back to its own bits.
  for (int i = 0; i < 256; i++)
    for (const int level : {(i >> 5) * 36, (i >> 2 & 7) * 36, (i & 3) * 85})
      out->append(static_cast<char>(level));
  dovrik_image_append(out, frame, sizeof frame);
}

}  // namespace

int dovrik_image_gif_lzw_decode(const uint8_t* data, size_t len, uint8_t* indexes, size_t count) {
  if (!data || !indexes || count > dovrik_image_max_pixels) return -EINVAL;
  if (len == 0 || data[0] < 2 || data[0] > 8) return DOVRIK_ERR_GIF_LZW;
  dovrik_buffer_t codes;
  // Joins the sub-blocks, since codes run across their borders. A last block that promises more
  // than is there is cut, and the reader then finds out whether codes are missing.
  for (size_t at = 1; at < len && data[at]; at += 1 + data[at])
    dovrik_image_append(&codes, data + at + 1, std::min<size_t>(data[at], len - at - 1));
  if (codes.failed()) return -ENOMEM;
  return read_codes(dovrik_source_from_memory(codes.view().data(), codes.size()), data[0], indexes,
                    count);
}

int dovrik_image_gif_lzw_encode(const uint8_t* indexes, size_t count, uint8_t* out, size_t capacity,
                                size_t* out_len) {
  if ((!indexes && count) || !out || !out_len) return -EINVAL;
  constexpr uint32_t clear = 256, end = 257, slot_bits = 14, slot_mask = (1 << slot_bits) - 1;
  // A key has 12 + 8 bits and the code 12, which fills 32. Codes stored here start at 258, so 0
  // can mean a free slot. At most 3838 of the 16384 slots are in use, so a search ends.
  std::vector<uint32_t> slots(slot_mask + 1);  // a string's prefix and last index, then its code
  // A round has at most 3841 codes of up to 12 bits, less than 5800 bytes.
  uint8_t round[2 * max_codes];                // the codes from one clearing to the next
  dovrik_bit_writer_t<dovrik_bit_order_t::low_first> bits = {round};
  size_t len = 0;
  const auto hand_on = [&] {
    const size_t n = bits.next - round;
    if (n > capacity - len) return false;
    memcpy(out + len, round, n);
    len += n, bits.next = round;
    return true;
  };
  uint32_t next = end + 1, size = 9, current = count ? indexes[0] : 0;
  bits.write(clear, size);
  for (size_t i = 1; i < count; i++) {
    const uint32_t key = current << 8 | indexes[i];
    // The product's top 14 bits choose the slot; a taken one with another key passes the search on
    // to the next.
    uint32_t slot = key * 0x9E3779B1 >> (32 - slot_bits);
    while (slots[slot] && slots[slot] >> max_code_size != key) slot = (slot + 1) & slot_mask;
    if (slots[slot]) {
      current = slots[slot] & (max_codes - 1);
      continue;
    }
    bits.write(current, size);
    current = indexes[i];
    if (next < max_codes) {
      slots[slot] = key << max_code_size | next;
      // Sizes grow one entry later than in read_codes, because an entry is made here right after
      // its prefix is written, but there only with the following code.
      if (next++ == 1u << size) size++;
      continue;
    }
    // The table is full, so both sides start afresh. `current` already holds the index that begins
    // the next string.
    bits.write(clear, size);
    if (!hand_on()) return DOVRIK_ERR_GIF_WRITE;
    if (dovrik_is_interrupted()) return -EINTR;
    std::fill(slots.begin(), slots.end(), 0);
    next = end + 1, size = 9;
  }
  if (count) bits.write(current, size);
  if (next == 1u << size && size < max_code_size) size++;  // a decoder makes one more entry
  bits.write(end, size);
  bits.align();
  if (!hand_on()) return DOVRIK_ERR_GIF_WRITE;
  *out_len = len;
  return 0;
}

int dovrik_image_gif_decode_memory(dovrik_image_input_t* in, dovrik_arena_t* arena,
                                   dovrik_image_t* out) {
  if (!in->bytes.starts_with("GIF87a") && !in->bytes.starts_with("GIF89a"))
    return in->refuse(DOVRIK_ERR_GIF_SIGNATURE);
  cursor_t file = {in->data(), in->data() + in->size()};
  frame_t frame;
  if (!frame.read(&file)) return in->refuse(DOVRIK_ERR_GIF_FORMAT);
  if (const int rc = in->check_size(frame.screen_width, frame.screen_height, DOVRIK_ERR_GIF_FORMAT))
    return rc;
  const dovrik_arena_scope_t scratch;
  dovrik_image_t indexes, image;
  if (dovrik_image_create(frame.width, frame.height, 1, scratch, &indexes))
    return in->refuse(-ENOMEM);
  if (const int rc =
          dovrik_image_gif_lzw_decode(file.next, file.left(), indexes.pixels, indexes.size()))
    return in->refuse(rc);
  // paint() relies on this choice: it writes alpha or clears free space only where there are 4
  // channels.
  const int channels = frame.transparent < 0 && frame.fills_screen() ? 3 : 4;
  if (dovrik_image_create(frame.screen_width, frame.screen_height, channels, arena, &image))
    return in->refuse(-ENOMEM);
  if (const int rc = frame.paint(indexes.pixels, image)) return in->refuse(rc);
  *out = image;
  return 0;
}

int dovrik_image_gif_encode_memory(const dovrik_image_t& image, int, dovrik_buffer_t* out) {
  if (!dovrik_image_is_sound(&image) || image.channels < 3 || image.width > UINT16_MAX ||
      image.height > UINT16_MAX)
    return -EINVAL;
  const dovrik_arena_scope_t scratch;
  const size_t count = image.pixel_count(), capacity = 2 * count + 256, channels = image.channels;
  auto* indexes =
      static_cast<uint8_t*>(scratch ? dovrik_arena_push(scratch, count + capacity) : nullptr);
  if (!indexes) return -ENOMEM;
  const uint8_t* pixel = image.pixels;
  for (size_t i = 0; i < count; i++, pixel += channels)
    indexes[i] = (pixel[0] & 0xE0) | (pixel[1] >> 5 << 2) | pixel[2] >> 6;
  uint8_t* codes = indexes + count;
  size_t len;
  // Coding comes before the headers, so its errors leave `out` as it was.
  if (const int rc = dovrik_image_gif_lzw_encode(indexes, count, codes, capacity, &len)) return rc;
  write_headers(image, out);
  for (size_t at = 0; at < len; at += 255) {
    const size_t n = std::min<size_t>(255, len - at);
    out->append(static_cast<char>(n));
    dovrik_image_append(out, codes + at, n);
  }
  out->append('\0');
  out->append(static_cast<char>(TRAILER));
  return out->failed() ? -ENOMEM : 0;
}

int dovrik_image_gif_decode(const char* path, dovrik_arena_t* arena, uint32_t* width,
                            uint32_t* height, uint32_t* channels, uint8_t** pixels) {
  return dovrik_image_decode_file_with(dovrik_image_gif_decode_memory, path, arena, width, height,
                                       channels, pixels);
}

int dovrik_image_gif_encode(const char* path, uint32_t width, uint32_t height, uint32_t channels,
                            const uint8_t* pixels) {
  return dovrik_image_encode_file_with(dovrik_image_gif_encode_memory, DOVRIK_IMAGE_FORMAT_GIF,
                                       path, dovrik_image_view(width, height, channels, pixels), 0);
}
