// base/url_escape.h — any text as a part of a URL, and a URL for people.
#pragma once

#include <string>
#include <string_view>

#include "base/hex.h"

// Writes every byte but letters, digits and "-._~" as "%XX".
inline std::string dovrik_web_url_encode(std::string_view text) {
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || (c >= '0' && c <= '9') ||
        std::string_view("-._~").find(c) != text.npos)
      out += c;
    else
      out += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  }
  return out;
}

// A URL without its login and with "?..." for its query: either may hold a key, and people paste
// what they see into bug reports.
inline std::string dovrik_url_shown(std::string_view url) {
  const std::string_view place = url.substr(0, url.find_first_of("?#"));
  const size_t scheme = place.find("://"), start = scheme == place.npos ? 0 : scheme + 3;
  const size_t at = place.substr(0, place.find('/', start)).rfind('@');
  std::string shown(place.substr(0, start));
  shown += place.substr(at == place.npos ? start : at + 1);
  return place.size() < url.size() ? shown + "?..." : shown;
}

// Reads "%XX" as that byte and "+" as a blank. Any other "%" stays, and *stray (may be NULL) gets
// the place of the first one, or npos.
inline std::string dovrik_web_url_decode(std::string_view text, size_t* stray) {
  std::string out;
  if (stray) *stray = text.npos;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] == '%' && i + 2 < text.size() && dovrik_hex_digit(text[i + 1]) >= 0 &&
        dovrik_hex_digit(text[i + 2]) >= 0) {
      out += static_cast<char>(dovrik_hex_digit(text[i + 1]) << 4 | dovrik_hex_digit(text[i + 2]));
      i += 2;
      continue;
    }
    if (text[i] == '%' && stray && *stray == text.npos) *stray = i;
    out += text[i] == '+' ? ' ' : text[i];
  }
  return out;
}
