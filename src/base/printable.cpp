#include "base/printable.h"

#include <cstdio>

std::string dovrik_printable(std::string_view text) {
  constexpr std::string_view named = "\a\b\t\n\v\f\r";
  const auto starts_c1 = [&](size_t i) {
    return text[i] == '\xc2' && i + 1 < text.size() && (text[i + 1] & 0xe0) == 0x80;
  };
  std::string shown;
  shown.reserve(text.size());
  for (size_t i = 0; i < text.size(); i++) {
    const unsigned char c = text[i];
    if (c >= ' ' && c != 0x7f && !starts_c1(i) && !(i > 0 && starts_c1(i - 1))) {
      shown += text[i];
    } else if (const size_t at = named.find(text[i]); at != named.npos) {
      shown += {'\\', "abtnvfr"[at]};
    } else {
      char octal[5];
      snprintf(octal, sizeof octal, "\\%03o", c);
      shown += octal;
    }
  }
  return shown;
}
