// hex_dump: shows the bytes of a file.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>

#include "base/buffer.h"
#include "base/clock.h"
#include "base/json.h"
#include "packs/pack_call.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

// A reported size of 0 tells nothing, so such a file is read from its start up to this limit, and
// the number of bytes read then serves as its size.
constexpr size_t max_whole = 10 << 20;  // of a file without a size

// The views borrow strings from the call's arguments, so a layout must not outlive the call.
struct layout_t {
  std::string_view format;
  bool big_endian, show_ascii, show_offset, squeeze;
  std::string_view base;
  size_t width;
};

// Past the end of the row it yields 0, which completes the last pair of an odd row. The cast keeps
// bytes from 0x80 up from turning negative.
unsigned char byte_at(std::string_view row, size_t i) {
  return i < row.size() ? static_cast<unsigned char>(row[i]) : 0;
}

// Each result is four characters wide, so columns line up. The two strings run in parallel: a
// newline is found at index 4, where letters has 'n'. The explicit length 9 is needed because
// special begins with a NUL. Other unprintable bytes appear in octal, 0x7f as 177.
std::string char_name(unsigned char c) {
  constexpr std::string_view special("\0\a\b\t\n\v\f\r\\", 9), letters = "0abtnvfr\\";
  char text[8];
  if (const size_t i = special.find(char(c)); i != special.npos)
    snprintf(text, sizeof text, " \\%c ", letters[i]);
  else
    snprintf(text, sizeof text, c >= ' ' && c < 127 ? " %-3c" : " %03o", c);
  return text;
}

// Looks for the format among the two-byte cells, then the one-byte cells, then the character
// format. Whatever matches none of them gets the canonical layout, so an unknown name is not an
// error here.
std::string hex_row(std::string_view row, const layout_t& layout) {
  std::string text;
  char cell[16];
  auto add = [&](const char* format, unsigned value) {
    snprintf(cell, sizeof cell, format, value);
    text += cell;
  };
  // There are two tables because the first steps through the row by two bytes and the second by
  // one. A new cell format must take one unsigned value and fit in the 16 bytes of cell.
  constexpr struct {
    std::string_view name;
    const char* cell;
  } words[] = {{"two_byte_hex", " %04x"},
               {"two_byte_decimal", " %05u"},
               {"two_byte_octal", " %06o"}},
    bytes[] = {{"one_byte_hex", " %02x"}, {"one_byte_octal", " %03o"}, {"plain_hex", "%02x"}};
  for (const auto& word : words) {
    if (word.name != layout.format) continue;
    for (size_t i = 0; i < row.size(); i += 2) {
      const unsigned a = byte_at(row, i), b = byte_at(row, i + 1);
      // The bytes 01 02 give 0102 as big endian and 0201 as little. A lone last byte 41 gives 4100
      // or 0041.
      add(word.cell, layout.big_endian ? a << 8 | b : b << 8 | a);
    }
    return text;
  }
  for (const auto& byte : bytes) {
    if (byte.name != layout.format) continue;
    for (size_t i = 0; i < row.size(); i++) add(byte.cell, byte_at(row, i));
    return text;
  }
  if (layout.format == "one_byte_char") {
    for (size_t i = 0; i < row.size(); i++) text += char_name(byte_at(row, i));
    return text;
  }
  // Runs over the full width, not the row's size: a missing byte becomes three blanks, so the
  // ASCII column of a short last row stays aligned.
  for (size_t i = 0; i < layout.width; i++) {
    if (i == 8 && layout.width > 15) text += ' ';
    if (i < row.size())
      add("%02x ", byte_at(row, i));
    else
      text += "   ";
  }
  return text;
}

// The offset is the place in the file of the first byte passed, so printed offsets count from the
// start of the file, not of the range.
std::string hex_rows(std::string_view bytes, size_t offset, const layout_t& layout) {
  std::string text;
  // Offset 256 is printed as 0000000256, 00000000400 or 00000100. Any other base name falls back
  // to hex.
  const char* const prefix = layout.base == "decimal" ? "%010zu  "
                             : layout.base == "octal" ? "%011zo  "
                                                      : "%08zx  ";
  bool squeezing = false;
  for (size_t at = 0; at < bytes.size(); at += layout.width) {
    const std::string_view row = bytes.substr(at, layout.width);
    // Only the row just before is compared, and at > 0 keeps the subtraction from wrapping. Three
    // equal rows print as one row and one star. A short last row differs in length from its
    // predecessor, so it is printed in full.
    if (layout.squeeze && at > 0 && row == bytes.substr(at - layout.width, layout.width)) {
      if (!squeezing) text += "*\n";
      squeezing = true;
      continue;
    }
    squeezing = false;
    if (layout.show_offset) {
      char shown[32];
      snprintf(shown, sizeof shown, prefix, offset + at);
      text += shown;
    }
    text += hex_row(row, layout);
    if (layout.show_ascii && layout.format != "plain_hex") {
      text += " |";
      for (const char c : row) text += c >= ' ' && c < 127 ? c : '.';
      text += '|';
    }
    text += '\n';
  }
  return text;
}

int dovrik_tool_hex_dump(const dovrik_pack_call_t& call) {
  auto member = [&](const char* key) { return dovrik_json_object_get(call.args, key); };
  // The numbers stay signed until they are checked, since a negative offset cast to size_t would
  // become a huge one.
  const int64_t offset = dovrik_json_int(member("byte_offset"), 0);
  const int64_t count = dovrik_json_int(member("byte_count"), 256);
  const int64_t width = dovrik_json_int(member("bytes_per_line"), 16);
  const char* error = offset < 0                   ? "'byte_offset' out of range"
                      : count < 1 || count > 65536 ? "'byte_count' must be in [1, 65536]"
                      : width < 1 || width > 32    ? "'bytes_per_line' must be in [1, 32]"
                                                   : nullptr;
  // With an empty file_path the range error is held back, and resolving the path comes first.
  if (*call.str("file_path") && error)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "hex_dump: %s", error);
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("hex_dump", "file_path", dovrik_tools_path_check_proc, path))
    return rc;

  auto fail = [&](const char* why) { return call.answer(-1, "hex_dump: %s: %s", path, why); };
  struct stat status;
  if (stat(path, &status) != 0) return fail(strerror(errno));
  if (S_ISDIR(status.st_mode)) return fail("is a directory; use list_dir or tree");
  // This has to come before the open, because opening a pipe for reading can block until a writer
  // appears.
  if (!S_ISREG(status.st_mode)) return fail("not a regular file");
  if (call.ctx)
    dovrik_read_paths_record_lines(call.ctx->read_paths, path, dovrik_clock_ns(status.st_mtim));

  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  if (!file) return fail(strerror(errno));
  dovrik_buffer_t content;
  auto size = size_t(status.st_size);
  std::string_view bytes;
  const size_t from = size_t(offset);
  if (size == 0) {  // empty, or made up by the kernel while it is read
    if (const int rc = dovrik_tools_read_rest(file.get(), max_whole, &content); rc && rc != -EFBIG)
      return fail(strerror(-rc));
    size = content.size();
    // The test guards substr, which throws when the start lies past the end.
    if (from < size) bytes = content.view().substr(from, size_t(count));
  } else if (from < size) {
    if (fseeko(file.get(), offset, SEEK_SET) != 0)
      return call.answer(-1, "hex_dump: %s: seek failed: %s", path, strerror(errno));
    // Reading stops at the requested count, and -EFBIG is the usual outcome when the file goes on
    // after it, so it is not a failure.
    const int rc = dovrik_tools_read_rest(file.get(), size_t(count), &content);
    if (rc && rc != -EFBIG)
      return call.answer(-1, "hex_dump: %s: read failed: %s", path, strerror(-rc));
    bytes = content.view();
  }

  const layout_t layout = {dovrik_json_str(member("format"), "canonical"),
                           strcmp(call.str("endian"), "big") == 0,
                           dovrik_json_bool(member("show_ascii"), 1) != 0,
                           dovrik_json_bool(member("show_offset"), 1) != 0,
                           dovrik_json_bool(member("squeeze_repeated"), 0) != 0,
                           call.str("offset_base"),
                           size_t(width)};
  // Who goes on at the next offset must have seen all before it.
  const size_t room = DOVRIK_TOOL_RESULT_MAX - strlen(path) - 300;
  std::string rows = hex_rows(bytes, from, layout);
  // Remembers how much was read before trimming, so that a trimmed result can later be told from a
  // short read.
  const size_t asked = bytes.size();
  // Cuts to whole rows in proportion to the excess. Were room 100000, then 65536 bytes in
  // canonical rows of 79 characters would take 323584, and the cut leaves 1265 rows, or 20240
  // bytes, in 99935 characters. Every pass drops at least a byte, and a single row is kept
  // whatever its length.
  while (rows.size() > room && bytes.size() > layout.width) {
    const size_t fits = bytes.size() * room / rows.size() / layout.width;
    bytes = bytes.substr(0, std::max<size_t>(fits, 1) * layout.width);
    rows = hex_rows(bytes, from, layout);
  }
  // Also true for an empty file read from offset 0.
  const bool beyond = from >= size;
  const size_t next = beyond ? size : from + bytes.size();
  // A read that came up short and was not trimmed has met the end of the file, even if the size
  // taken earlier promised more. Without that test the caller could be sent on to the same offset
  // again and again.
  const bool more = next < size && (asked == size_t(count) || bytes.size() < asked);
  // Passing format.data() to %s works only because the view was made from a whole C string.
  return call.answer(0,
                     "[hex_dump file=%s size=%zu byte_offset=%zu byte_count=%zu bytes_read=%zu "
                     "format=%s]\n%s[next_byte_offset=%zu more=%s]",
                     path, size, from, size_t(count), bytes.size(), layout.format.data(),
                     beyond ? "[offset beyond end of file]\n" : rows.c_str(), next,
                     more ? "yes" : "no");
}

// The defaults and limits in the schema are repeated in the handler, so change both together.
constexpr dovrik_tool_def_t hex_dump_tool = {
    .name = "hex_dump",
    .description =
        "Dump a byte range of a regular file in hexadecimal.  Uses byte_offset and byte_count; "
        "unlike read_file.offset, these are byte-based.  Supports canonical, one-byte, "
        "two-byte, and plain hex formats for byte-level inspection without shelling out to "
        "hexdump(1).",
    .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","description":"Path to a regular file to dump as bytes.  Uses the file-content vocabulary shared with read_file / write_file / edit_file (Contract A)."},
"byte_offset":{"type":"integer","minimum":0,"default":0,"description":"0-indexed byte offset in the file.  This is bytes, not read_file's line-based offset."},
"byte_count":{"type":"integer","minimum":1,"maximum":65536,"default":256,"description":"Maximum number of bytes to dump.  Use the next_byte_offset footer for paging."},
"format":{"type":"string","enum":["canonical","one_byte_hex","one_byte_octal","one_byte_char","two_byte_hex","two_byte_decimal","two_byte_octal","plain_hex"],"default":"canonical","description":"Display mode.  canonical is hexdump -C style; the one_byte_* and two_byte_* modes cover the common hexdump -b/-c/-x/-d/-o use cases; plain_hex is compact hex."},
"endian":{"type":"string","enum":["little","big"],"default":"little","description":"Byte order for two_byte_* formats."},
"show_ascii":{"type":"boolean","default":true,"description":"Show printable ASCII gutter when the selected format supports it."},
"show_offset":{"type":"boolean","default":true,"description":"Prefix each output line with the file byte offset."},
"offset_base":{"type":"string","enum":["hex","decimal","octal"],"default":"hex","description":"Base used for displayed offsets."},
"bytes_per_line":{"type":"integer","minimum":1,"maximum":32,"default":16,"description":"Bytes rendered per output row."},
"squeeze_repeated":{"type":"boolean","default":false,"description":"Emit a single '*' line for adjacent identical rows, like hexdump without -v.  Default false so repeated bytes remain visible to the LLM."}
},"required":["file_path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_hex_dump>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_SPARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "file_path"},
    .shows_file = true,
};

}  // namespace

int dovrik_tools_register_hex_dump() {
  return dovrik_tools_register_all(&hex_dump_tool, 1);
}
