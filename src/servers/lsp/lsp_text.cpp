/*
 * Converts between a server's columns and byte offsets, applies a server's edits to a text, and
 * turns paths into URIs and back. The constructor records where each line starts; the conversions
 * then walk one line character by character. Edits are read from JSON, sorted by position, mapped
 * to offsets and merged with the old text in one forward pass. That pass relies on the cursor kept
 * by byte_column(), which changes even in a const object, so two threads must not convert columns
 * of one text at once.
 */
#include "servers/lsp/lsp_text.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "base/utf8.h"
#include "servers/rpc_message.h"

namespace {

// An edit once its positions are byte offsets into the old text; the end is exclusive.
struct dovrik_lsp_text_edit_t {
  size_t start, end;
  std::string_view text;
};

// Goes through double because a value such as 4294967295 does not fit an int; it is capped before
// the cast, and a fraction is cut off.
int coordinate(const dovrik_json_t* number) {
  const double value = dovrik_json_num(number, -1);
  // Some servers write "the end" as the largest number they know.
  return value < 0 ? -1 : int(std::min(value, double(INT32_MAX - 1)));
}

// The index must lie inside the text. ASCII skips the decoder, which gets only the bytes up to the
// end of the view.
size_t character_bytes(std::string_view text, size_t at) {
  return text[at] & 0x80 ? dovrik_utf8_decode(text.data() + at, text.size() - at, nullptr) : 1;
}

// In UTF-16 only four-byte characters need a surrogate pair: "é" is two bytes and one unit, "😀"
// four bytes and two units.
size_t character_units(size_t bytes, dovrik_lsp_units_t units) {
  return units == DOVRIK_LSP_UTF8 ? bytes : bytes == 4 ? 2 : 1;
}

// At the last byte substr yields an empty view, so a CR that ends the text counts as lone.
bool is_lone_cr(std::string_view text, size_t at) {
  return text[at] == '\r' && text.substr(at + 1, 1) != "\n";
}

}  // namespace

dovrik_lsp_position_t dovrik_lsp_position_of(const dovrik_json_t* position) {
  return {coordinate(dovrik_rpc_get(position, "line")),
          coordinate(dovrik_rpc_get(position, "character"))};
}

dovrik_lsp_text_t::dovrik_lsp_text_t(std::string content)
    : content_(std::move(content)), line_starts_{0} {
  // In CR LF only the LF adds a start: "a\rb\r\nc" gives 0, 2 and 5. A text that ends with a line
  // break gets an empty last line.
  for (size_t at = 0; at < content_.size(); at++)
    if (content_[at] == '\n' || is_lone_cr(content_, at)) line_starts_.push_back(uint32_t(at + 1));
}

std::string dovrik_lsp_text_t::for_server() const {
  std::string text = content_;
  for (size_t at = 0, bytes; at < text.size(); at += bytes) {
    bytes = character_bytes(text, at);
    // A single byte with the high bit set is malformed. One byte replaces one byte here and below,
    // so the offsets and line starts of content_ fit the sent text too.
    if (bytes == 1 && text[at] & 0x80) text[at] = '?';
    if (is_lone_cr(text, at)) text[at] = '\n';
  }
  return text;
}

std::string_view dovrik_lsp_text_t::line(int number) const {
  // A negative number becomes a huge index and so yields an empty line.
  const size_t index = size_t(number);
  if (index >= line_starts_.size()) return {};
  std::string_view text = std::string_view(content_).substr(line_starts_[index]);
  if (index + 1 == line_starts_.size()) return text;
  text = text.substr(0, line_starts_[index + 1] - line_starts_[index]);
  // A line with a successor ends in CR LF, LF or a lone CR, so there is at least one byte to take
  // off.
  return text.substr(0, text.size() - (text.ends_with("\r\n") ? 2 : 1));
}

int dovrik_lsp_text_t::byte_column(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const {
  const std::string_view text = line(at.line);
  const size_t wanted = size_t(std::max(at.character, 0));
  // The cursor only moves forward. It goes on from the last column on the same line in the same
  // units, and starts again at 0 when the line or units differ or the wanted column lies behind
  // it.
  if (cursor_.line != at.line || cursor_.counting != units || cursor_.units > wanted)
    cursor_ = {at.line, units, 0, 0};
  while (cursor_.bytes < text.size()) {
    const size_t bytes = character_bytes(text, cursor_.bytes);
    const size_t next = cursor_.units + character_units(bytes, units);
    // Stops before a character that would pass the column: in "😀a", UTF-16 column 1 gives byte 0,
    // as the first character already takes two units.
    if (next > wanted) break;
    cursor_ = {at.line, units, cursor_.bytes + bytes, next};
  }
  return int(cursor_.bytes);
}

int dovrik_lsp_text_t::server_column(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const {
  const std::string_view text = line(at.line);
  size_t column = 0;
  for (size_t i = 0, bytes; i < text.size(); i += bytes) {
    bytes = character_bytes(text, i);
    // A byte inside a character gives the column where that character starts: in "é😀a" byte 4
    // gives UTF-16 column 1, and byte 6 gives 3.
    if (i + bytes > size_t(std::max(at.character, 0))) break;
    column += character_units(bytes, units);
  }
  return int(column);
}

size_t dovrik_lsp_text_t::offset(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const {
  // The cast sends a negative line to the end of the text as well.
  if (size_t(at.line) >= line_starts_.size()) return content_.size();
  return line_starts_[size_t(at.line)] + size_t(byte_column(at, units));
}

std::string_view dovrik_lsp_text_t::name_at(dovrik_lsp_position_t at) const {
  // Bytes from 0x80 on count as letters, so names with multi-byte characters stay whole.
  const auto is_letter = [](unsigned char c) { return c >= 0x80 || c == '_' || isalnum(c); };
  const std::string_view text = line(at.line);
  size_t start = std::min(size_t(std::max(at.character, 0)), text.size());
  // On the "$" of "$foo" this steps to the "f", and the result is "foo" without its sign.
  if (start < text.size() && strchr("$@#~", text[start])) start++;  // some names begin so
  size_t end = start;
  while (start > 0 && is_letter(text[start - 1])) start--;
  while (end < text.size() && is_letter(text[end])) end++;
  return text.substr(start, end - start);
}

// Writes *out only on success; on an error it is left as it was.
const char* dovrik_lsp_apply_edits(const dovrik_lsp_text_t& text, const dovrik_json_t* edits,
                                   dovrik_lsp_units_t units, std::string* out) {
  constexpr const char* malformed = "the server's edit is malformed";
  if (!dovrik_rpc_is(edits, DOVRIK_JSON_ARRAY)) return malformed;
  struct placed_t {
    dovrik_lsp_position_t start, end;
    std::string_view text;
  };
  std::vector<placed_t> placed;
  for (const dovrik_json_t& edit : dovrik_rpc_items(edits)) {
    const auto start = dovrik_lsp_position_of(dovrik_rpc_get(&edit, "range", "start")),
               end = dovrik_lsp_position_of(dovrik_rpc_get(&edit, "range", "end"));
    if (std::min({start.line, start.character, end.line, end.character}) < 0 || end < start ||
        !dovrik_rpc_is(dovrik_rpc_get(&edit, "newText"), DOVRIK_JSON_STRING))
      return malformed;
    placed.push_back({start, end, dovrik_rpc_string(&edit, "newText")});
  }
  // An insertion goes before the text that another edit replaces there.
  std::stable_sort(placed.begin(), placed.end(), [](const placed_t& a, const placed_t& b) {
    // Ascending order also suits the cursor in byte_column(), and edits with equal ranges keep the
    // array's order because the sort is stable.
    return a.start != b.start ? a.start < b.start : a.end < b.end;
  });
  const std::string_view old = text.content();
  std::string result;
  size_t copied = 0;
  for (const placed_t& one : placed) {
    const dovrik_lsp_text_edit_t edit = {text.offset(one.start, units), text.offset(one.end, units),
                                         one.text};
    // Edits may touch but not cross: after one over bytes 0 to 2, the next may start at 2 but not
    // at 1.
    if (edit.start < copied || edit.end < edit.start) return "the server's edits overlap";
    // The server was sent "?" for such bytes, so its edit rests on a text that differs from the
    // file here.
    if (!dovrik_utf8_valid(old.substr(edit.start, edit.end - edit.start)))
      return "the edit would replace bytes that are not UTF-8";
    result.append(old.substr(copied, edit.start - copied)).append(edit.text);
    copied = edit.end;
  }
  *out = std::move(result.append(old.substr(copied)));
  return nullptr;
}

std::string dovrik_lsp_uri_of(std::string_view path) {
  std::string uri = "file://";
  for (const unsigned char c : path) {
    char escape[4];
    // The range check keeps isalnum from accepting high bytes under some locale. Multi-byte
    // characters are escaped byte by byte, "é" as "%C3%A9".
    if ((c < 0x80 && isalnum(c)) || std::string_view("/-._~").find(char(c)) != path.npos)
      uri += char(c);
    else
      uri.append(escape, size_t(snprintf(escape, sizeof escape, "%%%02X", c)));
  }
  return uri;
}

std::string dovrik_lsp_path_of(std::string_view uri) {
  if (!uri.starts_with("file:")) return "";
  uri.remove_prefix(uri.starts_with("file://localhost/") ? 16 : uri.starts_with("file://") ? 7 : 5);
  std::string path;
  for (size_t at = 0; at < uri.size(); at++) {
    unsigned char c = static_cast<unsigned char>(uri[at]), decoded = 0;
    // Decodes only when both hex digits are there and consumed; "%zz" or a final "%2" stays as it
    // is written.
    if (const char* digits = uri.data() + at + 1;
        c == '%' && at + 2 < uri.size() &&
        std::from_chars(digits, digits + 2, decoded, 16).ptr == digits + 2)
      c = decoded, at += 2;
    path += char(c);
  }
  // A decoded NUL would cut the path short wherever it is used as a C string.
  return path.starts_with('/') && path.find('\0') == path.npos ? path : "";
}
