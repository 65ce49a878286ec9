/*
 * Keeps a head and a tail of equal budget around a line that counts the bytes dropped between
 * them.
 */
#include "text/excerpt.h"

#include "base/utf8.h"

namespace {

std::string gap(size_t bytes) {
  return "\n[… " + std::to_string(bytes) + " bytes left out …]\n";
}

std::string_view beginning(std::string_view text, size_t max) {
  return text.substr(0, dovrik_utf8_safe_len_n(text.data(), text.size(), max));
}

}  // namespace

std::string dovrik_excerpt(std::string_view text, size_t max) {
  if (text.size() <= max) return std::string(text);
  // The whole size has at least as many digits as the count finally printed, so this reserve
  // suffices and the result stays within `max`.
  const size_t longest_gap = gap(text.size()).size();
  if (max <= longest_gap) return std::string(beginning(text, max));
  const size_t half = (max - longest_gap) / 2;
  const std::string_view head = beginning(text, half);
  // This cut may fall inside a character; its continuation bytes, 10xxxxxx, are then dropped.
  std::string_view tail = text.substr(text.size() - half);
  while (!tail.empty() && (tail.front() & 0xC0) == 0x80) tail.remove_prefix(1);
  return std::string(head).append(gap(text.size() - head.size() - tail.size())).append(tail);
}
