/*
 * Counts a stream block by block and runs only the counters that the caller wants, except that
 * bytes are added up in any case. The last byte counted is carried into the next block, so that a
 * word across the border counts once. In UTF-8 the bytes of a character that may be unfinished go
 * along with it, and the column of the current line is carried as well. When bytes alone are
 * wanted, a large regular file is skipped up to its last block.
 */
#include "subcmd_gnu/text/wc_count.h"

#include <cwchar>
#include <utility>

#include "base/byte_count.h"
#include "base/utf8.h"

namespace {

constexpr size_t block_size = 128 << 10;

// For one byte or for sixteen.
auto is_space(auto byte) {
  return (byte == ' ') | ((byte >= '\t') & (byte <= '\r'));
}

// The byte before the text must be there: it tells whether a word goes on.
size_t count_word_starts(std::string_view text) {
  const char* const bytes = text.data();
  // A word starts where a byte that is no space follows one that is; loading the same text one
  // byte earlier tests sixteen such pairs at once.
  size_t count = dovrik_bytes16_count(text.size() / 16, [&](size_t at) {
    return is_space(dovrik_bytes16_load(bytes + at - 1)) &
           ~is_space(dovrik_bytes16_load(bytes + at));
  });
  for (const char* at = bytes + text.size() / 16 * 16; at < text.end(); at++)
    count += is_space(at[-1]) && !is_space(*at);
  return count;
}

size_t count_characters(std::string_view text) {
  size_t count = 0;
  while (!text.empty()) {
    const std::string_view some = text.substr(0, 64);
    const bool is_ascii = dovrik_utf8_is_ascii(some);
    size_t at = is_ascii ? some.size() : 0;
    count += at;
    // The decoder sees the whole rest of the text, so a character that begins at byte 63 may take
    // `at` beyond 64; the next round starts behind it.
    for (; at < some.size(); count++)
      at += dovrik_utf8_decode(&text[at], text.size() - at, nullptr);
    text.remove_prefix(at);
  }
  return count;
}

void measure(std::string_view text, bool utf8, uint64_t* column, uint64_t* widest) {
  uint64_t width = *column;
  for (size_t at = 0; at < text.size();) {
    uint32_t c = uint8_t(text[at]);
    const size_t length = utf8 && c > 127 ? dovrik_utf8_decode(&text[at], text.size() - at, &c) : 1;
    at += length;
    if (c >= ' ' && c <= '~')
      width++;
    else if (length > 1)
      width += std::max(wcwidth(static_cast<wchar_t>(c)), 0);
    else if (c == '\t')
      width += 8 - width % 8;
    else if (c == '\n')
      *widest = std::max(*widest, std::exchange(width, 0));
  }
  *widest = std::max(*widest, *column = width);
}

// How many bytes at the end may be the start of a character.
size_t unfinished(std::string_view text) {
  // A whole character of two or three bytes is held back too, which only delays it: a block ending
  // in C3 A9 gives 2, one ending in `a` gives 0.
  for (size_t n = 1; n <= std::min<size_t>(3, text.size()); n++)
    if (const uint8_t byte = text[text.size() - n]; (byte & 0xC0) != 0x80)
      return byte > 127 ? n : 0;
  return 0;
}

// A file knows its size, except that the kernel's files only claim one: the last bytes are read.
uint64_t skip_ahead(const dovrik_command_reader_t& input) {
  const off_t here = S_ISREG(input.info().st_mode) ? lseek(input.fd(), 0, SEEK_CUR) : -1;
  // With 288894 bytes and the offset at 0, this skips 157822 and leaves 131072 to read. A smaller
  // file gives a negative number and is read whole.
  const off_t skipped = input.info().st_size - here - block_size;
  return here >= 0 && skipped > 0 && lseek(input.fd(), skipped, SEEK_CUR) >= 0 ? skipped : 0;
}

}  // namespace

int dovrik_wc_count(dovrik_command_reader_t& input, const dovrik_wc_wanted_t& wanted, bool utf8,
                    dovrik_wc_counts_t* counts) {
  dovrik_wc_counts_t c = {};
  if (wanted == dovrik_wc_wanted_t{false, false, false, true})
    c[DOVRIK_WC_BYTES] = skip_ahead(input);
  // One byte of room goes before the block and three behind it, for the most that `unfinished` can
  // keep.
  const std::unique_ptr<char[]> buffer(new char[block_size + 4]);
  buffer[0] = ' ';
  char* const block = &buffer[1];
  uint64_t column = 0;
  for (size_t kept = 0;;) {
    const ssize_t n = input.read(block + kept, block_size);
    if (n < 0) return static_cast<int>(n);
    std::string_view text(block, kept + n);
    // At the end of the input nothing is kept, so a character that was cut off is still counted.
    kept = utf8 && n > 0 ? unfinished(text) : 0;
    text.remove_suffix(kept);
    c[DOVRIK_WC_BYTES] += text.size();
    if (wanted[DOVRIK_WC_LINES]) c[DOVRIK_WC_LINES] += dovrik_byte_count(text, '\n');
    if (wanted[DOVRIK_WC_WORDS]) c[DOVRIK_WC_WORDS] += count_word_starts(text);
    if (wanted[DOVRIK_WC_CHARS]) c[DOVRIK_WC_CHARS] += utf8 ? count_characters(text) : text.size();
    if (wanted[DOVRIK_WC_WIDTH]) measure(text, utf8, &column, &c[DOVRIK_WC_WIDTH]);
    if (n == 0) break;
    // Moves the last counted byte to the front with the kept bytes behind it, where the next read
    // goes on.
    memmove(buffer.get(), text.end() - 1, kept + 1);
  }
  *counts = c;
  return 0;
}
