/*
 * Repairs JSON text by scanning it once from left to right, without parsing it. The two rewriting
 * functions track whether they are inside a string, since the same character may be harmless
 * outside. The joining works on the text of two successive events: it finds an escaped first half
 * before a closing quote in one and a second half behind a quote in the other, and moves the
 * former over.
 */
#include "api/api_mend.h"

#include <charconv>
#include <cstring>

namespace {

constexpr size_t escape_size = 6;

// The value of the "\uXXXX" that the text begins with, or -1.
int escaped_unit(std::string_view text) {
  // The length is checked first, so that the four digits can be read without leaving the text.
  if (text.size() < escape_size || !text.starts_with("\\u")) return -1;
  unsigned unit = 0;
  return std::from_chars(&text[2], &text[2] + 4, unit, 16).ptr == &text[2] + 4 ? int(unit) : -1;
}

bool is_first_half(std::string_view text) {
  // The top six bits identify the half: 0xD83D >> 10 is 0x36, as for 0xD800. The -1 of a text
  // without an escape stays -1 and matches neither half.
  return escaped_unit(text) >> 10 == 0xD800 >> 10;
}

bool is_second_half(std::string_view text) {
  return escaped_unit(text) >> 10 == 0xDC00 >> 10;
}

// Where the next escape lies for which `wanted` holds; `at` must not lie inside one.
template <class Wanted>
size_t find_escape(std::string_view text, size_t at, Wanted wanted) {
  while ((at = text.find('\\', at)) != text.npos && !wanted(at)) at += 2;
  return at;
}

// The search steps over two characters at each rejected backslash, so the second one of an escaped
// backslash is not taken for the start of an escape.
size_t find_open_end(std::string_view text, size_t from) {
  return find_escape(text, from, [text](size_t at) {
    return is_first_half(text.substr(at)) && text.substr(at + escape_size).starts_with('"');
  });
}

size_t find_open_start(std::string_view text, size_t from) {
  return find_escape(text, from, [text](size_t at) {
    return text.substr(0, at).ends_with('"') && is_second_half(text.substr(at));
  });
}

std::string escaped(unsigned char control) {
  return {'\\', 'u', '0', '0', "01"[control >> 4], "0123456789abcdef"[control & 15]};
}

}  // namespace

std::string dovrik_api_escape_controls(std::string_view text) {
  std::string out;
  bool in_string = false;
  for (size_t i = 0; i < text.size(); i++) {
    const auto c = static_cast<unsigned char>(text[i]);
    if (in_string && c < 0x20) {
      out += escaped(c);
      continue;
    }
    out += text[i];
    // Copies the character behind a backslash unseen, so that an escaped quote does not end the
    // string.
    if (in_string && c == '\\' && i + 1 < text.size())
      out += text[++i];
    else
      in_string ^= c == '"';
  }
  return out;
}

std::string dovrik_api_mend_json(std::string_view text) {
  std::string out;
  for (bool in_string = false; !text.empty();) {
    const unsigned char c = text[0];
    size_t taken = 1;
    if (in_string && c < 0x20) {
      out += escaped(c);
    } else if (!in_string || c != '\\') {
      in_string ^= c == '"';
      out += text[0];
    } else if (const int unit = escaped_unit(text); unit >= 0) {
      const bool pair = is_first_half(text) && is_second_half(text.substr(escape_size));
      taken = pair ? 2 * escape_size : escape_size;
      // Shifting by 11 covers both halves, 0xD800 to 0xDFFF, so a half without its partner is
      // replaced.
      out += pair || unit >> 11 != 0xD800 >> 11 ? text.substr(0, taken) : "\\ufffd";
    } else if (text.size() > 1 && text[1] && strchr("\"\\/bfnrt", text[1])) {
      out += text.substr(0, taken = 2);
    } else {
      out += "\\\\";
    }
    text.remove_prefix(taken);
  }
  return out;
}

bool dovrik_api_ends_in_half(std::string_view text) {
  return find_open_end(text, 0) != text.npos;
}

// Servers that send a text under two names split both, so one place is not enough; four are.
void dovrik_api_join_halves(std::string* first, std::string* second) {
  size_t end = 0, start = 0;
  for (int left = 4; left > 0; left--) {
    end = find_open_end(*first, end);
    start = find_open_start(*second, start);
    if (end == first->npos || start == second->npos) return;
    second->insert(start, *first, end, escape_size);
    first->erase(end, escape_size);
  }
}
